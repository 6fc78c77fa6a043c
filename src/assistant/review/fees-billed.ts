import { inDateOrder } from '../../intake/bank/bank-book.ts';
import { bLine } from '../../intake/bank/bank-posting.ts';
import { CARD_ROLE } from '../../intake/bank/card-sales.rules.ts';
import { isCardPayment } from '../../intake/bank/card-sales.ts';
import { S } from '../../kernel/state.ts';
import { L, ltr, nm } from '../../kernel/texts.ts';
import { supplierAccounts } from '../../ledger/balances/party-accounts.ts';
import { addDays, daysBetween, monthEnd, ymAdd, ymOf } from '../../ledger/dates.ts';
import { billBalance } from '../../ledger/documents/bills.ts';
import { acc, accLabel, contact, role } from '../../ledger/lookups.ts';
import { fmt, halfUnit, r2, sum } from '../../ledger/money.ts';
import { lineCalc } from '../../ledger/posting/lines.ts';
import type { Bill, Voucher } from '../../ledger/records.ts';
import { cur } from '../../shell/cells.ts';
import type { CloseFinding } from './close-finding.ts';

/** Commission on card sales that was kept from the payouts, and is on a bill as well. */

/** By how much the bill of a month may differ: statements don't begin and end with it. */
const DIFFERENCE = 0.15;

/** Whether a payment enters what was kept from payouts: of the till's card sales, of payments by link, or of invoices paid by card. */
export function isKeptFee({ kind, status, ct, method, bankLine }: Readonly<Voucher>): boolean {
  if (kind !== 'pay' || status !== 'posted' || ct) return false;
  const line = bLine(bankLine);
  return [CARD_ROLE, 'pay_clear'].includes(acc(method)?.role ?? '') || (!!line && isCardPayment(line));
}

/** What was kept for the days of a month. Each fee is for those since the one before. */
function keptFor(month: string, fees: readonly Readonly<Voucher>[]): number {
  const [before, end] = [monthEnd(ymAdd(month, -1)), monthEnd(month)];
  let last = '';
  let kept = 0;
  for (const { date, amount } of fees) {
    const since = last && last < date ? last : addDays(date, -1);
    const days = daysBetween(since > before ? since : before, date < end ? date : end);
    kept += (amount * Math.max(0, days)) / daysBetween(since, date);
    last = date;
  }
  return kept;
}

interface Month {
  bySupplier: ReadonlyMap<string, readonly Readonly<Bill>[]>;
  isInMonth: (document: { date: string }) => boolean;
}

/**
 * Returns a function that gives what a bill charges for card sales, if that is about what was kept for its month or the one before. The
 * rent of a terminal is on such bills, too, and the same each month.
 */
function commissionSearch(
  fees: readonly Readonly<Voucher>[],
): (bill: Readonly<Bill>, others: readonly Readonly<Bill>[]) => number {
  const charges = role('bank_chg');
  const known = new Map<string, number>();
  const keptIn = (month: string): number => {
    const kept = known.get(month) ?? keptFor(month, fees);
    known.set(month, kept);
    return kept;
  };
  const amountsOf = ({ lines }: Readonly<Bill>): number[] => {
    const amounts = lines.filter((line) => line.acc === charges).map((line) => lineCalc(line).total);
    return [sum(amounts), ...amounts];
  };
  return (bill, others) => {
    const month = ymOf(bill.date);
    const kept = [month, ymAdd(month, -1)].map(keptIn);
    const isKept = (amount: number): boolean =>
      kept.some((fee) => Math.abs(fee - amount) <= fee * DIFFERENCE) || fees.some((fee) => fee.amount === amount);
    const isRent = (amount: number): boolean =>
      others.some((other) => ymOf(other.date) !== month && amountsOf(other).includes(amount));
    return amountsOf(bill).find((amount) => amount > 0 && isKept(amount) && !isRent(amount)) ?? 0;
  };
}

export function feesBilled({ bySupplier, isInMonth }: Month): CloseFinding[] {
  const fees = S.vouchers.filter(isKeptFee).sort(inDateOrder);
  if (!fees.length) return [];
  const commissionOn = commissionSearch(fees);
  const [payable, charges] = [accLabel(role('ap')), accLabel(role('bank_chg'))];
  return [...bySupplier].flatMap(([ct, bills]) => {
    // The entry that puts it right leaves the bill open, and its amount on account.
    let left = supplierAccounts().get(ct)?.onAccount ?? 0;
    return bills.toSorted(inDateOrder).flatMap((bill): CloseFinding[] => {
      const isOpen = bill.status === 'approved' && !bill.opening && billBalance(bill) > 0;
      const amount = isOpen ? commissionOn(bill, bills) : 0;
      left = r2(left - amount);
      if (!amount || !isInMonth(bill) || left > -halfUnit()) return [];
      return [
        {
          id: `fees-${bill.no}`,
          sev: 'warn',
          t: `${L('عمولة بطاقات قد تكون محسوبة مرتين: ', 'Card commission may count twice: ')}${nm(contact(ct))}`,
          d: L(
            `${ltr(bill.no)} · ${fmt(amount)} ${cur()}. خُصمت عمولة البطاقات من دفعاتها، وهي في المصروفات من قبل. إن كانت الفاتورة عنها فلا تدفعها، وأدخل قيد يومية بهذا المبلغ: ${payable} مدين باسم المورد، و${charges} دائن`,
            `${bill.no} · ${fmt(amount)} ${cur()}. The commission was kept from the card payments and is a cost already. If the bill is for it, don't pay it, and enter a journal entry of this amount: debit ${payable} with the supplier, credit ${charges}`,
          ),
          go: 'bills',
        },
      ];
    });
  });
}
