/*
 * Builds the projects tab of the dashboard: a headline figure, six smaller ones, two charts, a
 * health table and a profit table. The projects are first narrowed to the chosen cost centre and
 * turned into rows, and most parts draw from those rows. The health table goes its own way and
 * takes metrics computed for the active projects. Rows mix two time spans: earnings belong to the
 * chosen period, while spending against the budget runs from the beginning up to its last day.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { type ProjectProfit, projectMap } from '../../ledger/balances/projects.ts';
import { r2, sum } from '../../ledger/money.ts';
import type { Project } from '../../ledger/records.ts';
import type { DashContext } from '../../reports/dashboards/dashboard-context.ts';
import { type DashFigure, type DashTabResult, DX } from '../../reports/dashboards/dashboard-tabs.ts';
import { type EarningProject, hasMoved, projectTable, wholePercent } from '../../reports/dashboards/project-table.ts';
import { dxEmpty, dxNum, dxPanel } from '../../reports/dashboards/stage.ts';
import { cur, M } from '../../shell/cells.ts';
import { comboChart, lg } from '../../shell/charts.ts';
import { pmbar, pmPct } from '../../shell/module-kit.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { metricsOf, type ProjectMetrics } from './earned-value.ts';
import { hdot } from './project-display.ts';

/** What projects earn and cost, their budgets, and how they are going. */

interface ProjectRow extends EarningProject {
  /** Cost to date, and the budget that it counts against. */
  spent: number;
  budget: number;
}

/**
 * Stands in for a project with no entry in the period. Several rows may share this one object, so
 * it must not be changed.
 */
const NOTHING: ProjectProfit = { rev: 0, cost: 0, margin: 0 };

/**
 * Each of the two maps is built once and then looked up per project. The second has no start date,
 * because a budget covers the whole life of a project. With a cost of 3,000 in the period and
 * 40,000 since the beginning, now.cost is 3,000 and spent is 40,000.
 */
function projectRows(projects: readonly Readonly<Project>[], { from, to }: DashContext): ProjectRow[] {
  const [period, toDate] = [projectMap({ from, to }), projectMap({ to })];
  return projects.map((project) => ({
    id: project.id,
    project,
    now: period.get(project.id) ?? NOTHING,
    spent: toDate.get(project.id)?.cost ?? 0,
    budget: project.budget ?? 0,
  }));
}

/**
 * Only an explicit false makes a project inactive; a missing flag counts as active.
 */
const isActive = ({ status, active }: Readonly<Project>): boolean => status !== 'closed' && active !== false;

/**
 * Exactly 100 is still within the budget and gets no warning tone.
 */
const percentText = (percent: number): Html => html`<span class="num${percent > 100 && ' worse'}">${percent}%</span>`;

function cells(rows: readonly ProjectRow[], { rp, rt }: DashContext): DashFigure[] {
  // Sums one figure of the chosen period over all rows, not only over those with movement.
  const of = (key: keyof ProjectProfit): number => sum(rows, ({ now }) => now[key]);
  // A project without a budget cannot exceed it, and spending the budget to the last unit is not
  // over it either.
  const over = rows.filter(({ spent, budget }) => budget > 0 && spent > budget);
  const [spent, budgets] = [sum(rows, (row) => row.spent), sum(rows, (row) => row.budget)];
  // Projects without movement are left out, or an idle one with a margin of 0 would beat those
  // with a loss. The filter makes a new array, so sorting does not disturb the order of the rows.
  // Margins of 200, -50 and 900 give 900, and with no movement at all best is undefined and a dash
  // is shown.
  const [best] = rows.filter(hasMoved).sort((a, b) => b.now.margin - a.now.margin);
  return [
    {
      ic: 'out',
      k: L('تكلفة المشاريع', 'Project cost'),
      v: M(of('cost'), 0),
      d: L('للفترة المختارة', 'selected period'),
      attr: rp('proj'),
    },
    {
      ic: 'trend',
      k: L('هامش المشاريع', 'Project margin'),
      v: M(of('margin'), 0),
      d: !!of('rev') && html`${dxNum(`${wholePercent(of('margin'), of('rev'))}%`)} ${L('من الإيراد', 'of revenue')}`,
      attr: rp('proj'),
    },
    {
      ic: 'folder',
      k: L('مشاريع جارية', 'Active projects'),
      v: dxNum(rows.filter(({ project }) => isActive(project)).length),
      d: html`${L('من', 'of')} ${dxNum(rows.length)}`,
      attr: rt('projects'),
    },
    {
      ic: 'alert',
      k: L('تجاوزت ميزانيتها', 'Over budget'),
      v: dxNum(over.length),
      d: over.length ? over.map(({ project }) => nm(project)).join(L('، ', ', ')) : L('كلها ضمن الميزانية', 'all within budget'),
      attr: rt('projects'),
    },
    {
      ic: 'coins',
      k: L('المصروف من الميزانيات', 'Budget spent'),
      v: dxNum(`${wholePercent(spent, budgets)}%`),
      d: html`${M(spent, 0)} / ${M(budgets, 0)}`,
    },
    {
      ic: 'check',
      k: L('الأعلى هامشاً', 'Best margin'),
      v: best ? M(best.now.margin, 0) : '—',
      d: best && nm(best.project),
    },
  ];
}

function profitPanel(rows: readonly ProjectRow[], { link }: DashContext): Html {
  // Legend and chart draw from the same series, which keeps names and colours in step. The values
  // must stay in the order of the rows, since the project codes under the chart are matched to
  // them by position.
  const series = [
    { name: L('الإيرادات', 'Revenue'), color: 'var(--rev)', data: rows.map(({ now }) => now.rev) },
    { name: L('التكلفة', 'Cost'), color: 'var(--exp)', data: rows.map(({ now }) => now.cost) },
  ];
  return dxPanel(
    L('الإيراد والتكلفة لكل مشروع', 'Revenue and cost by project'),
    series.map(({ name, color }) => lg(name, color)),
    link('proj'),
    rows.length
      ? comboChart(
          rows.map(({ project }) => project.code),
          series,
        )
      : dxEmpty(),
  );
}

/**
 * Compares spending to date with the budget, highest share first. Projects without a budget are
 * skipped, as they have no share to show.
 */
function budgetPanel(rows: readonly ProjectRow[]): Html {
  const used = rows
    .filter(({ budget }) => budget > 0)
    .map(({ project, spent, budget }) => ({ name: nm(project), percent: wholePercent(spent, budget) }))
    .sort((a, b) => b.percent - a.percent);
  // The bar is held between 1.5 and 100 percent of its width, while the text keeps the true
  // number. A share of 0 still shows a sliver, and 130 fills the bar, turns it to the negative
  // colour and reads 130%.
  return dxPanel(
    L('المصروف من ميزانية كل مشروع', 'Budget spent by project'),
    '%',
    false,
    used.length
      ? html`
        <ul class="hbars">
          ${used.map(
            ({ name, percent }) => html`
              <li>
                <span>${name}</span>
                ${percentText(percent)}
                <div class="meter" style="--k:var(--${percent > 100 ? 'neg' : 'c3'})">
                  <i style="inline-size:${Math.min(100, Math.max(1.5, percent))}%"></i>
                </div>
              </li>
            `,
          )}
        </ul>
      `
      : dxEmpty(),
  );
}

const profitTable = (rows: readonly ProjectRow[], { link }: DashContext): Html =>
  dxPanel(
    L('ربحية المشاريع', 'Project profitability'),
    L('للفترة المختارة', 'Selected period'),
    link('proj'),
    projectTable(rows),
  );

/** An index with its tone: red below 0.9, green from 1. */
const indexText = (index: number | undefined): Piece =>
  index === undefined || !Number.isFinite(index)
    ? '—'
    : html`<span class="num${index < 0.9 ? ' worse' : index >= 1 && ' good'}">${index.toFixed(2)}</span>`;

/**
 * Undefined metrics show as a dash where the column can lack a value. A click on a row runs the
 * projcard action, which opens the project on its overview tab.
 */
const healthTable = (rows: readonly (ProjectMetrics & { id: string })[]): Html =>
  tbl(
    [
      {
        h: L('المشروع', 'Project'),
        f: ({ p, health }) => html`
          <b>${nm(p)}</b>
          <span class="s">${hdot(health)}</span>
        `,
      },
      {
        h: L('الإنجاز مقابل المخطط', 'Progress vs plan'),
        // A missing schedule index counts as 1 here, so a project without one is not marked as
        // behind. The mark starts below 0.9, the same limit at which the index itself turns red.
        f: ({ phys, plan, SPI = 1 }) => html`
          ${pmbar(phys, plan, SPI < 0.9)}
          <span class="s">${pmPct(phys)} / ${pmPct(plan)}</span>
        `,
      },
      { h: L('مؤشر التكلفة CPI', 'Cost index CPI'), n: true, f: ({ CPI }) => indexText(CPI) },
      { h: L('مؤشر الجدول SPI', 'Schedule index SPI'), n: true, f: ({ SPI }) => indexText(SPI) },
      {
        h: L('المصروف من الميزانية', 'Budget used'),
        n: true,
        // The metric is a fraction, so 0.874 is shown as 87%. Unlike a dash, 0% means that a share
        // is known and nothing is spent.
        f: ({ used }) => (used === undefined ? '—' : percentText(Math.round(used * 100))),
      },
      {
        h: L('الهامش المتوقع', 'Forecast margin'),
        n: true,
        // With a contract value of 0 or none there is no margin to forecast, and a dash is shown.
        f: ({ CV, fMargin, fmPct }) =>
          CV
            ? html`
              ${M(fMargin, 0)}
              <span class="s">${pmPct(fmPct)}</span>
            `
            : '—',
      },
    ],
    rows,
    { click: 'projcard' },
  );

/** How the active projects are going; nothing when there are none. */
function dxProjHealth(projects: readonly Readonly<Project>[], { to, list }: DashContext): Html | false {
  // The metrics are taken as of the last day of the chosen period. The id is copied from the
  // project to the top of the row, where the type of the table rows expects it.
  const rows = metricsOf(projects.filter(isActive), to).map((metrics) => ({ ...metrics, id: metrics.p.id }));
  if (!rows.length) return false;
  // Counts the rows of one health state for the heading, from the same list as the table, so that
  // the two agree.
  const count = (health: string): number => rows.filter((row) => row.health === health).length;
  return dxPanel(
    L('صحة المشاريع الجارية', 'Health of active projects'),
    (['g', 'a', 'r'] as const).map((health, i) => html`${i > 0 && ' · '}${hdot(health)} ${dxNum(count(health))}`),
    list('projanalytics', L('تحليل المشاريع', 'Project analytics')),
    html`
      ${healthTable(rows)}
      <p class="hint">
        ${L(
          'CPI وSPI أقل من 1 يعني تجاوز التكلفة أو التأخر عن الجدول. يُحسبان من مهام المشروع ونسب إنجازها وتكاليفه المرحّلة.',
          'A CPI or SPI under 1 means over cost or behind schedule. Both come from the project tasks, their progress and the posted costs.',
        )}
      </p>
    `,
  );
}

export function projectsTab(context: DashContext): DashTabResult {
  const { cc, pFrom, pTo, rp, dl } = context;
  // Without a chosen cost centre all projects stay in.
  const projects = S.projects.filter((project) => !cc || project.cc === cc);
  const rows = projectRows(projects, context);
  // Only projects that moved in the period enter the profit chart and the profit table. The budget
  // panel and the figures take all rows, because a project that was idle in the period may still
  // have used up its budget earlier.
  const busy = rows.filter(hasMoved);
  const [revenue, margin] = [sum(rows, ({ now }) => now.rev), sum(rows, ({ now }) => now.margin)];
  const before = projectMap({ from: pFrom, to: pTo });
  // The previous period is summed over the same projects as the current one, so the change in
  // revenue compares like with like. A project without an entry in that period contributes
  // undefined, not an amount.
  const prior = r2(sum(projects, ({ id }) => before.get(id)?.rev));
  return {
    hero: {
      k: L('إيراد المشاريع', 'Project revenue'),
      v: M(revenue, 0),
      u: cur(),
      chips: [html`${L('الهامش', 'Margin')} ${dxNum(`${wholePercent(margin, revenue)}%`)}`, dl(revenue, prior)],
      attr: rp('proj'),
    },
    cells: cells(rows, context),
    body: html`
      <div class="cols main-side">${profitPanel(busy, context)}${budgetPanel(rows)}</div>
      ${dxProjHealth(projects, context)}
      ${profitTable(busy, context)}
    `,
  };
}

export function install(): void {
  // Makes the tab known to the dashboard under the key proj, the same key that the links to the
  // project report use here.
  DX['proj'] = projectsTab;
}
