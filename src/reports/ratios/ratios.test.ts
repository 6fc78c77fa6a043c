/*
 * Checks the ratios from the ledger up to the rendered report. The earlier tests post entries or
 * documents to a test company and compare the snapshot, or ratios computed from it, with amounts
 * worked out by hand. Those for missing values and alerts mostly start from a fixed, healthy
 * snapshot and change a few figures, which reaches cases that would take many postings. The last
 * ones compare displayed text.
 */
import { beforeEach, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { approveBill, saveBill, voidBill } from '../../ledger/documents/bills.ts';
import { issueSale, saveSale } from '../../ledger/documents/sales.ts';
import { cancelVoucher, postVoucher } from '../../ledger/documents/vouchers.ts';
import { OPENING } from '../../ledger/posting/imported-balances.ts';
import { openCompany, post } from '../../ledger/testing/testing.ts';
import { profitStatement } from '../reports/profit.ts';
import { type FinSnapshot, finSnap } from '../snapshot.ts';
import { shown } from '../testing.ts';
import { ratioAlerts } from './ratio-alerts.ts';
import { install } from './ratio-report.ts';
import { gradeOf, RATIO_DEFS, RV, ratioPlain } from './ratios.ts';

// The tests post to the shared S, and some even change its accounts or tax rates, so each one
// starts by opening a company.
beforeEach(() => {
  openCompany();
});

// The arguments of post are date, debit account, credit account and amount.
test('a snapshot reads its figures from the chart of accounts', () => {
  post('2025-12-31', '1102', '3101', 1000);
  post('2026-02-01', '1102', '4101', 800);
  post('2026-02-02', '5104', '1108', 300);
  post('2026-02-03', '5201', '2104', 100);
  post('2026-02-04', '5205', '1291', 50);
  post('2026-02-05', '5206', '2105', 20);
  post('2026-02-06', '1102', '1101', 70);
  const { c, o, avg, ...f } = finSnap('2026-01-01', '2026-03-31');
  // Expenses are 300 + 100 + 50 + 20 = 470. Operating profit is 800 − 300 − 100 − 50 = 350,
  // without the 20 on 5206, and EBITDA adds back the 50 of depreciation. The 70 moved between 1101
  // and 1102 leaves the cash flow at 800.
  expect(f).toMatchObject({ days: 90, rev: 800, exp: 470, net: 330, gross: 500, opProfit: 350, ebitda: 400, ocf: 800 });
  // Closing assets are 1000 + 800 − 300 − 50 = 1450, and the average with the opening 1000 is
  // 1225.
  expect([o.ta, c.ta, avg('ta')]).toEqual([1000, 1450, 1225]);
  // The company's first period has no opening balances.
  expect(finSnap('2025-12-01', '2026-03-31').avg('ta')).toBe(1450);
  // An asset from an earlier system keeps its date.
  post('2025-07-01', '1201', '3102', 90);
  // Marks the entry as an imported opening balance; it moves the 90 from 3102 to 3101.
  Object.assign(post('2025-12-31', '3102', '3101', 90), { opening: true, ref: OPENING });
  // From December the asset's July date doesn't create an opening balance, so the closing 1540 is
  // used alone. From January the average is (1090 + 1540) ÷ 2 = 1315.
  expect(['2025-12-01', '2026-01-01'].map((from) => finSnap(from, '2026-03-31').avg('ta'))).toEqual([1540, 1315]);
});

test('purchases are the goods that were sold and those in stock', () => {
  post('2026-02-01', '1108', '2101', 1000);
  post('2026-02-05', '5104', '1108', 400);
  // 400 went to cost of sales and 600 stayed in stock, together 1000.
  expect(finSnap('2026-01-01', '2026-03-31').purch).toBe(1000);
});

test('operating profit and EBITDA are those of the profit or loss statement, with leases and other income', () => {
  const own = { parent: '52', type: 'expense', ar: '', postable: true, active: true } as const;
  // The expected figures depend on these two roles: lease interest stays out of operating profit,
  // and the cost of leased assets counts as depreciation.
  S.accounts.push(
    { ...own, code: '5213', en: 'Interest on leases', role: 'lease_int', cat18: 'fin' },
    { ...own, code: '5214', en: 'Leased assets', role: 'rou_dep' },
  );
  post('2026-02-01', '1102', '4101', 1000);
  post('2026-02-01', '1102', '4103', 50);
  post('2026-02-02', '5202', '1102', 300);
  post('2026-02-03', '5213', '2201', 40);
  post('2026-02-04', '5214', '1291', 90);
  const period = ['2026-01-01', '2026-03-31'] as const;
  // Operating profit is 1000 + 50 − 300 − 90 = 660: other income counts, but not in gross profit.
  // EBITDA adds the 90 back, and net profit takes off the 40 of interest.
  expect(finSnap(...period)).toMatchObject({ gross: 1000, opProfit: 660, dep: 90, ebitda: 750, net: 620 });
  // Ties the snapshot to the statement, so that a change to only one of them fails here.
  expect(profitStatement({ from: period[0], to: period[1] }).operating.now).toBe(660);
});

test('payments for fixed assets are not operating cash flow; neither is their reversal', () => {
  const line = { desc: 'x', qty: 1, price: 500, tax: 'S' };
  const lines = [
    { ...line, acc: '5202' },
    { ...line, acc: '', asset: true, assetCat: 'EQP', life: 12 },
  ];
  const bill = approveBill(saveBill({ ct: 'sup', date: '2026-02-01', lines }).id);
  // A part payment: the bill comes to 1,150 with VAT at 15%, and 460 is 40% of it.
  const paid = postVoucher({
    kind: 'pay',
    ct: 'sup',
    date: '2026-02-02',
    method: '1102',
    amount: 460,
    alloc: [{ doc: bill.id, amt: 460 }],
  });
  // The payment is shared between the lines in proportion. Half of the bill is a fixed asset, so
  // only 230 of the 460 counts.
  expect(finSnap('2026-01-01', '2026-03-31').ocf).toBe(-230);
  cancelVoucher(paid.id, '2026-03-01');
  // The cancellation falls in the same period and must be split in the same way, or a remainder
  // would be left.
  expect(finSnap('2026-01-01', '2026-03-31').ocf).toBe(0);
});

test('a value equal to a limit gets the better grade', () => {
  const grades = (id: string, ...values: number[]): (string | undefined)[] => {
    const r = RATIO_DEFS.flatMap(({ ratios }) => ratios).find((ratio) => ratio.id === id);
    return values.map((value) => gradeOf(value, r?.th, r?.low));
  };
  // The limits are 1.5 and 1, so exactly 1 is still "watch".
  expect(grades('cur', 1.5, 1.49, 1, 0.99)).toEqual(['healthy', 'watch', 'watch', 'weak']);
  // Lower is better here, so the limits 0.5 and 0.7 are upper ones.
  expect(grades('dr', 0.5, 0.7, 0.71)).toEqual(['healthy', 'watch', 'weak']);
  expect(grades('wc', 1, -1)).toEqual(['healthy', 'watch']);
  // This ratio has no limits, so even a valid value gets no grade.
  expect(grades('dpo', 1, Number.NaN)).toEqual([undefined, undefined]);
});

test('sales and purchases include the VAT of their time, also after the rate has changed', () => {
  const line = { desc: 'x', qty: 1, price: 1000 };
  issueSale(saveSale({ kind: 'inv', ct: 'cust', date: '2026-01-31', lines: [{ ...line, tax: 'S', acc: '4101' }] }).id);
  issueSale(saveSale({ kind: 'inv', ct: 'cust', date: '2026-03-31', lines: [{ ...line, tax: 'Z', acc: '4101' }] }).id);
  const bill = approveBill(saveBill({ ct: 'sup', date: '2026-01-31', lines: [{ ...line, tax: 'S', acc: '5202' }] }).id);
  // The rate changes after the January documents were issued at 15%; their factor must not follow
  // it.
  S.settings.taxes = S.settings.taxes.map((tax) => (tax.code === 'S' ? { ...tax, rate: 5 } : tax));
  const days = (from: string, to: string) => ['dso', 'dpo'].map((id) => RV[id]?.(finSnap(from, to)));
  // Nothing is paid: all that was sold in January is still owed at its end.
  expect(days('2026-01-01', '2026-01-31')).toEqual([31, 31]);
  voidBill(bill.id, '2026-04-01');
  // The bill is voided in April, so the January figures must not move.
  expect(days('2026-01-01', '2026-01-31')).toEqual([31, 31]);
  // 2,150 of 1,000 that was sold without VAT.
  expect(days('2026-03-01', '2026-03-31')[0]).toBeCloseTo((31 * (1150 + 2150)) / 2 / 1000);
  // February has no sales to take a factor from, and the result is that of the present rate, 5%.
  expect(finSnap('2026-02-01', '2026-02-28').vatF('sales')).toBe(1.05);
});

/**
 * Serves as both opening and closing balances, so every average equals the balance itself. Assets
 * of 100 equal liabilities of 10 plus equity of 90.
 */
const side = { ta: 100, tl: 10, eq: 90, ca: 60, cl: 10, ncl: 0, cash: 50, inv: 1, ar: 5, ap: 5, prep: 0, fa: 10 };
/** A healthy year. */
const healthy: FinSnapshot = {
  from: '2026-01-01',
  to: '2026-12-31',
  days: 365,
  ann: 1,
  vatF: () => 1,
  rev: 200,
  exp: 100,
  net: 100,
  opRev: 200,
  direct: 50,
  ga: 20,
  dep: 0,
  payroll: 20,
  cogs: 20,
  gross: 150,
  opProfit: 130,
  ebitda: 130,
  ocf: 90,
  purch: 30,
  c: side,
  o: side,
  avg: (figure) => side[figure],
};

test("a ratio that can't be computed has no value", () => {
  const without = (change: Partial<FinSnapshot>): (number | undefined)[] =>
    ['roe', 'de', 'em', 'dso', 'dio', 'ccc'].map((id) => {
      const value = RV[id]?.({ ...healthy, ...change });
      // Lets undefined through, which Math.round would turn into NaN.
      return value && Math.round(value);
    });
  // The cycle is 9.1 + 18.3 − 60.8 = −33.5 days, which Math.round takes up to −33.
  expect(without({})).toEqual([1, 0, 1, 9, 18, -33]);
  expect(without({ c: { ...side, eq: -5 }, avg: () => -5 }).slice(0, 3)).toEqual([undefined, undefined, undefined]);
  // Without cost of sales there are no inventory days, but the cycle is still computed, counting
  // them as 0: 9.1 − 60.8 = −51.7.
  expect(without({ cogs: 0 }).slice(3)).toEqual([9, undefined, -52]);
  // Without sales there are no collection days, and then the cycle has no value either.
  expect(without({ opRev: 0 }).slice(3)).toEqual([undefined, 18, undefined]);
  // A VAT refund can make current liabilities negative.
  const refund = { ...healthy, c: { ...side, cl: -5 } };
  // Working capital is a difference, not a share, so it keeps its value: 60 + 5 = 65.
  expect(['cur', 'quick', 'cash', 'ocfr', 'wc'].map((id) => RV[id]?.(refund))).toEqual([
    undefined,
    undefined,
    undefined,
    undefined,
    65,
  ]);
});

test('alerts are sorted by severity, deteriorating ratios last', () => {
  const names = (f: FinSnapshot, before?: FinSnapshot): string[] =>
    ratioAlerts(f, before, !!before).map(({ s, id }) => `${s} ${id}`);
  // Neither a healthy year nor a company without postings gives an alert.
  expect([names(healthy), names(finSnap('2026-01-01', '2026-03-31'))]).toEqual([[], []]);
  // Against current liabilities of 10, the ratios are 0.8 current, 0.6 quick and 0.1 cash, all
  // below their "watch" limits.
  const poor = { ...side, ta: 8, tl: 10, eq: -2, ca: 8, cash: 1, inv: 2 };
  expect(names({ ...healthy, net: -1, c: poor }).slice(0, 5)).toEqual([
    'bad negeq',
    'bad loss',
    'bad cur',
    'bad quick',
    'bad cash',
  ]);
  // A drop of exactly 20% is not reported; a little more is.
  const before = { ...healthy, ocf: 100, gross: 150 };
  // Cash flow falls from 100 to 80, exactly 20%. Gross profit falls from 150 to 119, or 20.7%, but
  // the margin of 59.5% is still healthy, hence only "info".
  expect(names({ ...healthy, ocf: 80, gross: 119 }, before)).toEqual(['info gm']);
  // A margin of 40 ÷ 200 = 20% lies between the limits of 15% and 30%, so the alert rises to
  // "warn".
  expect(names({ ...healthy, gross: 40 }, before)).toEqual(['warn gm']);
  const [worse] = ratioAlerts({ ...healthy, gross: 90 }, before, true);
  // The advice for a healthy ratio must not call it low.
  expect(worse?.msg[1].replace(/[\u2066\u2069]/g, '')).toBe(
    'Worsened 40% vs prior period (75.0%). Review prices, purchase costs and discounts.',
  );
});

test('the ratios report compares with the prior period only when there was one', () => {
  // Registers the report, which has to happen before it is shown.
  install();
  post('2026-02-01', '1102', '4101', 800);
  const period = { from: '2026-01-01', to: '2026-01-31' };
  expect(shown('ratios', { ...period, to: '2026-03-31' })[0]).toBe('Ratio | Current period | Change | Assessment');
  // One entry before the period is enough to bring in the prior column.
  post('2025-12-31', '1102', '4101', 100);
  post('2026-01-15', '5202', '1102', 40);
  post('2026-01-15', '1102', '4101', 100);
  const rows = shown('ratios', period);
  expect(rows[0]).toBe('Ratio | Current period | Prior period | Change | Assessment');
  // January has 100 − 40 = 60 of profit on 100 of revenue, and December 100 on 100. The 800 of
  // February lies outside both.
  expect(rows.find((row) => row.startsWith('Net margin'))).toBe(
    'Net margin · Net profit ÷ total revenue | 60.0% | 100.0% | ▼ 40.0 pts | Healthy',
  );
});

test('figures keep their sign and unit within Arabic text', () => {
  // The marks enclose the figure but not the unit word, and the dash for a missing value has none.
  expect([ratioPlain(0.155, '%'), ratioPlain(-25.4, 'd'), ratioPlain(undefined, 'x')]).toEqual([
    '\u206615.5%\u2069',
    '\u2066-25\u2069 days',
    '—',
  ]);
});
