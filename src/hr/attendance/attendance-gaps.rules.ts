import type { CompanyData, Employee } from '../../ledger/records.ts';
import { dow, mins, roundHours } from '../basics.rules.ts';
import { type EffectiveShift, shiftOf } from '../leave/leave.rules.ts';
import { attDays, type DayStatus } from './attendance.rules.ts';

/** Gaps in the attendance of a month that change the pay: missing records and overtime without approval. */

export interface MissingRecords {
  /** Days on which most employees have no record: a holiday or a clock file was forgotten. */
  dates: string[];
  /** Employees without any record in the month, such as managers who never clock in. */
  people: Employee[];
}

const isAssumed = (day: DayStatus): boolean => day.st === 'A' && !!day.auto;

/** The days of a month by employee. */
export type Months = ReadonlyMap<Employee, ReadonlyMap<string, DayStatus>>;

export const daysByEmployee = (d: CompanyData, employees: readonly Employee[], period: string, today: string): Months =>
  new Map(employees.map((employee) => [employee, attDays(d, employee, period, today)]));

/** The missing records that count as absence, though hardly anybody was absent. */
export function missingRecords(months: Months): MissingRecords {
  const people: Employee[] = [];
  const counts = new Map<string, { absent: number; present: number }>();
  for (const [employee, days] of months) {
    const recorded = [...days.values()].filter((day) => day.st === 'P' || day.st === 'A');
    if (recorded.length && recorded.every(isAssumed)) {
      people.push(employee);
      continue;
    }
    for (const [date, day] of days) {
      const count = counts.get(date) ?? { absent: 0, present: 0 };
      if (isAssumed(day)) count.absent++;
      if (day.st === 'P') count.present++;
      counts.set(date, count);
    }
  }
  const dates = [...counts].filter(([, { absent, present }]) => absent >= 2 && absent > 2 * present).map(([date]) => date);
  return { dates, people };
}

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
