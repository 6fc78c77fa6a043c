import { addDays, monthEnd, todayISO } from '../../../ledger/dates.ts';
import { bDate, bDigits, monthOf } from './written-values.rules.ts';

/** Finds the day of the balances in the headings of a file: "Trial balance 31/12/2025", "as of 31 December 2025". */

const DAY = /\d{4}[-/.]\d\d?[-/.]\d\d?|\d\d?[-/.]\d\d?[-/.]\d{2,4}/;
const WORD = /(?:[a-z\u0600-\u06FF]{3,}(?: ال[\u0600-\u06FF]+)?|آب)/;
/** Days, and months with their year: "31 December 2025", "December 31, 2025", "December 2025", "31-Dec-25". */
const WRITTEN = new RegExp(
  `${DAY.source}|(?:\\d\\d?(?:st|nd|rd|th)?[\\s-]+)?${WORD.source}[\\s,-]+(?:\\d\\d?(?:st|nd|rd|th)?,?\\s+)?\\d{4}(?![-/.\\d])|` +
    `\\d\\d?[\\s-]+${WORD.source}[\\s-]+\\d\\d(?![:\\d])`,
  'gi',
);
/** What stands before the day on which a file was made. */
const MADE = /(?:print|generated|exported|created|\brun\b|طباع|طبع|استخراج|إصدار|اصدار)[^\d]{0,25}$/i;

/** The day that a text names, or the last one of its month. */
function dayIn(text: string): string | null {
  const plain = text.replace(/(\d)(?:st|nd|rd|th)/i, '$1');
  const [, month, year] = /^(\S+?(?: ال\S+)?)[\s,-]+(\d{4})$/.exec(plain) ?? [];
  const number = monthOf(month);
  if (year && number) return monthEnd(`${year}-${String(number).padStart(2, '0')}`);
  return bDate(plain) ?? bDate(plain, 'mdy');
}

/**
 * The latest day in the first of these texts that has one: a period ends with it. A day that has not come is none. Behind the end of
 * a month, one of the last weeks is that on which the file was made.
 */
export function headingDay(texts: readonly string[]): string | undefined {
  const tomorrow = addDays(todayISO(), 1);
  for (const text of texts.map((text) => bDigits(text).replace(/[\u064B-\u0652]/g, ''))) {
    const days = [...text.matchAll(WRITTEN)].flatMap(({ 0: written, index }) =>
      MADE.test(text.slice(0, index)) ? [] : (dayIn(written) ?? []),
    );
    const past = days.filter((day) => day < tomorrow).sort();
    const last = past.at(-1);
    const ended = last && last > addDays(tomorrow, -30) ? past.findLast((day) => day === monthEnd(day)) : undefined;
    if (last) return ended ?? last;
  }
  return undefined;
}
