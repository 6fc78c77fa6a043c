/*
 * Checks the messages that a payroll draft gives about work nobody pays, and that they disappear
 * once the records are mended. Before each test a new company posts June and the clock moves to
 * the end of July. A test then changes attendance, employees, pay items or settlements, reads the
 * text through `july`, and often recalculates the draft to compare amounts. The order matters: the
 * July draft is created by the first call of `july`, and its lines stay as they are until a
 * recalculation.
 */
import { beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { setClock } from '../../kernel/clock.ts';
import { GATE, S } from '../../kernel/state.ts';
import { completed } from '../../kernel/steps.ts';
import { datesFrom } from '../../ledger/dates.ts';
import { postPayroll, preparePayroll } from '../../ledger/payroll/payroll.ts';
import type { Employee, PayLine } from '../../ledger/records.ts';
import { openCompany } from '../../ledger/testing/testing.ts';
import { fillPresent, importClockDays, recordHoliday, saveDay } from '../attendance/attendance.ts';
import { postSettlement, saveSettlement } from '../end-of-service/settlements.ts';
import { recordLeave } from '../leave/leaves.ts';
import { addPayItem } from './pay-items.ts';
import { gapsText, undatedText } from './payroll-gaps.ts';
import { install, recalcPayroll } from './payroll-link.ts';

/** July, after the payroll of June was posted on the 25th. The 3rd and 4th, the 10th and 11th are rest days. */

const onDay = (date: string): void => setClock(() => Date.parse(`${date}T12:00:00Z`));
const person = (id: string): Employee => S.employees.find((employee) => employee.id === id) as Employee;
/**
 * The wage of 3000 makes a salary day worth 100, as a month is paid as 30 days. Most expected
 * amounts below rest on that. `more` comes last and can replace any default.
 */
const hired = (id: string, more: Partial<Employee> = {}): void => {
  S.employees.push({ id, code: id, ar: id, en: id, hire: '2024-01-01', basic: 3000, active: true, ...more });
};

// The wraps must be in place before `beforeEach` posts June, so that this posting goes through
// them as well.
beforeAll(install);
beforeEach(() => {
  onDay('2026-06-25');
  openCompany();
  hired('Salem');
  hired('Mona');
  // These two are inactive and have no line in June, so no draft may name them. Planned has an end
  // date far ahead, which `endOf` takes for the end of a contract and not for a last working day.
  hired('Former', { active: false });
  hired('Planned', { active: false, end: '2028-12-31' });
  // June becomes `S.payrolls[0]`. It is posted on the 25th, so somebody hired from the 26th on is
  // missing from it.
  postPayroll(preparePayroll('2026-06').id);
  onDay('2026-07-31');
});

/**
 * Two hours of overtime without a status or clock times, which is the case that isn't paid. Saving
 * the same day again with `more` is how the tests mend it.
 */
const overtime = (day: string, more: Partial<Parameters<typeof saveDay>[2]> = {}) =>
  saveDay('Salem', `2026-07-${day}`, { st: '', in: '', out: '', ot: 2, note: '', ...more });
const clocked = (day: string, from: string, to: string) =>
  completed(importClockDays([{ emp: 'Salem', date: `2026-07-${day}`, in: from, out: to }]));
const addItem = (emp: string, type: string, amount: number) => addPayItem({ emp, period: '2026-07', kind: 'earn', type, amount });
/**
 * Saves a draft only; a test posts it where needed. Somebody who leaves on 12 July is employed for
 * 12 days of the month, so 12 salary days leave nothing for the payroll and 6 leave half.
 */
const settle = (salDays: number) => saveSettlement({ emp: 'Salem', date: '2026-07-12', reason: 'end', salDays, add: 0, ded: 0 });
/**
 * Sets the fields directly and gives no end date unless `more` has one.
 */
const deactivate = (more: Partial<Employee> = {}) => Object.assign(person('Salem'), { active: false, ...more });
const shift = (start: string, end: string): void => {
  // Days count from Sunday as 0, so this shift works from Sunday to Thursday.
  S.shifts.push({ id: 's', ar: 's', en: 's', start, end, days: [0, 1, 2, 3, 4] });
  person('Salem').shift = 's';
};

/** What the draft of July says. */
function july(): string {
  // A draft that exists is used again, so a second call shows the present records without
  // calculating the lines anew.
  const run = S.payrolls.find(({ status }) => status === 'draft') ?? preparePayroll('2026-07');
  // The second argument asks for the full text of a draft; posting calls `gapsText` without it and
  // gets less. The direction marks around numbers and names are removed so that plain text can be
  // compared.
  return `${gapsText(run, true)}${undatedText(run)}`.replace(/[\u2066\u2069]/g, '');
}

/**
 * Needs the July draft, which is `S.payrolls[1]` once `july` has run. The whole run is
 * recalculated, although one line is returned.
 */
const recalculated = (emp: string): PayLine | undefined =>
  recalcPayroll(S.payrolls[1]?.id ?? '').lines.find((line) => line.emp === emp);

describe('an ordinary month says nothing', () => {
  // Each case is close to one that is named. An item of 290.32 counts as pay for Ali's three days
  // in June, worth 300, because an item of type `other` may differ by up to half the amount. Ali
  // hired in 2019 isn't named, as no payroll of his first month was posted here.
  test.each<[string, () => unknown]>([
    ['without any attendance', () => undefined],
    ['overtime with clock times', () => overtime('06', { in: '08:00', out: '19:00' })],
    ['overtime of somebody who forgot to clock out', () => overtime('03', { in: '08:00' })],
    ['overtime on a day marked present', () => overtime('06', { st: 'P' })],
    ['a guard whose night on a rest day came from the clock', () => [overtime('03'), clocked('03', '21:55', '06:05')]],
    ['six days of work where the settings have five', () => ['04', '11', '18'].map((day) => clocked(day, '08:00', '17:00'))],
    [
      'every second Saturday, in a month with many',
      () => {
        // The Saturdays are 14 days apart, and two of the three lie in June, so July alone doesn't
        // show the rhythm.
        for (const date of ['2026-06-13', '2026-06-27', '2026-07-11'])
          completed(importClockDays([{ emp: 'Salem', date, in: '08:00', out: '17:00' }]));
        clocked('30', '08:00', '17:00');
      },
    ],
    ['a restaurant after midnight', () => [shift('16:00', '23:59'), clocked('06', '16:00', '00:45')]],
    ['the night of a guard without a shift', () => clocked('06', '19:00', '07:00')],
    ['a mission over a weekend', () => overtime('03', { st: 'P', ot: 0, note: 'Jeddah' })],
    ['overtime planned for a day of absence', () => overtime('06', { st: 'A' })],
    [
      'overtime planned for a day of leave',
      () => [overtime('06'), recordLeave({ emp: 'Salem', type: 'sick', from: '2026-07-06', to: '2026-07-06', note: '' })],
    ],
    ['overtime paid by a pay item', () => [overtime('03'), addItem('Salem', 'ot', 500)]],
    ['a leaver who was deactivated after the last payroll', () => deactivate({ end: '2026-06-30' })],
    ['a leaver who is still active', () => Object.assign(person('Salem'), { end: '2026-07-12' })],
    ['a leaver whose settlement pays the days', () => [postSettlement(settle(12).id), deactivate()]],
    ['a leaver whose draft settlement pays the days', () => [settle(12), deactivate()]],
    ['an owner who clocks in without pay', () => [S.payrolls[0]?.lines.shift(), clocked('06', '08:00', '17:00'), deactivate()]],
    ['overtime from the clock that a pay item pays', () => [clocked('06', '08:00', '19:00'), addItem('Salem', 'ot', 90)]],
    ['somebody who came later and left later', () => clocked('06', '10:00', '19:00')],
    ['somebody who stayed for a moment', () => clocked('06', '08:00', '17:25')],
    ['somebody who starts in this month', () => hired('Ali', { hire: '2026-07-12' })],
    ['somebody whose first days an item pays', () => [hired('Ali', { hire: '2026-06-28' }), addItem('Ali', 'other', 290.32)]],
    ['somebody from before the first payroll', () => hired('Ali', { hire: '2019-02-01' })],
    ['somebody with a balance of leave', () => hired('Ali', { hire: '2026-06-01', leaveOpen: 9, leaveOpenDate: '2026-07-01' })],
  ])('%s', (_, happens) => {
    // The records have to change before `july` prepares the draft.
    happens();
    expect(july()).toBe('');
  });
});

describe('overtime without presence is named, and paid once the day is changed as the draft says', () => {
  // The day is written as the message prints it, without a leading zero. In the case with
  // `absentNoPunch`, the day gets an automatic absence, which `lacksPresence` treats like an empty
  // one; an absence entered by hand isn't named. Mona's employment ends with June there, which
  // leaves her no employed day in July.
  test.each<[string, day: string, () => unknown]>([
    ['on a rest day', '3', () => overtime('03')],
    ['on a rest day marked present', '3', () => overtime('03', { st: 'P' })],
    ['on a holiday', '21', () => [recordHoliday('2026-07-21', '2026-07-21'), overtime('21', { st: 'H' })]],
    ['without clock times', '6', () => overtime('06')],
    [
      'without clock times, so counted as absent',
      '6',
      () => [
        Object.assign(S, { hrSet: { absentNoPunch: true } }),
        Object.assign(person('Mona'), { end: '2026-06-30' }),
        overtime('06'),
      ],
    ],
    ['of a night shift', '3', () => [shift('22:00', '06:00'), overtime('03')]],
  ])('%s', (_, day, happens) => {
    happens();
    expect(july()).toContain(`isn't paid: Salem (${day} Jul). To pay it, set these days`);

    // The start has to match the shift, or the mended day would bring a deduction for lateness,
    // which the last check rules out.
    overtime(day.padStart(2, '0'), { st: 'P', in: person('Salem').shift ? '22:00' : '08:00' });
    // Two hours at 18.75, which is one and a half times 3000 / 30 / 8.
    expect(recalculated('Salem')).toMatchObject({ ot: 37.5 });
    expect([july(), S.payrolls[1]?.lines[0]?.lateDed]).toEqual(['', undefined]);
  });
});

describe('a leaver who was deactivated before the last payroll is named, until the days are paid', () => {
  // With a draft settlement of 6 days, `hasUnpaidDays` compares the 12 days left for the payroll
  // with the 6 drafted, so Salem is still named. A posted settlement of 0 days takes none of the
  // 12.
  test.each<[string, day: string, () => unknown]>([
    ['with an end date', '12', () => deactivate({ end: '2026-07-12' })],
    ['with a settlement that leaves the days to the payroll', '12', () => [postSettlement(settle(0).id), deactivate()]],
    ['with a draft settlement of half the days', '12', () => [settle(6), deactivate()]],
  ])('%s', (_, day, happens) => {
    happens();
    expect(july()).toContain(`whose last days aren't paid: Salem (until ${day} Jul). To pay them`);

    // Active again and with an end date, Salem gets a line in the run, which then pays 12 days at
    // 100.
    Object.assign(person('Salem'), { active: true, end: `2026-07-${day}` });
    expect(recalculated('Salem')?.gross).toBe(Number(day) * 100);
    expect(july()).toBe('');
  });

  test('without any date, the draft only has a note, and only in the month after the last payroll', () => {
    // This overtime isn't mentioned, because `unpaidWork` looks at the days of employees who have
    // a line in the run, and Salem has none once deactivated.
    overtime('06', { st: 'P' });
    deactivate();
    // Salem is named because June paid him, Ali because he was hired in July itself.
    hired('Ali', { hire: '2026-07-05', active: false });
    expect(july()).toMatch(/^Deactivated without an end of service date, so not in this payroll: Salem, Ali\./);
    expect(gapsText(S.payrolls[1])).toBe('');
    // July is posted without a line for either of them, so in August neither reason holds any
    // more.
    postPayroll(S.payrolls[1]?.id ?? '');
    expect(undatedText(preparePayroll('2026-08'))).toBe('');
  });
});

test('a draft names who stayed without approved overtime, once where it stays unpaid', () => {
  const august = (): string => gapsText(preparePayroll('2026-08'));
  // The working day ends at 17:00, so leaving at 19:30 makes 2.5 hours.
  clocked('06', '08:00', '19:30');
  expect(july()).toMatch(/^Worked after the shift or on a day off without .* isn't paid: Salem \(2\.5 h\)\. To pay it/);
  overtime('06', { in: '08:00', out: '19:30' });
  // Puts the approved overtime into the July line. This matters for September, where
  // `forgottenHours` asks whether one of the latest payrolls paid overtime.
  recalculated('Salem');
  expect(july()).toBe('');

  postPayroll(S.payrolls[1]?.id ?? '');
  onDay('2026-08-31');
  const days = ['Salem', 'Mona'].map((emp) => ({ emp, date: '2026-08-10', in: '08:00', out: '18:00' }));
  completed(importClockDays(days));
  expect(august()).toMatch(/paid: Salem .*Mona/);
  // Posting August notes Salem and Mona in `stayed`. In September overtime still counts as paid
  // because of July, so it is this list that keeps both from being named again.
  postPayroll(S.payrolls[2]?.id ?? '');
  onDay('2026-09-30');
  completed(importClockDays(days.map((day) => ({ ...day, date: '2026-09-10' }))));
  expect(gapsText(preparePayroll('2026-09'))).toBe('');
});

// On a working day the hours after 17:00 count, so 01:30 gives 8.5. On a rest day or holiday all
// hours count, from 08:00 to 16:00. The ordinary day on the 20th adds nothing.
test.each<[string, hours: number, () => unknown]>([
  ['until after midnight', 8.5, () => clocked('06', '08:00', '01:30')],
  ['on a rest day', 8, () => [clocked('03', '08:00', '16:00'), clocked('20', '08:00', '17:00')]],
  ['on a public holiday', 8, () => [recordHoliday('2026-07-21', '2026-07-21'), clocked('21', '08:00', '16:00')]],
])('a draft names who worked %s', (_, hours, happens) => {
  happens();
  expect(july()).toContain(`Salem (${hours} h)`);
});

test('where no overtime is paid, a draft names the first who stay, and not somebody else each month', () => {
  clocked('06', '08:00', '19:30');
  expect(july()).toMatch('Salem (2.5 h)');
  // July now lists Salem in `stayed`, and neither posted payroll has overtime. `forgottenHours`
  // concludes that hours aren't paid here and names nobody in August, not even Mona, who is new to
  // it.
  postPayroll(S.payrolls[1]?.id ?? '');
  onDay('2026-08-31');
  completed(importClockDays([{ emp: 'Mona', date: '2026-08-10', in: '08:00', out: '19:00' }]));
  expect(gapsText(preparePayroll('2026-08'))).toBe('');
});

test('where missing times count as absence, a draft names forgotten days and people, and "Fill present" mends them', () => {
  Object.assign(S, { hrSet: { absentNoPunch: true } });
  hired('Ali');
  hired('Manager');
  hired('Owner', { basic: 0 });
  // Rest days are clocked too. The 21st is the day that everybody lacks.
  const dates = [...datesFrom('2026-07-01', '2026-07-31')].filter((date) => date !== '2026-07-21');
  const clock = (emp: string, missed = '') =>
    completed(importClockDays(dates.flatMap((date) => (date === missed ? [] : { emp, date, in: '08:00', out: '17:00' }))));
  for (const emp of ['Salem', 'Mona']) clock(emp);
  clock('Ali', '2026-07-07');
  recordHoliday('2026-07-28', '2026-07-28');
  // Reads the latest run, so the July draft must exist. The amounts follow the order in which the
  // employees were added.
  const deducted = (): unknown[] => S.payrolls.at(-1)?.lines.map(({ absDed = 0 }) => absDed) ?? [];

  expect(july()).toMatch('deducted as absence: 21 Jul for most employees, the whole month for Manager. In the attendance sheet');
  // Salem and Mona lack the 21st, Ali the 7th as well. Manager has no record on 21 working days:
  // 22 from Sunday to Thursday, less the holiday on the 28th. Owner has no wage to deduct from.
  expect(deducted()).toEqual([100, 100, 200, 2100, 0]);
  fillPresent('2026-07');
  // "Fill present" changes the attendance and not the draft, so the lines are calculated again.
  // Ali's 100 for the 7th remains, as a single day of one person may be a real absence.
  recalculated('Ali');
  expect([july(), deducted()]).toEqual(['', [0, 0, 100, 0, 0]]);
});

describe('a draft names lateness and early leaving that wrong hours have caused', () => {
  // July has 22 of these days. Fridays and Saturdays are left out by their UTC weekday, which fits
  // dates without a time.
  const workdays = [...datesFrom('2026-07-01', '2026-07-30')].filter((date) => ![5, 6].includes(new Date(date).getUTCDay()));
  /** The hours at which somebody leaves, who comes at eight; on other days at five. */
  const leaves = (emp: string, out: string, days = workdays): void => {
    // The whole month is imported each time, so an employee has ordinary hours on the days not
    // listed.
    completed(importClockDays(workdays.map((date) => ({ emp, date, in: '08:00', out: days.includes(date) ? out : '17:00' }))));
  };

  test.each<[string, () => unknown, text: string]>([
    ['a month by other hours', () => ['Salem', 'Mona'].map((emp) => leaves(emp, '16:00')), 'most days for Salem, Mona'],
    [
      'everybody sent home before a holiday',
      () => ['Salem', 'Mona'].map((emp) => leaves(emp, '13:00', ['2026-07-16'])),
      '16 Jul for most employees',
    ],
    [
      'one of three who works until four',
      () => [hired('Ali'), leaves('Ali', '16:00'), leaves('Salem', '17:00'), leaves('Mona', '17:00')],
      'most days for Ali',
    ],
  ])('%s', (_, happens, text) => {
    happens();
    expect(july()).toContain(`Coming late and leaving early are deducted: ${text}. If`);
    // With a shift that ends at 13:00, none of the hours in the table counts as leaving early.
    // Staying after 13:00 may be named instead, so the last check looks for the text on lateness
    // alone.
    S.shifts.push({ id: 's', ar: 's', en: 's', start: '08:00', end: '13:00', days: [0, 1, 2, 3, 4] });
    for (const employee of S.employees) employee.shift = 's';
    recalculated('Salem');
    expect(july()).not.toContain('Coming late');
  });

  test('everybody told to come later, on one day', () => {
    hired('Ali');
    const late = { date: '2026-07-16', in: '10:00', out: '17:00' };
    completed(importClockDays(['Salem', 'Mona', 'Ali'].map((emp) => ({ ...late, emp }))));
    expect(july()).toContain('are deducted: 16 Jul for most employees. If');
  });

  test('but posting asks about days of most employees alone, as somebody may be late each month', () => {
    leaves('Salem', '16:00');
    hired('Ali');
    // With Salem, who leaves at four on all workdays, everybody leaves early on the 16th.
    for (const emp of ['Mona', 'Ali']) leaves(emp, '13:00', ['2026-07-16']);
    expect(july()).toContain('16 Jul for most employees, most days for Salem');
    // The text isn't cleaned here as it is in `july`, so the dots stand for the direction marks
    // around the number. The end of the pattern shows that Salem's days are left out.
    expect(gapsText(S.payrolls[1])).toMatch(/deducted: .16. Jul for most employees\.$/);
  });

  test('but not somebody who is late on some days, a few minutes of everybody, nor two who come late on one day', () => {
    // Eight of 22 workdays aren't most of them, and Mona's 20 minutes a day are too few to be
    // named.
    leaves('Salem', '15:00', workdays.slice(0, 8));
    leaves('Mona', '16:40');
    completed(importClockDays(['Salem', 'Mona'].map((emp) => ({ emp, date: '2026-07-16', in: '09:00', out: '17:00' }))));
    expect(july()).toBe('');
  });
});

describe('a draft names days without a record', () => {
  /** Clock times on all working days of June and July, but those that somebody lacks. */
  const clockAll = (lacks: (emp: string, date: string) => boolean): void => {
    for (const name of ['Ali', 'Huda']) hired(name);
    // June is filled as well, because some cases depend on what somebody did in the month before.
    const dates = [...datesFrom('2026-06-01', '2026-07-30')].filter((date) => ![5, 6].includes(new Date(date).getUTCDay()));
    const days = S.employees.flatMap(({ id }) => dates.filter((date) => !lacks(id, date)).map((date) => ({ emp: id, date })));
    completed(importClockDays(days.map((day) => ({ ...day, in: '08:00', out: '17:00' }))));
  };

  test('until they are marked, but posting asks nothing', () => {
    clockAll((emp, date) => emp === 'Salem' && date === '2026-07-07');
    expect(july()).toMatch(/^Working days paid without an attendance record: Salem \(7 Jul\)\. If/);
    expect(gapsText(S.payrolls[1])).toBe('');
    // Marking the absence settles the question, and the recalculated line deducts the day.
    saveDay('Salem', '2026-07-07', { st: 'A', in: '', out: '', ot: 0, note: '' });
    expect([recalculated('Salem')?.absDed, july()]).toEqual([100, '']);
  });

  test('also in the month in which the company got its clock', () => {
    // Nobody has a record before the 20th, and those days aren't named. Salem's 28th is, as the
    // others have one.
    clockAll((emp, date) => date < '2026-07-20' || (emp === 'Salem' && date === '2026-07-28'));
    expect(july()).toMatch('without an attendance record: Salem (28 Jul).');
  });

  // The rotating days are worked out from the length of the name: 6 July for Ali, 7 for Mona and 8
  // for Salem. In the swap, Salem lacks the Tuesdays but works on the 14th and is off on the 15th.
  // The days on call and at home are missing in June too, since those cases compare the day of the
  // month alone.
  test.each<[string, lacks: (emp: string, date: string) => boolean]>([
    ['a holiday that nobody has recorded', (_, date) => date === '2026-07-07'],
    ['a weekday on which somebody never works', (emp, date) => emp === 'Salem' && new Date(date).getUTCDay() === 2],
    ['days off that rotate', (emp, date) => emp !== 'Huda' && date === `2026-07-0${6 + emp.length - 3}`],
    [
      'a weekly day off that was swapped once',
      (emp, date) => emp === 'Salem' && (date === '2026-07-15' || (date !== '2026-07-14' && new Date(date).getUTCDay() === 2)),
    ],
    ['days on call by turns', (emp, date) => date.endsWith({ Salem: '-07', Mona: '-14' }[emp] ?? 'none')],
    ['days at home, as in the month before', (emp, date) => emp === 'Salem' && /-(07|15|23)$/.test(date)],
  ])('but not %s', (_, lacks) => {
    clockAll(lacks);
    expect(july()).toBe('');
  });
});

test('who joined after the payroll and left in the same month is named once, until a settlement pays the days', () => {
  // All three days lie after the posting of June, and Ali is gone before July, so no payroll has a
  // line for him.
  hired('Ali', { hire: '2026-06-26', end: '2026-06-28' });
  expect(july()).toMatch("whose last days aren't paid: Ali (until 28 Jun). To pay them, enter the days in the final settlement");
  postPayroll(S.payrolls[1]?.id ?? '');
  expect(gapsText(preparePayroll('2026-08'))).toBe('');

  // Removes the July and August runs, so that `july` prepares a new draft. The settlement then
  // pays the 3 days, and `daysForPayroll` leaves none.
  S.payrolls.splice(1);
  postSettlement(saveSettlement({ emp: 'Ali', date: '2026-06-28', reason: 'end', salDays: 3, add: 0, ded: 0 }).id);
  expect(july()).toBe('');
});

test('the first draft with somebody who started after a payroll was posted names what is missing, until an item pays it', () => {
  hired('Ali', { hire: '2026-06-28' });
  // An item for June comes too late to be paid, and it doesn't count in July either, because
  // `unpaidWork` takes the items of the run's own month.
  addPayItem({ emp: 'Ali', period: '2026-06', kind: 'earn', type: 'other', amount: 300 });
  expect(GATE.msg).toMatch("the item won't be paid, as this month's payroll is already posted");
  expect(july()).toMatch('payroll was posted without them: Ali 300.00. Unless a voucher has paid them for it, add');

  // Something else of this type, such as a refund.
  addItem('Ali', 'other', 40);
  recalculated('Ali');
  expect(july()).toMatch('Ali 300.00.');
  S.payItems.pop();

  // For other types than `other` the amount must match to less than 1, which 300 does.
  addItem('Ali', 'bonus', 300);
  expect(recalculated('Ali')).toMatchObject({ add: 300, gross: 3300 });
  expect(july()).toBe('');

  // Without the item, July is posted with the gap open and the message names Ali once more. July
  // has a line for him, so `monthsMissed` finds nothing in August.
  S.payItems.pop();
  recalculated('Ali');
  postPayroll(S.payrolls[1]?.id ?? '');
  expect(GATE.msg).toMatch('Ali');
  expect(gapsText(preparePayroll('2026-08'))).toBe('');
});
