import { r2 } from '../money.ts';
import { documentOf, isReversal } from '../posting/reversal.ts';
import type { StockMove } from '../records.ts';

/** First in, first out: an issue is valued at the cost of the oldest units on hand. */

/**
 * The moves without those of cancelled documents and their reversals. Cancelled landed costs and their reversals are
 * kept, as issues in between were valued with a part of them.
 */
function standingMoves(moves: readonly StockMove[]): StockMove[] {
  const cancelled = new Set(moves.filter(({ doc }) => isReversal(doc)).flatMap(({ doc }) => [doc, documentOf(doc)]));
  return moves.filter(({ doc, receipt }) => receipt || !cancelled.has(doc));
}

/** A range of an item's units, counted in the order received, and what these units cost together. */
interface UnitCost {
  receipt: string;
  from: number;
  to: number;
  value: number;
}

/** The units of a receipt that are still on hand; when all are issued, all units on hand. */
function unitsLeft(receipt: string, costs: readonly UnitCost[], issued: number, received: number): [from: number, to: number] {
  const left = costs.filter((cost) => cost.receipt === receipt && cost.to - issued > 1e-6);
  return [Math.max(issued, left[0]?.from ?? 0), left.at(-1)?.to ?? received];
}

/**
 * The value of an issue, from the moves of one item in the order in which they were recorded, without transfers.
 * Landed costs are part of the cost of their receipt's units. Units beyond all receipts are valued at the average cost.
 */
export function fifoValue(moves: readonly StockMove[], qty: number, average: () => number): number {
  const costs: UnitCost[] = [];
  let received = 0;
  let issued = 0;
  for (const { doc, qty, value, receipt } of standingMoves(moves)) {
    if (qty > 0) {
      costs.push({ receipt: doc, from: received, to: received + qty, value });
      received += qty;
    } else if (qty < 0) issued -= qty;
    else if (receipt) {
      const [from, to] = unitsLeft(receipt, costs, issued, received);
      if (to > from) costs.push({ receipt: '', from, to, value });
    }
  }
  const last = issued + qty;
  const value = costs.reduce((total, cost) => {
    const taken = Math.min(cost.to, last) - Math.max(cost.from, issued);
    return taken > 0 ? total + (taken * cost.value) / (cost.to - cost.from) : total;
  }, 0);
  const missing = last - Math.max(received, issued);
  return r2(missing > 1e-6 ? value + missing * average() : value);
}
