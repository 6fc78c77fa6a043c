import type { Books } from '../../ledger/books.ts';
import { daysBetween } from '../../ledger/dates.ts';
import { role } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import type { DocumentEntry } from '../../ledger/posting/entry-lines.ts';
import { cEnd } from './club-periods.rules.ts';
import type { ClubRecognition, ClubSubscription } from './club-records.rules.ts';

/** Which part of a prepaid subscription is earned, and what a recognition run posts. */

/** What the invoice of a subscription has brought, before VAT. */
export interface PrepaidRevenue {
  /** The net amount of the invoice. */
  net: number;
  /** What invoice and credit notes have left in the deferred-revenue account. */
  deferred: number;
}

/**
 * The revenue earned through a day. It accrues evenly over the days of the period, to its cancellation at most, and
 * never exceeds what credit notes have left. Once the period is over, nothing stays deferred: what a cancelled
 * subscription was not credited belongs to the club.
 */
export function earnedThrough(subscription: Readonly<ClubSubscription>, { net, deferred }: PrepaidRevenue, day: string): number {
  const { start, cancelled = day } = subscription;
  const end = cEnd(subscription);
  if (day > end) return deferred;
  const last = cancelled < day ? cancelled : day;
  if (last < start) return 0;
  const share = (daysBetween(start, last) + 1) / (daysBetween(start, end) + 1);
  return Math.min(r2(net * share), deferred);
}

/** The account of membership revenue. */
export const revenueAccount = (books: Books): string => books.role('club_rev') ?? role('service_rev', books);

/** The journal entry of a recognition run. */
export function recognitionEntry({ je, date, amount }: Readonly<ClubRecognition>, books: Books): DocumentEntry[] {
  const accounts = [role('club_def', books), revenueAccount(books)];
  const [debit, credit] = (amount < 0 ? accounts.reverse() : accounts) as [string, string];
  const size = Math.abs(amount);
  return [
    {
      je,
      date,
      lines: [
        { acc: debit, dr: size },
        { acc: credit, cr: size },
      ],
    },
  ];
}
