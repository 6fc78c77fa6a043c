/*
 * Draws the list of payroll runs and, above it, a month field with the button that prepares a run.
 * Each run in S.payrolls becomes a row that carries its totals, so the amount columns read from
 * the row and don't calculate again. What is still owed comes from one map made for the whole
 * table, and the payment column looks each run up by its id.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { localTerms } from '../../ledger/countries.ts';
import { monLabel } from '../../ledger/dates.ts';
import { halfUnit, sum } from '../../ledger/money.ts';
import { payrollTotals, staffOf } from '../../ledger/payroll/payroll.ts';
import { nextPayrollMonth, type PayrollOwed, payrollsOwed } from '../../ledger/payroll/payroll-run.ts';
import { payable } from '../../ledger/posting/payroll-entry.ts';
import type { PayrollRun } from '../../ledger/records.ts';
import { M, pill } from '../../shell/cells.ts';
import { fld, inp } from '../../shell/fields.ts';
import { ico } from '../../shell/icons.ts';
import type { ViewResult } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';

/** The list of payroll runs. */

interface Row extends PayrollRun {
  total: ReturnType<typeof payrollTotals>;
}

/**
 * A waiting request changes the word only for a draft. A draft with a pending request reads
 * "pending", while a run in another status shows that status even if the field is still filled.
 */
export const runState = ({ status, pending }: Readonly<PayrollRun>): string =>
  status === 'draft' && pending ? 'pending' : status;

const monthCell = (row: Row): Html => html`
  ${monLabel(row.period, true)}
  ${row.no && html`<span class="s"><span class="num">${row.no}</span></span>`}
`;

/**
 * Runs that are not posted get false, which leaves the cell without a pill.
 */
function paidCell(row: Row, owed: ReadonlyMap<string, PayrollOwed>): Html | false {
  if (row.status !== 'posted') return false;
  // A posted run that has no entry in the map counts as owing 0, and so reads as paid on the next
  // line.
  const { salaries = 0 } = owed.get(row.id) ?? {};
  // Half a unit of tolerance keeps a rounding remainder from showing a settled run as open.
  if (salaries <= halfUnit()) return pill('paid');
  // Compares what is left with what the lines made payable. If the lines add up to 10,000 and
  // 4,000 is left, the run is partial; with all 10,000 left it is open.
  return salaries < sum(row.lines, payable) ? pill('partial') : pill('open');
}

/**
 * The default for owed is worked out once per call, so all rows share one map.
 */
const runsTable = (rows: readonly Row[], owed = payrollsOwed()): Html =>
  tbl(
    [
      { h: L('الشهر', 'Month'), f: monthCell },
      { h: L('الموظفون', 'Employees'), n: true, f: staffOf },
      { h: L('الإجمالي', 'Gross'), n: true, f: (row) => M(row.total.gross) },
      {
        h: L('التأمينات (موظف+شركة)', localTerms('GOSI (ee+er)')),
        n: true,
        f: (row) => M(row.total.gosiEe + row.total.gosiEr),
      },
      { h: L('الاستقطاعات', 'Deductions'), n: true, f: (row) => M(row.total.ded) },
      { h: L('صافي الرواتب', 'Net pay'), n: true, f: (row) => html`<b>${M(row.total.net)}</b>` },
      { h: L('السداد', 'Paid'), f: (row) => paidCell(row, owed) },
      { h: L('الحالة', 'Status'), f: (row) => pill(runState(row)) },
    ],
    rows,
    {
      click: 'prview',
      emptyT: L('لا توجد مسيرات بعد', 'No payroll runs yet'),
      empty: L('اختر الشهر ثم اضغط "إعداد المسير"', 'Choose the month, then "Prepare payroll"'),
    },
  );

export function runsList(): ViewResult {
  // The map step makes a new array of copies, so sorting it leaves the order of S.payrolls alone.
  // Later periods come first, compared as text.
  const rows = S.payrolls.map((run) => ({ ...run, total: payrollTotals(run) })).sort((a, b) => (a.period < b.period ? 1 : -1));
  return {
    body: html`
      <section class="panel">
        <header class="ph">
          <h2>${L('مسيرات الرواتب', 'Payroll runs')}</h2>
        </header>
        <div class="toolbar">
          ${fld(L('شهر', 'Month'), inp('pr_month', nextPayrollMonth(), { type: 'month' }))}
          <button class="btn primary" data-a="prnew">${L('إعداد المسير', 'Prepare payroll')}</button>
        </div>
        ${runsTable(rows)}
      </section>
    `,
    acts: html`
      <button class="btn" data-a="go" data-r="employees">
        ${ico('id', 16)}
        <span class="lbl">${L('الموظفون', 'Employees')}</span>
      </button>
    `,
  };
}
