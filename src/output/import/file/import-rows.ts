import { hashOfTexts } from '../../../kernel/hash.ts';
import { uid } from '../../../kernel/random.ts';
import { fail, ltr, withoutMarks } from '../../../kernel/texts.ts';
import { isUnclearAmount, writtenAmount } from '../../../kernel/written-amounts.ts';
import { joined } from '../../../ledger/books.ts';
import { isDay } from '../../../ledger/dates.ts';
import { openBooks } from '../../../ledger/lookups.ts';
import { AMOUNT, checkAmount } from '../../../ledger/values.ts';
import type { CellContent } from '../../workbooks/file-sheet.ts';
import { textOf } from './column-contents.ts';
import { type ColumnMap, type ImportColumn, wordsOf } from './import-columns.ts';
import type { ReadTable, WrittenStyle } from './written-style.ts';
import { bDate, bDigits, bNorm } from './written-values.rules.ts';

/** Reads the rows of an imported table by column. */

/** What people write into a cell that has no value. */
const NOTHING = /^(?:[-–—]+|n\/?a|null|none|لا ?يوجد)$/i;

/** A long number that a spreadsheet has shortened: 6.28101E+12. Its last digits are lost. */
const SHORTENED = /^\d\.\d+E\+\d+$/i;

/** A row of the file, read by column key. */
export class FileRow {
  /** Its number in the file, from 1. */
  readonly i: number;
  /** Why it holds no record. */
  none?: 'total' | 'note' | undefined;
  readonly cells: readonly CellContent[];
  readonly #map: ColumnMap;
  readonly #style: WrittenStyle;
  constructor(i: number, cells: readonly CellContent[], map: ColumnMap, style: WrittenStyle) {
    this.i = i;
    this.cells = cells;
    this.#map = map;
    this.#style = style;
  }
  /** Whether the table has this column. */
  has(key: string): boolean {
    return this.#map[key] !== undefined;
  }
  #cell(key: string): CellContent {
    return this.cells[this.#map[key] ?? -1] ?? '';
  }
  /** The text of a cell in one line, with Western digits in codes and numbers. */
  text(key: string): string {
    const text = withoutMarks(textOf(this.#cell(key)))
      .replace(/\s+/g, ' ')
      .trim();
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
  #figure(key: string): number | null {
    return this.figureAt(this.#map[key] ?? -1);
  }
  /** The figure in a column of the file that the import doesn't know. */
  figureAt(at: number): number | null {
    return writtenAmount(this.cells[at] ?? '', this.#style.decimalCommas);
  }
  /** The figure in a cell; none for a code in its place. */
  amount(key: string): number | null {
    const figure = this.#figure(key);
    return AMOUNT.fits(figure ?? 0) ? figure : null;
  }
  /** Refuses codes and several figures in the place of one: no record could hold them. */
  checkFigures(cols: readonly ImportColumn[]): void {
    for (const { key, n } of cols) {
      if (!n) continue;
      const figure = this.#figure(key);
      const text = this.text(key);
      if (figure === null && isUnclearAmount(text))
        fail(`أكثر من رقم في خانة واحدة: ${ltr(text)}`, `More than one figure in a cell: ${text}`);
      checkAmount(figure ?? 0);
    }
  }
  /** The date of a cell; empty when it is missing or doesn't exist. */
  date(key: string): string {
    const date = bDate(this.#cell(key), this.#style.order);
    return date && isDay(date) ? date : '';
  }
}

/** What stands before a name: "Customer: ". */
export const LABEL = /^[^:\d]{2,25}:\s*/;

/** The label of a total, which may say of what. The names of companies may begin with "Total". */
const TOTAL = /^(?:grand |sub ?)?totals?$|^sum$|^(?:اجمالي|مجموع)(?: (?:كلي|عام|نهائي))?$/;
const TOTAL_OF =
  /^(?:grand |sub ?)?totals? (?:of|for|customers?|suppliers?|items?|amount|balance|value|debit|(?:\S+ )?(?:assets|liabilities|equity|income|revenues?|expenses?))\b|^(?:اجمالي|مجموع) |^(?:difference|فرق)$|^عدد (?:عملاء|موردين|اصناف|حسابات|سجلات)/;
const NOTE =
  /^(?:printed|print date|generated|report (?:date|printed|generated)|page|user|end of (?:report|list)|صفحه|طبع|طباعه|تمت? (?:طباعه|طبع)|تاريخ طباعه|صادر من|مستخدم|نهايه تقرير)(?: |$)/;
/** What stands alone in a footer: the day of printing, the number of the page, and the places for signatures. */
const ALONE =
  /^(?:date|time|signatures?|stamp|تاريخ|وقت|توقيع|ختم|اعداد|مراجعه|اعتماد|(?:\d+ )?(?:of|من) \d+|(?:date |تاريخ )?(?:\d\d?[/ ]\d\d?[/ ]20\d\d|20\d\d[/ ]\d\d?[/ ]\d\d?).*)$/;
const SIGNATORY =
  /^(?:(?:chief|senior) )?(?:accountant|cfo|ceo|auditor|(?:finance|financial|general|accounts|managing) (?:manager|director))$|^(?:محاسب|مراجع|مدقق|مدير|رئيس)(?: (?:عام|مالي|ماليه|حسابات|قانوني|تنفيذي|رئيسي|داخلي))?$/;
/** Names may stand in cells of their own beside it. */
const SIGNED =
  /^(?:prepared|approved|reviewed|checked|verified|authori[sz]ed|audited|signed) by(?: |$)|^(?:اعدها?|اعتمدها?|راجعها?|دققها?|حررها?|وقعها?)(?: |$)/;

/** The words of a cell without the count or currency behind them: "Total (25)", "Total (KWD)". */
const labelIn = (cell: CellContent): string => wordsOf(String(cell).replace(/(\p{L})(?:\s*\([A-Z]{3}\)|[\d٠-٩\s():])+$/u, '$1'));

/**
 * Tells rows without a record by their texts: totals, footers, and what is repeated from above the table on every page. It is called
 * for each row in turn, as a total may name a group or category above it: "Vehicles total".
 */
export function labelReader(above: readonly (readonly CellContent[])[]): (row: FileRow) => FileRow['none'] {
  const textOf = (labels: readonly string[]): string => labels.join('\n').trim();
  // Without the number of the page.
  const headings = new Set(above.map((cells) => textOf(cells.map(labelIn))));
  const names = new Set<string>();
  const isTotalOf = (label: string): boolean => {
    const group = label.replace(/^(?:sub ?)?total | (?:sub ?)?total$/, '');
    return TOTAL_OF.test(label) || (group !== label && names.has(group));
  };
  return (row) => {
    for (const cell of row.cells) names.add(wordsOf(String(cell).replace(LABEL, '')));
    const cells = row.cells.map(labelIn);
    const labels = cells.filter(Boolean);
    const isNote = (label: string): boolean => [NOTE, ALONE, SIGNATORY, SIGNED].some((words) => words.test(label));
    const isSigned = labels.some((label) => SIGNED.test(label)) && row.cells.every((cell) => writtenAmount(cell) === null);
    if (headings.has(textOf(cells)) || labels.every(isNote) || isSigned) return 'note';
    // A company named "Total" has more than its name.
    const own = ['ar', 'en', 'name', 'party'].map((key) => labelIn(row.text(key)));
    if (labels.some((label) => TOTAL.test(label) && !own.includes(label))) return 'total';
    if (row.date('date') || ['vat', 'phone', 'email', 'cr'].some((key) => row.text(key).length > 5)) return undefined;
    const isNamed = ['code', 'party'].some((key) => row.text(key) && !isTotalOf(labelIn(row.text(key))));
    return labels.some((label) => TOTAL.test(label) || (!isNamed && isTotalOf(label))) ? 'total' : undefined;
  };
}

/**
 * The rows below the titles. Some hold no record: totals, headings, footers, and what is repeated on every page.
 * It can be interrupted after each row.
 */
export function* tableRows({ rows, hdr, map, cols }: ReadTable, style: WrittenStyle): Generator<void, FileRow[]> {
  const needed = cols.filter(({ key, required, usual }) => required || (usual && map[key] !== undefined));
  const labelOf = labelReader(rows.slice(0, hdr + 1));
  const found: FileRow[] = [];
  let isBelowTotal = false;
  for (const [at, cells] of rows.entries()) {
    yield;
    const filled = cells.filter((cell) => String(cell).trim());
    if (at <= hdr || !filled.length) continue;
    const row = new FileRow(at + 1, cells, map, style);
    row.none = labelOf(row);
    isBelowTotal ||= row.none === 'total';
    // A code that stands alone is that of a record which lacks the rest.
    const isHeading = needed.some(({ key }) => !row.text(key)) && !/^\s*\S*\d\S*\s*$/.test(String(filled[0]));
    if (filled.length === 1 && (isBelowTotal || isHeading)) row.none ??= 'note';
    found.push(row);
  }
  // Below the last total, only those who sign have neither a code nor a figure.
  const last = found.findLastIndex(({ none }) => none === 'total');
  if (last > 0 && found.slice(0, last).some(({ none }) => !none))
    for (const row of found.slice(last)) if (!row.cells.some((cell) => /\p{Nd}/u.test(String(cell)))) row.none ??= 'note';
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
