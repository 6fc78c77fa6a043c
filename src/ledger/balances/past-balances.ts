import { readOnce } from '../../kernel/read-once.ts';
import { S } from '../../kernel/state.ts';
import { r2 } from '../money.ts';
import { docTotals } from '../posting/lines.ts';
import type { Bill, Sale } from '../records.ts';

/** The open balances of invoices and bills at the end of a past day. */

/** Settlements up to a date by document id, and reversal dates by entry id. Computed once for all documents. */
export interface SettledAsOf {
  amounts: Map<string, number>;
  reversals: Map<string, string>;
}

export const settledAsOf = readOnce((asOf: string): SettledAsOf => {
  const amounts = new Map<string, number>();
  const add = (id: string, amount: number): unknown => amounts.set(id, (amounts.get(id) ?? 0) + amount);
  const reversals = new Map<string, string>();
  for (const entry of S.entries) if (entry.reversalOf) reversals.set(entry.reversalOf, entry.date);
  for (const { date, status, je, alloc = [] } of S.vouchers) {
    // A voucher cancelled after this date still counted on it.
    const counts = status === 'posted' || (status === 'cancelled' && (reversals.get(je) ?? '') > asOf);
    if (date <= asOf && counts) for (const part of alloc) add(part.doc, part.amt);
  }
  for (const sale of S.sales)
    if (sale.kind === 'cn' && sale.status === 'issued' && sale.date <= asOf && sale.orig) add(sale.orig, docTotals(sale).total);
  return { amounts, reversals };
});

/** The open balance of an invoice at the end of a date. */
export const saleBalAsOf = (sale: Readonly<Sale>, asOf: string, settled: SettledAsOf = settledAsOf(asOf)): number =>
  sale.kind === 'inv' && sale.status === 'issued' && sale.date <= asOf
    ? r2(docTotals(sale).total - (settled.amounts.get(sale.id) ?? 0))
    : 0;

/** The open balance of a supplier bill at the end of a date. */
export const billBalAsOf = (bill: Readonly<Bill>, asOf: string, settled: SettledAsOf = settledAsOf(asOf)): number =>
  bill.status === 'draft' ||
  bill.date > asOf ||
  (bill.status === 'void' && (settled.reversals.get(bill.je ?? '') ?? asOf) <= asOf)
    ? 0
    : r2(docTotals(bill).total - (bill.wht ?? 0) - (settled.amounts.get(bill.id) ?? 0));
