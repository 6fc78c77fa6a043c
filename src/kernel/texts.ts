import { P } from './state.ts';

/** A record with its name in both languages. */
export interface Named {
  ar?: string;
  en?: string;
}

/** The text in the viewer's language. */
export const L = (ar: string, en: string): string => (P.lang === 'en' ? en : ar);

/**
 * A count with its noun; `#` stands for the figure. Arabic has forms for one, two, 3 to 10, and more; English for one and
 * for all others.
 */
export function counted(
  count: number,
  [one, two, few, many]: readonly [one: string, two: string, few: string, many: string],
  [single, plural]: readonly [single: string, plural: string],
): string {
  const rest = count % 100;
  const arabic = count === 1 ? one : count === 2 ? two : rest >= 3 && rest <= 10 ? few : many;
  return L(arabic, count === 1 ? single : plural).replace('#', String(count));
}

/** Keeps a figure left-to-right within a text. Otherwise, its sign, unit or hyphens change sides between Arabic words. */
export const ltr = (figure: string | number): string => `\u2066${figure}\u2069`;

/** A period within a text. In Arabic it runs from right to left, like the text. */
export const periodText = (from: string, to: string): string => L(`${ltr(from)} ← ${ltr(to)}`, `${from} → ${to}`);

/** Isolates a text whose direction isn't known within another, such as a file name in a message. */
export const isolated = (text: string): string => `\u2068${text}\u2069`;

/** A text with Arabic and Persian digits as Western ones. */
export const westernDigits = (text: string): string => text.replace(/[٠-٩۰-۹]/g, (digit) => String(digit.charCodeAt(0) & 15));

/**
 * A typed figure in the form that `parseFloat` reads: Western digits, no separators, the minus in front. A comma that
 * can't separate thousands is a decimal comma, as in "3,5", "1.234,56" or "0,125".
 */
export const plainFigure = (text: string): string =>
  westernDigits(text.trim())
    .replace(
      /^(?:[\d\s.-]+[,،](?=\d{1,2}-?$)|-?(?:0|\d{4,})[,،](?=\d{3}-?$))/,
      (whole) => `${whole.slice(0, -1).replaceAll('.', '')}.`,
    )
    .replace(/[,،٬\s]/g, '')
    .replace('٫', '.')
    .replace(/^([\d.]+)-$/, '-$1');

/** The name of a record in the viewer's language, else the one it has. */
export const nm = (record: Named | null | undefined): string =>
  (P.lang === 'en' ? record?.en || record?.ar : record?.ar || record?.en) || '';

/** A refusal with its reason for the user, in both languages. Any other error is a bug. */
export class TErr extends Error {
  readonly ar: string;
  readonly en: string;
  constructor(ar: string, en: string) {
    super(en);
    this.name = 'TErr';
    this.ar = ar;
    this.en = en;
  }
}

export function fail(ar: string, en: string): never {
  throw new TErr(ar, en);
}

export function errMsg(error: unknown): string {
  if (error instanceof TErr) return L(error.ar, error.en);
  return (error instanceof Error && error.message) || String(error);
}
