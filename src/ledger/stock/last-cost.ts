import { bill, stockDoc } from '../lookups.ts';
import { r4, sum, sumQty } from '../money.ts';
import { lineCalc } from '../posting/lines.ts';
import { goodsOf } from './awaited-goods.ts';
import { avgCost, itemQty, movesOf } from './stock.ts';

/**
 * What was paid for each unit of an item that came in with a document: by its bill, or else as it was received. Bill and
 * receipts may differ by what was weighed, broken or free. With half or twice the quantity, one of them may count cartons.
 */
function paidWith(document: string, id: string): number {
  const receipt = stockDoc(document);
  if (receipt?.status !== 'posted' || !(receipt.kind === 'grn' || receipt.opening)) return 0;
  const ofItem = ({ item }: { item?: string }): boolean => item === id;
  const owner = bill(receipt.billed);
  const billed = owner?.lines.filter(ofItem) ?? [];
  const received = owner ? goodsOf(owner.id).flatMap(({ lines }) => lines.filter(ofItem)) : [];
  const [charged, came] = [sumQty(billed), sumQty(received)];
  if (charged > came / 2 && charged < came * 2) return r4(sum(billed, (line) => lineCalc(line).net) / charged);
  return receipt.lines.findLast(ofItem)?.cost ?? 0;
}

/** What was last paid for each unit of an item. Free samples don't count. */
export function lastCost(id: string): number | undefined {
  const last = movesOf(id).findLast(({ doc, qty }) => qty > 0 && paidWith(doc, id) > 0);
  return last && paidWith(last.doc, id);
}

/** What a unit of an item has cost so far: the average of those in stock, or more if the last ones did. Free ones lower the average. */
export const usualCost = (id: string): number => Math.max(itemQty(id) > 0 ? avgCost(id) : 0, lastCost(id) ?? 0);
