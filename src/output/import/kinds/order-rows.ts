import { sum } from '../../../ledger/money.ts';
import type { FileRow } from '../file/import-rows.ts';

/** Orders whose products stand in a row each. Some stores write the number of the order, or what all rows share, only once. */

/** The rows of each order, by the first of them. */
export function ordersIn(rows: readonly FileRow[]): ReadonlyMap<FileRow, readonly FileRow[]> {
  const orders = new Map<FileRow, FileRow[]>();
  const byNumber = new Map<string, FileRow[]>();
  let order: FileRow[] | undefined;
  for (const row of rows) {
    const number = row.text('order');
    if (number || row.text('date')) order = byNumber.get(number);
    // Another order may have the same number by mistake.
    const isSame = (key: string): boolean => !row.text(key) || row.text(key) === order?.[0]?.text(key);
    if (!order || !['date', 'name', 'phone'].every(isSame)) {
      order = [];
      orders.set(row, order);
      if (number && !byNumber.has(number)) byNumber.set(number, order);
    }
    order.push(row);
  }
  return orders;
}

/** Reads an amount of an order. The file has one for each product if they differ anywhere, else that of the order again and again. */
export function amountReader(
  orders: readonly (readonly FileRow[])[],
): (order: readonly FileRow[], key: string) => number | undefined {
  const isOfProducts = (key: string): boolean =>
    orders.some((order) => new Set(order.flatMap((row) => row.text(key) || [])).size > 1);
  const ofProducts = ['total', 'net', 'tax', 'refund'].filter(isOfProducts);
  return (order, key) => {
    const amounts = order.flatMap((row) => row.amount(key) ?? []);
    return amounts.length && ofProducts.includes(key) ? sum(amounts) : amounts[0];
  };
}
