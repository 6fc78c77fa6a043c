import { S } from '../../kernel/state.ts';
import { joined, parted } from '../../ledger/books.ts';
import { item as itemById, sale, stockDoc } from '../../ledger/lookups.ts';
import { r2, r4, SAME_QTY, sum, sumQty } from '../../ledger/money.ts';
import { countedValue } from '../../ledger/posting/stock-entry.ts';
import type { Item, StockDocLine, StockMove } from '../../ledger/records.ts';
import { averageOf, presentCost } from '../../ledger/stock/issue-value.ts';
import { movesOf, outValue, stockMap } from '../../ledger/stock/stock.ts';
import { byCode, type SerialLocation, type SlotBalance, serialsAt, slotMap, textOrder } from '../tracking/slots.ts';
import type { CountRow, CountScan, StockCount } from './counts.rules.ts';

/** Compares what was counted with the books: as they are now, or as they were when the count was posted. */

/** The scans of a count, in the order in which they were made. */
export const cntScans = ({ id }: Readonly<StockCount>): CountScan[] => S.countScans.filter(({ cnt }) => cnt === id);

/** Whether an item belongs to a count. */
export const inScope = ({ cat }: Readonly<StockCount>, item: Readonly<Item>): boolean => !cat || (item.cat || 'GEN') === cat;

export const isOff = ({ diff, miss, extra }: CountRow): boolean => Math.abs(diff) > SAME_QTY || miss.length + extra.length > 0;

/** What is there of the counted goods now. */
export const countedNow = ({ cnt, moved = 0 }: CountRow): number => r4(cnt + moved);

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

/** Goods that have moved since a count began. */
interface Movement extends Pick<StockMove, 'item' | 'qty' | 'bin' | 'lot' | 'sns'> {
  at: string;
  /** Sold at the till: that is entered at once, while other documents may be entered later. */
  sold: boolean;
}

/** What has moved in the warehouse since a count began. Adjustments of counts correct the books and move nothing. */
function movementsSince({ wh, at: begun }: Readonly<StockCount>): Map<string, Movement[]> {
  const documents = new Map<string, Pick<Movement, 'at' | 'sold'>>();
  for (const { id, status, countId, created, invoiced, credited } of S.stockDocs) {
    const invoice = sale(invoiced ?? credited);
    const at = (invoice?.pos && invoice.issuedAt) || created;
    if (status === 'posted' && !countId && at > begun) documents.set(id, { at, sold: !!invoice?.pos });
  }
  const moves = documents.size ? S.moves.filter((move) => move.wh === wh && documents.has(move.doc)) : [];
  return grouped(moves.map((move) => ({ ...move, ...(documents.get(move.doc) as Pick<Movement, 'at' | 'sold'>) })));
}

/**
 * What has moved since the goods of a row were scanned. Documents may have been entered late, for goods that had moved before: they
 * only count as far as they explain the difference, and a receipt that would turn it into a larger one had come before.
 */
function movedSince({ cnt, book }: CountRow, movements: readonly Movement[]): number {
  const sold = Math.max(-cnt, sumQty(movements.filter((movement) => movement.sold)));
  const diff = r4(cnt + sold - book);
  let [before, left] = [diff, diff];
  for (const { qty } of movements.filter((movement) => !movement.sold).toReversed()) {
    before = r4(before + qty);
    const isReached = before * diff <= 0 && (qty < 0 || Math.abs(before) <= Math.abs(diff));
    if (isReached) left = 0;
    else if (Math.abs(before) < Math.abs(left)) left = before;
  }
  return r4(sold + left - diff);
}

/** What the books and the scans say of one item. */
interface Compared {
  slots: readonly SlotBalance[];
  units: readonly SerialLocation[];
  scans: readonly CountScan[];
  movements: readonly Movement[];
  cost: number;
}

function itemRows(item: Readonly<Item>, { byBin, at }: Readonly<StockCount>, compared: Compared): CountRow[] {
  const { slots, units, scans, movements, cost } = compared;
  const isSerial = item.track === 'serial';
  const rows = new Map<string, CountRow>();
  const keyOf = (place: { bin?: string; lot?: string }): string =>
    joined((byBin && place.bin) || '', (item.track === 'lot' && place.lot) || '');
  const rowOf = (place: { bin?: string; lot?: string }): CountRow => {
    const key = keyOf(place);
    const found = rows.get(key);
    if (found) return found;
    const [bin = '', lot = ''] = parted(key);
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
  const scanned = new Map<CountRow, { first: string; last: string }>();
  for (const scan of scans) {
    // Two people may have scanned the same unit at once.
    if (isSerial && counted.has(scan.sn ?? '')) continue;
    const row = rowOf(scan);
    row.cnt = r4(row.cnt + (Number(scan.qty) || 0));
    row.exp ||= scan.exp;
    scanned.set(row, { first: scanned.get(row)?.first ?? scan.at, last: scan.at });
    if (!isSerial || !scan.sn) continue;
    counted.add(scan.sn);
    if (!booked.has(scan.sn)) row.extra.push(scan.sn);
  }
  for (const unit of isSerial ? units : []) if (!counted.has(unit.sn)) rowOf(unit).miss.push(unit.sn);
  const movedUnits = new Set(isSerial ? movements.flatMap(({ sns = [] }) => sns) : []);
  const isHere = (sn: string): boolean => !movedUnits.has(sn);
  for (const [key, row] of rows) {
    if (isSerial) {
      const [miss, extra] = [row.miss.filter(isHere), row.extra.filter(isHere)];
      const moved = row.miss.length - miss.length - (row.extra.length - extra.length);
      Object.assign(row, { miss, extra, moved, diff: extra.length - miss.length });
    } else {
      const { first, last } = scanned.get(row) ?? { first: at, last: at };
      const moved = movements.filter((movement) => movement.at > first && keyOf(movement) === key);
      // Goods that lie in several places may have been sold from one that was still to be counted.
      row.moved = movedSince(
        row,
        moved.map((movement) => ({ ...movement, sold: movement.sold && movement.at > last })),
      );
      row.diff = r4(row.cnt + row.moved - row.book);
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
      const counted = itemRows(item, count, { slots: [], units: [], scans: scans.get(item.id) ?? [], movements: [], cost: 0 });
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
  const movements = movementsSince(count);
  const costOf = (item: Readonly<Item>): number => {
    const here = stock.get(item.id) ?? { qty: 0, value: 0 };
    // Goods that are found once all are sold cost what the last ones did.
    return averageOf(item, here) || presentCost(item, here, () => movesOf(item.id));
  };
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
      movements: movements.get(item.id) ?? [],
      cost: costOf(item),
    }),
  );
}

/** What the adjustment writes off because nobody has scanned the item, or the lot: how many items, and their value. */
export function unscanned(rows: readonly CountRow[]): { items: number; value: number } {
  const scanned = new Set(rows.flatMap(({ item, lot, cnt }) => (cnt > 0 ? joined(item, lot) : [])));
  const missed = rows.filter(({ item, lot, diff }) => diff < 0 && !scanned.has(joined(item, lot)));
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
