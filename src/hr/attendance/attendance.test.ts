/*
 * Feeds small clock files and entries by hand through reading, import and judging, and compares
 * what comes out. Text or sheets become days with a clock-in and a clock-out. The import merges
 * those into the attendance records of the state `S`, from which `attDays` tells lateness, early
 * leaving and absence. All tests share `S`, so a fresh company is opened before each of them, and
 * a shift or a second employee must be added before the file is read. Tables of cases cover the
 * file layouts, the nights and the minutes lost; single tests cover repeated uploads, filling and
 * refusals.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { completed } from '../../kernel/steps.ts';
import { booksOf } from '../../ledger/books.ts';
import type { Employee } from '../../ledger/records.ts';
import { judge } from '../../ledger/rules/book-rules.ts';
import { openCompany, refusal } from '../../ledger/testing/testing.ts';
import type { DateOrder } from '../../output/import/file/written-values.rules.ts';
import type { FileSheet } from '../../output/workbooks/file-sheet.ts';
import { bCSV } from '../../output/workbooks/table-file.ts';
import { attDays, attRec } from './attendance.rules.ts';
import { attSet, fillPresent, importClockDays, recordHoliday, saveDay } from './attendance.ts';
import { type ClockFile, readClockFile } from './clock-file.ts';

// Tests push employees and shifts into `S` and record days there, which would otherwise carry over
// to the next test. Salem has to be the first employee, as `giveShift` and the tests of what a day
// costs take `S.employees[0]` for him.
beforeEach(() => {
  openCompany((d) => d.employees.push({ id: 'e1', code: 'E-001', ar: 'سالم', en: 'Salem', hire: '2026-01-01' }));
});

/**
 * Wraps the text as a single sheet without a name, so that the employee has to come from the rows.
 * Without `order`, a file whose dates can be read in two ways may give no days but the doubtful
 * date in `unclear`.
 */
const read = (text: string, order?: DateOrder): ClockFile => completed(readClockFile([{ name: '', rows: bCSV(text) }], S, order));

/**
 * The keys are days of the month in two digits, such as '01'. The result is undefined, not an
 * empty object, while the month has no record.
 */
const daysOf = (period = '2026-07') => attRec(S, 'e1', period)?.days;

// The columns are the title, the text, the times of the first day and the rows that could not be
// read. Rows count from 1. In the last case 31 February, an unknown code and '8h' are listed as 1,
// 2 and 3, while the blank fourth row and the lone 'x' are passed over.
test.each([
  [
    'the first clock-in and the last clock-out count',
    'e-001,2026-07-01,08:05,12:00\nE-001,1/7/2026,13:00,17:10',
    ['08:05', '17:10'],
    [],
  ],
  ['seconds, single digits and 12-hour clocks', 'E-001\t01-07-2026\t7:58:30\t5:02 PM', ['07:58', '17:02'], []],
  ['Arabic digits', 'E-001,٢٠٢٦-٠٧-٠١,٠٧:٥٨,١٧:٠٢', ['07:58', '17:02'], []],
  ['titles on every page', 'Code,Date,In,Out\nCode,Date,In,Out\nE-001,2026-07-01,08:00,', ['08:00', ''], []],
  [
    'columns in another order, and a row for each time',
    'Department,Name,AC-No.,Date/Time\n"Sales, north",Salem,e-001,01/07/2026 08:01:10\nx,Salem,E-001,01/07/2026 5:05 PM',
    ['08:01', '17:05'],
    [],
  ],
  [
    'lines that cannot be read are listed',
    'E-001,2026-02-31,08:00\nE-9,2026-07-01,08:00\nE-001,2026-07-01,8h,17:00\n\nx',
    undefined,
    ['1', '2', '3'],
  ],
])('a clock file: %s', (_, text, times, unknown) => {
  // The order is needed for dates such as 1/7/2026, which could be 7 January as well as 1 July.
  const file = read(text, 'dmy');
  // The index takes the first day alone. For a file without readable days it gives undefined,
  // which the last case expects in place of times.
  expect([file.days.map((day) => [day.in, day.out])[0], file.unknown]).toEqual([times, unknown]);
});

// Expected days are written as date, clock-in and clock-out, with nothing on the side where a time
// is missing. A night counts for the day on which it began: 22:00 on 1 July and 06:00 on 2 July
// are one entry of 1 July. A morning time with no start in the file goes to the day before, as
// '2026-06-30 –06:00' shows.
test.each([
  [
    'a night belongs to the day on which it began',
    'Person ID,Name,Punch Time\n00012,Huda,2026-07-01 22:00\n00012,Huda,2026-07-02 06:00\n00012,Huda,2026-07-02 22:04\n00012,Huda,2026-07-03 06:01',
    ['2026-07-01 22:00–06:00', '2026-07-02 22:04–06:01'],
  ],
  [
    'the first time of a file may end a night of the file before',
    'Employee,Date,Time\n12,2026-07-01,06:00\n12,2026-07-01,22:00\n12,2026-07-02,06:10',
    ['2026-07-01 22:00–06:10', '2026-06-30 –06:00'],
  ],
  [
    'guards on duty for twelve hours, and a forgotten clock-out',
    'Employee,Date,Time\n12,2026-07-01,07:00\n12,2026-07-01,19:00\n12,2026-07-02,07:01\n12,2026-07-03,07:02\n12,2026-07-03,19:00',
    ['2026-07-01 07:00–19:00', '2026-07-02 07:01–', '2026-07-03 07:02–19:00'],
  ],
  [
    'a late evening before an early morning, and the button pressed twice',
    'Employee,Date,Time\n12,2026-07-01,15:58\n12,2026-07-01,22:05\n12,2026-07-02,07:55\n12,2026-07-02,07:56\n12,2026-07-02,16:58',
    ['2026-07-01 15:58–22:05', '2026-07-02 07:55–16:58'],
  ],
  [
    'a single time, as the device calls it',
    'Employee,Date,Time,State\n12,2026-07-01,08:00,C/In\n12,2026-07-02,17:00,C/Out',
    ['2026-07-01 08:00–', '2026-07-02 –17:00'],
  ],
  [
    'a second shift that ends after midnight',
    'Employee,Date,In,Out\n12,2026-07-01,09:00,13:00\n12,2026-07-01,17:00,00:30',
    ['2026-07-01 09:00–00:30'],
  ],
  ['names beside numbers of the device', 'ID,Name,Date,In,Out\n7,Huda,2026-07-01,08:00,17:00', ['2026-07-01 08:00–17:00']],
  [
    'titles that say nothing',
    'Row,Foo,Bar,Baz\n11,00012,7/13/2026,08:00:10\n12,00012,7/13/2026,17:00:00',
    ['2026-07-13 08:00–17:00'],
  ],
  [
    'the hours of the shift beside the times, and an absence',
    'No,Name,Date,Shift In,Shift Out,First In,Last Out\n12,Huda,2026-07-01,08:00,17:00,07:50,17:10\n12,Huda,2026-07-02,08:00,17:00,,',
    ['2026-07-01 07:50–17:10'],
  ],
  [
    'two pairs of columns',
    'Emp No,Date,In 1,Out 1,In 2,Out 2\n12,2026-07-01,08:00,12:00,13:00,17:00',
    ['2026-07-01 08:00–17:00'],
  ],
  [
    'pairs of columns with the same titles, each with a time forgotten, and midnight where there is none',
    'Emp No,Date,In,Out,In,Out\n12,2026-07-01,08:00,12:00,16:00,21:00\n12,2026-07-02,,12:00,16:00,21:00\n12,2026-07-05,08:00,12:00,16:00,\n12,2026-07-06,08:00,17:00,00:00,00:00',
    ['2026-07-01 08:00–21:00', '2026-07-02 –21:00', '2026-07-05 08:00–', '2026-07-06 08:00–17:00'],
  ],
  [
    'pairs below the parts of the day',
    'Emp No,Date,Morning,,Evening,\n,,In,Out,In,Out\n12,2026-07-01,08:00,12:00,16:00,21:00',
    ['2026-07-01 08:00–21:00'],
  ],
  [
    'pairs whose titles name the parts of the day',
    'رقم الموظف,التاريخ,دخول صباحي,خروج صباحي,دخول مسائي,خروج مسائي\n12,2026-07-01,08:00,12:00,16:00,21:00',
    ['2026-07-01 08:00–21:00'],
  ],
  [
    'pairs whose titles name the parts of the day in other words',
    'رقم الموظف,التاريخ,دخول الصباح,خروج الصباح,دخول الفترة المسائية,خروج الفترة المسائية\n12,2026-07-01,08:00,12:00,16:00,21:00',
    ['2026-07-01 08:00–21:00'],
  ],
  [
    'the hours of the shift below the same titles as the times, and an absence',
    'Emp No,Date,Actual,,Shift,\n,,In,Out,In,Out\n12,2026-07-01,08:20,16:30,08:00,17:00\n12,2026-07-02,,,08:00,17:00',
    ['2026-07-01 08:20–16:30'],
  ],
  [
    'the hours of the shift before the times',
    'Emp No,Date,Shift,,Actual,\n,,In,Out,In,Out\n12,2026-07-01,08:00,17:00,08:20,16:30\n12,2026-07-02,08:00,17:00,,\n12,2026-07-05,08:00,17:00,08:01,17:02',
    ['2026-07-01 08:20–16:30', '2026-07-05 08:01–17:02'],
  ],
  ['counts with the titles of the times', 'Emp No,Date,In,Out,In,Out\n12,2026-07-01,08:00,17:00,1,1', ['2026-07-01 08:00–17:00']],
  [
    'columns from right to left',
    'خروج,دخول,خروج,دخول,التاريخ,رقم الموظف\n21:00,16:00,12:00,08:00,2026-07-01,12',
    ['2026-07-01 08:00–21:00'],
  ],
  [
    'somebody who always presses the wrong button',
    'Employee,Date,Time,State\n12,2026-07-01,07:00,C/Out\n12,2026-07-01,19:00,C/In\n12,2026-07-02,07:02,C/Out\n12,2026-07-02,19:01,C/In',
    ['2026-07-01 07:00–19:00', '2026-07-02 07:02–19:01'],
  ],
])('the days of a clock file: %s', (_, text, days) => {
  // Huda's code is '12', which must also be found from '00012' in a file. Where the file has a
  // device number instead, such as 7, her name has to identify her.
  S.employees.push({ id: 'e2', code: '12', ar: 'هدى', en: 'Huda', hire: '2026-01-01' });
  // No order is passed, as the dates in this table can be read in one way: they begin with the
  // year or, like 7/13/2026, have a number above 12 that cannot be a month.
  const file = read(text);
  // The sequence of the days is compared too, and it need not follow the dates: 30 June stands
  // after 1 July in the second case.
  expect(file.days.map((day) => `${day.date} ${day.in}–${day.out}`)).toEqual(days);
});

// Here the employee comes from a sheet name, a heading or a row, and the date may come from a
// sheet named for the month plus a column for the day. The last list names unreadable rows, with
// the sheet in front where needed: 'Nobody 2' is the second row of that sheet. Sheets without
// attendance, such as a legend or a list of users, must yield neither days nor complaints.
test.each<[string, FileSheet[], string[], string[]]>([
  [
    'a sheet for each employee',
    [
      {
        name: 'E-001 Salem',
        rows: [
          ['Date', 'In', 'Out'],
          ['2026-07-01', '08:00', '17:00'],
          ['2026-07-02', '08:01'],
        ],
      },
      {
        name: 'Huda',
        rows: [
          ['Date', 'In', 'Out'],
          ['2026-07-01', '08:02', '17:02'],
        ],
      },
      {
        name: 'Nobody',
        rows: [
          ['Date', 'In', 'Out'],
          ['2026-07-01', '08:03', '17:03'],
        ],
      },
      { name: 'Legend', rows: [['W', 'Weekend']] },
    ],
    ['e1 01 08:00–17:00', 'e1 02 08:01–', 'e2 01 08:02–17:02'],
    ['Nobody 2'],
  ],
  [
    'headings with the employee',
    [
      {
        name: '',
        rows: [
          ['Code: E-001', 'Name: Salem'],
          ['Date', 'In', 'Out'],
          ['2026-07-01', '08:00', '17:00'],
          ['Code: 99', 'Name: Nobody'],
          ['2026-07-01', '08:03', '17:03'],
          ['Employee: 12 Huda'],
          ['2026-07-01', '08:02', '17:02'],
        ],
      },
      { name: 'Users', rows: [['Code', 'Name', 'Card'], ...Array.from({ length: 9 }, (_, n) => [n, 'Nobody', 7 * n])] },
    ],
    ['e1 01 08:00–17:00', 'e2 01 08:02–17:02'],
    ['4', '5'],
  ],
  [
    'a column for each day',
    [
      {
        name: 'July 2026',
        rows: [
          ['Code', 'Name', 1, 2, 3, 4, 5, 6, 7, 8],
          ['E-001', 'Salem', '08:00\n17:00', '', '', '', '', '22:00 06:00'],
          [99, 'Nobody', '08:03 17:03'],
        ],
      },
    ],
    ['e1 01 08:00–17:00', 'e1 06 22:00–06:00'],
    ['3'],
  ],
  [
    'a column for each day of a week, and what was worked',
    [
      {
        name: 'July 2026',
        rows: [
          ['Code', 5, 6, 7, 8, 9, 10, 11, 'Late'],
          ['E-001', '08:00 17:00', '', '08:01 17:00', '', '', '', '', '00:01'],
        ],
      },
    ],
    ['e1 05 08:00–17:00', 'e1 07 08:01–17:00'],
    [],
  ],
])('the employees of a clock file: %s', (_, sheets, days, unknown) => {
  // The sheets name Huda in different ways, as 'Huda' alone or as '12 Huda', so both her name and
  // her code must be there to match.
  S.employees.push({ id: 'e2', code: '12', ar: 'هدى', en: 'Huda', hire: '2026-01-01' });
  // `read` would put everything on one nameless sheet, but these cases depend on several sheets
  // and on their names.
  const file = completed(readClockFile(sheets, S));
  // Days carry the id of the employee, 'e1', and not the code 'E-001' that the file has.
  expect(file.days.map((day) => `${day.emp} ${day.date.slice(8)} ${day.in}–${day.out}`)).toEqual(days);
  expect(file.unknown).toEqual(unknown);
});

// The two dates are 1 and 2 July if the month comes first, and 7 January and 7 February if the day
// does. Neither reading is impossible, so none may be picked silently.
test('dates that can be read in two ways are asked about', () => {
  const text = 'E-001,07/01/2026,08:00,17:00\nE-001,07/02/2026,08:00,17:00';
  // The whole file is held back, and the first doubtful date is handed over for the question. Its
  // rows are not listed as unreadable, because an order will make them readable.
  expect(read(text)).toEqual({ days: [], unknown: [], unclear: '07/01/2026' });
  expect(read(text, 'mdy').days.map(({ date }) => date)).toEqual(['2026-07-01', '2026-07-02']);
});

// With the month first, the three dates would be the 6th of January, February and March, one day
// in each. As 1, 2 and 3 June they are days in a row, so no order has to be asked for.
test('nobody comes on one day of each month only: such dates have their day first', () => {
  const days = ['01/06/2026', '02/06/2026', '03/06/2026'];
  const texts = read(days.map((day) => `E-001,${day},08:00,17:00`).join('\n'));
  // A spreadsheet with other settings takes them for days of January, February and March.
  const turned = [1, 2, 3].map((month) => ['E-001', new Date(Date.UTC(2026, month - 1, 6)), '08:00', '17:00']);
  // The cells that are real dates hold 6 January, 6 February and 6 March. They must be turned back
  // to the same three days of June as the texts, also without a question.
  for (const file of [texts, completed(readClockFile([{ name: '', rows: turned }], S))])
    expect([file.unclear, file.days.map(({ date }) => date)]).toEqual([undefined, ['2026-06-01', '2026-06-02', '2026-06-03']]);
});

test('an import completes and replaces times, and leaves days without them as they were', () => {
  // The file has a row for this day without times, which must leave the holiday in place.
  recordHoliday('2026-07-05', '2026-07-05');
  // A clock-in from the file ends the absence, while the clock-out, the overtime and the note
  // survive.
  attSet('e1', '2026-07-01', { st: 'A', out: '15:00', ot: 2, note: 'x' });
  // The file has the word 'Missing' as the clock-in and 17:00 as the clock-out. The stored 08:00
  // and its source stay, and the clock-out is added.
  attSet('e1', '2026-07-02', { in: '08:00', src: 'ess' });
  // The file brings 16:00 for this day, earlier than the stored clock-out, so 17:00 remains.
  attSet('e1', '2026-07-06', { in: '08:00', out: '17:00' });
  // The file brings 09:40 and 17:00. The stored clock-in of 07:30 stays, and the later clock-out
  // replaces 09:00.
  attSet('e1', '2026-07-09', { in: '07:30', out: '09:00', src: 'ess' });
  const rows = [
    '01,08:00,',
    '02,Missing,17:00',
    '04,08:20,16:00',
    '05,,',
    '06,,16:00',
    '07,-,-',
    '08,00:00,00:00',
    '09,09:40,17:00',
  ];
  const { days, unknown } = read(rows.map((row) => `E-001,2026-07-${row}`).join('\n'));
  completed(importClockDays(days));
  // The whole month is compared, so this also proves that the dashes of the 7th and the two
  // midnights of the 8th created no record.
  expect(daysOf()).toEqual({
    '01': { in: '08:00', out: '15:00', ot: 2, note: 'x' },
    '02': { in: '08:00', out: '17:00', src: 'ess' },
    '04': { in: '08:20', out: '16:00' },
    '05': { st: 'H' },
    '06': { in: '08:00', out: '17:00' },
    '09': { in: '07:30', out: '17:00', src: 'ess' },
  });
  // Words, dashes and empty cells in place of times mean that there is no time. They must not make
  // the row count as unreadable.
  expect(unknown).toEqual([]);
});

// The clock-out at 07:00 on 1 July ends the night of 30 June, which is already recorded. It is no
// time of 1 July, so the absence entered for that day must stand.
test('the nights of a guard, uploaded again, stay as they are', () => {
  attSet('e1', '2026-06-30', { in: '19:00' });
  attSet('e1', '2026-07-01', { st: 'A' });
  const times = ['01,07:00,Out', '02,19:00,In', '03,07:01,Out', '03,19:02,In', '04,07:03,Out', '04,19:04,In'];
  const file = ['Employee,Date,Time,State', ...times.map((row) => `E-001,2026-07-${row}`)].join('\n');
  // The second round starts from the records that the first one left. A night that already has its
  // end must not lose it, nor pass a time on to a neighbouring day. That is why the file is also
  // read again inside the loop.
  for (const _ of ['first', 'again']) {
    completed(importClockDays(read(file).days));
    expect([daysOf('2026-06'), daysOf()]).toEqual([
      { '30': { in: '19:00', out: '07:00' } },
      { '01': { st: 'A' }, '02': { in: '19:00', out: '07:01' }, '03': { in: '19:02', out: '07:03' }, '04': { in: '19:04' } },
    ]);
  }
});

// Without a column for the direction, 06:03 on 1 July could pass for a clock-in. It has to
// complete the night that began at 21:50 on 30 June, and 1 July must stay without a record in both
// rounds.
test('the end of a night that began before the file, uploaded again without directions, stays as it is', () => {
  attSet('e1', '2026-06-30', { in: '21:50' });
  const times = ['01,06:03', '02,21:55', '03,06:05', '03,21:48', '04,06:01'];
  const file = ['Employee,Date,Time', ...times.map((row) => `E-001,2026-07-${row}`)].join('\n');
  for (const _ of ['first', 'again']) {
    completed(importClockDays(read(file).days));
    expect([daysOf('2026-06'), daysOf()]).toEqual([
      { '30': { in: '21:50', out: '06:03' } },
      { '02': { in: '21:55', out: '06:05' }, '03': { in: '21:48', out: '06:01' } },
    ]);
  }
});

/** Gives Salem a shift on all days but Friday and Saturday. */
function giveShift(start: string, end: string): void {
  // The start doubles as the id. Shifts of earlier calls stay in the list, where `hoursFor` tries
  // them as those of a colleague.
  S.shifts.push({ id: start, ar: start, en: '', start, end, days: [0, 1, 2, 3, 4] });
  // The last call decides which shift is Salem's own, so the order of several calls matters.
  Object.assign(S.employees[0] ?? {}, { shift: start });
}

describe('nights are found by the start of the shift', () => {
  // One time in a row, against a pair in a row below. The pair may be no more than the first and
  // the last time of a day: for a shift from 19:00, '07:00,18:55' is the end of the night before
  // and the start of the next.
  const PUNCHES = 'Employee,Date,Time';
  const DAYS = 'Employee,Date,In,Out';
  // 1 July is a Wednesday.
  test.each<[string, start: string, rows: string[], days: string[]]>([
    [
      'the first and last time of each day, and one corrected by hand',
      '19:00',
      [DAYS, '01,07:00,18:55', '02,07:02,19:40', '03,07:01,', '05,18:50,07:03'],
      ['30 –07:00', '01 18:55–07:02', '02 19:40–07:01', '05 18:50–07:03'],
    ],
    [
      'the end beside the beginning, and a forgotten clock-in',
      '19:00',
      [DAYS, '01,18:55,10:30', '02,,07:01'],
      ['01 18:55–10:30', '02 –07:01'],
    ],
    [
      'a pair of times with the end of a night, and one with the start of the next',
      '19:00',
      ['Employee,Date,In 1,Out 1,In 2,Out 2', '01,18:55,,,', '02,,07:02,18:50,', '03,,07:01,,'],
      ['01 18:55–07:02', '02 18:50–07:01'],
    ],
    ['a file for one day', '19:00', [PUNCHES, '01,07:00', '01,18:55'], ['30 –07:00', '01 18:55–']],
    ['the button pressed again', '19:00', [PUNCHES, '01,18:50', '01,19:30', '02,07:00'], ['01 18:50–07:00']],
    ['a break soon after the start', '18:00', [PUNCHES, '01,18:00', '01,19:35', '01,20:05', '02,00:10'], ['01 18:00–00:10']],
    [
      'a clerk who stays until the next afternoon',
      '22:00',
      [PUNCHES, '05,22:00', '06,15:05', '06,22:00', '07,06:00'],
      ['05 22:00–15:05', '06 22:00–06:00'],
    ],
    [
      'a restaurant, by the first and last time of each day',
      '16:00',
      [DAYS, '01,16:00,', '02,00:15,16:05', '03,00:10,'],
      ['01 16:00–00:15', '02 16:05–00:10'],
    ],
    [
      'a restaurant: gone home soon, and a morning for a colleague',
      '16:00',
      [PUNCHES, '01,16:00', '01,17:30', '02,07:00'],
      ['01 16:00–17:30', '02 07:00–'],
    ],
    ['a restaurant: a break without its end', '16:00', [PUNCHES, '01,16:00', '01,19:30', '02,00:10'], ['01 16:00–00:10']],
    [
      'a restaurant from noon, the end beside the beginning, and a forgotten clock-in',
      '12:30',
      [DAYS, '01,11:55,22:05', '02,11:50,00:40', '05,,00:20'],
      ['01 11:55–22:05', '02 11:50–00:40', '05 –00:20'],
    ],
    [
      'a restaurant: a forgotten clock-in, and gone home soon',
      '16:00',
      ['Employee,Date,Time,State', '01,17:30,Out', '02,16:00,In', '03,00:10,Out'],
      ['01 –17:30', '02 16:00–00:10'],
    ],
    ['a long evening', '19:00', [PUNCHES, '01,12:30', '01,23:30'], ['01 12:30–23:30']],
    [
      'an evening shift and a double one',
      '18:00',
      [DAYS, '01,17:55,23:05', '02,10:00,23:00'],
      ['02 10:00–23:00', '01 17:55–23:05'],
    ],
    [
      'a shift from midnight',
      '00:00',
      [PUNCHES, '04,23:50', '05,08:05', '05,23:55', '06,08:00', '07,00:20', '07,08:01'],
      ['05 00:00–08:05', '06 00:00–08:00', '07 00:20–08:01'],
    ],
    [
      'a shift from midnight, beside the day before',
      '00:00',
      [DAYS, '04,23:50,08:05', '05,23:55,08:00'],
      ['05 00:00–08:05', '06 00:00–08:00'],
    ],
    [
      'a shift from midnight, beside its own day',
      '00:00',
      [DAYS, '08,23:50,08:05', '09,23:55,08:00'],
      ['08 23:50–08:05', '09 23:55–08:00'],
    ],
  ])('%s', (_, start, [titles, ...rows], days) => {
    // Shifts that run past midnight are entered as ending at 23:59, so the end says nothing about
    // when the night is over. The shift from midnight ends on its own day and has its real end.
    giveShift(start, start === '00:00' ? '08:00' : '23:59');
    // The rows of the table begin with the day, and the code and the month are put in front. The
    // titles must stay as they are.
    const file = read([titles, ...rows.map((row) => `E-001,2026-07-${row}`)].join('\n'));
    // The day stands without its month, so a leading '30' is 30 June. The sequence counts here as
    // well.
    expect(file.days.map((day) => `${day.date.slice(8)} ${day.in}–${day.out}`)).toEqual(days);
  });
});

// The lone 22:05 lies near the end of the shift and has to be kept as a clock-out. The file of the
// next day must neither change it nor join it to the 13:00 of 2 July.
test('a clock-in that was forgotten in the afternoon, when each day has a file of its own', () => {
  giveShift('13:00', '22:00');
  for (const rows of [['01,22:05'], ['02,13:00', '02,22:00']]) {
    const file = ['Employee,Date,Time', ...rows.map((row) => `E-001,2026-07-${row}`)].join('\n');
    completed(importClockDays(read(file).days));
  }
  expect(daysOf()).toEqual({ '01': { out: '22:05' }, '02': { in: '13:00', out: '22:00' } });
});

describe('what a day costs', () => {
  // Runs one row through reading and import, as a file of its own. Two calls therefore stand for
  // two files, the second of which meets the records of the first.
  const upload = (row: string): void => completed(importClockDays(read(`E-001,2026-07-${row}`).days));
  // An empty form. `save` lays the given fields over it, so a time that a case leaves out is saved
  // as empty and not kept from before.
  const entered = { st: '' as const, in: '', out: '', ot: 0, note: '' };
  const save = (date: string, day: Partial<Parameters<typeof saveDay>[2]>): void => saveDay('e1', date, { ...entered, ...day });
  const holiday = (): void => recordHoliday('2026-07-01', '2026-07-01');

  // 1 July is a Wednesday, 3 July a Friday.
  test.each<[string, day: string, expected: object, () => unknown]>([
    ['a holiday that was worked', '01', { late: 0, early: 0 }, () => [holiday(), upload('01,10:00,12:00')]],
    ['a holiday recorded afterwards', '01', { late: 0, in: '10:00' }, () => [upload('01,10:00,12:00'), holiday()]],
    ['a holiday that was filled in before', '01', { st: 'H' }, () => [fillPresent('2026-07'), holiday()]],
    [
      'a night to which somebody came after midnight',
      '01',
      { early: 0 },
      () => [giveShift('23:00', '23:59'), attSet('e1', '2026-07-01', { in: '00:05', out: '07:00' })],
    ],
    [
      'the night of a colleague, from a little before the end of the own shift',
      '01',
      { late: 0, early: 0 },
      () => [giveShift('07:00', '19:00'), upload('01,18:50,07:00')],
    ],
    ['a rest day that was worked', '03', { late: 0, early: 0 }, () => upload('03,10:00,12:00')],
    ['an absence on a rest day', '03', { st: 'A' }, () => save('2026-07-03', { st: 'A' })],
    [
      'lateness that was excused, in the next file',
      '01',
      { late: 0, early: 0 },
      () => [save('2026-07-01', { st: 'P', in: '10:00', out: '16:00' }), upload('01,10:00,16:00')],
    ],
    [
      'a clock-in that was corrected, in the next file',
      '01',
      { in: '08:05', out: '17:00', late: 0 },
      () => [upload('01,10:00,12:00'), save('2026-07-01', { in: '08:05', out: '12:00' }), upload('01,10:00,17:00')],
    ],
    [
      'a clock-out that was corrected, in the next file',
      '01',
      { out: '17:00', early: 0 },
      () => [upload('01,08:00,12:00'), save('2026-07-01', { in: '08:00', out: '17:00' }), upload('01,08:00,12:00')],
    ],
    [
      'a clock-out that was corrected to an earlier time, in the next file',
      '01',
      { out: '12:00', early: 300 },
      () => [upload('01,08:00,17:30'), save('2026-07-01', { in: '08:00', out: '12:00' }), upload('01,08:00,17:30')],
    ],
    [
      'a clock-in that was corrected, as the only time of the next file',
      '01',
      { in: '08:00', late: 0, early: 0 },
      () => [upload('01,09:40,09:44'), save('2026-07-01', { in: '08:00' }), upload('01,09:40,09:44')],
    ],
    [
      'a clock-in that was corrected beside the same clock-out',
      '01',
      { late: 0, early: 0 },
      () => [upload('01,09:40,09:40'), save('2026-07-01', { in: '08:00', out: '09:40' })],
    ],
    [
      'an afternoon that was noted as the clock-in, and corrected',
      '01',
      { late: 0, early: 0 },
      () => [upload('01,15:00,15:00'), save('2026-07-01', { in: '08:00' }), upload('01,15:00,15:00')],
    ],
    [
      'a clock-in that was added to a single clock-out',
      '01',
      { late: 0, early: 120 },
      () => [upload('01,15:00,15:00'), save('2026-07-01', { in: '08:00', out: '15:00' }), upload('01,15:00,15:00')],
    ],
    [
      'somebody who left at the time that was noted as the clock-in',
      '01',
      { late: 0, early: 420 },
      () => [upload('01,10:00,'), save('2026-07-01', { in: '08:00', out: '10:00' }), upload('01,10:00,10:00')],
    ],
    [
      'a later clock-out in the next file',
      '01',
      { in: '08:00', out: '17:05' },
      () => [upload('01,08:00,12:00'), upload('01,17:05,')],
    ],
    [
      'an earlier time in the next file',
      '01',
      { in: '10:00', out: '17:00' },
      () => [upload('01,10:00,17:00'), upload('01,08:00,')],
    ],
    ['a single time, written twice', '01', { late: 0, early: 0 }, () => upload('01,07:53,07:53')],
    [
      'a day that a night nurse worked',
      '01',
      { late: 0, early: 0 },
      () => [giveShift('07:00', '15:00'), giveShift('22:00', '23:59'), upload('01,06:55,15:05')],
    ],
    [
      'the evening of a colleague, on standard hours',
      '01',
      { late: 0, early: 0 },
      () => [giveShift('14:00', '22:00'), Object.assign(S.employees[0] ?? {}, { shift: '' }), upload('01,13:55,22:05')],
    ],
    [
      'lateness on standard hours, beside a shift that begins later',
      '01',
      { late: 275, early: 0 },
      () => [giveShift('10:00', '18:00'), Object.assign(S.employees[0] ?? {}, { shift: '' }), upload('01,12:35,17:00')],
    ],
    [
      'lateness of an earlier release beside "Present"',
      '01',
      { late: 120 },
      () => attSet('e1', '2026-07-01', { st: 'P', in: '10:00' }),
    ],
  ])('%s', (_, day, expected, happens) => {
    // The steps are wrapped in a function because the table is built before any company is open.
    // Within a case they run from left to right, which matters: a correction before the upload is
    // not the same as one after it.
    happens();
    // The fields named by a case are compared, the others ignored. For the lateness of 275
    // minutes, 12:35 to 17:00 is 265 minutes, less than half of the 540 from 08:00 to 17:00.
    // `hoursFor` then tries 10:00 to 18:00, but 265 is below the 270 needed there too, so the
    // standard hours count: 12:35 less 08:00.
    expect(attDays(S, S.employees[0] as Employee, '2026-07').get(`2026-07-${day}`)).toMatchObject(expected);
  });

  // The last case is the limit: 10:00 to 14:00 is 240 of 480 minutes, exactly half, so no swap is
  // considered and the 240 minutes since 06:00 are late. In the first, 10 minutes fall within the
  // own shift and all 480 within the evening one, which leaves nothing lost.
  test.each([
    ['the evening shift', '13:50', '22:05', { late: 0, early: 0 }],
    ['the evening shift, left early', '13:50', '21:00', { late: 0, early: 60 }],
    ['the evening shift until midnight', '15:55', '00:10', { late: 0, early: 0 }],
    ['half of the own shift', '10:00', '14:00', { late: 240, early: 0 }],
  ])('of the morning shift, somebody who worked %s', (_, came, out, lost) => {
    giveShift('14:00', '22:00');
    // 23:59 is measured as midnight, which makes this shift 480 minutes long like the other two.
    giveShift('16:00', '23:59');
    // This call comes last, so that the morning shift is the own one and the other two are those
    // of colleagues.
    giveShift('06:00', '14:00');
    upload(`01,${came},${out}`);
    expect(attDays(S, S.employees[0] as Employee, '2026-07').get('2026-07-01')).toMatchObject(lost);
  });
});

// Of the 15 days up to today, four are weekends, one is a holiday and one has an absence, which
// leaves 9 to fill.
test('filling marks past working days without a record, today included', () => {
  // The holiday spans two months and so must be stored in two records, one for June and one for
  // July.
  recordHoliday('2026-06-30', '2026-07-01');
  saveDay('e1', '2026-07-02', { st: 'A', in: '', out: '', ot: 0, note: '' });
  // 3, 4, 10 and 11 July are weekends, and today is the 15th.
  expect(fillPresent('2026-07')).toBe(9);
  // The holiday is not overwritten, today is filled with the standard hours, tomorrow stays empty,
  // and June gains nothing beside its holiday.
  expect([daysOf()?.['01'], daysOf()?.['15'], daysOf()?.['16'], daysOf('2026-06')]).toEqual([
    { st: 'H' },
    { in: '08:00', out: '17:00' },
    undefined,
    { '30': { st: 'H' } },
  ]);
});

test('what a day or a holiday may be', () => {
  // Both values sit on their limits: equal times and exactly 12 hours of overtime are still
  // accepted. The cases below go just past them, with 12.5 hours and with a clock-out one minute
  // before the clock-in.
  const day = { st: '' as const, in: '08:00', out: '08:00', ot: 12, note: '' };
  const save = (more: Partial<typeof day>) => refusal(() => saveDay('e1', '2026-07-01', { ...day, ...more }));
  expect([save({}), save({ ot: 12.5 }), save({ out: '07:59' })]).toEqual([
    'not refused',
    'Overtime must be between 0 and 12 hours',
    'Clock out is before clock in',
  ]);
  // Both ends count, so 1 to 21 July is 21 days, one too many.
  expect(refusal(() => recordHoliday('2026-07-01', '2026-07-21'))).toBe('Enter a valid period of up to 20 days');

  // The server asks again.
  const sent = (ot: number) => {
    // The record is built by hand, so the checks of `saveDay` are not involved. Its id has to be
    // the period and the employee joined as `attId` does it.
    const after = { id: '2026-08|e1', period: '2026-08', emp: 'e1', days: { '01': { ot } } };
    return judge(booksOf(S), [{ list: 'attendance', after }]).map(({ en }) => en);
  };
  // The rules for the books must draw the same line as the entry form, with the same message: 12
  // hours pass and 13 do not.
  expect([sent(12), sent(13)]).toEqual([[], ['Overtime must be between 0 and 12 hours']]);
});
