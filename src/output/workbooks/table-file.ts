import { fail } from '../../kernel/texts.ts';
import { inSlices } from '../../shell/slices.ts';
import type { FileSheet } from './file-sheet.ts';
import { loadWorkbookLibrary } from './workbook.ts';

/** Reads files that contain tables: CSV, text, workbooks, and web pages saved as .xls. */

/** The kinds of files to offer, for the file field. Old .xls files are among them, because many are web pages. */
export const TABLE_FILES = '.xlsx,.xlsm,.ods,.xls,.csv,.tsv,.txt';

/** Rows without trailing blank ones, and without the formulas that keep the zeros of a code: ="0012". */
function trimmed(rows: string[][]): string[][] {
  const filled = rows.map((row) => (row.some((cell) => cell.trim()) ? row.map((cell) => cell.replace(/^="(.*)"$/, '$1')) : []));
  return filled.slice(0, filled.findLastIndex((row) => row.length) + 1);
}

/**
 * The rows of a text. A quotation mark opens a cell only at its start, and closes it only before a delimiter or the end
 * of the row: the inch sign in 4" pipe is text.
 */
function split(text: string, delimiter: string): string[][] {
  const end = `(?=[${delimiter}\r\n]|$)`;
  const quoted = new RegExp(` *"([^"]*(?:""[^"]*)*)" *${end}`, 'y');
  /** Marks inside were not doubled. Such a cell ends in its own line. */
  const careless = new RegExp(` *"((?:(?![${delimiter}]").)*?)" *${end}`, 'y');
  const bare = new RegExp(`[^${delimiter}\r\n]*`, 'y');
  const rows: string[][] = [];
  let row: string[] = [];
  let at = 0;
  const take = (cell: RegExp): string | undefined => {
    cell.lastIndex = at;
    const found = cell.exec(text);
    if (!found) return undefined;
    at = cell.lastIndex;
    return found[1]?.replaceAll('""', '"') ?? found[0];
  };
  for (;;) {
    row.push(take(quoted) ?? take(careless) ?? take(bare) ?? '');
    if (text[at] === delimiter) {
      at++;
      continue;
    }
    rows.push(row);
    row = [];
    if (at >= text.length) return rows;
    at += text.startsWith('\r\n', at) ? 2 : 1;
  }
}

/** How many characters tell the delimiter. */
const BEGINNING = 20_000;

/** The sign that makes most cells in rows of the same length: amounts with commas occur between semicolons, too. */
function delimiterOf(text: string): string {
  const agreeing = (sign: string): number => {
    const cells = new Map<number, number>();
    for (const { length } of split(text.slice(0, BEGINNING), sign))
      if (length > 1) cells.set(length, (cells.get(length) ?? 0) + length);
    return Math.max(0, ...cells.values());
  };
  return [',', ';', '\t', '|']
    .map((sign) => ({ sign, cells: agreeing(sign) }))
    .reduce((best, next) => (next.cells > best.cells ? next : best)).sign;
}

/** The rows of a text separated by commas, semicolons, tabs or bars. Blank rows are empty lists. */
export const bCSV = (text: string): string[][] => trimmed(split(text, delimiterOf(text)));

const numberOf = (text: string, sign: RegExp): number => text.match(sign)?.length ?? 0;

/** Decodes a text file: UTF-8, UTF-16 or the Arabic Windows code page. */
function decoded(bytes: ArrayBuffer): string {
  const [first, second] = new Uint8Array(bytes);
  // The "Unicode text" format of Excel.
  if (first === 0xff && second === 0xfe) return new TextDecoder('utf-16le').decode(bytes);
  const text = new TextDecoder().decode(bytes);
  // Some programs cut long texts in the middle of a letter. In another code page, nearly all letters would be broken.
  return numberOf(text, /\uFFFD/g) <= numberOf(text, /[\u0080-\uFFFC]/g) ? text : new TextDecoder('windows-1256').decode(bytes);
}

/** The sheets of a file. A text has a single one, without a name. */
export async function bReadFile(file: File): Promise<FileSheet[]> {
  const bytes = await file.arrayBuffer();
  const isZip = new TextDecoder().decode(bytes.slice(0, 2)) === 'PK';
  const text = isZip ? '' : decoded(bytes);
  let sheets: FileSheet[] = [];
  if (isZip || /\.(xlsx|xlsm|ods)$/i.test(file.name))
    sheets = await inSlices((await loadWorkbookLibrary()).readWorkbook(new Uint8Array(bytes)));
  else if (/^\s*</.test(text)) sheets = (await loadWorkbookLibrary()).webPageSheets(text);
  else if (!text.includes('\0')) sheets = [{ name: '', rows: bCSV(text) }];
  if (!sheets.length) {
    const kind = /\.\w+$/.exec(file.name)?.[0].toLowerCase() ?? '';
    fail(
      `ملفات ${kind} غير مدعومة. افتح الملف واحفظه بصيغة xlsx أو csv`,
      `${kind} files are not supported. Open the file and save it as .xlsx or .csv`,
    );
  }
  return sheets;
}
