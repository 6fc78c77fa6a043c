import { addDays, addMonths } from '../../ledger/dates.ts';
import { sum } from '../../ledger/money.ts';
import type { ClubPlan } from './club-plans.rules.ts';
import type { ClubSubscription } from './club-records.rules.ts';

/** The period of a subscription, and its state on a day. */

type Subscription = Readonly<ClubSubscription>;

/** The last day of a subscription that begins on a day, before any freeze. */
export const cBaseEnd = ({ months, days }: Pick<ClubPlan, 'months' | 'days'>, start: string): string =>
  addDays(months > 0 ? addMonths(start, months) : addDays(start, Math.max(1, days)), -1);

export const cFrozenDays = ({ freezes }: Pick<Subscription, 'freezes'>): number => sum(freezes, ({ days }) => days);

/** The last day: every freeze moves it. */
export const cEnd = (subscription: Pick<Subscription, 'baseEnd' | 'freezes'>): string =>
  addDays(subscription.baseEnd, cFrozenDays(subscription));

export type SubscriptionState = 'active' | 'upcoming' | 'frozen' | 'expired' | 'cancelled';

export function stateOn(subscription: Subscription, day: string): SubscriptionState {
  if (subscription.status === 'cancelled') return 'cancelled';
  if (subscription.freezes.some(({ from, to }) => from <= day && day <= to)) return 'frozen';
  if (day < subscription.start) return 'upcoming';
  return day > cEnd(subscription) ? 'expired' : 'active';
}

/** The latest start first. */
export const latestStart = (a: Subscription, b: Subscription): number => (a.start < b.start ? 1 : a.start > b.start ? -1 : 0);

/** The subscription that counts on a day, of those of one member with the latest start first. */
export function currentOf(subscriptions: readonly Subscription[], day: string): Subscription | undefined {
  // Of those that begin on one day, all but the latest are used up.
  const valid = subscriptions
    .filter(({ status }) => status !== 'cancelled')
    .reverse()
    .sort(latestStart);
  const inState = (...states: SubscriptionState[]): Subscription | undefined =>
    valid.find((subscription) => states.includes(stateOn(subscription, day)));
  return inState('active', 'frozen') ?? inState('upcoming') ?? valid[0];
}

/** The first subscription whose period has a day in common with a new one. */
export const overlapping = (subscriptions: readonly Subscription[], start: string, end: string): Subscription | undefined =>
  subscriptions.find((other) => other.status !== 'cancelled' && cEnd(other) >= start && other.start <= end);
