/*
 * Turns an amount into an Arabic and an English phrase in the current company's currency. The
 * amount becomes a whole number of subunits, which is split into units and a rest; each part is
 * cut into groups of three digits, and each group is worded by itself. Arabic then chooses among
 * four forms of the unit by the count, while English has one form for all counts. The word lists
 * are indexed by the digit or number itself, so their order matters.
 */
import { curDP, r2 } from '../ledger/money.ts';
import { cur } from '../shell/cells.ts';

/** Amounts in words, as printed documents show them beside the figures. */

/** A unit in Arabic as it follows 1, 2, a count that ends in 3 to 10, and any other count. */
export type CountedForms = readonly [one: string, two: string, few: string, many: string];

export interface CurrencyWords {
  unit: CountedForms;
  sub: CountedForms;
  /** Unit and subunit in English; the plural serves every count. */
  en: readonly [unit: string, sub: string];
}

/**
 * Shared by the currencies below whose subunit is the fils, so a change here shows in all of them.
 */
const FILS: CountedForms = ['فلس', 'فلسان', 'فلوس', 'فلساً'];

/**
 * Keyed by currency code. How many subunits make a unit is not told here: it follows from curDP(),
 * so the subunit named must fit the decimals of that currency.
 */
export const CURW: Record<string, CurrencyWords> = {
  SAR: {
    unit: ['ريال سعودي', 'ريالان سعوديان', 'ريالات سعودية', 'ريالاً سعودياً'],
    sub: ['هللة', 'هللتان', 'هللات', 'هللة'],
    en: ['Saudi Riyals', 'Halalas'],
  },
  AED: {
    unit: ['درهم إماراتي', 'درهمان إماراتيان', 'دراهم إماراتية', 'درهماً إماراتياً'],
    sub: FILS,
    en: ['UAE Dirhams', 'Fils'],
  },
  USD: {
    unit: ['دولار أمريكي', 'دولاران أمريكيان', 'دولارات أمريكية', 'دولاراً أمريكياً'],
    sub: ['سنت', 'سنتان', 'سنتات', 'سنتاً'],
    en: ['US Dollars', 'Cents'],
  },
  OMR: {
    unit: ['ريال عُماني', 'ريالان عُمانيان', 'ريالات عُمانية', 'ريالاً عُمانياً'],
    sub: ['بيسة', 'بيستان', 'بيسات', 'بيسة'],
    en: ['Omani Rials', 'Baisa'],
  },
  BHD: {
    unit: ['دينار بحريني', 'ديناران بحرينيان', 'دنانير بحرينية', 'ديناراً بحرينياً'],
    sub: FILS,
    en: ['Bahraini Dinars', 'Fils'],
  },
  KWD: {
    unit: ['دينار كويتي', 'ديناران كويتيان', 'دنانير كويتية', 'ديناراً كويتياً'],
    sub: FILS,
    en: ['Kuwaiti Dinars', 'Fils'],
  },
  JOD: {
    unit: ['دينار أردني', 'ديناران أردنيان', 'دنانير أردنية', 'ديناراً أردنياً'],
    sub: FILS,
    en: ['Jordanian Dinars', 'Fils'],
  },
  QAR: {
    unit: ['ريال قطري', 'ريالان قطريان', 'ريالات قطرية', 'ريالاً قطرياً'],
    sub: ['درهم', 'درهمان', 'دراهم', 'درهماً'],
    en: ['Qatari Riyals', 'Dirhams'],
  },
  EGP: {
    unit: ['جنيه مصري', 'جنيهان مصريان', 'جنيهات مصرية', 'جنيهاً مصرياً'],
    sub: ['قرش', 'قرشان', 'قروش', 'قرشاً'],
    en: ['Egyptian Pounds', 'Piastres'],
  },
};

/**
 * The empty string in front makes the index equal the number: entry 3 is the word for 3, and entry
 * 0 is empty and drops out in present(). The lists of tens begin with a bar, which leaves entry 1
 * empty too, as 10 to 19 come from the small numbers.
 */
const words = (text: string): readonly string[] => ['', ...text.split('|')];

const AR_HUNDREDS = words('مائة|مئتان|ثلاثمائة|أربعمائة|خمسمائة|ستمائة|سبعمائة|ثمانمائة|تسعمائة');
const AR_TENS = words('|عشرون|ثلاثون|أربعون|خمسون|ستون|سبعون|ثمانون|تسعون');
const AR_SMALL = words(
  'واحد|اثنان|ثلاثة|أربعة|خمسة|ستة|سبعة|ثمانية|تسعة|عشرة|أحد عشر|اثنا عشر|ثلاثة عشر|أربعة عشر|خمسة عشر|ستة عشر|سبعة عشر|ثمانية عشر|تسعة عشر',
);
/**
 * In the order of groups(): the word for one, for two, and for 3 to 10. Counts above 10 take the
 * first again. The last group has no scale word, hence null.
 */
const AR_SCALES = [
  ['تريليون', 'تريليونان', 'تريليونات'],
  ['مليار', 'ملياران', 'مليارات'],
  ['مليون', 'مليونان', 'ملايين'],
  ['ألف', 'ألفان', 'آلاف'],
  null,
] as const;

const EN_TENS = words('|twenty|thirty|forty|fifty|sixty|seventy|eighty|ninety');
const EN_SMALL = words(
  'one|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve|thirteen|fourteen|fifteen|sixteen|seventeen|eighteen|nineteen',
);
const EN_SCALES = [' trillion', ' billion', ' million', ' thousand', ''];

/** Groups of three digits, from the trillions on: no amount that keeps its fils is larger. */
const groups = (n: number): number[] => [1e12, 1e9, 1e6, 1e3, 1].map((scale) => Math.floor(n / scale) % 1000);

/**
 * Empty, undefined and false parts vanish, so no joining word is left hanging where a digit is
 * zero.
 */
const present = (parts: readonly (string | undefined | false)[], between: string): string => parts.filter(Boolean).join(between);

const arGroup = (n: number): string => {
  // Units come before tens in Arabic: 234 gives the words for 200, 4 and 30, joined by "and".
  // Below 20 one word covers the rest.
  const rest = n % 100;
  return present(
    [AR_HUNDREDS[Math.floor(n / 100)], ...(rest < 20 ? [AR_SMALL[rest]] : [AR_SMALL[rest % 10], AR_TENS[Math.floor(rest / 10)]])],
    ' و',
  );
};

/** A whole number in Arabic. */
export function arWords(n: number): string {
  // 2,003,000 gives the groups 0, 0, 2, 3, 0: the dual of million stands alone, 3 is worded before
  // the plural of thousand, and the empty groups drop out. When nothing is left, the number was 0.
  const parts = groups(n).map((x, i) => {
    const scale = AR_SCALES[i];
    if (!scale || !x) return arGroup(x);
    return x === 1 ? scale[0] : x === 2 ? scale[1] : `${arGroup(x)} ${scale[x <= 10 ? 2 : 0]}`;
  });
  return present(parts, ' و') || 'صفر';
}

const enGroup = (n: number): string => {
  const rest = n % 100;
  const tens = EN_TENS[Math.floor(rest / 10)];
  // 234 gives "two hundred and thirty-four"; 20 gives "twenty" without a hyphen, because the empty
  // unit is dropped.
  return present(
    [
      n >= 100 && `${EN_SMALL[Math.floor(n / 100)]} hundred`,
      rest < 20 ? EN_SMALL[rest] : present([tens, EN_SMALL[rest % 10]], '-'),
    ],
    ' and ',
  );
};

/** A whole number in English. */
export const enWords = (n: number): string =>
  present(
    groups(n).map((x, i) => x > 0 && `${enGroup(x)}${EN_SCALES[i]}`),
    ' ',
  ) || 'zero';

/** The form of an Arabic unit that belongs to a count. */
export const arUnit = (n: number, forms: CountedForms): string =>
  forms[n === 1 ? 0 : n === 2 ? 1 : n % 100 >= 3 && n % 100 <= 10 ? 2 : 3];

/** 1 and 2 are in the form of the unit itself. */
const arCount = (n: number, forms: CountedForms): string =>
  n === 1 || n === 2 ? arUnit(n, forms) : `${arWords(n)} ${arUnit(n, forms)}`;

/** An amount of the company's money in words; its sign is left to the figures. */
export function amountWords(amount: number): { ar: string; en: string } {
  // Only the words fall back to the riyal; the decimals below still follow the company's own
  // currency.
  const { unit, sub, en } = (Object.hasOwn(CURW, cur()) ? CURW[cur()] : CURW['SAR']) as CurrencyWords;
  const parts = 10 ** curDP();
  // Rounding to whole subunits before the split absorbs the error of binary fractions and lets a
  // full unit carry over. 12.25 with three decimals becomes 12250, then 12 and 250.
  const minor = Math.round(Math.abs(r2(amount)) * parts);
  const whole = Math.floor(minor / parts);
  const rest = minor % parts;
  const english = enWords(whole);
  return {
    ar: `فقط ${arCount(whole, unit)}${rest ? ` و${arCount(rest, sub)}` : ''} لا غير`,
    en: `Only ${english.charAt(0).toUpperCase()}${english.slice(1)} ${en[0]}${rest ? ` and ${enWords(rest)} ${en[1]}` : ''}`,
  };
}
