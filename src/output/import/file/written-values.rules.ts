import { westernDigits, withoutMarks } from '../../../kernel/texts.ts';
import { MONTHS_AR, monthEnd, ymOf } from '../../../ledger/dates.ts';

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

const ENGLISH =
  'jan(?:uary)?,feb(?:ruary)?,mar(?:ch)?,apr(?:il)?,may,june?,july?,aug(?:ust)?,sept?(?:ember)?,oct(?:ober)?,nov(?:ember)?,dec(?:ember)?';
/** The months as they are called in Jordan and its neighbours. */
const LEVANTINE = 'كانون الثاني,شباط,آذار,نيسان,أيار,حزيران,تموز,آب,أيلول,تشرين الأول,تشرين الثاني,كانون الأول';
/** Patterns of the names of each month, for texts from `bNorm`. */
export const MONTHS = ENGLISH.split(',').map((name, at) =>
  [name, bNorm(MONTHS_AR[at]), bNorm(LEVANTINE.split(',')[at])].join('|'),
);

/** The number of a month name; 0 when unknown. */
export const monthOf = (text: string): number => MONTHS.findIndex((names) => new RegExp(`^(?:${names})$`).test(bNorm(text))) + 1;

/** Without the day of the week: "Wed, 02 Dec 2026". */
const dateText = (value: unknown): string =>
  withoutMarks(bDigits(value))
    .trim()
    .replace(/^\p{L}+[,،]\s*/u, '');

const serialDay = (days: number): Date => new Date(Math.floor(days - 25_569) * 864e5);

export type DateOrder = 'dmy' | 'mdy';

const ORDERS = ['dmy', 'mdy'] as const;

/** A date with the day first, and with the month first. */
const readings = (cell: unknown): (string | null)[] => ORDERS.map((order) => bDate(cell, order));

/** Whether a date is another day when its month comes first. */
export const hasTwoReadings = (cell: unknown): boolean => new Set(readings(cell).filter(Boolean)).size > 1;

/** The orders of day and month in which all these dates exist. */
export function possibleOrders(cells: readonly unknown[]): DateOrder[] {
  const dates = cells.map(readings).filter((days) => days.some(Boolean));
  return ORDERS.filter((_, at) => dates.every((days) => days[at]));
}

/** The order of day and month in a column: the month comes first when only then all dates exist. */
export const dateOrder = (cells: readonly unknown[]): DateOrder => possibleOrders(cells)[0] ?? 'dmy';

/**
 * The order in which the days of a ledger stand one after the other. When they do so in both, they are the days of some weeks
 * with several lines each, and not the same day of many months.
 */
export function orderOfRun(cells: readonly unknown[]): DateOrder | undefined {
  const runs = ORDERS.flatMap((order) => {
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

/** How dates are written, by the first format that matches. */
const FORMATS = [
  /^(?<year>\d{4})[-/.](?<month>\d\d?)[-/.](?<day>\d\d?)/,
  /^(?<day>\d\d?)[-/.](?<month>\d\d?)[-/.](?<year>\d{2,4})/,
  /^(?<day>\d\d?)[\s/-]+(?<month>[a-z\u0600-\u06FF]+(?: ال[\u0600-\u06FF]+)?)[\s,/-]+(?<year>\d{2,4})/i,
  /^(?<day>\d\d?)(?<month>[a-z]{3})(?<year>\d{4}|\d\d)(?!\d)/i,
  /^(?<month>[a-z]+)\s+(?<day>\d\d?),?\s+(?<year>\d{4})/i,
];

/** The date in a cell; null when there is none. The day may not exist in its month. */
export function bDate(value: unknown, order: DateOrder = 'dmy'): string | null {
  const date = typeof value === 'number' && value > 20_000 && value < 80_000 ? serialDay(value) : value;
  const written = date instanceof Date ? (Number.isNaN(date.getTime()) ? '' : date.toISOString()) : dateText(date);
  const text = order === 'mdy' ? written.replace(/^(\d\d?)([-/.])(\d\d?)(?=[-/.])/, '$3$2$1') : written;
  const found = FORMATS.find((format) => format.test(text))?.exec(text);
  if (!found) return null;
  const { year = '', month = '', day = '' } = found.groups ?? {};
  const [y, m, d] = [Number(year) + (year.length < 3 ? 2000 : 0), Number(month) || monthOf(month), Number(day)] as const;
  const isDate = y >= 1990 && y <= 2100 && m >= 1 && m <= 12 && d >= 1 && d <= 31;
  return isDate ? [y, m, d].map((part) => String(part).padStart(2, '0')).join('-') : null;
}

/** The last day of a month that stands without a day, as goods expire: "04/2027", "2027-04", "Apr-27". Empty for any other text. */
export function lastDayOf(text: string): string {
  const isMonth = /^[^\s/.-]+(?: ال[^\s/.-]+)?[\s/.-]+[^\s/.-]+$/.test(text);
  const first = isMonth && bDate(/^\d{4}/.test(text) ? `${text}-1` : `1-${text}`);
  return first ? monthEnd(ymOf(first)) : '';
}

/** A clock time as HH:MM, also behind a date and of a 12-hour clock. Empty without one; `undefined` for any other text. */
export function bTime(value: unknown): string | undefined {
  if (value instanceof Date) return Number.isNaN(value.getTime()) ? undefined : value.toISOString().slice(11, 16);
  if (typeof value === 'number') return new Date(Math.round((value % 1) * 1440) * 60_000).toISOString().slice(11, 16);
  const written = dateText(value);
  if (!written) return '';
  const text = (bDate(written) ?? bDate(written, 'mdy')) ? written.replace(/^.*\d[T ,]+(?=\d?\d:)/, '') : written;
  const [, hour = '', minute = '', half = ''] = /^(\d{1,2}):(\d\d)(?::\d\d)?\s*([ap]\.?m\.?|ص|م)?$/i.exec(text) ?? [];
  if (!hour) return undefined;
  const isAfternoon = /^[pم]/i.test(half);
  const hours = half && Number(hour) <= 12 ? (Number(hour) % 12) + (isAfternoon ? 12 : 0) : Number(hour);
  return hours < 24 && Number(minute) < 60 ? `${String(hours).padStart(2, '0')}:${minute}` : undefined;
}
