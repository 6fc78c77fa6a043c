import { westernDigits, withoutMarks } from '../../kernel/texts.ts';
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

/** The text of a figure with plain separators. */
const figureText = (value: unknown): string =>
  withoutMarks(bDigits(value))
    .replace(/[٬،]/g, ',')
    .replace(/٫/g, '.')
    .replace(/\u2212/g, '-')
    // "1,500/-" is an amount without a fraction.
    .replace(/\/[-=]\s*$/, '')
    .trim();

/** Only the digits and separators of a figure. The points in "ر.س" belong to the currency. */
const figureOf = (text: string): string => text.replace(/\p{L}\s*[.,]?|[^\d.,]/gu, '');

/** A figure in which the sign before the last digits can't separate thousands: 1.234,56 or 0,125 or 1234,567. */
const DECIMAL_COMMA = /\.\d+,\d*$|^(?:0|\d{4,}),\d{3}$/;
const DECIMAL_POINT = /,\d+\.\d*$|^\d*\.(?!\d{3}$)\d*$|^(?:0|\d{4,})?\.\d{3}$/;

/** Whether all commas of a column separate decimals: beside 0,125 also the one in 1,250. */
export function hasDecimalCommas(cells: readonly unknown[]): boolean {
  const figures = cells.map((cell) => (typeof cell === 'string' ? figureOf(figureText(cell)) : ''));
  return figures.some((figure) => DECIMAL_COMMA.test(figure)) && !figures.some((figure) => DECIMAL_POINT.test(figure));
}

/** A figure in the form that `parseFloat` reads. A comma that can't separate thousands separates decimals. */
function withDecimalPoint(figure: string, decimalCommas: boolean): string {
  const comma = figure.lastIndexOf(',');
  const single = comma >= 0 && figure.indexOf(',') === comma;
  const isDecimal = figure.includes('.')
    ? comma > figure.lastIndexOf('.')
    : single && (decimalCommas || !/^[1-9]\d{0,2},\d{3}$/.test(figure));
  const isGrouped = /^\d{1,3}(\.\d{3}){2,}$/.test(figure) || (decimalCommas && /^\d{1,3}\.\d{3}$/.test(figure));
  return isDecimal || isGrouped ? figure.replace(/\./g, '').replace(',', '.') : figure.replace(/,/g, '');
}

/** The signed amount in a cell; null when there is none. */
export function bAmt(value: unknown, decimalCommas = false): number | null {
  if (typeof value === 'number') return Number.isFinite(value) ? value : null;
  if (value instanceof Date) return null;
  const text = figureText(value);
  // As spreadsheets write long figures into text files: 1.5E+05.
  if (/^[+-]?\d([.,]\d+)?E[+-]?\d+$/i.test(text)) return Number(text.replace(',', '.'));
  const negative = /^\(.*\)$|^-|^\D*-\d|-$|\bDR\b|مدين/is.test(text);
  const amount = Number.parseFloat(withDecimalPoint(figureOf(text), decimalCommas));
  return Number.isNaN(amount) ? null : negative && amount ? -amount : amount;
}

/** The number of a month name; 0 when unknown. */
const monthOf = (word = ''): number =>
  MONTHS_EN.findIndex((name) => bNorm(name) === bNorm(word).slice(0, 3)) + 1 ||
  MONTHS_AR.findIndex((name) => bNorm(name) === bNorm(word)) + 1;

const dateText = (value: unknown): string => withoutMarks(bDigits(value)).trim();

const serialDay = (days: number): Date => new Date(Math.floor(days - 25_569) * 864e5);

export type DateOrder = 'dmy' | 'mdy';

/** The order of day and month in a column: the month comes first when the second figure is the day in one of its dates. */
export function dateOrder(cells: readonly unknown[]): DateOrder {
  const dates = cells.flatMap((cell) => {
    const [, first, second] = /^(\d\d?)[-/.](\d\d?)[-/.]\d{2,4}/.exec(typeof cell === 'string' ? dateText(cell) : '') ?? [];
    return first && second ? [[Number(first), Number(second)] as const] : [];
  });
  return dates.some(([, second]) => second > 12) && dates.every(([first]) => first <= 12) ? 'mdy' : 'dmy';
}

/** Year, month and day in a text, by the first format that matches. */
function dateParts(text: string, order: DateOrder): [year: string, month: string | number, day: string] | undefined {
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
export function bDate(value: unknown, order: DateOrder = 'dmy'): string | null {
  const date = typeof value === 'number' && value > 20_000 && value < 80_000 ? serialDay(value) : value;
  const text = date instanceof Date ? (Number.isNaN(date.getTime()) ? '' : date.toISOString()) : dateText(date);
  const parts = dateParts(text, order)?.map(Number);
  if (!parts) return null;
  const [written = 0, month = 0, day = 0] = parts;
  const year = written < 100 ? written + 2000 : written;
  if (month < 1 || month > 12 || day < 1 || day > 31 || year < 1990 || year > 2100) return null;
  return `${year}-${String(month).padStart(2, '0')}-${String(day).padStart(2, '0')}`;
}

/** A clock time as HH:MM, also behind a date and of a 12-hour clock. Empty without one; `undefined` for any other text. */
export function bTime(value: unknown): string | undefined {
  if (value instanceof Date) return Number.isNaN(value.getTime()) ? undefined : value.toISOString().slice(11, 16);
  if (typeof value === 'number') return new Date(Math.round((value % 1) * 1440) * 60_000).toISOString().slice(11, 16);
  const text = dateText(value);
  if (!text) return '';
  const [, hour = '', minute = '', half = ''] =
    /^(?:\S*\d[-/.]\d\S*[ T]+)?(\d{1,2}):(\d\d)(?::\d\d)?\s*([ap]\.?m\.?|ص|م)?$/i.exec(text) ?? [];
  if (!hour) return undefined;
  const isAfternoon = /^[pم]/i.test(half);
  const hours = half && Number(hour) <= 12 ? (Number(hour) % 12) + (isAfternoon ? 12 : 0) : Number(hour);
  return hours < 24 && Number(minute) < 60 ? `${String(hours).padStart(2, '0')}:${minute}` : undefined;
}
