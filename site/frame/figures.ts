/*
 * Replaces names in double braces with figures from the application's own tables. On loading, the
 * module fills one map with single figures and one record with deadlines and whole tables;
 * withFigures then looks up each name, first among the settings, then the texts, then the figures.
 * Settings stay as names in the output, and an unknown name throws. A change in the ledger's
 * tables therefore reaches the texts with the next build, and removing a country there makes texts
 * that name it fail.
 */
import { WHT_CATS } from '../../src/extensions/withholding/withholding.rules.ts';
import { ZAKAT_RATE } from '../../src/extensions/zakat/zakat-base.rules.ts';
import { type CountryProfile, CTY } from '../../src/ledger/countries.ts';
import { DP3, roundTo } from '../../src/ledger/money.ts';
import { SALARY_TAX } from '../../src/ledger/payroll/income-tax.ts';
import { defaultRules } from '../../src/tenancy/roles.rules.ts';
import type { Language } from './addresses.ts';

/**
 * Figures that texts name in double braces, such as {{vat.SA}}. They come from the tables with which the application
 * calculates, so that both always agree.
 */

interface Figure {
  /**
   * The figure as it reads when named without an amount, such as 15%.
   */
  shown: string;
  /** A rate in percent can be applied to an amount. */
  rate?: number;
  /**
   * How many decimals an amount gets when the rate is applied to it; the shown text doesn't use
   * it.
   */
  decimals: number;
}

const plainNumber = (value: number): Omit<Figure, 'decimals'> => ({ shown: value.toLocaleString('en-US') });
/**
 * Keeps the rate as a number beside its text. Figures made by plainNumber have none, so asking for
 * them "of" an amount throws.
 */
const percent = (rate: number): Omit<Figure, 'decimals'> => ({ shown: `${rate}%`, rate });

/**
 * Each entry reads one value from a country's profile. Values a profile may lack, such as the
 * least insured wage, fall back to 0, so the text shows 0 and the build goes on.
 */
const OF_COUNTRY: Readonly<Record<string, (country: CountryProfile) => Omit<Figure, 'decimals'>>> = {
  vat: ({ vat }) => percent(vat),
  currency: ({ cur }) => ({ shown: cur }),
  'insurance.employee': ({ ss }) => percent(ss.ee),
  'insurance.employer': ({ ss }) => percent(ss.er),
  'insurance.foreigner.employee': ({ ss }) => percent(ss.otherEe ?? 0),
  'insurance.foreigner.employer': ({ ss }) => percent(ss.other),
  'insurance.cap': ({ ss }) => plainNumber(ss.cap),
  'insurance.least': ({ ss }) => plainNumber(ss.min ?? 0),
  leave: ({ leave }) => plainNumber(leave[0]),
  'leave.later': ({ leave }) => plainNumber(leave[1]),
  overtime: ({ otRate }) => plainNumber(otRate),
  'tax-return.days': ({ cit }) => plainNumber(cit?.[1] ?? 0),
};

/** The decimals of a country's currency. */
const decimalsIn = (code: string): number => (DP3.includes(CTY[code]?.cur ?? '') ? 3 : 2);

const figures = new Map<string, Figure>();
for (const [code, profile] of Object.entries(CTY))
  for (const [name, read] of Object.entries(OF_COUNTRY)) {
    // The country code goes after the first part of the name: insurance.foreigner.employee becomes
    // insurance.SA.foreigner.employee for SA, and vat becomes vat.SA.
    const [first, ...rest] = name.split('.');
    figures.set([first, code, ...rest].join('.'), { ...read(profile), decimals: decimalsIn(code) });
  }

figures.set('zakat', { ...percent(ZAKAT_RATE), decimals: 2 });
for (const [code, categories] of Object.entries(WHT_CATS))
  for (const { key, rate } of categories)
    figures.set(`withholding.${code}.${key}`, { ...percent(rate), decimals: decimalsIn(code) });
for (const [code, { free }] of Object.entries(SALARY_TAX))
  figures.set(`salary-tax.${code}.free`, { ...plainNumber(free), decimals: 2 });
// Keyed by type alone, so if two rules share a type the later one wins.
for (const { type, min } of defaultRules()) figures.set(`approval.${type}`, { ...plainNumber(min), decimals: 2 });

/**
 * Writes a markdown table, with the last column aligned right because it holds the rates. Each row
 * must have as many cells as the head.
 */
const table = (head: readonly string[], rows: readonly (readonly string[])[]): string =>
  [head, head.map((_, at) => (at === head.length - 1 ? '---:' : '---')), ...rows]
    .map((row) => `| ${row.join(' | ')} |`)
    .join('\n');

/**
 * The keys are the values of vatDue in the country profiles. A country without vatDue gets no
 * entry, and naming its deadline throws.
 */
const VAT_RETURN_DUE = {
  eom1: ['آخر يوم من الشهر التالي للفترة', 'the last day of the month after the period'],
  30: ['اليوم الثلاثون بعد نهاية الربع', 'the 30th day after the end of the quarter'],
  28: ['اليوم الثامن والعشرين بعد نهاية الفترة', 'the 28th day after the end of the period'],
} as const;

/** Deadlines in words, and whole tables, which stand in a paragraph of their own. */
const TEXTS: Readonly<Record<string, (english: boolean) => string>> = Object.fromEntries([
  ...Object.entries(CTY).flatMap(([code, { vatDue }]) =>
    vatDue ? [[`vat-return.${code}`, (english: boolean) => VAT_RETURN_DUE[vatDue][english ? 1 : 0]]] : [],
  ),
  ...Object.entries(WHT_CATS).map(([code, categories]) => [
    `withholding.${code}`,
    (english: boolean) =>
      table(
        english ? ['Payment', 'Rate'] : ['نوع الدفعة', 'النسبة'],
        categories.map(({ ar, en, rate }) => [english ? en : ar, `${rate}%`]),
      ),
  ]),
  ...Object.entries(SALARY_TAX).map(([code, { bands }]) => [
    `salary-tax.${code}`,
    (english: boolean) =>
      table(
        english ? ['Taxable amount of the year', 'Rate'] : ['الوعاء السنوي', 'النسبة'],
        bands.map(([upTo, rate], at) => {
          // A band stores only its upper limit, so its lower one is the limit of the band before,
          // or 0 for the first. With limits of 40,000 and 55,000 the second row reads "40,000 to
          // 55,000". The bands must therefore stand in rising order, with the unlimited one last.
          const from = (bands[at - 1]?.[0] ?? 0).toLocaleString('en-US');
          const to = upTo.toLocaleString('en-US');
          if (upTo === Number.POSITIVE_INFINITY) return [english ? `Above ${from}` : `أكثر من ${from}`, `${rate}%`];
          return [english ? `${from} to ${to}` : `من ${from} إلى ${to}`, `${rate}%`];
        }),
      ),
  ]),
]);

/** Names that stay in the built page: the server fills them in when it starts. */
const SETTINGS = ['site', 'home', 'app', 'support'];
/**
 * These differ by language, so the name that stays in the page gets a suffix: {{operator}} becomes
 * {{operator.en}} on an English page.
 */
const SETTINGS_BY_LANGUAGE = ['operator', 'operator.address'];

export const money = (amount: number, decimals: number): string =>
  amount.toLocaleString('en-US', { minimumFractionDigits: decimals, maximumFractionDigits: decimals });

/** "vat.SA of 1,000" is the tax on an amount, "vat.SA on 1,000" the amount with its tax. */
function figureOf(name: string): string {
  // For "vat.SA of 1,000" this gives the key vat.SA, the word of and the amount 1,000. A name in
  // any other form doesn't match, leaves the key empty and ends in the error below.
  const [, key = '', how, typed = ''] = /^(\S+)(?: (of|on) ([\d,.]+))?$/.exec(name) ?? [];
  const figure = figures.get(key);
  if (!figure || (how && figure.rate === undefined)) throw new Error(`There is no figure {{${name}}}`);
  if (!how) return figure.shown;
  const { rate = 0, decimals } = figure;
  const amount = Number(typed.replaceAll(',', ''));
  // The share is rounded before it is added, so "of" and "on" agree to the last decimal. At 15%
  // with two decimals, 1,000 gives 150.00 for "of" and 1,150.00 for "on".
  const share = roundTo((amount * rate) / 100, 10 ** decimals);
  return money(how === 'of' ? share : amount + share, decimals);
}

/** A text with its figures filled in. */
export const withFigures = (text: string, language: Language): string =>
  text.replace(/\{\{\s*(.*?)\s*\}\}/g, (match, name: string) => {
    // Tables add up by themselves.
    if (name === 'sum' || SETTINGS.includes(name)) return match;
    // Looked up before the figures: withholding.SA is a whole table, while the same name with a
    // category after it is a single rate.
    const text = TEXTS[name];
    if (text) return text(language === 'en');
    return SETTINGS_BY_LANGUAGE.includes(name) ? `{{${name}.${language}}}` : figureOf(name);
  });
