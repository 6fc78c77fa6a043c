import { hashOfTexts } from '../../../kernel/hash.ts';
import { uid } from '../../../kernel/random.ts';
import { fail, withoutMarks } from '../../../kernel/texts.ts';
import { hasDecimalCommas, writtenAmount } from '../../../kernel/written-amounts.ts';
import { joined } from '../../../ledger/books.ts';
import { isDay } from '../../../ledger/dates.ts';
import { openBooks } from '../../../ledger/lookups.ts';
import { checkAmount } from '../../../ledger/values.ts';
import type { CellContent } from '../../workbooks/file-sheet.ts';
import { type ColumnMap, wordsOf } from './import-columns.ts';
import type { WrittenStyle } from './written-style.ts';
import { bDate, bDigits, bNorm, bTime, dateOrder } from './written-values.rules.ts';

/** Reads the rows of an imported table by column. */

/** How the figures and dates of a column are written. */
type ColumnStyle = Required<WrittenStyle>;

/** What people write into a cell that has no value. */
const NOTHING = /^(?:[-–—]+|n\/?a|null|none|لا ?يوجد)$/i;

/** A long number that a spreadsheet has shortened: 6.28101E+12. Its last digits are lost. */
const SHORTENED = /^\d\.\d+E\+\d+$/i;

/** A row of the file, read by column key. */
export class FileRow {
  /** Its number in the file, from 1. */
  readonly i: number;
  readonly #cells: readonly CellContent[];
  readonly #map: ColumnMap;
  readonly #styles: Readonly<Record<string, ColumnStyle>>;
  constructor(cells: readonly CellContent[], map: ColumnMap, styles: Readonly<Record<string, ColumnStyle>> = {}, i = 0) {
    this.i = i;
    this.#cells = cells;
    this.#map = map;
    this.#styles = styles;
  }
  /** Whether the table has this column. */
  has(key: string): boolean {
    return this.#map[key] !== undefined;
  }
  #cell(key: string): CellContent {
    return this.#cells[this.#map[key] ?? -1] ?? '';
  }
  /** The text of a cell in one line, with Western digits in codes and numbers. */
  text(key: string): string {
    const cell = this.#cell(key);
    if (cell instanceof Date) return cell.toISOString().slice(0, 10);
    const text = withoutMarks(String(cell)).replace(/\s+/g, ' ').trim();
    if (NOTHING.test(text)) return '';
    return /[\u0621-\u064A]/.test(text) ? text : bDigits(text);
  }
  /** A code or number, of which every digit counts. */
  code(key: string): string {
    const text = this.text(key);
    if (SHORTENED.test(text))
      fail(
        `اختصر برنامج الجداول هذا الرقم: ${text}. اجعل العمود نصاً واحفظ الملف من جديد`,
        `The spreadsheet has shortened this number: ${text}. Format the column as text and save the file again`,
      );
    return text;
  }
  /** A code without spaces, for VAT numbers and IBANs. */
  compact(key: string): string {
    return this.code(key).replace(/\s/g, '');
  }
  /** The figure in a cell. A code in its place is refused with the row, as no record could hold it. */
  amount(key: string): number | null {
    const amount = writtenAmount(this.#cell(key), this.#styles[key]?.decimalCommas);
    checkAmount(amount ?? 0);
    return amount;
  }
  /** The date of a cell; empty when it is missing or doesn't exist. */
  date(key: string): string {
    const date = bDate(this.#cell(key), this.#styles[key]?.order);
    return date && isDay(date) ? date : '';
  }
  /** The clock time of a cell; empty without one, `undefined` when it can't be read. */
  time(key: string): string | undefined {
    return bTime(this.#cell(key));
  }
  /** Whether the cell contains a word for yes. */
  yes(key: string): boolean {
    return ['1', 'y', 'yes', 'true', 'نعم', 'صح', '✓'].includes(this.text(key).toLowerCase());
  }
  /** Whether the cell contains a word for no. */
  no(key: string): boolean {
    return ['0', 'n', 'no', 'false', 'لا', 'خطأ'].includes(this.text(key).toLowerCase());
  }
}

/** A row of the table, or the reason why it holds no record. */
export interface TableRow {
  /** Its number in the file, from 1. */
  i: number;
  row: FileRow;
  none?: 'total' | 'note';
}

const TOTAL = /^(?:grand |sub ?)?totals?$|^sum$|^(?:اجمالي|مجموع)(?: (?:كلي|عام|نهائي))?$/;
/** The label of a total that also says of what. The names of companies may begin with "Total". */
const LONG_TOTAL =
  /^(?:grand |sub ?)?totals? (?:of|for|customers?|suppliers?|items?|amount|balance|value|debit|(?:\S+ )?(?:assets|liabilities|equity|income|revenues?|expenses?))\b|^(?:اجمالي|مجموع) |^عدد (?:عملاء|موردين|اصناف|حسابات|سجلات)/;
const NOTE = /^(?:printed|generated|page|user|صفحه|طبع|تاريخ طباعه|صادر من|مستخدم)(?: |$)/;

/** Also with a count behind it: "Total (25)". */
const isTotal = (cell: CellContent | undefined): boolean =>
  typeof cell === 'string' && cell.length < 30 && TOTAL.test(wordsOf(cell.replace(/[\d٠-٩\s():]+$/, '')));

const isBlank = (cell: CellContent): boolean => typeof cell === 'string' && !cell.trim();

/** Whether a cell that stands alone could be the code of a record that lacks the rest. */
const isCode = (cell: CellContent | undefined): boolean => /^\S*\d\S*$/.test(String(cell).trim());

/** Tells totals that say of what, also of a group or category that the table names: "Vehicles total". */
function longTotals(rows: readonly (readonly CellContent[])[]): (text: string) => boolean {
  return (text) => {
    const words = wordsOf(text);
    const group = words.replace(/^(?:sub ?)?total | (?:sub ?)?total$/, '');
    return LONG_TOTAL.test(words) || (group !== words && rows.some((cells) => cells.some((cell) => wordsOf(cell) === group)));
  };
}

/** Whether a row holds totals, whatever stands in its name column. A company named "Total" has more than its name. */
function holdsTotals(cells: readonly CellContent[], row: FileRow, map: ColumnMap, isLong: (text: string) => boolean): boolean {
  const [name = ''] = ['ar', 'name', 'party'].filter((key) => map[key] !== undefined);
  const names = [map[name], map['en']];
  if (cells.some((cell, at) => !names.includes(at) && isTotal(cell))) return true;
  if (row.date('date') || ['vat', 'phone', 'email', 'cr'].some((key) => row.text(key).length > 5)) return false;
  const isNamed = ['code', 'party'].some((key) => row.text(key) && !isLong(row.text(key)));
  return (
    isTotal(row.text(name)) || (!isNamed && cells.some((cell) => typeof cell === 'string' && cell.length < 40 && isLong(cell)))
  );
}

/**
 * The rows below the titles. Some hold no record: totals, headings, footers, and what is repeated on every page.
 * What isn't known of the style of the file is decided for each column.
 * It can be interrupted after each row.
 */
export function* tableRows(
  rows: readonly (readonly CellContent[])[],
  { hdr, map }: { hdr: number; map: ColumnMap },
  required: readonly string[],
  style: WrittenStyle = {},
): Generator<void, TableRow[]> {
  const below = rows.slice(hdr + 1);
  const styles: Record<string, ColumnStyle> = {};
  for (const [key, at] of Object.entries(map)) {
    yield;
    const cells = below.map((row) => row[at]);
    styles[key] = { decimalCommas: hasDecimalCommas(cells), order: dateOrder(cells), ...style };
  }
  const textOf = (cells: readonly CellContent[]): string => cells.join('\n').trim();
  const headings = new Set(rows.slice(0, hdr + 1).map(textOf));
  const found: TableRow[] = [];
  const isLong = longTotals(below);
  let isBelowTotal = false;
  for (const [at, cells] of below.entries()) {
    yield;
    const filled = cells.filter((cell) => !isBlank(cell));
    if (!filled.length) continue;
    const i = hdr + at + 2;
    const row = new FileRow(cells, map, styles, i);
    if (holdsTotals(cells, row, map, isLong)) {
      isBelowTotal = true;
      found.push({ i, row, none: 'total' });
      continue;
    }
    const isRepeated = headings.has(textOf(cells));
    const isNote =
      filled.every((cell) => NOTE.test(wordsOf(cell))) ||
      (filled.length === 1 && (isBelowTotal || (required.some((key) => !row.text(key)) && !isCode(filled[0]))));
    found.push(isRepeated || isNote ? { i, row, none: 'note' } : { i, row });
  }
  return found;
}

/** Refuses a key that an earlier row has used. */
export function once(seen: Set<string>, key: string): void {
  if (seen.has(key)) fail('مكرر في الملف', 'Repeated in the file');
  seen.add(key);
}

/**
 * The id of a record that is made from a row. It follows from what the row names, so that two people who import the same list
 * at the same moment make the same records.
 */
export function importedId(list: 'contacts' | 'items' | 'warehouses' | 'assets', ...names: readonly string[]): string {
  const text = joined(...names);
  const id = [text, [...text].reverse().join('')].map((way) => hashOfTexts([way]).replace(':', '')).join('');
  return openBooks.find(list, id) ? uid() : id;
}

/** The record with this code or name. */
export function byCodeOrName<T extends { id: string; code: string; ar: string; en: string }>(
  list: readonly T[],
  text: string,
): T | undefined {
  const name = bNorm(text);
  return list.find(({ id, code, ar, en }) => id === text || code === text || bNorm(ar) === name || bNorm(en) === name);
}
