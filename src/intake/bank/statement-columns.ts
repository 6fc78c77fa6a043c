import { bAmt, bDate, bNorm } from '../../output/import/written-values.rules.ts';
import type { CellContent } from '../../output/workbooks/workbook-reader.ts';

/** Finds out what the columns of a bank statement hold. */

export type StatementColumn = 'date' | 'desc' | 'ref' | 'debit' | 'credit' | 'amount' | 'balance';

/** The position of each column; those that the statement lacks are absent. */
export type StatementColumnMap = Partial<Record<StatementColumn, number>>;

export type Rows = readonly (readonly CellContent[])[];

/** Words in the headers of statements. A header that holds words of several columns belongs to the first. */
const BK_KW: Readonly<Record<StatementColumn, readonly string[]>> = {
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
    'remarks',
    'تفاصيل العمليه',
    'نوع العمليه',
  ],
  ref: ['reference', 'ref', 'مرجع', 'المرجع', 'cheque', 'شيك', 'رقم العمليه', 'رقم المرجع'],
  debit: ['debit', 'withdrawal', 'withdrawals', 'مدين', 'سحب', 'مسحوبات', 'المدين', 'خصم', 'paid out', 'money out'],
  credit: ['credit', 'deposit', 'deposits', 'دائن', 'ايداع', 'ايداعات', 'الدائن', 'paid in', 'money in'],
  amount: ['amount', 'المبلغ', 'مبلغ', 'القيمه'],
  balance: ['balance', 'الرصيد', 'رصيد', 'running'],
};
const COLUMNS = Object.keys(BK_KW) as StatementColumn[];

const HEADER_ROWS = 40;
const HEADER_LENGTH = 40;
const GUESS_ROWS = 30;

/** Words that keep a header from a column: the date of a balance is no date of a line, and a value date is no value. */
const NOT_FOR: Partial<Record<StatementColumn, RegExp>> = { date: /balance|رصيد/, amount: /date|تاريخ/ };

const isFor = (column: StatementColumn, header: string): boolean =>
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
  const figures = columns.filter((at) => at !== date && isMostly(at, 0.5, (cell) => bAmt(cell) !== null));
  const words = columns.filter((at) => at !== date && !figures.includes(at));
  const desc = words.length ? words.reduce((longest, at) => (length(at) > length(longest) ? at : longest)) : undefined;
  const [first, second, third] = figures;
  return {
    ...(date !== undefined && { date }),
    ...(desc !== undefined && { desc }),
    ...(third !== undefined ? { debit: first, credit: second, balance: third } : { amount: first, balance: second }),
  };
}

/** The header row, -1 without one, and what the columns hold. */
export function bDetect(rows: Rows): { header: number; map: StatementColumnMap } {
  let header = -1;
  let map: StatementColumnMap = {};
  rows.slice(0, HEADER_ROWS).forEach((row, at) => {
    const named = columnsNamed(row);
    if (!isUsable(named) || Object.keys(named).length <= Object.keys(map).length) return;
    header = at;
    map = named;
  });
  return header < 0 ? { header, map: guessColumns(rows) } : { header, map };
}
