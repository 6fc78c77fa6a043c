/*
 * Feeds columns of dates and texts to the repair of days whose day and month a spreadsheet has
 * exchanged, and compares the days that come out. withDaysAsMeant either turns the dates of the
 * named columns or leaves the rows as they are; withWeekAsMeant may also answer with text that has
 * two readings.
 */
import { expect, test } from 'vitest';
import type { CellContent } from '../../workbooks/file-sheet.ts';
import { withDaysAsMeant, withWeekAsMeant } from './turned-days.ts';
import { bDate } from './written-values.rules.ts';

/**
 * A time without a zone would be read as local time, so it gets a Z; a bare date is UTC already.
 */
const [FEB_11, MAY_11, NOV_5, NOV_25] = ['2026-02-11', '2026-05-11T09:30', '2026-11-05', '2026-11-25'].map(
  (day) => new Date(day.includes('T') ? `${day}Z` : day),
) as [Date, Date, Date, Date];

// In the first case the days span 287 days as they stand and 23 when turned, from 2 to 25
// November, so they are turned.
test.each<[string, CellContent[], (string | null)[]]>([
  ['dates up to the 12th and texts', [FEB_11, MAY_11, '25/11/2026'], ['2026-11-02', '2026-11-05', '2026-11-25']],
  ['texts with the month first', [FEB_11, MAY_11, '11/25/2026 10:15'], ['2026-11-02', '2026-11-05', null]],
  ['a title and a total', ['Date', FEB_11, '25/11/2026', 'Total'], [null, '2026-11-02', '2026-11-25', null]],
  ['dates only', [FEB_11, MAY_11], ['2026-02-11', '2026-05-11']],
  ['a date after the 12th', [FEB_11, NOV_25, '26/11/2026'], ['2026-02-11', '2026-11-25', '2026-11-26']],
  ['a text that would be a date', [FEB_11, '03/11/2026', '25/11/2026'], ['2026-02-11', '2026-11-03', '2026-11-25']],
  [
    'the first of several months, and a text',
    [new Date('2021-07-01'), new Date('2020-03-01'), '15/06/2022'],
    ['2021-07-01', '2020-03-01', '2022-06-15'],
  ],
  ['a text pasted below typed dates', [NOV_5, NOV_5, '25/11/2026'], ['2026-11-05', '2026-11-05', '2026-11-25']],
])('days as they were meant: %s', (_, cells, days) => {
  // The second column isn't named in the positions, so its dates must stay.
  const rows = withDaysAsMeant(
    cells.map((cell) => [cell, FEB_11]),
    [0],
  );
  expect(rows.map(([cell]) => bDate(cell))).toEqual(days);
  // Compares by identity: an untouched cell is still the same Date object.
  expect(rows.every(([, other]) => other === FEB_11)).toBe(true);
});

test('columns are judged together, and times stay', () => {
  // The second column has no text that would prove a mixture; the 25/11/2026 of the first decides
  // for both.
  const rows = withDaysAsMeant(
    [
      [MAY_11, FEB_11],
      ['25/11/2026', MAY_11],
    ],
    [0, 1],
  );
  expect(rows).toEqual([
    [new Date('2026-11-05T09:30Z'), new Date('2026-11-02')],
    ['25/11/2026', new Date('2026-11-05T09:30Z')],
  ]);
});

// 11 February and 11 May both turn into November 2026, one month, so they become text. 5 November
// and 11 February turn into two different months and stay.
test.each<[string, CellContent[], CellContent[]]>([
  ['the first days of one month', ['Date', FEB_11, MAY_11], ['Date', '02/11/2026', '05/11/2026 09:30']],
  ['one day', [FEB_11, FEB_11], [FEB_11, FEB_11]],
  ['days of a week', [FEB_11, NOV_5], [FEB_11, NOV_5]],
  ['a day of each month, over the new year', [NOV_5, new Date('2027-01-05')], [NOV_5, new Date('2027-01-05')]],
  [
    'a day of each month, below a period',
    ['01/02/2026 - 31/05/2026', FEB_11, MAY_11],
    ['01/02/2026 - 31/05/2026', FEB_11, MAY_11],
  ],
  [
    'the first days of one month, below a period',
    ['01/11/2026 - 07/11/2026', FEB_11, MAY_11],
    ['01/11/2026 - 07/11/2026', '02/11/2026', '05/11/2026 09:30'],
  ],
])('a list of a week has two readings when its dates are a day of several months: %s', (_, cells, days) => {
  // A period stands beside the column.
  const isPeriod = (cell: CellContent): boolean => String(cell).includes(' - ');
  // The period is in column 0, outside the judged positions, but the rows themselves are searched
  // for periods by default.
  const rows = cells.map((cell) => (isPeriod(cell) ? [cell, ''] : ['', cell]));
  expect(withWeekAsMeant(rows, [1]).map(([period, day]) => period || day)).toEqual(days);
});
