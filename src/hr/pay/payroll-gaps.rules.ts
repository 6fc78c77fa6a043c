import { localTime, monthEnd, ymOf } from '../../ledger/dates.ts';
import { byId } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import { payTax } from '../../ledger/payroll/income-tax.ts';
import { calcPayLine, empActiveIn } from '../../ledger/payroll/payroll.ts';
import type { CompanyData, Employee, PayLine, PayrollRun } from '../../ledger/records.ts';
import { wage } from '../basics.rules.ts';
import { leavesWithoutPay } from '../leave/leave.rules.ts';
import type { FinalSettlement, Leave, Loan, PayItem } from '../records.rules.ts';
import { loansDue, loansLeft, payAdj } from './pay.rules.ts';
import { daysForPayroll, daysPaid } from './salary-days.rules.ts';
import { draftOf, type UnpaidWork, unpaidWork } from './unpaid-work.rules.ts';

/**
 * What happened after a payroll draft was prepared, and is not in it: pay items, absence and leave, advances, final
 * settlements, changes of salaries.
 */

type Run = Readonly<PayrollRun>;

/** The pay items, the leaves without pay and the insurance rates that a run with these lines takes in. */
export function takenIn(d: CompanyData, { period, lines }: Run): Required<Pick<PayrollRun, 'items' | 'leaves' | 'rates'>> {
  const paid = new Set(lines.map(({ emp }) => emp));
  return {
    items: d.payItems.filter((item) => item.period === period && paid.has(item.emp)).map(({ id }) => id),
    leaves: [...paid].flatMap((id) => leavesWithoutPay(d, id, `${period}-01`, monthEnd(period)).map(({ leave }) => leave.id)),
    rates: ratesOf(d),
  };
}

/** Runs from before this was recorded have taken in all items of their employees. */
export const hasItem = ({ items, lines }: Run, { id, emp }: PayItem): boolean =>
  items ? items.includes(id) : lines.some((line) => line.emp === emp);

export interface PayrollGaps extends UnpaidWork {
  items: PayItem[];
  /** Advances with an instalment due of which nothing is deducted. */
  loans: Loan[];
  /** Number of items in the run that were deleted since. */
  deleted: number;
  /** Employees who are paid the whole month, though their employment now covers a part of it. */
  partMonth: string[];
  /** Employees whose salary, insurance, tax, project, attendance or leave has changed. */
  changed: string[];
  /** Employees whose salary was changed after the month, with the one they were paid before. */
  raised: { line: PayLine; before: number }[];
  /** Employees of the month who are not in the run. */
  missing: string[];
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
  const left = loansLeft(d);
  return d.loans.find((loan) => deducted.some(({ id, amt }) => id === loan.id && (!loan.disb || amt > (left.get(loan.id) ?? 0))));
};

/** Insurance rates as text. New ones change the insurance of everybody, which is no correction of an earlier draft. */
const ratesOf = ({ settings }: CompanyData): string => JSON.stringify(settings.gosi);

/** What a line takes over from the employee's record, and from the month's attendance and leave. */
const AMOUNTS = ['basic', 'housing', 'transport', 'other', 'ot', 'proDed', 'absDed', 'lateDed', 'lvDed'] as const;

/** A test whether a line of the run would pay something else for the same pay items today, or be charged otherwise. */
function changedSince(d: CompanyData, { period, rates }: Run): (line: PayLine, employee: Employee) => boolean {
  const hasSameRates = rates === ratesOf(d);
  return (line, employee) => {
    const now = calcPayLine(employee, 0, period);
    if (AMOUNTS.some((part) => r2((now[part] ?? 0) - (line[part] ?? 0)) !== 0)) return true;
    if (hasSameRates && (now.gosiEe !== line.gosiEe || now.gosiEr !== line.gosiEr)) return true;
    const tax = payTax(employee, line.gross, line.gosiEe);
    // Lines of earlier releases may lack some of these fields.
    const { itax, proj = now.proj, cc = now.cc } = line;
    return (itax ?? tax) !== tax || proj !== now.proj || cc !== now.cc;
  };
}

/**
 * The lines of a month that is over whose salary was changed only afterwards. Salaries that also differ between the two payrolls
 * before are entered anew each month, and left out.
 */
function raisedSince(d: CompanyData, { period, lines }: Run, today: string): PayrollGaps['raised'] {
  if (period >= ymOf(today)) return [];
  const earlier = d.payrolls.filter((run) => run.status !== 'draft' && run.period <= period);
  const paid = earlier.sort((a, b) => (a.period < b.period ? -1 : 1)).flatMap((run) => run.lines);
  const wages = new Map<string, number[]>();
  for (const line of paid) wages.set(line.emp, [wage(line), ...(wages.get(line.emp) ?? [])].slice(0, 2));
  const edits = d.audit.filter(({ act, what }) => act === 'edit' && what === 'employee');
  const editedOn = new Map(edits.map(({ ref, at }) => [ref, localTime(at).slice(0, 10)]));
  return lines.flatMap((line) => {
    const [before = wage(line), previous = before] = wages.get(line.emp) ?? [];
    const edited = editedOn.get(byId(d.employees, line.emp)?.code ?? '');
    return before === wage(line) || before !== previous || (edited && edited <= monthEnd(period)) ? [] : { line, before };
  });
}

/** A leave that the run deducts, though it was cancelled since. */
export const cancelledLeave = (d: CompanyData, { leaves = [] }: Run): Leave | undefined =>
  d.leaves.find(({ id, status }) => status === 'cancelled' && leaves.includes(id));

export function payrollGaps(d: CompanyData, run: Run, today: string): PayrollGaps {
  const { period, lines } = run;
  const lineOf = new Map(lines.map((line) => [line.emp, line]));
  const present = new Set(d.payItems.map(({ id }) => id));
  const left = loansLeft(d);
  const hasChanged = changedSince(d, run);
  // Nothing can be deducted from a line without pay.
  const due = lines.flatMap(({ emp, net, loans = [] }) =>
    net <= 0 ? [] : loansDue(d, emp, period, left).filter(({ id }) => !loans.some((loan) => loan.id === id)),
  );
  const idsOf = (test: (employee: Employee, line: PayLine | undefined) => boolean): string[] =>
    d.employees.filter((employee) => test(employee, lineOf.get(employee.id))).map(({ id }) => id);
  const partMonth = idsOf((employee, line) => {
    const end = draftOf(d, employee.id)?.date ?? employee.end ?? '';
    return !!line && !line.proDed && payAdj(d, { ...employee, end }, period, {}).proDed > 0;
  });
  return {
    items: d.payItems.filter((item) => item.period === period && !hasItem(run, item)),
    loans: d.loans.filter(({ id }) => due.some((loan) => loan.id === id)),
    deleted: (run.items ?? []).filter((id) => !present.has(id)).length,
    partMonth,
    changed: idsOf((employee, line) => !!line && !partMonth.includes(employee.id) && hasChanged(line, employee)),
    raised: raisedSince(d, run, today),
    missing: idsOf((employee, line) => !line && empActiveIn(employee, period)),
    settlements: paidTwice(d, run),
    ...unpaidWork(d, run, today),
  };
}
