import { daysBetween } from '../../../ledger/dates.ts';
import { acc as accountOf } from '../../../ledger/lookups.ts';
import { r2 } from '../../../ledger/money.ts';
import type { BankLine } from '../bank.rules.ts';
import { type BankBookItem, inDateOrder } from '../bank-book.ts';
import { isCardPayment, MOST_KEPT } from '../card-sales.ts';
import { FEW, groupOf, isWrittenCheque, rowOf } from './entry-sums.ts';

/** Money that the books may have already: a line must not enter it again unseen. */

/** How many days before or after a line its money may be in the books. */
export const NEAR = 10;

/**
 * The entries that may be the money of a line: one of the same amount, a larger one on the liability account to which the line would
 * go, such as all salaries of a month, or some in a row that come to it and to what the bank has kept. `near` has what no line stands for
 * yet.
 */
export function sameMoney(
  line: Readonly<BankLine>,
  near: readonly BankBookItem[],
  account = '',
  mostKept = isCardPayment(line) ? MOST_KEPT : 0,
): readonly BankBookItem[] {
  const amount = r2(line.amt);
  const daysTo = ({ entry }: BankBookItem): number => Math.abs(daysBetween(entry.date, line.date));
  const [same] = near.filter(({ amt }) => amt === amount).sort((a, b) => daysTo(a) - daysTo(b));
  if (same) return [same];
  const isLarger = ({ amt, entry }: BankBookItem): boolean =>
    Math.abs(amt) > Math.abs(amount) && entry.lines.some(({ acc }) => acc === account);
  const larger = accountOf(account)?.type === 'liability' ? near.find(isLarger) : undefined;
  if (larger) return [larger];
  if (!near.length || near.length > FEW) return [];
  const inOrder = near
    .filter((item) => !isWrittenCheque(item))
    .sort((a, b) => inDateOrder(a.entry, b.entry))
    .map((item) => groupOf([item]));
  return rowOf(Math.abs(amount), inOrder, mostKept)?.items ?? [];
}
