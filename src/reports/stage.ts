/*
 * Builds the HTML blocks of the dashboards and handles the clicks and date changes made in them.
 * The builders return markup from the values they are given, while the chosen period and the
 * filters live in the shared UI state. A handler writes the new choice there first and then
 * redraws or navigates, so the next rendering picks it up. The action names in the markup must
 * match the handlers registered by install.
 */
import { type Html, html, type Piece } from '../kernel/html.ts';
import { UI } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import { fmt } from '../ledger/money.ts';
import { cur, kpis, M } from '../shell/cells.ts';
import { chCard, lg, spark } from '../shell/charts.ts';
import { fld, inp } from '../shell/fields.ts';
import { go, refresh } from '../shell/frame.ts';
import { ico } from '../shell/icons.ts';
import { ACT, ON } from '../shell/registries.ts';
import { seg, showAll } from '../shell/tables.ts';
import { canRoute } from '../tenancy/rights.ts';
import type { DashboardAlert } from './alerts.ts';
import { openReport, periodText } from './catalogue.ts';
import { AGE_B, AGE_COL, type AgingRow, agingSum, type Period, type PeriodKey } from './periods.ts';
import { SEVERITY } from './ratio-alerts.ts';

/** Building blocks of the dashboards: key figures, alerts, the aging bar. */

const PERIODS: readonly (readonly [key: PeriodKey, ar: string, en: string])[] = [
  ['mtd', 'الشهر', 'Month'],
  ['qtd', 'الربع', 'Quarter'],
  ['ytd', 'السنة', 'Year'],
  ['12m', '12 شهراً', '12 months'],
  ['custom', 'مخصص', 'Custom'],
];

/** The period selector. */
export const periodSeg = (): Html =>
  seg(
    'dper',
    PERIODS.map(([key, ar, en]) => [key, L(ar, en)]),
    UI.dash.per,
    { label: L('الفترة', 'Period') },
  );

/** The date fields of a custom period. */
export const customDates = ({ from, to }: Period): Html | false =>
  UI.dash.per === 'custom' &&
  html`
    <div class="toolbar">
      ${fld(L('من', 'From'), inp('d_from', from, { type: 'date', on: 'dcust:from' }))}
      ${fld(L('إلى', 'To'), inp('d_to', to, { type: 'date', on: 'dcust:to' }))}
    </div>
  `;

/** The change against the prior period in percent; nothing when that was zero. */
export function delta(now: number, before: number, lowerIsBetter = false): Html | false {
  // A prior amount of zero has no percentage, and dividing by it would give Infinity or NaN.
  if (!before) return false;
  // Dividing by the absolute value keeps the sign meaningful for negative amounts: from -200 to
  // -100 is 100 / 200, a rise of 50%, where plain division would show a fall.
  const percent = Math.round(((now - before) / Math.abs(before)) * 100);
  // Judged on the rounded percentage, so the colour agrees with the number shown. From 1000 to
  // 1004 rounds to 0 and counts as good in either direction.
  const good = lowerIsBetter ? percent <= 0 : percent >= 0;
  return html`
    <span class="${good ? 'good' : 'worse'}">
      ${percent > 0 ? '▲' : percent < 0 ? '▼' : '•'} <span class="num">${Math.abs(percent)}%</span>
    </span> ${L('عن الفترة السابقة', 'vs prior period')}
  `;
}

/**
 * One key figure, drawn large by hero or small by cell. Both show the amount without decimals and
 * treat missing months as an empty series.
 */
export interface Figure {
  ic: string;
  name: string;
  amount: number;
  /** The line under the amount. */
  detail?: Piece;
  /** Monthly values for the sparkline. */
  months?: readonly number[];
}

/** The main figure of a dashboard, with the period. */
export const hero = ({ ic, name, amount, detail, months = [] }: Figure, period: Period): Html => html`
  <div class="hero">
    <div class="k">${ico(ic, 17)}${name}</div>
    <div class="v" style="--n:${fmt(amount, 0).length}">
      ${M(amount, 0)}
      <small>${cur()}</small>
    </div>
    <div class="chips">${detail}</div>
    <small>${L('الفترة', 'Period')} ${periodText(period)}</small>
    ${spark(months, undefined, true)}
  </div>
`;

/**
 * The small form of a key figure. Unlike hero it doesn't state the period, so it belongs beside a
 * block that does.
 */
export const cell = ({ ic, name, amount, detail, months = [] }: Figure): Html => html`
  <div class="cell">
    <div class="k">${ico(ic, 15)}${name}</div>
    <div class="v">
      ${M(amount, 0)}
      <small>${cur()}</small>
    </div>
    <div class="d">${detail}</div>
    ${spark(months)}
  </div>
`;

/**
 * Puts the control bar on top, then the main figure with the cells next to it. The caller supplies
 * finished markup.
 */
export const stage = (bar: Piece, first: Html, cells: readonly Html[]): Html => html`
  <section class="stage">
    <div class="sbar">${bar}</div>
    <div class="smain">
      ${first}
      <div class="cells">${cells}</div>
    </div>
  </section>
`;

/** The alerts whose screens the user may open; a click leads there. */
export function alertsBlock(all: readonly DashboardAlert[]): Html {
  // Filtered before anything is drawn, so the count in the card's tag equals the number of rows
  // below it, and a list with nothing the user may open shows the empty message.
  const alerts = all.filter((alert) => canRoute(alert.go));
  return chCard(
    L('تنبيهات تحتاج متابعة', 'Needs attention'),
    html`<span class="tag">${alerts.length}</span>`,
    alerts.length
      ? html`
        <ul class="alerts" role="presentation">
          ${alerts.map(
            ({ s, ic, t, d, go: route, f, rep }) => html`
              <li
                class="${SEVERITY[s]}"
                role="button"
                tabindex="0"
                data-a="alertgo"
                data-r="${route}"${f && html` data-f="${f.join('|')}"`}${rep && html` data-rep="${rep}"`}
              >
                ${ico(ic, 17)}
                <b>${t}</b>
                <small>${d}</small>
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
  );
}

/** An aging as one stacked bar with the amount of each bucket. */
export function agesBlock(rows: readonly AgingRow[]): Html {
  // Bar and legend both read this list, which keeps their colours and order the same. A bucket of
  // zero or less gets no segment but still appears among the amounts.
  const buckets = AGE_B.map(([key, ar, en]) => ({ name: L(ar, en), color: AGE_COL[key], amount: agingSum(rows, key) }));
  // The divisor for the segment widths, in thousandths: 250 out of 1000 gives a flex of 250. It is
  // used just for buckets above zero.
  const total = agingSum(rows, 'total');
  return html`
    <div class="age">
      ${buckets.map(
        ({ name, color, amount }) =>
          amount > 0 && html`<i style="--k:${color};flex:${Math.round((amount / total) * 1000)}" title="${name}"></i>`,
      )}
    </div>
    ${kpis(buckets.map(({ name, color, amount }) => [lg(name, color), M(amount, 0)]))}
  `;
}

export function install(): void {
  ACT.add(null, {
    dper(element) {
      UI.dash.per = element.dataset['v'] as PeriodKey;
      refresh();
    },
    // Reads back what alertsBlock wrote into the row's data attributes. The filter arrives as key
    // and value joined by "|", and a missing attribute falls back to an empty string.
    alertgo(element) {
      const { r: route = '', f: filter = '', rep } = element.dataset;
      const [key = '', value = ''] = filter.split('|');
      // An earlier search or filter could hide what the alert is about.
      showAll(`${route} sd_${route}`);
      // Set after the earlier filters are dealt with and before navigating, so the screen opens
      // with the alert's own filter in place.
      if (key) UI.f[key] = value;
      // A report takes precedence over the route, which has still served for the access check and
      // for showAll.
      if (rep) openReport(rep);
      else go(route);
    },
  });
  ON.add({
    dcust(field, key) {
      // The key is the part after the colon in the field's action name, "from" or "to". Spreading
      // the old object keeps the chosen period type and the other date.
      const { value } = field;
      // The custom end date becomes the anchor, so that other periods chosen later end on it too.
      UI.dash = { ...UI.dash, ...(key === 'from' ? { from: value } : { to: value, anchor: value }) };
      refresh();
    },
  });
}
