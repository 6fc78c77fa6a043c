import { addDays, ymOf } from '../../ledger/dates.ts';
import { textOf } from '../../output/import/file/column-contents.ts';
import { headingDay } from '../../output/import/file/heading-day.ts';
import { bDigits, bNorm, bTime, MONTHS, monthOf } from '../../output/import/file/written-values.rules.ts';
import type { CellContent, FileSheet } from '../../output/workbooks/file-sheet.ts';
import type { Punch } from './clock-shifts.ts';

/** Reads reports of clock devices with a column for each day of a month, whose cells hold all times of an employee. */

type Row = readonly CellContent[];

/** Where such a report has its days: the position of their row and of the first one, and their dates. */
export interface Grid {
  hdr: number;
  first: number;
  dates: readonly string[];
}

/** How many rows may lie above the days. */
const HEAD_ROWS = 40;

const WEEK = 7;
/** The number of a day in a title: "1", "01 Sun". */
const dayNumber = (cell: CellContent = ''): number => Number(/^\D*(\d\d?)\D*$/.exec(bDigits(textOf(cell)))?.[1]);
/** The days that follow each other from a column on. */
function daysAt(row: Row, first: number): number[] {
  const days = row.slice(first).map(dayNumber);
  const end = days.findIndex((day, at) => day !== (days[0] ?? 0) + at);
  return end < 0 ? days : days.slice(0, end);
}
const firstDay = (row: Row): number => row.findIndex((_, at) => daysAt(row, at).length >= WEEK);

/** The present month, which has no last day yet: "July 2026", "2026-07". */
const MONTH = new RegExp(`(${MONTHS.join('|')})[\\s,-]+(20\\d\\d)|(20\\d\\d)[-/](\\d\\d?)(?![-/\\d])`);

function monthIn(heading: string): string {
  const [, name = '', year, isoYear, number] = MONTH.exec(bNorm(heading)) ?? [];
  const month = String(name ? monthOf(name) : number).padStart(2, '0');
  return ymOf(headingDay(heading)) || (name || number ? `${year ?? isoYear}-${month}` : '');
}

/** The days of a sheet; nothing for any other table. */
export function gridIn({ name, rows }: FileSheet): Grid | undefined {
  const hdr = rows.slice(0, HEAD_ROWS).findIndex((row) => firstDay(row) >= 0);
  if (hdr < 0) return undefined;
  const month = monthIn([name, ...rows.slice(0, hdr).flat().map(textOf)].join(' '));
  const row = rows[hdr] ?? [];
  const dates = daysAt(row, firstDay(row)).map((day) => `${month}-${String(day).padStart(2, '0')}`);
  return month ? { hdr, first: firstDay(row), dates } : undefined;
}

/** The times in a row. Behind a later one, a time is that of the next day. */
export const timesInGrid = (row: Row, { first, dates }: Grid): Punch[] =>
  dates.flatMap((day, at) => {
    const written = bDigits(textOf(row[first + at] ?? '')).match(/\d?\d:\d\d(?::\d\d)?(?:\s*(?:[ap]m|[صم]))?/gi) ?? [];
    const times = written.flatMap((text) => bTime(text) ?? []);
    const next = times.findIndex((time, i) => time < (times[i - 1] ?? ''));
    return times.map((time, i) => ({ date: next > 0 && i >= next ? addDays(day, 1) : day, time }));
  });
