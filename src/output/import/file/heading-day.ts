import { addDays, monthEnd, todayISO } from '../../../ledger/dates.ts';
import { bDate, bNorm, MONTHS, monthOf } from './written-values.rules.ts';

/** Finds the day of the balances in the headings of a file: "Trial balance 31/12/2025", "as of 31 December 2025". */

/** Days, and months with their year: "31/12/2025", "31-Dec-25", "December 31, 2025", "December 2025". */
const WRITTEN = new RegExp(`\\d+[-/.]\\d+[-/.]\\d+|(?:\\d+[\\s-]+)?(?:${MONTHS.join('|')})[\\s,-]+(?:\\d\\d?,?\\s+)?\\d+`, 'g');
/** What stands before the day on which a file was made. */
const MADE = /(?:print|generated|exported|created|\brun\b|طباع|طبع|استخراج|اصدار)[^\d]{0,25}$/;

/** The day that a text names, or the last one of its month. */
function dayIn(text: string): string | null {
  const [, month = '', year] = /^(\D+?)[\s,-]+(\d{4})$/.exec(text) ?? [];
  return monthOf(month) ? monthEnd(`${year}-${String(monthOf(month)).padStart(2, '0')}`) : (bDate(text) ?? bDate(text, 'mdy'));
}

/**
 * The latest day in a heading; empty without one. A period ends with it, and a day that has not come is none. Behind the end of a
 * month, one of the last weeks is that on which the file was made.
 */
export function headingDay(heading: string): string {
  const text = bNorm(heading).replace(/(\d)(?:st|nd|rd|th)\b/g, '$1');
  const days = [...text.matchAll(WRITTEN)].flatMap(({ 0: written, index }) =>
    MADE.test(text.slice(0, index)) ? [] : (dayIn(written) ?? []),
  );
  const past = days.filter((day) => day <= todayISO()).sort();
  const last = past.at(-1) ?? '';
  return (last > addDays(todayISO(), -30) && past.findLast((day) => day === monthEnd(day))) || last;
}
