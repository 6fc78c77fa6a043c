import { addSum, joined, parted } from '../books.ts';
import { fmtQ, SAME_QTY } from '../money.ts';
import { EXEMPT } from '../posting/collections.ts';
import { documentOf, REVERSAL } from '../posting/reversal.ts';
import { comesIn } from '../posting/stock-entry.ts';
import type { StockDoc, StockMove } from '../records.ts';
import { addBookRule } from './book-rules.ts';

/** Stock doesn't fall below zero, and stock moves match the stock documents. */

/** The value that may remain without quantity, from rounding, when a document is cancelled while others issue its goods. */
const ROUNDING = 0.05;

addSum('on hand', { moves: ({ item, wh, qty }) => [[joined(item, wh), qty]] });
addSum('quantity', { moves: ({ item, qty }) => [[item, qty]] });
addSum('value', { moves: ({ item, value }) => [[item, value]] });

addBookRule('on hand', {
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

addBookRule('stock value', {
  touches: { moves: ({ item }) => [item] },
  check(id, books) {
    const value = books.sum('value', id);
    const by = books.sum('quantity', id) > SAME_QTY ? -value : Math.abs(value);
    if (by <= ROUNDING) return undefined;
    const item = books.find('items', id);
    return {
      ar: `حرّك مستخدم آخر الصنف ${item?.ar || id} في الوقت نفسه فتغيّرت قيمة مخزونه. أعد العملية`,
      en: `Another user has moved ${item?.en || id} at the same moment, which has changed its stock value. Do it again`,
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

/** The moves that belong to a document, with their reversal if it is cancelled. */
function* movesOf(d: Readonly<StockDoc>): Generator<Pick<StockMove, 'doc' | 'item' | 'wh' | 'qty' | 'value'>> {
  for (const { item, qty, value = 0 } of d.lines) {
    const sign = comesIn(d, { qty }) ? 1 : -1;
    const move = { doc: d.id, item, wh: d.wh, qty: sign * Math.abs(qty), value: sign * value };
    const moves = d.kind === 'trn' ? [move, { ...move, wh: d.wh2 ?? '', qty: -move.qty, value: -move.value }] : [move];
    yield* moves;
    if (d.status === 'cancelled')
      for (const move of moves) yield { ...move, doc: d.id + REVERSAL, qty: -move.qty, value: -move.value };
  }
}

const placeOf = ({ doc, item, wh }: Pick<StockMove, 'doc' | 'item' | 'wh'>): string => joined(doc, item, wh);

/** Expected less actual moves by document, item and warehouse. Must be zero. */
addSum('unmoved quantity', {
  *stockDocs(d) {
    for (const move of movesOf(d)) yield [placeOf(move), move.qty];
  },
  moves: (move) => [[placeOf(move), -move.qty]],
});
addSum('unmoved value', {
  *stockDocs(d) {
    for (const move of movesOf(d)) yield [placeOf(move), move.value];
  },
  moves: (move) => [[placeOf(move), -move.value]],
});

addBookRule('stock', {
  touches: {
    stockDocs: (d) => [...movesOf(d)].map(placeOf),
    moves: (move) => [placeOf(move)],
  },
  check(key, books) {
    const by = Math.max(Math.abs(books.sum('unmoved quantity', key)), Math.abs(books.sum('unmoved value', key)));
    if (by < SAME_QTY) return undefined;
    const [doc = ''] = parted(key);
    // Moves of other documents, such as landed costs, are not checked here.
    const d = books.find('stockDocs', documentOf(doc));
    return d && { ar: `حركات المخزون لا تطابق المستند ${d.no}`, en: `Stock moves do not match document ${d.no}`, by };
  },
});

// A cancellation leaves differences of value, which are settled without an approval: they give value to goods that have
// none, or take it from an item of which nothing is left.
EXEMPT.push((list, record, books) => {
  const { kind, lines } = record as unknown as StockDoc;
  return (
    list === 'stockDocs' &&
    kind === 'adj' &&
    lines.every(
      ({ item, qty, value = 0 }) =>
        !qty && (books.sum('quantity', item) <= SAME_QTY || (value < 0 && books.sum('value', item) + value < 0)),
    )
  );
});
