/*
 * Checks the dashboards through the handlers and the view that the screen registers, mostly by
 * comparing the visible text of the drawn page. The usual path is to post documents, set the
 * period or tab, draw, and look for phrases in the flattened text; some tests read the context or
 * the ledger figures directly. Each test starts with a newly opened company, but `DX` and the tabs
 * loaded into it are shared by the whole run, so a test that replaces a tab must put it back.
 * Tests that set no date expect ages counted to 2026-07-15.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { demoCompany } from '../../assistant/demo-company/demo-company.rules.ts';
import { setClock } from '../../kernel/clock.ts';
import { html } from '../../kernel/html.ts';
import { S, setCURU, setS, UI, type User } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { approveBill, saveBill } from '../../ledger/documents/bills.ts';
import { issueSale, saveSale } from '../../ledger/documents/sales.ts';
import { postVoucher } from '../../ledger/documents/vouchers.ts';
import { postEntry } from '../../ledger/posting/posting.ts';
import { openCompany, post } from '../../ledger/testing/testing.ts';
import { refresh } from '../../shell/frame.ts';
import { ACT, type Field, ON, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { plainText } from '../../shell/tables/tables.ts';
import { defaultRoles } from '../../tenancy/roles.rules.ts';
import { aging, agingSum, cashBal } from '../periods.ts';
import { profitStatement } from '../reports/profit.ts';
import { dashboardCentres, dxCtx } from './dashboard-context.ts';
import { install as dashboard } from './dashboard-screen.ts';
import { DX, loadTab } from './dashboard-tabs.ts';
import { dxEby, dxExpenses } from './expense-split.ts';
import { profitBridge, readLedger } from './overview.ts';
import { turnoverOf } from './stock-tab.ts';

dashboard();
// The handlers call `refresh` after changing `UI.dash`. Here it does nothing, as the tests draw
// the page themselves.
refresh.wrap('test', () => () => {});
// `dxCtx` accepts a chosen cost centre only if it is in this list; otherwise it falls back to the
// whole company.
dashboardCentres.wrap('test', () => () => [
  { id: 'north', ar: 'North' },
  { id: 'south', ar: 'South' },
]);

/**
 * Noon UTC leaves almost twelve hours on either side, so common time zones read the same calendar
 * day.
 */
const today = (date: string): void => setClock(() => Date.parse(`${date}T12:00:00Z`));

beforeEach(() => {
  openCompany((d) => {
    d.roles = defaultRoles();
  });
  // The object is replaced as a whole, which also clears the tab, cost centre and expense split
  // left by the test before.
  UI.dash = { per: 'ytd', from: '', to: '', anchor: '' };
  setCURU(null);
});

const drawn = (): string => `${(VIEWS.get('dash') as () => ViewResult)().body}`;

/** The text of the screen on one line. */
const words = (): string =>
  plainText(
    html.trusted(
      drawn()
        .replace(/<title>.*?<\/title>/g, '')
        .replace(/>/g, '> '),
    ),
  ).replace(/\s+/g, ' ');

/**
 * The handler reads nothing but `dataset`, so a bare object can stand for the pressed element.
 */
const choose = (per: string): unknown => ACT.get('dper')?.({ dataset: { v: per } } as unknown as HTMLElement);
const type = (key: string, value: string): unknown => ON.get('dcust')?.({ value } as Field, key, 'input');
/**
 * `more` is spread last and replaces whole fields: when it brings its own `lines`, `price` has no
 * effect, which is why such calls pass 0.
 */
const sell = (price: number, more: object = {}) =>
  issueSale(
    saveSale({ ct: 'cust', date: '2026-07-01', lines: [{ desc: 'x', qty: 1, price, tax: 'Z', acc: '4101' }], ...more }).id,
  );
const buy = (price: number, more: object = {}) =>
  approveBill(
    saveBill({ ct: 'sup', date: '2026-07-01', lines: [{ desc: 'x', qty: 1, price, tax: 'Z', acc: '5202' }], ...more }).id,
  );

describe('the period', () => {
  // From 1 October to 15 November are 46 days, so the prior period runs from 16 August to 30
  // September. The 1000 of 15 August falls just outside it, and prior revenue is 50 + 50 = 100.
  // Profit is 150 - 30 = 120, which is 20% more and 80% of revenue. Cash still includes the 1000:
  // 1000 + 50 + 50 + 150 - 30 = 1220.
  test('a quarter is compared with the same number of days before it', () => {
    today('2026-11-15');
    post('2026-08-15', '1102', '4101', 1000);
    post('2026-08-16', '1102', '4101', 50);
    post('2026-09-30', '1102', '4101', 50);
    post('2026-10-01', '1102', '4101', 150);
    post('2026-10-02', '5202', '1102', 30);
    choose('qtd');
    expect(words()).toContain('Net profit 120 SAR 80% margin ▲ 20% vs prior period 2026-10-01 → 2026-11-15');
    expect(words()).toContain('Revenue 150 ▲ 50% vs prior period Expenses & costs 30 Cash & bank 1,220 as of 2026-11-15');
  });

  test('a custom end date also applies to the next period chosen', () => {
    today('2026-11-15');
    choose('custom');
    // With both custom dates empty, the period runs from the start of the year to today.
    expect(dxCtx()).toMatchObject({ from: '2026-01-01', to: '2026-11-15' });
    type('from', '2026-02-01');
    type('to', '2026-03-31');
    expect(dxCtx()).toMatchObject({ from: '2026-02-01', to: '2026-03-31' });
    choose('mtd');
    expect(dxCtx()).toMatchObject({ from: '2026-03-01', to: '2026-03-31', pFrom: '2026-02-01', pTo: '2026-02-28' });
    // Clearing the end date also clears the anchor, so the month is again the one of today.
    type('to', '');
    expect(dxCtx()).toMatchObject({ from: '2026-11-01', to: '2026-11-15' });
  });

  test('charts show six to twelve months, the last of them up to the end of the period', () => {
    today('2026-05-05');
    choose('mtd');
    const { months, mEnd } = dxCtx();
    // One month is fewer than six, so five earlier ones are added. Only the last month is cut off,
    // at 5 May.
    expect([months, mEnd('2026-04'), mEnd('2026-05')]).toEqual([
      ['2025-12', '2026-01', '2026-02', '2026-03', '2026-04', '2026-05'],
      '2026-04-30',
      '2026-05-05',
    ]);
    choose('12m');
    expect(dxCtx().months).toHaveLength(12);
  });
});

describe('the frame', () => {
  // People and Projects are absent even for the administrator, because the screen installed here
  // registers no code for them. The sales role also lacks Purchases, whose tab depends on the
  // right to `bills`.
  test.each([
    ['admin', ['Overview', 'Sales', 'Purchases', 'Inventory']],
    ['sales', ['Overview', 'Sales', 'Inventory']],
  ])('the role %s has the tabs of its work', (role, expected) => {
    setCURU({ id: 'u', role } as User);
    const strip = drawn().matchAll(/role="tab".*?<\/button>/gs);
    // Each match starts inside the opening tag, at `role`. Putting `<` in front makes that
    // remainder a tag again, so `plainText` drops its attributes and leaves the label.
    expect([...strip].map(([tab]) => plainText(html.trusted(`<${tab}`)))).toEqual(expected);
  });

  test('figures open only what the user may open', () => {
    setCURU({ id: 'u', role: 'sales' } as User);
    const { rp, rt, link } = dxCtx();
    expect([rp('is'), rt('bills'), link('is')]).toEqual([false, false, false]);
    // The part before the bar is the key in `UI.f`, the part after it the value; `openList` splits
    // them when the figure is clicked.
    expect(`${rt('sales', 'sales|overdue')}`).toBe(' data-a="dxgo" data-r="sales" data-f="sales|overdue"');
  });

  test('a tab that fails leaves the others in reach', async () => {
    setCURU({ id: 'u', role: 'admin' } as User);
    // The tab must be loaded first: its real function is needed for restoring, and the screen
    // shows a tab only when `DX` holds it.
    await loadTab('sales');
    const sound = DX['sales'];
    DX['sales'] = () => {
      throw new Error('broken');
    };
    UI.dash.tab = 'sales';
    expect(words()).toMatch(/Overview Sales .* Sales — .* This dashboard could not be loaded/);
    DX['sales'] = sound as (typeof DX)[string];
  });
});

describe('the overview', () => {
  test('when it fails, the classic dashboard stands in', async () => {
    today('2026-07-15');
    // The invoice is due before today, 15 July, so the table at the end shows 0 not due, 900
    // overdue and 900 in total.
    sell(900, { date: '2026-06-01', due: '2026-07-01' });
    // An investment is not a fixed asset.
    S.accounts.push({
      code: '1210',
      parent: '12',
      type: 'asset',
      ar: '',
      en: 'Shares',
      postable: true,
      active: true,
      role: null,
    });
    // Of these entries only 1201 and 1291 belong to asset categories: 50 - 10 = 40, without the 70
    // in shares. The depreciation also brings profit to 900 - 10 = 890, or 98.9% of revenue.
    post('2026-06-01', '1210', '3101', 70);
    post('2026-06-01', '1201', '3101', 50);
    post('2026-06-01', '5205', '1291', 10);
    const sound = DX['ov'] as (typeof DX)[string];
    DX['ov'] = () => fail('لا توجد موازنة', 'No budget');
    // The first draw finds no classic dashboard in `DX`, so it shows the error and starts loading.
    // The next line waits for that before drawing again.
    expect(words()).toContain('This dashboard could not be loaded No budget');
    await loadTab('classic');
    const screen = words();
    // The real overview is put back before the remaining expectations, so that a failure among
    // them does not spoil later tests.
    DX['ov'] = sound;
    expect(screen).toContain('Net profit 890 SAR 98.9% margin');
    expect(screen).toContain('Fixed assets (net) 40');
    expect(screen).toContain('VAT payable 0 Net position with ZATCA');
    expect(screen).toMatch(/Top customers Net sales Customer 900 .* Overdue Total Customer 0 900 900 /);
  });

  test('closing figures leave out later entries', () => {
    today('2026-12-31');
    post('2026-01-01', '1103', '4101', 20);
    post('2026-01-01', '1102', '4101', 80);
    const bill = buy(100, { date: '2026-02-01' });
    const paid = { kind: 'pay', ct: 'sup', date: '2027-01-01', method: '1102', amount: 100 } as const;
    // The bill is settled one day after the period ends. At 31 December it is still open, so the
    // current ratio is (20 + 80) / 100 = 1.00.
    postVoucher({ ...paid, alloc: [{ doc: bill.id, amt: 100 }] });
    expect(words()).toContain('Payables 100 Open bills 1');
    expect(words()).toContain('Current ratio 1.00 Days sales outstanding 63 days');
  });

  test('profit, expenses and their split follow the cost centre, balances do not', () => {
    const spend = (acc: string, amount: number, cc = '', proj = '') =>
      postEntry({
        date: '2026-07-01',
        lines: [
          { acc, dr: amount, cc, proj },
          { acc: '1102', cr: amount },
        ],
      });
    spend('5101', 50, 'north');
    spend('5202', 30, 'north');
    spend('5202', 20, 'south', 'P1');
    spend('5203', 7);
    // The split is set before the context and the ledger are read, so each call sees the choice
    // just made. Parts of zero are left out to keep the comparison short.
    const split = (by: string): Record<string, number> => {
      UI.dash.eby = by;
      const context = dxCtx();
      const parts = dxExpenses(context, dxEby(context), readLedger(context).map);
      return Object.fromEntries(parts.filter(({ v }) => v).map(({ k, v }) => [k, v]));
    };
    expect(split('cc')).toEqual({ North: 80, South: 20, 'No cost centre': 7 });
    // Account 5202 gathers both centres, 30 + 20 = 50, beside 50 on 5101 and 7 on 5203.
    expect(Object.values(split('acc'))).toEqual([50, 50, 7]);

    ON.get('dxcc')?.({ value: 'north' } as Field, '', 'change');
    expect(UI.dash.eby).toBe('acc');
    // Within one chosen centre a split by centre would have a single part, so the request yields
    // the accounts instead: 50 and 30.
    expect(Object.values(split('cc'))).toEqual([50, 30]);
    const figures = readLedger(dxCtx());
    // Expenses are those of North, 50 + 30 = 80. Cash has fallen by all four payments, 50 + 30 +
    // 20 + 7 = 107.
    expect([figures.result.exp, figures.end.cash]).toEqual([80, -107]);
    expect(profitBridge(figures).map(({ v }) => v)).toEqual([0, -50, -30, -80]);
  });

  test.each(['mtd', 'qtd', 'ytd', '12m'] as const)('its figures are those of the reports (%s)', (per) => {
    setS(demoCompany());
    today('2026-10-25');
    UI.dash.per = per;
    const context = dxCtx();
    const { from, to, pFrom, pTo } = context;
    const { result, prior, end, months } = readLedger(context);
    const steps = profitBridge({ map: readLedger(context).map, result });
    expect([result.net, prior.net]).toEqual([
      profitStatement({ from, to }).profit.now,
      profitStatement({ from: pFrom, to: pTo }).profit.now,
    ]);
    expect([end.ar, end.ap, end.cash]).toEqual([
      agingSum(aging('ar', to), 'total'),
      agingSum(aging('ap', to), 'total'),
      cashBal(to),
    ]);
    // The last chart month is cut off at the end of the period, so its closing balances must equal
    // those of the period.
    expect(months.at(-1)?.end).toEqual(end);
    // The last step of the bridge is the resulting profit itself; adding it to the others would
    // count the profit twice.
    expect(steps.slice(0, -1).reduce((total, { v }) => total + v, 0)).toBeCloseTo(result.net, 2);
  });

  test('a new company gets an empty dashboard', () => {
    // Zero revenue gives a margin of 0%, and the date follows directly because `change` returns
    // nothing when the prior figure is zero.
    expect(words()).toContain('Net profit 0 SAR 0% margin 2026-01-01');
    expect(words()).toContain('Your revenue and expenses will show here');
    expect(words()).toContain('All clear');
  });
});

describe('sales, purchases and stock', () => {
  const draw = async (tab: string): Promise<string> => {
    setCURU({ id: 'u', role: 'admin' } as User);
    // Without waiting here, the screen would not find the tab in `DX` and would draw the first one
    // instead.
    await loadTab(tab);
    UI.dash.tab = tab;
    return words();
  };

  test('credit notes reduce the sales; opening invoices are only to be collected', async () => {
    const line = { desc: 'x', qty: 1, tax: 'Z' };
    const balance = { ...line, price: 950, acc: '3102' };
    const opening = sell(0, { date: '2025-12-01', opening: true, lines: [balance] });
    // This note is passed without the opening mark, yet it must not lower the sales: 100 - 30 = 70
    // leaves it out. It does lower the old balance, 950 - 50 = 900.
    sell(0, { kind: 'cn', orig: opening.id, lines: [{ ...balance, price: 50 }] });
    const invoice = sell(100);
    sell(30, { kind: 'cn', orig: invoice.id });
    const screen = await draw('sales');
    expect(screen).toContain('Net sales 70 SAR 1 invoice');
    expect(screen).toContain('Average invoice 100 before VAT Customers billed 1 of 1 customer Credit notes 30 1 note');
    expect(screen).toMatch(/Top customers Net sales Statement Customer 70 /);
    expect(screen).toMatch(/Unpaid invoices .* 226 days 900 .* 14 days 70/);
  });

  test('of an invoice shared by two cost centres, one line counts and the whole balance is open', async () => {
    const line = { desc: 'x', qty: 1, tax: 'Z', acc: '4101' };
    // Payment is owed for the document as a whole, so choosing North narrows the sales to 60 while
    // 100 stays open.
    sell(0, {
      lines: [
        { ...line, price: 60, cc: 'north' },
        { ...line, price: 40, cc: 'south' },
      ],
    });
    UI.dash.cc = 'north';
    const screen = await draw('sales');
    expect(screen).toContain('Net sales 60 SAR');
    expect(screen).toMatch(/Unpaid invoices .* 14 days 100/);
  });

  test('late bills and those of the next seven days are due; payments without a supplier are not counted', async () => {
    buy(10, { due: '2026-07-12' });
    buy(20, { due: '2026-07-20' });
    buy(40, { due: '2026-07-23' });
    postVoucher({ kind: 'pay', date: '2026-07-02', method: '1102', amount: 5, counterAcc: '5202' });
    // The payment names no bill and is set against the earliest one, leaving 10 - 8 = 2. With the
    // 20 due in five days that makes 22; the 40 is due in eight days and stays out.
    postVoucher({ kind: 'pay', ct: 'sup', date: '2026-07-02', method: '1102', amount: 8 });
    const screen = await draw('purch');
    expect(screen).toContain('Purchases 70 SAR 3 supplier bills');
    expect(screen).toContain('Paid to suppliers 8 ');
    expect(screen).toContain('Due within 7 days 22 2 bills');
    expect(screen).toMatch(/Bills to pay .* 2026-07-12 Late 3 days 2 .* 2026-07-20 5 days 20/);
  });

  test('stock at its reorder level is listed, the emptiest first; empty and inactive items are only counted and valued', async () => {
    const move = (item: string, qty: number, value: number) =>
      S.moves.push({ id: item, date: '2026-07-01', item, wh: 'WH-02', qty, value } as (typeof S.moves)[number]);
    move('PIPE', 10, 80);
    move('BOLT', 1, 5);
    // The loop runs before the next two items are added, so they have no reorder level. A quantity
    // equal to the level counts as reached, as with the 10 pipes.
    for (const item of S.items) item.reorder = 10;
    S.items.push({ id: 'NUT', code: 'NUT', ar: '', en: 'Nut', type: 'stock', active: true });
    S.items.push({ id: 'OLD', code: 'OLD', ar: '', en: 'Old', type: 'stock', active: false });
    // The inactive item is not among the 3 counted, but its value is in the warehouse: 80 + 5 + 15
    // = 100.
    move('OLD', 1, 15);
    UI.dash.cc = 'north';
    const screen = await draw('inv');
    expect(screen).toContain('At reorder level 2 need a purchase order Out of stock 1 of 3');
    expect(screen).toMatch(/Items to reorder .* Bolt 1 10 .*Pipe 10 10/);
    expect(screen).toMatch(/Value by warehouse .*Branch 100/);
    // Over a full year, 100 / 25 = 4 turns. A zero in either amount gives no turnover rather than
    // zero or infinity.
    expect([turnoverOf(100, 25, 365), turnoverOf(0, 25, 365), turnoverOf(100, 0, 365)]).toEqual([4, undefined, undefined]);
  });
});
