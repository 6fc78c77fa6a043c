import { hasDecimalCommas, hasDecimalPoints, unclearComma } from '../../../kernel/written-amounts.ts';
import { todayISO } from '../../../ledger/dates.ts';
import { curDP } from '../../../ledger/money.ts';
import type { CellContent } from '../../workbooks/file-sheet.ts';
import type { ColumnMap, ImportColumn } from './import-columns.ts';
import { bDate, type DateOrder, hasTwoReadings, possibleOrders } from './written-values.rules.ts';

/** Finds out how a file writes its figures and dates. A single column may not tell: the file decides as a whole. */

/** What is known of it. */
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

/** A table, and the columns that are read. */
export interface ReadTable {
  rows: readonly (readonly CellContent[])[];
  /** The position of the row with the titles; -1 without one. */
  hdr: number;
  map: ColumnMap;
  cols: readonly ImportColumn[];
}

interface Table extends ReadTable {
  /** The headings above the table. */
  headings: string;
  /** The day of the import: invoices and assets are no younger. */
  until: string;
  /** What the user or an earlier file has said. It counts where this file leaves it open. */
  written: WrittenStyle;
}

/** The order that the dates themselves tell: in the other one, some are after the last possible day, or due before their own day. */
function sensibleOrder(rows: Table['rows'], { map, cols, until }: Table): DateOrder | undefined {
  const past = cols.flatMap(({ key, day }) => (day === 'past' ? (map[key] ?? []) : []));
  const fits = (order: DateOrder, last: string): boolean =>
    rows.every((row) => {
      const dayIn = (at = -1): string => bDate(row[at], order) ?? '';
      const due = dayIn(map['due']);
      return !past.some((at) => dayIn(at) > last) && !(due && dayIn(map['date']) > due);
    });
  const today = todayISO();
  if (!fits('dmy', today)) return fits('mdy', today) ? 'mdy' : undefined;
  // A list may hold invoices after the day of the import: that alone doesn't make the rarer order right.
  return fits('mdy', until || today) ? undefined : 'dmy';
}

/** It can be interrupted. */
export function* writtenStyle(table: Table): Generator<void, FileStyle> {
  const { map, headings, written } = table;
  const rows = table.rows.slice(table.hdr + 1);
  const cols = table.cols.filter(({ key }) => map[key] !== undefined);
  const cellsOf = (columns: readonly ImportColumn[]): CellContent[] =>
    columns.flatMap(({ key }) => rows.map((row) => row[map[key] ?? -1] ?? ''));

  const figures = cellsOf(cols.filter(({ n }) => n));
  const comma = unclearComma(figures);
  yield;
  // Totals and balances above the table are longer.
  const above = headings.match(/[\d٠-٩][\d٠-٩.,٬٫]*/g) ?? [];
  const decimalCommas = hasDecimalCommas(figures) || (!!comma && hasDecimalCommas(above));
  yield;
  const isOpen = !hasDecimalPoints(figures, curDP());
  // Where money has two decimals, only quantities have three.
  const isAsked = cols.some(({ n, aside }) => !aside && (curDP() === 3 ? n : n === 'quantity'));
  yield;

  const days = cellsOf(cols.filter(({ day }) => day));
  const told = [days, headings.match(/\d{1,2}[-/.]\d{1,2}[-/.]\d{2,4}/g) ?? []]
    .map(possibleOrders)
    .find(({ length }) => length < 2);
  yield;
  const order = told ? told[0] : sensibleOrder(rows, table);
  const day = !told && !order && days.find(hasTwoReadings);
  return {
    ...(isOpen ? written : written.order && { order: written.order }),
    ...(decimalCommas && { decimalCommas }),
    ...(order && { order }),
    unclear: { ...(comma && !decimalCommas && isAsked && { comma }), ...(day && { day: String(day) }) },
  };
}
