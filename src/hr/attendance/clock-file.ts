import { addDays } from '../../ledger/dates.ts';
import type { Employee } from '../../ledger/records.ts';
import type { ColumnMap, ImportColumn } from '../../output/import/file/import-columns.ts';
import { tableRows } from '../../output/import/file/import-rows.ts';
import { impMap } from '../../output/import/file/table-head.ts';
import { writtenStyle } from '../../output/import/file/written-style.ts';
import { bDate, bTime, type DateOrder } from '../../output/import/file/written-values.rules.ts';
import type { CellContent } from '../../output/workbooks/file-sheet.ts';

/** Reads what clock devices export: employee number, date, clock-in and clock-out, or one row for each time. */

export interface ClockDay {
  emp: string;
  date: string;
  /** The first clock-in and the last clock-out; empty when there was none. That of a night is earlier than the clock-in. */
  in: string;
  out: string;
}

export interface ClockFile {
  days: ClockDay[];
  /** The numbers of the rows that could not be read, from 1. */
  unknown: number[];
  /** A date that can be read in two ways. Until the user has said in which, there are no days. */
  unclear?: string;
}

const IN = ['in', 'check in', 'time in', 'clock in', 'punch in', 'دخول', 'وقت الحضور', 'وقت الدخول'];
const OUT = ['out', 'check out', 'time out', 'clock out', 'punch out', 'خروج', 'وقت الانصراف', 'وقت الخروج'];

/** Some devices have further pairs of columns for a day: "In 2", "Out 2". */
const MORE = [2, 3, 4].flatMap((number): ImportColumn[] => {
  const numbered = (titles: readonly string[]): string[] => titles.flatMap((title) => [`${title} ${number}`, title + number]);
  return [
    { key: `in${number}`, ar: `الحضور ${number}`, en: `Clock in ${number}`, titles: numbered(IN) },
    { key: `out${number}`, ar: `الانصراف ${number}`, en: `Clock out ${number}`, titles: numbered(OUT) },
  ];
});

const COLUMNS: readonly ImportColumn[] = [
  { key: 'code', ar: 'رقم الموظف', en: 'Employee no.', required: true, titles: ['ac no', 'رقم البصمة', 'badge', 'pin'] },
  {
    key: 'date',
    ar: 'التاريخ',
    en: 'Date',
    required: true,
    day: 'past',
    fallback: 'time',
    titles: ['date time', 'datetime', 'اليوم'],
  },
  { key: 'in', ar: 'الحضور', en: 'Clock in', titles: [...IN, 'in 1', 'in1', 'دخول 1', 'الحضور 1'] },
  { key: 'out', ar: 'الانصراف', en: 'Clock out', titles: [...OUT, 'out 1', 'out1', 'خروج 1', 'الانصراف 1'] },
  { key: 'time', ar: 'الوقت', en: 'Time', titles: ['punch time', 'clock time', 'log time', 'وقت البصمة', 'وقت الحركة'] },
  ...MORE,
];
const NOUNS = ['موظف', 'employee', 'emp', 'user', 'staff', 'person'];
/** How many rows tell what a column holds. */
const SAMPLE = 100;
const INS = ['in', 'in2', 'in3', 'in4'];
const OUTS = ['out', 'out2', 'out3', 'out4'];

/** Devices pad numbers with zeros. */
const unpadded = (code: string): string =>
  code
    .trim()
    .toLowerCase()
    .replace(/^0+(?=\d)/, '');

const isTime = (cell: CellContent): boolean => (typeof cell === 'number' ? cell > 0 && cell < 1 : !bDate(cell) && !!bTime(cell));
const isDayWithTime = (cell: CellContent): boolean => !!bDate(cell) && !['', '00:00'].includes(bTime(cell) ?? '');

/** The columns that titles name, and others by their cells: employee numbers, days, and one time or those of coming and going. */
function withOthers(
  rows: readonly (readonly CellContent[])[],
  named: ColumnMap,
  isEmployee: (cell: CellContent) => boolean,
): ColumnMap {
  const sample = rows.slice(0, SAMPLE);
  const taken = Object.values(named);
  const columns = Array.from({ length: Math.max(0, ...sample.map((row) => row.length)) }, (_, at) => ({
    at,
    cells: sample.flatMap((row) => row[at] || []),
  })).filter(({ at }) => !taken.includes(at));
  const holding = (test: (cell: CellContent) => boolean): typeof columns =>
    columns.filter(({ cells }) => cells.length && 2 * cells.filter(test).length >= cells.length);

  const different = ({ cells }: (typeof columns)[number]): number => new Set(cells).size;
  // Numbers of rows and doors may be those of employees as well.
  const isCounted = ({ cells }: (typeof columns)[number]): boolean =>
    cells.every((cell, i) => !i || Number(cell) === Number(cells[i - 1]) + 1);
  const numbers = holding(isEmployee).sort((a, b) => different(b) - different(a));
  const uncounted = numbers.filter((column) => !isCounted(column));
  const [first, second] = uncounted.length ? uncounted : numbers;
  const code = first && second && different(first) === different(second) ? undefined : first?.at;
  const date = holding((cell) => !!bDate(cell))[0]?.at;
  const isTimed = ['in', 'out', 'time'].some((key) => named[key] !== undefined);
  const isBesideDate = sample.some((row) => isDayWithTime(row[named['date'] ?? date ?? -1] ?? ''));
  const times = isTimed || isBesideDate ? [] : holding(isTime);
  // Further ones may be hours worked or those of the shift.
  const [start, end] = times.length > 2 ? [] : times;
  const found = Object.entries({ code, date, in: start?.at, out: end?.at });
  return { ...Object.fromEntries(found.flatMap(([key, at]) => (at === undefined ? [] : [[key, at]]))), ...named };
}

const HOUR = 3_600_000;

/**
 * Puts the single times of an employee together to days of work. A night belongs to the day on which it began: nobody works
 * for 16 hours, and a break is shorter than 13.
 */
function daysFrom(emp: string, times: readonly string[]): ClockDay[] {
  const shifts: ClockDay[] = [];
  let [start, last] = [0, 0];
  for (const written of [...times].sort()) {
    const [date = '', time = ''] = written.split(' ');
    const [moment, shift] = [Date.parse(`${date}T${time}Z`), shifts.at(-1)];
    if (shift && moment - last < 13 * HOUR && moment - start < 16 * HOUR) shift.out = time;
    else {
      shifts.push({ emp, date, in: time, out: '' });
      start = moment;
    }
    last = moment;
  }

  const days = new Map<string, ClockDay>();
  for (const shift of shifts) {
    const earlier = days.get(shift.date);
    const isNight = !!shift.out && shift.out < shift.in;
    if (earlier && !isNight) {
      earlier.out = shift.out || shift.in;
      continue;
    }
    // A single time before a night has ended the night before, which began in an earlier file.
    const before = addDays(shift.date, -1);
    if (earlier && !earlier.out && !days.has(before)) days.set(before, { emp, date: before, in: '', out: earlier.in });
    days.set(shift.date, shift);
  }
  return [...days.values()];
}

/** Can be interrupted after each row. `order` is what the user has said of dates that can be read in two ways. */
export function* readClockFile(
  rows: readonly (readonly CellContent[])[],
  employees: readonly Employee[],
  order?: DateOrder,
): Generator<void, ClockFile> {
  const byCode = new Map(employees.map(({ code, id }) => [unpadded(code), id]));
  for (const { code, id } of employees) byCode.set(code.trim().toLowerCase(), id);
  const employeeOf = (text: string): string | undefined => byCode.get(text.trim().toLowerCase()) ?? byCode.get(unpadded(text));
  const head = impMap(rows, { cols: COLUMNS, nouns: NOUNS });
  const { hdr, map } = rows[head.hdr]?.some((cell) => bDate(cell)) ? { hdr: -1, map: {} } : head;
  const table = { rows, hdr, cols: COLUMNS, map: withOthers(rows.slice(hdr + 1), map, (cell) => !!employeeOf(String(cell))) };
  const headings = rows.slice(0, table.hdr).flat().join(' ');
  const { unclear, ...written } = yield* writtenStyle({ ...table, headings, until: '', written: order ? { order } : {} });
  const asked = unclear.day ? { unclear: unclear.day } : {};
  if (unclear.day && !order) return { days: [], unknown: [], ...asked };

  const days = new Map<string, ClockDay>();
  const single = new Map<string, string[]>();
  const unknown: number[] = [];
  for (const row of yield* tableRows(table, written)) {
    yield;
    if (row.none) continue;
    const emp = employeeOf(row.text('code'));
    const date = row.date('date');
    const timesIn = (keys: readonly string[]): (string | undefined)[] =>
      keys.filter((key) => row.has(key)).map((key) => bTime(row.cells[table.map[key] ?? -1]));
    // Without a column for clocking out, a row has one time: in a column of its own or behind its date.
    const isSingle = !row.has('out');
    const starts = timesIn(isSingle ? [['time', 'in'].find((key) => row.has(key)) ?? 'date'] : INS);
    const ends = isSingle ? [] : timesIn(OUTS);
    if (emp === undefined || !date || [...starts, ...ends].includes(undefined)) {
      unknown.push(row.i);
      continue;
    }
    if (isSingle && starts[0]) {
      const times = single.get(emp) ?? [];
      single.set(emp, times);
      times.push(`${date} ${starts[0]}`);
      continue;
    }
    const key = `${date}|${emp}`;
    const [first = ''] = [days.get(key)?.in, ...starts].filter(Boolean).sort();
    const last = [days.get(key)?.out, ...ends].filter(Boolean).sort().at(-1) ?? '';
    days.set(key, { emp, date, in: first, out: last });
  }
  const worked = [...days.values(), ...[...single].flatMap(([emp, times]) => daysFrom(emp, times))];
  // With a single time, nobody has clocked out yet.
  return { days: worked.map((day) => (day.in === day.out ? { ...day, out: '' } : day)), unknown, ...asked };
}
