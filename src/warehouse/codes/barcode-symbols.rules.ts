import { eanCheck } from '../../output/item-barcodes.rules.ts';

/** Linear barcodes: EAN-13 for article numbers, Code 128 for everything else in printable ASCII. */

/** The codewords 0 to 105 of Code 128: widths of bar, space, bar, space, bar, space. 103 to 105 start the sets A to C. */
const CODEWORDS = `
  212222 222122 222221 121223 121322 131222 122213 122312 132212 221213 221312 231212 112232 122132 122231
  113222 123122 123221 223211 221132 221231 213212 223112 312131 311222 321122 321221 312212 322112 322211
  212123 212321 232121 111323 131123 131321 112313 132113 132311 211313 231113 231311 112133 112331 132131
  113123 113321 133121 313121 211331 231131 213113 213311 213131 311123 311321 331121 312113 312311 332111
  314111 221411 431111 111224 111422 121124 121421 141122 141221 112214 112412 122114 122411 142112 142211
  241211 221114 413111 241112 134111 111242 121142 121241 114212 124112 124211 411212 421112 421211 212141
  214121 412121 111143 111341 131141 114113 114311 411113 411311 113141 114131 311141 411131 211412 211214
  211232`
  .trim()
  .split(/\s+/);
const STOP = '2331112';
const START = { B: 104, C: 105 } as const;
const SWITCH = { B: 100, C: 99 } as const;

/** The codewords of a text, without check and stop. Runs of digits travel in pairs where that is shorter. */
export function codewordsOf(value: string): number[] {
  if (!/^[ -~]*$/.test(value)) throw new RangeError('Code 128 takes printable ASCII only');
  const words: number[] = [];
  let set: 'B' | 'C' | undefined;
  const use = (wanted: 'B' | 'C'): void => {
    if (set !== wanted) words.push(set ? SWITCH[wanted] : START[wanted]);
    set = wanted;
  };
  let at = 0;
  while (at < value.length) {
    const run = /^\d*/.exec(value.slice(at))?.[0].length ?? 0;
    const atAnEnd = at === 0 || at + run === value.length;
    if (run >= 4 && (set === 'C' || atAnEnd || run >= 6)) {
      use('C');
      for (const end = at + run - (run % 2); at < end; at += 2) words.push(Number(value.slice(at, at + 2)));
    }
    if (at === value.length) break;
    use('B');
    words.push(value.charCodeAt(at) - 32);
    at++;
  }
  if (!words.length) words.push(START.B);
  return words;
}

/** The module widths of a Code 128 symbol, bar and space in turn. */
function c128(value: string): string {
  const words = codewordsOf(value);
  const check = words.reduce((sum, word, place) => sum + word * Math.max(1, place), 0) % 103;
  return [...words, check].map((word) => CODEWORDS[word]).join('') + STOP;
}

export const isEan = (text: string): boolean => /^\d{13}$/.test(text) && Number(text[12]) === eanCheck(text.slice(0, 12));

/** The right-hand digits of EAN-13; the left-hand ones are their complement (set A) or their mirror (set B). */
const RIGHT = ['1110010', '1100110', '1101100', '1000010', '1011100', '1001110', '1010000', '1000100', '1001000', '1110100'];
const PARITY = ['AAAAAA', 'AABABB', 'AABBAB', 'AABBBA', 'ABAABB', 'ABBAAB', 'ABBBAA', 'ABABAB', 'ABABBA', 'ABBABA'];

/** The 95 modules of an EAN-13 symbol; "1" is a bar. */
function ean13(digits: string): string {
  const right = (digit: string): string => RIGHT[Number(digit)] ?? '';
  const left = (digit: string, place: number): string =>
    PARITY[Number(digits[0])]?.[place] === 'A'
      ? right(digit).replace(/./g, (module) => String(1 - Number(module)))
      : [...right(digit)].reverse().join('');
  return `101${[...digits.slice(1, 7)].map(left).join('')}01010${[...digits.slice(7)].map(right).join('')}101`;
}

export interface Bar {
  /** In modules, from the left edge of the symbol. */
  at: number;
  width: number;
  /** Of the three pairs of long bars of an EAN-13 symbol. */
  guard: boolean;
}

export interface Bars {
  mods: Bar[];
  /** The width of the symbol in modules. */
  total: number;
  ean?: true;
}

/** The bars of the symbol that a value gets. */
export function bars(value: string): Bars {
  if (isEan(value)) {
    const modules = ean13(value);
    const isGuard = (at: number): boolean => at < 3 || (at >= 45 && at < 50) || at >= 92;
    const mods = [...modules.matchAll(/1+/g)].map(({ 0: run, index }) => ({
      at: index,
      width: run.length,
      guard: isGuard(index),
    }));
    return { mods, total: modules.length, ean: true };
  }
  let total = 0;
  const mods: Bar[] = [];
  for (const [place, width] of [...c128(value)].map(Number).entries()) {
    if (place % 2 === 0) mods.push({ at: total, width, guard: false });
    total += width;
  }
  return { mods, total };
}
