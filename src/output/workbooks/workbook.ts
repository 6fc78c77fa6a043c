import { nowMs } from '../../kernel/clock.ts';
import { fail, L } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { deliverFile } from '../../shell/deliver.ts';
import { tell, toast } from '../../shell/messages.ts';

/** Exports tables as styled Excel workbooks. The writer is loaded on first use. */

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

/** The local time. */
export function nowStamp(): { date: string; time: string; file: string } {
  const date = todayISO();
  const time = new Date(nowMs()).toTimeString().slice(0, 5);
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

/** Creates a workbook and saves it. Returns whether the file was saved. */
export async function exportExcel(make: () => SheetSpec): Promise<boolean> {
  toast(L('جارٍ تجهيز ملف Excel…', 'Preparing the Excel file…'));
  try {
    const { layOut, logoPNG, writeWorkbook } = await loadWorkbookLibrary();
    // Writing a large workbook blocks the page, so let the message appear first.
    await new Promise((shown) => {
      setTimeout(shown, 30);
    });
    const at = nowStamp();
    const spec = make();
    const file = workbookFile(writeWorkbook(layOut(spec, at, await logoPNG())));
    return await deliverFile(`Tarqel - ${spec.file || spec.title || 'export'} - ${at.file}.xlsx`, file);
  } catch (error) {
    tell(error);
    return false;
  }
}
