/*
 * Builds the performance report of the sales representatives, two charts for it and a dashboard
 * alert. All of them take their amounts from performanceIn, which measures a period once and then
 * answers for any id. The report turns the answers into sorted rows for the key figures, the table
 * and the export, and adds sales without a representative to the table alone. The basis chosen in
 * the report is kept in UI.repOpt, from where the charts and the alert pick it up. Nothing shows
 * until install has registered the three.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { S, UI } from '../../kernel/state.ts';
import { counted, L, nm } from '../../kernel/texts.ts';
import { daysBetween, monLabel, monthEnd, ymOf } from '../../ledger/dates.ts';
import { halfUnit, r2, sum } from '../../ledger/money.ts';
import { type DatedOptions, dateBar, periodText, REP, REPORTS, type ReportResult, reportData } from '../../reports/catalogue.ts';
import { addAlerts, type DashboardAlert } from '../../reports/dashboards/alerts.ts';
import { chMonths, monthPeriod } from '../../reports/periods.ts';
import { REPCH } from '../../reports/report-charts.ts';
import { kpis, M } from '../../shell/cells.ts';
import { type ChartSeries, chCard, comboChart, lg, multiLine } from '../../shell/charts.ts';
import { seg } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { pbar } from '../progress.ts';
import { type Basis, chosenBasis, performanceIn, type RepPerformance } from './rep-performance.ts';
import type { SalesRep } from './sales-reps.rules.ts';
import { activeReps } from './sales-reps.ts';
import { repTarget } from './sales-targets.ts';

/** The performance report of sales representatives, its charts, and the alert for those behind their target. */

interface Row extends RepPerformance {
  /** Missing in the row for sales without a representative. */
  rep?: SalesRep;
}

/** The active representatives, and others who have sold or collected something in the period. */
const repsIn = (performanceOf: (id: string) => RepPerformance): SalesRep[] =>
  S.reps.filter(({ id, active }) => {
    // The count of invoices is needed beside the amounts: an invoice of 500 and a credit note of
    // 500 leave sales at 0, yet the representative belongs in the report. The amounts are compared
    // with 0 in both directions, because credit notes or cancelled receipts can make them
    // negative.
    const { n, sales, collGross } = performanceOf(id);
    return active !== false || n > 0 || sales !== 0 || collGross !== 0;
  });

/** What each has achieved, the highest achievement first. */
function rowsOf(performanceOf: (id: string) => RepPerformance): Row[] {
  // Without a target there is no percentage, and such rows go to the end.
  const percentage = ({ pct }: Row): number => pct ?? Number.NEGATIVE_INFINITY;
  // Equal percentages are compared by amount first, which also keeps two rows without a target
  // from subtracting infinities, as that gives NaN. Spreading the performance reads its ar, so
  // what is owed is worked out here, once for all representatives.
  return repsIn(performanceOf)
    .map((rep) => ({ ...performanceOf(rep.id), rep }))
    .sort((a, b) => (percentage(a) === percentage(b) ? b.ach - a.ach : percentage(b) - percentage(a)));
}

/** Sales without a representative; nothing when there are none. */
function unassigned(performance: RepPerformance): Row[] {
  // Sales can be negative when the period has just credit notes, hence the absolute value. Amounts
  // up to half a unit count as rounding remains.
  return Math.abs(performance.sales) > halfUnit() || performance.coll > halfUnit() ? [performance] : [];
}

/**
 * Takes the rows with a representative, so achieved leaves out the unassigned sales that the table
 * includes in its total. Remaining and above target are summed per person and don't offset each
 * other: with targets of 100 each and 150 and 60 achieved, 40 remains and 50 is above, although
 * the team as a whole has passed its 200.
 */
function figures(rows: readonly Row[]): Html {
  const target = sum(rows, (row) => row.target);
  const achieved = sum(rows, (row) => row.ach);
  // Relies on the order from rowsOf: the first row with a percentage has the highest one.
  const best = rows.find(({ pct }) => pct !== undefined);
  return kpis([
    [
      L('إجمالي التارجت للفترة', 'Total target for the period'),
      M(target, 0),
      counted(rows.length, ['لمندوب واحد', 'لمندوبَين', 'لعدد # مناديب', 'لعدد # مندوباً'], ['For 1 rep', 'Across # reps']),
    ],
    [L('المحقق', 'Achieved'), M(achieved, 0), pbar(target ? achieved / target : undefined)],
    [
      L('المتبقي من التارجت', 'Remaining to target'),
      M(
        sum(rows, (row) => row.rem),
        0,
      ),
      html`${L('فوق التارجت ', 'Above target ')}${M(
        sum(rows, (row) => row.over),
        0,
      )}`,
    ],
    [
      L('الأعلى إنجازاً', 'Top performer'),
      nm(best?.rep) || '—',
      best?.pct !== undefined && html`<span class="num">${Math.round(best.pct * 100)}%</span> ${L('من التارجت', 'of target')}`,
    ],
  ]);
}

function repCell({ rep }: Row): Html {
  if (!rep) return html`<span class="muted">${L('مبيعات بدون مندوب', 'Sales without a rep')}</span>`;
  return html`
    <b>${nm(rep)}</b>
    <span class="s">${rep.region || html`<span class="num">${rep.code}</span>`}</span>
  `;
}

/**
 * Shows the gap, or the surplus once there is no gap: 1200 against 1000 gives +200, and exactly
 * 1000 gives a tick. Without a target the whole achievement counts as surplus.
 */
function remainingCell({ rep, rem, over }: Row): Piece {
  if (!rep) return '';
  if (rem > 0) return M(rem, 0);
  return html`<span class="good">${over > 0 ? html`<span class="num">+${M(over, 0)}</span>` : '✓'}</span>`;
}

/**
 * Expects the rows already sorted, as the number in the first column is just their position. The
 * unassigned row comes last, without number, target or commission.
 */
function performanceTable(rows: readonly Row[], others: readonly Row[], basis: Basis): Html {
  const all = [...rows, ...others];
  const target = sum(rows, (row) => row.target);
  // Totals run over all rows unless told otherwise. Remaining and commission are limited to the
  // representatives, because the unassigned row shows neither.
  const total = (value: (row: Row) => number, of: readonly Row[] = all): Html => M(sum(of, value), 0);
  // The column beside the achievement shows the measure that is not the basis, so both can be seen
  // at once.
  const other = (row: Row): number => (basis === 'coll' ? row.sales : row.collGross);
  const otherName = basis === 'coll' ? L('صافي المبيعات', 'Net sales') : L('التحصيل شامل الضريبة', 'Collected incl. VAT');
  // The percentage in the footer also leaves out unassigned sales, so it can be lower than the two
  // totals beside it suggest. Customers have no total, since one customer can be in the rows of
  // two representatives and would count twice.
  return tbl(
    [
      { h: '#', cls: 'muted', f: ({ rep }, index) => (rep ? index + 1 : '') },
      { h: L('المندوب', 'Rep'), f: repCell },
      { h: L('التارجت', 'Target'), n: true, f: (row) => (row.rep ? M(row.target, 0) : '—') },
      { h: L('المحقق', 'Achieved'), n: true, f: (row) => html`<b>${M(row.ach, 0)}</b>` },
      { h: L('نسبة الإنجاز', 'Achievement'), f: (row) => (row.rep ? pbar(row.pct) : '') },
      { h: L('المتبقي', 'Remaining'), n: true, f: remainingCell },
      { h: L('الفواتير', 'Invoices'), n: true, minor: 2, f: (row) => row.n },
      { h: L('العملاء', 'Customers'), n: true, minor: 2, f: (row) => row.cust },
      { h: otherName, n: true, minor: 1, f: (row) => M(other(row), 0) },
      { h: L('رصيد العملاء', 'Customer balance'), n: true, minor: 1, f: (row) => M(row.ar, 0) },
      { h: L('العمولة', 'Commission'), n: true, f: (row) => (row.rep ? M(row.comm, 0) : '') },
    ],
    all.map((row) => ({ ...row, id: row.rep?.id ?? '' })),
    {
      click: 'repcard',
      emptyT: L('لا يوجد مناديب', 'No sales reps'),
      empty: L('أضفهم من المبيعات ← مناديب المبيعات', 'Add them from Sales → Sales reps'),
      foot: [
        '',
        L('الإجمالي', 'Total'),
        M(target, 0),
        total((row) => row.ach),
        pbar(target ? sum(rows, (row) => row.ach) / target : undefined),
        total((row) => row.rem, rows),
        sum(all, (row) => row.n),
        '',
        total(other),
        total((row) => row.ar),
        total((row) => row.comm, rows),
      ],
    },
  );
}

function repsReport(options: DatedOptions): ReportResult {
  const basis = chosenBasis();
  // Stores the basis actually used, so that an unset or unknown choice becomes 'sales' from here
  // on.
  UI.repOpt.basis = basis;
  // The rows and the unassigned sales share this one measurement, and so one pass over the books.
  const performanceOf = performanceIn(options.from, options.to, basis);
  const rows = rowsOf(performanceOf);
  const basisName =
    basis === 'coll'
      ? L('على أساس التحصيل قبل الضريبة', 'Collections basis, excl. VAT')
      : L('على أساس صافي المبيعات قبل الضريبة', 'Net sales basis, excl. VAT');
  const choice = seg(
    'repctab',
    [
      ['sales', L('المبيعات', 'Sales')],
      ['coll', L('التحصيل', 'Collections')],
    ],
    basis,
    { key: 'basis' },
  );
  // The export gets the sorted representatives, without the row of unassigned sales.
  return {
    title: L('تقرير أداء مناديب المبيعات', 'Sales reps performance'),
    period: html`${periodText(options)} · ${basisName}`,
    bar: dateBar(options, false, choice),
    figures: figures(rows),
    body: html`
      ${performanceTable(rows, unassigned(performanceOf('')), basis)}
      <p class="hint">
        ${L(
          'أساس المبيعات: الفواتير الصادرة ناقص الإشعارات الدائنة قبل الضريبة. أساس التحصيل: سندات القبض المخصصة على فواتير المندوب بعد استبعاد الضريبة. تُنسب العملية لمندوب الفاتورة، وإلا فلمندوب العميل. التارجت للشهر غير المكتمل يُحسب بنسبة أيامه.',
          "Sales basis: issued invoices less credit notes, excl. VAT. Collections basis: receipts allocated to the rep's invoices, excl. VAT. A sale counts for the rep on the invoice, else for the customer's rep. Targets of partial months are prorated by days.",
        )}
      </p>
    `,
    csv: reportData('sales-reps', rows, {}),
  };
}

/* Charts */

const repChart = (reps: readonly SalesRep[], { from, to }: DatedOptions): Html => {
  // performanceIn runs once here, and the function it returns is applied to each id. Calling it
  // inside the mapping would go through the books again for each representative.
  const rows = reps.map(({ id }) => id).map(performanceIn(from, to));
  const series = (name: string, color: string, value: (row: RepPerformance) => number): ChartSeries => ({
    name,
    color: `var(--${color})`,
    data: rows.map(value),
  });
  const bars = [
    series(L('التارجت', 'Target'), 'c4', (row) => row.target),
    series(L('المحقق', 'Achieved'), 'c3', (row) => row.ach),
  ];
  const remaining = series(L('المتبقي', 'Remaining'), 'neg', (row) => row.rem);
  // The labels keep the first two words of a name, to fit under the bars.
  return chCard(
    L('التارجت مقابل المحقق لكل مندوب', 'Target vs achieved per rep'),
    [...bars.map(({ name, color }) => lg(name, color)), lg(remaining.name, remaining.color, true)],
    comboChart(
      reps.map((rep) => nm(rep).split(/\s+/).slice(0, 2).join(' ')),
      bars,
      remaining,
    ),
  );
};

/**
 * Turns monthly values into a cumulative line: 10, 20 and 5 become 10, 30 and 35. Rounding at each
 * step keeps binary fractions from piling up.
 */
const runningTotals = (values: readonly number[]): number[] => {
  let total = 0;
  return values.map((value) => {
    total = r2(total + value);
    return total;
  });
};

function teamChart(reps: readonly SalesRep[], options: DatedOptions): Html {
  const months = chMonths(options).map((ym) => {
    const { from, to } = monthPeriod(ym, options.to);
    // The first month starts with the report when that begins later: from 10 July on, July counts
    // from the 10th and August from the 1st. ISO dates can be compared as text.
    const start = from > options.from ? from : options.from;
    // A month without days in the period adds 0 to both lines. What is owed is not read here, so
    // it isn't worked out for each month.
    const rows = start > to ? [] : reps.map(({ id }) => id).map(performanceIn(start, to));
    return { ym, target: sum(rows, (row) => row.target), ach: sum(rows, (row) => row.ach) };
  });
  const series: ChartSeries[] = [
    { name: L('التارجت', 'Target'), color: 'var(--c4)', data: runningTotals(months.map(({ target }) => target)) },
    { name: L('المحقق', 'Achieved'), color: 'var(--c3)', data: runningTotals(months.map(({ ach }) => ach)), area: true },
  ];
  return chCard(
    L('التراكمي للفريق: التارجت مقابل المحقق', 'Team cumulative: target vs achieved'),
    series.map(({ name, color }) => lg(name, color, true)),
    multiLine(
      months.map(({ ym }) => monLabel(ym)),
      series,
    ),
  );
}

function repCharts(options: DatedOptions): Html | undefined {
  // Selects as the report does, so that somebody deactivated who sold in the period is in the
  // charts too.
  const reps = repsIn(performanceIn(options.from, options.to));
  return reps.length ? html`<div class="charts">${repChart(reps, options)}${teamChart(reps, options)}</div>` : undefined;
}

/* The alert */

/** How far behind the days of the month an achievement may be. */
const TOLERATED = 0.8;

/** Representatives behind the pace of this month's target, from the tenth on. */
export function behindTarget(asOf: string): DashboardAlert | undefined {
  const month = ymOf(asOf);
  const day = Number(asOf.slice(8));
  // Before the tenth the list stays empty and nothing is measured. Requiring a target above 0 also
  // keeps the division below from dividing by zero.
  const withTarget = day < 10 ? [] : activeReps().filter(({ id }) => repTarget(id, month) > 0);
  if (!withTarget.length) return undefined;
  // The share of the month that has passed, today included, times the tolerance. Day 15 of 30
  // expects 0.4 of the target, and the last day of a month 0.8.
  const expected = (day / (daysBetween(`${month}-01`, monthEnd(month)) + 1)) * TOLERATED;
  const performanceOf = performanceIn(`${month}-01`, asOf);
  // The pace is measured against the full target of the month, not the prorated one in
  // performanceOf. Dividing by that would take the passed days into account twice.
  const behind = withTarget
    .map((rep) => ({ rep, pace: performanceOf(rep.id).ach / repTarget(rep.id, month) }))
    .filter(({ pace }) => pace < expected);
  if (!behind.length) return undefined;
  return {
    s: 'warn',
    ic: 'id',
    t: counted(
      behind.length,
      [
        'مندوب متأخر عن تارجت الشهر',
        'مندوبان متأخران عن تارجت الشهر',
        '# مناديب متأخرون عن تارجت الشهر',
        '# مندوباً متأخرون عن تارجت الشهر',
      ],
      ["1 sales rep behind this month's target", "# sales reps behind this month's target"],
    ),
    d: behind.map(({ rep, pace }) => `${nm(rep)} ${Math.round(pace * 100)}%`).join(L('، ', ', ')),
    go: 'reports',
    rep: 'reps',
  };
}

export function install(): void {
  // Places the report right after 'proj'. If that is absent, findIndex gives -1 and the report
  // goes to the front. Each call inserts another entry, so call this once.
  REPORTS.splice(REPORTS.findIndex(({ id }) => id === 'proj') + 1, 0, {
    id: 'reps',
    ar: 'أداء مناديب المبيعات',
    en: 'Sales reps performance',
    noteAr: 'التارجت والمحقق والمتبقي لكل مندوب',
    noteEn: 'Target, achieved and remaining per rep',
    ic: 'id',
  });
  // The report, its charts and the alert's link share the key 'reps' with the entry above; change
  // them together.
  REP['reps'] = repsReport;
  REPCH['reps'] = repCharts;
  addAlerts('sales reps', behindTarget);
}
