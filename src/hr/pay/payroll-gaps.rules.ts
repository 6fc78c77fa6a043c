import type { CompanyData, PayrollRun } from '../../ledger/records.ts';
import type { FinalSettlement, Loan, PayItem } from '../records.rules.ts';
import { loanLeft, loansDue, payAdj } from './pay.rules.ts';
import { daysForPayroll, daysPaid } from './salary-days.rules.ts';

/** What happened after a payroll draft was prepared, and is not in it: pay items, advances, final settlements. */

type Run = Readonly<PayrollRun>;

/** The pay items that a run with these lines takes in. */
export const itemsTaken = ({ payItems }: CompanyData, { period, lines }: Run): string[] => {
  const paid = new Set(lines.map(({ emp }) => emp));
  return payItems.filter((item) => item.period === period && paid.has(item.emp)).map(({ id }) => id);
};

/** Runs from before this was recorded have taken in all items of their employees. */
export const hasItem = ({ items, lines }: Run, { id, emp }: PayItem): boolean =>
  items ? items.includes(id) : lines.some((line) => line.emp === emp);

export interface PayrollGaps {
  items: PayItem[];
  /** Advances with an instalment due of which nothing is deducted. */
  loans: Loan[];
  /** Number of items in the run that were deleted since. */
  deleted: number;
  /** Employees who are paid the whole month, though their employment now covers a part of it. */
  partMonth: string[];
  /** Final settlements that pay the same salary days. */
  settlements: FinalSettlement[];
}

/** The posted settlements whose salary days a run pays again: it was prepared before them. */
export const paidTwice = (d: CompanyData, { period, lines }: Run): FinalSettlement[] =>
  d.settlements.filter(({ emp, status, salDays }) => {
    if (status !== 'posted' || !(salDays > 0)) return false;
    const employee = d.employees.find(({ id }) => id === emp);
    return !!employee && lines.some((line) => line.emp === emp && daysPaid(line) > daysForPayroll(d, employee, period));
  });

/** An advance of which the run deducts more than is owed: it was recovered since, or its payment was cancelled. */
export const overdeducted = (d: CompanyData, run: Run): Loan | undefined => {
  const deducted = run.lines.flatMap(({ loans = [] }) => loans);
  return d.loans.find((loan) => deducted.some(({ id, amt }) => id === loan.id && (!loan.disb || amt > loanLeft(d, loan))));
};

export function payrollGaps(d: CompanyData, run: Run): PayrollGaps {
  // Nothing can be deducted from a line without pay.
  const due = run.lines.flatMap(({ emp, net, loans = [] }) =>
    net <= 0 ? [] : loansDue(d, emp, run.period).filter(({ id }) => !loans.some((loan) => loan.id === id)),
  );
  return {
    items: d.payItems.filter((item) => item.period === run.period && !hasItem(run, item)),
    loans: d.loans.filter(({ id }) => due.some((loan) => loan.id === id)),
    deleted: (run.items ?? []).filter((id) => !d.payItems.some((item) => item.id === id)).length,
    partMonth: d.employees
      .filter(
        (employee) =>
          payAdj(d, employee, run.period, {}).proDed > 0 && run.lines.some(({ emp, proDed }) => emp === employee.id && !proDed),
      )
      .map(({ id }) => id),
    settlements: paidTwice(d, run),
  };
}
