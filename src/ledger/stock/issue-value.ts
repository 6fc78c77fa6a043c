import { S } from '../../kernel/state.ts';
import { r2, r4, SAME_QTY } from '../money.ts';
import { isReversal } from '../posting/reversal.ts';
import type { Item, StockMove } from '../records.ts';
import { VALUE_ROUNDING } from '../rules/stock-rules.ts';
import { type CostDifference, type OnHand, Units } from './units.ts';

/** What goods cost when they leave: at the moving average, or first in, first out when the company has chosen that. */

/** The average unit cost of the stock on hand; without stock, the item's standard cost. */
export const averageOf = (item: Pick<Item, 'cost'> | undefined, { qty, value }: OnHand): number =>
  qty > SAME_QTY ? r4(value / qty) : Number(item?.cost) || 0;

/**
 * The present cost of a unit that comes back without its delivery: the average of those in stock or, once all are sold, what the last
 * ones had cost. `moves` gives those of the item.
 */
export function presentCost(item: Pick<Item, 'cost'> | undefined, stock: OnHand, moves: () => readonly StockMove[]): number {
  const last = stock.qty > SAME_QTY ? undefined : moves().findLast(({ doc, qty }) => qty < 0 && !isReversal(doc));
  return last ? r4(last.value / last.qty) : averageOf(item, stock);
}

/**
 * The value of an issue from the stock on hand. `moves` gives those of the item. The last units take the whole remaining
 * value, and no issue takes more than that, as the average cost is rounded. First in, first out, can give more than the
 * value on hand; then the average cost is used.
 */
export function issueValue(
  item: Pick<Item, 'cost'> | undefined,
  stock: OnHand,
  qty: number,
  moves: () => readonly StockMove[],
): number {
  if (Math.abs(stock.qty - qty) <= SAME_QTY) return stock.value;
  const average = (): number => averageOf(item, stock);
  const isWithinStock = (value: number): boolean => qty > stock.qty || (value >= 0 && value <= stock.value);
  const byFifo = S.settings.costing === 'fifo' ? new Units(moves(), 'fifo').costOfOldest(qty, average) : undefined;
  if (byFifo !== undefined && isWithinStock(byFifo)) return byFifo;
  const value = r2(average() * qty);
  return qty < stock.qty ? Math.min(value, stock.value) : value;
}

/**
 * The value to add after a cancellation: import costs that are missing, and what an item lacks that has value without quantity, or
 * a negative value. Remaining stock is then worth the average of before, with its own import costs.
 */
export function valueToAdd({ qty, value }: OnHand, average: number, { missing, before, after }: CostDifference): number {
  const added = Math.abs(missing) > VALUE_ROUNDING ? r2(missing) : 0;
  if (qty > SAME_QTY && value + added >= Math.max(0, qty * after - VALUE_ROUNDING)) return added;
  return r2((qty > SAME_QTY ? qty * Math.max(0, average - before + after) : 0) - value);
}
