import { nowISO } from '../../kernel/clock.ts';
import { CO_ID } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { localTime } from '../../ledger/dates.ts';
import { deliverFile } from '../../shell/downloads/deliver.ts';
import { tell, toast } from '../../shell/messages.ts';
import { inSlices } from '../../shell/slices.ts';
import { writeInBackground } from './background-writer.ts';

/** Exports tables as styled Excel workbooks. */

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

/** Makes the content of a workbook. A generator lets the page answer in between, for thousands of rows. */
export type SheetMaker = () => SheetSpec | Generator<void, SheetSpec>;

function* steps(make: SheetMaker, at: ReturnType<typeof nowStamp>) {
  const company = CO_ID;
  const made = make();
  const spec = 'next' in made ? yield* made : made;
  if (company !== CO_ID) fail('فُتحت شركة أخرى أثناء التصدير. صدّر من جديد', 'Another company was opened. Export again');
  return { spec, content: yield* writeInBackground(spec, at) };
}

/** Creates a workbook and saves it. Returns whether the file was saved. */
export async function exportExcel(make: SheetMaker): Promise<boolean> {
  toast(L('جارٍ تجهيز ملف Excel…', 'Preparing the Excel file…'));
  try {
    const at = nowStamp();
    const { spec, content } = await inSlices(steps(make, at));
    const file = workbookFile(await content);
    return await deliverFile(`Tarqel - ${spec.file || spec.title || 'export'} - ${at.file}.xlsx`, file);
  } catch (error) {
    tell(error);
    return false;
  }
}
