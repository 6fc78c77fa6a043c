import type { CompanyData, Employee } from '../../ledger/records.ts';
import { dow, mins, roundHours } from '../basics.rules.ts';
import { type EffectiveShift, shiftOf } from '../leave/leave.rules.ts';
import { attDays, type DayStatus } from './attendance.rules.ts';

/** What may change the pay of a month by mistake: missing records, wrong working hours, overtime without approval. */

/** Days that cost pay, but are rarely the employees' own fault. */
export interface CommonDays {
  /** Days that concern most employees. */
  dates: string[];
  /** Employees whom most of the month or all of it concerns. */
  people: Employee[];
}

/** The days of a month by employee. */
export type Months = ReadonlyMap<Employee, ReadonlyMap<string, DayStatus>>;

export const daysByEmployee = (d: CompanyData, employees: readonly Employee[], period: string, today: string): Months =>
  new Map(employees.map((employee) => [employee, attDays(d, employee, period, today)]));

/** The days on which a test holds for most employees, without those who are named for their whole month. */
function commonDays(
  months: Months,
  test: (day: DayStatus) => boolean,
  isNamed: (recorded: readonly DayStatus[]) => boolean,
): CommonDays {
  const people: Employee[] = [];
  const counts = new Map<string, { found: number; present: number }>();
  for (const [employee, days] of months) {
    const recorded = [...days.values()].filter((day) => day.st === 'P' || day.st === 'A');
    if (isNamed(recorded)) {
      people.push(employee);
      continue;
    }
    for (const [date, day] of days) {
      const count = counts.get(date) ?? { found: 0, present: 0 };
      if (test(day)) count.found++;
      else if (day.st === 'P') count.present++;
      counts.set(date, count);
    }
  }
  const dates = [...counts].filter(([, { found, present }]) => found >= 2 && found > 2 * present).map(([date]) => date);
  return { dates, people };
}

const isAssumed = (day: DayStatus): boolean => day.st === 'A' && !!day.auto;

/**
 * The missing records that count as absence, though hardly anybody was absent: a holiday or a clock file was forgotten, or a manager
 * never clocks in.
 */
export const missingRecords = (months: Months): CommonDays =>
  commonDays(months, isAssumed, (recorded) => recorded.length > 0 && recorded.every(isAssumed));

/** In minutes. */
const SHORT_DAY = 30;

const isShort = (day: DayStatus): boolean => day.st === 'P' && day.late + day.early >= SHORT_DAY;

/**
 * Days with so much lateness and early leaving that other working hours may have applied, such as those of Ramadan. In a small shop,
 * two often come late on the same day, but hardly leave early.
 */
export const shortDays = (months: Months): CommonDays =>
  commonDays(
    months,
    (day) => day.st === 'P' && day.early >= SHORT_DAY,
    (recorded) => recorded.filter(isShort).length > Math.max(4, recorded.length / 2),
  );

/** In minutes. Leaving a little later is no overtime. */
const SHORTEST_OVERTIME = 30;

/**
 * The hours for which somebody stayed after the end of the shift, on days without approved overtime. Who came late has made up
 * for it first.
 */
export function hoursStayed(d: CompanyData, employee: Employee, days: Iterable<[date: string, day: DayStatus]>): number {
  let total = 0;
  let shift: EffectiveShift | undefined;
  for (const [date, day] of days) {
    if (day.st !== 'P' || day.ot || !day.in) continue;
    if (!shift || (shift.to && date > shift.to)) shift = shiftOf(d, employee, date);
    if (day.out <= shift.end || shift.off.includes(dow(date))) continue;
    const [came = 0, left = 0, start = 0, end = 0] = [day.in, day.out, shift.start, shift.end].map(mins);
    const minutes = Math.min(left - end, left - came - (end - start));
    if (minutes >= SHORTEST_OVERTIME) total += minutes / 60;
  }
  return roundHours(total);
}
