/*
 * Gathers rows that arrive in parts, by sheet number, then answers an order with the bytes of the
 * finished file. The parts must come before the order: a sheet with none received gets an empty
 * list. A failure is answered with a string instead of bytes.
 */
import { type CompanyData, setCURU, setP, setS, type User } from '../../kernel/state.ts';
import { type Order, type RowsPart, withRows } from './background-writer.ts';
import type { SheetRow } from './workbook.ts';
import { layOut, logoPNG } from './workbook-layout.ts';
import { writeWorkbook } from './workbook-writer.ts';

/** Writes one workbook, see `writeInBackground`. */

const received = new Map<number, SheetRow[]>();

async function write({ spec, at, prefs, user, settings }: Order): Promise<Uint8Array<ArrayBuffer>> {
  setP(prefs);
  setCURU((user ?? null) as User | null);
  setS(settings ? ({ settings } as CompanyData) : null);
  return writeWorkbook(
    layOut(
      withRows(spec, (sheet) => received.get(sheet) ?? []),
      at,
      await logoPNG(),
    ),
  );
}

self.onmessage = async ({ data }: MessageEvent<Order | RowsPart>) => {
  if ('rows' in data) {
    const rows = received.get(data.sheet) ?? [];
    received.set(data.sheet, rows);
    // Pushed one by one, since spreading a large part into one call can exceed the engine's
    // argument limit.
    for (const row of data.rows) rows.push(row);
    return;
  }
  try {
    const file = await write(data);
    // Transferring moves the buffer without a copy, so `file` is unusable here afterwards.
    self.postMessage(file, { transfer: [file.buffer] });
  } catch (error) {
    self.postMessage(String((error as Error)?.stack ?? error));
  }
};
