import { S } from '../kernel/state.ts';
import { docTotals } from '../ledger/lines.ts';
import { r2 } from '../ledger/money.ts';
import type { JournalEntry } from '../ledger/records.ts';

/**
 * What payments to suppliers have paid for fixed assets, by entry: of each bill that was paid, the
 * share of its asset lines. The reversal of a payment takes it back. One pass, read many times.
 */
export function capitalParts(): ReadonlyMap<string, number> {
  const shares = new Map<string, number>();
  for (const d of S.bills) {
    const bought = d.lines.filter((line) => line.asset);
    const { total } = docTotals(d);
    if (bought.length && total) shares.set(d.id, docTotals({ lines: bought }).total / total);
  }
  const parts = new Map<string, number>();
  if (!shares.size) return parts;
  const vouchers = new Map<string, number>();
  for (const { id, kind, alloc = [] } of S.vouchers)
    if (kind === 'pay') vouchers.set(id, r2(alloc.reduce((total, { doc, amt }) => total + amt * (shares.get(doc) ?? 0), 0)));
  const reversals: JournalEntry[] = [];
  for (const one of S.entries) {
    if (one.reversalOf) reversals.push(one);
    const part = one.src?.t === 'voucher' && vouchers.get(one.src.id ?? '');
    if (part) parts.set(one.id, part);
  }
  for (const { id, reversalOf = '' } of reversals) {
    const part = parts.get(reversalOf);
    if (part) parts.set(id, -part);
  }
  return parts;
}
