/*
 * Pins the exact results of the helpers for money, dates, document numbers and the audit trail,
 * mostly at their edges: halves, malformed or extreme dates, leap days and very long numbers.
 * Several helpers read the settings or counters of the open company in `S`, so some tests change
 * these halfway and expect the next call to follow.
 */
import { beforeEach, expect, test } from 'vitest';
import { atTime } from '../kernel/clock.ts';
import { S } from '../kernel/state.ts';
import { nm } from '../kernel/texts.ts';
import { audit } from './audit.ts';
import {
  addDays,
  addMonths,
  datesFrom,
  daysBetween,
  fyStartFor,
  isYearlyDay,
  lastYearsDay,
  monLabel,
  monthEnd,
  monthsBetween,
  monthsFrom,
  NO_END,
  ymAdd,
} from './dates.ts';
import { compact, fmt, fmtQ, fmtRate, r2, r4, sum } from './money.ts';
import { nextCode, nextFree, nextNo } from './numbers.ts';
import { openCompany } from './testing/testing.ts';

beforeEach(() => {
  // Tests change the currency, the start of the year and the counters, which must not carry over
  // into the next test.
  openCompany();
});

test('money is rounded and shown by the currency', () => {
  // Halves go towards the larger value, so -1.005 becomes -1 and not -1.01. The last value would
  // round to -0, which `toEqual` tells apart from 0.
  expect([1.005, -1.005, 0.125, -0.125, -0.001].map(r2)).toEqual([1.01, -1, 0.13, -0.12, 0]);
  // The sum is rounded once at the end: 0.004 twice gives 0.008 and so 0.01, while rounding each
  // first would give 0.
  expect([r4(1.00005), sum([0.1, 0.2, 'x']), sum([0.004, 0.004])]).toEqual([1.0001, 0.3, 0.01]);
  // Brackets start just beyond -0.004, so -0.0045 gets them although its digits show as zero.
  expect([-0.004, -0.0045, -12.5, 1234567.891, 'x'].map((n) => fmt(n))).toEqual([
    '0.00',
    '(0.00)',
    '(12.50)',
    '1,234,567.89',
    '0.00',
  ]);
  expect([2.5, 0.12345, -3, 1200, Number.NaN].map(fmtQ)).toEqual(['2.5', '0.123', '-3', '1,200', '0']);
  expect([999, 1000, 1500, 250000, -1200000, -7.2].map(compact)).toEqual(['999', '1K', '1.5K', '250K', '-1.2M', '-7']);
  // The cached decimals must follow this change to a currency with three.
  S.settings.currency = 'OMR';
  expect([r2(1.2345), fmt(1.2)]).toEqual([1.235, '1.200']);
  expect([3.75, 0.384497].map(fmtRate)).toEqual(['3.7500', '0.384497']);
});

test('halves go up in amounts of every size: the tax on each of 200,000 amounts is exact', () => {
  const wrong = [];
  // 15 % of each amount, counted in whole hundredths.
  for (let cents = 1; cents <= 200_000; cents++) {
    // Whole numbers avoid floating-point errors, and adding 50 before the division rounds halves
    // up: 10 cents give (150 + 50) / 100 = 2, for an exact tax of 1.5.
    const tax = Math.floor((cents * 15 + 50) / 100) / 100;
    if (r2(((cents / 100) * 15) / 100) !== tax) wrong.push(cents);
  }
  // The correction in `roundTo` grows with the amount, so it still lifts a half at 1e12.
  expect([wrong, r2(2.175), r2(-2.175), r4(123456.78905), r2(1e12 + 0.005)]).toEqual([[], 2.18, -2.17, 123456.7891, 1e12 + 0.01]);
});

test('the days between two dates end, whatever the dates are', () => {
  const days = (from: string, to: string): number => [...datesFrom(from, to)].length;
  expect([days('2024-02-28', '2024-03-01'), days('2026-03-01', '2026-02-28')]).toEqual([3, 0]);
  expect([days('2026-0-01', '2026-01-31'), days('2026-01-01', '2026'), days('', 'x')]).toEqual([0, 0, 0]);
  // Two thousand years would be some 730,000 days; the range has to stop long before.
  expect(days('0026-01-01', '2026-01-01')).toBeLessThan(4000);
  const months = monthsBetween('2026-11', NO_END);
  expect([months[0], months.at(-1), monthsBetween('x', '2026-01')]).toEqual(['2026-11', '2199-12', []]);
  // A huge count is cut to 1,200 months, a hundred years from the start.
  expect(monthsFrom('2026-01', 1e12).at(-1)).toBe('2125-12');
  // Later dates would come before earlier ones.
  expect([ymAdd('9999-12', 1), addDays(NO_END, 1), monthEnd('9999-12'), addMonths(NO_END, 2)]).toEqual([
    '9999-12',
    NO_END,
    NO_END,
    NO_END,
  ]);
  expect([ymAdd('0000-01', -1), addDays('0000-01-01', -1)]).toEqual(['0000-01', '0000-01-01']);
});

test('dates and months', () => {
  expect([monthEnd('2023-02'), monthEnd('2024-02'), monthEnd('2025-12')]).toEqual(['2023-02-28', '2024-02-29', '2025-12-31']);
  expect([ymAdd('2026-01', -13), ymAdd('2025-11', 3), addDays('2024-02-28', 2)]).toEqual(['2024-12', '2026-02', '2024-03-01']);
  // A day that the target month lacks becomes its last day: 31 January goes to 29 February in a
  // leap year.
  expect([addMonths('2024-01-31', 1), addMonths('2024-02-29', 12), addMonths('2025-01-15', -1)]).toEqual([
    '2024-02-29',
    '2025-02-28',
    '2024-12-15',
  ]);
  expect([daysBetween('2024-03-01', '2024-02-28'), monLabel('2026-07', true)]).toEqual([-2, 'Jul 2026']);
  expect(fyStartFor('2026-03-15')).toBe('2026-01-01');
  S.settings.fyStart = '04-01';
  // With a year that starts in April, March 2026 still belongs to the one begun in 2025.
  expect([fyStartFor('2026-03-15'), fyStartFor('2026-04-01')]).toEqual(['2025-04-01', '2026-04-01']);
  // 29 February is refused because it does not come every year, and "2-1" because it lacks the
  // zeros.
  expect(['04-01', '02-29', '02-30', '13-01', '2-1'].map(isYearlyDay)).toEqual([true, false, false, false, false]);
});

// Columns are today, the date entered and the suggestion. 2026-10-07 lies 90 days before today and
// is suggested, 2026-10-06 at 91 is not. In the fourth row, a year earlier would still be in the
// current year.
test.each([
  ['2027-01-05', '2027-12-28', '2026-12-28'],
  ['2027-01-05', '2027-10-07', '2026-10-07'],
  ['2027-01-05', '2027-10-06', undefined],
  ['2026-12-30', '2027-12-28', undefined],
  ['2027-01-05', '2026-12-28', undefined],
  ['2027-01-05', '', undefined],
])('on %s, %s was probably meant to be %s', (today, date, meant) => {
  expect(atTime(Date.parse(`${today}T12:00:00Z`), () => lastYearsDay(date))).toBe(meant);
});

test('numbers and codes follow those before them', () => {
  S.seq['inv'] = 41;
  // The counter holds the last number used, and a kind without one starts at 1.
  expect([nextNo('inv'), S.seq['inv'], nextNo('apr')]).toEqual(['INV-00042', 42, 'APR-00001']);
  S.settings.prefixes['inv'] = '';
  S.seq['inv'] = 99999;
  // Five digits are a minimum width, so 99999 can grow to six.
  expect(nextNo('inv')).toBe('100000');
  const codes = (...list: string[]) => list.map((code) => ({ code }));
  // CX-9 does not start with "C-" and is not counted; the highest that does is 7.
  expect([nextCode([], 'E-'), nextCode(codes('C-001', 'C-007', 'CX-9'), 'C-'), nextCode(codes('WH-01'), 'WH-', 2)]).toEqual([
    'E-001',
    'C-008',
    'WH-02',
  ]);
});

test('numbers with more digits than the company counts stay out of its own', () => {
  const [bank, next] = ['99999999999999999999', '100000000000000000000'];
  expect(nextCode([{ code: `C-${bank}` }, { code: 'C-004' }], 'C-')).toBe('C-005');
  const taken = new Set([`C-${bank}`, `C-${next}`, 'C-9', 'C-099', 'C']);
  // Every code passed in is itself taken. A short number counts up and keeps its zeros, while one
  // too long to count gets "-2" appended, as does a code without a number.
  const after = (code: string): string => nextFree(code, (other) => !taken.has(other)).code;
  expect([...taken].map(after)).toEqual([`C-${bank}-2`, `C-${next}-2`, 'C-10', 'C-100', 'C-2']);
});

test('a record with one name shows it in both languages, and the trail keeps the newest records', () => {
  expect(nm({ ar: 'نعم' })).toBe('نعم');
  // This makes 3,001 records, one above the limit, so the oldest, "0", drops out and "1" comes
  // first.
  for (let n = 0; n <= 3000; n++) audit('edit', 'item', String(n));
  expect([S.audit.length, S.audit[0]?.ref, S.audit[0]?.user]).toEqual([3000, '1', 'system']);
});
