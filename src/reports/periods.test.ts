/*
 * Tests the date ranges, aging buckets and past balances behind the reports. Each test starts by
 * opening a company, and small helpers post an invoice, a bill or a payment in one call. The
 * amounts mostly rest on a line of 100 that comes to 115 with tax. The balance tests post
 * everything first and then ask about chosen days, so a later cancellation must not reach back.
 */
import { beforeEach, expect, test } from 'vitest';
import { S, UI } from '../kernel/state.ts';
import { billBalAsOf, saleBalAsOf } from '../ledger/balances/past-balances.ts';
import { addDays, monthsBetween } from '../ledger/dates.ts';
import { approveBill, saveBill, voidBill } from '../ledger/documents/bills.ts';
import { issueSale, newCreditNoteFrom, saveSale } from '../ledger/documents/sales.ts';
import { cancelVoucher, postVoucher } from '../ledger/documents/vouchers.ts';
import type { Account } from '../ledger/records.ts';
import { openCompany, post } from '../ledger/testing/testing.ts';
import { ageBucket, aging, cashBal, owing, periodRange, priorPeriod } from './periods.ts';

beforeEach(() => {
  openCompany();
});

const line = { desc: 'x', qty: 1, price: 100, tax: 'S' };
/**
 * The extra fields are spread last, so they can replace the customer or add a due date.
 */
const invoice = (date: string, more = {}) =>
  issueSale(saveSale({ ct: 'cust', date, lines: [{ ...line, acc: '4101' }], ...more }).id);
const bill = (date: string, more = {}) =>
  approveBill(saveBill({ ct: 'sup', date, lines: [{ ...line, acc: '5202' }], ...more }).id);
/**
 * The whole amount is allocated to one document.
 */
const pay = (kind: 'rcpt' | 'pay', date: string, doc: string, amt: number) =>
  postVoucher({ kind, ct: kind === 'rcpt' ? 'cust' : 'sup', date, method: '1102', amount: amt, alloc: [{ doc, amt }] });

// 12m includes the month of the anchor, so November 2026 goes back to 1 December 2025. With years
// from 1 April, 15 March 2026 still belongs to the year begun in April 2025. An unknown period
// name is treated like ytd, and on the first day of the year the range is that one day.
test.each([
  ['mtd', '2026-11-15', '01-01', '2026-11-01'],
  ['qtd', '2026-11-15', '01-01', '2026-10-01'],
  ['qtd', '2026-03-31', '01-01', '2026-01-01'],
  ['12m', '2026-11-15', '01-01', '2025-12-01'],
  ['ytd', '2026-03-15', '04-01', '2025-04-01'],
  ['anything', '2026-04-01', '04-01', '2026-04-01'],
])('%s up to %s, with years from %s, begins on %s', (per, anchor, fyStart, from) => {
  S.settings.fyStart = fyStart;
  expect(periodRange(per, anchor)).toEqual({ from, to: anchor });
});

// Whole years step back by a year and whole months by as many months; other ranges keep their
// number of days. Counting back the 365 days of 2025 would begin on 2 January 2024 instead of 1
// January. The 30 days from 1 to 30 March go back to 30 January: 2 days in January and 28 in
// February.
test.each([
  ['2025-01-01', '2025-12-31', '2024-01-01'],
  ['2024-04-01', '2025-03-31', '2023-04-01'],
  ['2024-01-01', '2024-12-31', '2023-01-01'],
  ['2025-07-15', '2026-07-14', '2024-07-15'],
  ['2026-03-01', '2026-03-31', '2026-02-01'],
  ['2026-01-01', '2026-03-31', '2025-10-01'],
  ['2026-03-01', '2026-03-30', '2026-01-30'],
  ['2026-03-02', '2026-03-31', '2026-01-31'],
])('the period before %s to %s begins on %s', (from, to, before) => {
  expect(priorPeriod({ from, to })).toEqual({ from: before, to: addDays(from, -1) });
});

test('an empty custom period is the fiscal year to date', () => {
  UI.dash = { ...UI.dash, from: '', to: '2026-02-01' };
  // The stored end date wins over the anchor passed in.
  expect(periodRange('custom', '2026-11-15')).toEqual({ from: '2026-01-01', to: '2026-02-01' });
  expect(monthsBetween('2025-11-20', '2026-02-03')).toEqual(['2025-11', '2025-12', '2026-01', '2026-02']);
  expect(monthsBetween('2026-02-01', '2026-01-31')).toEqual([]);
});

test('aging buckets start on the day after the due date', () => {
  const days = ['2026-07-31', '2026-07-30', '2026-07-01', '2026-06-30', '2026-06-01', '2026-05-31', '2026-05-02', '2026-05-01'];
  // The due dates sit on both sides of each limit: 0 days late is cur, 1 and 30 are b30, 31 and 60
  // are b60, 61 and 90 are b90, and 91 is b90p.
  expect(days.map((due) => ageBucket(due, '2026-07-31'))).toEqual(['cur', 'b30', 'b30', 'b60', 'b60', 'b90', 'b90', 'b90p']);
});

test("deactivating a bank account doesn't change past cash balances", () => {
  post('2026-01-05', '1102', '3101', 70);
  const bank = S.accounts.find(({ code }) => code === '1102') as Account;
  bank.active = false;
  expect(cashBal('2026-01-31')).toBe(70);
});

test('open balance of an invoice on past dates', () => {
  const sale = invoice('2026-01-05');
  const receipt = pay('rcpt', '2026-01-10', sale.id, 15);
  cancelVoucher(receipt.id, '2026-02-05');
  issueSale(saveSale({ ...newCreditNoteFrom(sale.id), date: '2026-03-01', lines: [{ ...line, price: 20, acc: '4101' }] }).id);
  const days = ['2026-01-04', '2026-01-05', '2026-01-10', '2026-02-04', '2026-02-05', '2026-02-28', '2026-03-01'];
  // The invoice opens at 115. The receipt takes off 15 from 10 January and stops counting on the
  // day of its cancellation, 5 February. The credit note of 20 is 23 with tax, which leaves 92.
  expect(days.map((day) => saleBalAsOf(sale, day))).toEqual([0, 115, 100, 100, 115, 115, 92]);
  // A sale that is saved but not issued owes nothing.
  expect(saleBalAsOf(saveSale({ ct: 'cust', date: '2026-01-05', lines: sale.lines }), '2026-12-31')).toBe(0);
});

test('open balance of a bill on past dates, with withholding tax and cancellation', () => {
  const withheld = bill('2026-01-05');
  // Set straight on the approved bill: 5 of the 115 are withheld, so a payment of 110 settles it.
  withheld.wht = 5;
  const payment = pay('pay', '2026-01-20', withheld.id, 110);
  cancelVoucher(payment.id, '2026-03-20');
  const cancelled = bill('2026-02-01');
  voidBill(cancelled.id, '2026-03-20');
  const open = (day: string) => [billBalAsOf(withheld, day), billBalAsOf(cancelled, day), owing(aging('ap', day)).length];
  // Each row holds the two balances and the number of suppliers still owed. On 20 March the second
  // bill falls from 115 to 0, while the cancelled payment opens the first one again at 110.
  expect(['2026-01-19', '2026-01-20', '2026-03-19', '2026-03-20'].map(open)).toEqual([
    [110, 0, 1],
    [0, 0, 0],
    [0, 115, 1],
    [110, 0, 1],
  ]);
});

test('aging rows are sorted by total; equal totals keep document order', () => {
  S.contacts.push(...['a', 'b'].map((id) => ({ id, code: id, kind: 'customer' as const, ar: id, en: id })));
  invoice('2026-01-01', { ct: 'b', due: '2026-03-01' });
  // Without a due date the invoice date counts: 1 January is 60 days before 2 March, which is
  // still b60.
  invoice('2026-01-01', { ct: 'a' });
  invoice('2026-02-01');
  invoice('2026-03-01', { due: '2026-03-31' });
  const rows = aging('ar', '2026-03-02').map(({ ct, cur, b30, b60, total, docs }) => [ct, cur, b30, b60, total, docs.length]);
  // b stands before a although both total 115, because its invoice was entered first.
  expect(rows).toEqual([
    ['cust', 115, 115, 0, 230, 2],
    ['b', 0, 115, 0, 115, 1],
    ['a', 0, 0, 115, 115, 1],
  ]);
});
