/** Arabic number words together with the noun that they count, in the nominative. */

/**
 * The forms of a noun after 1, 2, 3 to 10, and 11 to 99. After full hundreds and thousands it stands in
 * the genitive, which is written like the form for 1.
 */
export type CountedForms = readonly [one: string, two: string, few: string, many: string];

const SCALES: readonly (readonly [value: number, forms: CountedForms])[] = [
  [1e12, ['تريليون', 'تريليونان', 'تريليونات', 'تريليوناً']],
  [1e9, ['مليار', 'ملياران', 'مليارات', 'ملياراً']],
  [1e6, ['مليون', 'مليونان', 'ملايين', 'مليوناً']],
  [1e3, ['ألف', 'ألفان', 'آلاف', 'ألفاً']],
];

const HUNDREDS = ['مائة', 'مئتان', 'ثلاثمائة', 'أربعمائة', 'خمسمائة', 'ستمائة', 'سبعمائة', 'ثمانمائة', 'تسعمائة'];
const TENS = ['عشرون', 'ثلاثون', 'أربعون', 'خمسون', 'ستون', 'سبعون', 'ثمانون', 'تسعون'];

/** The numbers 1 to 10, 11 to 19, and 1 to 9 before tens, for masculine and feminine nouns. */
const MASCULINE = {
  units: ['واحد', 'اثنان', 'ثلاثة', 'أربعة', 'خمسة', 'ستة', 'سبعة', 'ثمانية', 'تسعة', 'عشرة'],
  teens: ['أحد', 'اثنا', 'ثلاثة', 'أربعة', 'خمسة', 'ستة', 'سبعة', 'ثمانية', 'تسعة'].map((unit) => `${unit} عشر`),
  beforeTens: ['واحد', 'اثنان', 'ثلاثة', 'أربعة', 'خمسة', 'ستة', 'سبعة', 'ثمانية', 'تسعة'],
};
const FEMININE: typeof MASCULINE = {
  units: ['واحدة', 'اثنتان', 'ثلاث', 'أربع', 'خمس', 'ست', 'سبع', 'ثماني', 'تسع', 'عشر'],
  teens: ['إحدى', 'اثنتا', 'ثلاث', 'أربع', 'خمس', 'ست', 'سبع', 'ثماني', 'تسع'].map((unit) => `${unit} عشرة`),
  beforeTens: ['إحدى', 'اثنتان', 'ثلاث', 'أربع', 'خمس', 'ست', 'سبع', 'ثمانٍ', 'تسع'],
};

const isFeminine = ([one]: CountedForms): boolean => one.endsWith('ة');

const and = (...parts: readonly (string | undefined)[]): string => parts.filter(Boolean).join(' و');

/** A dual loses its final letter when a noun follows directly: مئتان, but مئتا ريال. */
const beforeNoun = (dual: string): string => dual.slice(0, -1);

function belowHundred(n: number, { units, teens, beforeTens }: typeof MASCULINE): string | undefined {
  if (n <= 10) return units[n - 1];
  return n < 20 ? teens[n - 11] : and(beforeTens[(n % 10) - 1], TENS[Math.floor(n / 10) - 2]);
}

/** The number alone, as it stands before the noun. */
function numberWords(n: number, feminine: boolean): string {
  const scales = SCALES.map(([value, forms]) => {
    const count = Math.floor(n / value) % 1000;
    return count ? counted(count, forms, n % value === 0) : undefined;
  });
  const rest = n % 100;
  const hundreds = Math.floor(n / 100) % 10;
  return and(
    ...scales,
    hundreds === 2 && !rest ? 'مئتا' : HUNDREDS[hundreds - 1],
    belowHundred(rest, feminine ? FEMININE : MASCULINE),
  );
}

/** A count with its noun. `followed`: another noun follows directly, as in عشرون ألف ريال. */
function counted(n: number, noun: CountedForms, followed = false): string {
  const [one, two, few, many] = noun;
  const rest = n % 100;
  if (n === 1) return one;
  if (n === 2) return followed ? beforeNoun(two) : two;
  // 101 is a hundred of the noun, and one more: there is no number word before a single or a pair.
  if (rest === 1 || rest === 2) return and(counted(n - rest, noun), counted(rest, noun, followed));
  const form = rest === 0 ? one : rest <= 10 ? few : followed ? one : many;
  return `${numberWords(n, isFeminine(noun))} ${form}`;
}

/** A whole number with the noun that it counts: خمسمائة ريال سعودي. */
export function arCount(n: number, noun: CountedForms): string {
  const rest = n % 100;
  if (!n) return `صفر ${noun[0]}`;
  if (n < 100 || rest === 0 || rest > 2) return counted(n, noun);
  // The adjective of the currency is not repeated: مائة ريال سعودي وريال واحد.
  const [name = ''] = (noun[rest - 1] ?? '').split(' ');
  return and(counted(n - rest, noun), rest === 1 ? `${name} ${isFeminine(noun) ? 'واحدة' : 'واحد'}` : name);
}
