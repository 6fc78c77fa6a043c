import { sum } from '../../../ledger/money.ts';
import type { FileRow } from '../file/import-rows.ts';

/** Orders whose products stand in a row each. Some stores write the number of the order, or what all rows share, only once. */

export type OrderRows = readonly [FileRow, ...FileRow[]];

/** The rows of each order, by the first of them. */
export function ordersIn(rows: readonly FileRow[]): ReadonlyMap<FileRow, OrderRows> {
  const orders = new Map<FileRow, [FileRow, ...FileRow[]]>();
  const byNumber = new Map<string, [FileRow, ...FileRow[]]>();
  let above: [FileRow, ...FileRow[]] | undefined;
  for (const row of rows) {
    const number = row.text('order');
    const order = number ? byNumber.get(number) : row.text('date') ? undefined : above;
    // Another order may have the same number by mistake.
    const isSame = (key: string): boolean => !row.text(key) || row.text(key) === order?.[0].text(key);
    if (order && ['date', 'name', 'phone'].every(isSame)) {
      order.push(row);
      above = order;
      continue;
    }
    above = [row];
    orders.set(row, above);
    if (!order) byNumber.set(number, above);
  }
  return orders;
}

export const textIn = (rows: OrderRows, key: string): string => rows.find((row) => row.text(key))?.text(key) ?? '';

/** Reads an amount of an order. The file has one for each product if they differ anywhere, else that of the order again and again. */
export function amountReader(orders: readonly OrderRows[]): (rows: OrderRows, key: string) => number | undefined {
  const isOfProducts = new Map<string, boolean>();
  return (rows, key) => {
    const texts = (order: OrderRows): Set<string> => new Set(order.flatMap((row) => row.text(key) || []));
    if (!isOfProducts.has(key))
      isOfProducts.set(
        key,
        orders.some((order) => texts(order).size > 1),
      );
    const amounts = rows.flatMap((row) => row.amount(key) ?? []);
    return isOfProducts.get(key) && amounts.length ? sum(amounts) : amounts[0];
  };
}
