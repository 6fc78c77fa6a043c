import { ymAdd, ymOf } from '../../ledger/dates.ts';
import type { CompanyData, Employee } from '../../ledger/records.ts';
import { dow, mins, roundHours } from '../basics.rules.ts';
import { type EffectiveShift, shiftOf } from '../leave/leave.rules.ts';
import { attDays, attRec, type DayStatus, NIGHT } from './attendance.rules.ts';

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
  fewest = 2,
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
  const dates = [...counts].filter(([, { found, present }]) => found >= fewest && found > 2 * present).map(([date]) => date);
  return { dates, people };
}

const isAssumed = (day: DayStatus): boolean => day.st === 'A' && !!day.auto;

/**
 * The missing records that count as absence, though hardly anybody was absent: a holiday or a clock file was forgotten, or a manager
 * never clocks in.
 */
export const missingRecords = (months: Months): CommonDays =>
  commonDays(months, isAssumed, (recorded) => recorded.length > 0 && recorded.every(isAssumed));

const isUnmarked = (day: DayStatus): boolean => day.st === '';

interface Lacked {
  /** The past days without a record, but those that most employees lack, and weekdays on which the employee never works. */
  unmarked: string[];
  /** Those of them on which the employee may have been absent. */
  absent: string[];
}

/** The days that each employee lacks, if there are usually records. */
function daysLacked(months: Months, today: string): Map<Employee, Lacked> {
  const common = commonDays(months, isUnmarked, (recorded) => !recorded.length).dates;
  const lacked = new Map<Employee, Lacked>();
  for (const [employee, month] of months) {
    // Leave, holidays and days before the hire date say nothing about the usual days off.
    const days = [...month].filter(([date, { st }]) => date < today && ['P', 'W', ''].includes(st) && !common.includes(date));
    const present = days.flatMap(([date, { st }]) => (st === 'P' ? date : []));
    const weekdays = new Set(present.map(dow));
    const unmarked = days.flatMap(([date, day]) => (isUnmarked(day) && weekdays.has(dow(date)) ? date : []));
    if (unmarked.length >= present.length) continue;
    // How many more of each weekday were worked than free.
    const balance = [0, 0, 0, 0, 0, 0, 0];
    for (const [date, { st }] of days) balance[dow(date)] = (balance[dow(date)] ?? 0) + (st === 'P' ? 1 : -1);
    const isWorkday = (date: string): boolean => (balance[dow(date)] ?? 0) >= 0;
    const absent = unmarked.filter(isWorkday);
    // Days off that were swapped with colleagues. Overtime on a day off is no swap.
    const swapped = days.filter(([date, day]) => day.st === 'P' && !day.ot && !isWorkday(date));
    lacked.set(employee, { unmarked, absent: absent.length > swapped.length ? absent : [] });
  }
  return lacked;
}

/**
 * The days without a record on which single employees may have been absent. Nobody is named where most lack such days, or a third
 * did in the month before, which was paid: they work at home, or their days off rotate. So may those who lacked several then.
 */
export function unmarkedDays(d: CompanyData, months: Months, period: string, today: string): { emp: string; dates: string[] }[] {
  const countOf = (lacked: Map<Employee, Lacked>): number =>
    [...lacked.values()].filter(({ unmarked }) => unmarked.length).length;
  const lacked = daysLacked(months, today);
  const count = countOf(lacked);
  if (!count || 3 * count >= 2 * lacked.size) return [];
  const before = daysLacked(daysByEmployee(d, [...months.keys()], ymAdd(period, -1), today), today);
  const countBefore = countOf(before);
  if (countBefore > 1 && 3 * countBefore >= before.size) return [];
  const isUsual = (employee: Employee): boolean => (before.get(employee)?.unmarked.length ?? 0) > 1;
  return [...lacked].flatMap(([employee, { absent }]) =>
    absent.length && !isUsual(employee) ? { emp: employee.id, dates: absent } : [],
  );
}

/** In minutes. */
const SHORT_DAY = 30;

const isShort = (day: DayStatus): boolean => day.st === 'P' && day.late + day.early >= SHORT_DAY;

const isShortMonth = (recorded: readonly DayStatus[]): boolean =>
  recorded.filter(isShort).length > Math.max(4, recorded.length / 2);

/**
 * Days with so much lateness and early leaving that other working hours may have applied, such as those of Ramadan. In a small shop,
 * two often come late on the same day, but hardly leave early.
 */
export function shortDays(months: Months): CommonDays {
  const { dates, people } = commonDays(months, (day) => day.st === 'P' && day.early >= SHORT_DAY, isShortMonth);
  const late = commonDays(months, isShort, isShortMonth, 3);
  return { dates: [...new Set([...dates, ...late.dates])].sort(), people };
}

/** In minutes. Leaving a little later is no overtime. */
const SHORTEST_OVERTIME = 30;

/**
 * Whether somebody usually works on the weekday of a date: at least as often as not, as far as the month has come, or on two such days
 * of the month before. Companies that work six days, or every second Saturday, often leave the settings at five.
 */
function usuallyWorks(d: CompanyData, employee: Employee, days: ReadonlyMap<string, DayStatus>, date: string): boolean {
  const weekday = dow(date);
  const before = ymAdd(ymOf(date), -1);
  const earlier = Object.entries(attRec(d, employee.id, before)?.days ?? {});
  if (earlier.filter(([day, { in: came, ot }]) => came && !ot && dow(`${before}-${day}`) === weekday).length >= 2) return true;

  const latest = [...days].findLast(([, { st }]) => st === 'P')?.[0] ?? '';
  const found = [...days].filter(([other]) => other <= latest && dow(other) === weekday).map(([, { st }]) => st);
  return found.filter((st) => st === 'P').length >= found.filter((st) => st === 'W').length;
}

/**
 * The hours of overtime without approval in a month, or on one day of it: those after the end of the shift, less the time that somebody
 * came late, and all hours on holidays and rest days.
 */
export function hoursStayed(d: CompanyData, employee: Employee, days: ReadonlyMap<string, DayStatus>, only?: string): number {
  let total = 0;
  let shift: EffectiveShift | undefined;
  for (const [date, day] of days) {
    if (day.st !== 'P' || day.ot || !day.in || !day.out || (only && date !== only)) continue;
    if (!shift || (shift.to && date > shift.to)) shift = shiftOf(d, employee, date);
    const [came = 0, out = 0, start = 0, end = 0] = [day.in, day.out, shift.start, shift.end].map(mins);
    const isNextDay = out < came;
    const left = isNextDay ? out + 1440 : out;
    const isOff = day.off === 'H' || (day.off === 'W' && !usuallyWorks(d, employee, days, date));
    // Shifts can't be entered past midnight, so the end of a night isn't known. A clock-in after the shift belongs to a colleague's.
    const isUnknown = isNextDay && (start >= NIGHT || shift.end === '23:59' || came >= end);
    const after = isUnknown ? 0 : Math.min(left - end, left - came - (end - start));
    const minutes = isOff ? left - came : after;
    if (minutes >= SHORTEST_OVERTIME) total += minutes / 60;
  }
  return roundHours(total);
}
