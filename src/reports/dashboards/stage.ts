/*
 * Renders the shared parts from which the dashboard tabs are put together. The top block joins the
 * bar of choices, the main figure and the cells, all from the same context; panels, small figures,
 * flow charts, alerts and the aging bar are pieces for the body of a tab. Clicks aren't handled
 * here: the markup carries data attributes such as data-a and data-on that name the actions.
 * Optional parts are written as a condition followed by markup, so a false piece has to render as
 * nothing.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { S, UI } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { sum } from '../../ledger/money.ts';
import { cur, M, opener, wholeCodes } from '../../shell/cells.ts';
import { type ChartSeries, chCard, comboChart, hbars, lg, spark } from '../../shell/charts.ts';
import { opt } from '../../shell/fields.ts';
import { ico } from '../../shell/icons.ts';
import { ACT } from '../../shell/registries.ts';
import { seg } from '../../shell/tables/filters.ts';
import { plainText } from '../../shell/tables/tables.ts';
import { canRoute } from '../../tenancy/rights.ts';
import { periodFields, periodText } from '../catalogue.ts';
import { AGE_B, AGE_COL, type AgingRow, agingSum, type PeriodKey } from '../periods.ts';
import { SEVERITY } from '../ratios/ratio-alerts.ts';
import type { DashboardAlert } from './alerts.ts';
import type { DashContext } from './dashboard-context.ts';
import type { DashboardTab, DashFigure } from './dashboard-tabs.ts';

/** Building blocks of the dashboards: the stage with the key figures, panels, tiles, alerts, the aging bar. */

const PERIODS: readonly (readonly [key: PeriodKey, ar: string, en: string])[] = [
  ['mtd', 'الشهر', 'Month'],
  ['qtd', 'الربع', 'Quarter'],
  ['ytd', 'السنة', 'Year'],
  ['12m', '12 شهراً', '12 months'],
  ['custom', 'مخصص', 'Custom'],
];

/** Which figures follow the chosen cost centre, by tab. The inventory tab has no such choice. */
const DX_CCNOTE: Readonly<Record<string, readonly [ar: string, en: string]>> = {
  ov: [
    'الأرباح والمصروفات لمركز التكلفة المختار، والأرصدة للشركة كلها',
    'Profit and expenses for the selected cost centre; balances for the whole company',
  ],
  sales: [
    'المبيعات والعملاء لمركز التكلفة المختار، والتحصيلات والذمم للشركة كلها',
    'Sales and customers for the selected cost centre; collections and receivables for the whole company',
  ],
  purch: [
    'المشتريات والموردون لمركز التكلفة المختار، والمدفوعات والذمم للشركة كلها',
    'Purchases and suppliers for the selected cost centre; payments and payables for the whole company',
  ],
  hr: ['الموظفون المرتبطون بمركز التكلفة المختار', 'Employees linked to the selected cost centre'],
  proj: ['المشاريع التابعة لمركز التكلفة المختار', 'Projects under the selected cost centre'],
};

/**
 * aria-selected needs the word true or false, so the boolean is turned into text; a bare false
 * would count as an absent piece. The class piece brings its own leading space because it directly
 * follows the attribute before it.
 */
const tabStrip = (open: string, tabs: readonly DashboardTab[]): Html => html`
  <div class="tabs" role="tablist" aria-label="${L('لوحات المعلومات', 'Dashboards')}">
    ${tabs.map(
      ({ id, ar, en, ic }) => html`
        <button
          type="button"
          role="tab"
          data-a="dxtab"
          data-v="${id}"
          aria-selected="${String(id === open)}"${id === open && html` class="on"`}
        >
          ${ico(ic, 16)}${L(ar, en)}
        </button>
      `,
    )}
  </div>
`;

/**
 * Offers the centres of the context with the current one chosen. The choice of the whole company
 * goes with a blank cc, which also turns off the note in the bar.
 */
const centreChoice = ({ ccs, cc }: DashContext): Html => html`
  <label class="dxcc">
    <span>${L('مركز التكلفة', 'Cost centre')}</span>
    <select
      class="in"
      id="d_cc"
      data-on="dxcc"
      aria-label="${L('تصفية حسب مركز التكلفة أو الفرع', 'Filter by cost centre or branch')}"
    >
      ${opt(
        ccs.map((centre) => [centre.id, nm(centre)]),
        cc,
        L('الشركة كلها', 'Whole company'),
      )}
    </select>
  </label>
`;

/**
 * Puts together the choices, each under its own condition: tabs when there is more than one, date
 * fields for a custom period, and the cost centre when there are centres and the open tab isn't
 * inv. The stock dashboard registers itself under that id, so the two must stay equal.
 */
function bar(context: DashContext, open: string, tabs: readonly DashboardTab[]): Html {
  // Without a chosen centre there is no restriction to explain. A tab without an entry, such as
  // inv, gives undefined and so no note.
  const note = context.cc ? DX_CCNOTE[open] : undefined;
  return html`
    <div class="sbar dxbar">
      ${tabs.length > 1 && tabStrip(open, tabs)}
      ${seg(
        'dper',
        PERIODS.map(([key, ar, en]) => [key, L(ar, en)]),
        UI.dash.per,
        { label: L('الفترة', 'Period') },
      )}
      ${context.per === 'custom' && html`<div class="dxrange">${periodFields(context, 'd_', 'dcust:')}</div>`}
      ${open !== 'inv' && context.ccs.length > 0 && centreChoice(context)}
      <span class="cur">
        ${L('العملة', 'Currency')} ${cur()} ${L('(عملة الشركة الأساسية)', '(company base currency)')}
        ${note && html` · ${L(...note)}`}
        ${S.demo && html` <span class="tag">${L('بيانات تجريبية', 'Sample data')}</span>`}
      </span>
    </div>
  `;
}

/**
 * The button needs both a figure with a why key and a registered dxwhy action. The registry is
 * asked at each rendering, so no button appears that would lead nowhere because the action isn't
 * installed.
 */
const whyButton = ({ why }: DashFigure): Html | false =>
  !!why &&
  ACT.has('dxwhy') &&
  html`
    <button
      type="button"
      class="why"
      data-a="dxwhy"
      data-m="${why}"
      title="${L('ما الذي غيّر هذا الرقم؟', 'What changed this figure?')}"
    >
      ${L('لماذا؟', 'Why?')}
    </button>
  `;

/**
 * The style gets the length of the figure as --n, counted on the text without its markup and never
 * below 4: a figure of 9 characters gives 9, a single 0 gives 4. A missing note is replaced by the
 * period; a figure for one day, such as the inventory value, passes its own note instead.
 */
const heroFigure = (figure: DashFigure, context: DashContext): Html => html`
  <div class="hero" style="--n:${Math.max(4, plainText(figure.v).length)}">
    <div class="k">${opener(figure.attr, figure.k)}${whyButton(figure)}</div>
    <div class="v">${figure.v}${figure.u && html`<small>${figure.u}</small>`}</div>
    <div class="chips">${figure.chips?.map((chip) => chip && html`<span>${chip}</span>`)}</div>
    <small>${figure.note ?? periodText(context)}</small>
    ${figure.s && spark(figure.s, undefined, true)}
  </div>
`;

/**
 * Draws one of the smaller figures. It uses the icon and the line d, which the main figure
 * ignores, and leaves out u, chips and note. Without a series there is no spark line.
 */
const cell = (figure: DashFigure): Html => html`
  <div class="cell">
    <div class="k">${figure.ic && ico(figure.ic, 15)}${opener(figure.attr, figure.k)}${whyButton(figure)}</div>
    <div class="v">${figure.v}</div>
    <div class="d">${figure.d}</div>
    ${figure.s && spark(figure.s)}
  </div>
`;

/** The dark block at the top: the choices, the main figure and the others. */
export const dxStage = (
  context: DashContext,
  open: string,
  tabs: readonly DashboardTab[],
  hero: DashFigure,
  cells: readonly DashFigure[],
): Html => html`
  <section class="stage" data-theme="dark">
    ${bar(context, open, tabs)}
    <div class="smain">
      ${heroFigure(hero, context)}
      ${cells.length > 0 && html`<div class="cells">${cells.map(cell)}</div>`}
    </div>
  </section>
`;

/** A panel whose head ends in a link. */
export const dxPanel = (title: string, note: Piece, link: Html | false, body: Piece): Html => chCard(title, note, body, '', link);

/** Small figures in a row; those with attributes open something. */
export const dxMini = (name: string, value: Piece, attr: Html | false = false): Html => html`
  <div>
    <dt>${opener(attr, name)}</dt>
    <dd>${value}</dd>
  </div>
`;

export const dxNum = (figure: string | number): Html => html`<span class="num">${figure}</span>`;

/**
 * Asks the bar chart for no rows and so borrows its empty state, which keeps panels without data
 * alike.
 */
export const dxEmpty = (): Html => hbars([]);

/** The legend of bars with a line over them, and their chart. */
export const flowLegend = (bars: readonly ChartSeries[], line: ChartSeries): Html[] => [
  ...bars.map(({ name, color }) => lg(name, color)),
  lg(line.name, line.color, true),
];
/**
 * Zeros don't count as data: with bars of 0, 0, 0 and a line of 0, 40, 0 the chart is drawn, but
 * with zeros throughout the empty state takes its place. A negative month counts as data. The
 * empty state comes as a function, so it is built only when needed.
 */
export const flowChart = (
  labels: readonly string[],
  bars: readonly ChartSeries[],
  line: ChartSeries,
  empty: () => Html = dxEmpty,
): Html => ([...bars, line].some(({ data }) => data.some(Boolean)) ? comboChart(labels, bars, line) : empty());

export const asOf = (date: string): Html => html`${L('كما في', 'as of')} ${dxNum(date)}`;

/** The alerts whose screens the user may open; a click leads there. */
export function alertsBlock(all: readonly DashboardAlert[]): Html {
  // Rights are applied before anything is counted, so the number in the tag agrees with the list.
  const alerts = all.filter((alert) => canRoute(alert.go));
  // Each entry opens its screen through the alertgo action. data-r holds the route, while data-f
  // and data-rep appear just for alerts that have f or rep. The parts of f are joined with a
  // vertical bar, so a part must not contain that character.
  return chCard(
    L('تنبيهات تحتاج متابعة', 'Needs attention'),
    html`<span class="tag">${alerts.length}</span>`,
    alerts.length
      ? html`
        <ul class="alerts">
          ${alerts.map(
            ({ s, ic, t, d, go: route, f, rep }) => html`
              <li class="${SEVERITY[s]}">
                ${ico(ic, 17)}
                <b>
                  ${opener(
                    html` data-a="alertgo" data-r="${route}"${f && html` data-f="${f.join('|')}"`}${rep && html` data-rep="${rep}"`}`,
                    wholeCodes(t),
                  )}
                </b>
                <small>${wholeCodes(d)}</small>
              </li>
            `,
          )}
        </ul>
      `
      : html`
        <div class="empty">
          ${ico('check', 22)}
          <b>${L('لا توجد تنبيهات', 'All clear')}</b>
        </div>
      `,
    'urgent',
  );
}

/** An aging as one stacked bar with the amount of each bucket. */
export function agesBlock(rows: readonly AgingRow[]): Html {
  // One entry per bucket in the order of AGE_B, including those without an amount. The bar skips
  // buckets at zero, while the list below it names them all.
  const buckets = AGE_B.map(([key, ar, en]) => ({ name: L(ar, en), color: AGE_COL[key], amount: agingSum(rows, key) }));
  // Serves as the whole for the widths. When every bucket is zero it is 0, but then the check for
  // a positive amount keeps the division from being reached.
  const total = sum(buckets, ({ amount }) => amount);
  // Widths are flex weights in thousandths: amounts of 300 and 100 give 750 and 250. The bar is
  // hidden from screen readers because the list repeats its contents as text.
  return html`
    <div class="ages">
      <div class="age" aria-hidden="true">
        ${buckets.map(
          ({ name, color, amount }) =>
            amount > 0 && html`<i style="--k:${color};flex:${Math.round((amount / total) * 1000)}" title="${name}"></i>`,
        )}
      </div>
      <dl>${buckets.map(({ name, color, amount }) => html`<div><dt>${lg(name, color)}</dt><dd>${M(amount, 0)}</dd></div>`)}</dl>
    </div>
  `;
}
