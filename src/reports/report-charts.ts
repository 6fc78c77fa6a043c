/*
 * Draws the charts that stand above the report tables. Reports reach them through REPORT_CHARTS:
 * draw finds the builder for the report id in REPCH and passes it the options of the report. Many
 * builders split the period into months, read figures for them from the ledger or from snapshots,
 * and turn these into series with one value per label. Small card helpers then join title, legend
 * and chart into markup. The builders change no state; the one switch, UI.repCharts, is turned by
 * the checkbox that install registers, and until install has run REPCH is empty and nothing is
 * drawn.
 */
import { type Html, html } from '../kernel/html.ts';
import { S, UI } from '../kernel/state.ts';
import { L, ltr, nm } from '../kernel/texts.ts';
import { balMap, balMaps, signed, typeTotal } from '../ledger/balances/balances.ts';
import { projectMap } from '../ledger/balances/projects.ts';
import { TYPES } from '../ledger/chart.ts';
import { localTerms, profitTaxes } from '../ledger/countries.ts';
import { fyStartFor, monLabel } from '../ledger/dates.ts';
import { accLabel, contact, item, role } from '../ledger/lookups.ts';
import { r2, r4, sum } from '../ledger/money.ts';
import type { AccountType } from '../ledger/records.ts';
import { accCat, typeColor } from '../shell/accounts/account-categories.ts';
import { kpis, M } from '../shell/cells.ts';
import {
  type BarRow,
  type ChartBand,
  type ChartFormat,
  type ChartSeries,
  chCard,
  comboChart,
  donut,
  hbars,
  lg,
  multiLine,
  stackBar,
  waterfall,
} from '../shell/charts.ts';
import { refresh } from '../shell/frame.ts';
import { statementRows } from '../shell/master-data/statement.ts';
import { stockCard } from '../shell/master-data/stock-card.ts';
import { ACT } from '../shell/registries.ts';
import { type DatedOptions, REPORT_CHARTS, REPORT_TOOLS } from './catalogue.ts';
import { AGE_B, AGE_COL, aging, agingSum, cashBal, chMonths, monthPeriod, owing, type Period } from './periods.ts';
import { RV } from './ratios/ratios.ts';
import { assetRegister } from './reports/asset-register.ts';
import { cashDays, cashWithin } from './reports/cash-days.ts';
import { payrollMonths } from './reports/payroll-summary.ts';
import { depreciationIn, profitOf, sectionTotal } from './reports/profit.ts';
import { stockByCategory } from './reports/stock-reports.ts';
import { dayFiguresOn, finSnaps, rb } from './snapshot.ts';

/** The charts above the tables of the reports. They appear on screen only. */

declare module '../kernel/state.ts' {
  // Merges into the interface of the kernel, so UI.repCharts is typed although that module does
  // not declare it. The value comes from the assignment below.
  interface UiState {
    /** Whether reports show charts; one switch for all reports. */
    repCharts: boolean;
  }
}

// Runs when the module is loaded, before install, so the switch has a value by the time a report
// is drawn.
Object.assign(UI, { repCharts: true });

/** The chart builders by report id; undefined when there is nothing to draw. */
export const REPCH: Record<string, (options: DatedOptions) => Html | undefined> = {};

/**
 * One place on a time axis. It extends Period, so a month can be handed as it is to functions that
 * take a period, such as finSnaps and cashWithin.
 */
interface ChartMonth extends Period {
  label: string;
}

/**
 * Labels and figures are both made from this one list and matched by index, so a builder that
 * drops months from one must drop the same months from the other.
 */
const monthsOf = (period: Period): ChartMonth[] =>
  chMonths(period).map((month) => ({ label: monLabel(month), ...monthPeriod(month, period.to) }));

const labelsOf = (months: readonly ChartMonth[]): string[] => months.map(({ label }) => label);

/**
 * The class is joined on without a separator, so a caller begins it with a space: ' g3' gives
 * "charts g3".
 */
const grid = (cards: readonly Html[], cls = ''): Html => html`<div class="charts${cls}">${cards}</div>`;

/** A series with one value per row. */
const seriesOf = <T>(
  name: string,
  color: string,
  rows: readonly T[],
  value: (row: T) => number | undefined,
  more: Partial<ChartSeries> = {},
): ChartSeries => ({ name, color: `var(--${color})`, data: rows.map(value), ...more });

/** A card with a bar chart and an optional line over it. */
const bars = (title: string, labels: readonly string[], series: readonly ChartSeries[], line?: ChartSeries, cls = ''): Html =>
  chCard(
    title,
    [...series.map(({ name, color }) => lg(name, color)), line && lg(line.name, line.color, true)],
    comboChart(labels, series, line),
    cls,
  );

/** A card with a line chart. */
const lines = (
  title: string,
  labels: readonly string[],
  series: readonly ChartSeries[],
  o: Parameters<typeof multiLine>[2] = {},
  cls = '',
): Html =>
  chCard(
    title,
    series.map(({ name, color }) => lg(name, color, true)),
    multiLine(labels, series, o),
    cls,
  );

/** A card with one filled line over the months. */
const trend = (title: string, months: readonly ChartMonth[], series: ChartSeries, fmt?: ChartFormat): Html =>
  grid([chCard(title, '', multiLine(labelsOf(months), [{ ...series, area: true }], { h: 200, ...(fmt && { fmt }) }))]);

/**
 * Payroll and depreciation have slices of their own, so they are taken out of direct and general
 * costs: direct costs of 600 with 200 of project payroll and 50 of depreciation leave 350.
 * "Finance and other" is what remains of all expenses after direct costs, general costs and tax.
 * The slices add up to f.exp as long as f.payroll covers the three payroll accounts subtracted
 * here and f.dep both parts of depreciation.
 */
function profitCharts(options: DatedOptions): Html {
  const months = monthsOf(options);
  // One call serves the whole period and its months. The period goes in first and comes out as f;
  // the rest keep the order of the months.
  const [f, ...monthly] = finSnaps([options, ...months]);
  const map = balMap(options);
  const of = (name: string): number => rb(name, map);
  const profit = profitOf(map);
  // Tax lowers the profit, so its section total is negative; the sign is turned to get a cost:
  // -1,500 becomes a slice of 1,500.
  const tax = -sectionTotal(profit, 'tax');
  const labels = labelsOf(months);
  // Margins begin with the first revenue.
  const first = Math.max(
    0,
    monthly.findIndex(({ rev }) => rev),
  );
  // Without revenue in any month findIndex gives -1, which Math.max lifts to 0, so all months
  // stay; slice(-1) would keep just the last one. With revenues of 0, 0, 500 and 0, first is 2 and
  // the last two months are drawn, the one without revenue included. The labels are cut at the
  // same index.
  const earning = monthly.slice(first);
  return grid(
    [
      bars(
        L('الإيرادات والمصروفات وصافي الربح شهرياً', 'Monthly revenue, expenses and net profit'),
        labels,
        [
          seriesOf(L('الإيرادات', 'Revenue'), 'rev', monthly, ({ rev }) => rev),
          seriesOf(L('المصروفات', 'Expenses'), 'exp', monthly, ({ exp }) => exp),
        ],
        seriesOf(L('صافي الربح', 'Net profit'), 'c3', monthly, ({ net }) => net),
        'span2',
      ),
      chCard(
        L('هيكل التكاليف', 'Cost structure'),
        '',
        donut(
          [
            {
              k: L('تكاليف مباشرة (بدون الرواتب)', 'Direct costs (excl. payroll)'),
              v: r2(f.direct - of('pay_proj') - depreciationIn(profit, 'cost')),
              c: 'var(--exp)',
            },
            { k: L('الرواتب والتأمينات', localTerms('Payroll & GOSI')), v: f.payroll, c: 'var(--c3)' },
            { k: L('الإهلاك', 'Depreciation'), v: f.dep, c: 'var(--k-fix)' },
            {
              k: L('مصروفات عمومية أخرى', 'Other G&A'),
              v: r2(f.ga - of('pay_admin') - of('gosi_exp') - depreciationIn(profit, 'expenses')),
              c: 'var(--c4)',
            },
            { k: L('التمويل وغيره', 'Finance and other'), v: r2(f.exp - f.direct - f.ga - tax), c: 'var(--k-lia)' },
            { k: profitTaxes(), v: tax, c: 'var(--faint)' },
          ],
          L('إجمالي التكاليف', 'Total costs'),
        ),
      ),
      lines(
        L('اتجاه الهوامش', 'Margin trend'),
        labels.slice(first),
        [
          seriesOf(L('هامش مجمل الربح', 'Gross margin'), 'rev', earning, (month) => RV['gm']?.(month)),
          seriesOf(L('صافي الهامش', 'Net margin'), 'c4', earning, (month) => RV['nm']?.(month)),
        ],
        { fmt: '%', zero: false, w: 1200, h: 220 },
        'span3',
      ),
    ],
    ' g3',
  );
}

/**
 * A balance sheet has no start date, so the line chart begins with the financial year that
 * contains the day.
 */
function positionCharts({ to }: DatedOptions): Html {
  const months = monthsOf({ from: fyStartFor(to), to });
  // The day of the report comes first and feeds the structure card; the month ends follow in order
  // and feed the lines.
  const [now, ...ends] = dayFiguresOn([to, ...months.map((month) => month.to)]);
  // Gives a dash when the divisor is zero, where the division would print Infinity or NaN. The
  // callback gets the bare quotient and does the scaling: 300 / 200 becomes 1.50x, and 0.4 becomes
  // 40.0%.
  const share = (part: number, whole: number, figure: (quotient: number) => string): Html =>
    html`<span class="num">${whole ? figure(part / whole) : '—'}</span>`;
  return grid([
    chCard(
      L('هيكل المركز المالي', 'Balance sheet structure'),
      '',
      html`
        ${stackBar(L('الأصول', 'Assets'), [
          { k: L('متداولة', 'Current'), v: now.ca, c: 'var(--k-cur)' },
          { k: L('ثابتة', 'Fixed'), v: now.fa, c: 'var(--k-fix)' },
        ])}
        ${stackBar(L('الالتزامات وحقوق الملكية', 'Liabilities & equity'), [
          { k: L('التزامات متداولة', 'Current liab.'), v: now.cl, c: 'var(--k-lia)' },
          { k: L('غير متداولة', 'Non-current'), v: now.ncl, c: 'var(--k-lia-2)' },
          { k: L('حقوق الملكية', 'Equity'), v: now.eq, c: 'var(--k-eq)' },
        ])}
        ${kpis([
          [L('رأس المال العامل', 'Working capital'), M(now.ca - now.cl, 0)],
          [L('نسبة التداول', 'Current ratio'), share(now.ca, now.cl, (quotient) => `${quotient.toFixed(2)}x`)],
          [L('نسبة المديونية', 'Debt ratio'), share(now.tl, now.ta, (quotient) => `${(quotient * 100).toFixed(1)}%`)],
        ])}
      `,
    ),
    lines(L('تطور الأصول والالتزامات وحقوق الملكية', 'Assets, liabilities and equity over time'), labelsOf(months), [
      seriesOf(L('الأصول', 'Assets'), 'k-cur', ends, ({ ta }) => ta, { area: true }),
      seriesOf(L('الالتزامات', 'Liabilities'), 'k-lia', ends, ({ tl }) => tl),
      seriesOf(L('حقوق الملكية', 'Equity'), 'k-eq', ends, ({ eq }) => eq),
    ]),
  ]);
}

function cashCharts(options: DatedOptions): Html {
  // The cash entries are classified once, for all dates. The period and each month are then summed
  // from this map, which spares a pass over the journal for each month.
  const days = cashDays();
  const { op, inv, fin } = cashWithin(days, options);
  // With the cash that opening balances have brought during the period.
  const closing = cashBal(balMap({ to: options.to }));
  // Worked out backwards from the closing balance, so the bridge always meets its end: closing 900
  // with flows of 300, -100 and 50 gives an opening of 650. Cash from opening balances is in none
  // of the three flows, so it ends up here even when it was entered during the period.
  const opening = r2(closing - op - inv - fin);
  const months = monthsOf(options);
  // Payments come as a positive total. The bars negate them to set them against the receipts, and
  // the net line subtracts them from the positive figure.
  const monthly = months.map((month) => cashWithin(days, month));
  return grid([
    chCard(
      L('جسر النقدية للفترة', 'Cash bridge for the period'),
      [lg(L('زيادة', 'Increase'), 'var(--pos)'), lg(L('نقص', 'Decrease'), 'var(--neg)'), lg(L('رصيد', 'Balance'), 'var(--c3)')],
      waterfall([
        { l: L('أول الفترة', 'Opening'), v: opening, total: true },
        { l: L('تشغيلية', 'Operating'), v: op },
        { l: L('استثمارية', 'Investing'), v: inv },
        { l: L('تمويلية', 'Financing'), v: fin },
        { l: L('آخر الفترة', 'Closing'), v: closing, total: true },
      ]),
    ),
    bars(
      L('المقبوضات والمدفوعات شهرياً', 'Monthly receipts and payments'),
      labelsOf(months),
      [
        seriesOf(L('مقبوضات', 'Receipts'), 'pos', monthly, ({ receipts }) => receipts),
        seriesOf(L('مدفوعات', 'Payments'), 'neg', monthly, ({ payments }) => -payments),
      ],
      seriesOf(L('صافي', 'Net'), 'c3', monthly, ({ receipts, payments }) => r2(receipts - payments)),
    ),
  ]);
}

function typeCharts({ to }: DatedOptions): Html {
  // Without a start date, so these are balances up to the day and not the movement of the period.
  const map = balMap({ to });
  // The bars compare sizes, so the sign is dropped: a total of -400 gets the same bar as 400.
  // Their order is that of the keys in TYPES.
  const rows = (Object.keys(TYPES) as AccountType[]).map((type) => ({
    k: nm(TYPES[type]),
    v: Math.abs(typeTotal(type, map)),
    c: typeColor(type),
  }));
  return grid([chCard(L('الأرصدة حسب نوع الحساب', 'Balances by account type'), '', hbars(rows))]);
}

function agingCharts({ kind, to }: DatedOptions): Html {
  // Whatever is not 'ap', a missing kind included, counts as receivables. The report itself
  // decides in the same way, so charts and table show the same side.
  const payable = kind === 'ap';
  // Both cards read these rows. The bars take the first six as they come, without sorting, so the
  // order of this list decides which parties appear.
  const rows = owing(aging(payable ? 'ap' : 'ar', to));
  return grid([
    chCard(
      L('توزيع الأعمار', 'Aging distribution'),
      '',
      donut(
        AGE_B.map(([bucket, ar, en]) => ({ k: L(ar, en), v: agingSum(rows, bucket), c: AGE_COL[bucket] })),
        payable ? L('ذمم الموردين', 'Payables') : L('ذمم العملاء', 'Receivables'),
      ),
    ),
    chCard(
      L('أكبر الأرصدة', 'Largest balances'),
      '',
      hbars(
        rows.slice(0, 6).map(({ ct, total }) => ({ k: nm(contact(ct)), v: total })),
        payable ? 'var(--exp)' : 'var(--c3)',
      ),
    ),
  ]);
}

function stockCharts({ to }: DatedOptions): Html {
  const groups = stockByCategory(to);
  // Collects the value by item id, because an item may occur more than once in the groups: 120.50
  // in one place and 79.50 in another become one bar of 200.
  const items = new Map<string, BarRow>();
  for (const { stock } of groups)
    for (const { item: stocked, value } of stock) {
      const row = items.get(stocked.id) ?? { k: nm(stocked), v: 0 };
      // Rounded after each addition, so that binary fractions do not pile up. Setting an existing
      // key again keeps its place in the map.
      items.set(stocked.id, { ...row, v: r2(row.v + value) });
    }
  // Items without a positive value get no bar. The donut is built from the groups directly and is
  // not filtered like this.
  const largest = [...items.values()].filter(({ v }) => v > 0).sort((a, b) => b.v - a.v);
  return grid([
    chCard(
      L('قيمة المخزون حسب التصنيف', 'Stock value by category'),
      '',
      donut(
        groups.map(({ category, stock }) => ({ k: nm(category), v: sum(stock, ({ value }) => value) })),
        L('قيمة المخزون', 'Stock value'),
      ),
    ),
    chCard(L('أعلى الأصناف قيمة', 'Highest value items'), '', hbars(largest.slice(0, 6), 'var(--k-cur)')),
  ]);
}

function assetCharts({ to }: DatedOptions): Html {
  const register = assetRegister(to);
  // Follows the order of the asset categories in the state. A category without cost on the day is
  // dropped, be it empty or with disposed assets alone, since the register gives those a cost of
  // zero.
  const groups = S.assetCats
    .map((category) => {
      const own = register.filter(({ asset }) => asset.cat === category.id);
      return { name: nm(category), cost: sum(own, ({ cost }) => cost), accum: sum(own, ({ accum }) => accum) };
    })
    .filter(({ cost }) => cost);
  return grid([
    chCard(
      L('صافي القيمة الدفترية حسب الفئة', 'Net book value by category'),
      '',
      donut(
        groups.map(({ name, cost, accum }) => ({ k: name, v: r2(cost - accum) })),
        L('صافي القيمة', 'Net book value'),
      ),
    ),
    bars(
      L('التكلفة مقابل مجمع الإهلاك', 'Cost vs accumulated depreciation'),
      groups.map(({ name }) => name),
      [
        seriesOf(L('التكلفة', 'Cost'), 'k-fix', groups, ({ cost }) => cost),
        seriesOf(L('مجمع الإهلاك', 'Accumulated dep.'), 'faint', groups, ({ accum }) => accum),
      ],
    ),
  ]);
}

function projectCharts(options: DatedOptions): Html {
  const earned = projectMap({ from: options.from, to: options.to });
  // flatMap filters and joins in one step: an empty array drops the project, a one-element array
  // keeps it with its figures. A project that has only costs stays. As its revenue is zero, its
  // percentage is set to 0 instead of dividing, and a negative margin still colours it red.
  // Revenue of 800 with a margin of 200 gives 25.
  const rows = S.projects.flatMap((project) => {
    const own = earned.get(project.id);
    return own && (own.rev || own.cost) ? [{ project, ...own }] : [];
  });
  return grid([
    bars(
      L('الإيرادات والتكاليف وهامش كل مشروع', 'Revenue, cost and margin by project'),
      rows.map(({ project }) => project.code),
      [
        seriesOf(L('الإيرادات', 'Revenue'), 'rev', rows, ({ rev }) => rev),
        seriesOf(L('التكاليف', 'Costs'), 'exp', rows, ({ cost }) => cost),
      ],
      seriesOf(L('الهامش', 'Margin'), 'c3', rows, ({ margin }) => margin),
    ),
    chCard(
      L('نسبة الهامش', 'Margin %'),
      '',
      html`
        ${hbars(
          rows.map(({ project, rev, margin }) => ({
            k: nm(project),
            v: rev ? Math.round((margin / rev) * 100) : 0,
            c: margin < 0 ? 'var(--neg)' : 'var(--pos)',
          })),
        )}
        <p class="hint">${L('القيم بالنسبة المئوية', 'Values are percentages')}</p>
      `,
    ),
  ]);
}

function payrollCharts(options: DatedOptions): Html {
  // The axis has the months of these rows and not those of the period, so a month that is not
  // among them leaves no gap.
  const runs = payrollMonths(options);
  return grid([
    bars(
      L('تكلفة الرواتب شهرياً', 'Monthly payroll cost'),
      runs.map(({ month }) => monLabel(month)),
      [
        seriesOf(L('الإجمالي', 'Gross'), 'c3', runs, ({ gross }) => gross),
        seriesOf(L('تأمينات الشركة', localTerms('GOSI employer')), 'c4', runs, ({ gosiEr }) => gosiEr),
      ],
      seriesOf(L('الصافي المدفوع', 'Net paid'), 'pos', runs, ({ net }) => net),
    ),
  ]);
}

function ledgerCharts(options: DatedOptions): Html {
  // An empty account code also falls back to the bank account, which ?? would let through.
  const code = options.acc || role('bank');
  const months = monthsOf(options);
  // Each map has an end but no start, so a point is the balance built up to that month end and not
  // the movement of the month.
  const balances = balMaps(months.map(({ to }) => ({ to })));
  return trend(
    L('رصيد الحساب نهاية كل شهر', 'Account balance at each month end'),
    months,
    seriesOf(accLabel(code), `k-${accCat(code)}`, balances, (map) => signed(code, map.get(code))),
  );
}

function partyCharts(options: DatedOptions): Html | undefined {
  // Without a valid choice the first contact is drawn; with no contacts at all there is no chart.
  const party = contact(options.ct) ?? S.contacts[0];
  if (!party) return undefined;
  const months = monthsOf(options);
  // No start is passed, so a party that last moved before the period still has a row to take its
  // balance from. Each month end uses the last row dated on or before it, which relies on rows in
  // date order. With balances of 500 on 10 January and 200 on 5 March, the end of February shows
  // 500 and the end of March 200; before the first row it is 0.
  const { rows } = statementRows(party.id, undefined, options.to);
  return trend(
    L('رصيد الطرف نهاية كل شهر', 'Party balance at each month end'),
    months,
    seriesOf(nm(party), 'c3', months, ({ to }) => rows.findLast(({ date }) => date <= to)?.balance ?? 0),
  );
}

function stockCardCharts(options: DatedOptions): Html | undefined {
  // The type is checked for the fallback only; an item named in the options is taken whatever its
  // type.
  const stocked = item(options.item) ?? S.items.find(({ type }) => type === 'stock');
  if (!stocked) return undefined;
  const months = monthsOf(options);
  const moves = stockCard(stocked.id, options.wh);
  // Adds up from the first move for each month end, so stock from before the period counts and the
  // order of the moves does not matter. With 10 in during January and 3.5 out in February, the
  // month ends show 10 and 6.5.
  const quantity = ({ to }: Period): number =>
    r4(moves.reduce((total, move) => (move.date <= to ? total + move.in - move.out : total), 0));
  return trend(
    L('الكمية المتاحة نهاية كل شهر', 'Quantity on hand at each month end'),
    months,
    seriesOf(nm(stocked), 'k-cur', months, quantity),
    'd',
  );
}

function ratioCharts(options: DatedOptions): Html {
  const months = monthsOf(options);
  const monthly = finSnaps(months);
  // The ratio id picks the formula in RV, which is applied to each monthly snapshot. A ratio that
  // gives no value stays undefined in the series and is not turned into 0.
  const ratio = (id: string, name: string, color: string, more: Partial<ChartSeries> = {}): ChartSeries =>
    seriesOf(name, color, monthly, (month) => RV[id]?.(month), more);
  const card = (title: string, series: readonly ChartSeries[], fmt: ChartFormat, band: ChartBand, zero = true): Html =>
    lines(title, labelsOf(months), series, { fmt, zero, bands: [band] });
  // The value is in the unit of the series and the figure is just its text, so the two must be
  // changed together: 10% is the value 0.1, as margins are fractions.
  const target = (v: number, figure: string): ChartBand => ({
    v,
    label: `${L('مستهدف', 'Target')} ${ltr(figure)}`,
    color: 'var(--pos)',
  });
  return grid([
    card(
      L('السيولة', 'Liquidity'),
      [ratio('cur', L('نسبة التداول', 'Current'), 'c3'), ratio('quick', L('السريعة', 'Quick'), 'rev')],
      'x',
      target(1.5, '1.5x'),
    ),
    card(
      L('الربحية', 'Profitability'),
      [ratio('gm', L('هامش مجمل الربح', 'Gross margin'), 'rev'), ratio('nm', L('صافي الهامش', 'Net margin'), 'c4')],
      '%',
      target(0.1, '10%'),
      false,
    ),
    card(L('المديونية', 'Leverage'), [ratio('dr', L('نسبة المديونية', 'Debt ratio'), 'k-lia', { area: true })], '%', {
      v: 0.5,
      label: `${L('حد', 'Limit')} ${ltr('50%')}`,
      color: 'var(--neg)',
    }),
    card(
      L('فترة التحصيل (يوم)', 'Collection period (days)'),
      [ratio('dso', L('فترة التحصيل', 'DSO'), 'exp')],
      'd',
      target(60, '60'),
    ),
  ]);
}

/** The charts of a report. When they fail, the report is shown without them. */
function draw(id: string, options: DatedOptions): Html | undefined {
  try {
    // hasOwn keeps out names that each object inherits: an id such as "toString" would otherwise
    // find a function to call.
    return UI.repCharts && Object.hasOwn(REPCH, id) ? REPCH[id]?.(options) : undefined;
  } catch (error) {
    // The page gives no sign that charts have failed, so the console is the place to find the
    // cause.
    console.error(error);
    return undefined;
  }
}

export function install(): void {
  // The keys must equal the ids under which the reports are registered, as draw and the checkbox
  // look them up by report id.
  Object.assign(REPCH, {
    is: profitCharts,
    bs: positionCharts,
    cf: cashCharts,
    ratios: ratioCharts,
    tb: typeCharts,
    gl: ledgerCharts,
    stmt: partyCharts,
    aging: agingCharts,
    inv: stockCharts,
    card: stockCardCharts,
    far: assetCharts,
    proj: projectCharts,
    pay: payrollCharts,
  });
  REPORT_CHARTS.add('charts', draw);
  // Depends on the builder alone and not on the switch. If the checkbox went away with the charts,
  // they could not be turned on again.
  REPORT_TOOLS.add('charts', (id) =>
    Object.hasOwn(REPCH, id)
      ? html`
        <label class="chk">
          <input type="checkbox" id="r_charts" data-a="repchtog" ${UI.repCharts && html`checked`}>
          ${L('إظهار الرسوم البيانية', 'Show charts')}
        </label>
      `
      : undefined,
  );
  ACT.add('reports.view', {
    repchtog() {
      // Flips the state and not the element. The refresh then draws the checkbox from the state,
      // so the two agree.
      UI.repCharts = !UI.repCharts;
      refresh();
    },
  });
}
