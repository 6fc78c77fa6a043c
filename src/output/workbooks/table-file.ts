import { fail } from '../../kernel/texts.ts';
import { loadWorkbookLibrary } from './workbook.ts';
import type { CellContent } from './workbook-reader.ts';

/** Reads files that contain one table: CSV, text and workbooks. */

/** The rows of a text separated by commas, semicolons, tabs or bars. */
export function bCSV(text: string): string[][] {
  const beginning = text.split(/\r\n|\r|\n/, 5).join('\n');
  const count = (sign: string): number => beginning.split(sign).length;
  const delimiter = [',', ';', '\t', '|'].reduce((best, sign) => (count(sign) > count(best) ? sign : best));
  const rows: string[][] = [];
  let row: string[] = [];
  let cell = '';
  let quoted = false;
  const endRow = (): void => {
    row.push(cell);
    if (row.some((cell) => cell.trim())) rows.push(row);
    row = [];
    cell = '';
  };
  for (let i = 0; i < text.length; i++) {
    const sign = text[i] as string;
    if (sign === '"') {
      if (quoted && text[i + 1] === '"') {
        cell += '"';
        i++;
      } else quoted = !quoted;
    } else if (quoted) cell += sign;
    else if (sign === delimiter) {
      row.push(cell);
      cell = '';
    } else if (sign === '\n' || sign === '\r') endRow();
    else cell += sign;
  }
  endRow();
  return rows;
}

/** Decodes a text file: UTF-8, UTF-16 or the Arabic Windows code page. */
function decoded(bytes: ArrayBuffer): string {
  const [first, second] = new Uint8Array(bytes);
  // The "Unicode text" format of Excel.
  if (first === 0xff && second === 0xfe) return new TextDecoder('utf-16le').decode(bytes);
  const text = new TextDecoder().decode(bytes);
  if (!text.includes('\uFFFD')) return text;
  try {
    return new TextDecoder('windows-1256').decode(bytes);
  } catch {
    return text;
  }
}

/** The rows of a file; of a workbook, the sheet with the most rows. */
export async function bReadFile(file: File): Promise<CellContent[][]> {
  const name = file.name.toLowerCase();
  if (name.endsWith('.xls'))
    fail(
      'صيغة xls القديمة غير مدعومة. افتح الملف واحفظه بصيغة xlsx أو csv',
      'Old .xls is not supported. Save the file as .xlsx or .csv',
    );
  const bytes = await file.arrayBuffer();
  if (!name.endsWith('.xlsx')) return bCSV(decoded(bytes));
  const { readWorkbook } = await loadWorkbookLibrary();
  return readWorkbook(new Uint8Array(bytes)).reduce((most, rows) => (rows.length > most.length ? rows : most));
}
