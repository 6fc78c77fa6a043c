/*
 * Turns the content XML of a spreadsheet into sheets of typed cells. The generator goes through
 * the tables and their rows, and rowOf asks contentOf for the value of a cell: the typed attribute
 * of its tag or else the text it shows. Repeated rows and cells are written out up to the limits
 * of a sheet, while blank ones are held back until something filled follows.
 */
import type { CellContent, FileSheet } from './file-sheet.ts';
import { attribute, elements, LAST_COLUMN, LAST_ROW, numberIn, plain } from './workbook-xml.ts';

/** Reads the sheets of OpenDocument spreadsheets. */

/** The text that a cell shows, without its comment. */
const textOf = (cell: string): string =>
  elements(cell.replace(/<annotation.*?<\/annotation>/gs, ''), 'p')
    .map(([, text]) =>
      plain(
        text
          .replace(/<s(\s[^>]*)?\/>/g, (tag) => ' '.repeat(numberIn(tag, 'c', 1000) || 1))
          .replace(/<(tab|line-break)[^>]*>/g, ' ')
          .replace(/<[^>]*>/g, ''),
      ),
    )
    .join('\n');

function contentOf(tag: string, cell: string): CellContent {
  const shown = textOf(cell);
  const [type, date, value] = ['value-type', 'date-value', 'value'].map((name) => attribute(tag, name));
  // Without the Z, a date with a time would be read in local time, but one without a time is read
  // as UTC.
  if (type === 'date' && date) return new Date(date.includes('T') ? `${date}Z` : date);
  if (type === 'boolean') return attribute(tag, 'boolean-value') === 'true';
  // A code with leading zeros is a number that only its format completes.
  const isNumber = value && !/^0\d+$/.test(shown) && ['float', 'currency', 'percentage'].includes(type ?? '');
  // 15 digits drop the noise of binary fractions: 0.30000000000000004 becomes 0.3.
  return isNumber ? Number(Number(value).toPrecision(15)) : shown;
}

function rowOf(cells: string): CellContent[] {
  const row: CellContent[] = [];
  let at = 0;
  for (const [tag, inner] of elements(cells, 'table-cell|covered-table-cell')) {
    const times = numberIn(tag, 'number-columns-repeated', LAST_COLUMN) || 1;
    const content = contentOf(tag, inner);
    // Blank cells are repeated up to the edge of the sheet.
    if (content !== '')
      for (let column = at; column < Math.min(at + times, LAST_COLUMN); column++) {
        // Fills the gap left by blank cells, which only move `at`.
        while (row.length < column) row.push('');
        row.push(content);
      }
    at += times;
  }
  return row;
}

/** Can be interrupted after each row. */
export function* openDocumentSheets(xml: string): Generator<void, FileSheet[]> {
  const sheets: FileSheet[] = [];
  for (const [tag, inner] of elements(xml, 'table')) {
    const rows: CellContent[][] = [];
    let blank = 0;
    for (const [place, cells] of elements(inner, 'table-row')) {
      yield;
      const times = numberIn(place, 'number-rows-repeated', LAST_ROW) || 1;
      const row = rowOf(cells);
      if (!row.length) {
        blank += times;
        continue;
      }
      // Blank rows at the end of a table never get here, so they are dropped.
      for (; blank && rows.length < LAST_ROW; blank--) rows.push([]);
      // Repeated rows share one list: a change to one would show in all.
      for (let i = 0; i < times && rows.length < LAST_ROW; i++) rows.push(row);
    }
    sheets.push({ name: attribute(tag, 'name') ?? '', rows });
  }
  return sheets;
}
