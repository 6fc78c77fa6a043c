/*
 * Explains end-of-service awards in words, in both languages; it computes no award. One table
 * holds the text of the law by country, another the pieces of a formula, and the company's country
 * picks from both. Saudi Arabia is the fallback in each case. eosCalcText receives the years, the
 * amount and the percentage ready-made and only splits the years to match the formula, so its
 * tables must agree with the code that calculates the award.
 */
import { type Html, html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { CC } from '../../ledger/countries.ts';
import { fmt } from '../../ledger/money.ts';

/** The end-of-service rules of each country in words. */

const RULES: Record<string, readonly [ar: string, en: string]> = {
  QA: [
    'قانون العمل القطري رقم 14 لسنة 2004 المادة 54: ثلاثة أسابيع من الأجر الأساسي عن كل سنة خدمة بعد إكمال سنة، وتُحسب كسور السنة. القطريون مشمولون بالهيئة العامة للتقاعد والتأمينات.',
    'Qatar Labour Law 14/2004 Art. 54: three weeks of basic wage per year after one year of service, pro rata. Qataris are covered by GRSIA.',
  ],
  KW: [
    'قانون العمل الكويتي رقم 6 لسنة 2010 المادة 51: 15 يوماً عن كل سنة من الخمس الأولى و30 يوماً بعدها، بحد أقصى أجر سنة ونصف. عند الاستقالة: لا شيء قبل 3 سنوات، النصف من 3 إلى 5، الثلثان من 5 إلى 10، كاملة بعدها.',
    "Kuwait Labour Law 6/2010 Art. 51: 15 days per year for the first five years and 30 days after, capped at 18 months' wage. On resignation: nothing under 3 years, half from 3 to 5, two thirds from 5 to 10, full after.",
  ],
  BH: [
    'البحرين: منذ مارس 2024 تُدفع مكافأة الوافدين عبر الهيئة العامة للتأمين الاجتماعي (4.2% من الأجر لأول 3 سنوات و8.4% بعدها، تُضاف تلقائياً لحصة المنشأة في المسير). المكافأة هنا عن الخدمة قبل مارس 2024 وفق المادة 116: نصف شهر عن كل سنة من الثلاث الأولى وشهر بعدها.',
    'Bahrain: since March 2024 expat gratuity is paid through SIO (4.2% of wage for the first 3 years, 8.4% after, added automatically to the employer share in payroll). The amount here covers service before March 2024 under Art. 116: half a month per year for the first three years and a month after.',
  ],
  EG: [
    'مصر: العامل المؤمن عليه يحصل على معاشه من الهيئة القومية للتأمين الاجتماعي، ولا توجد مكافأة نهاية خدمة نظامية إلا إذا نص عليها العقد أو لائحة المنشأة.',
    'Egypt: insured workers receive a pension from the National Social Insurance Authority; there is no statutory end-of-service award unless the contract or company rules provide one.',
  ],
  JO: [
    'الأردن: المشمولون بالضمان الاجتماعي لا يستحقون مكافأة نهاية خدمة من صاحب العمل إلا إذا نص عليها العقد أو النظام الداخلي.',
    'Jordan: employees covered by Social Security get no employer end-of-service award unless the contract or company rules provide one.',
  ],
  OM: [
    'قانون العمل العُماني (المرسوم 53/2023) المادة 61: أجر أساسي شهر كامل عن كل سنة خدمة لغير العُمانيين، وتُحسب كسور السنة، ولا تُخفض عند الاستقالة. في الخدمة قبل أغسطس 2023 يستحق نصف شهر عن كل سنة من الثلاث الأولى، والنظام يحسب شهراً كاملاً. العُمانيون مشمولون بصندوق الحماية الاجتماعية. سيحل نظام الادخار (9% من الأساسي) محل المكافأة في موعد يحدده الصندوق بحد أقصى 19 يوليو 2027.',
    'Oman Labour Law (RD 53/2023) Art. 61: one month basic wage per year of service for non-Omanis, pro rata, not reduced on resignation. For service before August 2023, each of the first three years counts half a month; the system calculates a full one. Omanis are covered by the Social Protection Fund. A savings scheme (9% of basic) replaces gratuity from a date set by the Fund, no later than 19 July 2027.',
  ],
  AE: [
    'قانون العمل الإماراتي (المرسوم 33/2021): أجر 21 يوماً أساسياً عن كل سنة من السنوات الخمس الأولى، و30 يوماً عن كل سنة بعدها، بشرط سنة خدمة على الأقل، وبحد أقصى أجر سنتين.',
    "UAE Labour Law (DL 33/2021): 21 days basic wage per year for the first five years and 30 days per year after, after at least one year of service, capped at two years' wage.",
  ],
};

/**
 * Serves SA and also each country without an entry in RULES, so a country added to the program
 * shows this text until it gets its own.
 */
const SAUDI_RULE = [
  'المادة 84: أجر نصف شهر عن كل سنة من السنوات الخمس الأولى، وأجر شهر عن كل سنة بعدها، وتُحسب كسور السنة. المادة 85 عند الاستقالة: لا شيء قبل سنتين، ثلث المكافأة من 2 إلى 5 سنوات، ثلثاها من 5 إلى 10، وكاملة بعد 10 سنوات.',
  "Article 84: half a month's wage for each of the first five years and a full month for each year after, with fractions. Article 85 on resignation: nothing under 2 years, one third from 2 to 5 years, two thirds from 5 to 10, in full after 10 years.",
] as const;

/** The rule of the company's country. */
export const eosRuleHint = (): string => L(...(RULES[CC()] ?? SAUDI_RULE));

/** What a year is worth: in the first years, and after them. `until` ends the sentence. */
interface Formula {
  /**
   * Wording for the first years, or for the whole service if no limit is given. It stands before
   * the number of years.
   */
  first: readonly [ar: string, en: string];
  /**
   * How many years the first wording covers; without it there is no second part.
   */
  years?: number;
  /**
   * Wording for the years beyond the limit. It has an effect only together with years.
   */
  after?: readonly [ar: string, en: string];
  /**
   * Replaces the plain word for years after the last number, as for Bahrain, where the counted
   * service ends at a fixed month.
   */
  until?: readonly [ar: string, en: string];
}

/**
 * EG and JO have no entry because eosCalcText answers for them before it looks here. An entry also
 * changes the ending: the percentage then appears only below 100.
 */
const FORMULAS: Record<string, Formula> = {
  QA: { first: ['21 يوماً أساسياً ×', '21 days basic ×'] },
  KW: { first: ['15 يوماً عن', '15 days ×'], years: 5, after: ['30 يوماً عن', '30 days ×'] },
  BH: {
    first: ['نصف شهر عن', 'Half month ×'],
    years: 3,
    after: ['شهر عن', 'one month ×'],
    until: ['سنة حتى فبراير 2024', 'yrs to Feb 2024'],
  },
  OM: { first: ['أجر أساسي شهر ×', 'One month basic ×'] },
  AE: { first: ['21 يوماً أساسي عن', '21 days basic ×'], years: 5, after: ['30 يوماً عن', '30 days ×'] },
};

/**
 * Kept outside the table on purpose of the lookup: a country that finds no entry there is
 * recognised by that, and its percentage is shown in every case.
 */
const SAUDI_FORMULA: Formula = { first: ['نصف أجر عن', 'Half wage ×'], years: 5, after: ['أجر كامل عن', 'full wage ×'] };

/**
 * Marks a number with the class num, so figures inside Arabic and English sentences are set alike.
 */
const figure = (text: string): Html => html`<span class="num">${text}</span>`;

/** The calculation of an award in words: years of service, amount, and the percentage that is due. */
export function eosCalcText(years: number, _wage: number, full: number, factor: number): Html {
  // The amount in full is printed before the percentage and is not multiplied by it: 9,000.00 ×
  // 50% stands for 4,500.00 due.
  const country = CC();
  // Returns before any figure is used, so the years and amounts passed in do not appear for these
  // two countries.
  if (country === 'EG' || country === 'JO') return html`${L('مشمول بالتأمينات الاجتماعية', 'Covered by social insurance')}`;
  const own = FORMULAS[country];
  // Without a limit, infinity makes Math.min return all the years and the test for a second part
  // fail, so one wording covers the whole service.
  const { first, years: limit = Number.POSITIVE_INFINITY, after, until = ['سنة', 'yrs'] } = own ?? SAUDI_FORMULA;
  // Saudi Arabia with 7.5 years: the first part takes min(7.5, 5) = 5.000, the second 7.5 − 5 =
  // 2.500. With exactly 5 years the second part is left out. Bahrain with 4 years gives 3.000 and
  // 1.000. At 100% the ending is missing for Bahrain but present for Saudi Arabia, which has no
  // entry of its own.
  return html`
    ${L(...first)} ${figure(fmt(Math.min(years, limit), 3))}
    ${after && years > limit && html` + ${L(...after)} ${figure(fmt(years - limit, 3))}`} ${L(...(until as [string, string]))} = ${figure(fmt(full))}
    ${(!own || factor < 100) && html` × ${figure(`${factor}%`)}`}
  `;
}
