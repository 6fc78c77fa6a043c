import { addDays, ymOf } from '../../ledger/dates.ts';
import type { CompanyData } from '../../ledger/records.ts';
import { isDay, textOf } from '../../output/import/file/column-contents.ts';
import { type ColumnMap, type ImportColumn, type Sought, wordsOf } from '../../output/import/file/import-columns.ts';
import { type FileRow, tableRows } from '../../output/import/file/import-rows.ts';
import { impMap } from '../../output/import/file/table-head.ts';
import { withWeekAsMeant } from '../../output/import/file/turned-days.ts';
import { writtenStyle } from '../../output/import/file/written-style.ts';
import { bDate, bTime, type DateOrder } from '../../output/import/file/written-values.rules.ts';
import type { CellContent, FileSheet } from '../../output/workbooks/file-sheet.ts';
import { mins } from '../basics.rules.ts';
import { attRec } from './attendance.rules.ts';
import { type EmployeeFinder, employeeFinder } from './clock-employees.ts';
import { type Grid, gridIn, timesInGrid } from './clock-grid.ts';
import { nightRows, timesOfNight, withShift } from './clock-nights.ts';
import { type ClockDay, daysFrom, type Punch } from './clock-shifts.ts';

/** Reads what clock devices export: employee number, date, clock-in and clock-out, or one row for each time. */

export interface ClockFile {
  /** The days with a clock time, as they will be stored. */
  days: ClockDay[];
  /** The rows that could not be read, by their number from 1, behind the name of the sheet if there are several. */
  unknown: string[];
  /** A date that can be read in two ways. Until the user has said in which, there are no days. */
  unclear?: string;
}

const IN = ['in', 'check in', 'time in', 'in time', 'clock in', 'punch in', 'دخول', 'وقت الحضور', 'وقت الدخول'];
const OUT = ['out', 'check out', 'time out', 'out time', 'clock out', 'punch out', 'خروج', 'وقت الانصراف', 'وقت الخروج'];
/** Reports may have the first and the last time of a day, beside those of the shift. */
const FIRST = [
  'first in',
  'first punch',
  'first check in',
  'actual in',
  'arrival',
  'أول دخول',
  'أول حضور',
  'أول بصمة',
  'الدخول الفعلي',
  'الحضور الفعلي',
];
const LAST = [
  'last out',
  'last punch',
  'last check out',
  'actual out',
  'departure',
  'آخر خروج',
  'آخر انصراف',
  'آخر بصمة',
  'الخروج الفعلي',
  'الانصراف الفعلي',
];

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
  { key: 'in', ar: 'الحضور', en: 'Clock in', titles: [...IN, ...FIRST, 'in 1', 'in1', 'دخول 1', 'الحضور 1'] },
  { key: 'out', ar: 'الانصراف', en: 'Clock out', titles: [...OUT, ...LAST, 'out 1', 'out1', 'خروج 1', 'الانصراف 1'] },
  { key: 'time', ar: 'الوقت', en: 'Time', titles: ['punch time', 'clock time', 'log time', 'وقت البصمة', 'وقت الحركة'] },
  ...MORE,
];
/** What tells the pairs of a day apart: "Morning In", "Evening In". */
const PARTS_OF_DAY = [
  ...['morning', 'afternoon', 'evening', 'am', 'pm'],
  ...['الفترة الصباحية', 'الفترة المسائية', 'صباحية', 'مسائية', 'صباحي', 'مسائي', 'صباحا', 'صباح', 'مساء'].map(wordsOf),
];
const SOUGHT: Sought = { cols: COLUMNS, nouns: ['موظف', 'employee', 'emp', 'user', 'staff', 'person', ...PARTS_OF_DAY] };
/** How many rows tell what a column holds. */
const SAMPLE = 100;
const INS = ['in', 'in2', 'in3', 'in4'];
const OUTS = ['out', 'out2', 'out3', 'out4'];

const isTime = (cell: CellContent): boolean => (typeof cell === 'number' ? cell > 0 && cell < 1 : !bDate(cell) && !!bTime(cell));
const isDayWithTime = (cell: CellContent): boolean => !!bDate(cell) && !['', '00:00'].includes(bTime(cell) ?? '');

/** Whether a device says that somebody has come or left: "C/In", "Check out". */
function wayOf(cell: CellContent): Punch['way'] {
  const [, arrived, left] = /^(?:(?:c|check|clock|punch) ?\/? ?)?(?:(in|دخول|حضور)|(out|خروج|انصراف))$/.exec(wordsOf(cell)) ?? [];
  return arrived ? 'in' : left ? 'out' : undefined;
}

type Row = readonly CellContent[];

/** The columns that titles name, and others by their cells: employees, days, and one time or those of coming and going. */
function columnsOf(rows: readonly Row[], titled: ColumnMap, { byCode, byName }: EmployeeFinder): ColumnMap {
  const sample = rows.slice(0, SAMPLE);
  const all = Array.from({ length: Math.max(0, ...sample.map((row) => row.length)) }, (_, at) => ({
    at,
    cells: sample.flatMap((row) => row[at] || []),
  }));
  type Column = (typeof all)[number];
  const holding = (test: (cell: CellContent) => unknown, columns = all): Column[] =>
    columns.filter(({ cells }) => cells.length && 2 * cells.filter(test).length >= cells.length);
  const ways = holding(wayOf).find(({ cells }) => ['in', 'out'].every((way) => cells.some((cell) => wayOf(cell) === way)))?.at;
  const [codes = [], names = []] = [byCode, byName].map((find) => holding((cell) => find(String(cell))));
  const isCounted = ({ cells }: Column): boolean => cells.every((cell, i) => !i || Number(cell) === Number(cells[i - 1]) + 1);
  const numbers = all.find(({ at }) => at === titled['code']);
  const isOfAnother = (row: Row): boolean => {
    const [emp, named] = [byCode(String(row[numbers?.at ?? -1])), byName(String(row[names[0]?.at ?? -1]))];
    return !!emp && !!named && emp !== named;
  };
  // Devices have numbers of their own, for employees or for rows: then the names tell, or other numbers.
  const isForeign = !!numbers && (!codes.includes(numbers) || 2 * sample.filter(isOfAnother).length > sample.length);
  const employees = codes.length && (!isForeign || (!codes.includes(numbers) && isCounted(numbers))) ? codes : names;
  // "In/Out" may stand above words.
  const isRight = ([key, at]: [string, number]): boolean => (key === 'code' ? !isForeign || !employees.length : at !== ways);
  const named = Object.fromEntries(Object.entries(titled).filter(isRight));
  const taken = Object.values(named);
  const free = all.filter(({ at }) => !taken.includes(at));

  const different = ({ cells }: Column): number => new Set(cells).size;
  const found = employees.filter((column) => free.includes(column)).sort((a, b) => different(b) - different(a));
  // Numbers of rows and doors may be those of employees as well.
  const uncounted = found.filter((column) => !isCounted(column));
  const [first, second] = uncounted.length ? uncounted : found;
  const code = first && second && different(first) === different(second) ? undefined : first?.at;
  const date = holding((cell) => !!bDate(cell), free)[0]?.at;
  const isTimed = ['in', 'out', 'time'].some((key) => named[key] !== undefined);
  const day = named['date'] ?? date;
  const isBesideDate = sample.some((row) => isDayWithTime(row[day ?? -1] ?? ''));
  const times = isTimed || isBesideDate ? [] : holding(isTime, free);
  const time = isBesideDate && !isTimed ? day : undefined;
  // Further ones may be hours worked or those of the shift.
  const [start, end] = times.length > 2 ? [] : times;
  const others = Object.entries({ code, date, in: start?.at, out: end?.at, time, way: ways });
  return { ...Object.fromEntries(others.flatMap(([key, at]) => (at === undefined ? [] : [[key, at]]))), ...named };
}

const withoutPart = (title: CellContent | undefined): string =>
  PARTS_OF_DAY.reduce((text, part) => text.replace(` ${part} `, ' '), ` ${wordsOf(title).replace(/[()]/g, ' ')} `).trim();

/** In how many minutes somebody comes for the first time and leaves for the last one. */
const LONGEST_DAY = 18 * 60;

/** The columns of one or several pairs. */
type Pair = readonly number[];

const isWritten = (row: Row, columns: Pair): boolean => columns.some((at) => /\d/.test(String(row[at] ?? '')));

/** Whether what stands in these columns are times that follow each other within a day of work. */
function areInOrder(row: Row, columns: Pair): boolean {
  const times = columns.filter((at) => isWritten(row, [at])).map((at) => mins(bTime(row[at])) ?? Number.NaN);
  return times.reduce((sum, time, i) => sum + ((time - (times[i - 1] ?? time) + 1440) % 1440), 0) <= LONGEST_DAY;
}

/**
 * Those pairs of columns that are parts of the same day, in their order; some files have the evening first. The hours of the shift and
 * counts may have the same titles. These hours run beside the times, and are the same on most days.
 */
function partsOfDay([first = [], ...others]: readonly Pair[], rows: readonly Row[]): readonly Pair[] {
  const different = (pair: Pair): number => new Set(rows.map((row) => pair.map((at) => row[at]).join('|'))).size;
  let day = [first];
  for (const pair of others) {
    const both = rows.filter((row) => isWritten(row, day.flat()) && isWritten(row, pair));
    const areMostly = (parts: readonly Pair[]): boolean =>
      2 * both.filter((row) => areInOrder(row, parts.flat())).length >= both.length;
    const found = [
      [...day, pair],
      [pair, ...day],
    ].find(areMostly);
    if (found) day = found;
    else if (areMostly([pair]) && different(pair) > 2 * different(day.flat())) day = [pair];
  }
  return day;
}

/** Further columns with the titles of the first pair are further pairs: "In", "Out", "In", "Out". */
function withPairs(map: ColumnMap, titles: Row, rows: readonly Row[]): ColumnMap {
  const [ins = [], outs = []] = ['in', 'out'].map((key) => {
    const title = withoutPart(titles[map[key] ?? -1]);
    return titles.flatMap((other, at) => (title && withoutPart(other) === title ? [at] : []));
  });
  if (ins.length < 2 || ins.length !== outs.length) return map;
  const pairs = ins.map((at, pair) => [at, outs[pair] ?? at]);
  const named = partsOfDay(pairs, rows).flatMap(([came, left], pair) => [
    [INS[pair], came],
    [OUTS[pair], left],
  ]);
  return { ...map, ...Object.fromEntries(named.filter(([key]) => key)) };
}

interface Table extends FileSheet {
  /** The position of the row with the titles; -1 without one. */
  hdr: number;
  map: ColumnMap;
  /** Tables of the same kind are read together. */
  kind: string;
  grid?: Grid | undefined;
}

const written = (row: Row | undefined): string => (row ?? []).join('|');

/** `known` are the tables of the sheets before: most have the same titles. */
function tableIn(sheet: FileSheet, known: Iterable<Table>): Table {
  const grid = gridIn(sheet);
  if (!grid)
    for (const table of known) {
      const hdr = table.hdr < 0 ? -1 : sheet.rows.findIndex((row) => written(row) === written(table.rows[table.hdr]));
      if (hdr >= 0) return { ...table, ...sheet, hdr };
    }
  const { hdr, map } = impMap(sheet.rows, SOUGHT);
  if (grid) return { ...sheet, hdr: grid.hdr, map, kind: 'grid', grid };
  const titles = sheet.rows[hdr];
  if (!titles || titles.some((cell) => bDate(cell))) return { ...sheet, hdr: -1, map: {}, kind: sheet.name };
  return { ...sheet, hdr, map: withPairs(map, titles, sheet.rows.slice(hdr + 1, hdr + 1 + SAMPLE)), kind: written(titles) };
}

/** Whether a table has a day for each time. Devices also list their users, who may be more. */
const hasDays = ({ rows, hdr, grid }: Table): boolean =>
  !!grid || rows.slice(hdr + 1, hdr + 1 + SAMPLE).some((row) => row.some(isDay));

/** The tables with the same titles that have most rows together, such as a sheet for each employee. */
function* tablesIn(sheets: readonly FileSheet[]): Generator<void, Table[]> {
  const kinds = new Map<string, Table[]>();
  for (const sheet of sheets) {
    yield;
    const table = tableIn(
      sheet,
      [...kinds.values()].flatMap(([first]) => first ?? []),
    );
    kinds.set(table.kind, [...(kinds.get(table.kind) ?? []), table]);
  }
  const length = (tables: readonly Table[]): number => tables.reduce((sum, { rows, hdr }) => sum + rows.length - hdr, 0);
  const all = [...kinds.values()];
  const dated = all.filter((tables) => tables.some(hasDays));
  return (dated.length ? dated : all).reduce((best, next) => (length(next) > length(best) ? next : best), []);
}

/**
 * The clock-ins in the books whose clock-out the file may have, also that of the night before its first day: those that lack it, and
 * a night whose end stands in the file again. Without directions, that is only the night before the file: later ones are read from it
 * alone. `hasWays` tells whether the device or a night shift gives directions.
 */
function openTimes(d: CompanyData, emp: string, punches: readonly Punch[], hasWays: boolean): Punch[] {
  const dates = [...new Set(punches.map(({ date }) => date))].sort();
  const isEnd = (date: string, out: string): boolean =>
    punches.some((punch) => punch.date === date && punch.time === out && (punch.way || date === dates[0]));
  return [addDays(dates[0] ?? '', -1), ...dates].flatMap((date) => {
    const { in: came = '', out = '' } = attRec(d, emp, ymOf(date))?.days[date.slice(8)] ?? {};
    const isOpen = !!came && (!out || (out < came && isEnd(addDays(date, 1), out)));
    return isOpen ? { date, time: came, way: hasWays ? 'in' : undefined } : [];
  });
}

/** The minute of a clock-out. Those of a night come after all others. */
const endOf = ({ in: came, out }: ClockDay): number => (mins(out) ?? -1) + (out && out < came ? 1440 : 0);

/** The first clock-in and the last clock-out of two records of the same day. */
const joined = (one: ClockDay, other: ClockDay): ClockDay => ({
  ...one,
  in: [one.in, other.in].filter(Boolean).sort()[0] ?? '',
  out: endOf(one) > endOf(other) ? one.out : other.out,
});

/** How many minutes after the clock-in a time is, which may be on the next day. */
const minutesAfter = (came: string, time: string): number => ((mins(time) ?? 0) - (mins(came) ?? 0) + 1440) % 1440;

/**
 * A day of the file as it will be stored. A single time removes nothing that the books have, but may be a later clock-out. The portal's
 * times count as well.
 */
function withStored(d: CompanyData, day: ClockDay): ClockDay {
  const stored = attRec(d, day.emp, ymOf(day.date))?.days[day.date.slice(8)] ?? {};
  const { in: came = '', out = '', src, byHr, replacedOut, replacedIn } = stored;
  const isCorrected = !!byHr && !!came;
  if (isCorrected || replacedOut) {
    const isReplaced = day.out === replacedOut || (!out && day.out === replacedIn);
    const both = joined({ ...day, out: isReplaced ? '' : day.out }, { ...day, in: came, out });
    return isCorrected ? { ...both, in: came } : both;
  }
  if (src === 'ess') return joined(day, { ...day, in: came, out });
  if (day.in && day.out) return day;
  if (came && out) {
    const stayed = minutesAfter(came, day.in || day.out);
    const isLater = stayed > minutesAfter(came, out) && stayed <= LONGEST_DAY;
    return { ...day, in: came, out: isLater ? day.in || day.out : out };
  }
  const both = { ...day, in: day.in || came, out: day.out || out };
  return both.in === both.out ? day : both;
}

/** What was read so far: rows with clock-in and clock-out, and single times by employee. */
interface Found {
  rows: ClockDay[];
  punches: Map<string, Punch[]>;
  unknown: string[];
}

function addPunches({ punches }: Found, emp: string, more: readonly Punch[]): void {
  const known = punches.get(emp) ?? [];
  known.push(...more);
  punches.set(emp, known);
}

/** The name of a row for the user, by its number from 1. */
type RowName = (i: number) => string;

/** Reads a column for each day. An employee stands in the same row, or in one above. */
function readGrid({ rows, hdr }: Table, grid: Grid, code: number, finder: EmployeeFinder, found: Found, nameOf: RowName): void {
  let emp: string | undefined;
  for (const [at, row] of rows.entries()) {
    if (at <= hdr) continue;
    const own = textOf(row[code] ?? '');
    emp = own ? finder.named(own) : (finder.inHeading(row) ?? emp);
    const times = timesInGrid(row, grid);
    if (emp) addPunches(found, emp, times);
    else if (times.length) found.unknown.push(nameOf(at + 1));
  }
}

/** Reads a row for each day or each time. `emp` is the employee whom the headings above name. */
function readRow(row: FileRow, map: ColumnMap, emp: string | undefined, found: Found): boolean {
  const date = row.date('date');
  // "Missing" and "--:--" are no times.
  const timeOf = (key: string): string | undefined => (/\d/.test(row.text(key)) ? bTime(row.cells[map[key] ?? -1]) : '');
  // Without a column for clocking out, a row has one time: in a column of its own or behind its date.
  const isSingle = !row.has('out');
  const pairs = isSingle
    ? [[timeOf(row.has('time') ? 'time' : 'in')]]
    : INS.map((key, pair) => [timeOf(key), timeOf(OUTS[pair] ?? '')]);
  const times = pairs.flat();
  const isHeading = !row.text('code') && !/\d/.test(row.text('date')) && !times.some(Boolean);
  if (isHeading) return true;
  if (!emp || !date || times.includes(undefined)) return false;
  // Some devices write midnight where there is no time.
  if (times.every((time) => !time || (!isSingle && time === '00:00'))) return true;
  const worked = pairs.filter(([came, left]) => (came || left) && !(came === '00:00' && left === '00:00'));
  // Who forgot to clock in or out in one part of the day was there all the same.
  const [first = '', last = ''] = [worked[0]?.[0], worked.at(-1)?.[1]];
  if (isSingle) addPunches(found, emp, [{ date, time: first, way: wayOf(row.cells[map['way'] ?? -1] ?? '') }]);
  else if (first || last) found.rows.push({ emp, date, in: first, out: last });
  // At night, the first pair has the end of a shift, and the last one the start of the next.
  else
    addPunches(
      found,
      emp,
      worked.flat().flatMap((time) => (time ? { date, time } : [])),
    );
  return true;
}

/** The order of day and month in dates that otherwise would all be the same day of several months: people come every week. */
function orderOfWeek(dates: readonly CellContent[]): DateOrder | undefined {
  const isScattered = (order: DateOrder): boolean => {
    const days = new Set(dates.flatMap((date) => bDate(date, order) ?? []));
    return days.size > 2 && new Set([...days].map((day) => day.slice(8))).size === 1;
  };
  return isScattered('mdy') ? 'dmy' : isScattered('dmy') ? 'mdy' : undefined;
}

/** Can be interrupted after each row. `order` is what the user has said of dates that can be read in two ways. */
export function* readClockFile(sheets: readonly FileSheet[], d: CompanyData, order?: DateOrder): Generator<void, ClockFile> {
  const finder = employeeFinder(d.employees, SOUGHT);
  const tables = yield* tablesIn(sheets);
  const below = tables.flatMap(({ rows, hdr, grid }) => rows.slice(hdr + 1).map((row) => row.slice(0, grid?.first)));
  const map = columnsOf(below, tables[0]?.map ?? {}, finder);
  const rows = withWeekAsMeant(below, [map['date'] ?? -1]);
  const headings = tables.flatMap((table) => table.rows.slice(0, Math.max(0, table.hdr)).flat()).join(' ');
  const style = { rows, hdr: -1, map, cols: COLUMNS, headings, until: '', written: order ? { order } : {} };
  const { unclear, ...known } = yield* writtenStyle(style);
  const told = unclear.day ? orderOfWeek(rows.map((row) => row[map['date'] ?? -1] ?? '')) : undefined;
  const written = told ? { ...known, order: told } : known;
  const asked = unclear.day && !told ? { unclear: unclear.day } : {};
  if (asked.unclear && !order) return { days: [], unknown: [], ...asked };

  const found: Found = { rows: [], punches: new Map(), unknown: [] };
  let read = 0;
  for (const table of tables) {
    const nameOf: RowName = (i) => [tables.length > 1 && table.name, i].filter(Boolean).join(' ');
    const above = table.rows.slice(0, table.hdr + 1);
    const own = rows.slice(read, read + table.rows.length - above.length);
    read += own.length;
    if (table.grid) {
      readGrid(table, table.grid, map['code'] ?? -1, finder, found, nameOf);
      continue;
    }
    // Where rows don't name their employee, a heading or the name of the sheet does, or the row above: cells may be merged.
    let emp = finder.named(table.name) ?? above.map(finder.inHeading).findLast(Boolean);
    for (const row of yield* tableRows({ rows: [...above, ...own], hdr: table.hdr, map, cols: COLUMNS }, written)) {
      yield;
      const code = row.text('code');
      emp = code ? finder.named(code) : row.date('date') ? emp : (finder.inHeading(row.cells) ?? emp);
      if (!row.none && !readRow(row, map, emp, found)) found.unknown.push(nameOf(row.i));
    }
  }

  const days = new Map<string, ClockDay>();
  const keyOf = ({ date, emp }: ClockDay): string => `${date}|${emp}`;
  const nights = nightRows(d, found.rows);
  for (const row of found.rows) {
    const earlier = days.get(keyOf(row));
    if (nights.has(row)) addPunches(found, row.emp, timesOfNight(row));
    else days.set(keyOf(row), earlier ? joined(earlier, row) : row);
  }
  for (const [emp, read] of found.punches) {
    yield;
    const punches = withShift(d, emp, read);
    const first = punches.reduce((earliest, { date }) => (date < earliest ? date : earliest), punches[0]?.date ?? '');
    const hasWays = read.some(({ way }) => way) || punches.some(({ night }) => night);
    for (const day of daysFrom(emp, withShift(d, emp, [...punches, ...openTimes(d, emp, punches, hasWays)]))) {
      // The clock-in of the night before the first day is only there to find its end.
      if ((day.date >= first || day.out) && !days.has(keyOf(day))) days.set(keyOf(day), day);
    }
  }
  return { days: [...days.values()].map((day) => withStored(d, day)), unknown: found.unknown, ...asked };
}
