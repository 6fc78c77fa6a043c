/*
 * Forms for storage bins, stock counts, pallets, handovers and asset audits. Counts and audits
 * work alike: the record holds the state and the result, while each scan is a record of its own
 * that names its count or audit by text. Results such as differences and values are checked as
 * amounts and not worked out again.
 */
import { z } from 'zod';
import type { AssetAudit, AssetScan } from '../../src/warehouse/assets/asset-audits.rules.ts';
import type { Bin } from '../../src/warehouse/bins.rules.ts';
import type { CountRow, CountScan, StockCount } from '../../src/warehouse/counts/counts.rules.ts';
import type { Handover, ScanVerification } from '../../src/warehouse/handover/handover.rules.ts';
import type { Pallet } from '../../src/warehouse/pallets.rules.ts';
import { amount, blank, code, flag, formOf, id, maybe, moment, text } from './form.ts';

export const storageBin = formOf<Bin>()({ id, wh: text, code, note: maybe.text, active: maybe.flag });

/**
 * `cnt` is an amount here, but text in `countScan`. `miss` and `extra` are required lists, so an
 * item without such entries has [].
 */
const countRow = formOf<CountRow>()({
  item: text,
  bin: text,
  lot: text,
  exp: blank.lastDay,
  book: amount,
  cnt: amount,
  moved: maybe.amount,
  miss: z.array(text),
  extra: z.array(text),
  diff: amount,
  cost: amount,
  val: amount,
});

/**
 * `scans` is a number, not the scans themselves. `differences` can be missing or null, whatever
 * the status.
 */
export const stockCount = formOf<StockCount>()({
  id,
  no: code,
  date: blank.day,
  wh: text,
  cat: text,
  note: text,
  blind: flag,
  zero: maybe.flag,
  byBin: flag,
  status: z.enum(['open', 'review', 'pending', 'posted', 'cancelled']),
  at: moment,
  by: text,
  byName: text,
  closedAt: maybe.moment,
  postedAt: maybe.moment,
  scans: maybe.count,
  differences: z.array(countRow).nullish(),
  adj: maybe.text,
});

/**
 * The fields `bin` and `sn` can be left out, while `lot` is listed as plain text even for goods
 * without one.
 */
export const countScan = formOf<CountScan>()({
  id,
  cnt: text,
  at: moment,
  by: text,
  byName: text,
  item: text,
  qty: amount,
  bin: maybe.text,
  lot: text,
  exp: blank.lastDay,
  sn: maybe.text,
});

/**
 * `out` and `outDate` do not depend on `status` here, so a pallet marked 'out' is not asked for
 * them.
 */
export const storagePallet = formOf<Pallet>()({
  id,
  lpn: code,
  doc: text,
  ct: text,
  sku: text,
  lot: text,
  exp: blank.lastDay,
  zone: text,
  qty: amount,
  status: z.enum(['in', 'out', 'void']),
  inDate: blank.day,
  out: maybe.text,
  outDate: maybe.day,
});

/**
 * In `res`, `exp` is an amount next to `got`, whereas `exp` is a day in the forms of counts and
 * pallets.
 */
export const scanVerification = formOf<ScanVerification>()({
  at: moment,
  by: text,
  byName: text,
  ok: flag,
  res: z.array(z.object({ item: text, lot: text, exp: amount, got: amount })),
});

/**
 * It has no id or reference of its own, so it does not say what was handed over.
 */
export const handover = formOf<Handover>()({
  name: text,
  idno: text,
  mobile: text,
  sig: text,
  at: moment,
  by: text,
  byName: text,
});

/**
 * `result` can be missing or null. When it is there, it needs both numbers and both lists, which
 * can be empty.
 */
export const assetAudit = formOf<AssetAudit>()({
  id,
  no: code,
  date: blank.day,
  loc: text,
  note: text,
  status: z.enum(['open', 'closed']),
  at: moment,
  by: text,
  byName: text,
  closedAt: maybe.moment,
  scans: maybe.count,
  result: z.object({ expected: amount, found: amount, missing: z.array(text), moved: z.array(text) }).nullish(),
});

export const assetScan = formOf<AssetScan>()({
  id,
  aud: text,
  asset: text,
  loc: text,
  at: moment,
  by: text,
  byName: text,
});
