import { S } from '../../kernel/state.ts';
import { localTime, todayISO } from '../../ledger/dates.ts';
import { openBooks } from '../../ledger/lookups.ts';
import { visitsLeft } from './club-collections.rules.ts';
import { currentOf, latestStart, type SubscriptionState, stateOn } from './club-periods.rules.ts';
import type { ClubPlan } from './club-plans.rules.ts';
import type { ClubMember, ClubSubscription } from './club-records.rules.ts';
import { revenueAccount } from './club-revenue.rules.ts';

/** Reads the records of the club. */

export type Member = Readonly<ClubMember>;
export type Subscription = Readonly<ClubSubscription>;
export type MemberState = SubscriptionState | 'none';

export const cPlan = (id: string | undefined): Readonly<ClubPlan> | undefined => openBooks.find('clubPlans', id ?? '');
export const cMem = (id: string | undefined): Member | undefined => openBooks.find('clubMembers', id ?? '');
export const cSub = (id: string | undefined): Subscription | undefined => openBooks.find('clubSubs', id ?? '');

/** The members who have not been deactivated. */
export const registeredMembers = (): Member[] => S.clubMembers.filter(({ active }) => active !== false);

export const cState = (subscription: Subscription, day: string = todayISO()): SubscriptionState => stateOn(subscription, day);

/** The subscriptions of a member, the latest start first. */
export const cSubsOf = (member: string): Subscription[] =>
  S.clubSubs.filter((subscription) => subscription.member === member).sort(latestStart);

/** The subscription of a member that counts on a day. For many members use `membersToday`. */
export const cCurrent = (member: string, day: string = todayISO()): Subscription | undefined => currentOf(cSubsOf(member), day);

/** The day of the last visit, once the visits of a subscription are used up. */
export function usedUpOn(subscription: Subscription): string | undefined {
  if ((visitsLeft(subscription, openBooks) ?? 1) > 0) return undefined;
  return localTime(S.clubVisits.findLast(({ sub }) => sub === subscription.id)?.at ?? '').slice(0, 10);
}

export const cMemState = (member: string): MemberState => {
  const current = cCurrent(member);
  return current ? cState(current) : 'none';
};

export interface MemberToday {
  id: string;
  member: Member;
  current: Subscription | undefined;
  state: MemberState;
}

/** All registered members with their current subscriptions, from one pass over the books. */
export function membersToday(): MemberToday[] {
  const today = todayISO();
  const byMember = new Map<string, Subscription[]>();
  for (const subscription of [...S.clubSubs].sort(latestStart)) {
    const others = byMember.get(subscription.member);
    if (others) others.push(subscription);
    else byMember.set(subscription.member, [subscription]);
  }
  return registeredMembers().map((member) => {
    const current = currentOf(byMember.get(member.id) ?? [], today);
    return { id: member.id, member, current, state: current ? stateOn(current, today) : 'none' };
  });
}

/** The account of prepaid memberships, if the company has one. */
export const cDefAcc = (): string | undefined => openBooks.role('club_def');

export const cRevAcc = (): string => revenueAccount(openBooks);
