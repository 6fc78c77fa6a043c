import type { Books } from '../books.ts';
import { role } from '../lookups.ts';
import { r2, sum } from '../money.ts';
import type { LineInput, Offset, Voucher } from '../records.ts';
import { counterLinesOf } from './dues.ts';
import { type FormerEntry, side } from './entry-lines.ts';

/** Why a voucher is refused whose bank fee is not lower than its amount. */
export const HIGH_FEE = [
  'الرسوم البنكية يجب أن تكون أقل من مبلغ السند',
  'The bank fee must be lower than the amount of the voucher',
] as const;

export const isFeeLower = (fee: number | undefined, amount: number): boolean => !fee || r2(fee) < amount;

/** Why a voucher is refused that moves money within one account. */
export const SAME_ACCOUNT = [
  'الحساب المقابل لا يمكن أن يكون نفس حساب النقدية',
  'Counter account cannot be the same cash account',
] as const;

/** Why an exchange difference is refused. */
export const NO_EXCHANGE = [
  'فرق العملة لا يأتي إلا من سداد مستند بعملة أجنبية',
  'An exchange difference only comes from settling a document in a foreign currency',
] as const;

/** Whether a difference comes from the settled foreign documents. It can't settle them without any money. */
export function isExchange({ fxAdj = 0, alloc = [] }: Pick<Voucher, 'fxAdj' | 'alloc'>, books: Books): boolean {
  const settled = sum(alloc, ({ doc, amt }) => ((books.find('sales', doc) ?? books.find('bills', doc))?.fc ? amt : 0));
  return !fxAdj || settled > Math.max(0, fxAdj);
}

/** The entry lines of a receipt. For a payment, debits and credits are swapped, except for the bank fee. */
export function voucherLines(voucher: Readonly<Voucher>, books: Books): LineInput[] {
  const receipt = voucher.kind === 'rcpt';
  const difference = r2(voucher.fxAdj ?? 0);
  const fee = r2(voucher.fee ?? 0);
  const lines = counterLinesOf(voucher);
  const counter: LineInput[] = voucher.ct
    ? [
        {
          acc: role(receipt ? 'ar' : 'ap', books),
          ...side(r2(voucher.amount + difference), !receipt),
          ct: voucher.ct,
          proj: voucher.proj,
        },
      ]
    : lines.map((line) => ({
        acc: line.acc,
        ...side(line.amt, !receipt),
        proj: line.proj,
        ...(lines.length > 1 && { note: line.memo }),
      }));
  return [
    { acc: voucher.method, ...side(voucher.amount, receipt) },
    ...counter,
    ...(difference ? [{ acc: role('fx', books), ...side(Math.abs(difference), receipt ? difference > 0 : difference < 0) }] : []),
    ...(fee > 0
      ? [
          { acc: role('bank_chg', books), dr: fee },
          { acc: voucher.method, cr: fee },
        ]
      : []),
  ];
}

/** The entry lines of an amount on account that settles a document at another rate; none without an exchange difference. */
export function offsetLines({ kind, ct, fxAdj = 0 }: Readonly<Offset>, books: Books): LineInput[] {
  if (!fxAdj) return [];
  const receipt = kind === 'rcpt';
  const isLoss = receipt === fxAdj > 0;
  return [
    { acc: role('fx', books), ...side(Math.abs(fxAdj), isLoss) },
    { acc: role(receipt ? 'ar' : 'ap', books), ...side(Math.abs(fxAdj), !isLoss), ct },
  ];
}

/** The entries that a voucher had before it was corrected, as far as its history tells. */
export const formerEntries = ({ kind, history = [] }: Readonly<Voucher>): FormerEntry[] =>
  history.map(({ je, date, method, amount, ct, counterAcc }) => {
    const lines = [{ acc: method, ...side(amount, kind === 'rcpt') }, ct ? { ct } : { acc: counterAcc }];
    return { je, date, lines };
  });
