import { nowISO } from '../../kernel/clock.ts';
import { fail } from '../../kernel/texts.ts';
import { localTime } from '../../ledger/dates.ts';

/** The tables of a workbook to be written, and the library that writes and reads workbooks. */

export type ColumnType = 'text' | 'money' | 'qty' | 'pct' | 'date';

export interface SheetColumn {
  h: string;
  t: ColumnType;
  /** Decimals of a `money` column, when it needs more than the currency has: unit prices. */
  decimals?: number;
}

export interface SheetRow {
  /** One value per column. `pct` columns hold fractions, `date` columns midnight UTC. Text in other columns stays text. */
  cells: readonly (string | number | Date | null | undefined)[];
  /** Section heading, subtotal, grand total or table footer. */
  style?: 'hdr' | 'tot' | 'grand' | 'foot';
  /** Indentation level of the first cell. */
  indent?: number;
}

/** A table with its titles. */
export interface SheetTable {
  title: string;
  sub?: string;
  /** The sheet name; the title by default. */
  sheet?: string;
  /** Adds column filters. */
  filter?: boolean;
  cols: readonly SheetColumn[];
  rows: readonly SheetRow[];
}

/** A workbook with one or several tables. */
export type SheetSpec = { file?: string } & (SheetTable | { title: string; sheets: readonly SheetTable[] });

/** Date and time by the company's clock. */
export function nowStamp(): { date: string; time: string; file: string } {
  const [date = '', time = ''] = localTime(nowISO()).slice(0, 16).split('T');
  return { date, time, file: `${date.replaceAll('-', '')}-${time.replace(':', '')}` };
}

export const loadWorkbookLibrary = (): Promise<typeof import('./workbook-library.ts')> =>
  import('./workbook-library.ts').catch((error) => {
    console.error(error);
    return fail(
      'تعذر تحميل مكتبة Excel. تحقق من الاتصال بالإنترنت',
      'Could not load the Excel library. Check your internet connection',
    );
  });

export const workbookFile = (content: Uint8Array<ArrayBuffer>): Blob =>
  new Blob([content], { type: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet' });
