import { westernDigits } from '../../kernel/texts.ts';
import { MONTHS_AR, MONTHS_EN } from '../../ledger/dates.ts';

/** Parses words, amounts and dates as written by people, banks and other programs. */

/** The value as text with Western digits. */
export const bDigits = (value: unknown): string => westernDigits(String(value ?? ''));

/** Normalises text for comparison: letter case, diacritics and spelling variants. */
export const bNorm = (value: unknown): string =>
  bDigits(value || '')
    .toLowerCase()
    .replace(/[\u064B-\u0652\u0640]/g, '')
    .replace(/[إأآ]/g, 'ا')
    .replace(/ى/g, 'ي')
    .replace(/ة/g, 'ه')
    .replace(/\s+/g, ' ')
    .trim();

/** Without the invisible marks that set the direction of a text. */
const withoutMarks = (text: string): string => text.replace(/[\u200E\u200F\u202A-\u202E\u2066-\u2069]/g, '');

/** The signed amount in a cell; null when there is none. */
export function bAmt(value: unknown): number | null {
  if (typeof value === 'number') return Number.isFinite(value) ? value : null;
  if (value instanceof Date) return null;
  const text = withoutMarks(bDigits(value))
    .replace(/[٬،]/g, ',')
    .replace(/٫/g, '.')
    .replace(/\u2212/g, '-')
    .trim();
  const negative = /^\(.*\)$|^-|^\D*-\d|-$|\bDR\b|مدين/is.test(text);
  // The points in "ر.س" belong to the currency.
  let digits = text.replace(/(?<=\p{L}\s*)[.,]|[^\d.,]/gu, '');
  const comma = digits.lastIndexOf(',');
  const decimal = digits.includes('.') ? comma > digits.lastIndexOf('.') : /,\d{1,2}$/.test(digits) && !/,\d{3}/.test(digits);
  const grouped = /^\d{1,3}(\.\d{3}){2,}$/.test(digits);
  digits = decimal || grouped ? digits.replace(/\./g, '').replace(',', '.') : digits.replace(/,/g, '');
  const amount = Number.parseFloat(digits);
  return Number.isNaN(amount) ? null : negative && amount ? -amount : amount;
}

/** The number of a month name; 0 when unknown. */
const monthOf = (word = ''): number =>
  MONTHS_EN.findIndex((name) => bNorm(name) === bNorm(word).slice(0, 3)) + 1 ||
  MONTHS_AR.findIndex((name) => bNorm(name) === bNorm(word)) + 1;

const serialDay = (days: number): Date => new Date(Math.floor(days - 25_569) * 864e5);

/** Year, month and day in a text, by the first format that matches. */
function dateParts(text: string, order: 'dmy' | 'mdy'): [year: string, month: string | number, day: string] | undefined {
  const [, year, month, day] = /^(\d{4})[-/.](\d\d?)[-/.](\d\d?)/.exec(text) ?? [];
  if (year && month && day) return [year, month, day];
  const [, first, second, last] = /^(\d\d?)[-/.](\d\d?)[-/.](\d{2,4})/.exec(text) ?? [];
  if (first && second && last) return order === 'mdy' ? [last, first, second] : [last, second, first];
  const [, dayBefore, word, yearBehind] = /^(\d\d?)[\s-]+([a-z\u0600-\u06FF]+)[\s,-]+(\d{2,4})/i.exec(text) ?? [];
  if (dayBefore && yearBehind && monthOf(word)) return [yearBehind, monthOf(word), dayBefore];
  const [, name, dayBehind, fullYear] = /^([a-z]+)\s+(\d\d?),?\s+(\d{4})/i.exec(text) ?? [];
  return dayBehind && fullYear && monthOf(name) ? [fullYear, monthOf(name), dayBehind] : undefined;
}

/** The date in a cell; null when there is none. The day may not exist in its month. */
export function bDate(value: unknown, order: 'dmy' | 'mdy' = 'dmy'): string | null {
  const date = typeof value === 'number' && value > 20_000 && value < 80_000 ? serialDay(value) : value;
  const text =
    date instanceof Date ? (Number.isNaN(date.getTime()) ? '' : date.toISOString()) : withoutMarks(bDigits(date)).trim();
  const parts = dateParts(text, order)?.map(Number);
  if (!parts) return null;
  const [written = 0, month = 0, day = 0] = parts;
  const year = written < 100 ? written + 2000 : written;
  if (month < 1 || month > 12 || day < 1 || day > 31 || year < 1990 || year > 2100) return null;
  return `${year}-${String(month).padStart(2, '0')}-${String(day).padStart(2, '0')}`;
}
