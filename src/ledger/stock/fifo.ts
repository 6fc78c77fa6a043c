import { r2 } from '../money.ts';
import { documentOf } from '../posting/reversal.ts';
import type { StockMove } from '../records.ts';

/** The quantity and value of an item in stock. */
export interface OnHand {
  qty: number;
  value: number;
}

/** First in, first out: an issue is valued at the cost of the oldest units on hand. */

const NOTHING = 1e-6;

/**
 * The moves without those of transfers and cancelled documents, which add up to nothing. Cancelled landed costs and their
 * reversals are kept, as issues in between were valued with a part of them.
 */
function standingMoves(moves: readonly StockMove[]): StockMove[] {
  const sums = new Map<string, OnHand>();
  for (const { doc, qty, value } of moves) {
    const total = sums.get(documentOf(doc)) ?? { qty: 0, value: 0 };
    sums.set(documentOf(doc), { qty: total.qty + qty, value: total.value + value });
  }
  return moves.filter(({ doc, receipt }) => {
    const { qty, value } = sums.get(documentOf(doc)) as OnHand;
    return receipt || Math.abs(qty) > NOTHING || Math.abs(value) > NOTHING;
  });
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
 * The value of an issue, from the moves of one item in the order in which they were recorded.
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
