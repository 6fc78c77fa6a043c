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

/** What is changed on a payroll run before it is posted, and paid of it afterwards. */

/** The month that waits for its run: this one, or the next without one. */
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

/** What absence, lateness, leave and penalties take off a line. */
export const daysDeducted = (line: Partial<PayLine>): number =>
  r2((line.proDed ?? 0) + (line.absDed ?? 0) + (line.lateDed ?? 0) + (line.lvDed ?? 0) + (line.pen ?? 0));

/** What overtime and extra pay add to a line. */
export const extraPay = (line: Partial<PayLine>): number => r2((line.ot ?? 0) + (line.add ?? 0));

/** What has been paid of a run's net salaries, and of its social insurance. */
export const prPaid = (run: Readonly<PayrollRun>): number => paidOf('payroll', run.id);
export const prGosiPaid = (run: Readonly<PayrollRun>): number => paidOf('gosiFor', run.id);

/** What is still to be paid of both. */
export function payrollOwed(run: Readonly<PayrollRun>, total = payrollTotals(run)): { salaries: number; insurance: number } {
  if (run.status !== 'posted') return { salaries: 0, insurance: 0 };
  return { salaries: r2(sum(run.lines, payable) - prPaid(run)), insurance: r2(total.gosiEe + total.gosiEr - prGosiPaid(run)) };
}
