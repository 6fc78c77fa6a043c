import { readOnce } from '../../kernel/read-once.ts';
import { S } from '../../kernel/state.ts';
import { billBalAsOf, saleBalAsOf, settledAsOf } from '../balances/past-balances.ts';
import { halfUnit } from '../money.ts';
import type { Bill, Sale } from '../records.ts';

/** A document that is not paid in full, with its balance. */
export type Open<T extends Sale | Bill> = readonly [document: Readonly<T>, balance: number];

/** Later than all dates in the books. */
const AFTER_ALL = '~';

function open<T extends Sale | Bill>(documents: readonly T[], balanceOf: (document: T) => number): readonly Open<T>[] {
  const found: Open<T>[] = [];
  for (const document of documents) {
    const balance = balanceOf(document);
    if (balance > halfUnit()) found.push([document, balance]);
  }
  return found;
}

/** All open invoices, from one pass over the books. */
export const openInvoices = readOnce(() => {
  const settled = settledAsOf(AFTER_ALL);
  return open(S.sales, (sale) => saleBalAsOf(sale, AFTER_ALL, settled));
});

/** All open bills. */
export const openBills = readOnce(() => {
  const settled = settledAsOf(AFTER_ALL);
  return open(S.bills, (bill) => billBalAsOf(bill, AFTER_ALL, settled));
});
