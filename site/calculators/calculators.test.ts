/*
 * Checks the calculators through the values and words a visitor would read, not through their
 * inner steps. Small helpers first reduce each result to plain strings: `text` flattens markup,
 * `figures` lists an outcome's values and `explain` lists the steps of an award. Most cases are
 * tables of inputs and expected strings, chosen at the limits where a rule changes. Labels and
 * rounding are thus part of what is tested, and a changed wording or rate can fail a case.
 */
import { describe, expect, test } from 'vitest';
import { type Calculator, calculate, type Inputs } from './business.ts';
import { egyptianSalary } from './egyptian-salary.ts';
import { type AwardCountry, explainAward } from './end-of-service.ts';
import { amountIn, type Outcome } from './outcome.ts';
import { saudiInsurance } from './saudi-insurance.ts';
import { vat } from './vat.ts';
import { type ZakatFigures, zakat } from './zakat.ts';

/**
 * Joins neighbouring table cells with a colon and turns every other tag into a bar, so "|100
 * وحدة|" matches only a complete element. The cell borders have to be replaced before the general
 * tag pattern removes them. Direction marks and no-break spaces, which locale formatting may add,
 * are evened out so that expectations can be typed plainly.
 */
const text = (markup: { text: string }): string =>
  markup.text
    .replace(/<\/td><td[^>]*>/g, ': ')
    .replace(/<[^>]+>/g, '|')
    .replace(/[\u200e\u200f]/g, '')
    .replaceAll('\u00a0', ' ')
    .replaceAll('&#39;', "'");

/**
 * Drops the labels and keeps the order of the rows, so moving a row in an outcome breaks the
 * expectations.
 */
const figures = ({ figure, rows }: Outcome): unknown[] => [figure, ...rows.map(([, value]) => value)];

test('typed amounts', () => {
  // A comma is read by its place: "1,234.5" groups thousands, while "12,5" is a decimal. Empty
  // text, letters and a number too large to be finite all give 0.
  expect(['1,234.5', '١٬٢٣٤٫٥', '١،٢٣٤', '1 234', '12,5', '-3', '', 'x', '1e999'].map(amountIn)).toEqual([
    1234.5, 1234.5, 1234, 1234, 12.5, -3, 0, 0, 0,
  ]);
});

describe('break-even, margin and cash runway', () => {
  // The cases cover an exact quotient, one rounded up, one with a floating-point error and one so
  // large that the rounding allowance must stay capped. The rest cover zero costs, missing input
  // and both limits of the margin.
  test.each<[Calculator, Inputs, string[]]>([
    [
      'break-even',
      { fixed: 200, price: 5, variable: 3 },
      ['|100 وحدة|', 'هامش المساهمة: 40%', 'مبيعات نقطة التعادل: 500.00 ر.س.'],
    ],
    ['break-even', { fixed: 201, price: 5, variable: 3 }, ['|101 وحدة|']],
    ['break-even', { fixed: 10, price: 0.3, variable: 0.2 }, ['|100 وحدة|']],
    ['break-even', { fixed: 5_000_000_000, price: 2, variable: 1 }, ['|5,000,000,000 وحدة|']],
    ['break-even', { fixed: 84_000, price: 1850, variable: 1150, target: 35_000 }, ['|120 وحدة|', ': 170 وحدة']],
    ['break-even', { fixed: 0, price: 5, variable: 3 }, ['|0 وحدة|', 'مبيعات نقطة التعادل: 0.00']],
    ['break-even', {}, ['راجع البيانات', 'سعر البيع يجب أن يكون أكبر من التكلفة المتغيرة']],
    ['margin', { cost: 75, price: 100, target: 40 }, ['|25.00 ر.س.|', ': 25%', ': 33.3%', 'لهامش مستهدف 40%: 125.00']],
    ['margin', { cost: 0, price: 100 }, ['غير محددة عند صفر تكلفة']],
    ['margin', { cost: 75, target: 100 }, ['أدخل سعر بيع أكبر من صفر.']],
    ['margin', { cost: 75, price: 100, target: 100 }, ['يجب أن تكون أقل من 100٪.']],
    ['cash-runway', { cash: 360, inflows: 110, outflows: 155 }, ['|8 أشهر|', 'الشهري: 45.00']],
    ['cash-runway', { cash: 5, inflows: 7, outflows: 7 }, ['|لا يوجد استنزاف نقدي|', 'فائض 0.00', 'لا يُستنزف الرصيد']],
  ])('%s with %o', (calculator, inputs, expected) => {
    // Only the listed parts are looked for, so a case says nothing about the other rows of its
    // card.
    const shown = text(calculate(calculator, inputs, 'SAR').result);
    for (const part of expected) expect(shown).toContain(part);
  });
});

describe('the end-of-service award', () => {
  // Picks the English words and returns the amount, one string per row and the note last. The bars
  // left by `text` are removed because the labels and values are wrapped in tags.
  const explain = (country: AwardCountry, wage: number, from: string, to: string, reason: string) => {
    const { amount, rows, note } = explainAward({ country, wage, from, to, reason }, (_, en) => en);
    return [amount, ...rows.map(([label, value]) => `${text(label as never)} ${text(value as never)}`.replaceAll('|', '')), note];
  };

  // Both the first and the last day count: 2023-01-01 to 2024-12-30 is 730 days, exactly 2.000
  // years. Half a wage of 300 for each year makes 300, and the factor of 1/3 takes 200 off again.
  // In the AE case with the cap, 105 + 750 = 855 is cut to 24 wages of 30, which is 720, hence the
  // row of -135.
  test.each<[...Parameters<typeof explain>, string[]]>([
    ['SA', 300, '2023-01-01', '2024-12-30', 'end', ['300.00', 'Half wage × 2.000 yrs 300.00']],
    [
      'SA',
      300,
      '2023-01-01',
      '2024-12-30',
      'resign',
      ['100.00', 'Half wage × 2.000 yrs 300.00', 'Resignation factor × 1/3 -200.00'],
    ],
    ['SA', 365, '2024-01-01', '2024-12-30', 'resign', ['0.00', 'Half wage × 1.000 yrs 182.50', 'Resignation factor × 0 -182.50']],
    ['SA', 0, '2024-01-01', '2024-12-30', 'resign', ['0.00', 'Half wage × 1.000 yrs 0.00']],
    [
      'SA',
      365,
      '2021-01-01',
      '2025-12-31',
      'resign',
      ['609.00', 'Half wage × 5.000 yrs 912.50', 'Full wage × 0.003 yrs 1.00', 'Resignation factor × 2/3 -304.50'],
    ],
    ['OM', 100, '2025-01-01', '2025-12-31', 'resign', ['100.000', 'One month basic × 1.000 yrs 100.000']],
    [
      'AE',
      30,
      '1996-01-01',
      '2025-12-23',
      'resign',
      ['720.00', '21 days × 5.000 yrs 105.00', '30 days × 25.000 yrs 750.00', "Cap: two years' wage -135.00"],
    ],
    ['AE', 30, '2025-01-01', '2025-12-30', 'end', ['0.00']],
    ['AE', 30, '2025-01-02', '2025-01-01', 'end', ['0.00']],
  ])('in %s for a wage of %d from %s to %s, reason %s', (country, wage, from, to, reason, expected) => {
    // The note is cut off here and has its own test below.
    expect(explain(country, wage, from, to, reason).slice(0, -1)).toEqual(expected);
  });

  test('the note tells what resigning costs', () => {
    // The four starts give about 0.5, 3.5, 6.5 and 15.5 years of service, one for each band of the
    // resignation factor.
    const notes = ['2025-01-01', '2022-01-01', '2019-01-01', '2010-01-01'].map((from) =>
      explain('SA', 1, from, '2025-06-30', 'resign').at(-1),
    );
    expect(notes).toEqual([
      'Resignation gives nothing under 2 years (Art. 85).',
      'Resignation gives 1/3 of the award (Art. 85).',
      'Resignation gives 2/3 of the award (Art. 85).',
      'Resignation gives the full award after 10 years (Art. 85).',
    ]);
  });
});

// The values are the net salary, insured wage, employee share, tax, employer share and total cost.
// An insurance wage of 2,000 is raised to 2,700 and one of 20,000 is cut to 16,700.
test.each([
  [{ gross: 10_000, isInsured: true }, ['8,307.50', '10,000.00', '1,100.00', '592.50', '1,875.00', '11,875.00']],
  [{ gross: 3_000, insuranceWage: 2_000, isInsured: true }, ['2,703.00', '2,700.00', '297.00', '0.00', '506.25', '3,506.25']],
  [
    { gross: 4_000, insuranceWage: 20_000, isInsured: true },
    ['2,163.00', '16,700.00', '1,837.00', '0.00', '3,131.25', '7,131.25'],
  ],
  [{ gross: 5_000, isInsured: false }, ['5,000.00', '0.00', '0.00', '0.00', '0.00', '5,000.00']],
])('an Egyptian salary: %o', (salary, expected) => {
  expect(figures(egyptianSalary(salary))).toEqual(expected);
});

// Basic pay and housing make 50,000, above the ceiling, so 45,000 is insured. The new scheme adds
// one point to each share of a national and leaves the rates of others alone.
test.each([
  [true, '', 'حصة الموظف (9.75%)', 'حصة المنشأة (11.75%)', '4,387.50'],
  [true, '2026-07', 'حصة الموظف (10.75%)', 'حصة المنشأة (12.75%)', '4,837.50'],
  [false, '2026-07', 'حصة الموظف (0%)', 'حصة المنشأة (2%)', '0.00'],
])('Saudi insurance, national: %s, new scheme in "%s"', (isSaudi, newSchemeMonth, employee, employer, share) => {
  const { rows } = saudiInsurance({ basic: 40_000, housing: 10_000, other: 0, isSaudi, newSchemeMonth });
  expect(rows[0]).toEqual(['الأجر الخاضع', '45,000.00']);
  expect([rows[1], rows[2]?.[0]]).toEqual([[employee, share], employer]);
});

test('VAT is added to an amount or found in it', () => {
  expect(figures(vat(100, 15, false))).toEqual(['15.00', '100.00', '15.00', '115.00']);
  expect(figures(vat(115, 15, true))).toEqual(['15.00', '100.00', '15.00', '115.00']);
  expect(figures(vat(115, -100, true))).toEqual(['—']);
});

// Each case changes a few figures from zero, with a share of 100 and a Gregorian year unless it
// says otherwise. The values are the amount due, additions, deductions, base, share and rate.
test.each<[string, Partial<ZakatFigures>, string[]]>([
  ['the base is at least the profit', { profit: 100, fixedAssets: 300 }, ['2.58', '100', '300', '100', '100%', '2.5777%']],
  [
    'loans count up to the assets',
    { loans: 500, fixedAssets: 200, investments: 100 },
    ['0.00', '300', '300', '0', '100%', '2.5777%'],
  ],
  ['at most the whole', { equity: 1000, share: 150, isHijri: true }, ['25.00', '1,000', '0', '1,000', '100%', '2.5%']],
  ['no share given', { equity: 1000, share: 0 }, ['0.00', '1,000', '0', '1,000', '0%', '2.5777%']],
])('zakat: %s', (_, more, expected) => {
  const nothing = { equity: 0, provisions: 0, loans: 0, profit: 0, fixedAssets: 0, investments: 0, losses: 0 };
  expect(figures(zakat({ ...nothing, share: 100, isHijri: false, ...more }))).toEqual(expected);
});
