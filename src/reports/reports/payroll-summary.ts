/*
 * Summarises the payroll runs of a period, one row per run, and registers the result as the report
 * 'pay'. payrollMonths picks and weighs the runs; payrollReport puts its rows in a table with
 * totals and in a CSV. The weight comes from periodCount, and a run with weight 0 in the period is
 * left out.
 */
import { html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { periodCount } from '../../ledger/balances/period-count.ts';
import { localTerms } from '../../ledger/countries.ts';
import { monLabel } from '../../ledger/dates.ts';
import { r2, sum } from '../../ledger/money.ts';
import { payrollTotals, staffOf } from '../../ledger/payroll/payroll.ts';
import { M } from '../../shell/cells.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { type DatedOptions, dateBar, periodText, REP, type ReportResult, reportData } from '../catalogue.ts';
import type { Period } from '../periods.ts';

interface MonthOfPay {
  month: string;
  /**
   * A plain head count, which stays positive in a row whose amounts are taken back.
   */
  staff: number;
  basic: number;
  allowances: number;
  gross: number;
  gosiEe: number;
  gosiEr: number;
  net: number;
}

/** The payroll runs that were posted in a period, in order of month. One that was cancelled in a later period is taken back there. */
export const payrollMonths = (period: Period): MonthOfPay[] =>
  S.payrolls
    .map((run) => ({ run, count: periodCount(run, period) }))
    .filter(({ count }) => count)
    .sort((a, b) => (a.run.period < b.run.period ? -1 : 1))
    .map(({ run, count }) => {
      // The three kinds of allowance are added and rounded into one amount before the weight is
      // applied.
      const { basic, housing, transport, other, gross, gosiEe, gosiEr, net } = payrollTotals(run);
      const amounts = { basic, allowances: r2(housing + transport + other), gross, gosiEe, gosiEr, net };
      // The weight multiplies the amounts but not the staff: with a count of -1, a basic of 5000
      // becomes -5000 and a staff of 4 stays 4. An amount added to this object gets the weight
      // too.
      for (const name of Object.keys(amounts) as (keyof typeof amounts)[]) amounts[name] *= count;
      return { month: run.period, staff: staffOf(run), ...amounts };
    });

function payrollReport(options: DatedOptions): ReportResult {
  const rows = payrollMonths(options);
  // The month is text and can't be summed, so the type excludes it. The footer leaves the staff
  // cell empty, because adding the runs would count the same people again.
  const total = (key: Exclude<keyof MonthOfPay, 'month'>) => M(sum(rows, (row) => row[key]));
  return {
    title: L('ملخص الرواتب', 'Payroll summary'),
    period: periodText(options),
    bar: dateBar(options),
    body: tbl(
      [
        { h: L('الشهر', 'Month'), f: (row) => monLabel(row.month, true) },
        { h: L('الموظفون', 'Staff'), n: true, f: (row) => html`<span class="num">${row.staff}</span>` },
        { h: L('الأساسي', 'Basic'), n: true, f: (row) => M(row.basic) },
        { h: L('البدلات', 'Allowances'), n: true, f: (row) => M(row.allowances) },
        { h: L('الإجمالي', 'Gross'), n: true, f: (row) => M(row.gross) },
        { h: L('تأمينات الموظف', localTerms('GOSI ee')), n: true, f: (row) => M(row.gosiEe) },
        { h: L('تأمينات الشركة', localTerms('GOSI er')), n: true, f: (row) => M(row.gosiEr) },
        { h: L('الصافي', 'Net'), n: true, f: (row) => html`<b>${M(row.net)}</b>` },
      ],
      rows,
      {
        foot: [
          L('الإجمالي', 'Total'),
          '',
          total('basic'),
          total('allowances'),
          total('gross'),
          total('gosiEe'),
          total('gosiEr'),
          total('net'),
        ],
      },
    ),
    csv: reportData('payroll-summary.csv', rows, {
      // The month is exported as the run has it, without monLabel. Basic and allowances are
      // columns of the screen table only.
      month: (row) => row.month,
      staff: (row) => row.staff,
      gross: (row) => row.gross,
      gosi_ee: (row) => row.gosiEe,
      gosi_er: (row) => row.gosiEr,
      net: (row) => row.net,
    }),
  };
}

export function install(): void {
  REP['pay'] = payrollReport;
}
