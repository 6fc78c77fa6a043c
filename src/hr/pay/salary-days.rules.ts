import { addSum, joined, parted } from '../../ledger/books.ts';
import { daysBetween, monthEnd, ymAdd, ymOf } from '../../ledger/dates.ts';
import { groupedBy } from '../../ledger/groups.ts';
import { byId } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import type { CompanyData, Employee, PayLine } from '../../ledger/records.ts';
import { addBookRule } from '../../ledger/rules/book-rules.ts';
import '../collections.rules.ts';
import { attDays, attSum } from '../attendance/attendance.rules.ts';
import { leavesWithoutPay } from '../leave/leave.rules.ts';
import type { FinalSettlement } from '../records.rules.ts';

/** The salary days of a month. Payrolls and final settlements share them, so that no day is paid twice. */

type Employment = Pick<Employee, 'hire' | 'end'>;

/** A month is paid as 30 days, whatever its length. */
const MONTH = 30;

/** The days of a month on which somebody is employed. */
export function daysEmployed({ hire, end }: Employment, period: string): number {
  const [first, last] = [`${period}-01`, monthEnd(period)];
  const from = hire && hire > first ? hire : first;
  const to = end && end < last ? end : last;
  return to < from ? 0 : daysBetween(from, to) + 1;
}

/** The days for which somebody is paid in a month. */
export function payDays(employment: Employment, period: string): number {
  const days = daysEmployed(employment, period);
  return days === daysEmployed({}, period) ? MONTH : Math.min(MONTH, days);
}

/** The longest time of unpaid salaries that is spread over its months. */
const MOST_MONTHS = 24;

/** The salary days of a settlement by month: the last ones before the employment ended. */
export function settledDays({ date, salDays }: Pick<FinalSettlement, 'date' | 'salDays'>): [period: string, days: number][] {
  const months: [string, number][] = [];
  let left = salDays;
  for (let period = ymOf(date); left > 0 && months.length < MOST_MONTHS; period = ymAdd(period, -1)) {
    const days = payDays({ end: date }, period);
    months.push([period, Math.min(left, days)]);
    left -= Math.max(days, daysEmployed({ end: date }, period));
  }
  return months;
}

/** An amount of a payroll line in days of its salary. */
function inDays({ basic, housing, transport, other }: PayLine, amount: number): number {
  const wage = basic + housing + transport + other;
  return wage > 0 ? (MONTH * amount) / wage : 0;
}

/** The salary days that a payroll line pays, also when absence or a penalty has taken their pay. */
export function daysPaid(line: PayLine): number {
  const { basic, housing, transport, other, proDed = 0 } = line;
  return Math.round(inDays(line, basic + housing + transport + other - proDed));
}

const settlementsBy = groupedBy(({ emp }: FinalSettlement) => [emp]);

/** The salary days of a month that are left for its payroll. */
export function daysForPayroll(d: CompanyData, employee: Employee, period: string): number {
  const settlement = settlementsBy(d.settlements ?? [], employee.id).find(({ status }) => status === 'posted');
  const settled = (settlement && settledDays(settlement).find(([month]) => month === period)?.[1]) ?? 0;
  return settled >= daysEmployed(employee, period) ? 0 : payDays(employee, period) - settled;
}

/** The part of a payroll line's deduction for missing days that stands for days paid with the final settlement. */
export function settledPart(d: CompanyData, line: PayLine, period: string): { days: number; amount: number } {
  const { basic, housing, transport, other, proDed = 0 } = line;
  const employee = byId(d.employees, line.emp);
  const days = employee && proDed ? payDays(employee, period) - daysForPayroll(d, employee, period) : 0;
  if (!employee || days <= 0) return { days: 0, amount: 0 };
  const outside = ((basic + housing + transport + other) / MONTH) * (MONTH - payDays(employee, period));
  return { days, amount: Math.max(0, r2(proDed - outside)) };
}

const leaveUnpaid = (d: CompanyData, { id }: Employee, lastDay: string, period: string): number =>
  sum(leavesWithoutPay(d, id, `${period}-01`, lastDay), ({ days }) => days);

/** The days of a month up to a last working day that have no pay, for absence or leave. */
const daysUnpaid = (d: CompanyData, employee: Employee, lastDay: string, period: string): number =>
  attSum(d, { ...employee, active: true, end: lastDay }, period).absent + leaveUnpaid(d, employee, lastDay, period);

/**
 * The days of absence and unpaid leave that the salary days of a settlement include. Once the month's payroll is posted, it has
 * deducted them.
 */
export function unpaidIncluded(
  d: CompanyData,
  employee: Employee,
  { date, salDays }: Pick<FinalSettlement, 'date' | 'salDays'>,
  today: string,
): number {
  const period = ymOf(date);
  if (!salDays || d.payrolls.some((run) => run.status === 'posted' && run.period === period)) return 0;
  const days = [...attDays(d, { ...employee, active: true, end: date }, period, today).values()];
  const recorded = days.findLastIndex(({ st }) => st === 'P');
  // The clock file of the days after that may still be missing.
  const absent = days.filter((day, at) => day.st === 'A' && (!day.auto || at < recorded)).length;
  const unpaid = Math.round(absent + leaveUnpaid(d, employee, date, period));
  return salDays > payDays({ ...employee, end: date }, period) - unpaid ? unpaid : 0;
}

/** The salary days after a last working day that posted payrolls have paid already. */
export function daysOverpaid(d: CompanyData, employee: Employee, lastDay: string): number {
  const { id, hire = '' } = employee;
  const runs = d.payrolls.filter(({ status, period }) => status === 'posted' && period >= ymOf(lastDay));
  return sum(runs, ({ period, lines }) => {
    const line = lines.find(({ emp }) => emp === id);
    if (!line || line.gross <= 0) return 0;
    const after = daysPaid(line) - payDays({ hire, end: lastDay }, period);
    const deducted = inDays(line, (line.absDed ?? 0) + (line.lvDed ?? 0)) - daysUnpaid(d, employee, lastDay, period);
    return Math.max(0, after - Math.max(0, deducted));
  });
}

addSum('salary days settled', {
  *settlements(settlement) {
    if (settlement.status !== 'posted') return;
    for (const [period, days] of settledDays(settlement)) yield [joined(settlement.emp, period), days];
  },
});

addSum('salary days paid', {
  *payrolls({ status, period, lines }) {
    if (status === 'posted') for (const line of lines) yield [joined(line.emp, period), daysPaid(line)];
  },
});

addBookRule('salary days', {
  touches: {
    settlements: (settlement) => settledDays(settlement).map(([period]) => joined(settlement.emp, period)),
    payrolls: ({ period, lines }) => lines.map(({ emp }) => joined(emp, period)),
  },
  check(key, books) {
    const settled = books.sum('salary days settled', key);
    if (!settled) return undefined;
    const [id = '', period = ''] = parted(key);
    const employee = books.find('employees', id);
    const by = settled + books.sum('salary days paid', key) - payDays(employee ?? {}, period);
    if (by <= 0) return undefined;
    return {
      ar: `المسير والمخالصة يدفعان أيام راتب ${employee?.ar ?? ''} نفسها في ${period}`,
      en: `Payroll and settlement pay the same salary days of ${employee?.en || employee?.ar || 'the employee'} in ${period}`,
      by,
    };
  },
});
