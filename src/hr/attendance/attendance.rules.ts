import { monthEnd } from '../../ledger/dates.ts';
import { groupedBy } from '../../ledger/groups.ts';
import type { CompanyData, Employee } from '../../ledger/records.ts';
import { activeOn, dow, mins, number, roundHours, set } from '../basics.rules.ts';
import { type EffectiveShift, leavesOf, shiftOf } from '../leave/leave.rules.ts';
import type { AttendanceDay, AttendanceMonth, Leave } from '../records.rules.ts';
import { settingsOn } from '../working-hours.rules.ts';

export const attId = (period: string, employeeId: string): string => `${period}|${employeeId}`;

// Most months of most employees have no record, which `byId` would search for in the whole list each time.
const months = groupedBy(({ id }: AttendanceMonth) => [id]);

export const attRec = (d: CompanyData, employeeId: string, period: string): AttendanceMonth | undefined =>
  months(d.attendance ?? [], attId(period, employeeId))[0];

/** Whether any attendance is recorded, or any of an employee. */
export const hasAttendance = (d: CompanyData, employeeId?: string): boolean =>
  (d.attendance ?? []).some(({ emp, days }) => (!employeeId || emp === employeeId) && Object.keys(days).length > 0);

const covering = (leaves: readonly Leave[], date: string): Leave | undefined =>
  leaves.find(({ from, to }) => from <= date && to >= date);

/** The approved leave that covers a date. */
export const leaveOn = (d: CompanyData, employeeId: string, date: string): Leave | undefined =>
  covering(leavesOf(d, employeeId), date);

export type DayStatus =
  /** Not employed; public holiday; rest day; nothing recorded. */
  | { st: '-' | 'H' | 'W' | '' }
  | { st: 'L'; lt: string }
  /** `auto`: assumed, not marked. */
  | { st: 'A'; auto?: 1 }
  /** `off`: the public holiday or rest day on which somebody worked. */
  | { st: 'P'; off: 'H' | 'W' | ''; in: string; out: string; late: number; early: number; ot: number; site: string };

export interface AttendanceSummary {
  present: number;
  absent: number;
  /** Minutes. */
  late: number;
  lateDays: number;
  early: number;
  /** Hours. */
  ot: number;
  leave: number;
  off: number;
  /** Whether anything was recorded for the month. */
  marked: boolean;
}

/** Shifts that start at this minute of the day or later are nights. They go on after midnight, though their entered hours end before it. */
export const NIGHT = 18 * 60;
export const NOON = 12 * 60;
/** How many minutes before the end of a shift the next one comes. */
const RELIEF = 60;
/** Times within so many minutes are one. Reports of the first and the last time of a day write a single one twice. */
const REPEATED = 10;

/**
 * The hours by which a day may be judged: those of the employee's own shift and, for somebody who has swapped with a colleague, those
 * of the other one, which is as long as the own shift or a working day. It was a swap if less than half of the own shift was worked,
 * and at least half of the longer of the two within the hours of the other one.
 */
function hoursFor(d: CompanyData, employee: Employee, date: string, own: EffectiveShift, day: AttendanceDay): EffectiveShift[] {
  const [came, out] = [day.in, day.out].map(mins);
  if (came === undefined || out === undefined) return [own];
  const left = out < came ? out + 1440 : out;
  // How long a shift is, and how much of it was worked. Shifts until midnight are entered with 23:59.
  const measured = ({ start, end }: EffectiveShift): { length: number; worked: number } => {
    const [from = 0, to = 0] = [mins(start), (mins(end) ?? 0) + Number(end === '23:59')];
    return { length: to - from, worked: Math.min(left, to) - Math.max(came, from) };
  };
  const { length, worked } = measured(own);
  if (worked >= length / 2) return [own];
  const workday = 60 * (number(settingsOn(d, date).hours) || 8);
  // Without a shift, the standard hours count.
  const others = ['', ...(d.shifts ?? []).map(({ id }) => id)].map((shift) =>
    shiftOf(d, { ...employee, shift, formerShifts: [] }, date),
  );
  const swapped = others.filter((other) => {
    const hours = measured(other);
    return hours.length >= Math.min(length, workday) && hours.worked >= Math.max(length, hours.length) / 2;
  });
  return [own, ...swapped];
}

let latest = { period: '', dates: [] as { date: string; weekday: number }[] };

/** The dates of a month. Remembers the latest month, as a payroll asks for the same one for every employee. */
function datesOf(period: string): typeof latest.dates {
  if (latest.period !== period) {
    const dates = Array.from({ length: Number(monthEnd(period).slice(8)) }, (_, n) => {
      const date = `${period}-${String(n + 1).padStart(2, '0')}`;
      return { date, weekday: dow(date) };
    });
    latest = { period, dates };
  }
  return latest.dates;
}

/**
 * What each day of an employee's month was, by date. Without `today` every unrecorded working day may count as absent.
 */
export function attDays(d: CompanyData, employee: Employee, period: string, today?: string): Map<string, DayStatus> {
  const month = attRec(d, employee.id, period);
  const leaves = leavesOf(d, employee.id);
  const { absentNoPunch } = set(d);
  let shift = shiftOf(d, employee, `${period}-01`);
  const shiftOn = (date: string): EffectiveShift => {
    if (shift.to && date > shift.to) shift = shiftOf(d, employee, date);
    return shift;
  };

  /**
   * The minutes at which somebody came and left. A single time may be that of either, whatever the clock has noted: the nearer end
   * of the shift tells. So may a clock-in that human resources have replaced. Who has clocked in today is still at work.
   */
  const presence = (day: AttendanceDay, date: string, start?: number, end?: number): (number | undefined)[] => {
    const [came, out, replaced] = [day.in, day.out, day.replacedIn].map(mins);
    const isNearStart = (time: number): boolean => time - (start ?? 0) < (end ?? 1440) - time;
    const isOut = (time: number | undefined): time is number =>
      time !== undefined && out !== undefined && Math.abs(out - time) <= REPEATED;
    const left = isOut(came) || (isOut(replaced) && isNearStart(replaced)) ? undefined : out;
    const single = came ?? left ?? 0;
    const isSingle = (came === undefined) !== (left === undefined) && !(day.in && date === today);
    if (!isSingle || start === undefined || end === undefined) return [came, left];
    return isNearStart(single) ? [came, undefined] : [undefined, single];
  };

  /** The minutes that are missing at the start and at the end of a shift. */
  const lostOf = (day: AttendanceDay, date: string, shift: EffectiveShift): { late: number; early: number } => {
    const [start, end] = [shift.start, shift.end].map(mins);
    const [came, left] = presence(day, date, start, end);
    const isNightShift = (start ?? 0) >= NIGHT;
    // A night ends in the morning, also for somebody who came after midnight.
    const isNight = left !== undefined && came !== undefined && left < Math.max(came, isNightShift ? NOON : 0);
    // Who comes at the end of a day shift works at night, as guards do who relieve each other.
    const relieved = (end ?? Number.POSITIVE_INFINITY) - (isNight && !isNightShift ? RELIEF : 0);
    const isDay = came !== undefined && came < relieved;
    return {
      late: start !== undefined && isDay && came > start + shift.grace ? came - start : 0,
      early: end !== undefined && left !== undefined && left < end && !isNight ? end - left : 0,
    };
  };

  const statusOf = (date: string, weekday: number): DayStatus => {
    const day = month?.days[date.slice(8)] ?? {};
    if (!activeOn(employee, date)) return { st: '-' };
    const leave = covering(leaves, date);
    if (leave) return { st: 'L', lt: leave.type };
    if (day.st === 'A') return { st: 'A' };
    const shift = shiftOn(date);
    const off = day.st === 'H' ? 'H' : shift.off.includes(weekday) ? 'W' : '';
    const isRecorded = !!(day.in || day.out);
    if (off && !isRecorded) return { st: off };
    if (isRecorded || day.st === 'P') {
      const isOnTime = off || (day.st === 'P' && day.byHr);
      const { late, early } = isOnTime
        ? { late: 0, early: 0 }
        : hoursFor(d, employee, date, shift, day)
            .map((hours) => lostOf(day, date, hours))
            .reduce((least, lost) => (lost.late + lost.early < least.late + least.early ? lost : least));
      return { st: 'P', off, in: day.in ?? '', out: day.out ?? '', late, early, ot: number(day.ot), site: day.inSite ?? '' };
    }
    return absentNoPunch && (!today || date < today) ? { st: 'A', auto: 1 } : { st: '' };
  };
  return new Map(datesOf(period).map(({ date, weekday }) => [date, statusOf(date, weekday)]));
}

export function attSum(
  d: CompanyData,
  employee: Employee,
  period: string,
  today?: string,
  days: ReadonlyMap<string, DayStatus> = attDays(d, employee, period, today),
): AttendanceSummary {
  const month = attRec(d, employee.id, period);
  const sums = { present: 0, absent: 0, late: 0, lateDays: 0, early: 0, ot: 0, leave: 0, off: 0, marked: !!month };
  for (const day of days.values()) {
    if (day.st === 'P') {
      sums.present++;
      sums.late += day.late;
      sums.lateDays += day.late > 0 ? 1 : 0;
      sums.early += day.early;
      sums.ot += day.ot;
    } else if (day.st === 'A') sums.absent++;
    else if (day.st === 'L') sums.leave++;
    else if (day.st === 'W' || day.st === 'H') sums.off++;
  }
  return { ...sums, ot: roundHours(sums.ot) };
}
