import { type Html, html } from '../../../kernel/html.ts';
import { L, TErr } from '../../../kernel/texts.ts';
import type { JournalEntry } from '../../../ledger/records.ts';
import type { Right } from '../../../ledger/rights.ts';
import type { CellContent, FileSheet } from '../../workbooks/file-sheet.ts';
import type { Sought } from '../file/import-columns.ts';
import type { FileRow } from '../file/import-rows.ts';
import type { TableHead } from '../file/table-head.ts';
import type { WrittenStyle } from '../file/written-style.ts';

/** A valid row. */
export interface ImportedRow {
  /** Its number in the file, from 1. */
  i?: number;
  /** The reason for skipping the row. */
  skip?: string;
  /** A warning; the row is imported anyway. */
  warn?: string;
  /** What the user can decide for the row: one of a list of `CHOICES`. */
  choice?: {
    list: string;
    value: string;
    /** Taken for the value when the user accepts all proposals. */
    proposal?: string;
    /** The user has to choose a value, though there may be a proposal. */
    isUnclear?: boolean;
    /** What choosing a value does, when it isn't needed. */
    hint?: string;
    /** Follows from the row: shown, but not to be changed. */
    isFixed?: boolean;
    /** Not imported before it is answered. */
    isOpen?: boolean;
  };
}

/** An uploaded file waiting to be imported, with all that the user has said about it. */
export interface PendingImport extends TableHead {
  /** The kind of import. */
  k: string;
  name: string;
  sheets: readonly FileSheet[];
  /** The position of the sheet that is read. */
  sheet: number;
  rows: readonly (readonly CellContent[])[];
  /** What stands around the rows, from the closest: the name of the sheet, headings, titles, the name of the file. */
  about: readonly string[];
  /** The date of opening balances or opening stock. */
  date: string;
  /** For store orders: the revenue account, whether to issue the invoices, and whether to use one customer for all. */
  acc: string;
  issue: boolean;
  single: boolean;
  /** Whether the prices of the file include VAT. */
  gross: boolean;
  /** What was chosen for single rows, by their number in the file. */
  choices: Readonly<Record<number, string>>;
  /** For store orders: the store that the user has named; empty for the first one. */
  store?: string;
  /** For store orders: whether equal amounts in the rows of an order add up, where the user has said it. */
  isOfRows?: boolean;
  /** For store orders: whether those with a status become invoices, where the user has said it. */
  statuses: Readonly<Record<string, boolean>>;
  /** Whether the proposals for all other rows were accepted. */
  confirmed: boolean;
  /** How the file writes figures and dates, where it could be read in two ways and the user has said it. */
  written?: WrittenStyle;
  /** For open invoices: the currency of the amounts, where the file doesn't tell it and the user has said it. */
  currency?: string;
  /** The accounts of the system that the file doesn't have. */
  absent?: readonly string[];
  /** The draft whose lines are read in place of a file. */
  typed?: Readonly<JournalEntry>;
  /** The number of the posted entry. */
  result?: string;
}

/** A kind of import. */
export interface ImportTemplate<Row extends ImportedRow = ImportedRow> extends Sought {
  ar: string;
  en: string;
  ic: string;
  /** The description on its card. */
  d: readonly [ar: string, en: string];
  /** The right it needs. */
  right: Right;
  /** The column whose content may stand in a row of its own, above all records that have it. */
  group?: 'party' | 'cat' | 'wh';
  /** Example rows of the template. */
  ex: readonly (readonly string[])[];
  /** What the day of the balances is called. It is needed with the column `of`, or always. */
  date?: { ar: string; en: string; of?: string };
  /** What the column is called in which the user chooses for single rows. */
  chosen?: readonly [ar: string, en: string];
  /** Whether the last of the rows only has the sums of the others, without a label. */
  endsInSums?(rows: readonly FileRow[]): boolean;
  /** Prepares a file and returns the function that checks one row; it throws for invalid rows. Changes nothing. */
  check(rows: readonly FileRow[], pending: PendingImport): (row: FileRow) => Row;
  /** A figure that the preview shows beside a column. */
  beside?(): { key: string; ar: string; en: string; f(row: Row): Html } | undefined;
  /** Totals of the valid rows, to compare with the previous system. */
  totals?(rows: readonly Row[]): Html;
  /** What the user has to see of all rows that could be read, such as what the books have already beside them. */
  compared?(rows: readonly Row[], pending: PendingImport): Html | false;
  /** Creates the records. It can be interrupted after each row. */
  post(rows: readonly Row[], pending: PendingImport): Generator<void, void>;
}

export const warning = (ar: string, en: string): Html => html`<p class="warn" role="alert">${L(ar, en)}</p>`;

/** The names of all sheets that have the titles of the one that is read. */
export function alikeSheets({ sheets, sheet, hdr }: PendingImport): string[] {
  const titlesOf = (table: FileSheet | undefined): string | undefined => table?.rows[hdr]?.join('\n');
  return sheets.flatMap((other) => (titlesOf(other) === titlesOf(sheets[sheet]) ? other.name : []));
}

export const willWait = (): Html =>
  warning(
    'يحتاج هذا الاستيراد إلى اعتماد: ما ينتظره يدخل الدفاتر بعد اعتماده.',
    'This import needs an approval: what waits for it enters the books once it is approved.',
  );

/** Calls `write` for each row. Errors are reported with the row number in the file. */
export function* eachRow<Row extends ImportedRow>(rows: readonly Row[], write: (row: Row) => void): Generator<void, void> {
  for (const row of rows) {
    yield;
    try {
      write(row);
    } catch (error) {
      if (!(error instanceof TErr)) throw error;
      throw new TErr(`الصف ${row.i}: ${error.ar}`, `Row ${row.i}: ${error.en}`);
    }
  }
}

export const importTemplate = <Row extends ImportedRow>(template: ImportTemplate<Row>): ImportTemplate => template;

interface Numbered {
  code?: string;
  barcode?: string;
}

/** Generates consecutive codes or barcodes for many new records. `next` gets the whole list only the first time. */
export function numbering(known: readonly Numbered[], next: (list: readonly Numbered[]) => string): () => string {
  let list = known;
  return () => {
    const number = next(list);
    list = [{ code: number, barcode: number }];
    return number;
  };
}
