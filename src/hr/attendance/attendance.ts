import { keep } from '../../kernel/atomic.ts';
import { operation } from '../../kernel/operation.ts';
import { GATE, S } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { datesFrom, daysBetween, todayISO, ymOf } from '../../ledger/dates.ts';
import '../collections.rules.ts';
import { isDate } from '../basics.rules.ts';
import { isOvertime, OVERTIME_LIMIT } from '../books.rules.ts';
import { shiftOf } from '../leave/leave.rules.ts';
import { activeEmps } from '../module-kit.ts';
import type { AttendanceDay } from '../records.rules.ts';
import { attId, attRec } from './attendance.rules.ts';
import { daysByEmployee, missingRecords } from './attendance-gaps.rules.ts';
import type { ClockDay } from './clock-shifts.ts';

/** The attendance that human resources record. The portal writes the same records. */

const storedDay = (employeeId: string, date: string): AttendanceDay =>
  attRec(S, employeeId, ymOf(date))?.days[date.slice(8)] ?? {};

/** Changes an employee's day; empty values remove their field. */
export function attSet(employeeId: string, date: string, patch: { [K in keyof AttendanceDay]?: AttendanceDay[K] | '' }): void {
  const [period, day] = [ymOf(date), date.slice(8)];
  const month = attRec(S, employeeId, period);
  const fields = Object.entries({ ...month?.days[day], ...patch }).filter(
    ([, value]) => value !== '' && value !== undefined && value !== null,
  );
  const { [day]: _, ...others } = month?.days ?? {};
  const days = fields.length ? { ...others, [day]: Object.fromEntries(fields) as AttendanceDay } : others;
  if (month) keep(month).days = days;
  else keep(S.attendance).push({ id: attId(period, employeeId), period, emp: employeeId, days });
}

/** What the editor of a day holds; empty times and an empty status are taken off the day. */
export interface DayInput {
  st: AttendanceDay['st'] | '';
  in: string;
  out: string;
  ot: number;
  note: string;
}

export const saveDay = operation('saveDay', (employeeId: string, date: string, day: DayInput): void => {
  if (!isOvertime(day.ot)) fail(OVERTIME_LIMIT.ar, OVERTIME_LIMIT.en);
  const stored = storedDay(employeeId, date);
  // Clock devices bring nights, which end on the next day.
  const isNight = day.out === stored.out && (stored.in ?? '') > (stored.out ?? '');
  if (day.in && day.out && day.out < day.in && !isNight) fail('وقت الانصراف قبل الحضور', 'Clock out is before clock in');

  const isEntered = !!day.in && (day.in !== stored.in || stored.byHr);
  const hasNewOut = !!day.out && day.out !== stored.out;
  const replacedOut = day.out && (stored.replacedOut || (hasNewOut && stored.out));
  // A clock-out that is entered by hand is right, even at the time that was noted as the clock-in.
  const replacedIn = day.in && !hasNewOut && (stored.replacedIn || (day.in !== stored.in && stored.in));
  attSet(employeeId, date, {
    ...day,
    ot: day.ot || '',
    byHr: day.st === 'P' || isEntered || '',
    replacedOut: replacedOut || '',
    replacedIn: replacedIn || '',
  });
  const isPaid = S.payrolls.some(
    ({ status, period, lines }) => status === 'posted' && period === ymOf(date) && lines.some(({ emp }) => emp === employeeId),
  );
  if (isPaid)
    GATE.msg = L(
      'تم الحفظ. مسير رواتب هذا الشهر مرحّل من قبل ولا يتغير: أضف الفرق إلى المسير القادم',
      "Saved. This month's payroll is already posted and stays as it is: add the difference to the next one",
    );
});

/**
 * Records the hours of the shift on every working day up to today that has no record. Where such days count as absence, only
 * those that most employees or the whole month lack. Returns how many.
 */
export const fillPresent = operation('fillPresent', (period: string): number => {
  const today = todayISO();
  const months = daysByEmployee(S, S.employees, period, today);
  const { dates, people } = missingRecords(months);
  let filled = 0;
  for (const [person, days] of months) {
    for (const [date, day] of days) {
      const isMissing = day.st === 'A' && day.auto && (dates.includes(date) || people.includes(person));
      if (!(isMissing || day.st === '') || date > today) continue;
      const { start, end } = shiftOf(S, person, date);
      attSet(person.id, date, { in: start, out: end });
      filled++;
    }
  }
  audit('fill', 'attendance', `${period} ${filled}`);
  return filled;
});

const LONGEST_HOLIDAY = 20;

/** Records a public holiday for everybody employed on its days. Who has worked keeps the clock times, unless they were filled in. */
export const recordHoliday = operation('recordHoliday', (from: string, to: string): void => {
  if (!isDate(from) || !isDate(to) || to < from || daysBetween(from, to) >= LONGEST_HOLIDAY)
    fail('حدد فترة صحيحة لا تزيد عن 20 يوماً', 'Enter a valid period of up to 20 days');

  for (const date of datesFrom(from, to))
    for (const person of activeEmps(date)) {
      const { start, end } = shiftOf(S, person, date);
      const { in: came, out } = storedDay(person.id, date);
      attSet(person.id, date, { st: 'H', ...(came === start && out === end && { in: '', out: '' }) });
    }
  audit('holiday', 'attendance', `${from}→${to}`);
});

/** Takes over the days of a clock device. Who has a clock time wasn't absent. Can be interrupted after each day. */
export function* importClockDays(days: readonly ClockDay[]): Generator<void, void> {
  for (const { emp, date, in: came, out } of days) {
    yield;
    const { st, in: earlier, out: left } = storedDay(emp, date);
    // "Present" without times has always meant on time.
    const isOnTime = st === 'P' && !earlier && !left;
    attSet(emp, date, { in: came, out, ...(st === 'A' && { st: '' }), ...(isOnTime && { byHr: true }) });
  }
  audit('import', 'attendance', `${days.length} days`);
}
