/*
 * Opens a company in each of five countries and compares the plain text of eosCalcText with the
 * expected sentence.
 */
import { expect, test } from 'vitest';
import { openCompany } from '../../ledger/testing/testing.ts';
import { plainText } from '../tables/tables.ts';
import { eosCalcText } from './end-of-service.ts';

test('the reckoning of an award follows the law of the country', () => {
  // KW stays within its first five years and so has a single part. SA shows its 100%, while OM
  // leaves it out.
  const cases: [country: string, years: number, factor: number, text: string][] = [
    ['SA', 7.5, 100, 'Half wage × 5.000 + full wage × 2.500 yrs = 9,000.00 × 100%'],
    ['KW', 3, 50, '15 days × 3.000 yrs = 9,000.00 × 50%'],
    ['BH', 4, 100, 'Half month × 3.000 + one month × 1.000 yrs to Feb 2024 = 9,000.00'],
    ['OM', 7.5, 100, 'One month basic × 7.500 yrs = 9,000.00'],
    ['EG', 7.5, 50, 'Covered by social insurance'],
  ];
  for (const [country, years, factor, text] of cases) {
    openCompany((d) => {
      d.settings.company.country = country;
    });
    expect(plainText(eosCalcText(years, 2000, 9000, factor))).toBe(text);
  }
});
