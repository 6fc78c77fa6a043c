import { daysBetween } from '../../../ledger/dates.ts';
import { acc as accountOf } from '../../../ledger/lookups.ts';
import { r2 } from '../../../ledger/money.ts';
import type { BankLine, BankPart } from '../bank.rules.ts';
import { type BankBookItem, inDateOrder } from '../bank-book.ts';
import { isCardPayment } from '../card-sales.ts';
import { type HighestFee, highestCardFee, noFee } from './bank-fees.ts';
import { FEW, groupOf, isWrittenCheque, partOf, rowOf } from './entry-sums.ts';
import { addTo } from './line-names.ts';

/** Money that the books may have already: a line must not enter it again unseen. */

/** How many days before or after a line its money may be in the books. */
export const NEAR = 10;

/** Whether an entry may include the money of a line that would go to one of these accounts: all salaries of a month, or all cash of a day. */
export const mayInclude =
  (...accounts: readonly (string | undefined)[]) =>
  ({ entry, amt }: BankBookItem): boolean =>
    entry.lines.some(({ acc, dr, cr }) => {
      if (!accounts.includes(acc) || (dr - cr) * amt >= 0) return false;
      const { type, cash } = accountOf(acc) ?? {};
      return type === 'liability' || !!cash;
    });

/** Payments to which the bank has added a fee, or the rest of one that was entered with them; the smallest fee first. */
function lessFee(paid: number, transfers: readonly BankBookItem[], highestFee: HighestFee): (readonly BankPart[])[] {
  const byEntry = new Map<string, BankBookItem[]>();
  for (const item of transfers) addTo(byEntry, item.entry.id, item);
  return [...byEntry.values()]
    .map((items) => ({ items, fee: r2(paid - groupOf(items).total) }))
    .filter(({ fee }) => fee > 0 && fee <= highestFee(paid))
    .sort((a, b) => a.fee - b.fee)
    .map(({ items }) => items.map(partOf));
}

/**
 * What a line would take of entries that may have its money already, the likeliest first: one of its amount, some in a row that
 * come to it and to what the bank has kept, a payment to which the bank has added its fee, or a part of a larger one. `near` has
 * what no line stands for yet.
 */
export function* moneyInBooks(
  line: Readonly<BankLine>,
  near: readonly BankBookItem[],
  mayShare: (larger: BankBookItem) => boolean,
  highestFee: HighestFee = isCardPayment(line) ? highestCardFee : noFee,
): Generator<readonly BankPart[], void> {
  const amount = r2(line.amt);
  const daysTo = ({ entry }: BankBookItem): number => Math.abs(daysBetween(entry.date, line.date));
  const same = near.filter(({ amt }) => amt === amount);
  for (const item of same.sort((a, b) => daysTo(a) - daysTo(b))) yield [partOf(item)];

  const transfers = near.length > FEW ? [] : near.filter((item) => !isWrittenCheque(item));
  const inOrder = transfers.sort((a, b) => inDateOrder(a.entry, b.entry)).map((item) => groupOf([item]));
  const row = rowOf(Math.abs(amount), inOrder, amount > 0 ? highestFee : noFee);
  if (row) yield row.items.map(partOf);

  if (amount < 0 && highestFee !== noFee) yield* lessFee(-amount, transfers, highestFee);

  for (const item of near) {
    const { entry, amt, of = amt } = item;
    if (Math.abs(amt) > Math.abs(amount) && mayShare(item)) yield [{ je: entry.id, amt: amount, of }];
  }
}
