/*
 * Explains an end-of-service award as a list of steps, from the length of service to the amount
 * paid. The shared rules supply the days, the full award and the factor for the reason of leaving;
 * `explainAward` turns them into labelled rows, a total and a note. The rows are built to add up
 * to the total, so a cap or a resignation appears as a negative row. Every text goes through a
 * `words` function that receives the Arabic and the English and picks one.
 */
import { awardFactor, fullAward, serviceDays } from '../../src/hr/end-of-service/award.rules.ts';
import { EOS_R } from '../../src/hr/tables.rules.ts';
import { type Html, html } from '../../src/kernel/html.ts';
import { figure, type Row, shown } from './outcome.ts';

/** The end-of-service award with the steps that lead to it. */

export type AwardCountry = 'SA' | 'OM' | 'AE';
/**
 * Returns a plain string, which goes into the markup templates here like any other text.
 */
type Words = (ar: string, en: string) => string;

/** The currency with its decimals. */
const CURRENCIES = { SA: ['SAR', 2], OM: ['OMR', 3], AE: ['AED', 2] } as const;

export interface Service {
  country: AwardCountry;
  wage: number;
  /** First and last day; empty while they aren't known. */
  from: string;
  to: string;
  reason: string;
}

export interface ExplainedAward {
  amount: string;
  currency: string;
  service: Html;
  rows: readonly Row[];
  note: string;
}

/** Reasons for leaving that make a difference in a country. */
export const reasonsIn = (country: AwardCountry): string[] =>
  country === 'SA' ? ['end', 'resign', 'resign_full'] : ['end', 'resign'];

/**
 * A reason missing from the table gives empty words instead of an error.
 */
export const reasonName = (reason: string, words: Words): string => {
  const { ar = '', en = '' } = EOS_R[reason] ?? {};
  return words(ar, en);
};

export const wageName = (country: AwardCountry, words: Words): string =>
  country === 'SA'
    ? words('آخر أجر شهري فعلي (الأساسي والبدلات)', 'Last monthly wage (basic and allowances)')
    : words('آخر راتب أساسي شهري', 'Last monthly basic wage');

/** The words before the years at the first rate and at the later one. */
const stepNames = (words: Words): Record<AwardCountry, readonly [first: string, later: string]> => ({
  SA: [words('نصف أجر × ', 'Half wage × '), words('أجر كامل × ', 'Full wage × ')],
  OM: ['', words('أجر أساسي شهر × ', 'One month basic × ')],
  AE: [words('21 يوماً × ', '21 days × '), words('30 يوماً × ', '30 days × ')],
});

/** A factor in thirds, as the law gives it. */
const thirds = (factor: number): string => ['0', '1/3', '2/3'][Math.round(factor * 3)] ?? '1';

/**
 * The factor matters only for a plain resignation; every other reason gets the note on the full
 * award. The factor alone picks the wording, so 0 stands for service under 2 years and 1 for the
 * full award after 10.
 */
function saudiNote(reason: string, factor: number, words: Words): string {
  if (reason !== 'resign')
    return words(
      'تُحسب المكافأة كاملة عند انتهاء العقد أو الإنهاء من صاحب العمل أو الاستقالة لأسباب المادة 87.',
      'The full award applies on contract end, termination by the employer, or resignation for Art. 87 reasons.',
    );
  const share =
    factor === 0
      ? words('لا شيء قبل سنتين', 'nothing under 2 years')
      : factor === 1
        ? words('المكافأة كاملة بعد 10 سنوات', 'the full award after 10 years')
        : `${thirds(factor)} ${words('المكافأة', 'of the award')}`;
  return `${words('الاستقالة تمنح ', 'Resignation gives ')}${share}${words(' (المادة 85).', ' (Art. 85).')}`;
}

/**
 * The test for a full year is reached only for AE, as the other two countries have returned by
 * then. It uses the unrounded years, so 364 days still count as less than one.
 */
function noteFor({ country, reason }: Service, years: number, factor: number, words: Words): string {
  if (country === 'SA') return saudiNote(reason, factor, words);
  if (country === 'OM')
    return words(
      'لغير العُمانيين فقط. لا تُخفض عند الاستقالة. الخدمة قبل أغسطس 2023 يُحسب فيها نصف شهر لا شهر عن كل سنة من السنوات الثلاث الأولى، ولا تطرحه الحاسبة. سيحل نظام الادخار (9% من الأساسي) محل المكافأة في موعد يحدده صندوق الحماية الاجتماعية بحد أقصى 19 يوليو 2027.',
      'Non-Omanis only. Not reduced on resignation. Before August 2023, each of the first three years of service counts half a month, not a full one; the calculator doesn’t take that off. A savings scheme (9% of basic) will replace gratuity from a date set by the Social Protection Fund, no later than 19 July 2027.',
    );
  if (years < 1) return words('لا مكافأة قبل إكمال سنة خدمة.', 'No gratuity before one full year of service.');
  return words(
    'للأجر الأساسي اليومي = الأساسي ÷ 30. لا تُخفض عند الاستقالة وفق القانون الحالي.',
    'Daily basic wage = basic ÷ 30. Not reduced on resignation under the current law.',
  );
}

export function explainAward(service: Service, words: Words): ExplainedAward {
  const { country, wage, from, to, reason } = service;
  const [currency, decimals] = CURRENCIES[country];
  // A year is 365 days throughout, leap years included, so 2021-01-01 to 2025-12-31 is 1826 days
  // or 5.003 years.
  const days = serviceDays(from, to);
  const years = days / 365;
  const full = fullAward(country, wage, years);
  const factor = awardFactor(country, reason, years);
  // The full award is already capped here, so the factor applies to what the cap leaves.
  const amount = full.amount * factor;

  // Rows are added in the order of the calculation: rates, cap, resignation. `add` marks negative
  // values with a class of their own and writes them with the decimals of the currency.
  const rows: Row[] = [];
  const add = (label: Html, value: number): void =>
    void rows.push([label, html`<span class="num${value < 0 && ' neg'}">${shown(value, decimals)}</span>`]);
  // The parameters hide the outer `years` and `amount`: a step shows the years and money of its
  // own rate, not of the whole service.
  const step = (name: string, { years, amount }: typeof full.first): void =>
    add(html`${name}${figure(shown(years, 3))}${words(' سنة', ' yrs')}`, amount);
  const [first, later] = stepNames(words)[country];
  // SA keeps its first step and OM its later one even at zero, so their lists are never empty.
  // Other steps appear only when they have years, which leaves AE without rows when neither rate
  // has any.
  if (country === 'SA' || full.first.years) step(first, full.first);
  if (country === 'OM' || full.later.years) step(later, full.later);
  // What the two steps add up to beyond the full award is what the cap took off: 105 + 750 - 720 =
  // 135.
  const above = full.first.amount + full.later.amount - full.amount;
  if (above > 0) add(html`${words('الحد الأقصى: أجر سنتين', "Cap: two years' wage")}`, -above);
  // With nothing to reduce, such as a wage of 0, the row is left out. Otherwise it holds the loss:
  // 609.00 - 913.50 = -304.50 at a factor of 2/3.
  if (factor < 1 && full.amount)
    add(html`${words('أثر الاستقالة', 'Resignation factor')} × ${figure(thirds(factor))}`, amount - full.amount);

  // Zero days, as when the dates are out of order, show a prompt in place of the length of
  // service.
  return {
    amount: shown(amount, decimals),
    currency,
    service: days
      ? html`${words('مدة الخدمة: ', 'Service: ')}${figure(shown(years, 3))}${words(' سنة (', ' years (')}${days}${words(' يوماً)', ' days)')}`
      : html`${words('أدخل الأجر وتاريخي الخدمة', 'Enter the wage and both dates')}`,
    rows,
    note: noteFor(service, years, factor, words),
  };
}
