import { type AnyRecord, addSum, joined, type ListName, parted } from '../books.ts';
import { fmtQ, halfUnit, r2, SAME_QTY } from '../money.ts';
import { COLLECTIONS, collectionOf } from '../posting/collections.ts';
import { documentOf, isReversal, REVERSAL } from '../posting/reversal.ts';
import { comesIn } from '../posting/stock-entry.ts';
import type { StockDoc, StockDocLine, StockMove } from '../records.ts';
import { addBookRule } from './book-rules.ts';
import { addUnique } from './unique-keys.ts';

/** Stock doesn't fall below zero, and stock moves match the stock documents. */

/** The value that may remain without quantity, from rounding, when a document is cancelled while others issue its goods. */
export const VALUE_ROUNDING = 0.05;

addSum('on hand', { moves: ({ item, wh, qty }) => [[joined(item, wh), qty]] });
addSum('quantity', { moves: ({ item, qty }) => [[item, qty]] });
addSum('value', { moves: ({ item, value }) => [[item, value]] });
/** The moves of an item in a warehouse, without those of cancelled documents. */
addSum('moved', { moves: ({ doc, item, wh }) => [[joined(item, wh), isReversal(doc) ? -1 : 1]] });

addBookRule('on hand', {
  whilePosted: true,
  touches: { moves: ({ item, wh }) => [joined(item, wh)] },
  check(key, books) {
    const qty = books.sum('on hand', key);
    if (qty >= -SAME_QTY) return undefined;
    const [itemId = '', whId = ''] = parted(key);
    const [item, wh] = [books.find('items', itemId), books.find('warehouses', whId)];
    return {
      ar: `الرصيد غير كافٍ للصنف ${item?.ar || itemId} في ${wh?.ar || whId}: ينقص ${fmtQ(-qty)}`,
      en: `Insufficient stock for ${item?.en || itemId} in ${wh?.en || whId}: short by ${fmtQ(-qty)}`,
      by: -qty,
    };
  },
});

addUnique(
  'opening stock',
  {
    stockDocs: ({ opening, status, wh, lines }) =>
      opening && status !== 'cancelled' ? [...new Set(lines.map(({ item }) => joined(item, wh)))] : [],
  },
  (key, books) => {
    const [itemId = '', whId = ''] = parted(key);
    const [item, wh] = [books.find('items', itemId), books.find('warehouses', whId)];
    return {
      ar: `استُورد المخزون الافتتاحي للصنف ${item?.ar} في ${wh?.ar} من جهاز آخر في الوقت نفسه. استورد ملفك مرة أخرى لما بقي منه`,
      en: `The opening stock of ${item?.en || item?.ar} in ${wh?.en} was imported on another device at the same time. Import your file again for the rest`,
    };
  },
);

addBookRule('stock value', {
  touches: { moves: ({ item }) => [item] },
  check(id, books) {
    const value = books.sum('value', id);
    const by = books.sum('quantity', id) > SAME_QTY ? -value : Math.abs(value);
    if (by <= VALUE_ROUNDING) return undefined;
    const item = books.find('items', id);
    return {
      ar: `تحرّك الصنف ${item?.ar || id} من جهاز آخر في الوقت نفسه فتغيّرت قيمة مخزونه. أعد العملية`,
      en: `${item?.en || id} was moved on another device at the same moment, which has changed its stock value. Do it again`,
      by,
    };
  },
});

addBookRule('stock item', {
  touches: { items: ({ id }) => [id], moves: ({ item }) => [item] },
  check(id, books) {
    const item = books.find('items', id);
    const by = Math.abs(books.sum('quantity', id));
    if (item?.type !== 'service' || by <= SAME_QTY) return undefined;
    return {
      ar: `الصنف ${item.ar} له رصيد، فلا يكون خدمة`,
      en: `${item.en || item.ar} is in stock, so it can't be a service`,
      by,
    };
  },
});

/** Where and when a document moves an item. A cancellation has a date of its own. */
const placeOf = ({ doc, item, wh, date }: Pick<StockMove, 'doc' | 'item' | 'wh' | 'date'>): string =>
  joined(doc, item, wh, isReversal(doc) ? '' : date);

/** Reads the moves that the records of a list imply, with their reversal if the record is cancelled. */
function impliedMoves(list: string): ((record: AnyRecord) => Omit<StockMove, 'id'>[]) | undefined {
  const movesOf = collectionOf(list)?.moves;
  return (
    movesOf &&
    ((record) => {
      const [doc, date] = [String(record['id']), String(record['date'])];
      const moves = movesOf(record as never).map((move) => ({ ...move, doc, date }));
      if (record['status'] !== 'cancelled') return moves;
      return [...moves, ...moves.map((move) => ({ ...move, doc: doc + REVERSAL, qty: -move.qty, value: -move.value }))];
    })
  );
}

/** Expected less actual moves by document, item, warehouse and date. Must be zero. */
const unmoved =
  (of: 'qty' | 'value') =>
  (list: string): ((record: AnyRecord) => [key: string, amount: number][]) | undefined => {
    if (list === 'moves') return (record) => [[placeOf(record as unknown as StockMove), -Number(record[of])]];
    const implied = impliedMoves(list);
    return implied && ((record) => implied(record).map((move) => [placeOf(move), move[of]]));
  };
addSum('unmoved quantity', unmoved('qty'));
addSum('unmoved value', unmoved('value'));

addBookRule('stock', {
  touches(list) {
    if (list === 'moves') return (record) => [placeOf(record as unknown as StockMove)];
    const implied = impliedMoves(list);
    return implied && ((record) => implied(record).map(placeOf));
  },
  check(key, books) {
    const by = Math.max(Math.abs(books.sum('unmoved quantity', key)), Math.abs(books.sum('unmoved value', key)));
    if (by < SAME_QTY) return undefined;
    const [moved = ''] = parted(key);
    const id = documentOf(moved);
    const documents = COLLECTIONS.flatMap(({ name, moves }) => (moves && books.find(name as ListName, id)) || []);
    const { no = '', status } = (documents[0] ?? {}) as { no?: string; status?: string };
    // Where goods have a value, two people who cancel a document reverse one entry.
    if (isReversal(moved) && status === 'cancelled')
      return { ar: `سبق إلغاء المستند ${no}`, en: `${no} has already been cancelled`, by };
    return { ar: `حركات المخزون لا تطابق المستند ${no}`, en: `Stock moves do not match document ${no}`, by };
  },
});

/** How far the value of a receipt may be from that of its bill: unit costs are rounded to four places. */
export const roundingIn = ({ lines }: Pick<StockDoc, 'lines'>): number =>
  lines.reduce((total, { qty }) => total + qty * 0.00005 + 2 * halfUnit(), 0);

/**
 * How far the value of a received line may be from its quantity and unit cost. A receipt takes over the total of its bill, and
 * keeps it when the bill is cancelled.
 */
const roundingOn = (d: Readonly<StockDoc>, line: StockDocLine): number =>
  d.kind === 'grn' && line === d.lines.at(-1) ? roundingIn(d) : halfUnit();

/** Only adjustments take goods out with a negative quantity, and what comes in has the value of its unit cost. */
function isSound(d: Readonly<StockDoc>, line: StockDocLine): boolean {
  const { qty, cost = 0, value = 0 } = line;
  if (!qty) return d.kind === 'adj';
  if (value < 0 || (qty < 0 && d.kind !== 'adj')) return false;
  return !comesIn(d, line) || Math.abs(value - r2(qty * cost)) <= roundingOn(d, line);
}

addBookRule('stock line', {
  touches: { stockDocs: ({ id }) => [id] },
  check(id, books) {
    const d = books.find('stockDocs', id);
    if (!d || d.lines.every((line) => isSound(d, line))) return undefined;
    return {
      ar: `كميات المستند ${d.no} أو قيمها غير صالحة`,
      en: `Document ${d.no} has a wrong quantity or value`,
    };
  },
});
