import { nowMs } from '../kernel/clock.ts';
import { fail, L } from '../kernel/texts.ts';
import { todayISO } from '../ledger/dates.ts';
import { deliverFile } from '../shell/deliver.ts';
import { tell, toast } from '../shell/messages.ts';

/** Tables as styled Excel workbooks. What lays out, writes and reads them is loaded when first needed. */

export type ColumnType = 'text' | 'money' | 'qty' | 'pct' | 'date';

export interface SheetColumn {
  h: string;
  t: ColumnType;
}

export interface SheetRow {
  /** One a column: a share in `pct`, a day's midnight in UTC in `date`. A text in another column stays one. */
  cells: readonly (string | number | Date | null | undefined)[];
  /** A heading, a subtotal, a final figure or the foot of the table. */
  style?: 'hdr' | 'tot' | 'grand' | 'foot';
  /** How deep the first cell stands in. */
  indent?: number;
}

/** One table with what stands above it. */
export interface SheetTable {
  title: string;
  sub?: string;
  /** The name of the sheet; without one, the title. */
  sheet?: string;
  /** Readers can filter it by its columns. */
  filter?: boolean;
  cols: readonly SheetColumn[];
  rows: readonly SheetRow[];
}

/** A workbook of one table or of several. */
export type SheetSpec = { file?: string } & (SheetTable | { title: string; sheets: readonly SheetTable[] });

/** Now, by the clock of this device. */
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

/** Makes a workbook, lets the user save it and says how that went. Gives whether the file has left. */
export async function exportExcel(make: () => SheetSpec): Promise<boolean> {
  toast(L('جارٍ تجهيز ملف Excel…', 'Preparing the Excel file…'));
  try {
    const { layOut, logoPNG, writeWorkbook } = await loadWorkbookLibrary();
    // A large workbook keeps the page busy: the message appears before.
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
