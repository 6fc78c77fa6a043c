import { z } from 'zod';
import type { Bin } from '../../src/warehouse/bins.rules.ts';
import type { CountScan, StockCount } from '../../src/warehouse/counts.rules.ts';
import type { Pallet } from '../../src/warehouse/pallets.rules.ts';
import { flag, formOf, maybe, number, text } from './form.ts';

export const storageBin = formOf<Bin>()({ id: text.min(1), wh: text, code: text, note: maybe.text, active: maybe.flag });

export const stockCount = formOf<StockCount>()({
  id: text.min(1),
  no: text,
  date: text,
  wh: text,
  cat: text,
  note: text,
  blind: flag,
  zero: maybe.flag,
  byBin: flag,
  status: z.enum(['open', 'review', 'pending', 'posted', 'cancelled']),
  at: text,
  by: text,
  byName: text,
  closedAt: maybe.text,
  postedAt: maybe.text,
  scans: maybe.number,
  adj: maybe.text,
});

export const countScan = formOf<CountScan>()({
  id: text.min(1),
  cnt: text,
  at: text,
  by: text,
  byName: text,
  item: text,
  qty: number,
  bin: maybe.text,
  lot: text,
  exp: text,
  sn: maybe.text,
});

export const storagePallet = formOf<Pallet>()({
  id: text.min(1),
  lpn: text,
  doc: text,
  ct: text,
  sku: text,
  lot: text,
  exp: text,
  zone: text,
  qty: number,
  status: z.enum(['in', 'out', 'void']),
  inDate: text,
  out: maybe.text,
  outDate: maybe.text,
});
