/*
 * Writes an amount as a sentence in Arabic and in English. amountWords picks the nouns of the
 * company's currency, splits the amount into whole units and subunits, and has each counted in
 * both languages. The Arabic counting is left to arCount; the English is done here, in groups of
 * three digits.
 */
import { type EnglishForms, englishCount } from '../../kernel/texts.ts';
import { curDP, r2 } from '../../ledger/money.ts';
import { cur } from '../../shell/cells.ts';
import { arCount, type CountedForms } from './arabic-numbers.ts';

/** Amounts in words, as printed documents show them beside the figures. */

export interface CurrencyWords {
  /**
   * Four forms in fixed order: for one, which also follows full hundreds and thousands; for two;
   * for 3 to 10; for 11 to 99.
   */
  unit: CountedForms;
  sub: CountedForms;
  /** Unit and subunit in English, for one and for other counts. */
  en: readonly [unit: EnglishForms, sub: EnglishForms];
}

const FILS: CountedForms = ['فلس', 'فلسان', 'فلوس', 'فلساً'];

/**
 * Keyed by currency code. How many subunits make a unit is not stated here: that follows from
 * curDP.
 */
const CURW: Record<string, CurrencyWords> = {
  SAR: {
    unit: ['ريال سعودي', 'ريالان سعوديان', 'ريالات سعودية', 'ريالاً سعودياً'],
    sub: ['هللة', 'هللتان', 'هللات', 'هللة'],
    en: [
      ['Saudi Riyal', 'Saudi Riyals'],
      ['Halala', 'Halalas'],
    ],
  },
  AED: {
    unit: ['درهم إماراتي', 'درهمان إماراتيان', 'دراهم إماراتية', 'درهماً إماراتياً'],
    sub: FILS,
    en: [
      ['UAE Dirham', 'UAE Dirhams'],
      ['Fils', 'Fils'],
    ],
  },
  USD: {
    unit: ['دولار أمريكي', 'دولاران أمريكيان', 'دولارات أمريكية', 'دولاراً أمريكياً'],
    sub: ['سنت', 'سنتان', 'سنتات', 'سنتاً'],
    en: [
      ['US Dollar', 'US Dollars'],
      ['Cent', 'Cents'],
    ],
  },
  OMR: {
    unit: ['ريال عُماني', 'ريالان عُمانيان', 'ريالات عُمانية', 'ريالاً عُمانياً'],
    sub: ['بيسة', 'بيستان', 'بيسات', 'بيسة'],
    en: [
      ['Omani Rial', 'Omani Rials'],
      ['Baisa', 'Baisa'],
    ],
  },
  BHD: {
    unit: ['دينار بحريني', 'ديناران بحرينيان', 'دنانير بحرينية', 'ديناراً بحرينياً'],
    sub: FILS,
    en: [
      ['Bahraini Dinar', 'Bahraini Dinars'],
      ['Fils', 'Fils'],
    ],
  },
  KWD: {
    unit: ['دينار كويتي', 'ديناران كويتيان', 'دنانير كويتية', 'ديناراً كويتياً'],
    sub: FILS,
    en: [
      ['Kuwaiti Dinar', 'Kuwaiti Dinars'],
      ['Fils', 'Fils'],
    ],
  },
  JOD: {
    unit: ['دينار أردني', 'ديناران أردنيان', 'دنانير أردنية', 'ديناراً أردنياً'],
    sub: FILS,
    en: [
      ['Jordanian Dinar', 'Jordanian Dinars'],
      ['Fils', 'Fils'],
    ],
  },
  QAR: {
    unit: ['ريال قطري', 'ريالان قطريان', 'ريالات قطرية', 'ريالاً قطرياً'],
    sub: ['درهم', 'درهمان', 'دراهم', 'درهماً'],
    en: [
      ['Qatari Riyal', 'Qatari Riyals'],
      ['Dirham', 'Dirhams'],
    ],
  },
  EGP: {
    unit: ['جنيه مصري', 'جنيهان مصريان', 'جنيهات مصرية', 'جنيهاً مصرياً'],
    sub: ['قرش', 'قرشان', 'قروش', 'قرشاً'],
    en: [
      ['Egyptian Pound', 'Egyptian Pounds'],
      ['Piastre', 'Piastres'],
    ],
  },
};

/**
 * Begins at twenty, so the index is the tens digit less 2.
 */
const EN_TENS = ['twenty', 'thirty', 'forty', 'fifty', 'sixty', 'seventy', 'eighty', 'ninety'];
/**
 * Begins at one, so the index is the number less 1. Zero finds nothing, and present drops it.
 */
const EN_SMALL =
  'one two three four five six seven eight nine ten eleven twelve thirteen fourteen fifteen sixteen seventeen eighteen nineteen'.split(
    ' ',
  );
/**
 * Largest first, the order in which they are spoken. The names bring their own leading space, so
 * the last group ends without one.
 */
const EN_SCALES = [
  [1e12, ' trillion'],
  [1e9, ' billion'],
  [1e6, ' million'],
  [1e3, ' thousand'],
  [1, ''],
] as const;

const present = (parts: readonly (string | undefined | false)[], between: string): string => parts.filter(Boolean).join(between);

/**
 * Takes 1 to 999. For 234 the rest is 34: "two hundred" and "thirty-four" are joined by "and". For
 * 120 the ones are missing, so "twenty" stands without a hyphen.
 */
function enGroup(n: number): string {
  const rest = n % 100;
  const tens = EN_TENS[Math.floor(rest / 10) - 2];
  return present(
    [
      n >= 100 && `${EN_SMALL[Math.floor(n / 100) - 1]} hundred`,
      rest < 20 ? EN_SMALL[rest - 1] : present([tens, EN_SMALL[(rest % 10) - 1]], '-'),
    ],
    ' and ',
  );
}

/** A whole number in English. */
function enWords(n: number): string {
  const groups = EN_SCALES.map(([value, name]) => {
    // The remainder cuts off the higher groups: 80,500 gives 80 for thousands and 500 for ones.
    // Empty groups are left unsaid.
    const group = Math.floor(n / value) % 1000;
    return group > 0 && `${enGroup(group)}${name}`;
  });
  return present(groups, ' ') || 'zero';
}

/** A whole number with the noun that it counts: five Saudi Riyals. */
const enCount = (n: number, noun: EnglishForms): string => `${enWords(n)} ${englishCount(n, noun)}`;

/** An amount in the company's currency. The sign is left out. */
export function amountWords(amount: number): { ar: string; en: string } {
  // hasOwn keeps names that every object inherits from passing as currencies. A code without an
  // entry takes the riyal's words.
  const { unit, sub, en } = (Object.hasOwn(CURW, cur()) ? CURW[cur()] : CURW['SAR']) as CurrencyWords;
  const parts = 10 ** curDP();
  // Splitting is done on a whole count of subunits: 1250.5 SAR is 125050, so 1250 and 50. Rounding
  // is needed because 1.005 * 1000 falls just below 1005 in floating point, and cutting it off
  // would lose a fils.
  const minor = Math.round(Math.abs(r2(amount)) * parts);
  const whole = Math.floor(minor / parts);
  const rest = minor % parts;
  const english = enCount(whole, en[0]);
  // No subunits, no second part; zero units are still named, as in "Zero Saudi Riyals and five
  // Halalas".
  return {
    ar: `فقط ${arCount(whole, unit)}${rest ? ` و${arCount(rest, sub)}` : ''} لا غير`,
    en: `Only ${english.charAt(0).toUpperCase()}${english.slice(1)}${rest ? ` and ${enCount(rest, en[1])}` : ''}`,
  };
}
