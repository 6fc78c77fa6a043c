import { keep } from '../../kernel/atomic.ts';
import { nowISO, nowMs } from '../../kernel/clock.ts';
import { uid } from '../../kernel/random.ts';
import { CURU, S } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { addDays, localTime, todayISO } from '../../ledger/dates.ts';
import { openBooks } from '../../ledger/lookups.ts';
import { cCurrent, cState } from './club.ts';
import { visitsLeft } from './club-collections.rules.ts';
import type { ClubVisit } from './club-records.rules.ts';
import { advanceRenewal, waitingRenewal } from './club-subscriptions.ts';

/** Checks members in at the front desk. */

/** The most visits that the log keeps. */
export const VISITS_LONGEST = 20_000;

/** A member who is checked in again within this time has been checked in by mistake. */
const AGAIN_AFTER = 10 * 60_000;

/** The visits from a day on. The latest come last. */
export const visitsSince = (day: string): ClubVisit[] => S.clubVisits.filter(({ at }) => localTime(at) >= day);

export function checkIn(member: string): void {
  const current = cCurrent(member);
  if (!current || cState(current) !== 'active') fail('لا يوجد اشتراك ساري لهذا العضو', 'This member has no active subscription');
  const renewal = waitingRenewal(current);
  if (!renewal && (visitsLeft(current, openBooks) ?? 1) <= 0) fail('استُنفدت زيارات الباقة', 'The plan visits are used up');
  const latest = S.clubVisits.findLast((visit) => visit.member === member);
  if (latest && nowMs() - Date.parse(latest.at) < AGAIN_AFTER)
    fail('سُجّل دخول هذا العضو قبل دقائق', 'This member checked in a few minutes ago');

  const today = todayISO();
  if (renewal) advanceRenewal(current, today);
  const used = renewal ?? current;
  const visits = keep(S.clubVisits);
  visits.push({ id: `V${uid()}`, member, sub: used.id, at: nowISO(), by: CURU?.username ?? '' });
  visits.splice(0, visits.length - VISITS_LONGEST);
  if (visitsLeft(used, openBooks) === 0) advanceRenewal(used, addDays(today, 1));
}
