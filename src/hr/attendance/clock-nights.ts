import { addDays, ymOf } from '../../ledger/dates.ts';
import type { CompanyData } from '../../ledger/records.ts';
import { emp as employeeOf, mins } from '../basics.rules.ts';
import { isOff, shiftOf } from '../leave/leave.rules.ts';
import { attRec, NIGHT, NOON } from './attendance.rules.ts';
import type { ClockDay, Punch } from './clock-shifts.ts';

/** The clock times of night shifts. Devices don't tell where a night begins, but the start of the employee's shift does. */

/** How many minutes before or after its start somebody may come to a night shift. */
const TOLERANCE = 2 * 60;
const MIDNIGHT = '00:00';
/** For a shift that starts at midnight, a clock-in from this time on belongs to the next day. */
const BEFORE_MIDNIGHT = '22:00';

/**
 * The minute at which the night shift of an employee begins. Nights are entered until late in the evening, as shifts end on their day;
 * those of restaurants begin in the afternoon.
 */
function nightOn(d: CompanyData, id: string, date: string): number | undefined {
  const employee = employeeOf(d, id);
  if (!employee) return undefined;
  const { start, end } = shiftOf(d, employee, date);
  const minute = mins(start) ?? NOON;
  return minute === 0 || (minute >= NOON && (end >= BEFORE_MIDNIGHT || end < start)) ? minute : undefined;
}

/** The times of an employee, with those marked at which a night begins or ends. */
export const withShift = (d: CompanyData, emp: string, punches: readonly Punch[]): Punch[] =>
  punches.map((punch) => {
    const next = addDays(punch.date, 1);
    if (punch.time >= BEFORE_MIDNIGHT && nightOn(d, emp, next) === 0)
      return { date: next, time: MIDNIGHT, way: 'in', night: 'begins' };
    const [time, start] = [mins(punch.time) ?? 0, nightOn(d, emp, punch.date)];
    // Who comes to a restaurant in the afternoon may leave again soon, which nobody does at night.
    const isAfternoon = !!start && start < NIGHT;
    if (start !== undefined && Math.abs(time - start) <= TOLERANCE)
      return isAfternoon ? { ...punch, way: punch.way ?? 'in' } : { ...punch, way: 'in', night: 'begins' };
    return start && time < (isAfternoon ? start - NOON : NOON) ? { ...punch, way: 'out', night: 'ends' } : punch;
  });

/** Whether somebody came before midnight and, as far as is known, left on the next day. */
const isBeforeMidnight = ({ in: came, out }: ClockDay): boolean => came >= BEFORE_MIDNIGHT && (!out || out < came);

/** For how many days before a file the books tell how its device writes them. */
const KNOWN_DAYS = 28;

/**
 * Whether clock-ins before midnight stand beside the day of their shift, and not beside the day before. Few people work on rest days, so
 * the reading with fewer of these is right. The days of earlier files count as well.
 */
function namesShiftDay(d: CompanyData, rows: readonly ClockDay[]): boolean {
  const came = rows.filter(isBeforeMidnight);
  const known = Array.from({ length: KNOWN_DAYS }, (_, days) => addDays(came[0]?.date ?? '', -days));
  const earlier = [...new Set(came.map(({ emp }) => emp))].flatMap((emp) =>
    known.flatMap((date) => {
      const time = attRec(d, emp, ymOf(date))?.days[date.slice(8)]?.in ?? '';
      return time === MIDNIGHT ? { emp, date: addDays(date, -1) } : time >= BEFORE_MIDNIGHT ? { emp, date } : [];
    }),
  );
  const restDays = (later: number): number =>
    [...earlier, ...came].filter(({ emp, date }) => isOff(d, addDays(date, later), employeeOf(d, emp))).length;
  return restDays(0) <= restDays(1);
}

/** The single times of a row for a whole day. */
export const timesOfNight = ({ date, in: came, out }: ClockDay): Punch[] =>
  [
    { date, time: came },
    { date: came && out < came ? addDays(date, 1) : date, time: out },
  ].filter(({ time }) => time);

/**
 * The rows for whole days to read as single times: at night, the first and the last time of a day are the end of one shift and the start
 * of the next.
 */
export function nightRows(d: CompanyData, rows: readonly ClockDay[]): Set<ClockDay> {
  const nights = new Set<ClockDay>();
  // Some devices write the end of a night beside its beginning, others the ends of two nights. Single rows may be corrected by hand.
  const isWhole = ({ in: came, out }: ClockDay): boolean => !!out && out < came;
  const isOfTwo = ({ emp, date, in: came, out }: ClockDay): boolean =>
    !!came && came < out && withShift(d, emp, [{ date, time: came }])[0]?.night === 'ends';
  const hasWholeNights = rows.filter(isWhole).length > rows.filter(isOfTwo).length;
  const fromMidnight: ClockDay[] = [];
  for (const row of rows) {
    const { emp, date, in: came, out } = row;
    const start = nightOn(d, emp, date);
    const isFromMidnight = start === 0 || nightOn(d, emp, addDays(date, 1)) === 0;
    if (hasWholeNights && !(isFromMidnight && came)) continue;
    const begins = (): boolean => withShift(d, emp, timesOfNight(row)).some(({ way }) => way === 'in');
    // Without the start of a night, two times of the same day are a long day.
    if (came && out > came && !begins()) continue;
    if (isFromMidnight) fromMidnight.push(row);
    else if (start) nights.add(row);
  }
  const isNamed = namesShiftDay(d, fromMidnight);
  for (const row of fromMidnight) if (!isNamed || !isBeforeMidnight(row)) nights.add(row);
  return nights;
}
