/*
 * Builds the overview tab of the dashboard from one reading of the ledger. overview() calls
 * readLedger() once and hands the resulting figures to the hero, the cells and the panels, so that
 * they agree with each other. Two scopes run side by side in those figures: profit results follow
 * the chosen cost centre, while closing balances and day figures are read without it. Receivables
 * are aged once as well and shared by their cell and their panel. The builders only read what they
 * are given, apart from a few lookups of their own, such as open bills, issued invoices and
 * payroll.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { slot } from '../../kernel/slot.ts';
import { S } from '../../kernel/state.ts';
import { dayNoun, L, nm } from '../../kernel/texts.ts';
import { type BalanceMap, balMaps, profitFor } from '../../ledger/balances/balances.ts';
import { owedBills } from '../../ledger/balances/party-accounts.ts';
import { contact } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import { undeliveredInvoices } from '../../ledger/stock/awaited-goods.ts';
import { cur, M } from '../../shell/cells.ts';
import { type ChartSeries, lineChart, type WaterfallStep, waterfall } from '../../shell/charts.ts';
import { ico } from '../../shell/icons.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { canRoute } from '../../tenancy/rights.ts';
import { type AgingRow, aging, monthPeriod, overdueIn, owing, type Period } from '../periods.ts';
import { RV } from '../ratios/ratios.ts';
import { payrollMonths } from '../reports/payroll-summary.ts';
import { profitOf, sectionTotal } from '../reports/profit.ts';
import { type DayFigures, dayFiguresOn, finSnap, rb } from '../snapshot.ts';
import { alertsList } from './alerts.ts';
import type { DashContext } from './dashboard-context.ts';
import type { DashFigure, DashTabResult } from './dashboard-tabs.ts';
import { dxEby, dxEbySw, expensePie } from './expense-split.ts';
import { agesBlock, alertsBlock, asOf, dxEmpty, dxMini, dxNum, dxPanel, flowChart, flowLegend } from './stage.ts';

/** The first tab: profit, cash, what is owed, and what needs attention. */

/** Panels of later modules, side by side above the last row. */
export const OVERVIEW_PANELS = slot<[context: DashContext], Html>();

/**
 * Derived from profitFor(), so a change of what that function returns reaches the figures here
 * without a second declaration.
 */
type Result = ReturnType<typeof profitFor>;

/**
 * What readLedger() hands to the builders of the tab. Check the scope of a field before combining
 * two of them: a ratio of a cost centre figure to a company figure would mix different
 * populations.
 */
export interface OverviewFigures {
  /** Movements and result of the period, for the chosen cost centre. */
  map: BalanceMap;
  result: Result;
  /**
   * The result from pFrom to pTo for the same cost centre, against which hero() and cells()
   * compare the period.
   */
  prior: Result;
  /** Movements of the period and closing balances, for the whole company. */
  company: BalanceMap;
  /**
   * Read with an end date and no start, which makes these balances and not movements; vatPayable()
   * depends on that.
   */
  endMap: BalanceMap;
  end: DayFigures;
  /**
   * One entry for each month of the context, in its order, which the charts pair with labels by
   * position. The result follows the cost centre, the day figures do not.
   */
  months: readonly { result: Result; end: DayFigures }[];
}

/** All figures from the ledger. */
export function readLedger({ from, to, pFrom, pTo, months, mEnd, cc }: DashContext): OverviewFigures {
  // The order matters, because the maps are taken apart by position below: the period first, the
  // prior period second, then the months. With three months in the context this asks for five
  // maps, and the last three become monthly.
  const results: Period[] = [{ from, to }, { from: pFrom, to: pTo }, ...months.map((month) => monthPeriod(month, to))];
  const [map, prior, ...monthly] = balMaps(results, cc) as [BalanceMap, BalanceMap, ...BalanceMap[]];
  // No cost centre is passed here, unlike in the call above.
  const [company, endMap] = balMaps([{ from, to }, { to }]);
  // The closing day goes first and the month ends follow, so monthEnds[i] belongs to the same
  // month as monthly[i]. A filter on either list would shift the pairs.
  const [end, ...monthEnds] = dayFiguresOn([to, ...months.map(mEnd)]);
  return {
    map,
    result: profitFor(map),
    prior: profitFor(prior),
    company,
    endMap,
    end,
    months: monthly.map((result, i) => ({ result: profitFor(result), end: monthEnds[i] as DayFigures })),
  };
}

/** How revenue becomes net profit, with the costs of the profit or loss statement. */
export function profitBridge({ map, result }: Pick<OverviewFigures, 'map' | 'result'>): WaterfallStep[] {
  const { rev, net } = result;
  const profit = profitOf(map);
  const [direct, overheads] = [sectionTotal(profit, 'cost'), sectionTotal(profit, 'expenses')];
  // Takes up whatever the two sections leave unexplained, so that the steps lead to the net
  // profit. Costs count as negative: with revenue 1000, direct costs -600, overheads -250 and net
  // 160, the rest is 10. A rest of at most 0.5 either way gets no step of its own.
  const other = r2(net - rev - direct - overheads);
  return [
    { l: L('الإيرادات', 'Revenue'), v: rev, total: true },
    { l: L('تكاليف مباشرة', 'Direct costs'), v: direct },
    { l: L('مصروفات عمومية', 'Overheads'), v: overheads },
    ...(Math.abs(other) > 0.5 ? [{ l: L('أخرى', 'Other'), v: other }] : []),
    { l: L('صافي الربح', 'Net profit'), v: net, total: true },
  ];
}

/**
 * Uses closing balances of the whole company, so neither the start of the period nor the cost
 * centre changes it. Balances of 1500 out, 900 in and 200 in vat_pay give 800; the result is
 * negative when the input side is larger.
 */
export const vatPayable = ({ endMap }: OverviewFigures): number =>
  r2(rb('vat_out', endMap) - rb('vat_in', endMap) + rb('vat_pay', endMap));

export function hero({ result, prior, months }: OverviewFigures, { from, to, rp, dl }: DashContext): DashFigure {
  // Multiplying by 1000 and dividing by 10 after rounding keeps one decimal: 123 of 987 gives 125,
  // shown as 12.5%. Without revenue the margin is 0, which avoids a division by zero.
  const margin = result.rev ? Math.round((result.net / result.rev) * 1000) / 10 : 0;
  // The lookup is given only the closing date, so invoices from before the period are sorted out
  // here. A single one left is enough to show the warning chip; otherwise false takes its place in
  // the list.
  const isCostMissing = undeliveredInvoices(to).some(({ date }) => date >= from);
  return {
    k: L('صافي الربح', 'Net profit'),
    v: M(result.net, 0),
    u: cur(),
    chips: [
      html`${L('هامش', '')} ${dxNum(`${margin}%`)} ${L('', 'margin')}`,
      dl(result.net, prior.net),
      isCostMissing && html`${L('قبل تكلفة بضاعة مفوترة لم تُسلَّم', 'before the cost of invoiced goods not yet delivered')}`,
    ],
    s: months.map((month) => month.result.net),
    attr: rp('is'),
    why: 'net',
  };
}

/** The figures beside the main one; `stockNote` stands under the value of the stock. */
export function cells(
  figures: OverviewFigures,
  receivables: readonly AgingRow[],
  context: DashContext,
  stockNote: Piece,
): DashFigure[] {
  const { result, prior, end, months } = figures;
  const { to, rp, dl } = context;
  // Traces one day figure over the month ends, for the small chart of a balance cell. Revenue and
  // expenses take their course from the monthly results instead.
  const course = (figure: keyof DayFigures): number[] => months.map((month) => month.end[figure]);
  // Expects rows that overview() has already passed through owing(). The sum also decides the text
  // under the receivables: an amount when it is above zero, otherwise the note that nothing is
  // overdue.
  const overdue = overdueIn(receivables);
  return [
    {
      ic: 'trend',
      k: L('الإيرادات', 'Revenue'),
      v: M(result.rev, 0),
      d: dl(result.rev, prior.rev),
      s: months.map((month) => month.result.rev),
      attr: rp('is'),
      why: 'rev',
    },
    {
      ic: 'out',
      k: L('المصروفات والتكاليف', 'Expenses & costs'),
      v: M(result.exp, 0),
      d: dl(result.exp, prior.exp, true),
      s: months.map((month) => month.result.exp),
      attr: rp('is'),
      why: 'exp',
    },
    {
      ic: 'wallet',
      k: L('النقدية والبنوك', 'Cash & bank'),
      v: M(end.cash, 0),
      d: asOf(to),
      s: course('cash'),
      attr: rp('cf'),
    },
    {
      ic: 'users',
      k: L('ذمم العملاء', 'Receivables'),
      v: M(end.ar, 0),
      d:
        overdue > 0
          ? html`<span class="worse">${L('متأخر', 'Overdue')} ${M(overdue, 0)}</span>`
          : L('لا توجد متأخرات', 'Nothing overdue'),
      s: course('ar'),
      attr: rp('aging', { kind: 'ar', to }),
    },
    {
      ic: 'truck',
      k: L('ذمم الموردين', 'Payables'),
      v: M(end.ap, 0),
      d: html`${L('فواتير مفتوحة', 'Open bills')} ${dxNum(owedBills(to).length)}`,
      s: course('ap'),
      attr: rp('aging', { kind: 'ap', to }),
    },
    {
      ic: 'box',
      k: L('قيمة المخزون', 'Inventory value'),
      v: M(end.inv, 0),
      d: stockNote,
      s: course('inv'),
      attr: rp('inv', { to }),
    },
  ];
}

/**
 * Given to flowChart() as a function, so the markup and the rights check are made only if it is
 * called. The button is left out for users who cannot open the sales route.
 */
const nothingYet = (): Html => html`
  <div class="empty">
    <b>${L('هنا ستظهر إيراداتك ومصروفاتك', 'Your revenue and expenses will show here')}</b>
    ${L('شهراً بشهر، من أول فاتورة تصدرها.', 'Month by month, from the first invoice you issue.')}
    ${
      canRoute('sales') &&
      html`<button class="btn" data-a="newsale">${ico('plus', 16)}${L('فاتورة مبيعات', 'New invoice')}</button>`
    }
  </div>
`;

/** The revenue and the expenses of each month. */
export const profitBars = ({ months }: OverviewFigures): ChartSeries[] => [
  { name: L('الإيرادات', 'Revenue'), color: 'var(--rev)', data: months.map(({ result }) => result.rev) },
  { name: L('المصروفات', 'Expenses'), color: 'var(--exp)', data: months.map(({ result }) => result.exp) },
];

/**
 * The same bars and net objects go to the legend and the chart, which keeps names and colours in
 * step.
 */
function profitPanel(figures: OverviewFigures, { labels, link }: DashContext): Html {
  const { months } = figures;
  const bars = profitBars(figures);
  const net = { name: L('صافي الربح', 'Net profit'), color: 'var(--c3)', data: months.map(({ result }) => result.net) };
  return dxPanel(
    L('الإيرادات والمصروفات وصافي الربح', 'Revenue, expenses and net profit'),
    flowLegend(bars, net),
    link('is'),
    flowChart(labels, bars, net, nothingYet),
  );
}

function bridgePanel(figures: OverviewFigures, { link }: DashContext): Html {
  // Tests revenue and expenses, not the net: a period with 500 of each has a net of zero and still
  // has a bridge to draw.
  const { rev, exp } = figures.result;
  return dxPanel(
    L('من الإيراد إلى صافي الربح', 'From revenue to net profit'),
    '',
    link('is'),
    rev || exp ? waterfall(profitBridge(figures), { neg: 'var(--c4)' }) : dxEmpty(),
  );
}

export function cashPanel({ months }: OverviewFigures, { labels, link }: DashContext): Html {
  const title = L('رصيد النقدية', 'Cash balance');
  // One month end other than zero, even a negative one, is enough for the chart; only a course of
  // zeros, or no months, gives the empty state.
  const cash = months.map(({ end }) => end.cash);
  return dxPanel(
    title,
    L('نهاية كل شهر', 'Month end'),
    link('cf', undefined, L('التدفقات النقدية', 'Cash flow')),
    cash.some(Boolean) ? lineChart(labels, cash, { h: 250, label: title }) : dxEmpty(),
  );
}

/**
 * The age blocks cover all rows, while the table takes the first four in the order received, since
 * nothing is sorted here. Wrapping a single row in a list lets overdueIn() serve for one customer
 * too.
 */
const receivablesPanel = (rows: readonly AgingRow[], { to, link }: DashContext): Html =>
  dxPanel(
    L('أعمار ذمم العملاء', 'Receivables aging'),
    asOf(to),
    link('aging', { kind: 'ar', to }),
    html`
      ${agesBlock(rows)}
      ${tbl(
        [
          { h: L('العميل', 'Customer'), f: ({ ct }) => nm(contact(ct)) },
          { h: L('متأخر', 'Overdue'), n: true, f: (row) => M(overdueIn([row]), 0) },
          { h: L('الإجمالي', 'Total'), n: true, f: (row) => html`<b>${M(row.total, 0)}</b>` },
        ],
        rows.slice(0, 4),
        { grid: true, emptyT: L('لا توجد ذمم عملاء مفتوحة', 'No open receivables') },
      )}
    `,
  );

/** Small figures that stand beside the key figures. */
export function quickFigures({ end }: OverviewFigures, { from, to }: DashContext) {
  // Both ends count. Dates are compared as text, which gives the right order only while they are
  // written year first with fixed widths.
  const within = ({ date }: { date: string }): boolean => date >= from && date <= to;
  // Stays undefined when the ratio is not registered or has no value, and the figure then becomes
  // a dash. A value of 0 is kept and shown as 0 days.
  const collecting = RV['dso']?.(finSnap(from, to));
  // Rounded before use, so the number shown and the noun chosen by dayNoun() agree: 30.6 becomes
  // 31 for both.
  const days = collecting === undefined ? undefined : Math.round(collecting);
  // Counts issued documents of kind inv only; opening ones are left out even if their date lies in
  // the period.
  const invoices = S.sales.filter((sale) => sale.kind === 'inv' && sale.status === 'issued' && !sale.opening && within(sale));
  const payroll = sum(payrollMonths({ from, to }), ({ gross }) => gross);
  // The current ratio needs current liabilities as its divisor and is a dash when they are zero;
  // 300 over 200 reads 1.50.
  return {
    current: end.cl ? dxNum((end.ca / end.cl).toFixed(2)) : '—',
    days: days === undefined ? '—' : html`${dxNum(days)} <small>${dayNoun(days)}</small>`,
    invoices: dxNum(invoices.length),
    payroll: M(payroll, 0),
  };
}

function glancePanel(figures: OverviewFigures, context: DashContext): Html {
  const { rp, rt, link } = context;
  // Taken from the company map, so the gross margin here ignores the cost centre that the hero and
  // the bridge follow.
  const profit = profitOf(figures.company);
  // Divisor of the gross margin: 320 gross on 1280 gives 25%, and zero revenue gives a dash.
  const revenue = sectionTotal(profit, 'revenue');
  const { current, days, invoices, payroll } = quickFigures(figures, context);
  return dxPanel(
    L('مؤشرات سريعة', 'At a glance'),
    '',
    link('ratios', undefined, L('النسب المالية', 'Financial ratios')),
    html`
      <dl class="figs few">
        ${dxMini(L('ضريبة القيمة المضافة المستحقة', 'VAT payable'), M(vatPayable(figures), 0), rt('vat'))}
        ${dxMini(L('نسبة التداول', 'Current ratio'), current, rp('ratios'))}
        ${dxMini(L('متوسط فترة التحصيل', 'Days sales outstanding'), days, rp('ratios'))}
        ${dxMini(
          L('هامش مجمل الربح', 'Gross margin'),
          revenue ? dxNum(`${Math.round((profit.gross.now / revenue) * 100)}%`) : '—',
          rp('is'),
        )}
        ${dxMini(L('فواتير صادرة', 'Invoices issued'), invoices, rt('sales'))}
        ${dxMini(L('رواتب الفترة', 'Payroll in period'), payroll, rp('pay'))}
      </dl>
    `,
  );
}

export function overview(context: DashContext): DashTabResult {
  const figures = readLedger(context);
  // Aged at the end of the period, whereas the alerts below go by context.asOf, which is a
  // separate date.
  const receivables = owing(aging('ar', context.to));
  const vat = html`${L('ضريبة مستحقة', 'VAT payable')} ${M(vatPayable(figures), 0)}`;
  return {
    hero: hero(figures, context),
    cells: cells(figures, receivables, context, vat),
    body: html`
      <div class="cols main-side">${profitPanel(figures, context)}${alertsBlock(alertsList(context.asOf))}</div>
      <div class="cols">
        ${bridgePanel(figures, context)}
        ${dxPanel(
          L('توزيع المصروفات', 'Where the money went'),
          dxEbySw(context, dxEby(context)),
          context.link('tb', undefined, L('ميزان المراجعة', 'Trial balance')),
          expensePie(context, figures.map),
        )}
      </div>
      <div class="cols">${cashPanel(figures, context)}${receivablesPanel(receivables, context)}</div>
      <div class="cols">${OVERVIEW_PANELS(context)}</div>
      ${glancePanel(figures, context)}
    `,
  };
}
