/*
 * Builds the analytics screen for the chosen period and project scope. The rows are computed once
 * and feed the key figures, charts, exceptions and table; only the monthly costs and the cost mix
 * go back to the books for detail. Two time spans meet in each row: revenue, cost and margin under
 * its period field cover the period alone, while the earned value figures accumulate from the
 * beginning up to the period's last day. Mixing the two in one ratio would give a meaningless
 * result.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { eachLine } from '../../ledger/balances/balances.ts';
import { type ProjectProfit, projectMap } from '../../ledger/balances/projects.ts';
import { monLabel, monthEnd, monthsBetween, ymOf } from '../../ledger/dates.ts';
import { acc, contact } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import { periodFields } from '../../reports/catalogue.ts';
import { chosenPeriod, type Period } from '../../reports/periods.ts';
import { figs, M } from '../../shell/cells.ts';
import { type ChartPart, type ChartSeries, chCard, comboChart, donut, lg, multiLine, PAL } from '../../shell/charts.ts';
import { ico } from '../../shell/icons.ts';
import { pmPct } from '../../shell/module-kit.ts';
import { VIEWS, type ViewResult } from '../../shell/registries.ts';
import { fv, segF } from '../../shell/tables/filters.ts';
import { emptyList, tbl } from '../../shell/tables/tables.ts';
import { metricsOf, type ProjectMetrics } from './earned-value.ts';
import { scatterCS } from './performance-matrix.ts';
import { costByMonth } from './project-costs.ts';
import { hdot, pmIdx } from './project-display.ts';
import { projectExceptions } from './project-exceptions.ts';

/** All projects side by side: the period's revenue and cost, and earned value up to its end. */

/** A project with its figures up to the end of the period, and the profit of the period alone. */
interface Row extends ProjectMetrics {
  /**
   * The project's own id, repeated at the top level for the lookups in the charts.
   */
  id: string;
  period: ProjectProfit;
}

/**
 * Both the period profits and the earned value figures are read in one pass for all projects, not
 * project by project. A project without movements in the period keeps its row, with zeros.
 */
function rowsOf(period: Period): Row[] {
  // Any choice but "all" leaves closed projects out.
  const isAll = fv('pasc', 'active') === 'all';
  const profits = projectMap(period);
  return metricsOf(
    S.projects.filter(({ status }) => isAll || status !== 'closed'),
    period.to,
  ).map((m) => ({ ...m, id: m.p.id, period: profits.get(m.p.id) ?? { rev: 0, cost: 0, margin: 0 } }));
}

/**
 * The portfolio indices divide totals, so large projects weigh more than small ones. With EV 900
 * on AC 1000 and EV 100 on AC 50, the CPI is 1000 / 1050, about 0.95, where the average of 0.9 and
 * 2 would be 1.45.
 */
function figures(rows: readonly Row[]): Html {
  // A figure that a project lacks adds nothing to the total.
  const total = (of: (row: Row) => number | undefined): number => sum(rows, (row) => of(row) ?? 0);
  const [revenue, costs] = [total(({ period }) => period.rev), total(({ period }) => period.cost)];
  const [EAC, BAC, AC] = [total((m) => m.EAC), total((m) => m.BAC), total((m) => m.AC)];
  const [EV, PV] = [total((m) => m.EV), total((m) => m.PV)];
  const [margin, variance, forecast] = [r2(revenue - costs), r2(BAC - EAC), total((m) => m.fMargin)];
  // Each forecast margin is a value less its EAC, so adding the EAC back restores the value: 80 of
  // cost and 20 of margin make 100, a margin of 20%. This also covers closed projects, whose value
  // is what they earned and not their contract.
  const value = r2(EAC + forecast);
  return figs([
    [L('إيرادات الفترة', 'Revenue in period'), M(revenue, 0), html`${L('تكاليف ', 'Costs ')}${M(costs, 0)}`],
    [L('هامش الفترة', 'Period margin'), revenue ? pmPct(margin / revenue, 1) : '—', M(margin, 0)],
    [L('مؤشر التكلفة للمحفظة', 'Portfolio CPI'), pmIdx(AC ? EV / AC : undefined), L('القيمة المكتسبة ÷ الفعلية', 'EV ÷ AC')],
    [L('مؤشر الجدول للمحفظة', 'Portfolio SPI'), pmIdx(PV ? EV / PV : undefined), L('القيمة المكتسبة ÷ المخططة', 'EV ÷ PV')],
    [
      L('الانحراف المتوقع عند الإنجاز', 'Variance at completion'),
      html`<span class="${variance < 0 ? 'worse' : 'good'}">${M(variance, 0)}</span>`,
      html`
        ${variance < 0 ? L('تجاوز على ميزانية ', 'Overrun on a budget of ') : L('وفر على ميزانية ', 'Saving on a budget of ')}
        ${M(BAC, 0)}
      `,
    ],
    [L('الهامش المتوقع للمحفظة', 'Portfolio forecast margin'), value ? pmPct(forecast / value, 1) : '—', M(forecast, 0)],
  ]);
}

/* Charts */

function profitChart(rows: readonly Row[]): Html {
  // Keeps the ten projects with the most revenue in the period. Sorting works on a copy, so the
  // table below keeps the order of the rows.
  const shown = rows
    .filter(({ period }) => period.rev || period.cost)
    .toSorted((a, b) => b.period.rev - a.period.rev)
    .slice(0, 10);
  // The data follows the order of the shown projects, which must match the codes passed as chart
  // labels.
  const series = (name: string, color: string, of: keyof ProjectProfit): ChartSeries => ({
    name,
    color,
    data: shown.map(({ period }) => period[of]),
  });
  const bars = [series(L('الإيرادات', 'Revenue'), 'var(--rev)', 'rev'), series(L('التكاليف', 'Costs'), 'var(--exp)', 'cost')];
  const margin = series(L('الهامش', 'Margin'), 'var(--c3)', 'margin');
  return chCard(
    L('الإيرادات والتكاليف والهامش لكل مشروع', 'Revenue, cost and margin by project'),
    [...bars.map(({ name, color }) => lg(name, color)), lg(margin.name, margin.color, true)],
    comboChart(
      shown.map(({ p }) => p.code),
      bars,
      margin,
    ),
    'span2',
  );
}

/** The months of the period, each in full. */
function monthlyCosts(rows: readonly Row[], { from, to }: Period): Html {
  const months = monthsBetween(from, to).slice(-12);
  // Reads whole months even if the period starts or ends within one: 10 March to 20 May is read
  // from 1 March to 31 May.
  const costs = costByMonth({ from: `${months[0] ?? ymOf(to)}-01`, to: monthEnd(ymOf(to)) });
  // The five projects are ranked by cost in the exact period, while their lines show full months
  // and at most the last twelve. The points of a line therefore need not add up to the cost that
  // ranked it.
  const series = rows
    .filter(({ period }) => period.cost)
    .toSorted((a, b) => b.period.cost - a.period.cost)
    .slice(0, 5)
    .map(
      ({ id, p }, i): ChartSeries => ({
        name: p.code,
        color: PAL[i] as string,
        data: months.map((month) => costs.get(id)?.get(month) ?? 0),
      }),
    );
  return chCard(
    L('التكاليف الشهرية لأكبر المشاريع', 'Monthly costs, largest projects'),
    series.map(({ name, color }) => lg(name, color, true)),
    multiLine(
      months.map((month) => monLabel(month)),
      series,
    ),
    'span2',
  );
}

/** Amounts by name, the largest first. */
function partsOf(totals: ReadonlyMap<string, number>): ChartPart[] {
  // Spreading the map creates a new array, so sorting in place touches nothing shared.
  return [...totals].map(([k, v]) => ({ k, v: r2(v) })).sort((a, b) => b.v - a.v);
}

/**
 * Totals are kept by account id and named only at the end, so two accounts with the same name stay
 * apart. The seven largest are returned and the rest is not summed up in a part of its own.
 */
function costMix(rows: readonly Row[], period: Period): ChartPart[] {
  const ids = new Set(rows.map(({ id }) => id));
  const totals = new Map<string, number>();
  eachLine((line) => {
    // Credits reduce the cost: a debit of 500 and a credit of 120 on one account count as 380.
    if (ids.has(line.proj) && acc(line.acc)?.type === 'expense')
      totals.set(line.acc, (totals.get(line.acc) ?? 0) + line.dr - line.cr);
  }, period);
  return partsOf(totals)
    .slice(0, 7)
    .map(({ k, v }) => ({ k: nm(acc(k)), v }));
}

/**
 * Groups by the client's displayed name, not by id, so projects of clients with equal names fall
 * into one part.
 */
function revenueByClient(rows: readonly Row[]): ChartPart[] {
  const totals = new Map<string, number>();
  for (const { p, period } of rows) {
    // A project whose client yields no name counts as internal.
    const client = nm(contact(p.ct)) || L('داخلي', 'Internal');
    totals.set(client, (totals.get(client) ?? 0) + period.rev);
  }
  return partsOf(totals);
}

function exceptionsCard(rows: readonly Row[]): Html {
  // The first ten are taken in the order in which projectExceptions returns them.
  const found = projectExceptions(rows).slice(0, 10);
  return chCard(
    L('استثناءات تحتاج قراراً', 'Exceptions to act on'),
    '',
    found.length
      ? html`
          <ul class="checks">
            ${found.map(
              ({ red, title, text }) => html`
                <li class="${red ? 'bad' : 'warnc'}">
                  ${ico('alert', 17)}
                  <span><b>${title}</b> <br>${text}</span>
                </li>
              `,
            )}
          </ul>
        `
      : emptyList(L('لا توجد استثناءات', 'No exceptions')),
  );
}

/* The table */

const orDash = (value: number | undefined): Piece => (value ? M(value, 0) : '—');

/**
 * The columns show figures accumulated up to the given day, not those of the period. An EV of 0 is
 * printed as a number, since it means no progress on a budgeted project; contract and budget show
 * a dash for 0 as for a missing value.
 */
const indicators = (rows: readonly Row[], to: string): Html => html`
  <section class="panel">
    <header class="ph">
      <h2>${L('مؤشرات كل مشروع', 'Indicators by project')}</h2>
      <small>${L('حتى ', 'As of ')}<span class="num">${to}</span></small>
    </header>
    ${tbl(
      [
        { h: L('المشروع', 'Project'), f: ({ p }) => html`<span class="num code">${p.code}</span> <b>${nm(p)}</b>` },
        { h: L('العقد', 'Contract'), n: true, f: ({ CV }) => orDash(CV) },
        { h: 'BAC', n: true, f: ({ BAC }) => orDash(BAC) },
        { h: 'AC', n: true, f: ({ AC }) => M(AC, 0) },
        { h: 'EV', n: true, minor: 2, f: ({ EV }) => (EV === undefined ? '—' : M(EV, 0)) },
        { h: 'CPI', n: true, f: ({ CPI }) => pmIdx(CPI) },
        { h: 'SPI', n: true, f: ({ SPI }) => pmIdx(SPI) },
        { h: 'EAC', n: true, minor: 2, f: ({ EAC }) => M(EAC, 0) },
        { h: L('الهامش المتوقع', 'Fcst margin'), n: true, f: ({ fmPct }) => pmPct(fmPct, 1) },
        { h: L('المفوتر', 'Billed'), n: true, minor: 1, f: ({ bill }) => M(bill.net, 0) },
        { h: L('الحالة', 'Health'), f: ({ health }) => hdot(health) },
      ],
      rows,
      { click: 'projcard' },
    )}
  </section>
`;

export function projectAnalytics(): ViewResult {
  // The key "pa" has to be the same here and in periodFields, or the screen wouldn't follow the
  // chosen dates.
  const period = chosenPeriod('pa');
  const rows = rowsOf(period);
  // The ids and the default "active" must agree with what rowsOf reads from the same filter.
  const scopes = [
    ['active', L('المشاريع الجارية', 'Active projects')],
    ['all', L('كل المشاريع', 'All projects')],
  ] as const;
  const toolbar = html`
    <div class="toolbar">
      ${periodFields(period, 'pa', 'hday:pa')}
      ${segF('pasc', scopes, 'active')}
    </div>
  `;
  // The toolbar stays on an empty screen so that the user can pick another scope or period.
  if (!rows.length) return { body: html`${toolbar}${emptyList(L('لا توجد مشاريع للتحليل', 'No projects to analyse'))}` };
  return {
    body: html`
      ${toolbar}
      ${figures(rows)}
      <div class="charts g3">
        ${profitChart(rows)}
        ${chCard(
          L('مصفوفة الأداء: التكلفة × الجدول', 'Performance matrix: cost × schedule'),
          L('حجم الدائرة = الميزانية', 'Bubble size = budget'),
          scatterCS(rows),
        )}
        ${exceptionsCard(rows)}
        ${monthlyCosts(rows, period)}
        ${chCard(L('تركيبة تكاليف المشاريع', 'Project cost mix'), '', donut(costMix(rows, period), L('التكلفة', 'Cost')))}
        ${chCard(L('تركّز الإيرادات حسب العميل', 'Revenue concentration by client'), '', donut(revenueByClient(rows)))}
      </div>
      ${indicators(rows, period.to)}
    `,
  };
}

export function install(): void {
  // The name must equal the one in the menu's list of screens.
  VIEWS.add({ projanalytics: projectAnalytics });
}
