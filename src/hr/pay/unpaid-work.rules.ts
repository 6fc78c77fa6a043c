import { monthEnd, ymAdd, ymOf } from '../../ledger/dates.ts';
import { sum } from '../../ledger/money.ts';
import type { CompanyData, Employee, PayrollRun } from '../../ledger/records.ts';
import { attRec, type DayStatus } from '../attendance/attendance.rules.ts';
import {
  type CommonDays,
  daysByEmployee,
  hoursStayed,
  type Months,
  missingRecords,
  shortDays,
  unmarkedDays,
} from '../attendance/attendance-gaps.rules.ts';
import { wage } from '../basics.rules.ts';
import type { FinalSettlement, PayItem } from '../records.rules.ts';
import { payAdj } from './pay.rules.ts';
import { daysForPayroll, settledDays } from './salary-days.rules.ts';

/** Work that no payroll pays, because of what is recorded or missing. */

export interface UnpaidWork {
  /** Overtime on days without presence, by employee. */
  overtime: { emp: string; dates: string[] }[];
  /** Hours after the end of the shift that nobody has approved, by employee. */
  stayed: { emp: string; hours: number }[];
  /** Missing records that are deducted as absence. */
  unrecorded: CommonDays;
  /** Days that are paid, though nothing is recorded for them, by employee. */
  unmarked: { emp: string; dates: string[] }[];
  /** Lateness and early leaving that wrong working hours may have caused. */
  short: CommonDays;
  /** Employees who left, or were deactivated, before they were paid for their last days. */
  leavers: { emp: string; lastDay: string }[];
  /** New employees whose first months were posted without them, and what they have earned then. */
  starters: { emp: string; amount: number }[];
}

/** Whether overtime of the day is left out by mistake. Somebody on leave or marked absent did none, whatever was planned. */
const lacksPresence = (day: DayStatus): boolean => ['H', 'W', ''].includes(day.st) || (day.st === 'A' && !!day.auto);

function unpaidOvertime(d: CompanyData, employee: Employee, period: string, days: Iterable<[string, DayStatus]>): string[] {
  const stored = attRec(d, employee.id, period)?.days ?? {};
  return [...days].filter(([date, day]) => stored[date.slice(8)]?.ot && lacksPresence(day)).map(([date]) => date);
}

/** The latest three posted payrolls before a month. */
const latestPosted = (d: CompanyData, before: string): PayrollRun[] =>
  d.payrolls
    .filter(({ status, period }) => status === 'posted' && period < before)
    .sort((a, b) => (a.period < b.period ? 1 : -1))
    .slice(0, 3);

const isOvertime = ({ type }: PayItem): boolean => type === 'ot';

export const draftOf = (d: CompanyData, id: string): FinalSettlement | undefined =>
  d.settlements.find(({ emp, status }) => emp === id && status === 'draft');

const daysOf = (d: CompanyData, { lines, period }: Readonly<PayrollRun>, today: string): Months => {
  const inRun = new Set(lines.map(({ emp }) => emp));
  const staff = d.employees.filter(({ id }) => inRun.has(id));
  return daysByEmployee(d, staff, period, today);
};

function unapproved(d: CompanyData, months: Months): UnpaidWork['stayed'] {
  const stayed = [...months].map(([employee, days]) => ({ emp: employee.id, hours: hoursStayed(d, employee, days) }));
  return stayed.filter(({ hours }) => hours > 0);
}

/** The employees of a run who stayed after the shift without approved hours. */
export const stayedUnpaid = (d: CompanyData, run: Readonly<PayrollRun>, today: string): string[] =>
  unapproved(d, daysOf(d, run, today)).map(({ emp }) => emp);

/**
 * The hours without approval that may have been forgotten. Employees whose hours the latest payrolls left unpaid aren't named
 * again. Nobody is named where these payrolls left hours unpaid and paid no overtime at all.
 */
function forgottenHours(d: CompanyData, months: Months, period: string): UnpaidWork['stayed'] {
  const runs = latestPosted(d, period);
  const before = new Set(runs.flatMap(({ stayed = [] }) => stayed));
  const paysHours = !before.size || runs.some(({ lines }) => lines.some(({ ot }) => ot));
  return unapproved(d, months).filter(({ emp }) => paysHours && !before.has(emp));
}

/** The last working day of somebody who was deactivated, as far as it was entered. */
function endOf(d: CompanyData, { id, end }: Employee, period: string, today: string): string | undefined {
  // A date ahead is the planned end of a contract.
  return end && (end <= monthEnd(period) || end <= today) ? end : draftOf(d, id)?.date;
}

/** Whether salary days up to the last one are left for the payroll, also when a draft settlement is posted. */
function hasUnpaidDays(d: CompanyData, employee: Employee, lastDay: string, period: string): boolean {
  const draft = draftOf(d, employee.id);
  const drafted = (draft && settledDays(draft).find(([month]) => month === period)?.[1]) ?? 0;
  return lastDay >= period && daysForPayroll(d, { ...employee, end: lastDay }, period) > drafted;
}

const hasLine = ({ lines }: Readonly<PayrollRun>, id: string): boolean => lines.some(({ emp }) => emp === id);

/** Who was paid for the month before or hired in this one, and was deactivated without a last working day. */
export function undatedLeavers(d: CompanyData, run: Readonly<PayrollRun>, today: string): Employee[] {
  const { period } = run;
  const before = d.payrolls.find(({ status, period: month }) => status === 'posted' && month === ymAdd(period, -1));
  return d.employees.filter(
    (employee) =>
      employee.active === false &&
      (ymOf(employee.hire ?? '') === period || (before && hasLine(before, employee.id))) &&
      !hasLine(run, employee.id) &&
      !endOf(d, employee, period, today),
  );
}

/**
 * The months before whose posted payrolls lack an employee who started in the first of them. None once a payroll has paid the
 * employee.
 */
function monthsMissed(d: CompanyData, { id, hire = '', leaveOpenDate = '' }: Employee, before: string): string[] {
  // With a balance of leave from before, somebody was paid elsewhere until then.
  if (leaveOpenDate > hire) return [];
  const since = d.payrolls.filter(({ status, period }) => status === 'posted' && period >= ymOf(hire) && period < before);
  const months = since.map(({ period }) => period);
  return months.includes(ymOf(hire)) && !since.some((run) => hasLine(run, id)) ? months : [];
}

/** Whether an employee joined after the payroll of the month before was posted, left in that month and is unpaid. */
function cameAndWent(d: CompanyData, employee: Employee, period: string): boolean {
  const { hire = '', end = '' } = employee;
  const month = ymAdd(period, -1);
  const isOfMonth = ymOf(hire) === month && ymOf(end) === month;
  return isOfMonth && monthsMissed(d, employee, period).length > 0 && hasUnpaidDays(d, employee, end, month);
}

export function unpaidWork(d: CompanyData, run: Readonly<PayrollRun>, today: string): UnpaidWork {
  const { period } = run;
  const earned = d.payItems.filter((item) => item.period === period && item.kind === 'earn');
  const hasItem = (id: string, test: (item: PayItem) => boolean): boolean => earned.some((item) => item.emp === id && test(item));

  const months = daysOf(d, run, today);
  // Owners may have a record without pay.
  const paid = new Map([...months].filter(([employee]) => wage(employee) > 0));
  const work: UnpaidWork = {
    overtime: [],
    stayed: forgottenHours(d, months, period).filter(({ emp }) => !hasItem(emp, isOvertime)),
    unrecorded: missingRecords(paid),
    unmarked: unmarkedDays(d, paid, period, today),
    short: shortDays(paid),
    leavers: [],
    starters: [],
  };
  for (const employee of d.employees) {
    const emp = employee.id;
    const days = months.get(employee);
    if (days) {
      const dates = unpaidOvertime(d, employee, period, days);
      if (dates.length && !hasItem(emp, isOvertime)) work.overtime.push({ emp, dates });
      const amount = sum(monthsMissed(d, employee, period), (month) => wage(employee) - payAdj(d, employee, month, {}).proDed);
      // The amount may have been rounded, or calculated by other days than 30 a month.
      const paysIt = (item: PayItem): boolean => Math.abs(item.amount - amount) < (item.type === 'other' ? amount / 2 : 1);
      if (amount > 0 && !hasItem(emp, paysIt)) work.starters.push({ emp, amount });
    } else if (cameAndWent(d, employee, period)) {
      work.leavers.push({ emp, lastDay: employee.end as string });
    } else if (employee.active === false) {
      const lastDay = endOf(d, employee, period, today);
      if (lastDay && hasUnpaidDays(d, employee, lastDay, period)) work.leavers.push({ emp, lastDay });
    }
  }
  return work;
}
