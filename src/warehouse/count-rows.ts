import { S } from '../kernel/state.ts';
import { joined } from '../ledger/books.ts';
import { item as itemById } from '../ledger/lookups.ts';
import { r2, r4, SAME_QTY } from '../ledger/money.ts';
import type { Item, StockDocLine } from '../ledger/records.ts';
import { averageOf, stockMap } from '../ledger/stock.ts';
import type { CountScan, StockCount } from './counts.rules.ts';
import { byCode, type SerialLocation, type SlotBalance, serialsAt, slotMap, textOrder } from './slots.ts';

/** Compares what was counted with the books, as they are now. */

export interface CountRow {
  item: string;
  /** In counts by bin. */
  bin: string;
  lot: string;
  exp: string;
  book: number;
  cnt: number;
  /** Serial numbers in stock, and those that were counted. */
  bsns: Set<string>;
  sns: Set<string>;
  /** Serial numbers that were counted nowhere, and those that are nowhere in stock. */
  miss: string[];
  extra: string[];
  diff: number;
  cost: number;
  val: number;
}

/** The scans of a count, in the order in which they were made. */
export const cntScans = ({ id }: Readonly<StockCount>): CountScan[] => S.countScans.filter(({ cnt }) => cnt === id);

/** Whether an item belongs to a count. */
export const inScope = ({ cat }: Readonly<StockCount>, item: Readonly<Item>): boolean => !cat || (item.cat || 'GEN') === cat;

export const isOff = ({ diff, miss, extra }: CountRow): boolean => Math.abs(diff) > SAME_QTY || miss.length + extra.length > 0;

function grouped<T extends { item: string }>(records: readonly T[]): Map<string, T[]> {
  const groups = new Map<string, T[]>();
  for (const record of records) {
    const group = groups.get(record.item);
    if (group) group.push(record);
    else groups.set(record.item, [record]);
  }
  return groups;
}

/** What the books and the scans say of one item. */
interface Compared {
  slots: readonly SlotBalance[];
  units: readonly SerialLocation[];
  scans: readonly CountScan[];
  cost: number;
}

/** For items without serial numbers; shared, as counts can have thousands of rows. */
const NONE = new Set<string>();

function itemRows(item: Readonly<Item>, { byBin }: Readonly<StockCount>, { slots, units, scans, cost }: Compared): CountRow[] {
  const isSerial = item.track === 'serial';
  const serials = (): Set<string> => (isSerial ? new Set() : NONE);
  const rows = new Map<string, CountRow>();
  const rowOf = (place: { bin?: string; lot: string }): CountRow => {
    const bin = (byBin && place.bin) || '';
    const lot = item.track === 'lot' ? place.lot : '';
    const key = joined(bin, lot);
    const found = rows.get(key);
    if (found) return found;
    const sets = { bsns: serials(), sns: serials(), miss: [], extra: [] };
    const row: CountRow = { item: item.id, bin, lot, exp: '', book: 0, cnt: 0, ...sets, diff: 0, cost, val: 0 };
    rows.set(key, row);
    return row;
  };

  for (const slot of slots) {
    const row = rowOf(slot);
    row.book = r4(row.book + slot.qty);
    row.exp = slot.exp || row.exp;
  }
  const counted = serials();
  for (const scan of scans) {
    // Two people may have scanned the same unit at once.
    if (isSerial && counted.has(scan.sn ?? '')) continue;
    const row = rowOf(scan);
    row.cnt = r4(row.cnt + (Number(scan.qty) || 0));
    row.exp ||= scan.exp;
    if (!isSerial || !scan.sn) continue;
    counted.add(scan.sn);
    row.sns.add(scan.sn);
  }

  const booked = serials();
  for (const unit of isSerial ? units : []) {
    rowOf(unit).bsns.add(unit.sn);
    booked.add(unit.sn);
  }
  for (const row of rows.values()) {
    row.diff = r4(row.cnt - row.book);
    if (isSerial) {
      row.miss = [...row.bsns].filter((sn) => !counted.has(sn));
      row.extra = [...row.sns].filter((sn) => !booked.has(sn));
      row.diff = row.extra.length - row.miss.length;
    }
    row.val = r2(row.diff * cost);
  }
  return [...rows.values()];
}

/** What the books say of a warehouse. Lists of counts read it once for all counts of the warehouse. */
export const warehouseBook = (whId: string) => ({
  slots: slotMap(whId),
  units: grouped(serialsAt(undefined, whId)),
  stock: stockMap(),
});

/** The rows of a count by item, bin and lot. */
export function cntRows(count: Readonly<StockCount>, book = warehouseBook(count.wh)): CountRow[] {
  const { slots, units, stock } = book;
  const scans = grouped(cntScans(count));
  const isCounted = (item: Readonly<Item>): boolean => {
    if (scans.has(item.id)) return true;
    const qty = stock.get(item.id)?.at.get(count.wh)?.qty ?? 0;
    return count.zero !== false && item.type === 'stock' && inScope(count, item) && Math.abs(qty) > SAME_QTY;
  };
  return S.items
    .filter(isCounted)
    .sort((a, b) => byCode(a.code, b.code))
    .flatMap((item) =>
      itemRows(item, count, {
        slots: (slots.get(item.id) ?? []).filter(({ qty }) => Math.abs(qty) >= SAME_QTY),
        units: units.get(item.id) ?? [],
        scans: scans.get(item.id) ?? [],
        cost: averageOf(item, stock.get(item.id) ?? { qty: 0, value: 0 }),
      }).sort((a, b) => byCode(a.bin, b.bin) || textOrder(a.lot, b.lot)),
    );
}

function adjustmentLines(row: CountRow): StockDocLine[] {
  const { item, bin, lot, exp, diff, cost, miss, extra } = row;
  const line = (qty: number, more: Partial<StockDocLine> = {}): StockDocLine => ({
    item,
    qty,
    cost,
    ...(bin && { bin }),
    ...(lot && { lot }),
    ...more,
  });
  if (itemById(item)?.track === 'serial')
    return [
      ...(miss.length ? [line(-miss.length, { sns: miss })] : []),
      ...(extra.length ? [line(extra.length, { sns: extra })] : []),
    ];
  if (Math.abs(diff) < SAME_QTY) return [];
  return [line(diff, diff > 0 && exp ? { exp } : {})];
}

/** The lines of the adjustment that brings the books to what was counted. */
export const cntLines = (count: Readonly<StockCount>): StockDocLine[] => cntRows(count).flatMap(adjustmentLines);
