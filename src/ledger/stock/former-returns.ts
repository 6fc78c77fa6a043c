import { addSum, type Books, joined } from '../books.ts';
import { isReversal } from '../posting/reversal.ts';
import type { StockMove } from '../records.ts';
import { soldElsewhere } from '../rules/settlement-rules.ts';

/** Stock moves of returned goods name the delivery with which these had left. Those of earlier releases don't. */

/** Returns whose moves don't name their delivery, by document and item. The server looks them up, as it doesn't read all documents. */
export const UNNAMED = 'returns without delivery';
addSum(UNNAMED, {
  stockDocs: ({ id, creditNote, lines }) =>
    creditNote ? lines.filter(({ qty }) => qty > 0).map(({ item }) => [joined(id, item), 1]) : [],
  moves: ({ doc, item, dn }) => (dn && !isReversal(doc) ? [[joined(doc, item), -1]] : []),
});

/** The delivery of returned goods, if it is certain: that of their lines, or the one from which their invoice was made. */
function deliveryOf({ doc, item }: StockMove, books: Books): string | undefined {
  const { creditNote, lines = [] } = books.find('stockDocs', doc) ?? {};
  if (!creditNote) return undefined;
  const note = books.find('sales', creditNote);
  if (note && soldElsewhere(note, item, books)) return undefined;
  const invoice = books.find('sales', note?.orig ?? '');
  const [delivery, other] = new Set(lines.flatMap((line) => (line.item === item ? (line.dn ?? invoice?.dn ?? '') : [])));
  return other === undefined ? delivery : undefined;
}

/** The moves, in which all returns name their delivery as far as it is certain. `mayLackIt` says where to look. */
export function withDeliveries(
  moves: readonly StockMove[],
  books: Books,
  mayLackIt: (move: StockMove) => boolean = () => true,
): readonly StockMove[] {
  const found = new Map<StockMove, string>();
  for (const move of moves) {
    if (move.qty <= 0 || move.dn || isReversal(move.doc) || !mayLackIt(move)) continue;
    const delivery = deliveryOf(move, books);
    if (delivery) found.set(move, delivery);
  }
  return found.size ? moves.map((move) => (found.has(move) ? { ...move, dn: found.get(move) } : move)) : moves;
}
