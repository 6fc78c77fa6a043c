import { S } from '../../kernel/state.ts';
import { joined } from '../../ledger/books.ts';
import { item as itemById, stockDoc } from '../../ledger/lookups.ts';
import { r2, r4, SAME_QTY, sum } from '../../ledger/money.ts';
import { countedValue } from '../../ledger/posting/stock-entry.ts';
import type { Item, StockDocLine } from '../../ledger/records.ts';
import { averageOf } from '../../ledger/stock/issue-value.ts';
import { outValue, stockMap } from '../../ledger/stock/stock.ts';
import { byCode, type SerialLocation, type SlotBalance, serialsAt, slotMap, textOrder } from '../tracking/slots.ts';
import type { CountRow, CountScan, StockCount } from './counts.rules.ts';

/** Compares what was counted with the books: as they are now, or as they were when the count was posted. */

/** The scans of a count, in the order in which they were made. */
export const cntScans = ({ id }: Readonly<StockCount>): CountScan[] => S.countScans.filter(({ cnt }) => cnt === id);

/** Whether an item belongs to a count. */
export const inScope = ({ cat }: Readonly<StockCount>, item: Readonly<Item>): boolean => !cat || (item.cat || 'GEN') === cat;

export const isOff = ({ diff, miss, extra }: CountRow): boolean => Math.abs(diff) > SAME_QTY || miss.length + extra.length > 0;

/** Also units that were found in another bin make a row differ. */
export const isDifferent = (row: CountRow): boolean => isOff(row) || row.book !== row.cnt;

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

function itemRows(item: Readonly<Item>, { byBin }: Readonly<StockCount>, { slots, units, scans, cost }: Compared): CountRow[] {
  const isSerial = item.track === 'serial';
  const rows = new Map<string, CountRow>();
  const rowOf = (place: { bin?: string; lot: string }): CountRow => {
    const bin = (byBin && place.bin) || '';
    const lot = item.track === 'lot' ? place.lot : '';
    const key = joined(bin, lot);
    const found = rows.get(key);
    if (found) return found;
    const row: CountRow = { item: item.id, bin, lot, exp: '', book: 0, cnt: 0, miss: [], extra: [], diff: 0, cost, val: 0 };
    rows.set(key, row);
    return row;
  };

  for (const slot of slots) {
    const row = rowOf(slot);
    row.book = r4(row.book + slot.qty);
    row.exp = slot.exp || row.exp;
  }
  const booked = new Set(isSerial ? units.map(({ sn }) => sn) : []);
  const counted = new Set<string>();
  for (const scan of scans) {
    // Two people may have scanned the same unit at once.
    if (isSerial && counted.has(scan.sn ?? '')) continue;
    const row = rowOf(scan);
    row.cnt = r4(row.cnt + (Number(scan.qty) || 0));
    row.exp ||= scan.exp;
    if (!isSerial || !scan.sn) continue;
    counted.add(scan.sn);
    if (!booked.has(scan.sn)) row.extra.push(scan.sn);
  }
  for (const unit of isSerial ? units : []) if (!counted.has(unit.sn)) rowOf(unit).miss.push(unit.sn);
  for (const row of rows.values()) {
    row.diff = isSerial ? row.extra.length - row.miss.length : r4(row.cnt - row.book);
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

/** Puts the rows of items in the order in which they are listed. */
const inOrder = (items: readonly Readonly<Item>[], rowsOf: (item: Readonly<Item>) => CountRow[]): CountRow[] =>
  items
    .toSorted((a, b) => byCode(a.code, b.code))
    .flatMap((item) => rowsOf(item).sort((a, b) => byCode(a.bin, b.bin) || textOrder(a.lot, b.lot)));

/** The rows of a posted count: those that differed are stored, and the others follow from the scans. */
function postedRows(count: Readonly<StockCount>, differences: readonly CountRow[]): CountRow[] {
  const scans = grouped(cntScans(count));
  const stored = grouped(differences);
  return inOrder(
    S.items.filter(({ id }) => scans.has(id) || stored.has(id)),
    (item) => {
      const counted = itemRows(item, count, { slots: [], units: [], scans: scans.get(item.id) ?? [], cost: 0 });
      const equal = counted.map((row): CountRow => ({ ...row, book: row.cnt, extra: [], diff: 0, val: 0 }));
      const rows = [...equal, ...(stored.get(item.id) ?? [])];
      return [...new Map(rows.map((row) => [joined(row.bin, row.lot), row])).values()];
    },
  );
}

/** The differences of a count, with the values of its adjustment once that is posted. */
function postedDifferences({ byBin, adj, differences = [] }: Readonly<StockCount>): CountRow[] {
  const posted = stockDoc(adj);
  if (!posted) return differences;
  const keyOf = ({ item, bin = '', lot = '' }: Pick<StockDocLine, 'item' | 'bin' | 'lot'>): string =>
    joined(item, byBin ? bin : '', lot);
  const values = new Map<string, number>();
  for (const line of posted.lines) values.set(keyOf(line), r2((values.get(keyOf(line)) ?? 0) + countedValue(line)));
  return differences.map((row) => ({ ...row, val: values.get(keyOf(row)) ?? 0 }));
}

/** The rows of a count by item, bin and lot. */
export function cntRows(count: Readonly<StockCount>, bookOf = warehouseBook): CountRow[] {
  if (count.differences) return postedRows(count, postedDifferences(count));
  const { slots, units, stock } = bookOf(count.wh);
  const scans = grouped(cntScans(count));
  const isCounted = (item: Readonly<Item>): boolean => {
    if (scans.has(item.id)) return true;
    const qty = stock.get(item.id)?.at.get(count.wh)?.qty ?? 0;
    return count.zero !== false && item.type === 'stock' && inScope(count, item) && Math.abs(qty) > SAME_QTY;
  };
  return inOrder(S.items.filter(isCounted), (item) =>
    itemRows(item, count, {
      slots: (slots.get(item.id) ?? []).filter(({ qty }) => Math.abs(qty) >= SAME_QTY),
      units: units.get(item.id) ?? [],
      scans: scans.get(item.id) ?? [],
      cost: averageOf(item, stock.get(item.id) ?? { qty: 0, value: 0 }),
    }),
  );
}

/** What the adjustment writes off because nobody has scanned the item: how many of them, and their value. */
export function unscanned(count: Readonly<StockCount>, rows: readonly CountRow[]): { items: number; value: number } {
  const scanned = new Set(cntScans(count).map(({ item }) => item));
  const missed = rows.filter(({ item, diff }) => diff < 0 && !scanned.has(item));
  return { items: new Set(missed.map(({ item }) => item)).size, value: -sum(missed, ({ val }) => val) };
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

/**
 * The lines of the adjustment that brings the books to what was counted. Goods that are missing in one place and found in
 * another come back at the value at which they go out: putting them on another shelf earns nothing.
 */
export function cntLines(rows: readonly CountRow[]): StockDocLine[] {
  const lines = rows.flatMap(adjustmentLines);
  const missing = new Map<string, number>();
  for (const { item, qty } of lines) if (qty < 0) missing.set(item, r4((missing.get(item) ?? 0) - qty));
  return lines.map((line) => {
    const qty = missing.get(line.item);
    return qty && line.qty > 0 ? { ...line, cost: r4(outValue(line.item, qty) / qty) } : line;
  });
}
