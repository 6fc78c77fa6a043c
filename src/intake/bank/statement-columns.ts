import { writtenAmount } from '../../kernel/written-amounts.ts';
import { bDate, bNorm } from '../../output/import/file/written-values.rules.ts';
import type { CellContent, FileSheet } from '../../output/workbooks/file-sheet.ts';

/** Finds out what the columns of a bank statement hold. */

export type StatementColumn = 'date' | 'desc' | 'ref' | 'debit' | 'credit' | 'amount' | 'side' | 'balance';

/** The position of each column; those that the statement lacks are absent. */
export type StatementColumnMap = Partial<Record<StatementColumn, number>>;

export type Rows = readonly (readonly CellContent[])[];

/** Words in the headers of statements. A header that holds words of several columns belongs to the first. */
const BK_KW: Readonly<Record<Exclude<StatementColumn, 'side'>, readonly string[]>> = {
  date: ['date', 'تاريخ', 'value date', 'posting', 'transaction date'],
  desc: [
    'description',
    'details',
    'narrative',
    'particulars',
    'البيان',
    'الوصف',
    'التفاصيل',
    'بيان',
    'وصف',
    'narration',
    'remarks',
    'memo',
    'الشرح',
    'شرح',
    'تفاصيل العمليه',
    'نوع العمليه',
  ],
  ref: ['reference', 'ref', 'مرجع', 'المرجع', 'cheque', 'شيك', 'رقم العمليه', 'رقم المرجع'],
  debit: ['debit', 'withdrawal', 'withdrawals', 'مدين', 'سحب', 'مسحوبات', 'المدين', 'خصم', 'paid out', 'money out'],
  credit: ['credit', 'deposit', 'deposits', 'دائن', 'ايداع', 'ايداعات', 'الدائن', 'paid in', 'money in'],
  amount: ['amount', 'المبلغ', 'مبلغ', 'القيمه'],
  balance: ['balance', 'الرصيد', 'رصيد', 'running'],
};
const COLUMNS = Object.keys(BK_KW) as (keyof typeof BK_KW)[];

const HEADER_ROWS = 40;
const HEADER_LENGTH = 40;
const GUESS_ROWS = 30;

/** Words that keep a header from a column: the date of a balance is no date of a line, and a value date is no value. */
const NOT_FOR: Partial<Record<StatementColumn, RegExp>> = { date: /balance|رصيد/, amount: /date|تاريخ/ };

const isFor = (column: keyof typeof BK_KW, header: string): boolean =>
  BK_KW[column].some((word) => header.includes(bNorm(word))) && !NOT_FOR[column]?.test(header);

function columnsNamed(row: readonly CellContent[]): StatementColumnMap {
  const map: StatementColumnMap = {};
  row.forEach((cell, at) => {
    const header = bNorm(cell);
    if (!header || header.length > HEADER_LENGTH) return;
    const column = COLUMNS.find((column) => map[column] === undefined && isFor(column, header));
    if (column) map[column] = at;
  });
  return map;
}

/** Whether lines can be read with these columns. */
export const isUsable = ({ date, amount, debit, credit }: StatementColumnMap): boolean =>
  date !== undefined && (amount ?? debit ?? credit) !== undefined;

/** Guesses the columns of a table without a header from what they hold. */
function guessColumns(rows: Rows): StatementColumnMap {
  const sample = rows.slice(0, GUESS_ROWS);
  const columns = Array.from({ length: Math.max(0, ...sample.map((row) => row.length)) }, (_, at) => at);
  const isMostly = (at: number, share: number, test: (cell: CellContent) => boolean): boolean =>
    sample.filter((row) => test(row[at] ?? '')).length >= share * sample.length;
  const length = (at: number): number => sample.reduce((total, row) => total + String(row[at] ?? '').length, 0);

  const date = columns.find((at) => isMostly(at, 0.6, (cell) => bDate(cell) !== null));
  const figures = columns.filter((at) => at !== date && isMostly(at, 0.5, (cell) => writtenAmount(cell) !== null));
  const words = columns.filter((at) => at !== date && !figures.includes(at));
  const desc = words.length ? words.reduce((longest, at) => (length(at) > length(longest) ? at : longest)) : undefined;
  const [first, second, third] = figures;
  return {
    ...(date !== undefined && { date }),
    ...(desc !== undefined && { desc }),
    ...(third !== undefined ? { debit: first, credit: second, balance: third } : { amount: first, balance: second }),
  };
}

interface StatementHead {
  /** The position of the row with the titles; -1 without one. */
  header: number;
  map: StatementColumnMap;
}

function headOf(rows: Rows): StatementHead {
  const found: StatementHead = { header: -1, map: {} };
  rows.slice(0, HEADER_ROWS).forEach((row, header) => {
    const map = columnsNamed(row);
    if (isUsable(map) && Object.keys(map).length > Object.keys(found.map).length) Object.assign(found, { header, map });
  });
  return found;
}

const DEBIT = /^(?:d|dr|db|debit|مدين|سحب)$/i;
const CREDIT = /^(?:c|cr|credit|دائن|ايداع|إيداع)$/i;

/** Whether a cell beside an amount says that it was paid out. */
export const isDebit = (cell: CellContent | undefined): boolean => DEBIT.test(String(cell ?? '').trim());

/** The column that only says on which side each amount stands, whatever its title is. */
function sideColumn(lines: Rows): number {
  const width = Math.max(0, ...lines.map((row) => row.length));
  return Array.from({ length: width }, (_, at) => lines.map((row) => String(row[at] ?? '').trim()).filter(Boolean)).findIndex(
    (cells) => cells.length * 2 > lines.length && cells.every((cell) => DEBIT.test(cell) || CREDIT.test(cell)),
  );
}

/** The row with the titles, and what the columns hold. */
export function bDetect(rows: Rows): StatementHead {
  const { header, map } = headOf(rows);
  const lines = rows.slice(header + 1, header + 1 + GUESS_ROWS);
  const guess = guessColumns(lines);
  const found: StatementColumnMap = header < 0 ? guess : { ...map };
  const side = sideColumn(lines);
  if (side >= 0) {
    for (const column of COLUMNS) if (found[column] === side) delete found[column];
    if (found.amount !== undefined) found.side = side;
  }
  // The longest texts are what the lines are about, whatever the bank calls them.
  const isFree = guess.desc !== undefined && !Object.values(found).includes(guess.desc);
  return { header, map: found.desc === undefined && isFree ? { ...found, desc: guess.desc } : found };
}

/** The rows of a statement file, without blank ones: those of the sheet with the most columns of a statement, or the longest. */
export function statementRows(sheets: readonly FileSheet[]): Rows {
  const tables = sheets
    .map(({ rows }) => rows.filter((row) => row.length))
    .map((rows) => ({ rows, columns: Object.keys(headOf(rows).map).length }));
  return tables.reduce((best, table) =>
    (table.columns - best.columns || table.rows.length - best.rows.length) > 0 ? table : best,
  ).rows;
}
