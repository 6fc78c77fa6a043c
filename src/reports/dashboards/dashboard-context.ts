import { type Html, html, type Piece } from '../../kernel/html.ts';
import { optional } from '../../kernel/operation.ts';
import { UI } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import type { LedgerFilter } from '../../ledger/balances/balances.ts';
import { daysBetween, monLabel, monthsBetween, todayISO } from '../../ledger/dates.ts';
import { canRoute } from '../../tenancy/rights.ts';
import type { ReportOptions } from '../catalogue.ts';
import { mEnd, monthsUpTo, type Period, type PeriodKey, periodRange, priorPeriod } from '../periods.ts';

/** What all dashboards are drawn from: the period, its months, the cost centre, and links to reports and lists. */

interface Centre {
  id: string;
  ar: string;
  en?: string;
}

/** The active cost centres. */
export const dashboardCentres = optional<[], readonly Readonly<Centre>[]>('dashboardCentres');

export interface DashContext extends Period {
  asOf: string;
  per: PeriodKey;
  /** Number of days in the period. */
  len: number;
  /** The period before, of as many months or days. */
  pFrom: string;
  pTo: string;
  /** The months of the charts with their names; `mEnd` gives the last day that counts. */
  months: readonly string[];
  labels: readonly string[];
  mEnd: (month: string) => string;
  ccs: readonly Readonly<Centre>[];
  /** The chosen cost centre; empty for the whole company. */
  cc: string;
  /** Narrows a ledger filter to the chosen cost centre. */
  f: (filter: LedgerFilter) => LedgerFilter;
  /** Attributes that make a figure open a report, or a list; nothing when the user may not open it. */
  rp: (report: string, options?: ReportOptions) => Html | false;
  rt: (route: string, filter?: string) => Html | false;
  /** The same as links in the head of a panel. */
  link: (report: string, options?: ReportOptions, text?: string) => Html | false;
  list: (route: string, text: string) => Html | false;
  /** The change against the prior figure. */
  dl: (now: number, before: number, lowerIsBetter?: boolean) => Html | false;
}

/** Charts of shorter periods show the last months before as well. */
const LEAST_MONTHS = 6;
const MOST_MONTHS = 12;

function monthsOf({ from, to }: Period): string[] {
  const months = monthsBetween(from, to);
  return months.length < LEAST_MONTHS ? monthsUpTo(to, LEAST_MONTHS) : months.slice(-MOST_MONTHS);
}

/** The change against the prior period in percent; nothing when that was zero. */
function change(now: number, before: number, lowerIsBetter = false): Html | false {
  if (!before) return false;
  const percent = Math.round(((now - before) / Math.abs(before)) * 100);
  const good = lowerIsBetter ? percent <= 0 : percent >= 0;
  return html`
    <span class="${good ? 'good' : 'worse'}">
      ${percent > 0 ? '▲' : percent < 0 ? '▼' : '•'} <span class="num">${Math.abs(percent)}%</span>
    </span> ${L('عن الفترة السابقة', 'vs prior period')}
  `;
}

const linkButton = (target: Html | false, text: Piece): Html | false =>
  target && html`<button type="button" class="link"${target}>${text}</button>`;

const routeTarget = (route: string, filter = ''): Html | false =>
  canRoute(route) && html` data-a="dxgo" data-r="${route}"${filter && html` data-f="${filter}"`}`;

export function dxCtx(): DashContext {
  const { per, anchor, cc } = UI.dash;
  const asOf = anchor || todayISO();
  const period = periodRange(per, asOf);
  const { from: pFrom, to: pTo } = priorPeriod(period);
  const months = monthsOf(period);
  const ccs = dashboardCentres() ?? [];
  const chosen = ccs.find(({ id }) => id === cc)?.id ?? '';
  const reportTarget = (report: string, options: ReportOptions = period): Html | false =>
    canRoute('reports') && html` data-a="dashrep" data-rep="${report}" data-o="${JSON.stringify(options)}"`;
  return {
    ...period,
    asOf,
    per,
    len: daysBetween(period.from, period.to) + 1,
    pFrom,
    pTo,
    months,
    labels: months.map((month) => monLabel(month)),
    mEnd: (month) => mEnd(month, period.to),
    ccs,
    cc: chosen,
    f: (filter) => (chosen ? { ...filter, cc: chosen } : filter),
    rp: reportTarget,
    rt: routeTarget,
    link: (report, options, text = L('فتح التقرير', 'Open report')) => linkButton(reportTarget(report, options), text),
    list: (route, text) => linkButton(routeTarget(route), text),
    dl: change,
  };
}
