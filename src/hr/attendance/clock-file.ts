import type { Employee } from '../../ledger/records.ts';
import { type ImportColumn, impMap } from '../../output/import/file/import-columns.ts';
import { tableRows } from '../../output/import/file/import-rows.ts';
import type { CellContent } from '../../output/workbooks/file-sheet.ts';

/** Reads what clock devices export: employee number, date, clock-in and clock-out, or one row for each time. */

export interface ClockDay {
  emp: string;
  date: string;
  /** The first clock-in and the last clock-out; empty when there was none. */
  in: string;
  out: string;
}

export interface ClockFile {
  days: ClockDay[];
  /** The numbers of the rows that could not be read, from 1. */
  unknown: number[];
}

/** The columns, in the order that a file without titles has them. */
const COLUMNS: readonly ImportColumn[] = [
  { key: 'code', ar: 'رقم الموظف', en: 'Employee no.', required: true, titles: ['ac no', 'رقم البصمة', 'badge', 'pin'] },
  { key: 'date', ar: 'التاريخ', en: 'Date', required: true, titles: ['date time', 'datetime', 'time', 'الوقت', 'اليوم'] },
  { key: 'in', ar: 'الحضور', en: 'Clock in', titles: ['in', 'check in', 'time in', 'دخول', 'وقت الحضور', 'وقت الدخول'] },
  { key: 'out', ar: 'الانصراف', en: 'Clock out', titles: ['out', 'check out', 'time out', 'خروج', 'وقت الانصراف', 'وقت الخروج'] },
];
const NOUNS = ['موظف', 'employee', 'emp', 'user', 'staff'];
const IN_ORDER = Object.fromEntries(COLUMNS.map(({ key }, at) => [key, at]));

/** Can be interrupted after each row. */
export function* readClockFile(
  rows: readonly (readonly CellContent[])[],
  employees: readonly Employee[],
): Generator<void, ClockFile> {
  const byCode = new Map(employees.map(({ code, id }) => [code.trim().toLowerCase(), id]));
  const { hdr, map, miss } = impMap(rows, { cols: COLUMNS, nouns: NOUNS });
  const table = miss.length ? { hdr: -1, map: IN_ORDER } : { hdr, map };
  const days = new Map<string, ClockDay>();
  const unknown: number[] = [];
  for (const { i, row, none } of yield* tableRows(rows, table, ['code', 'date'])) {
    yield;
    if (none) continue;
    const emp = byCode.get(row.text('code').toLowerCase());
    const date = row.date('date');
    // A row without columns for them has one time, behind its date.
    const isSingle = !row.has('in') && !row.has('out');
    const [start, end] = isSingle ? [row.time('date'), row.time('date')] : [row.time('in'), row.time('out')];
    if (emp === undefined || !date || start === undefined || end === undefined) {
      unknown.push(i);
      continue;
    }
    const key = `${date}|${emp}`;
    const times = [days.get(key)?.in, start].filter(Boolean).sort();
    const last = [days.get(key)?.out, end].filter(Boolean).sort().at(-1) ?? '';
    days.set(key, { emp, date, in: times[0] ?? '', out: last });
  }
  // With a single time, nobody has clocked out yet.
  return { days: [...days.values()].map((day) => (day.in === day.out ? { ...day, out: '' } : day)), unknown };
}
