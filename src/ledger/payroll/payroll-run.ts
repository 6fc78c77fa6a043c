import { keep } from '../../kernel/atomic.ts';
import { operation } from '../../kernel/operation.ts';
import { S } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { todayISO, ymAdd, ymOf } from '../dates.ts';
import { payrollRun } from '../lookups.ts';
import { r2, sum } from '../money.ts';
import { paidOf } from '../posting/dues.ts';
import { payable } from '../posting/payroll-entry.ts';
import type { PayLine, PayrollRun } from '../records.ts';
import { netPay, payrollTotals } from './payroll.ts';

/** Changes to a payroll run before it is posted, and payments of it afterwards. */

/** The next month to run: the current one, or the first later one without a run. */
export function nextPayrollMonth(): string {
  const taken = new Set(S.payrolls.filter((run) => run.status !== 'cancelled').map((run) => run.period));
  let month = ymOf(todayISO());
  for (let n = 0; n < 24 && taken.has(month); n++) month = ymAdd(month, 1);
  return month;
}

/** Deductions can be changed until the run is posted or sent for approval. */
export const isOpenDraft = (run: Readonly<PayrollRun>): boolean => run.status === 'draft' && !run.pending;

/** Sets what is deducted from an employee's pay, such as the instalment of an advance. */
export const setDeduction = operation('setDeduction', (runId: string, employee: string, amount: number): PayLine => {
  const run = payrollRun(runId);
  const line = run?.lines.find((line) => line.emp === employee);
  if (!run || !line) fail('المسير غير موجود', 'Payroll not found');
  if (!isOpenDraft(run)) fail('المسير ليس مسودة', 'Payroll is not a draft');
  if (amount < 0) fail('الاستقطاع لا يكون سالباً', 'A deduction cannot be negative');

  keep(line).ded = r2(amount);
  line.net = netPay(line);
  return line;
});

/** The deductions of a line for absence, lateness, leave and penalties. */
export const daysDeducted = (line: Partial<PayLine>): number =>
  r2((line.proDed ?? 0) + (line.absDed ?? 0) + (line.lateDed ?? 0) + (line.lvDed ?? 0) + (line.pen ?? 0));

/** Overtime and extra pay of a line. */
export const extraPay = (line: Partial<PayLine>): number => r2((line.ot ?? 0) + (line.add ?? 0));

/** The amounts paid for a run's net salaries and its social insurance. */
export const prPaid = (run: Readonly<PayrollRun>): number => paidOf('payroll', run.id);
export const prGosiPaid = (run: Readonly<PayrollRun>): number => paidOf('gosiFor', run.id);

/** The amounts still to be paid for both. */
export function payrollOwed(run: Readonly<PayrollRun>, total = payrollTotals(run)): { salaries: number; insurance: number } {
  if (run.status !== 'posted') return { salaries: 0, insurance: 0 };
  return { salaries: r2(sum(run.lines, payable) - prPaid(run)), insurance: r2(total.gosiEe + total.gosiEr - prGosiPaid(run)) };
}
