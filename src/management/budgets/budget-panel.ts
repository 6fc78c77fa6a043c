/*
 * Draws the dashboard panel that sets budget against actual, from the start of the fiscal year
 * through the month of the dashboard's end date. dxBudget first settles whose budget applies, then
 * gets one set of rows from bgCompare. Those rows feed both the three summary lines with their
 * meters and the short list of the worst accounts. Without any budget that applies, the panel only
 * says so and offers to set one up.
 */
import { type Html, html } from '../../kernel/html.ts';
import { L, ltr, nm } from '../../kernel/texts.ts';
import { fyStartFor, monLabel, ymOf } from '../../ledger/dates.ts';
import { fmt, r2, sum } from '../../ledger/money.ts';
import type { DashContext } from '../../reports/dashboards/dashboard-context.ts';
import { dxPanel } from '../../reports/dashboards/stage.ts';
import { M } from '../../shell/cells.ts';
import { canRoute } from '../../tenancy/rights.ts';
import { type BudgetVarianceRow, bgCompare, bgOf } from './budgets.ts';

/** The overview's comparison of the budget with what was earned and spent. */

export interface BudgetLine {
  name: string;
  bud: number;
  act: number;
  /** A cost: less is better. */
  inverse?: boolean;
}

/** Revenue, expenses and net profit of the compared accounts. */
function budgetLines(rows: readonly BudgetVarianceRow[]): BudgetLine[] {
  // Rows of the other type yield false, which adds nothing to the sum.
  const of = (type: string, key: 'bud' | 'act'): number => sum(rows, (row) => row.a.type === type && row[key]);
  const revenue = { name: L('الإيرادات', 'Revenue'), bud: of('revenue', 'bud'), act: of('revenue', 'act') };
  const expenses = { name: L('المصروفات', 'Expenses'), bud: of('expense', 'bud'), act: of('expense', 'act'), inverse: true };
  // Expenses count as positive amounts, so they are subtracted. Revenue of 120 against 100 and
  // expenses of 30 against 0 give a net profit of 90 against 100.
  const net = (key: 'bud' | 'act'): number => r2(revenue[key] - expenses[key]);
  return [revenue, expenses, { name: L('صافي الربح', 'Net profit'), bud: net('bud'), act: net('act') }];
}

function lineDrawn({ name, bud, act, inverse }: BudgetLine): Html {
  const difference = r2(act - bud);
  // Meeting the budget exactly counts as good, for costs and income alike.
  const good = inverse ? difference <= 0 : difference >= 0;
  // Dividing by the absolute budget keeps the sign right when a loss was budgeted: -50 against
  // -100 is a difference of 50, so up 50%. Without a budget there is no percentage.
  const percent = bud ? Math.round((difference / Math.abs(bud)) * 100) : undefined;
  // The arrow tells the direction only; whether that is good is told by the colour and the words.
  const arrow = difference > 0 ? '▲ ' : difference < 0 ? '▼ ' : '';
  // The larger of the two amounts fills the meter. The 1 avoids dividing zero by zero when both
  // are nil.
  const scale = Math.max(Math.abs(bud), Math.abs(act)) || 1;
  const [actual, budget] = [L('الفعلي', 'Actual'), L('الموازنة', 'Budget')];
  // At least 1% is drawn, so that an actual of zero still leaves a trace. For 120 against 100 the
  // bar is 100% wide and the budget mark stands at 83.3%.
  const width = Math.min(100, Math.max(1, (Math.abs(act) / scale) * 100));
  return html`
    <li>
      <p>
        <b>${name}</b>
        <span class="${good ? 'good' : 'worse'}">
          ${percent !== undefined && html`${arrow}<span class="num">${Math.abs(percent)}%</span> `}
          ${good ? L('أفضل من الموازنة', 'better than budget') : L('أسوأ من الموازنة', 'worse than budget')}
        </span>
      </p>
      <div
        class="meter goal"
        role="img"
        aria-label="${`${name}: ${actual} ${ltr(fmt(act, 0))}${L('، ', ', ')}${budget} ${ltr(fmt(bud, 0))}`}"
      >
        <i style="--k:var(--${good ? 'c3' : 'neg'});inline-size:${width.toFixed(1)}%"></i>
        <u style="inset-inline-start:${((Math.abs(bud) / scale) * 100).toFixed(1)}%" title="${budget}"></u>
      </div>
      <p class="muted">
        <span>${actual} ${M(act, 0)}</span>
        <span>${budget} ${M(bud, 0)}</span>
        <span>
          ${
            inverse
              ? html`${L('المتبقي', 'Remaining')} ${M(-difference, 0)}`
              : html`${L('المتبقي للهدف', 'To target')} ${M(Math.max(0, -difference), 0)}`
          }
        </span>
      </p>
    </li>
  `;
}

/** The accounts that are furthest on the wrong side of their budget. */
const worstVariances = (rows: readonly BudgetVarianceRow[]): BudgetVarianceRow[] =>
  rows
    .filter(({ fav, varc }) => !fav && Math.abs(varc) > 0.5)
    .sort((a, b) => Math.abs(b.varc) - Math.abs(a.varc))
    .slice(0, 3);

/**
 * Expects rows already chosen and ordered by worstVariances. Amounts lose their sign, since
 * overspent costs are positive variances and missed revenue is negative, yet both are
 * unfavourable.
 */
const variances = (rows: readonly BudgetVarianceRow[]): Html | false =>
  rows.length > 0 &&
  html`
    <div class="trouble">
      <h3>${L('أكبر الانحرافات غير المرغوبة', 'Largest unfavourable variances')}</h3>
      ${rows.map(
        ({ a, varc }) => html`
          <p>
            <span>${nm(a)}</span>
            <span class="num worse">${fmt(Math.abs(varc), 0)}</span>
          </p>
        `,
      )}
    </div>
  `;

/**
 * The button is offered only to those who may open the budget screen.
 */
const noBudget = (): Html => html`
  <div class="empty">
    ${L('لا توجد موازنة معتمدة لهذه السنة المالية.', 'There is no budget for this financial year.')}
    ${
      canRoute('budget') &&
      html`<button type="button" class="btn" data-a="dxgo" data-r="budget">${L('إعداد الموازنة', 'Set up the budget')}</button>`
    }
  </div>
`;

export function dxBudget({ to, cc, ccs }: DashContext): Html {
  const title = L('الموازنة مقابل الفعلي', 'Budget vs actual');
  const fy = fyStartFor(to);
  // A cost centre without a budget of its own is shown that of the company.
  const centre = ccs.find(({ id }) => id === cc && bgOf(fy, id));
  // When no centre was found above, the id is undefined and bgOf looks up the company's budget.
  if (!bgOf(fy, centre?.id)) return dxPanel(title, '', false, noBudget());
  const rows = bgCompare(fy, ymOf(to), centre?.id);
  // There are three cases: a centre with its own budget is named, a chosen centre without one gets
  // a notice that company figures are shown, and with no centre chosen the scope drops out of the
  // subtitle.
  const scope = centre
    ? nm(centre)
    : cc && L('لا توجد موازنة للمركز، والمعروض للشركة كلها', 'no centre budget, showing the whole company');
  const until = `${L('من بداية السنة حتى', 'Year to date, to')} ${monLabel(ymOf(to))}`;
  return dxPanel(
    title,
    [until, scope].filter(Boolean).join(' · '),
    canRoute('budget') &&
      html`
        <button type="button" class="link" data-a="dxbudget" data-cc="${centre?.id}">
          ${L('فتح الموازنة', 'Open budget')}
        </button>
      `,
    html`
      <ul class="vsb">${budgetLines(rows).map(lineDrawn)}</ul>
      ${variances(worstVariances(rows))}
    `,
  );
}
