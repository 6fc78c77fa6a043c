import { inDateOrder } from '../../intake/bank/bank-book.ts';
import { bLine } from '../../intake/bank/bank-posting.ts';
import { CARD_ROLE } from '../../intake/bank/card-sales.rules.ts';
import { isCardPayment } from '../../intake/bank/card-sales.ts';
import { S } from '../../kernel/state.ts';
import { L, ltr, nm } from '../../kernel/texts.ts';
import { entriesOn } from '../../ledger/balances/journal.ts';
import { supplierAccounts } from '../../ledger/balances/party-accounts.ts';
import { addDays, daysBetween, monthEnd, ymAdd, ymOf } from '../../ledger/dates.ts';
import { acc, accLabel, contact, role } from '../../ledger/lookups.ts';
import { fmt, r2, sum } from '../../ledger/money.ts';
import { lineCalc } from '../../ledger/posting/lines.ts';
import { openDate } from '../../ledger/posting/posting.ts';
import type { Bill, Voucher } from '../../ledger/records.ts';
import { cur } from '../../shell/cells.ts';
import type { CloseFinding } from './close-finding.ts';

/** Commission on card sales that was kept from the payouts, and is on a bill as well. */

/** By how much the bill of a month may differ: statements don't begin and end with it. */
const DIFFERENCE = 0.15;
/** How many days a bill for a single payout may be apart from it. */
const DAYS_FROM_PAYOUT = 3;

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

const chargesOf = ({ lines }: Readonly<Bill>): number[] => {
  const charges = role('bank_chg');
  return lines.filter(({ acc: code }) => code === charges).map((line) => lineCalc(line).total);
};

/**
 * What a bill charges for card sales, if that is about what was kept for its month or the one before. The rent of a terminal is on such
 * bills, too, and the same each month.
 */
function commissionOn(bill: Readonly<Bill>, others: readonly Readonly<Bill>[], fees: readonly Readonly<Voucher>[]): number {
  const charged = chargesOf(bill);
  if (!charged.length) return 0;
  const month = ymOf(bill.date);
  const kept = [month, ymAdd(month, -1)].map((each) => keptFor(each, fees));
  const near = fees.filter(({ date }) => Math.abs(daysBetween(date, bill.date)) <= DAYS_FROM_PAYOUT).map(({ amount }) => amount);
  const isKept = (amount: number): boolean =>
    near.includes(amount) || kept.some((fee) => Math.abs(fee - amount) <= fee * DIFFERENCE);
  const earlier = new Set(others.flatMap((other) => (ymOf(other.date) === month ? [] : chargesOf(other))));
  return [r2(sum(charged)), ...charged].find((amount) => amount > 0 && isKept(amount) && !earlier.has(amount)) ?? 0;
}

/** Whether an entry has taken a commission off again. The bill stays open, and the amount is on the supplier's account. */
function isTakenOff(ct: string, amount: number): boolean {
  const [payable, charges] = [role('ap'), role('bank_chg')];
  return entriesOn([charges]).some(
    ({ reversedBy, lines }) =>
      !reversedBy &&
      lines.some((line) => line.acc === payable && line.ct === ct && line.dr === amount) &&
      lines.some((line) => line.acc === charges && line.cr === amount),
  );
}

interface Month {
  bySupplier: ReadonlyMap<string, readonly Readonly<Bill>[]>;
  isInMonth: (document: { date: string }) => boolean;
}

export function feesBilled({ bySupplier, isInMonth }: Month): CloseFinding[] {
  const fees = S.vouchers.filter(isKeptFee).sort(inDateOrder);
  if (!fees.length) return [];
  const [payable, charges] = [accLabel(role('ap')), accLabel(role('bank_chg'))];
  return [...bySupplier].flatMap(([ct, bills]) =>
    bills.filter(isInMonth).flatMap((bill): CloseFinding[] => {
      const amount = commissionOn(bill, bills, fees);
      const { balance = 0, documents = [] } = (amount && supplierAccounts().get(ct)) || {};
      const isOpen = balance > 0 && documents.some(({ document }) => document === bill);
      if (!isOpen || isTakenOff(ct, amount)) return [];
      const day = openDate(bill.date);
      return [
        {
          id: `fees-${bill.no}`,
          sev: 'warn',
          t: `${L('عمولة بطاقات قد تكون محسوبة مرتين: ', 'Card commission may count twice: ')}${nm(contact(ct))}`,
          d: L(
            `${ltr(bill.no)} · ${fmt(amount)} ${cur()}. إن كان هذا المبلغ عمولة خُصمت من دفعات البطاقات فهو في المصروفات من قبل: لا تدفعه، وأدخل به قيد يومية بتاريخ ${ltr(day)}، ${payable} مدين باسم المورد، و${charges} دائن`,
            `${bill.no} · ${fmt(amount)} ${cur()}. If this amount is commission that was kept from the card payments, it is a cost already: don't pay it, and enter a journal entry for it, dated ${day}: debit ${payable} with the supplier, credit ${charges}`,
          ),
          go: 'bills',
        },
      ];
    }),
  );
}
