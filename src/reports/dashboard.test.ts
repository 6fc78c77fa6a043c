/*
 * Runs the dashboard through its registries, as the shell would, and checks the text that comes
 * out. The tests post entries or documents, set the clock where the date matters, then read the
 * whole screen as one line and look for figures next to their labels. Books and the chosen period
 * are shared state, so both are reset before each test.
 */
import { beforeEach, expect, test } from 'vitest';
import { setClock } from '../kernel/clock.ts';
import { html } from '../kernel/html.ts';
import { UI } from '../kernel/state.ts';
import { approveBill, saveBill } from '../ledger/bills.ts';
import { issueSale, saveSale } from '../ledger/sales.ts';
import { openCompany, post } from '../ledger/testing.ts';
import { postVoucher } from '../ledger/vouchers.ts';
import { refresh } from '../shell/frame.ts';
import { ACT, type Field, ON, VIEWS, type ViewResult } from '../shell/registries.ts';
import { plainText } from '../shell/tables.ts';
import { install as dashboard } from './dashboard.ts';
import { install as stage } from './stage.ts';

dashboard();
stage();
// Puts a function that does nothing in place of the redraw, as there is no page here; the tests
// draw the view themselves through words.
refresh.wrap('test', () => () => {});

const today = (date: string): void => setClock(() => Date.parse(`${date}T12:00:00Z`));

beforeEach(() => {
  openCompany();
  // The chosen period outlives a test, so a custom range or end date left behind would shift the
  // figures of the next one.
  UI.dash = { per: 'ytd', from: '', to: '', anchor: '' };
});

/** The text of the screen on one line. */
const words = (): string => {
  const drawn = VIEWS.get('dash')?.() as ViewResult | undefined;
  // Chart titles are cut out because their text would land between the figures. The space after
  // each ">" keeps the texts of neighbouring elements from running together once the tags are
  // gone.
  return plainText(html.trusted(`${drawn?.body}`.replace(/<title>.*?<\/title>/g, '').replace(/>/g, '> '))).replace(/\s+/g, ' ');
};

/**
 * Calls the click action with an object that has just the dataset the action needs, so no DOM is
 * required.
 */
const choose = (per: string): unknown => ACT.get('dper')?.({ dataset: { v: per } } as unknown as HTMLElement);
const type = (key: string, value: string): unknown => ON.get('dcust')?.({ value } as Field, key, 'input');

// From 1 October to 15 November are 46 days, so the prior period runs from 16 August to 30
// September. It holds 50 + 50 = 100, and the 1000 of 15 August falls just outside. Revenue of 150
// is then up 50%, profit of 120 up 20%, and the margin is 120 / 150 = 80%.
test('a quarter is compared with the same number of days before it', () => {
  today('2026-11-15');
  post('2026-08-15', '1102', '4101', 1000);
  post('2026-08-16', '1102', '4101', 50);
  post('2026-09-30', '1102', '4101', 50);
  post('2026-10-01', '1102', '4101', 150);
  post('2026-10-02', '5202', '1102', 30);
  choose('qtd');
  expect(words()).toContain('Net profit 120 SAR 80% margin · ▲ 20% vs prior period Period 2026-10-01 → 2026-11-15');
  expect(words()).toContain(
    'Revenue 150 SAR ▲ 50% vs prior period Expenses & costs 30 SAR Cash & bank 1,220 SAR as of 2026-11-15',
  );
});

test('a custom end date also applies to the next period chosen', () => {
  today('2026-11-15');
  choose('custom');
  expect(words()).toContain('Period 2026-01-01 → 2026-11-15');
  type('from', '2026-02-01');
  type('to', '2026-03-31');
  expect(words()).toContain('Period 2026-02-01 → 2026-03-31');
  // The end date typed above stays the reference day, so the month to date is that of March.
  // Clearing the field brings back the clock's day.
  choose('mtd');
  expect(words()).toContain('Period 2026-03-01 → 2026-03-31');
  type('to', '');
  expect(words()).toContain('Period 2026-11-01 → 2026-11-15');
});

// The bill is paid one day after the year ends, so it still counts as open. Current ratio is (20 +
// 80) / 100 = 1.00. Days outstanding are 20 / 115 × 365 = 63.5, cut to 63 by rounding 63.48.
test('closing figures leave out later entries', () => {
  today('2026-12-31');
  post('2026-01-01', '1103', '4101', 20);
  post('2026-01-01', '1102', '4101', 80);
  const lines = [{ desc: 'x', qty: 1, price: 100, tax: 'Z', acc: '5202' }];
  const bill = approveBill(saveBill({ ct: 'sup', date: '2026-02-01', lines }).id);
  const paid = { kind: 'pay', ct: 'sup', date: '2027-01-01', method: '1102', amount: 100 } as const;
  postVoucher({ ...paid, alloc: [{ doc: bill.id, amt: 100 }] });
  expect(words()).toContain('Payables 100 SAR Open bills 1');
  expect(words()).toContain('Current ratio 1.00 Days sales outstanding 63 days');
});

// The accounts get 10 to 80. The six largest keep their own bars, and the remaining 20 + 10 make
// Other 30.
test('expenses beyond the six largest are summed up as Other', () => {
  ['5201', '5202', '5203', '5204', '5207', '5208', '5209', '5210'].forEach((acc, i) => {
    post('2026-07-01', acc, '1102', 10 * (i + 1));
  });
  expect(words()).toMatch(/Where the money went .* 80 .* 70 .* 60 .* 50 .* 40 .* 30 Other 30 Top customers/);
});

test("an opening invoice doesn't count as sales of its customer", () => {
  today('2026-12-31');
  const sell = (price: number, acc: string, more = {}) =>
    issueSale(saveSale({ ct: 'cust', date: '2026-07-01', lines: [{ desc: 'x', qty: 1, price, tax: 'O', acc }], ...more }).id);
  sell(900, '3102', { opening: true });
  sell(70, '4101');
  // No digit may stand before the 70, so a total of 970 that included the opening invoice would
  // fail.
  expect(words()).toMatch(/Top customers Net sales \D*70 /);
});

test('a new company gets an empty dashboard', () => {
  // "Period" follows "margin" directly, which shows that no comparison is printed when there is
  // nothing to compare with.
  expect(words()).toContain('Net profit 0 SAR 0% margin Period');
  expect(words()).toContain('Your revenue and expenses will show here');
  expect(words()).toContain('All clear');
});
