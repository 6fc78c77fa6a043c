import { westernDigits, withoutMarks } from '../../../kernel/texts.ts';
import { MONTHS_AR } from '../../../ledger/dates.ts';

/** Parses words and dates as written by people, banks and other programs. */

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

/** Code and name that share a cell: "1101 - Cash", "C012 Gulf Transport". */
export function codeAndName(text: string): { code: string; name: string } | undefined {
  const [, code, name] = /^([\w.-]*\d)[\s·–-]+(\D.*)$/.exec(text) ?? [];
  return code && name ? { code, name } : undefined;
}

const MONTHS = 'january february march april may june july august september october november december'.split(' ');

/** The months as they are called in Jordan and its neighbours. */
const MONTHS_LEVANT = 'كانون الثاني,شباط,آذار,نيسان,أيار,حزيران,تموز,آب,أيلول,تشرين الأول,تشرين الثاني,كانون الأول'.split(',');

/** The number of a month name, which may be shortened; 0 when unknown. */
export const monthOf = (word = ''): number =>
  MONTHS.findIndex((name) => word.length > 2 && name.startsWith(bNorm(word))) + 1 ||
  [MONTHS_AR, MONTHS_LEVANT].map((months) => months.findIndex((name) => bNorm(name) === bNorm(word)) + 1).find(Boolean) ||
  0;

/** Without the day of the week: "Wed, 02 Dec 2026". */
const dateText = (value: unknown): string =>
  withoutMarks(bDigits(value))
    .trim()
    .replace(/^\p{L}+[,،]\s*/u, '');

const serialDay = (days: number): Date => new Date(Math.floor(days - 25_569) * 864e5);

export type DateOrder = 'dmy' | 'mdy';

/** Day and month in the order in which a date has them. */
const figuresOf = (cell: unknown): [first: number, second: number] | undefined => {
  const [, first, second] = /^(\d\d?)[-/.](\d\d?)[-/.]\d{2,4}/.exec(typeof cell === 'string' ? dateText(cell) : '') ?? [];
  return first && second ? [Number(first), Number(second)] : undefined;
};

/** The orders of day and month in which all these dates exist. */
export const possibleOrders = (cells: readonly unknown[]): DateOrder[] =>
  (['dmy', 'mdy'] as const).filter((order) => cells.every((cell) => (figuresOf(cell)?.[order === 'dmy' ? 1 : 0] ?? 0) <= 12));

/** Whether a date is another day when its month comes first. */
export const hasTwoReadings = (cell: unknown): boolean => {
  const [first = 0, second = 0] = figuresOf(cell) ?? [];
  return first !== second && first <= 12 && second <= 12;
};

/** The order of day and month in a column: the month comes first when only then all dates exist. */
export const dateOrder = (cells: readonly unknown[]): DateOrder => {
  const [order = 'dmy', other] = possibleOrders(cells);
  return other ? 'dmy' : order;
};

/**
 * The order in which the days of a ledger stand one after the other. When they do so in both, they are the days of some weeks
 * with several lines each, and not the same day of many months.
 */
export function orderOfRun(cells: readonly unknown[]): DateOrder | undefined {
  const runs = (['dmy', 'mdy'] as const).flatMap((order) => {
    const days = cells.flatMap((cell) => bDate(cell, order) ?? []);
    const sorted = days.toSorted();
    const isRun = [days, days.toReversed()].some((list) => list.every((day, i) => day === sorted[i]));
    const different = [...new Set(sorted)];
    const months = new Set(sorted.map((day) => day.slice(0, 7))).size;
    return isRun ? [{ order, months, isBusy: days.length > 1.5 * different.length && different.length > 2 }] : [];
  });
  const [first, second] = runs.sort((a, b) => a.months - b.months);
  return !second || (first?.isBusy && first.months < 3 && second.months > 2) ? first?.order : undefined;
}

/** Year, month and day in a text, by the first format that matches. */
function dateParts(text: string, order: DateOrder): [year: string, month: string | number, day: string] | undefined {
  const [, year, month, day] = /^(\d{4})[-/.](\d\d?)[-/.](\d\d?)/.exec(text) ?? [];
  if (year && month && day) return [year, month, day];
  const [, first, second, last] = /^(\d\d?)[-/.](\d\d?)[-/.](\d{2,4})/.exec(text) ?? [];
  if (first && second && last) return order === 'mdy' ? [last, first, second] : [last, second, first];
  const [, dayBefore, word, yearBehind] =
    /^(\d\d?)[\s-]+([a-z\u0600-\u06FF]+(?: ال[\u0600-\u06FF]+)?)[\s,-]+(\d{2,4})/i.exec(text) ?? [];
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
