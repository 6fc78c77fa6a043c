/*
 * Builds the journal lines of a receipt or payment voucher: money on v.method against a
 * receivable, payable or listed counter accounts, then any exchange difference and bank fee.
 */
import type { Books } from './books.ts';
import { counterLinesOf } from './dues.ts';
import { role } from './lookups.ts';
import { r2 } from './money.ts';
import type { LineInput, Voucher } from './records.ts';

/** What a receipt posts. A payment has debits and credits swapped, except for the bank fee. */
export function voucherLines(v: Readonly<Voucher>, books: Books): LineInput[] {
  const receipt = v.kind === 'rcpt';
  const side = (amount: number, debit: boolean): { dr: number } | { cr: number } =>
    debit === receipt ? { dr: amount } : { cr: amount };
  const difference = r2(v.fxAdj ?? 0);
  const fee = r2(v.fee ?? 0);
  const lines = counterLinesOf(v);
  // With a v.ct the counter line absorbs the exchange difference, so a receipt of 100 with fxAdj 5
  // debits 100 and 5 and credits 105.
  const counter: LineInput[] = v.ct
    ? [{ acc: role(receipt ? 'ar' : 'ap', books), ...side(r2(v.amount + difference), false), ct: v.ct, proj: v.proj }]
    : lines.map((line) => ({
        acc: line.acc,
        ...side(line.amt, false),
        proj: line.proj,
        ...(lines.length > 1 && { note: line.memo }),
      }));
  // The fee bypasses side() because it leaves v.method on receipts and payments alike.
  return [
    { acc: v.method, ...side(v.amount, true) },
    ...counter,
    ...(difference ? [{ acc: role('fx', books), ...side(Math.abs(difference), difference > 0) }] : []),
    ...(fee > 0
      ? [
          { acc: role('bank_chg', books), dr: fee },
          { acc: v.method, cr: fee },
        ]
      : []),
  ];
}
