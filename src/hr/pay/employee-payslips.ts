/*
 * Adds a tab to the employee file that lists the employee's lines from posted payrolls, latest
 * month first. Each row joins a payroll run with one of its lines, and its print buttons get the
 * run id and the employee id joined by a bar.
 */
import { printBtns } from '../../documents/places.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { localTerms } from '../../ledger/countries.ts';
import { monLabel } from '../../ledger/dates.ts';
import { r2 } from '../../ledger/money.ts';
import type { Employee } from '../../ledger/records.ts';
import { M } from '../../shell/cells.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { FILE_TABS } from '../employee-file.ts';

/** The payslips in the file of an employee. */

function payslipsTab({ id }: Employee): Html {
  // The run is kept beside the line because the month and number are on the run and the amounts on
  // the line.
  const slips = S.payrolls
    .filter(({ status }) => status === 'posted')
    .flatMap((run) => run.lines.filter(({ emp }) => emp === id).map((line) => ({ run, line })))
    .sort((a, b) => (a.run.period < b.run.period ? 1 : -1));
  // The deductions column adds income tax to the line's other deductions: ded 200 and itax 50 show
  // as 250. gosiEe has its own column and isn't part of that figure.
  return tbl(
    [
      {
        h: L('الشهر', 'Month'),
        f: ({ run }) => html`
          <b>${monLabel(run.period, true)}</b>
          <span class="s num">${run.no}</span>
        `,
      },
      { h: L('الإجمالي', 'Gross'), n: true, f: ({ line }) => M(line.gross) },
      { h: L('التأمينات', localTerms('GOSI')), n: true, f: ({ line }) => M(line.gosiEe) },
      { h: L('الاستقطاعات', 'Deductions'), n: true, f: ({ line }) => M(r2(line.ded + line.itax)) },
      { h: L('الصافي', 'Net'), n: true, f: ({ line }) => html`<b>${M(line.net)}</b>` },
      { h: '', f: ({ run }) => html`<div class="row">${printBtns('payslip', `${run.id}|${id}`)}</div>` },
    ],
    slips,
    { rowCls: () => 'ctl', emptyT: L('لا توجد رواتب مرحّلة لهذا الموظف', 'No posted payroll for this employee') },
  );
}

export function install(): void {
  FILE_TABS.add({ pay: payslipsTab });
}
