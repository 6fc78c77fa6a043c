import { P } from './state.ts';

/** A record with its name in both languages. */
export interface Named {
  ar?: string;
  en?: string;
}

/** The text in the viewer's language. */
export const L = (ar: string, en: string): string => (P.lang === 'en' ? en : ar);

const figures = new Intl.NumberFormat('en');

/** The forms of a counted noun; `#` stands for the figure. */
type ArabicForms = readonly [one: string, two: string, few: string, many: string];
export type EnglishForms = readonly [single: string, plural: string];

/** After 0 and whole hundreds the noun has no ending: 11 يوماً, but 100 يوم. */
const afterHundreds = (many: string): string => many.replace(/#(?: \S+اً(?!\S))+/, (noun) => noun.replaceAll('اً', ''));

/** A count with its noun in Arabic, which has forms for one, two, 3 to 10, and more. */
export function arabicCount(count: number, [one, two, few, many]: ArabicForms): string {
  const rest = count % 100;
  const form = count === 1 ? one : count === 2 ? two : rest < 3 ? afterHundreds(many) : rest <= 10 ? few : many;
  return form.replace('#', figures.format(count));
}

export const englishCount = (count: number, [single, plural]: EnglishForms): string =>
  (count === 1 ? single : plural).replace('#', figures.format(count));

/** A count with its noun in the viewer's language. */
export const counted = (count: number, arabic: ArabicForms, english: EnglishForms): string =>
  L(arabicCount(count, arabic), englishCount(count, english));

/**
 * The nouns that are counted in many texts. `governed`: after a preposition or as the object of a verb, where the Arabic
 * dual has another ending.
 */
const noun =
  ([one, two, few, many]: ArabicForms, english: EnglishForms) =>
  (count: number, governed = false): string =>
    counted(count, [one, governed ? two.replace(/ان$/, 'ين') : two, few, many], english);

export const daysText = noun(['يوم واحد', 'يومان', '# أيام', '# يوماً'], ['1 day', '# days']);
/** The noun without the figure, which stands above or beside it. */
export const dayNoun = noun(['يوم', 'يومان', 'أيام', 'يوماً'], ['day', 'days']);
export const monthsText = noun(['شهر واحد', 'شهران', '# أشهر', '# شهراً'], ['1 month', '# months']);
export const yearsText = noun(['سنة واحدة', 'سنتان', '# سنوات', '# سنة'], ['1 year', '# years']);
export const documentsText = noun(['مستند واحد', 'مستندان', '# مستندات', '# مستنداً'], ['1 document', '# documents']);
export const invoicesText = noun(['فاتورة واحدة', 'فاتورتان', '# فواتير', '# فاتورة'], ['1 invoice', '# invoices']);
export const entriesText = noun(['قيد واحد', 'قيدان', '# قيود', '# قيداً'], ['1 entry', '# entries']);
export const bankLinesText = noun(['حركة واحدة', 'حركتان', '# حركات', '# حركة'], ['1 line', '# lines']);
export const instalmentsText = noun(['قسط واحد', 'قسطان', '# أقساط', '# قسطاً'], ['1 instalment', '# instalments']);

/** Keeps a figure left-to-right within a text. Otherwise, its sign, unit or hyphens change sides between Arabic words. */
export const ltr = (figure: string | number): string => `\u2066${figure}\u2069`;

/** A period within a text. In Arabic it runs from right to left, like the text. */
export const periodText = (from: string, to: string): string => L(`${ltr(from)} ← ${ltr(to)}`, `${from} → ${to}`);

/** How many names a sentence lists. */
const NAMED = 5;

/** Names within a sentence; the first ones when there are many. */
export const listed = (names: readonly string[]): string =>
  names.slice(0, NAMED).join(L('، ', ', ')) + (names.length > NAMED ? ' …' : '');

/** Isolates a text whose direction isn't known within another, such as a file name in a message. */
export const isolated = (text: string): string => `\u2068${text}\u2069`;

/** Without the invisible marks that set the direction of a text. */
export const withoutMarks = (text: string): string => text.replace(/[\u200E\u200F\u202A-\u202E\u2066-\u2069]/g, '');

/** A text with Arabic and Persian digits as Western ones. */
export const westernDigits = (text: string): string => text.replace(/[٠-٩۰-۹]/g, (digit) => String(digit.charCodeAt(0) & 15));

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
