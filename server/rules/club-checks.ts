import type { ClubSubscription } from '../../src/industries/club/club-records.rules.ts';
import { daysBetween } from '../../src/ledger/dates.ts';
import { notYours } from '../refusals.ts';
import type { Check } from './check.ts';

/** A membership that was sold begins later only because an earlier one of the member was frozen, and by no more days. */
export const checkMembership: Check = ({ list, before, after }, { booksBefore, booksAfter }) => {
  if (list !== 'clubSubs' || !before || !after || before['start'] === after['start']) return;
  const [{ start }, { start: later, member }] = [before, after] as unknown as [ClubSubscription, ClubSubscription];
  const frozen = booksAfter.sum('frozen days', member) - booksBefore.sum('frozen days', member);
  const days = daysBetween(start, later);
  if (days < 0 || days > frozen) throw notYours();
};
