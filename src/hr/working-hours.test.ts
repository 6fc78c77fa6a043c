/*
 * Checks that a change of working hours or of a shift affects attendance only from its first day.
 * Most cases record clock times for June 2026 first, change the hours through the same save
 * functions as the screens, and then read the lateness again from the attendance rules. Each test
 * starts with a fresh company and one employee, on whom the helpers rely through the shared state
 * `S`.
 */
import { beforeEach, expect, test } from 'vitest';
import { S } from '../kernel/state.ts';
import type { Employee, HrSettings } from '../ledger/records.ts';
import { openCompany, refusal } from '../ledger/testing/testing.ts';
import { saveMaster } from '../shell/master-data/master.ts';
import { attDays } from './attendance/attendance.rules.ts';
import { attSet } from './attendance/attendance.ts';
import { deleteShift, saveShift } from './attendance/shifts.ts';
import { set } from './basics.rules.ts';
import './employees/employee-form.ts';
import { payAdj } from './pay/pay.rules.ts';
import type { Shift } from './records.rules.ts';
import { saveSettings } from './settings-screen.ts';
import { replacedDays, standardHours } from './working-hours.rules.ts';

const EVENING: Omit<Shift, 'id'> = { ar: 'مسائية', en: '', start: '15:00', end: '23:00', days: [0, 1, 2, 3, 4] };

beforeEach(() => {
  openCompany((d) => {
    // The last test counts on this basic pay: 7200 over 30 days is 240 a day.
    d.employees.push({ id: 'e1', code: 'E-001', ar: 'سالم', en: 'Salem', hire: '2026-01-01', basic: 7200, active: true });
  });
});

const employee = (): Employee => S.employees[0] as Employee;
/**
 * The current settings are spread first, so a case names only what it changes. An empty `from`
 * means that no first day was entered.
 */
const saveHours = (hours: Partial<HrSettings>, from = ''): void => saveSettings({ ...set(S), ...hours }, from);
const giveShift = (shift: string, from = ''): unknown => saveMaster('employee', 'e1', { ...employee(), shift, shiftFrom: from });

/** The days of June on which somebody who comes at ten is late, by as many minutes. */
function lateness(): string {
  const days = [...attDays(S, employee(), '2026-06')].flatMap(([date, day]) =>
    day.st === 'P' ? [{ date, late: day.late }] : [],
  );
  // Keeps a day only if its lateness differs from the day before it in the list. The first is
  // always kept, as it has none before it. Lateness of 120 up to the 9th and 60 afterwards becomes
  // '1: 120, 10: 60'.
  const changes = days.filter(({ late }, at) => late !== days[at - 1]?.late);
  return changes.map(({ date, late }) => `${Number(date.slice(8))}: ${late}`).join(', ');
}

/** Clock times at ten on the working days of June, which begins on a Monday. */
function recordJune(): void {
  // Since 1 June is a Monday, the remainders 5 and 6 are Fridays and Saturdays, which get no clock
  // times.
  for (let day = 1; day <= 30; day++)
    if (![5, 6].includes(day % 7)) attSet('e1', `2026-06-${String(day).padStart(2, '0')}`, { in: '10:00', out: '23:00' });
}

test.each<[what: string, late: string, changes: () => void]>([
  ['nothing was changed', '1: 120', () => {}],
  ['changed hours', '1: 120, 10: 60', () => saveHours({ start: '09:00' }, '2026-06-10')],
  [
    'and changed back',
    '1: 120, 10: 60, 21: 120',
    () => {
      saveHours({ start: '09:00' }, '2026-06-10');
      saveHours({ start: '08:00' }, '2026-06-21');
    },
  ],
  [
    'a correction for the same day replaces a change',
    '1: 120, 10: 90',
    () => {
      saveHours({ start: '09:00' }, '2026-06-10');
      // Both changes end the earlier hours on 9 June. `formerAfter` keeps an entry only if the one
      // before it ends sooner, so the 09:00 hours, which never had a day, drop out.
      saveHours({ start: '08:30' }, '2026-06-10');
    },
  ],
  [
    'so does one for an earlier day, also the changes between them',
    '1: 120, 3: 90',
    () => {
      saveHours({ start: '09:00' }, '2026-06-10');
      saveHours({ start: '09:30' }, '2026-06-21');
      // The earlier hours now end on 2 June. The entries that followed, for 09:00 and 09:30, fall
      // away, and 08:30 holds from the 3rd onwards.
      saveHours({ start: '08:30' }, '2026-06-03');
    },
  ],
  [
    'a day alone moves the latest change',
    '1: 120, 10: 60, 17: 30',
    () => {
      saveHours({ start: '09:00' }, '2026-06-10');
      saveHours({ start: '09:30' }, '2026-06-21');
      // Nothing but the day is entered, so the last former entry now ends on the 16th instead of
      // the 20th, and 09:30 starts on the 17th.
      saveHours({}, '2026-06-17');
    },
  ],
  [
    "an employee's shift for a fortnight, and its own changed hours",
    '1: 120, 8: 0, 15: 60, 22: 120',
    () => {
      saveShift('', EVENING);
      const { id = '' } = S.shifts[0] ?? {};
      giveShift(id, '2026-06-08');
      saveShift(id, { ...EVENING, start: '09:00' }, '2026-06-15');
      giveShift('', '2026-06-22');
      // The employee left the shift on the 22nd, so this adds no change to the result. The shift
      // still cannot be deleted, because the days from the 8th to the 21st are judged by it.
      saveShift(id, { ...EVENING, start: '09:00', active: false }, '2026-06-23');
      expect(refusal(() => deleteShift(id))).toBe('Employees have this shift, or had it');
    },
  ],
  [
    'an inactive shift gives way to the standard hours',
    '1: 0, 15: 120',
    () => {
      saveShift('', EVENING);
      const { id = '' } = S.shifts[0] ?? {};
      giveShift(id, '2026-06-01');
      saveShift(id, { ...EVENING, active: false }, '2026-06-15');
    },
  ],
])('each day is judged by its own hours: %s', (_, late, change) => {
  // Attendance comes before the change, so the expected lateness can only come out if it is worked
  // out from the hours of each day when it is read.
  recordJune();
  change();
  expect(lateness()).toBe(late);
});

// Before each case, 09:00 holds from the 10th and 09:30 from the 21st. A later change is listed
// only if it starts after `from` and its hours differ from those entered: 09:00 from the 3rd
// replaces the change of the 21st, but not the equal one of the 10th.
test.each<[start: string, from: string, replaced: string[]]>([
  ['07:30', '2026-06-03', ['2026-06-10', '2026-06-21']],
  // A correction for the same day, or one for later.
  ['07:30', '2026-06-21', []],
  ['07:30', '2026-06-10', ['2026-06-21']],
  ['07:30', '', []],
  // The same hours, and the day alone.
  ['09:00', '2026-06-03', ['2026-06-21']],
  ['09:30', '2026-06-03', ['2026-06-10']],
  ['09:30', '2026-06-17', []],
])('hours from %s, entered for %j, replace the later changes of %j', (start, from, replaced) => {
  recordJune();
  saveHours({ start: '09:00' }, '2026-06-10');
  saveHours({ start: '09:30' }, '2026-06-21');
  const hours = [standardHours(set(S)), standardHours({ ...set(S), start })] as const;
  expect(replacedDays(S.hrSet?.formerHours, hours, from)).toEqual(replaced);
});

test('changed hours need a day once attendance is recorded', () => {
  const needed = expect.stringMatching('^Enter the first day on which the changed working hours apply');
  saveShift('', EVENING);
  const { id = '' } = S.shifts[0] ?? {};
  giveShift(id);
  giveShift('');
  // With no attendance yet, a change without a day counts as having applied all along, so no
  // former hours are kept.
  saveHours({ start: '09:00' });
  expect([employee().formerShifts, S.hrSet?.formerHours]).toEqual([undefined, []]);

  recordJune();
  expect(refusal(() => giveShift(id))).toEqual(needed);
  expect(refusal(() => saveHours({ weekend: [5] }))).toEqual(needed);
  expect(refusal(() => saveHours({}, '2026-06-10'))).toBe('The working hours have not changed, so they need no date');
  // Nobody has had the shift while attendance was recorded.
  saveShift(id, { ...EVENING, start: '16:00' });
  // A setting that is not part of the working hours can be saved without a day, even with
  // attendance recorded.
  saveHours({ mol: '7-123' });
  expect(lateness()).toBe('1: 60');
});

test('an hour is a part of its day, which may be shorter', () => {
  attSet('e1', '2026-06-01', { in: '10:00', ot: 3 });
  // Overtime is paid at one and a half times the hour of its own day: 3 × 30 × 1.5 = 135 at eight
  // hours, and 4 × 40 × 1.5 = 240 at six, together 375.
  attSet('e1', '2026-06-15', { in: '10:00', ot: 4 });
  saveHours({ hours: 6 }, '2026-06-10');
  // A day's pay is 240: two hours of eight are lost, and two of six.
  expect(payAdj(S, employee(), '2026-06', { att: true })).toMatchObject({ lateDed: 140, ot: 375 });
});
