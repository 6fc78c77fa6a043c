/*
 * Turns a few facts into saved and posted documents by way of the ledger's own functions. Bills
 * are saved and then approved, invoices saved and then issued, and the returned record is what the
 * payment helpers take. Those helpers read the open balance or the payroll totals when called, so
 * a payment has to follow its document. Money moves through BANK unless a caller of pay passes
 * another method.
 */
import { L } from '../../kernel/texts.ts';
import { addDays, MONTHS_AR } from '../../ledger/dates.ts';
import { approveBill, billBalance, saveBill } from '../../ledger/documents/bills.ts';
import { issueSale, saleBalance, saveSale } from '../../ledger/documents/sales.ts';
import { postVoucher, type VoucherInput } from '../../ledger/documents/vouchers.ts';
import { contact, role } from '../../ledger/lookups.ts';
import { payrollTotals } from '../../ledger/payroll/payroll.ts';
import { type EntryInput, postEntry } from '../../ledger/posting/posting.ts';
import type { Bill, BillLine, JournalEntry, PayrollRun, Sale, SaleLine, Voucher } from '../../ledger/records.ts';

/** Documents of the demo companies, each posted in one step. */

export const BANK = '1102';
export const CASH = '1101';

/**
 * The month number is one ahead of the array index: '2026-03' gives 3 and reads index 2.
 */
export const monthAr = (ym: string): string => `${MONTHS_AR[Number(ym.slice(5)) - 1]} ${ym.slice(0, 4)}`;
/**
 * The date is parsed as midnight UTC, so it is formatted in UTC too; a zone west of it would show
 * the month before.
 */
export const monthEn = (ym: string): string =>
  new Date(`${ym}-01`).toLocaleDateString('en', { month: 'long', year: 'numeric', timeZone: 'UTC' });

/**
 * Falls back to 30 days when no terms are found; terms of 0 are kept and make the document due the
 * same day.
 */
export const dueOf = (ct: string, date: string): string => addDays(date, contact(ct)?.terms ?? 30);

export type Described = { desc: string; descEn: string };

/** An invoice or bill line with quantity 1. */
export const single = <T extends object>(desc: string, descEn: string, price: number, acc: string, more?: T) => ({
  desc,
  descEn,
  qty: 1,
  price,
  tax: 'S',
  acc,
  ...more,
});

/**
 * Since more is spread last, it can replace the computed due date or any other field.
 */
export const approved = (
  ct: string,
  date: string,
  supRef: string,
  lines: (BillLine & Described)[],
  more: Partial<Bill> = {},
): Bill => approveBill(saveBill({ ct, date, due: dueOf(ct, date), supRef, lines, ...more }).id);

export const issued = (ct: string, date: string, lines: SaleLine[], more: Partial<Sale> = {}): Sale =>
  issueSale(saveSale({ kind: 'inv', ct, date, due: dueOf(ct, date), lines, ...more }).id);

/**
 * Allocates the whole amount to this one document and carries its project over to the voucher.
 */
const settle = (kind: Voucher['kind'], date: string, { id, ct, proj }: Bill | Sale, amount: number, memo: string): Voucher =>
  postVoucher({ kind, date, method: BANK, amount, ct, proj, memo, alloc: [{ doc: id, amt: amount }] });

export const payBill = (date: string, bill: Bill, memo: string): Voucher => settle('pay', date, bill, billBalance(bill), memo);

/**
 * Without an amount the full open balance is collected; a smaller amount leaves the rest of the
 * invoice open.
 */
export const receive = (date: string, sale: Sale, amount = saleBalance(sale)): Voucher =>
  settle(
    'rcpt',
    date,
    sale,
    amount,
    L(`تحصيل الفاتورة ${sale.no} بحوالة بنكية`, `Invoice ${sale.no} collected by bank transfer`),
  );

/** A payment without a supplier. */
export const pay = (date: string, counterAcc: string, amount: number, memo: string, more: Partial<VoucherInput> = {}): Voucher =>
  postVoucher({ kind: 'pay', date, method: BANK, amount, counterAcc, memo, ...more });

/** A manual entry. */
export const enter = (input: EntryInput): JournalEntry => postEntry({ src: { t: 'manual' }, ...input });

/** Pays the salaries of a posted payroll. */
export function paySalaries(run: PayrollRun): Voucher {
  const memo = L(`صرف رواتب ${monthAr(run.period)}`, `Salaries for ${monthEn(run.period)}`);
  return pay(run.date, role('sal_pay'), payrollTotals(run).net, memo, { payroll: run.id });
}

/** Pays the social insurance of a payroll. */
export function payInsurance(date: string, run: PayrollRun): Voucher {
  const { gosiEe, gosiEr } = payrollTotals(run);
  const memo = L(`اشتراكات التأمينات ${monthAr(run.period)}`, `GOSI contributions ${monthEn(run.period)}`);
  // Employee and employer shares are paid together in one voucher, tied to the run through
  // gosiFor.
  return pay(date, role('gosi_pay'), gosiEe + gosiEr, memo, { gosiFor: run.id });
}
