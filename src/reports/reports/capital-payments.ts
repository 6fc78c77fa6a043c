import { S } from '../../kernel/state.ts';
import { r2 } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import type { JournalEntry } from '../../ledger/records.ts';

/**
 * The capital part of each supplier payment, by entry id: the share of the asset lines in the bills that it pays.
 * Reversals carry the negative amount. Computed for all entries at once, because callers look up many.
 */
export function capitalParts(): ReadonlyMap<string, number> {
  const shares = new Map<string, number>();
  for (const bill of S.bills) {
    const assetLines = bill.lines.filter((line) => line.asset);
    const { total } = docTotals(bill);
    if (assetLines.length && total) shares.set(bill.id, docTotals({ lines: assetLines }).total / total);
  }
  const parts = new Map<string, number>();
  if (!shares.size) return parts;
  const vouchers = new Map<string, number>();
  for (const { id, kind, alloc = [] } of S.vouchers)
    if (kind === 'pay') vouchers.set(id, r2(alloc.reduce((total, { doc, amt }) => total + amt * (shares.get(doc) ?? 0), 0)));
  const reversals: JournalEntry[] = [];
  for (const entry of S.entries) {
    if (entry.reversalOf) reversals.push(entry);
    const part = entry.src?.t === 'voucher' && vouchers.get(entry.src.id ?? '');
    if (part) parts.set(entry.id, part);
  }
  for (const { id, reversalOf = '' } of reversals) {
    const part = parts.get(reversalOf);
    if (part) parts.set(id, -part);
  }
  return parts;
}
