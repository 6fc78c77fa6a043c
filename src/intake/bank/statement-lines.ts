import { hasDecimalCommas, writtenAmount } from '../../kernel/written-amounts.ts';
import { r2 } from '../../ledger/money.ts';
import { bDate, bNorm, type DateOrder } from '../../output/import/file/written-values.rules.ts';
import type { CellContent } from '../../output/workbooks/file-sheet.ts';
import type { StatementLineDraft } from './bank.rules.ts';
import { isDebit, isUsable, type Rows, type StatementColumnMap } from './statement-columns.ts';

/** Reads the lines of a bank statement from the rows of a table. */

/** The text of a cell in one line. */
export const lineText = (cell: CellContent | null | undefined, longest: number): string =>
  String(cell ?? '')
    .replace(/\p{Cc}+/gu, ' ')
    .trim()
    .slice(0, longest);

/** The signed amount of a row; 0 when both sides are equal, null when there is none. */
function amountOf(
  row: readonly CellContent[],
  { debit, credit, amount, side }: StatementColumnMap,
  figureAt: (row: readonly CellContent[], at: number | undefined) => number | null,
): number | null {
  if (debit === undefined && credit === undefined) {
    const figure = figureAt(row, amount) || null;
    return figure && side !== undefined ? Math.abs(figure) * (isDebit(row[side]) ? -1 : 1) : figure;
  }
  const sideOf = (at: number | undefined): number => Math.abs(figureAt(row, at) ?? 0);
  const [out, received] = [sideOf(debit), sideOf(credit)];
  return out || received ? received - out : null;
}

/** Whether a statement begins with its newest line. Within one day the running balances tell. */
function isNewestFirst(lines: readonly StatementLineDraft[]): boolean {
  const [first, last] = [lines[0]?.date ?? '', lines.at(-1)?.date ?? ''];
  if (first !== last) return first > last;
  const follows = (before: StatementLineDraft, after: StatementLineDraft): number =>
    typeof before.bal === 'number' && typeof after.bal === 'number' && r2(before.bal + after.amt) === r2(after.bal) ? 1 : 0;
  let direction = 0;
  for (const [at, line] of lines.entries()) {
    const next = lines[at + 1];
    if (next) direction += follows(next, line) - follows(line, next);
  }
  return direction > 0;
}

/** Statements run in either direction. */
export const oldestFirst = (lines: StatementLineDraft[]): StatementLineDraft[] =>
  isNewestFirst(lines) ? lines.reverse() : lines;

/** The lines of a statement, oldest first. Rows without a date or an amount are titles and totals. */
export function bBuild(
  rows: Rows,
  header: number,
  map: StatementColumnMap,
  { order = 'dmy' }: { order?: DateOrder } = {},
): StatementLineDraft[] {
  if (!isUsable(map)) return [];
  const table = rows.slice(header + 1);
  const figures = [map.debit, map.credit, map.amount, map.balance];
  const withCommas = new Set(figures.filter((at) => at !== undefined && hasDecimalCommas(table.map((row) => row[at]))));
  const figureAt = (row: readonly CellContent[], at = -1): number | null => writtenAmount(row[at], withCommas.has(at));
  const lines = table.flatMap((row): StatementLineDraft[] => {
    const date = bDate(row[map.date ?? -1], order);
    const amount = amountOf(row, map, figureAt);
    if (!date || amount === null) return [];
    return [
      {
        date,
        desc: lineText(row[map.desc ?? -1], 300),
        ref: lineText(row[map.ref ?? -1], 60),
        amt: r2(amount),
        bal: figureAt(row, map.balance),
      },
    ];
  });
  return oldestFirst(lines);
}

/** The dates of rows with an amount that can't be read, such as those of the Hijri calendar. */
export const unreadDates = (rows: Rows, header: number, map: StatementColumnMap, order: DateOrder): string[] =>
  rows.slice(header + 1).flatMap((row) => {
    const date = lineText(row[map.date ?? -1], 30);
    const hasAmount = [map.debit, map.credit, map.amount].some((at) => at !== undefined && writtenAmount(row[at]));
    return /\p{Nd}/u.test(date) && hasAmount && !bDate(row[map.date ?? -1], order) ? [date] : [];
  });

/** The key by which a line is recognised when it is imported again. */
export const bHash = (acc: string, { date, amt, desc, ref }: StatementLineDraft): string =>
  [acc, date, r2(amt).toFixed(2), bNorm(desc).replace(/\s/g, '').slice(0, 60), ref.trim()].join('|');
