/*
 * Pins down which written dates, months and spellings the parser accepts, and that it answers with
 * null or an empty text for the rest.
 */
import { expect, test } from 'vitest';
import { bDate, bNorm, dateOrder, lastDayOf } from './written-values.rules.ts';

test('a column tells how its dates are written', () => {
  // The second column holds a 25 on either side, so no order fits all its dates and day first is
  // the fallback.
  expect([dateOrder(['01/05/2026', '01/25/2026']), dateOrder(['01/05/2026', '25/01/2026', '01/25/2026'])]).toEqual([
    'mdy',
    'dmy',
  ]);
});

// Serial 32874 is the first day of 1990, the earliest year accepted. The day is only checked
// against 31, so 31 April passes.
test.each([
  [new Date('2026-07-15'), '2026-07-15'],
  [45306.9, '2024-01-15'],
  [32873, null],
  [32874, '1990-01-01'],
  [20240115, null],
  ['2024/1/5 10:30', '2024-01-05'],
  ['15.01.24', '2024-01-15'],
  ['١٥/٠١/٢٠٢٤', '2024-01-15'],
  ['31/12/89', '2089-12-31'],
  ['31/04/2024', '2024-04-31'],
  ['01/15/2024', null],
  ['15-January-2024', '2024-01-15'],
  ['15 أبريل 2024', '2024-04-15'],
  ['15 Foo 2024', null],
  ['13/Dec/2026', '2026-12-13'],
  ['05DEC26', '2026-12-05'],
  ['05DEC2026 10:15', '2026-12-05'],
  ['05DEC261', null],
  ['20261213', null],
  ['Sept 5, 2024', '2024-09-05'],
  ['Wed, 02 Dec 2026 10:15', '2026-12-02'],
  ['total', null],
])('the date in "%s" is %s', (written, date) => {
  expect(bDate(written)).toBe(date);
});

// A full date has three parts and isn't taken for a month.
test.each([
  ['04/2027', '2027-04-30'],
  ['2028-02', '2028-02-29'],
  ['Apr-27', '2027-04-30'],
  ['كانون الأول 2027', '2027-12-31'],
  ['13/2027', ''],
  ['15/04/2027', ''],
  ['see box', ''],
])('the month in "%s" ends on %s', (written, date) => {
  expect(lastDayOf(written)).toBe(date);
});

test('normalises spelling variants and reads US dates on request', () => {
  expect(bNorm('  شَرِكةُ  إيـداع\u00A0١٢ ')).toBe(bNorm('شركه ايداع 12'));
  // Zero counts as empty here, just like null.
  expect([bNorm(0), bNorm(null), bNorm('على VAT')]).toEqual(['', '', 'علي vat']);
  expect([bDate('01/15/2024', 'mdy'), bDate('15/01/2024', 'mdy')]).toEqual(['2024-01-15', null]);
});
