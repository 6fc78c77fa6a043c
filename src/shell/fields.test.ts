/*
 * Pins down how typed and pasted amounts are read, in Western and Arabic digits.
 */
import { expect, test } from 'vitest';
import { figure, figureIn, hasSeveralFigures } from './fields.ts';

test('a figure counts as it looks, whatever keyboard it comes from', () => {
  // A single comma before three digits groups thousands in 1,500, but starts a fraction after a
  // lone 0 or after more than three digits: 0,125 and 1234,567.
  const cases: [typed: string, number][] = [
    ['1,234.50', 1234.5],
    ['١٬٢٣٤٫٥٠', 1234.5],
    ['3,5', 3.5],
    ['0,125', 0.125],
    ['1234,567', 1234.567],
    ['٣،٥', 3.5],
    ['1.234,56', 1234.56],
    ['1,500', 1500],
    ['1.234.567', 1234567],
    ['1,500/-', 1500],
    ['-3', -3],
    // In a field that runs left to right both look the same.
    ['٣-', -3],
    ['', 0],
    ['-', 0],
  ];
  expect(cases.map(([typed]) => figure(typed))).toEqual(cases.map(([, value]) => value));
});

test('of a pasted amount the figure stays', () => {
  // Brackets become a minus sign, so (12.50) gives -12.50.
  const pasted = ['SAR 1,500', '1,500/-', 'ر.س 345.00', '٣٤٥٫٥٠ ر.س.', '(12.50)', '\u221212.50', '.'];
  expect(pasted.map(figureIn)).toEqual(['1,500', '1,500', '345.00', '٣٤٥٫٥٠', '-12.50', '-12.50', '.']);
});

test('several figures pasted at once are told from one with separators', () => {
  // A no-break space joins digits into one figure, whereas a plain space separates two. 31.12.2026
  // splits into 31.12 and 2026.
  const one = ['1,234.50', '1.234.567,89', '1,50,000', '1\u00a0500,25', '١٬٢٣٤٫٥٠ ر.س.', '(12.50)', '3,5', '.5', '-', ''];
  const several = ['250\t300', '250\r\n300', '250 300', '٢٥٠\t٣٠٠', '31/12/2026', '2026-12-31', '31.12.2026', '5-3'];
  expect([one, several].map((texts) => texts.filter(hasSeveralFigures))).toEqual([[], several]);
});
