import type { CellContent } from '../../workbooks/file-sheet.ts';
import { bDate, possibleOrders } from './written-values.rules.ts';

/**
 * Restores days that a spreadsheet with the settings of another country has turned round: it takes 02/11 for the 11th of February,
 * and leaves 25/11 as text.
 */

type Row = readonly CellContent[];

const isDate = (cell: CellContent | undefined): cell is Date => cell instanceof Date && !!bDate(cell);

/** The date with its day and month exchanged. */
const turned = (date: Date): Date => new Date(date.toISOString().replace(/-(\d\d)-(\d\d)/, '-$2-$1'));

/** The time between the first and the last day. */
function lengthOf(days: readonly (string | null)[]): number {
  const sorted = days.toSorted();
  return Date.parse(sorted.at(-1) ?? '') - Date.parse(sorted[0] ?? '');
}

/** Whether these are dates up to the 12th, and texts with the other days. */
function areTurned(cells: readonly CellContent[]): boolean {
  const dates = cells.filter(isDate);
  if (!dates.length) return false;
  const texts = cells.filter((cell) => typeof cell === 'string' && (bDate(cell) ?? bDate(cell, 'mdy')));
  const [order] = possibleOrders(texts);
  const isMixture = texts.length && order && texts.every((text) => possibleOrders([text]).length === 1);
  if (!isMixture || dates.some((date) => date.getUTCDate() > 12)) return false;
  const others = texts.map((text) => bDate(text, order));
  const [length, turnedLength] = [dates, dates.map(turned)].map((days) =>
    lengthOf([...others, ...days.map((date) => bDate(date))]),
  ) as [number, number];
  // What begins on the first of a month has the same day again and again, over years.
  const isMonthly =
    new Set(dates.map((date) => date.getUTCDate())).size === 1 && new Set(dates.map((date) => date.getUTCMonth())).size > 1;
  // A short list may be such a mixture by chance. Its days would be scattered over the year.
  return turnedLength <= length * (isMonthly ? 0.5 : 2);
}

/** The rows with the days that were meant. `columns` are the positions of those with days; they are judged together. */
export function withDaysAsMeant(rows: readonly Row[], columns: readonly number[]): readonly Row[] {
  if (!areTurned(rows.flatMap((row) => columns.map((at) => row[at] ?? '')))) return rows;
  return rows.map((row) => row.map((cell, at) => (columns.includes(at) && isDate(cell) ? turned(cell) : cell)));
}

/** The date as text with its month first, like 02/11/2026 for the 11th of February. */
const withTwoReadings = (date: Date): string =>
  date
    .toISOString()
    .replace(/^(\d+)-(\d+)-(\d+)T(\d+:\d+).*/, (_, year, month, day, time) =>
      [`${month}/${day}/${year}`, time === '00:00' ? '' : time].join(' ').trim(),
    );

/** The days that texts name, each with its readings. */
const daysNamed = (rows: readonly Row[]): (string | null)[][] =>
  rows
    .flat()
    .flatMap((cell) => (typeof cell === 'string' ? (cell.match(/\d+[-/.]\d+[-/.]\d+/g) ?? []) : []))
    .map((text) => [bDate(text), bDate(text, 'mdy')])
    .filter((days) => days.some(Boolean));

/**
 * The same for lists that come every week. When all dates are the same day of several months, they are more likely the first days of
 * one month, unless a period `above` the table is longer. As text they have two readings, and the user is asked.
 */
export function withWeekAsMeant(rows: readonly Row[], columns: readonly number[], above: readonly Row[] = rows): readonly Row[] {
  const days = rows.flatMap((row) => columns.map((at) => row[at] ?? '')).filter((cell) => bDate(cell));
  const months = new Set(days.filter(isDate).map((date) => bDate(turned(date))?.slice(0, 7)));
  const [month = ''] = months;
  const isOpen = days.every(isDate) && month && months.size === 1 && new Set(days.map((day) => bDate(day))).size > 1;
  if (!isOpen || !daysNamed(above).every((readings) => readings.some((day) => day?.startsWith(month))))
    return withDaysAsMeant(rows, columns);
  return rows.map((row) => row.map((cell, at) => (columns.includes(at) && isDate(cell) ? withTwoReadings(cell) : cell)));
}
