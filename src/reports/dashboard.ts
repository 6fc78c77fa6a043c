/*
 * Draws the dashboard for one period from the balances of the ledger and from its sales, bills,
 * payrolls and projects. The view first settles the reference day and the period, then read
 * fetches the balance maps together and turns them into results and day figures. The cards below
 * take those figures and format them, without changing any state. Settlements and receivables are
 * also computed once per draw and handed on, so the top block and the aging card agree. The view
 * can be drawn once install has registered it.
 */
import { type Html, html } from '../kernel/html.ts';
import { S, UI } from '../kernel/state.ts';
import { L, nm } from '../kernel/texts.ts';
import { type BalanceMap, balMaps, profitFor, signed } from '../ledger/balances.ts';
import { taxOffice } from '../ledger/countries.ts';
import { daysBetween, monLabel, todayISO, ymOf } from '../ledger/dates.ts';
import { docTotals } from '../ledger/lines.ts';
import { contact } from '../ledger/lookups.ts';
import { halfUnit, r2, sum } from '../ledger/money.ts';
import { billBalAsOf, type SettledAsOf, settledAsOf } from '../ledger/past-balances.ts';
import { empActiveIn, payrollTotals } from '../ledger/payroll.ts';
import { projectMap } from '../ledger/projects.ts';
import { tax } from '../ledger/taxes.ts';
import { D, kpis, M } from '../shell/cells.ts';
import { type BarRow, barChart, chCard, hbars, lg, lineChart } from '../shell/charts.ts';
import { ico } from '../shell/icons.ts';
import { VIEWS, type ViewResult } from '../shell/registries.ts';
import { tbl } from '../shell/tables.ts';
import { alertsList } from './alerts.ts';
import {
  type AgingRow,
  aging,
  agingSum,
  mEnd,
  monthPeriod,
  monthsBetween,
  monthsUpTo,
  type Period,
  periodRange,
  priorPeriod,
} from './periods.ts';
import { type DayFigures, dayFigures, rb } from './snapshot.ts';
import { agesBlock, alertsBlock, cell, customDates, delta, hero, periodSeg, stage } from './stage.ts';
import { costMethod } from './stock-reports.ts';

/** The classic dashboard: key figures, charts and alerts. */

/** The charts show at least this number of months. */
const MONTHS = 6;

/**
 * Follows whatever profitFor returns; the cards here use its rev, exp and net.
 */
type Result = ReturnType<typeof profitFor>;

/**
 * What read hands to the cards. Movements answer "how much in the period", balances answer "how
 * much on that day", and the two must not be mixed up.
 */
interface Books {
  /** Movements within the period. */
  map: BalanceMap;
  /**
   * Profit figures of the chosen period, taken from map.
   */
  result: Result;
  /**
   * The same figures for the period before, used for the percentages of change.
   */
  prior: Result;
  /** Balances at the end of the period. */
  endMap: BalanceMap;
  /**
   * Cash, receivables, payables, stock and similar balances, taken from endMap.
   */
  end: DayFigures;
  /**
   * One element per chart month: result covers the movements of that month, end the balances at
   * its close. The months can begin before the period, so their sum isn't the period's total.
   */
  months: { name: string; result: Result; end: DayFigures }[];
}

/** All figures that the screen needs, read in one pass over the journal. */
function read(period: Period): Books {
  const { from, to } = period;
  const within = monthsBetween(from, to);
  // A short period would give a chart of one or two points. A single month is therefore widened to
  // the six months up to its end, while a period of eleven months keeps its own eleven.
  const months = within.length < MONTHS ? monthsUpTo(to, MONTHS) : within;
  // The maps come back in the order of the ranges: three fixed ones, then two for each month.
  // Month i has its movements at 2 × i and its closing balances at 2 × i + 1, so month 2 uses 4
  // and 5. A new range must go before the months and get its own name on the left, or these
  // positions shift. A range without a start takes in everything up to its end.
  const [map, prior, endMap, ...monthly] = balMaps([
    period,
    priorPeriod(period),
    { to },
    ...months.flatMap((month) => [monthPeriod(month, to), { to: mEnd(month, to) }]),
  ]);
  return {
    map,
    result: profitFor(map),
    prior: profitFor(prior),
    endMap,
    end: dayFigures(endMap),
    months: months.map((month, i) => ({
      name: monLabel(month),
      result: profitFor(monthly[2 * i] as BalanceMap),
      end: dayFigures(monthly[2 * i + 1] as BalanceMap),
    })),
  };
}

/** The six largest expense accounts; the rest is summed up as "Other". */
function expenses(map: BalanceMap): BarRow[] {
  // Accounts whose balance is zero or negative, for example after a refund larger than the costs,
  // get no bar.
  const rows = S.accounts
    .filter((account) => account.type === 'expense' && account.postable)
    .map((account) => ({ k: nm(account), v: signed(account.code, map.get(account.code)) }))
    .filter(({ v }) => v > 0)
    .sort((a, b) => b.v - a.v);
  // Empty for up to six accounts, and then no "Other" is added. With eight accounts of 80 down to
  // 10, the rest is 20 and 10, shown as one bar of 30.
  const rest = rows.slice(6);
  return rest.length ? [...rows.slice(0, 6), { k: L('أخرى', 'Other'), v: sum(rest, ({ v }) => v) }] : rows;
}

/**
 * Both ends belong to the period. Comparing the strings works because dates written as year, month
 * and day sort in order of time.
 */
const dated = <T extends { date: string }>(list: readonly T[], { from, to }: Period): T[] =>
  list.filter((record) => record.date >= from && record.date <= to);

/** The five customers with the highest net sales. Opening invoices are not sales. */
function topCustomers(period: Period): BarRow[] {
  // Net sales by contact id. Credit notes count as negative, so an invoice of 100 and a credit
  // note of 30 give 70. Rounding after each step keeps small binary errors from piling up.
  const totals = new Map<string, number>();
  for (const sale of dated(S.sales, period))
    if (sale.status === 'issued' && !sale.opening)
      totals.set(sale.ct, r2((totals.get(sale.ct) ?? 0) + (sale.kind === 'cn' ? -1 : 1) * docTotals(sale).net));
  // The names are looked up after the cut to five, so contacts that don't make the list cost
  // nothing.
  return [...totals]
    .sort(([, a], [, b]) => b - a)
    .slice(0, 5)
    .map(([id, v]) => ({ k: nm(contact(id)), v, go: 'customers' }));
}

function projects(period: Period): Html {
  const profits = projectMap(period);
  // Leaves out projects without revenue and cost in the period. The others become one row of
  // project and profit fields; where both have a field of the same name, the profit's value wins.
  const rows = S.projects.flatMap((project) => {
    const profit = profits.get(project.id);
    return profit && (profit.rev || profit.cost) ? [{ ...project, ...profit }] : [];
  });
  // A margin of 25 on revenue of 80 gives 31%. Without revenue there is no share, and the dash
  // avoids a division by zero.
  const share = (margin: number, revenue: number): string => (revenue ? `${Math.round((margin / revenue) * 100)}%` : '—');
  return tbl(
    [
      {
        h: L('المشروع', 'Project'),
        f: (row) => html`
          <b>${nm(row)}</b>
          ${row.ct && html`<span class="s">${nm(contact(row.ct))}</span>`}
        `,
      },
      { h: L('الإيراد', 'Revenue'), n: true, f: (row) => M(row.rev, 0) },
      { h: L('التكلفة', 'Cost'), n: true, f: (row) => M(row.cost, 0) },
      {
        h: L('الهامش', 'Margin'),
        n: true,
        f: (row) => html`
          ${M(row.margin, 0)}
          <span class="s"><span class="num">${share(row.margin, row.rev)}</span></span>
        `,
      },
    ],
    rows,
    { click: 'projcard', emptyT: L('لا توجد حركة على المشاريع', 'No project activity') },
  );
}

/**
 * Mixes two kinds of figures: fixed assets, current ratio and receivables are balances at the
 * period's end, while payroll, invoices and revenue are those of the period itself.
 */
function glance(period: Period, { end, result }: Books): Html {
  // Receivables include VAT, so VAT is added to the revenue.
  const billed = result.rev * (1 + tax('S').rate / 100);
  const { ca, cl, ar, fa } = end;
  // Draft payroll runs are left out, as are draft invoices and credit notes in the line below.
  const runs = dated(S.payrolls, period).filter((run) => run.status === 'posted');
  const issued = dated(S.sales, period).filter((invoice) => invoice.kind === 'inv' && invoice.status === 'issued');
  // The difference between two dates misses one of the two end days: 1 January to 31 December must
  // count as 365. With receivables of 20, revenue of 100 and a rate of 15, days sales outstanding
  // is 20 / 115 × 365, rounded to 63.
  const days = daysBetween(period.from, period.to) + 1;
  const count = (figure: string | number): Html => html`<span class="num">${figure}</span>`;
  return kpis([
    [L('صافي الأصول الثابتة', 'Fixed assets (net)'), M(fa, 0)],
    [
      L('رواتب الفترة', 'Payroll in period'),
      M(
        sum(runs, (run) => payrollTotals(run).gross),
        0,
      ),
    ],
    [
      L('الموظفون النشطون', 'Active employees'),
      count(S.employees.filter((employee) => empActiveIn(employee, ymOf(period.to))).length),
    ],
    [L('فواتير صادرة', 'Invoices issued'), count(issued.length)],
    [L('نسبة التداول', 'Current ratio'), cl ? count((ca / cl).toFixed(2)) : '—'],
    [
      L('متوسط فترة التحصيل', 'Days sales outstanding'),
      result.rev ? html`${count(Math.round((ar / billed) * days))} ${L('يوم', 'days')}` : '—',
    ],
  ]);
}

/**
 * Takes the place of the revenue chart in a company without figures. Its button carries the same
 * action as the one in the header.
 */
const nothingYet = (): Html => html`
  <div class="empty">
    <b>${L('هنا ستظهر إيراداتك ومصروفاتك', 'Your revenue and expenses will show here')}</b>
    ${L('شهراً بشهر، من أول فاتورة تصدرها.', 'Month by month, from the first invoice you issue.')}
    <button class="btn" data-a="newsale">${ico('plus', 16)}${L('فاتورة مبيعات', 'New invoice')}</button>
  </div>
`;

/**
 * One month with either revenue or expenses is enough for the chart; the invitation appears when
 * all chart months are zero on both sides.
 */
function revenueCard({ months }: Books): Html {
  const [revenue, expense] = [L('الإيرادات', 'Revenue'), L('المصروفات', 'Expenses')];
  return chCard(
    L('الإيرادات مقابل المصروفات', 'Revenue vs expenses'),
    html`${lg(revenue, 'var(--rev)')} ${lg(expense, 'var(--exp)')}`,
    months.some(({ result }) => result.rev || result.exp)
      ? barChart(
          months.map(({ name }) => name),
          [
            { name: revenue, color: 'var(--rev)', data: months.map(({ result }) => result.rev) },
            { name: expense, color: 'var(--exp)', data: months.map(({ result }) => result.exp) },
          ],
        )
      : nothingYet(),
  );
}

function cashCard({ months }: Books): Html {
  const title = L('رصيد النقدية', 'Cash balance');
  // Balances, not movements, so each point already contains the months before it. If all of them
  // are zero, an empty bar list replaces a flat line; a negative balance still draws the line.
  const cash = months.map(({ end }) => end.cash);
  const names = months.map(({ name }) => name);
  return chCard(
    title,
    L('نهاية كل شهر', 'Month end'),
    cash.some(Boolean) ? lineChart(names, cash, { h: 380, label: title }) : hbars([]),
  );
}

const receivablesCard = (to: string, rows: readonly AgingRow[]): Html =>
  chCard(
    L('أعمار ذمم العملاء', 'Receivables aging'),
    asOf(to),
    html`${agesBlock(rows)}${rows.length > 0 && largestDebtors(rows)}`,
  );

/**
 * Shows the first five rows in the order it receives them and doesn't sort, so the caller's order
 * decides who appears. Overdue is what remains of the total after the part not yet due: 230 with
 * 115 not due gives 115.
 */
const largestDebtors = (rows: readonly AgingRow[]): Html =>
  tbl(
    [
      { h: L('العميل', 'Customer'), f: ({ ct }) => nm(contact(ct)) },
      { h: L('غير مستحق', 'Not due'), n: true, f: (row) => M(row.cur, 0) },
      { h: L('متأخر', 'Overdue'), n: true, f: (row) => M(r2(row.total - row.cur), 0) },
      { h: L('الإجمالي', 'Total'), n: true, f: (row) => html`<b>${M(row.total, 0)}</b>` },
    ],
    rows.slice(0, 5),
  );

const asOf = (date: string): Html => html`${L('كما في', 'as of')} ${D(date)}`;

/** The dark block at the top: net profit beside the other key figures. */
function keyFigures(period: Period, books: Books, receivables: readonly AgingRow[], settled: SettledAsOf): Html {
  const { to } = period;
  const { result, prior, end, endMap, months } = books;
  // The month-end values of one balance, for the small chart in its cell.
  const course = (figure: keyof DayFigures): number[] => months.map((month) => month.end[figure]);
  // Computed from closing balances, so VAT from before the period that is still on these accounts
  // counts too.
  const vat = r2(rb('vat_out', endMap) - rb('vat_in', endMap) + rb('vat_pay', endMap));
  // Rounded, because a tiny remainder of the subtraction would pass the test "overdue > 0" below
  // and show an overdue amount of zero.
  const overdue = r2(agingSum(receivables, 'total') - agingSum(receivables, 'cur'));
  // Judged at the period's end: a bill of February that is paid on 1 January of the next year is
  // still open on 31 December. Balances of up to half a unit are rounding remainders and don't
  // count.
  const openBills = S.bills.filter((bill) => billBalAsOf(bill, to, settled) > halfUnit()).length;
  // Keeps one decimal: 1 of 3 becomes 333 and then 33.3. Without revenue the margin is shown as 0.
  const margin = result.rev ? Math.round((result.net / result.rev) * 1000) / 10 : 0;
  // Can be empty, and then the separating dot before it is left out too.
  const change = delta(result.net, prior.net);
  const profit = hero(
    {
      ic: 'trend',
      name: L('صافي الربح', 'Net profit'),
      amount: result.net,
      detail: html`
        <span>
          <span class="num">${margin}%</span> ${L('هامش', 'margin')}
          ${change && html` · ${change}`}
        </span>
      `,
      months: months.map((month) => month.result.net),
    },
    period,
  );
  // Takes the period controls, the profit block and the cells in that order. The VAT cell has no
  // small chart, since VAT is worked out here for the period's end alone.
  return stage(
    html`
      ${periodSeg()}
      ${customDates(period)}
      <span class="sp"></span>
      <small>${L('تُحسب كل الأرقام من القيود المرحّلة', 'All figures are computed from posted entries')}</small>
    `,
    profit,
    [
      cell({
        ic: 'in',
        name: L('الإيرادات', 'Revenue'),
        amount: result.rev,
        detail: delta(result.rev, prior.rev),
        months: months.map((month) => month.result.rev),
      }),
      cell({
        ic: 'out',
        name: L('المصروفات والتكاليف', 'Expenses & costs'),
        amount: result.exp,
        detail: delta(result.exp, prior.exp, true),
        months: months.map((month) => month.result.exp),
      }),
      cell({
        ic: 'wallet',
        name: L('النقدية والبنوك', 'Cash & bank'),
        amount: end.cash,
        detail: asOf(to),
        months: course('cash'),
      }),
      cell({
        ic: 'users',
        name: L('ذمم العملاء', 'Receivables'),
        amount: end.ar,
        detail:
          overdue > 0
            ? html`<span class="worse">${L('متأخر', 'Overdue')} ${M(overdue, 0)}</span>`
            : L('لا توجد متأخرات', 'Nothing overdue'),
        months: course('ar'),
      }),
      cell({
        ic: 'truck',
        name: L('ذمم الموردين', 'Payables'),
        amount: end.ap,
        detail: html`${L('فواتير مفتوحة', 'Open bills')} <span class="num">${openBills}</span>`,
        months: course('ap'),
      }),
      cell({
        ic: 'box',
        name: L('قيمة المخزون', 'Inventory value'),
        amount: end.inv,
        detail: costMethod(),
        months: course('inv'),
      }),
      cell({
        ic: 'percent',
        name: L('ضريبة القيمة المضافة المستحقة', 'VAT payable'),
        amount: vat,
        detail: L('صافي الالتزام للهيئة', `Net position with ${taxOffice()}`),
      }),
    ],
  );
}

const buttons = (): Html => html`
  <button class="btn" data-a="go" data-r="reports">
    ${ico('chart', 16)}
    <span class="lbl">${L('التقارير', 'Reports')}</span>
  </button>
  <button class="btn primary" data-a="newsale">
    ${ico('plus', 16)}
    <span class="lbl">${L('فاتورة مبيعات', 'New invoice')}</span>
  </button>
`;

function dashboard(): ViewResult {
  // A custom end date acts as "today" for the period and for the alerts. With an anchor of
  // 2026-03-31, the month to date is 1 to 31 March; an empty anchor falls back to the clock.
  const today = UI.dash.anchor || todayISO();
  const period = periodRange(UI.dash.per, today);
  const books = read(period);
  // Shared by the aging and by the count of open bills, so both judge payments as of the same day.
  const settled = settledAsOf(period.to);
  const receivables = aging('ar', period.to, settled);
  return {
    acts: buttons(),
    body: html`
      ${keyFigures(period, books, receivables, settled)}
      <div class="cols main-side">${revenueCard(books)}${alertsBlock(alertsList(today))}</div>
      <div class="cols g3">
        ${cashCard(books)}
        ${chCard(L('توزيع المصروفات', 'Where the money went'), '', hbars(expenses(books.map), 'var(--exp)'))}
        ${chCard(L('أكبر العملاء', 'Top customers'), L('صافي المبيعات', 'Net sales'), hbars(topCustomers(period)))}
      </div>
      <div class="cols">
        ${receivablesCard(period.to, receivables)}
        ${chCard(L('ربحية المشاريع', 'Project profitability'), L('للفترة المختارة', 'Selected period'), projects(period))}
      </div>
      ${chCard(L('مؤشرات سريعة', 'At a glance'), '', glance(period, books))}
    `,
  };
}

/**
 * Has to run before the view is looked up under "dash".
 */
export function install(): void {
  VIEWS.add({ dash: dashboard });
}
