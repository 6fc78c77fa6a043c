import { hasDecimalCommas, hasDecimalPoints, unclearComma } from '../../../kernel/written-amounts.ts';
import { todayISO } from '../../../ledger/dates.ts';
import { curDP } from '../../../ledger/money.ts';
import type { CellContent } from '../../workbooks/file-sheet.ts';
import type { ColumnMap, ImportColumn } from './import-columns.ts';
import { bDate, type DateOrder, hasTwoReadings, possibleOrders } from './written-values.rules.ts';

/** Finds out how a file writes its figures and dates. A single column may not tell: the file decides as a whole. */

/** What is known of it; the rest is decided for each column. */
export interface WrittenStyle {
  decimalCommas?: boolean;
  order?: DateOrder;
}

/** Figures and dates that can be read in two ways. The user is asked. */
export interface Unclear {
  comma?: string;
  day?: string;
}

export interface FileStyle extends WrittenStyle {
  unclear: Unclear;
}

/** Whether nothing of it is left to ask. */
export const isClear = ({ unclear, decimalCommas, order }: FileStyle): boolean =>
  !(unclear.comma && decimalCommas === undefined) && !(unclear.day && !order);

interface Table {
  rows: readonly (readonly CellContent[])[];
  hdr: number;
  map: ColumnMap;
  cols: readonly ImportColumn[];
  /** The headings above the table. */
  headings: string;
  /** The day of the import: invoices and assets are no younger. */
  until: string;
  /** What the user or an earlier file has said. It counts where this file leaves it open. */
  written: WrittenStyle;
}

/** Whether no date is impossible in an order: after a day, or due before its own day. */
function* fits(order: DateOrder, until: string, rows: Table['rows'], { map, cols }: Table): Generator<void, boolean> {
  const past = cols.flatMap(({ key, day }) => (day === 'past' && map[key] !== undefined ? map[key] : []));
  const [own, due] = [map['date'] ?? -1, map['due'] ?? -1];
  for (const row of rows) {
    yield;
    const dateAt = (at: number): string => bDate(row[at], order) ?? '';
    if (past.some((at) => dateAt(at) > until) || (dateAt(due) && dateAt(own) > dateAt(due))) return false;
  }
  return true;
}

/**
 * The order that the dates themselves tell. A list may hold invoices after the day of the import: that alone doesn't make
 * the rarer order, with the month first, the right one.
 */
function* sensibleOrder(rows: Table['rows'], table: Table): Generator<void, DateOrder | undefined> {
  const today = todayISO();
  if (!(yield* fits('dmy', today, rows, table))) return (yield* fits('mdy', today, rows, table)) ? 'mdy' : undefined;
  return (yield* fits('mdy', table.until || today, rows, table)) ? undefined : 'dmy';
}

/** It can be interrupted. */
export function* writtenStyle(table: Table): Generator<void, FileStyle> {
  const { map, cols, headings, written } = table;
  const rows = table.rows.slice(table.hdr + 1);
  const cellsOf = (columns: readonly ImportColumn[]): CellContent[] =>
    columns.flatMap(({ key }) => {
      const at = map[key];
      return at === undefined ? [] : rows.map((row) => row[at] ?? '');
    });
  const unclear: Unclear = {};

  const figures = cellsOf(cols.filter(({ n, aside }) => n && !aside));
  yield;
  const found = hasDecimalCommas(figures);
  yield;
  const unclearFigure = found ? undefined : unclearComma(figures);
  // Totals and balances above the table are longer.
  const decimalCommas = found || (!!unclearFigure && hasDecimalCommas(headings.match(/[\d٠-٩][\d٠-٩.,٬٫]*/g) ?? []));
  const comma = decimalCommas ? undefined : unclearFigure;
  // Where money has two decimals, only quantities have three.
  if (comma && (curDP() === 3 || cols.some(({ key, n }) => n === 'quantity' && map[key] !== undefined))) unclear.comma = comma;
  yield;

  const days = cellsOf(cols.filter(({ day }) => day));
  const inHeadings = headings.match(/\d{1,2}[-/.]\d{1,2}[-/.]\d{2,4}/g) ?? [];
  const possible = possibleOrders([...days, ...inHeadings]);
  yield;
  const [order] = possible.length > 1 ? [yield* sensibleOrder(rows, table)] : possible;
  const day = days.find(hasTwoReadings);
  if (possible.length > 1 && !order && day) unclear.day = String(day);
  const { decimalCommas: _, ...said } = written;
  const isOpen = !hasDecimalPoints(figures, curDP());
  return { ...(isOpen ? written : said), ...(decimalCommas && { decimalCommas }), ...(order && { order }), unclear };
}
