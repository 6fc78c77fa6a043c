import { nowISO } from '../kernel/clock.ts';
import { type CompanyData, P, S } from '../kernel/state.ts';

const DAY = 86_400_000;

export const MONTHS_AR = [
  'يناير',
  'فبراير',
  'مارس',
  'أبريل',
  'مايو',
  'يونيو',
  'يوليو',
  'أغسطس',
  'سبتمبر',
  'أكتوبر',
  'نوفمبر',
  'ديسمبر',
];
export const MONTHS_EN = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];

const two = (n: number): string => String(n).padStart(2, '0');
const times = new Map<string, number>();

/** The start of a day as a timestamp. Remembers it, as thousands of records share the same days. */
function utc(date: string): number {
  const time = times.get(date) ?? Date.parse(`${date}T00:00:00Z`);
  // What isn't a date may be any text from outside, and a server runs for months.
  if (!Number.isNaN(time)) times.set(date, time);
  return time;
}

/**
 * Whether a text is a valid date as YYYY-MM-DD. Years outside of 1900 to 2199 are typos, or from the Hijri calendar: the
 * year 1447 began in 2025.
 */
export const isDay = (text: string): boolean =>
  /^(19|2[01])\d\d-\d\d-\d\d$/.test(text) && new Date(utc(text)).toJSON()?.slice(0, 10) === text;

/** What people enter as the end of something that has none. */
export const NO_END = '9999-12-31';

/** Whether something has a last day. */
export const hasEnd = (end: string | null | undefined): end is string => !!end && end !== NO_END;

/** Countries whose clocks differ from Riyadh's, in minutes ahead of UTC. */
const ZONES: Readonly<Record<string, number>> = { AE: 240, OM: 240, EG: 120 };

/** The time zone of a company in minutes ahead of UTC. Without a company, as in the operator's console, it is Riyadh's. */
export const zoneOf = (d?: Partial<Pick<CompanyData, 'hrSet' | 'settings'>> | null): number =>
  d?.hrSet?.tz ?? ZONES[d?.settings?.company?.country ?? ''] ?? 180;

/**
 * A stored time (UTC) by the clock of the open company, as YYYY-MM-DDTHH:MM:SS, wherever the device is. A text without
 * the Z of UTC is such a time already.
 */
export function localTime(at: string): string {
  const time = at.endsWith('Z') ? Date.parse(at) : Number.NaN;
  return Number.isNaN(time) ? at : new Date(time + zoneOf(S) * 60_000).toISOString().slice(0, 19);
}

/** Today by the same clock. */
export const todayISO = (): string => localTime(nowISO()).slice(0, 10);

/** Ends with the years 0000 and 9999: dates are compared as text, and others would be in the wrong order. */
export function addDays(date: string, days: number): string {
  const at = Math.min(Math.max(utc(date) + days * DAY, utc('0000-01-01')), utc(NO_END));
  return Number.isNaN(at) ? date : new Date(at).toISOString().slice(0, 10);
}

/** Ten years: a mistyped year must not list millions of days. */
const MOST_DAYS = 3660;

/** Every date from the first to the last, or of the first ten years; none unless both are dates. */
export function* datesFrom(from: string, to: string): Generator<string> {
  if (!isDay(from) || !isDay(to)) return;
  const count = Math.min(daysBetween(from, to) + 1, MOST_DAYS);
  for (let n = 0; n < count; n++) yield addDays(from, n);
}

/** Whole days from `from` to `to`; positive when `to` is later. */
export const daysBetween = (from: string, to: string): number => Math.round((utc(to) - utc(from)) / DAY);

/**
 * The same day of last year, for a date that was probably meant to have it: in the first months of a year, day and month are
 * typed over today's date, and its year stays.
 */
export function lastYearsDay(date: string): string | undefined {
  const today = todayISO();
  const [year, now] = [date.slice(0, 4), today.slice(0, 4)];
  return year === now && daysBetween(today, date) >= 275 ? `${Number(year) - 1}${date.slice(4)}` : undefined;
}

/** Sorts stock by its expiry date. Stock without one comes last. */
export const byExpiry = (a: { exp?: string }, b: { exp?: string }): number => (a.exp || '9').localeCompare(b.exp || '9');

export const ymOf = (date: string): string => date.slice(0, 7);

/** Whether a text is a month of the same years, such as 2026-07. */
export const isMonth = (text: string): boolean => /^(19|2[01])\d\d-(0[1-9]|1[0-2])$/.test(text);

/** A month as a number. The difference of two counts the months between them. */
export const ymIdx = (ym: string): number => Number(ym.slice(0, 4)) * 12 + Number(ym.slice(5, 7)) - 1;

const monthAt = (index: number): string => `${String(Math.floor(index / 12)).padStart(4, '0')}-${two((index % 12) + 1)}`;

/** Ends with the same years as `addDays`. `monthsBetween` goes through months. */
export const ymAdd = (ym: string, months: number): string => monthAt(Math.min(Math.max(ymIdx(ym) + months, 0), ymIdx(NO_END)));

/** The longest schedule, in months. */
export const CENTURY = 1200;

/** The same in days, at most. */
export const CENTURY_DAYS = 36_600;

/** So many months in a row; a century at most, whatever a record says. */
export const monthsFrom = (first: string, count: number): string[] =>
  Array.from({ length: Math.min(count, CENTURY) }, (_, n) => ymAdd(first, n));

/** The months that two dates or months span, oldest first. Years outside of 1900 to 2199 are left out, also when there is no end. */
export function monthsBetween(from: string, to: string): string[] {
  const first = Math.max(ymIdx(from), ymIdx('1900-01'));
  const count = Math.min(ymIdx(to), ymIdx('2199-12')) - first + 1;
  return Array.from({ length: Math.max(0, count) }, (_, n) => monthAt(first + n));
}

/** The first month of the calendar quarter that holds a month. */
export const quarterOf = (ym: string): string => ymAdd(ym, -((Number(ym.slice(5, 7)) - 1) % 3));

const monthEnds = new Map<string, string>();

/** The last day of a month. Remembers it, as a payroll asks for the same one thousands of times. */
export function monthEnd(ym: string): string {
  const end = monthEnds.get(ym) ?? (ym === ymOf(NO_END) ? NO_END : addDays(`${ymAdd(ym, 1)}-01`, -1));
  monthEnds.set(ym, end);
  return end;
}

/** Adds months to a date. The 31st becomes the last day of a shorter month. */
export function addMonths(date: string, months: number): string {
  const ym = ymAdd(ymOf(date), months);
  const day = `${ym}-${date.slice(8, 10)}`;
  return day < monthEnd(ym) ? day : monthEnd(ym);
}

export const monLabel = (ym: string, withYear = false): string => {
  const name = (P.lang === 'en' ? MONTHS_EN : MONTHS_AR)[Number(ym.slice(5, 7)) - 1] ?? ym;
  return withYear ? `${name} ${ym.slice(0, 4)}` : name;
};

/** Whether a text is a month and day as "MM-DD". 29 February is refused, as most years don't have it. */
export const isYearlyDay = (text: string): boolean =>
  /^(0[1-9]|1[0-2])-(0[1-9]|[12]\d|3[01])$/.test(text) && addDays(`2025-${text}`, 0) === `2025-${text}`;

/** The first day of the fiscal year that contains the date. The years of the open company start on its own day. */
export function fyStartFor(date: string, start = S?.settings.fyStart || '01-01'): string {
  const candidate = `${date.slice(0, 4)}-${start}`;
  return candidate <= date ? candidate : `${String(Number(date.slice(0, 4)) - 1).padStart(4, '0')}-${start}`;
}

/** The last day of the fiscal year that contains the date. */
export function fyEndFor(date: string): string {
  const start = fyStartFor(date);
  return addDays(`${String(Number(start.slice(0, 4)) + 1).padStart(4, '0')}${start.slice(4)}`, -1);
}
