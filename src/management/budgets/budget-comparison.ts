/*
 * Shows budget against actual figures for the chosen fiscal year, month and cost centre, and
 * exports the same comparison to Excel. Both the screen and the sheet take their choices from the
 * budget-choice functions and their rows from bgCompare(), so they agree as long as the two calls
 * stay alike. The tiles add up the rows by account type, and the table shows them one by one with
 * a bar.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { L, nm } from '../../kernel/texts.ts';
import { monLabel } from '../../ledger/dates.ts';
import { accLabel } from '../../ledger/lookups.ts';
import { fmt, r2, sum } from '../../ledger/money.ts';
import { exportExcel } from '../../output/workbooks/export-excel.ts';
import type { SheetSpec } from '../../output/workbooks/workbook.ts';
import { cur, kpis, M } from '../../shell/cells.ts';
import { fld, type Option, sel } from '../../shell/fields.ts';
import { ico } from '../../shell/icons.ts';
import { emptyList, tbl } from '../../shell/tables/tables.ts';
import { bgCc, bgFy, bgTo, centreName } from './budget-choice.ts';
import { type BudgetVarianceRow, bgCompare, bgMonths, bgOf } from './budgets.ts';

/** What the company has earned and spent, beside its budget. */

interface Total {
  bud: number;
  act: number;
}

const totalOf = (rows: readonly BudgetVarianceRow[]): Total => ({
  bud: sum(rows, (row) => row.bud),
  act: sum(rows, (row) => row.act),
});

/** A figure with a plus before what is above zero. */
const withSign = (value: number, decimals?: number): string => (value > 0 ? '+' : '') + fmt(value, decimals);

/**
 * The colour follows whether the figure is good, not its sign: spending below budget has a minus
 * and is still good.
 */
const toned = (isGood: boolean, text: string): Html => html`<span class="num ${isGood ? 'good' : 'worse'}">${text}</span>`;

function tile(name: string, { bud, act }: Total, isGood: boolean): readonly [Piece, Piece, Piece] {
  // Dividing by the size of the budget keeps the sign right for a planned loss: a budget of -200
  // and an actual of -100 give +50%. A budget of zero has no percentage, so a dash stands there.
  const difference = bud ? toned(isGood, `${fmt(((act - bud) / Math.abs(bud)) * 100, 1)}%`) : '—';
  return [
    name,
    html`${M(act, 0)} <small>${cur()}</small>`,
    html`<span>${L('الموازنة ', 'Budget ')}${M(bud, 0)} · ${difference}</span>`,
  ];
}

/**
 * Meeting the budget exactly counts as good in all three tiles. Expenses are judged the other way
 * round from revenue and profit: less is better.
 */
function tiles(rows: readonly BudgetVarianceRow[]): Html {
  const revenue = totalOf(rows.filter(({ a }) => a.type === 'revenue'));
  const expenses = totalOf(rows.filter(({ a }) => a.type === 'expense'));
  // Profit is not a row of the comparison, so it is worked out from the two totals.
  const profit = { bud: r2(revenue.bud - expenses.bud), act: r2(revenue.act - expenses.act) };
  return kpis([
    tile(L('الإيرادات', 'Revenue'), revenue, revenue.act >= revenue.bud),
    tile(L('المصروفات', 'Expenses'), expenses, expenses.act <= expenses.bud),
    tile(L('صافي الربح', 'Net profit'), profit, profit.act >= profit.bud),
  ]);
}

/** The actual amount as a bar, with a mark where the budget ends. The whole width is one and a half times the budget. */
function bar({ bud, act, fav }: BudgetVarianceRow): Html {
  // An actual of 90 against a budget of 100 fills 90 / 1.5 = 60% of the width, and 100 reaches the
  // mark at 66.7%. From 150 on the bar is full and grows no further. Without a budget it stays
  // empty, which also avoids dividing by zero.
  const width = bud ? Math.min(150, Math.abs(act / bud) * 100) / 1.5 : 0;
  return html`
    <div class="meter pmbar goal" style="--k:var(--${fav ? 'pos' : 'neg'})">
      <i style="inline-size:${width}%"></i>
      <u style="inset-inline-start:66.7%"></u>
    </div>
  `;
}

const monthOptions = (): Option[] => bgMonths(bgFy()).map((month) => [month, monLabel(month, true)]);

export function budgetComparison(): Html {
  // Looks for a budget of the chosen centre, so a centre without one gets this hint even if the
  // company as a whole has a budget.
  if (!bgOf(bgFy(), bgCc()))
    return emptyList(
      L('لا توجد موازنة لهذه السنة بعد', 'No budget for this year yet'),
      L(
        'افتح «إعداد الموازنة» وابدأ من فعلي السنة السابقة بضغطة.',
        "Open “Set the budget” and start from last year's actuals in one click.",
      ),
    );
  const rows = bgCompare(bgFy(), bgTo(), bgCc());
  const until = L('الفعلي مقابل الموازنة حتى ', 'Actual vs budget to ') + monLabel(bgTo(), true);
  return html`
    <div class="toolbar">${fld(L('حتى نهاية شهر', 'Up to the end of'), sel('bgto', monthOptions(), bgTo(), { on: 'bgto' }))}</div>
    ${tiles(rows)}
    <section class="panel">
      <header class="ph">
        <h2>${[until, centreName()].filter(Boolean).join(' · ')}</h2>
        <button class="btn sm" data-a="bgcmpcsv">${ico('sheet', 15)}Excel</button>
      </header>
      ${tbl(
        [
          { h: L('الحساب', 'Account'), f: ({ a }) => accLabel(a.code) },
          { h: L('الموازنة', 'Budget'), n: true, f: (row) => M(row.bud) },
          { h: L('الفعلي', 'Actual'), n: true, f: (row) => M(row.act) },
          { h: L('الانحراف', 'Variance'), n: true, f: (row) => toned(row.fav, withSign(row.varc)) },
          {
            h: '%',
            n: true,
            f: (row) => row.pct !== undefined && toned(row.fav, `${withSign(row.pct, 1)}%`),
          },
          { h: '', minor: 1, f: bar },
        ],
        rows,
        { emptyT: L('لا توجد أرقام', 'No figures') },
      )}
    </section>
  `;
}

/**
 * Holds plain numbers where the screen has formatted text. A row without a percentage gets an
 * empty cell, while a percentage of zero stays a zero.
 */
function comparisonSheet(): SheetSpec {
  // Read once, so that the title, the file name and the rows speak of the same month.
  const month = bgTo();
  return {
    title: L('الفعلي مقابل الموازنة حتى ', 'Actual vs budget to ') + monLabel(month, true),
    sub: centreName(),
    file: `budget-vs-actual-${month}`,
    cols: [
      { h: L('الرمز', 'Code'), t: 'text' },
      { h: L('الحساب', 'Account'), t: 'text' },
      { h: L('الموازنة', 'Budget'), t: 'money' },
      { h: L('الفعلي', 'Actual'), t: 'money' },
      { h: L('الانحراف', 'Variance'), t: 'money' },
      { h: '%', t: 'qty' },
    ],
    rows: bgCompare(bgFy(), month, bgCc()).map(({ a, bud, act, varc, pct }) => ({
      cells: [a.code, nm(a), bud, act, varc, pct === undefined ? '' : r2(pct)],
    })),
  };
}

/**
 * Hands over the function itself, not a finished sheet, so the choices are read when exportExcel()
 * calls it.
 */
export const exportComparison = (): Promise<boolean> => exportExcel(comparisonSheet);
