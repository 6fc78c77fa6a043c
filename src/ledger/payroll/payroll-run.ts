import { keep } from '../../kernel/atomic.ts';
import { operation } from '../../kernel/operation.ts';
import { readOnce } from '../../kernel/read-once.ts';
import { S } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { balMap, signed } from '../balances/balances.ts';
import { booksOf, joined } from '../books.ts';
import { todayISO, ymAdd, ymOf } from '../dates.ts';
import { payrollRun } from '../lookups.ts';
import { r2 } from '../money.ts';
import { DUES, type Due, paidOf } from '../posting/dues.ts';
import type { PayLine, PayrollRun } from '../records.ts';
import { netPay, payrollTotals } from './payroll.ts';

/** Changes to a payroll run before it is posted, and payments of it afterwards. */

/** The next month to run: the one before when it was left out, else the current one or the first later one without a run. */
export function nextPayrollMonth(): string {
  const taken = new Set(S.payrolls.filter((run) => run.status !== 'cancelled').map((run) => run.period));
  let month = ymOf(todayISO());
  const before = ymAdd(month, -1);
  if (!taken.has(before) && taken.has(ymAdd(before, -1))) return before;
  for (let n = 0; n < 24 && taken.has(month); n++) month = ymAdd(month, 1);
  return month;
}

/** Deductions can be changed until the run is posted or sent for approval. */
export const isOpenDraft = (run: Readonly<PayrollRun>): boolean => run.status === 'draft' && !run.pending;

/** Sets the deduction from an employee's pay, such as the instalment of an advance. */
export const setDeduction = operation('setDeduction', (runId: string, employee: string, amount: number): PayLine => {
  const run = payrollRun(runId);
  const line = run?.lines.find((line) => line.emp === employee);
  if (!run || !line) fail('المسير غير موجود', 'Payroll not found');
  if (!isOpenDraft(run)) fail('المسير ليس مسودة', 'Payroll is not a draft');
  if (amount < 0) fail('الاستقطاع لا يكون سالباً', 'A deduction cannot be negative');

  keep(run);
  keep(line).ded = r2(amount);
  line.net = netPay(line);
  return line;
});

/** The deductions of a line for absence, lateness, leave and penalties. */
export const daysDeducted = (line: Partial<PayLine>): number =>
  r2((line.proDed ?? 0) + (line.absDed ?? 0) + (line.lateDed ?? 0) + (line.lvDed ?? 0) + (line.pen ?? 0));

/** Overtime and extra pay of a line. */
export const extraPay = (line: Partial<PayLine>): number => r2((line.ot ?? 0) + (line.add ?? 0));

/** The amount paid for a run's net salaries by payments that are linked to the run. */
export const prPaid = (run: Readonly<PayrollRun>): number => paidOf('payroll', run.id);

export interface PayrollOwed {
  salaries: number;
  insurance: number;
  /** Income tax that was withheld from pay. */
  tax: number;
}

const OWED_AS = { salaries: 'payroll', insurance: 'gosiFor' } as const satisfies Partial<Record<keyof PayrollOwed, Due>>;

/**
 * The amounts still to be paid for all runs, by their ids. They never add up to more than the balance of the liability
 * account, so payments without a link to a run, such as those from a bank statement, settle the oldest runs.
 */
export const payrollsOwed = readOnce((): ReadonlyMap<string, Readonly<PayrollOwed>> => {
  const books = booksOf(S);
  const balances = balMap();
  const owed = new Map(S.payrolls.map(({ id }): [string, PayrollOwed] => [id, { salaries: 0, insurance: 0, tax: 0 }]));
  const latestFirst = S.payrolls.toSorted((a, b) => (a.period < b.period ? 1 : -1));
  const share = (name: keyof PayrollOwed, account: string, openOf: (run: PayrollRun) => number): void => {
    let left = signed(account, balances.get(account));
    for (const run of latestFirst) {
      const amount = Math.max(0, r2(Math.min(openOf(run), left)));
      (owed.get(run.id) as PayrollOwed)[name] = amount;
      left = r2(left - amount);
    }
  };
  for (const name of ['salaries', 'insurance'] as const) {
    const due = OWED_AS[name];
    const account = DUES[due].account('', books);
    share(name, account, ({ id }) => DUES[due].owed(id, books) - books.sum('paid', joined(due, id, account)));
  }
  share('tax', books.role('itax_pay') ?? '', (run) => (run.status === 'posted' ? payrollTotals(run).itax : 0));
  return owed;
});

/** The amounts still to be paid for one run. For many runs, call `payrollsOwed` once. */
export const payrollOwed = ({ id }: Readonly<PayrollRun>): PayrollOwed =>
  payrollsOwed().get(id) ?? { salaries: 0, insurance: 0, tax: 0 };
