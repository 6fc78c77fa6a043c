import type { Books } from '../books.ts';
import { role } from '../lookups.ts';
import { r2 } from '../money.ts';
import type { LineInput, Voucher } from '../records.ts';
import { counterLinesOf } from './dues.ts';
import { side } from './entry-lines.ts';

/** Why a voucher is refused whose bank fee is not lower than its amount. */
export const HIGH_FEE = [
  'الرسوم البنكية يجب أن تكون أقل من مبلغ السند',
  'The bank fee must be lower than the amount of the voucher',
] as const;

export const isFeeLower = (fee: number | undefined, amount: number): boolean => !fee || r2(fee) < amount;

/** The entry lines of a receipt. For a payment, debits and credits are swapped, except for the bank fee. */
export function voucherLines(v: Readonly<Voucher>, books: Books): LineInput[] {
  const receipt = v.kind === 'rcpt';
  const difference = r2(v.fxAdj ?? 0);
  const fee = r2(v.fee ?? 0);
  const lines = counterLinesOf(v);
  const counter: LineInput[] = v.ct
    ? [{ acc: role(receipt ? 'ar' : 'ap', books), ...side(r2(v.amount + difference), !receipt), ct: v.ct, proj: v.proj }]
    : lines.map((line) => ({
        acc: line.acc,
        ...side(line.amt, !receipt),
        proj: line.proj,
        ...(lines.length > 1 && { note: line.memo }),
      }));
  return [
    { acc: v.method, ...side(v.amount, receipt) },
    ...counter,
    ...(difference ? [{ acc: role('fx', books), ...side(Math.abs(difference), receipt ? difference > 0 : difference < 0) }] : []),
    ...(fee > 0
      ? [
          { acc: role('bank_chg', books), dr: fee },
          { acc: v.method, cr: fee },
        ]
      : []),
  ];
}
