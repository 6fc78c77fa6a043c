import { z } from 'zod';
import type { AssetAudit, AssetScan } from '../../src/warehouse/assets/asset-audits.rules.ts';
import type { Bin } from '../../src/warehouse/bins.rules.ts';
import type { CountScan, StockCount } from '../../src/warehouse/counts/counts.rules.ts';
import type { Handover, ScanVerification } from '../../src/warehouse/handover/handover.rules.ts';
import type { Pallet } from '../../src/warehouse/pallets.rules.ts';
import { flag, formOf, maybe, number, text } from './form.ts';

export const storageBin = formOf<Bin>()({ id: text.min(1), wh: text, code: text, note: maybe.text, active: maybe.flag });

const countRow = z.object({
  item: text,
  bin: text,
  lot: text,
  exp: text,
  book: number,
  cnt: number,
  miss: z.array(text),
  extra: z.array(text),
  diff: number,
  cost: number,
  val: number,
});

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
  differences: z.array(countRow).nullish(),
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

export const scanVerification = formOf<ScanVerification>()({
  at: text,
  by: text,
  byName: text,
  ok: flag,
  res: z.array(z.object({ item: text, lot: text, exp: number, got: number })),
});

export const handover = formOf<Handover>()({
  name: text,
  idno: text,
  mobile: text,
  sig: text,
  at: text,
  by: text,
  byName: text,
});

export const assetAudit = formOf<AssetAudit>()({
  id: text.min(1),
  no: text,
  date: text,
  loc: text,
  note: text,
  status: z.enum(['open', 'closed']),
  at: text,
  by: text,
  byName: text,
  closedAt: maybe.text,
  scans: maybe.number,
  result: z.object({ expected: number, found: number, missing: z.array(text), moved: z.array(text) }).nullish(),
});

export const assetScan = formOf<AssetScan>()({
  id: text.min(1),
  aud: text,
  asset: text,
  loc: text,
  at: text,
  by: text,
  byName: text,
});
