import { CURU, P, S } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import type { CompanySettings } from '../../ledger/records.ts';
import type { nowStamp, SheetRow, SheetSpec, SheetTable } from './workbook.ts';

/** Writes workbooks in a worker: one with thousands of rows would hold up the page. */

/** Some rows of the sheet with this number. They are sent in parts, as copying them takes time as well. */
export interface RowsPart {
  sheet: number;
  rows: readonly SheetRow[];
}

/** The workbook without the rows, and what the layout needs of the page. */
export interface Order {
  spec: SheetSpec;
  at: ReturnType<typeof nowStamp>;
  prefs: typeof P;
  user: { ar: string; en: string } | undefined;
  settings: CompanySettings | undefined;
}

const ROWS_AT_ONCE = 2000;

const sheetsIn = (spec: SheetSpec): readonly SheetTable[] => ('sheets' in spec ? spec.sheets : [spec]);

/** The workbook with other rows in each sheet. */
export const withRows = (spec: SheetSpec, rowsOf: (sheet: number) => readonly SheetRow[]): SheetSpec =>
  'sheets' in spec
    ? { ...spec, sheets: spec.sheets.map((table, n) => ({ ...table, rows: rowsOf(n) })) }
    : { ...spec, rows: rowsOf(0) };

/** Sends the workbook to the worker, and answers with its file. */
export function* writeInBackground(spec: SheetSpec, at: Order['at']): Generator<void, Promise<Uint8Array<ArrayBuffer>>> {
  const worker = new Worker(new URL('./workbook.worker.ts', import.meta.url), { type: 'module' });
  const written = new Promise<Uint8Array<ArrayBuffer>>((resolve, reject) => {
    worker.onmessage = ({ data }: MessageEvent<Uint8Array<ArrayBuffer> | string>) => {
      if (typeof data === 'string') reject(new Error(data));
      else resolve(data);
    };
    // The worker returns its errors as texts. This event means that its file could not be loaded.
    worker.onerror = (event) => {
      event.preventDefault();
      try {
        fail(
          'تعذر تحميل مكتبة Excel. تحقق من الاتصال بالإنترنت',
          'Could not load the Excel library. Check your internet connection',
        );
      } catch (error) {
        reject(error);
      }
    };
  }).finally(() => worker.terminate());
  for (const [sheet, { rows }] of sheetsIn(spec).entries())
    for (let from = 0; from < rows.length; from += ROWS_AT_ONCE) {
      worker.postMessage({ sheet, rows: rows.slice(from, from + ROWS_AT_ONCE) } satisfies RowsPart);
      yield;
    }
  const user = CURU ? { ar: CURU.ar, en: CURU.en } : undefined;
  worker.postMessage({ spec: withRows(spec, () => []), at, prefs: P, user, settings: S?.settings } satisfies Order);
  return written;
}
