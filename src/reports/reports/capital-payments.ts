import { S } from '../../kernel/state.ts';
import { entry, voucher } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import type { JournalEntry } from '../../ledger/records.ts';

/**
 * Returns a function that gives the capital part of an entry when it is a supplier payment: the share of the asset lines
 * in the bills that it pays, also in advance. Reversals have the negative amount.
 */
export function capitalParts(): (posted: Readonly<JournalEntry>) => number {
  const shares = new Map<string, number>();
  for (const bill of S.bills) {
    const assetLines = bill.lines.filter((line) => line.asset);
    const total = assetLines.length && docTotals(bill).total;
    if (total) shares.set(bill.id, docTotals({ lines: assetLines }).total / total);
  }
  // The capital part of what was paid in advance, by its payment.
  const advances = new Map<string, number>();
  for (const { from, doc, amt, until } of S.offsets)
    if (!until) advances.set(from, (advances.get(from) ?? 0) + amt * (shares.get(doc) ?? 0));
  return ({ src, reversalOf }) => {
    const source = entry(reversalOf)?.src ?? src;
    const payment = source?.t === 'voucher' ? voucher(source.id) : undefined;
    const paid = sum(payment?.alloc ?? [], ({ doc, amt }) => amt * (shares.get(doc) ?? 0));
    const part = payment?.kind === 'pay' ? paid + (advances.get(payment.id) ?? 0) : 0;
    return reversalOf ? -part : part;
  };
}
