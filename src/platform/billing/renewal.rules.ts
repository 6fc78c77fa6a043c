import { addDays, addMonths } from '../../ledger/dates.ts';
import type { SubscriptionInvoice } from './billing.rules.ts';

/** The period that the next invoice of a subscriber covers. */

/** Whether an invoice is for a term of the subscription. Upgrades and extra services come on top. */
export const isTerm = ({ kind, status }: Pick<SubscriptionInvoice, 'kind' | 'status'>): boolean =>
  status !== 'void' && ['new', 'renew'].includes(kind);

/** The last day of a term of so many months: one month from 10 May ends on 9 June. */
export const termEnd = (from: string, months: number): string => addDays(addMonths(from, months), -1);

export interface Renewal {
  kind: 'new' | 'renew';
  from: string;
  /** The last day of the subscription that is billed; none for a new subscriber. */
  ends: string | undefined;
}

export function nextTerm(invoices: readonly SubscriptionInvoice[], today: string): Renewal {
  const ends = invoices
    .filter(isTerm)
    .map(({ to }) => to)
    .sort()
    .at(-1);
  return { kind: ends ? 'renew' : 'new', from: ends && ends >= today ? addDays(ends, 1) : today, ends };
}
