import type { CompanyData, PayrollRun } from '../ledger/records.ts';
import { loansDue } from './pay.rules.ts';
import type { Loan, PayItem } from './records.rules.ts';

/** Pay items and advances that came after a payroll draft was prepared, and are not in it. */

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
}

export function payrollGaps(d: CompanyData, run: Run): PayrollGaps {
  const due = run.lines.flatMap(({ emp, loans = [] }) =>
    loansDue(d, emp, run.period).filter(({ id }) => !loans.some((loan) => loan.id === id)),
  );
  return {
    items: d.payItems.filter((item) => item.period === run.period && !hasItem(run, item)),
    loans: d.loans.filter(({ id }) => due.some((loan) => loan.id === id)),
    deleted: (run.items ?? []).filter((id) => !d.payItems.some((item) => item.id === id)).length,
  };
}
