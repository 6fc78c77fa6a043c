import { ctyP } from '../countries.ts';
import { r2 } from '../money.ts';
import type { Employee } from '../records.ts';

/** The income tax that employers withhold, in the countries that have one. Bands are annual, rates in percent. */
type Band = readonly [upTo: number, rate: number];

const EGYPT: readonly Band[] = [
  [40_000, 0],
  [55_000, 10],
  [70_000, 15],
  [200_000, 20],
  [400_000, 22.5],
  [1_200_000, 25],
  [Number.POSITIVE_INFINITY, 27.5],
];
/** Above each of these amounts, one more of the lowest bands no longer applies. */
const EGYPT_STEPS = [600_000, 700_000, 800_000, 900_000, 1_200_000];

const JORDAN: readonly Band[] = [
  [5_000, 5],
  [10_000, 10],
  [15_000, 15],
  [20_000, 20],
  [1_000_000, 25],
  [Number.POSITIVE_INFINITY, 30],
];

/** The tax-free part of a year's wage, and the bands above it. In Jordan, dependants double the tax-free amount. */
export const SALARY_TAX = { EG: { free: 20_000, bands: EGYPT }, JO: { free: 9_000, bands: JORDAN } } as const;

/** Taxes the part of the amount in each band at the band's rate. */
function progressive(amount: number, bands: readonly Band[]): number {
  let from = 0;
  let total = 0;
  for (const [upTo, rate] of bands) {
    if (amount > from) total += ((Math.min(amount, upTo) - from) * rate) / 100;
    from = upTo;
  }
  return total;
}

/** The Egyptian tax of a year on the wage after social insurance. */
export function egyptianTax(annual: number): number {
  const taxable = Math.max(0, annual - SALARY_TAX.EG.free);
  return progressive(taxable, EGYPT.slice(EGYPT_STEPS.filter((step) => taxable > step).length));
}

/** The tax of a year on the wage after social insurance. */
export const PTAX: Readonly<Record<'EG' | 'JO', (annual: number, e: Employee) => number>> = {
  EG: egyptianTax,
  JO: (annual, e) => {
    const { free } = SALARY_TAX.JO;
    const taxable = Math.max(0, annual - free - (e.dependants ? free : 0));
    return progressive(taxable, JORDAN) + Math.max(0, taxable - 200_000) / 100;
  },
};

/** The income tax withheld from an employee's pay of a month. */
export function payTax(e: Employee, gross: number, insurance: number): number {
  const { ptax } = ctyP();
  if (!ptax || e.itaxOff) return 0;
  return r2(PTAX[ptax](Math.max(0, (gross - insurance) * 12), e) / 12);
}
