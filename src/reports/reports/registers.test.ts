/*
 * Checks the registers against small companies whose figures can be worked out by hand: inventory
 * valuation, stock card, asset register, project profitability and payroll summary. Each test
 * posts documents through the ledger, then compares the text of the drawn report with expected
 * rows, and in places with account balances. The reports are installed once for the module, while
 * the company is opened afresh before each test, so record numbers such as DN-00001 start over.
 * Several tests ask for dates before a later posting, to prove that the report shows the state of
 * that day.
 */
import { beforeEach, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { addAsset } from '../../ledger/assets/assets.ts';
import { runDepreciation } from '../../ledger/assets/depreciation.ts';
import { disposeAsset } from '../../ledger/assets/disposal.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { periodCount } from '../../ledger/balances/period-count.ts';
import { approveBill, saveBill, voidBill } from '../../ledger/documents/bills.ts';
import { sum } from '../../ledger/money.ts';
import { cancelPayroll, postPayroll, preparePayroll } from '../../ledger/payroll/payroll.ts';
import { postEntry } from '../../ledger/posting/posting.ts';
import { addMove, cancelStockDoc, postStockDoc } from '../../ledger/stock/stock.ts';
import { openCompany } from '../../ledger/testing/testing.ts';
import '../../shell/master-data/items-screen.ts';
import type { Period } from '../periods.ts';
import { shown } from '../testing.ts';
import { install as assetRegister, assetRegister as assetRegisterAt } from './asset-register.ts';
import { payrollMonths, install as payrollSummary } from './payroll-summary.ts';
import { install as projectProfit } from './project-profit.ts';
import { install as stockReports } from './stock-reports.ts';

for (const install of [assetRegister, payrollSummary, projectProfit, stockReports]) install();
beforeEach(() => {
  openCompany();
});

const receive = (date: string, item: string, qty: number, cost: number) =>
  postStockDoc({ kind: 'grn', date, wh: 'WH-01', ct: 'sup', lines: [{ item, qty, cost }] });

// The transfer splits 10 pipes into 6 and 4 at the same average of 3.00, worth 18 and 12. With 4
// bolts at 0.50 the total is 32.00.
test('the valuation lists stock by category, item and warehouse and agrees with the books', () => {
  // A category without items, which must not appear in the report.
  S.itemCats.push({ id: 'X', code: 'X', ar: '', en: 'Empty', invAcc: '1108', cogsAcc: '5104', revAcc: '4104', adjAcc: '5106' });
  receive('2026-06-01', 'PIPE', 10, 3);
  receive('2026-06-02', 'BOLT', 4, 0.5);
  postStockDoc({ kind: 'trn', date: '2026-06-03', wh: 'WH-01', wh2: 'WH-02', lines: [{ item: 'PIPE', qty: 4 }] });
  // Dated after the valuation. Were it counted, quantity and average cost of the pipes would both
  // change.
  receive('2026-07-01', 'PIPE', 90, 9);
  // Stock counts even when the item has become a service and its category is gone.
  Object.assign(S.items[1] ?? {}, { type: 'service', cat: 'gone' });
  expect(shown('inv', { to: '2026-06-30' })).toEqual([
    'Item | Warehouse | Qty | Avg cost | Value',
    'GEN · General — 1108 · Inventory',
    'PIPE Pipe | Main warehouse | 6 | 3.00 | 18.00',
    'PIPE Pipe | Branch | 4 | 3.00 | 12.00',
    'BOLT Bolt | Main warehouse | 4 | 0.50 | 2.00',
    'Total General | 32.00',
    'Total inventory | 32.00',
    'Inventory accounts balance on the same date: 32.00',
  ]);
  // Before the first receipt no category has stock, so just the grand total and the line with the
  // books remain.
  expect(shown('inv', { to: '2026-05-31' }).slice(1)).toEqual([
    'Total inventory | 0.00',
    'Inventory accounts balance on the same date: 0.00',
  ]);
});

// The June receipt of 10 at 3.00 is outside the period but carries the balance: delivering 4
// leaves 6, worth 18.00. A transfer makes two rows, one out and one in, so the balance over both
// warehouses goes 6, 5, 6.
test('a stock card continues from earlier moves, in the order they were recorded', () => {
  receive('2026-06-01', 'PIPE', 10, 3);
  const note = postStockDoc({ kind: 'dn', date: '2026-07-05', wh: 'WH-01', ct: 'cust', lines: [{ item: 'PIPE', qty: 4 }] });
  // Recorded after the delivery but dated before it; the card must keep it in second place.
  postStockDoc({ kind: 'trn', date: '2026-07-02', wh: 'WH-01', wh2: 'WH-02', lines: [{ item: 'PIPE', qty: 1 }] });
  cancelStockDoc(note.id, '2026-07-10');
  // A move with no quantity and a value of 5 lifts the value from 30 to 35, and the average from
  // 3.00 to 3.50.
  addMove('landed', '2026-07-11', 'PIPE', 'WH-01', 0, 5);
  const july = { from: '2026-07-01', to: '2026-07-31' };
  expect(shown('card', july)).toEqual([
    'Date | Document | Warehouse | In | Out | Unit cost | Balance | Value',
    '2026-07-05 | DN-00001 Delivery | WH-01 | | 4 | 3.00 | 6 | 18.00',
    '2026-07-02 | TRF-00001 Transfer | WH-01 | | 1 | 3.00 | 5 | 15.00',
    '2026-07-02 | TRF-00001 Transfer | WH-02 | 1 | | 3.00 | 6 | 18.00',
    '2026-07-10 | DN-00001 Delivery · cancel | WH-01 | 4 | | 3.00 | 10 | 30.00',
    '2026-07-11 | Cost change | WH-01 | | | | 10 | 35.00',
  ]);
  // For one warehouse the balance counts that warehouse alone. Its single unit takes 0.50 of the
  // cost change, a tenth of 5.
  expect(shown('card', { ...july, wh: 'WH-02' }).slice(1)).toEqual([
    '2026-07-02 | TRF-00001 Transfer | WH-02 | 1 | | 3.00 | 1 | 3.00',
    '2026-07-11 | Cost change | WH-02 | | | | 1 | 3.50',
  ]);
  expect(shown('card', { ...july, item: 'BOLT' })).toEqual([expect.stringMatching(/^No movements/)]);
  // Without items the card has nothing to fall back on and shows the empty list with its
  // invitation to add one.
  S.items.length = 0;
  expect(shown('card')).toEqual(['No stock itemsAdd the first item']);
});

test('the asset register on a past date', () => {
  // A cost of 4,800 over 48 months makes 100.00 of depreciation a month.
  const buy = (en: string, date: string) =>
    addAsset({ ar: '', en, cat: 'VEH', date, cost: 4800, life: 48, funding: 'cash', method: '1102' });
  const van = buy('Van', '2026-01-01');
  buy('Truck', '2026-03-01');
  for (const month of ['2026-01', '2026-02']) runDepreciation(month);
  disposeAsset(van.id, { date: '2026-03-10', proceeds: 4000, method: '1102' });
  const rows = (to: string) => shown('far', { to }).slice(1);
  // The depreciation of February is posted on its last day.
  expect(rows('2026-02-10')).toEqual([
    'FA-00001 | Van · Vehicles | 2026-01-01 | 48 | 4,800.00 | 100.00 | 4,700.00 | Active',
    '| | | | 4,800.00 | 100.00 | 4,700.00',
  ]);
  // Both months are posted by now, so the book value is 4,800 less 200.
  expect(rows('2026-02-28').at(-1)).toBe('| | | | 4,800.00 | 200.00 | 4,600.00');
  // Account group 12 nets cost and accumulated depreciation, so it has to equal the register's
  // book value on both dates.
  expect([bal('12', { to: '2026-02-10' }), bal('12', { to: '2026-02-28' })]).toEqual([4700, 4600]);
  // On the day of disposal the van stays listed with zero amounts. The truck has no depreciation
  // yet, because the runs covered months before its purchase.
  expect(rows('2026-03-10')).toEqual([
    'FA-00001 | Van · Vehicles | 2026-01-01 | 48 | 0.00 | 0.00 | 0.00 | Disposed',
    'FA-00002 | Truck · Vehicles | 2026-03-01 | 48 | 4,800.00 | 0.00 | 4,800.00 | Active',
    '| | | | 4,800.00 | 0.00 | 4,800.00',
  ]);
  expect(bal('12', { to: '2026-03-10' })).toBe(4800);
});

test('project profitability with a loss and without revenue', () => {
  S.projects.push({ id: 'P2', code: 'P2', ar: '', en: 'Quiet' });
  // Both lines carry the project, the bank or cash side too. The report must still count 200 and
  // 230 once, as revenue and as cost.
  const post = (dr: string, cr: string, amount: number) =>
    postEntry({
      date: '2026-07-01',
      lines: [
        { acc: dr, dr: amount, proj: 'P1' },
        { acc: cr, cr: amount, proj: 'P1' },
      ],
    });
  post('1102', '4101', 200);
  post('5102', '1102', 230);
  expect(shown('proj')).toEqual([
    'Project | Revenue | Direct costs | Margin | Margin %',
    'P1 Project · Customer | 200.00 | 230.00 | (30.00) | -15.0%',
    'P2 Quiet · | 0.00 | 0.00 | 0.00 | —',
    'Total | 200.00 | 230.00 | (30.00)',
  ]);
});

// February is posted before January, yet the rows come in order of month. March was posted and
// cancelled and April merely prepared, so neither is listed. Net pay of 4,612.50 is the gross of
// 5,100.00 less 487.50; the 587.50 does not reduce it.
test('the payroll summary lists posted runs by month', () => {
  S.employees.push({ id: 'e', code: 'E-001', ar: '', en: 'Ali', nat: 'SA', basic: 4000, housing: 1000, transport: 100 });
  const post = (month: string) => postPayroll(preparePayroll(month).id);
  post('2026-02');
  post('2026-01');
  cancelPayroll(post('2026-03').id);
  preparePayroll('2026-04');
  const months = (to: string) => shown('pay', { from: '2026-01-31', to }).slice(1);
  const figures = '4,000.00 | 1,100.00 | 5,100.00 | 487.50 | 587.50 | 4,612.50';
  expect(months('2026-12-31')).toEqual([
    `Jan 2026 | 1 | ${figures}`,
    `Feb 2026 | 1 | ${figures}`,
    'Total | | 8,000.00 | 2,200.00 | 10,200.00 | 975.00 | 1,175.00 | 9,225.00',
  ]);
  // The February run is dated later than the 27th, which leaves January and the total.
  expect(months('2026-02-27')).toHaveLength(2);
});

test('what is cancelled later stays in the register, the payroll and the purchases of its time', () => {
  S.employees.push({ id: 'e', code: 'E', ar: '', en: 'Ali', basic: 4000, nat: 'SA' });
  // The asset flag makes approval of the bill put the drill in the asset register, at 500 without
  // tax.
  const line = { desc: 'Drill', qty: 1, price: 500, tax: 'S', acc: '', asset: true, assetCat: 'EQP' };
  const bill = approveBill(saveBill({ ct: 'sup', date: '2026-05-10', lines: [line] }).id);
  const run = postPayroll(preparePayroll('2026-05').id);
  // With May locked, the cancellation of the May payroll has to fall later; the figures below show
  // it in June.
  S.settings.lockDate = '2026-05-31';
  voidBill(bill.id, '2026-07-01');
  cancelPayroll(run.id);
  const [may, june, july] = ['05', '06', '07'].map((month) => ({ from: `2026-${month}-01`, to: `2026-${month}-28` })) as [
    Period,
    Period,
    Period,
  ];
  // No depreciation is run here, so the book value stays 500 until the bill is voided in July.
  const book = ({ to }: Period) => sum(assetRegisterAt(to), (row) => row.book);
  expect([may, june, july].map(book)).toEqual([500, 500, 0]);
  // The bill counts 1 in the month of its date and -1 in the month it was voided, so May does not
  // change afterwards.
  expect([may, june, july].map((month) => periodCount(bill, month))).toEqual([1, 0, -1]);
  const wages = (period: Period) => payrollMonths(period).map(({ gross }) => gross);
  // May shows the wages and June takes them back. Over a period holding both they cancel out and
  // the month disappears. May is stretched to the run date because the periods above end on the
  // 28th.
  expect([wages({ ...may, to: run.date }), wages(june), wages({ from: may.from, to: july.to })]).toEqual([[4000], [-4000], []]);
});
