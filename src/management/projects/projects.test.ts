/*
 * Posts a year of work on one building contract through the ledger and checks the project figures
 * drawn from it against sums worked out by hand. A fresh company is opened before each test, and
 * build() then fills it with stock, bills, hours, payroll and invoices up to 30 September.
 * pmMetrics reads those postings back, and the screens, the report and the dashboard must show the
 * same figures. Later groups adjust revenue to the stage of completion, try projects without a
 * full baseline, draw an open-ended Gantt chart and edit budgets, tasks and variations. The clock
 * is shared state, so a test that needs another day sets it before it posts or measures.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { setClock } from '../../kernel/clock.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S, UI } from '../../kernel/state.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { NO_END } from '../../ledger/dates.ts';
import { approveBill, saveBill } from '../../ledger/documents/bills.ts';
import { issueSale, newCreditNoteFrom, saveSale } from '../../ledger/documents/sales.ts';
import { postVoucher } from '../../ledger/documents/vouchers.ts';
import { project } from '../../ledger/lookups.ts';
import { postPayroll, preparePayroll } from '../../ledger/payroll/payroll.ts';
import { deleteDraft, postDraft, postEntry, reverseEntry } from '../../ledger/posting/posting.ts';
import type { JournalEntry, Project } from '../../ledger/records.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { postStockDoc } from '../../ledger/stock/stock.ts';
import { ledgerOf, openCompany, refusal, refusedAfter } from '../../ledger/testing/testing.ts';
import { dxCtx } from '../../reports/dashboards/dashboard-context.ts';
import { install as projectProfit } from '../../reports/reports/project-profit.ts';
import { shown } from '../../reports/testing.ts';
import '../../shell/master-data/projects.ts';
import { plainText } from '../../shell/tables/tables.ts';
import { spreadPayroll } from '../timesheets/payroll-by-hours.ts';
import { decideWeek, enterHours } from '../timesheets/timesheets.ts';
import { type ProjectMetrics, pmMetrics } from './earned-value.ts';
import { gantt } from './gantt.ts';
import { projectAnalytics } from './project-analytics.ts';
import { portfolio } from './project-portfolio.ts';
import { workspace } from './project-workspace.ts';
import type { ProjectVariation } from './projects.rules.ts';
import { nextVariationNo, saveProjectBudget, saveTask, saveVariation, setTaskProgress } from './projects.ts';
import { projectsTab } from './projects-tab.ts';
import { adjustRevenue } from './revenue-adjustment.ts';

// Installs the profit report, which the test of equal figures opens as 'proj'.
projectProfit();

/**
 * The clock stands still at noon UTC, which is the same calendar day in time zones less than
 * twelve hours away.
 */
const today = (date: string): void => setClock(() => Date.parse(`${date}T12:00:00Z`));

/**
 * The fixed date matters: figures for a day before 1 May leave these variations out, figures for a
 * later day count the approved ones.
 */
const variation = (id: string, st: ProjectVariation['st'], amt: number, cost: number): ProjectVariation => ({
  id,
  no: id,
  date: '2026-05-01',
  st,
  desc: id,
  amt,
  cost,
});

/** A building contract of 2026. */
const TOWER: Partial<Project> = {
  code: 'P-001',
  en: 'Tower',
  start: '2026-01-01',
  end: '2026-12-31',
  value: 1_200_000,
  ret: 10,
  bl: [
    { acc: '5102', amt: 400_000 },
    { acc: '5103', amt: 350_000 },
    { acc: '5104', amt: 140_000 },
    { acc: '5101', amt: 50_000 },
  ],
  tasks: [
    { id: 'T1', name: 'Foundations', start: '2026-01-01', end: '2026-03-31', w: 20, prog: 100 },
    { id: 'T2', name: 'Structure', start: '2026-04-01', end: '2026-08-31', w: 40, prog: 90 },
    { id: 'T3', name: 'Fit-out', start: '2026-09-01', end: '2026-11-29', w: 30, prog: 10 },
    { id: 'T4', name: 'Handover', start: '2026-12-31', end: '2026-12-31', w: 10, ms: true },
  ],
  vo: [variation('VO-01', 'ok', 100_000, 60_000), variation('VO-02', 'pend', 50_000, 30_000), variation('VO-03', 'rej', 9, 9)],
};

/**
 * Looks the project up anew at each call, so a check sees it as it stands after the latest save.
 */
const tower = (): Project => project('P1') as Project;

/**
 * The price is without VAT, and only that part becomes project cost: a price of 180,000 adds
 * 180,000 to AC. The bill is saved first, because approval takes its id.
 */
const bill = (date: string, acc: string, price: number): unknown =>
  approveBill(saveBill({ ct: 'sup', date, lines: [{ desc: 'Work', qty: 1, price, tax: 'S', acc, proj: 'P1' }] }).id);

/** Issues a progress invoice; the customer pays it less the retention. */
function invoice(date: string, price: number, paid = 0): string {
  // The invoices credit 4102, the same revenue account that the adjustments further down use.
  const line = { desc: 'Progress', qty: 1, price, tax: 'S', acc: '4102' };
  const { id } = issueSale(saveSale({ ct: 'cust', proj: 'P1', date, lines: [line] }).id);
  // The allocation ties the receipt to this invoice. Without a paid amount nothing is received,
  // and the whole invoice stays open.
  if (paid) postVoucher({ kind: 'rcpt', ct: 'cust', date, method: '1102', amount: paid, alloc: [{ doc: id, amt: paid }] });
  // The id lets build() make a credit note from the invoice.
  return id;
}

/** Nine months of work: 330,000 of materials, 377,500 for subcontractors and 30,000 of wages. */
function build(): void {
  // The clock comes first and stays here afterwards: 30 September is later than the documents
  // below, and pmMetrics without a date measures on this day.
  today('2026-09-30');
  // 100 pieces at 1,500 are 150,000. The receipt brings them into stock, and the delivery, which
  // names the project, turns them into its cost. With the bill of 180,000 they make up the 330,000
  // of materials.
  const goods = { wh: 'WH-01', lines: [{ item: 'PIPE', qty: 100, cost: 1500 }] };
  postStockDoc({ ...goods, kind: 'grn', date: '2026-02-01', ct: 'sup' });
  postStockDoc({ ...goods, kind: 'dn', date: '2026-02-15', ct: 'cust', proj: 'P1' });
  bill('2026-06-10', '5103', 180_000);
  bill('2026-03-20', '5102', 200_000);
  bill('2026-08-20', '5102', 177_500);
  // 15 of the 20 hours belong to the project, so it bears 40,000 × 15/20 = 30,000 of the salary.
  // The 5 hours without a project keep the other 10,000 away from it.
  enterHours('Site', '2026-06-02', 'P1', 15);
  enterHours('Site', '2026-06-02', '', 5);
  // The week that begins on Monday 1 June holds the hours of 2 June. They are approved before the
  // payroll is spread by hours.
  decideWeek('Site', '2026-06-01', true);
  postPayroll(preparePayroll('2026-06').id);
  // The payroll itself is posted first; this second entry then moves the share of the wages to the
  // project.
  postDraft(spreadPayroll('2026-06').id);

  // With 15 % VAT the invoice comes to 345,000, and the customer keeps back 10 % of it: 310,500
  // are paid.
  invoice('2026-03-31', 300_000, 310_500);
  invoice('2026-06-30', 300_000, 310_500);
  // The credit note takes over the lines of the August invoice at a price of 10,000, which leaves
  // 140,000 of the 150,000 billed. It lowers the net amount but isn't counted as an invoice, so n
  // stays 3.
  const note = newCreditNoteFrom(invoice('2026-08-31', 150_000));
  issueSale(saveSale({ ...note, date: '2026-09-05', lines: note.lines.map((line) => ({ ...line, price: 10_000 })) }).id);
}

// Each test gets its own copy of TOWER, since tests change its tasks, budget and variations in
// place. The project keeps the id it has in the company, as TOWER brings none, and tower() finds
// it by that id.
beforeEach(() => {
  openCompany((d) => {
    Object.assign(d.projects[0] as Project, structuredClone(TOWER));
    d.employees.push({ id: 'Site', code: 'Site', ar: '', en: 'Site', gosi: false, basic: 40_000 });
  });
  // The workspace shows the project chosen in the filter. Clearing the tabs keeps one test's
  // choice out of the next.
  Object.assign(UI, { f: { pid: 'P1' }, q: {}, tab: {} });
});

/**
 * The year by hand. Progress: 20 + 40 × 90 % + 30 × 10 % = 59 % of the weights on 30 September, when 20 + 40 +
 * 30 × 30/90 days = 70 % are planned. The rest costs 262,500, and everything is billed and done at the end.
 *
 * |                        | 30 September                     | 31 December |
 * | ---------------------- | -------------------------------- | ----------- |
 * | contract (CV)          | 1,200,000 + 100,000              | 1,300,000   |
 * | budget (BAC)           | 940,000 + 60,000                 | 1,000,000   |
 * | cost (AC)              | 737,500                          | 1,000,000   |
 * | planned (PV)           | 700,000                          | 1,000,000   |
 * | earned value (EV)      | 590,000                          | 1,000,000   |
 * | CPI, SPI               | 590/737.5 = 0.8, 590/700 = 0.843 | 1, 1        |
 * | forecast (EAC)         | 1,000,000 / 0.8 = 1,250,000      | 1,000,000   |
 * | to complete (ETC)      | 512,500                          | 0           |
 * | variance (VAC)         | -250,000                         | 0           |
 * | forecast margin        | 50,000                           | 300,000     |
 * | revenue earned         | 1,300,000 × 59 % = 767,000       | 1,300,000   |
 * | billed without VAT     | 300,000 + 300,000 + 140,000      | 1,300,000   |
 * | difference             | 27,000                           | 0           |
 * | billed with VAT        | 851,000                          | 1,495,000   |
 * | received, owed         | 621,000, 230,000                 | 621,000, 874,000 |
 * | retention              | 74,000                           | 130,000     |
 */
const SEPTEMBER = {
  CV: 1_300_000,
  BAC: 1_000_000,
  AC: 737_500,
  PV: 700_000,
  EV: 590_000,
  CPI: 0.8,
  EAC: 1_250_000,
  ETC: 512_500,
  VAC: -250_000,
  fMargin: 50_000,
  earned: 767_000,
  recog: 740_000,
  adj: 27_000,
  bill: { net: 740_000, gross: 851_000, coll: 621_000, open: 230_000, n: 3, ret: 74_000 },
  physSrc: 'tasks',
  late: 1,
  health: 'r',
};
/**
 * A bill of 262,500 and an invoice of 560,000 lead here from September. Nothing more is received,
 * so the amount owed grows by the whole invoice with VAT: 230,000 + 644,000 = 874,000.
 */
const DECEMBER = {
  CV: 1_300_000,
  BAC: 1_000_000,
  AC: 1_000_000,
  PV: 1_000_000,
  EV: 1_000_000,
  CPI: 1,
  SPI: 1,
  EAC: 1_000_000,
  ETC: 0,
  VAC: 0,
  fMargin: 300_000,
  earned: 1_300_000,
  recog: 1_300_000,
  adj: 0,
  bill: { net: 1_300_000, gross: 1_495_000, coll: 621_000, open: 874_000, n: 4, ret: 130_000 },
  late: 0,
  health: 'g',
};

/** The text of a screen on one line. */
const words = (body: Html): string =>
  plainText(html.trusted(`${body}`.replace(/<title>.*?<\/title>/g, '').replace(/>/g, '> '))).replace(/\s+/g, ' ');

describe('a construction project over a year', () => {
  test('has the figures worked out by hand', () => {
    build();
    const september = pmMetrics(tower());
    expect(september).toMatchObject(SEPTEMBER);
    // SPI is 590/700 = 0.842857…, which has no exact decimal form, so the ratios are compared to
    // four places.
    expect([september.plan, september.phys, september.SPI, september.POC].map((value) => value?.toFixed(4))).toEqual([
      '0.7000',
      '0.5900',
      '0.8429',
      '0.5900',
    ]);

    // The clock moves on before the December documents are entered and measured. The handover
    // milestone of this day is now planned too, which brings PV to the full budget.
    today('2026-12-31');
    bill('2026-12-01', '5102', 262_500);
    invoice('2026-12-20', 560_000);
    // This includes the milestone, which had no progress at all until now; its weight of 10 is
    // needed to reach 100 %.
    for (const { id } of tower().tasks ?? []) setTaskProgress('P1', id, 100);
    expect(pmMetrics(tower())).toMatchObject(DECEMBER);
    // The past stays as it was, but for the progress, which has no history.
    expect(pmMetrics(tower(), '2026-09-30')).toMatchObject({ AC: 737_500, PV: 700_000, recog: 740_000 });
    // An empty list means that the check of the books found nothing wrong after all these
    // postings.
    expect(checkBooks(S)).toEqual([]);
  });

  // The receipt has no allocation, yet it counts for the project's customer: 621,000 + 50,000 are
  // collected, and 230,000 - 50,000 stay open.
  test('has collected what the customer has paid on account', () => {
    build();
    postVoucher({ kind: 'rcpt', ct: 'cust', date: '2026-09-30', method: '1102', amount: 50_000 });
    expect(pmMetrics(tower()).bill).toMatchObject({ coll: 671_000, open: 180_000 });
  });

  test('shows the same figures on portfolio, workspace, analytics, report and dashboard', () => {
    build();
    // The rounded figures come from 737,500 / 1,000,000 = 73.75 % of the budget used and 50,000 /
    // 1,300,000 = 3.85 % forecast margin.
    expect(words(portfolio().body)).toContain(
      'Tower P-001 · Customer 59% / 70% 0.80 0.84 1,300,000 737,500 74% of 1,000,000 50,000 3.8% At risk',
    );
    const onTab = (tab: string): string => {
      // The workspace draws the tab that is stored here, so it has to be set before the body is
      // built.
      UI.tab['ptab'] = tab;
      return words(workspace().body);
    };
    for (const text of [
      'Cost to date 737,500 74% of budget',
      'VAC · Variance at completion (250,000)',
      'Earned, not billed 27,000',
    ])
      expect(onTab('ov')).toContain(text);
    // The total covers the budget lines alone: 940,000 - 737,500 = 202,500. The 60,000 of the
    // approved variation aren't in it, though they are part of BAC.
    expect(onTab('budget')).toContain('Total 940,000.00 737,500.00 202,500.00');
    // The structure was due on 31 August and is 90 % done, so on 30 September it is 30 days late.
    expect(onTab('tasks')).toContain('Late 30 d');
    // Only the approved 100,000 raise the contract from 1,200,000; the pending 50,000 are shown
    // apart.
    expect(onTab('vo')).toContain('Pending 50,000 1 order Revised contract 1,300,000');
    expect(onTab('bill')).toContain('Revenue recorded 740,000');
    expect(words(projectAnalytics().body)).toContain(
      'P-001 Tower 1,300,000 1,000,000 737,500 590,000 0.80 0.84 1,250,000 3.8% 740,000 At risk',
    );
    // The report shows the profit recorded so far, 740,000 - 737,500 = 2,500, and not the forecast
    // margin of 50,000 on the other screens.
    expect(shown('proj', { from: '2026-01-01', to: '2026-09-30' })).toContain(
      'P-001 Tower · Customer | 740,000.00 | 737,500.00 | 2,500.00 | 0.3%',
    );
    const { body } = projectsTab(dxCtx());
    expect(words(body)).toContain('Tower At risk 59% / 70% 0.80 0.84 74% 50,000 4%');
    expect(words(body)).toContain('Tower Customer 740,000 737,500 2,500');
  });
});

describe('revenue by stage of completion', () => {
  // The entry goes to the account it is given, whatever that is called: in this company the two
  // are named Refundable deposits and Accrued expenses.
  const [asset, liability] = ['1106', '2108'];
  const adjust = (balance: string, date = '2026-09-30'): JournalEntry => adjustRevenue('P1', { revenue: '4102', balance, date });
  /** What is still to adjust, and what stands on the contract asset and liability. */
  const state = (): number[] => [pmMetrics(tower()).adj, bal(asset), bal(liability)];

  test('ties after changes, cancellations and new runs', () => {
    build();
    const first = adjust(asset);
    // Earned 767,000 less billed 740,000 gives 27,000. Only the revenue line names the project;
    // the balance line doesn't.
    expect(ledgerOf(first)).toEqual(['Dr Refundable deposits 27,000.00', 'Cr Project revenue 27,000.00 · P1']);
    postDraft(first.id);
    expect(state()).toEqual([0, 27_000, 0]);

    // A larger budget changes neither progress nor forecast: both follow from the tasks and the cost.
    saveProjectBudget('P1', [{ acc: '5102', amt: 1_240_000 }]);
    // The new line replaces all four old ones: 1,240,000 + 60,000 of the approved variation make
    // 1,300,000.
    expect([pmMetrics(tower()).BAC, ...state()]).toEqual([1_300_000, 0, 27_000, 0]);
    // Another 50,000 of contract value at 59 % are 29,500.
    saveVariation('P1', variation('VO-02', 'ok', 50_000, 30_000));
    expect(state()).toEqual([29_500, 27_000, 0]);
    // A new run records only what is missing since the last one, so the asset grows from 27,000 by
    // 29,500 to 56,500.
    const second = postDraft(adjust(asset).id);
    expect(state()).toEqual([0, 56_500, 0]);
    // A reversed entry no longer counts as recorded revenue, which opens the same 29,500 for
    // another run.
    reverseEntry(second.id);
    expect(state()).toEqual([29_500, 27_000, 0]);
    postDraft(adjust(asset).id);
    expect(state()).toEqual([0, 56_500, 0]);

    // Less progress, 20 + 32 + 3 = 55 %, is 4 % of 1,350,000 too much revenue.
    setTaskProgress('P1', 'T2', 80);
    expect(state()).toEqual([-54_000, 56_500, 0]);
    // The amount goes in full to the account chosen. It doesn't reduce the 56,500 on the asset, so
    // both balances stand side by side afterwards.
    const back = adjust(liability);
    expect(ledgerOf(back)).toEqual(['Dr Project revenue 54,000.00 · P1', 'Cr Accrued expenses 54,000.00']);
    postDraft(back.id);
    expect([...state(), checkBooks(S)]).toEqual([0, 56_500, 54_000, []]);
  });

  test('is adjusted for a past day by what was spent, agreed and recorded until then', () => {
    build();
    // Without tasks, progress follows the costs: 350,000 of 940,000 until April, 560,000 of 1,000,000 after a variation in May.
    tower().tasks = [];
    // 350/940 of 1,200,000 are 446,808.51 earned, less the 300,000 billed in March. The variations
    // of May don't count yet, neither in the contract nor in the budget.
    const april = adjust(asset, '2026-04-30');
    expect(ledgerOf(april)[1]).toBe('Cr Project revenue 146,808.51 · P1');
    postDraft(april.id);
    // 56 % of 1,300,000 are 728,000. Billed are 600,000, and with the April entry 746,808.51 are
    // recorded, so 18,808.51 must go back.
    const june = adjust(liability, '2026-06-30');
    expect(ledgerOf(june)[0]).toBe('Dr Project revenue 18,808.51 · P1');
    postDraft(june.id);
    // One for an earlier day doesn't count those that are posted already for later ones.
    expect(ledgerOf(adjust(asset, '2026-03-31'))[1]).toBe('Cr Project revenue 146,808.51 · P1');
  });

  test('of a closed project is what was billed, whatever its contract, budget and earlier adjustments', () => {
    build();
    const close = (status: string): unknown => Object.assign(tower(), { status });
    close('closed');
    // A closed project expects no more cost, so EAC is the cost so far. Its margin is the 740,000
    // billed less 737,500.
    expect(pmMetrics(tower())).toMatchObject({
      EAC: 737_500,
      ETC: 0,
      earned: 740_000,
      adj: 0,
      fMargin: 2500,
      fmPct: 2500 / 740_000,
    });

    close('active');
    const more = postDraft(adjust(asset).id);
    close('closed');
    // The 27,000 posted while it was active are now too much, since only billed revenue counts as
    // earned.
    expect(state()).toEqual([-27_000, 27_000, 0]);
    reverseEntry(more.id);
    expect(state()).toEqual([0, 0, 0]);

    close('active');
    setTaskProgress('P1', 'T2', 80);
    // At 55 % progress 715,000 are earned against 740,000 billed, so 25,000 are taken back.
    // Closing then turns the same amount into a difference the other way.
    const less = postDraft(adjust(liability).id);
    expect(ledgerOf(less)[0]).toBe('Dr Project revenue 25,000.00 · P1');
    close('closed');
    expect(state()).toEqual([25_000, 0, 25_000]);
    // Revenue without an invoice, such as that of the till, is earned as well.
    postEntry({
      date: '2026-09-30',
      lines: [
        { acc: '1102', dr: 500 },
        { acc: '4102', cr: 500, proj: 'P1' },
      ],
    });
    // The 500 raise earned and recorded revenue alike, which leaves the difference at 25,000.
    expect(pmMetrics(tower())).toMatchObject({ earned: 740_500, recog: 715_500, adj: 25_000 });
  });

  test('is prepared once at a time, and only where there is something to adjust', () => {
    build();
    // The accounts are checked before anything else, so this attempt leaves no draft behind that
    // would block the next ones.
    expect(refusal(() => adjust(''))).toBe('Choose both accounts');
    expect(
      refusedAfter(
        () => adjust(asset),
        () => adjust(asset),
      ),
    ).toEqual(['once']);
    // Two runs that both start from no adjustment carry the same key, "revenue P1 1", and the
    // second is refused by it. A run that can see the waiting draft is refused earlier, with a
    // message.
    const draft = adjust(asset);
    expect(refusal(() => adjust(asset))).toMatch('already hold a draft adjustment');
    // A waiting draft is refused before the difference is looked at, so it has to go before the
    // cases below.
    deleteDraft(draft.id);
    const needed = (change: Partial<Project>): string => {
      Object.assign(tower(), structuredClone(TOWER), change);
      return refusal(() => adjust(asset));
    };
    const none = 'There is no difference to adjust';
    expect([needed({ kind: 'internal' }), needed({ value: 0, vo: [] }), needed({ bl: [], budget: 0, vo: [] })]).toEqual([
      none,
      none,
      none,
    ]);
  });
});

describe('without a full baseline', () => {
  // Clears what TOWER has set, so that a case works with its own fields only.
  const plain = { bl: [], tasks: [], vo: [], value: 0, budget: 0, start: '', end: '' };
  // The expected figures take 15 July 2026 as today: the first of four days counts in full, 1/4 of
  // 400 = 100 planned. Ratios without a usable divisor are undefined and not zero or infinite, as
  // CPI without cost or SPI before the start. Progress by hand is capped at 100 %: 150 gives EV
  // 400, and with a cost of 500 a CPI of 0.8.
  const cases: [string, Partial<Project>, cost: number, Partial<ProjectMetrics>][] = [
    [
      'nothing but cost',
      {},
      100,
      { PV: undefined, EV: undefined, CPI: undefined, EAC: 100, ETC: 0, VAC: -100, POC: 1, used: undefined, health: 'n' },
    ],
    ['cost above the contract', { value: 99 }, 100, { fMargin: -1, health: 'r' }],
    [
      'progress estimated from cost',
      { budget: 400 },
      100,
      { physSrc: 'cost', phys: 0.25, EV: 100, CPI: 1, EAC: 400, health: 'g' },
    ],
    ['cost but no progress', { budget: 400, prog: 0 }, 100, { physSrc: 'manual', EV: 0, CPI: 0, EAC: 400, health: 'r' }],
    ['an empty progress field', { budget: 400, prog: null }, 0, { physSrc: 'cost', phys: 0, CPI: undefined, health: 'n' }],
    ['more than done by hand', { budget: 400, prog: 150 }, 500, { phys: 1, CPI: 0.8, EAC: 500 }],
    ['credits above costs', { budget: 400, prog: 50 }, -100, { CPI: undefined, POC: 0, EAC: 400 }],
    [
      'lines that cancel out fall back to the total',
      {
        budget: 400,
        bl: [
          { acc: '5101', amt: 5 },
          { acc: '5102', amt: -5 },
        ],
      },
      0,
      { BAC: 400 },
    ],
    ['only a variation that costs', { vo: [variation('V', 'ok', 0, 70)] }, 0, { BAC: 70 }],
    ['the first of four days', { budget: 400, start: '2026-07-15', end: '2026-07-18' }, 0, { plan: 0.25, PV: 100, SPI: 0 }],
    ['no end', { budget: 400, start: '2026-07-15', end: NO_END, prog: 50 }, 0, { plan: undefined, PV: undefined, EV: 200 }],
    ['before the start', { budget: 400, start: '2026-07-16', end: '2026-07-18' }, 0, { PV: 0, SPI: undefined, health: 'n' }],
  ];
  test.each(cases)('%s', (_name, change, cost, expected) => {
    Object.assign(tower(), plain, change);
    // A negative cost goes to the credit side: -100 becomes dr 0, cr 100, and the second line
    // mirrors it so that the entry balances.
    const side = { acc: '5102', dr: Math.max(0, cost), cr: Math.max(0, -cost), proj: 'P1' };
    // A case with a cost of 0 posts nothing at all.
    if (cost) postEntry({ date: '2026-07-01', lines: [side, { acc: '1102', dr: side.cr, cr: side.dr }] });
    expect(pmMetrics(tower())).toMatchObject(expected);
  });
});

test('what has no end goes on to the edge of the Gantt chart', () => {
  today('2026-07-19');
  const tasks = [
    { id: 'a', name: 'Design', start: '2026-02-01', end: '2026-04-30' },
    { id: 'b', name: 'Upkeep', start: '2026-04-11', end: NO_END },
  ];
  // The percentages fit a chart of 230 days, from 1 January to 18 August, 30 days after today.
  // Upkeep starts 100 days in, 100/230 = 43.48 %, and fills the other 130 days.
  const { text } = gantt({ ...tower(), start: '2026-01-01', end: NO_END, tasks });
  expect(text.match(/<i style="--x:/g)).toHaveLength(8);
  expect(text).toContain('--x:43.48%;--w:56.52%');
});

describe('editing', () => {
  test('keeps what can be used and refuses the rest', () => {
    // Start and end on the same day are allowed. The empty id makes saveTask add a task, and the
    // progress of 150 is stored as 100.
    const task = { id: '', name: 'Paint', start: '2026-02-01', end: '2026-02-01', prog: 150 };
    // The line with amount 0 is dropped before the search for repeated accounts, so 5101 is still
    // found twice. These checks come before anything is stored.
    expect([
      refusal(() =>
        saveProjectBudget('P1', [
          { acc: '5101', amt: 1 },
          { acc: '5102', amt: 0 },
          { acc: '5101', amt: 2 },
        ]),
      ),
      refusal(() => saveTask('P1', { ...task, name: '' })),
      refusal(() => saveTask('P1', { ...task, end: '2026-01-31' })),
      refusal(() => saveTask('P1', { ...task, id: 'gone' })),
      refusal(() => saveVariation('P1', { ...variation('', 'ok', 1, 1), desc: '' })),
    ]).toEqual([
      'Account repeated: 5101',
      'Enter the task name',
      'End date must be after the start',
      'This record no longer exists',
      'Describe the variation',
    ]);
    saveTask('P1', task);
    expect(tower().tasks?.at(-1)).toMatchObject({ name: 'Paint', prog: 100 });
    // 10.005 is rounded to 10.01, the negative line stays, and the line without an account is
    // dropped. The total becomes 10.01 - 3 = 7.01.
    saveProjectBudget('P1', [
      { acc: '5101', amt: 10.005 },
      { acc: '5102', amt: -3 },
      { acc: '', amt: 5 },
    ]);
    expect([tower().bl, tower().budget]).toEqual([
      [
        { acc: '5101', amt: 10.01 },
        { acc: '5102', amt: -3 },
      ],
      7.01,
    ]);
    // No lines add up to 0, so the stored total of 7.01 is kept. The next number follows the count
    // of variations, whatever their state: three give VO-04.
    saveProjectBudget('P1', []);
    expect([tower().bl, tower().budget, nextVariationNo(tower())]).toEqual([[], 7.01, 'VO-04']);
  });
});
