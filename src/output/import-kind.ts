import type { Html } from '../kernel/html.ts';
import { TErr } from '../kernel/texts.ts';
import { gate } from '../tenancy/approvals.ts';
import { RTYPES } from '../tenancy/requests.rules.ts';
import { can } from '../tenancy/rights.ts';
import type { FileRow, ImportColumn } from './import-rows.ts';

/** What a valid row becomes. */
export interface ImportedRow {
  /** Its place among the rows of the file, from 1. */
  i?: number;
  /** Why the row is passed over. */
  skip?: string;
  /** What the user should know; the row is imported all the same. */
  warn?: string;
}

/** What the user chooses before the import. */
export interface ImportChoices {
  /** The day of opening balances or stock. */
  date: string;
  /** Of store orders: their revenue account, whether they are issued at once, and whether all go to one customer. */
  acc: string;
  issue: boolean;
  single: boolean;
  /** The number of the entry that was posted. */
  result?: string;
}

/** One kind of data that a company brings from another program. */
export interface ImportTemplate<Row extends ImportedRow = ImportedRow> {
  ar: string;
  en: string;
  ic: string;
  /** What it does, on its card. */
  d: readonly [ar: string, en: string];
  /** Who may import it. */
  right: string;
  cols: readonly ImportColumn[];
  /** The rows that the template shows as examples. */
  ex: readonly (readonly string[])[];
  /** Asks for a date, with this caption. */
  date?: readonly [ar: string, en: string];
  /** Orders of an online store: asks for the choices above. */
  store?: boolean;
  /** Looks at the rows of a file and gives what reads and checks one; it refuses what cannot be imported, and changes nothing. */
  check(rows: readonly FileRow[]): (row: FileRow) => Row;
  /** What the valid rows come to: it is compared with the system before. */
  totals?(rows: readonly Row[]): Html;
  /** Writes the valid rows into the books. */
  post(rows: readonly Row[], choices: ImportChoices): void;
}

/** Writes row after row. What the books refuse is told with the row of the file that it came from. */
export function eachRow<Row extends ImportedRow>(rows: readonly Row[], write: (row: Row) => void): void {
  for (const row of rows) {
    try {
      write(row);
    } catch (error) {
      if (!(error instanceof TErr)) throw error;
      throw new TErr(`الصف ${row.i}: ${error.ar}`, `Row ${row.i}: ${error.en}`);
    }
  }
}

/**
 * Posts a balance of the system before. It was approved there, so no rule asks for an approval; but who
 * may not post such documents files a request, as always.
 */
export const postOpening = (...[type, amount, desc, link, post]: Parameters<typeof gate>): ReturnType<typeof gate> =>
  can(`${RTYPES[type].module}.post`) ? post() : gate(type, amount, desc, link, post);

export const importTemplate = <Row extends ImportedRow>(template: ImportTemplate<Row>): ImportTemplate => template;

/** Continues a numbering over many new records: `next` gives the number after those of a list, and looks at the whole list only once. */
export function numbering<T>(
  known: readonly T[],
  next: (list: readonly T[]) => string,
  from: (number: string) => T,
): () => string {
  let list = known;
  return () => {
    const number = next(list);
    list = [from(number)];
    return number;
  };
}
