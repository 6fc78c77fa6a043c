/*
 * Checks how a single amount is read from text, number or other values, and how a whole column
 * settles what its commas mean.
 */
import { expect, test } from 'vitest';
import { hasDecimalCommas, writtenAmount } from './written-amounts.ts';

// In "12.05.2026" nothing but separators stands between the digits, so it counts as one figure,
// and `parseFloat` stops at the second point.
test.each([
  ['1,234.56', 1234.56],
  ['1.234,56', 1234.56],
  ['1 234,56', 1234.56],
  ['1234,5', 1234.5],
  ['1,234', 1234],
  ['1,234,56', 123456],
  ['1.234.567,00', 1234567],
  ['1.234.567', 1234567],
  ['12.05.2026', 12.05],
  // A comma that can't separate thousands separates decimals.
  ['0,125', 0.125],
  ['1234,567', 1234.567],
  ['12,3456', 12.3456],
  ['1.5E+05', 150_000],
  ['6,5E-02', 0.065],
  ['1,500/-', 1500],
  ['1,500/50', 1500.5],
  ['1.500/00', 1500],
  ['(500.00)', -500],
  ['500.00-', -500],
  ['500 Dr', -500],
  ['500.00Dr', -500],
  ['SAR -500.00', -500],
  ['\u2212500.00', -500],
  ['\u200F500.00-\u200F', -500],
  ['500 CR', 500],
  ['SAR 1,500.00', 1500],
  ['ر.س 345.00', 345],
  ['1,345.50 ر.س.', 1345.5],
  ['١٬٢٣٤٫٥٠', 1234.5],
  ['٥٠٠ مدين', -500],
  ['(0)', 0],
  ["1'500.50", 1500.5],
  ['1´500', 1500],
  // Two figures are none.
  ['4500+4500', null],
  ['3:1', null],
  ['100-10', null],
  ['12 m2', null],
  [12.5, 12.5],
  [Number.NaN, null],
  ['abc', null],
  ['', null],
  [undefined, null],
  [new Date('2026-01-01'), null],
])('the amount in "%s" is %s', (written, amount) => {
  // `toBe` tells 0 from -0, so "(0)" also checks that a zero isn't negated.
  expect(writtenAmount(written)).toBe(amount);
});

test('a column tells how its figures are written', () => {
  const read = (...cells: string[]): (number | null)[] => cells.map((cell) => writtenAmount(cell, hasDecimalCommas(cells)));
  // 0,125 can't be grouped thousands, which turns 1,250 into 1.25 as well.
  expect(read('0,125', '1,250', '12')).toEqual([0.125, 1.25, 12]);
  expect(read('1.234,50', '1.250')).toEqual([1234.5, 1250]);
  // An exchange rate beside them.
  expect(writtenAmount('0.082', true)).toBe(0.082);
  // Typed by hand, one decimal comma says nothing about the others.
  expect(read('12,5', '1,250')).toEqual([12.5, 1250]);
  // The point in 7.5 overrules the column's commas, but 0,125 stays a decimal because of its
  // leading 0.
  expect(read('0,125', '1,250', '7.5')).toEqual([0.125, 1250, 7.5]);
});
