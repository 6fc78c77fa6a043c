import { bill, stockDoc } from '../lookups.ts';
import { r4, sum, sumQty } from '../money.ts';
import { lineCalc } from '../posting/lines.ts';
import { movesOf } from './stock.ts';

/** What was paid for each unit of an item that came in with a document: by its bill, or else as it was received. */
function paidWith(document: string, id: string): number {
  const receipt = stockDoc(document);
  if (receipt?.status !== 'posted' || !(receipt.kind === 'grn' || receipt.opening)) return 0;
  const billed = bill(receipt.billed)?.lines.filter(({ item }) => item === id) ?? [];
  if (billed.length) return r4(sum(billed, (line) => lineCalc(line).net) / sumQty(billed));
  return receipt.lines.findLast(({ item }) => item === id)?.cost ?? 0;
}

/** What was last paid for each unit of an item. Free samples don't count. */
export function lastCost(id: string): number | undefined {
  const last = movesOf(id).findLast(({ doc, qty }) => qty > 0 && paidWith(doc, id) > 0);
  return last && paidWith(last.doc, id);
}
