import { r2 } from './money.ts';
import type { StockMove } from './records.ts';

/** First in, first out: an issue is valued at the cost of the oldest receipts that earlier issues have left. */

/** What follows the id of a cancelled document in the moves that reverse it. */
export const REVERSAL = ':x';

/** The moves without those of cancelled documents and their reversals. */
function standingMoves(moves: readonly StockMove[]): StockMove[] {
  const cancelled = new Set(
    moves.filter(({ doc }) => doc.endsWith(REVERSAL)).flatMap(({ doc }) => [doc, doc.slice(0, -REVERSAL.length)]),
  );
  return moves.filter(({ doc }) => !cancelled.has(doc));
}

/**
 * The value of an issue, from the moves of one item in the order in which they were recorded, without transfers.
 * What exceeds all receipts is valued at the average cost.
 */
export function fifoValue(moves: readonly StockMove[], qty: number, average: () => number): number {
  const standing = standingMoves(moves);
  let issued = standing.reduce((total, move) => total + Math.max(0, -move.qty), 0);
  let needed = qty;
  let value = 0;
  for (const layer of standing) {
    if (layer.qty <= 0) continue;
    if (issued >= layer.qty - 1e-9) {
      issued -= layer.qty;
      continue;
    }
    const taken = Math.min(layer.qty - issued, needed);
    issued = 0;
    value += (taken * layer.value) / layer.qty;
    needed -= taken;
    if (needed <= 1e-6) return r2(value);
  }
  return r2(value + needed * average());
}
