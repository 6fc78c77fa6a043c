/*
 * Checks which alerts appear for given books on a given day, with their wording, severity, order
 * and target. Each test builds its documents in a fresh company and asks for the list as of a
 * fixed date, so the clock plays no part. Many amounts and dates sit exactly on a limit, to pin
 * down which side of it raises an alert. Registered producers stay for the whole run, unlike the
 * books.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { S, setP } from '../../kernel/state.ts';
import { addAsset } from '../../ledger/assets/assets.ts';
import { ctyApply } from '../../ledger/countries.ts';
import { approveBill, saveBill } from '../../ledger/documents/bills.ts';
import { issueSale, saveSale } from '../../ledger/documents/sales.ts';
import { postVoucher } from '../../ledger/documents/vouchers.ts';
import { preparePayroll } from '../../ledger/payroll/payroll.ts';
import { postStockDoc } from '../../ledger/stock/stock.ts';
import { openCompany, post } from '../../ledger/testing/testing.ts';
import { settleVat } from '../../ledger/vat/vat.ts';
import { addAlerts, alertsList, install } from './alerts.ts';

beforeEach(() => {
  openCompany();
});
// Runs once, since registering the same place a second time throws.
beforeAll(install);

/**
 * 100 with tax code S comes to 115, the amount that most expected texts are built from.
 */
const line = { desc: 'x', qty: 1, price: 100, tax: 'S' };
/**
 * Due on its own date unless told otherwise; extra fields go to the sale.
 */
const invoice = (date: string, due = date, more = {}) =>
  issueSale(saveSale({ ct: 'cust', date, due, lines: [{ ...line, acc: '4101' }], ...more }).id);
/**
 * Here the extra fields go to the line, not to the bill, which is how a project is set.
 */
const bill = (due: string, more = {}) =>
  approveBill(saveBill({ ct: 'sup', date: '2026-05-01', due, lines: [{ ...line, acc: '5202', ...more }] }).id);
/**
 * Strips the invisible marks that isolate text direction; they would make equal-looking titles
 * differ.
 */
const titles = (asOf: string): string[] => alertsList(asOf).map(({ t }) => t.replace(/[\u2066\u2069]/g, ''));

test('all alerts appear in order', () => {
  // Two invoices of 115 give a balance of 230, above this limit.
  Object.assign(S.contacts[0] ?? {}, { limit: 114.99 });
  // 6 received less 1 delivered leaves 5, and stock equal to the reorder level already counts as
  // low.
  Object.assign(S.items[0] ?? {}, { reorder: 5 });
  Object.assign(S.projects[0] ?? {}, { budget: 99 });
  S.employees.push({ id: 'e', code: 'E', ar: '', en: 'E', basic: 100 });
  invoice('2026-05-01', '2026-05-09');
  postStockDoc({ kind: 'grn', date: '2026-05-01', wh: 'WH-01', ct: 'sup', lines: [{ item: 'PIPE', qty: 6, cost: 1 }] });
  postStockDoc({ kind: 'dn', date: '2026-05-01', wh: 'WH-01', ct: 'cust', lines: [{ item: 'PIPE', qty: 1 }] });
  // A cost of 90 over a life of 3 gives 30 for April. May isn't over on the 10th, so April is the
  // month that is due.
  addAsset({ ar: '', en: 'Crane', cat: 'EQP', date: '2026-04-01', cost: 90, life: 3, funding: 'cash', method: '1101' });
  preparePayroll('2026-05');
  saveSale({ ct: 'cust', date: '2026-05-01', lines: [line as never] });
  // Seven days after the date asked for, the last due date that still counts. Its cost of 100 also
  // exceeds the project's budget of 99.
  bill('2026-05-17', { proj: 'P1' });
  // Due on the very day asked for, so not overdue; just the invoice of the 9th is. Its date in
  // March is what leaves a first quarter to settle.
  invoice('2026-03-31', '2026-05-10');
  expect(alertsList('2026-05-10').map(({ s, t, d, go }) => `${s} ${t}: ${d} > ${go}`.replace(/[\u2066\u2069]/g, ''))).toEqual([
    'bad 1 overdue sales invoice: Overdue total 115.00 SAR > sales',
    'bad Credit limit exceeded: Customer: Balance 230.00 / limit 114.99 > customers',
    'warn 1 item at or below reorder level: Pipe (5) > stock',
    'warn 1 goods receipt not yet billed: Value 6.00 SAR > grn',
    'warn 1 delivery not yet invoiced: DN-00001 · Customer > dn',
    'info Depreciation for Apr 2026 is due: Expected 30.00 > depreciation',
    'info Payroll awaiting approval: May 2026 > payroll',
    'info Unposted drafts: 1 sales invoice > sales',
    'warn 1 supplier bill due within 7 days or overdue: 115.00 SAR > bills',
    'warn VAT return for quarter ending 2026-03-31 is not settled: Due by the end of the month after the quarter > vat',
    'bad Project over budget: Project: 100.00 / 99.00 > projects',
  ]);
});

test('alerts appear only when due and disappear when done', () => {
  // Equal to the balance of the one invoice, which doesn't exceed the limit.
  Object.assign(S.contacts[0] ?? {}, { limit: 115 });
  invoice('2026-01-05', '2026-05-10');
  // One day beyond the seven-day horizon on 10 May, hence no alert there. On the 19th it is
  // overdue, which also turns the alert from "warn" to "bad".
  bill('2026-05-18');
  expect(titles('2026-03-31')).toEqual([]);
  // Settling changes the alert from "not settled" to "not paid"; the voucher that names this
  // settlement then removes it.
  const { id: vatFor, net: amount } = settleVat('2026-01-01', '2026-03-31');
  expect(titles('2026-05-10')).toEqual(['VAT for quarter ending 2026-03-31 is not paid']);
  postVoucher({ kind: 'pay', date: '2026-05-10', method: '1102', amount, counterAcc: '2103', vatFor });
  expect(titles('2026-05-10')).toEqual([]);
  expect(titles('2026-05-19')).toEqual(['1 overdue sales invoice', '1 supplier bill due within 7 days or overdue']);
  expect(alertsList('2026-05-19').map(({ s }) => s)).toEqual(['bad', 'bad']);
});

test('the alert of drafts opens a list that shows them', () => {
  const draft = saveSale({ ct: 'cust', date: '2026-05-01', lines: [line as never] });
  const filters = () => alertsList('2026-05-10').map(({ f }) => f);
  expect(filters()).toEqual([['sales', 'draft']]);
  // A document waiting for approval is missing from the list of drafts, so the alert has to open
  // the full list.
  draft.pending = 'r1';
  expect(filters()).toEqual([['sales', 'all']]);
});

test('in January the VAT alert names the quarter ending in December; a country without VAT has no alert', () => {
  // The late due date keeps the overdue alert out of the way.
  invoice('2025-12-31', '2026-12-31');
  expect(titles('2026-01-10')).toEqual(['VAT return for quarter ending 2025-12-31 is not settled']);
  ctyApply(S, 'AE');
  expect(alertsList('2026-01-10')[0]?.d).toBe('Due by 2026-01-28');
  ctyApply(S, 'KW');
  expect(titles('2026-01-10')).toEqual([]);
});

// The invoice, the first expense and 17 more make 19 entries, one too few. After the twentieth,
// the loss is 100 − 1000 − 18 = −918, and the current ratio is (115 − 18) / (1000 + 15), or about
// 0.10.
test('ratio alerts need twenty entries and show the three most severe', () => {
  const spend = (cr: string, amount: number) => post('2026-05-01', '5202', cr, amount);
  invoice('2026-05-01', '2026-12-31');
  spend('2101', 1000);
  for (let n = 0; n < 17; n++) spend('1102', 1);
  expect(titles('2026-05-10')).toEqual([]);
  spend('1102', 1);
  expect(titles('2026-05-10')).toEqual([
    'Financial alert: Current ratio 0.10x',
    'Financial alert: Net loss for the period (918)',
    'Financial alert: Negative equity (918)',
  ]);
});

test('the revaluation alert appears from the 25th of the month', () => {
  invoice('2026-05-01', '2026-12-31', { fc: { cur: 'USD', rate: 3.75, lines: [] } });
  expect([titles('2026-05-24'), titles('2026-05-25')]).toEqual([[], ['Foreign-currency balances: revalue them at month end']]);
  // Arabic has a form of its own for one document, which contains no digit.
  setP({ lang: 'ar', theme: 'auto', view: 'auto' });
  expect(alertsList('2026-05-25')[0]?.d).toBe('مستند مفتوح واحد');
});

// Stays last, because the places it fills remain taken. They are added out of order on purpose,
// and the result still follows the declared order. One producer returns a single alert and another
// a list, as both are allowed.
test("alerts follow the declared order; a failing module doesn't hide the others", () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const alert = (t: string) => ({ s: 'info', ic: '', t, d: '', go: '' }) as const;
  addAlerts('leases', () => alert('lease'));
  addAlerts('budgets', () => [alert('budget')]);
  addAlerts('bank', () => {
    throw new Error('no statement');
  });
  addAlerts('compliance', () => alert('compliance'));
  saveSale({ ct: 'cust', date: '2026-05-01', lines: [line as never] });
  expect(titles('2026-05-10')).toEqual(['compliance', 'Unposted drafts', 'budget', 'lease']);
  // The failure is logged once and not swallowed; the spy keeps it out of the test output.
  expect(log).toHaveBeenCalledOnce();
  log.mockRestore();
});
