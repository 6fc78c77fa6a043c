import { bill, sale } from '../lookups.ts';
import { r2, sum } from '../money.ts';
import type { Bill, Sale, Voucher } from '../records.ts';
import { billBalance } from './bills.ts';
import { settledBy } from './exchange.ts';
import { saleBalance } from './sales.ts';
import { appliedTo } from './settled.ts';
import { openDocsFor } from './vouchers.ts';

/** Applies the amount of a receipt or a payment to the open documents of its party. */

export interface OpenDocument {
  document: Readonly<Sale | Bill>;
  balance: number;
}

/**
 * The open documents of a party, oldest first. The balances are those before the voucher that is being edited, so
 * documents that it has settled are included.
 */
export function openDocuments(party: string, kind: Voucher['kind'], edited?: Readonly<Voucher>): OpenDocument[] {
  const receipt = kind === 'rcpt';
  const open: Readonly<Sale | Bill>[] = openDocsFor(party, kind);
  for (const { doc: id } of (edited?.ct === party && edited.alloc) || []) {
    const closed = receipt ? sale(id) : bill(id);
    if (closed && !open.includes(closed)) open.push(closed);
  }
  return open
    .sort((a, b) => (a.date < b.date ? -1 : a.date > b.date ? 1 : 0))
    .map((document) => {
      const balance = receipt ? saleBalance(document as Sale) : billBalance(document as Bill);
      return { document, balance: r2(balance + appliedTo(document.id, edited)) };
    });
}

/** Applies an amount to open documents in their order: how much each one gets, by its id. */
export function applyInOrder(open: readonly OpenDocument[], amount: number): Map<string, number> {
  const applied = new Map<string, number>();
  let left = amount;
  for (const { document, balance } of open) {
    const { cleared, used } = settledBy(left, document, balance);
    if (cleared <= 0) continue;
    applied.set(document.id, cleared);
    left = r2(left - used);
  }
  return applied;
}

/** The part of a voucher that isn't applied to documents and stays on the account of its party. */
export const advanceOf = (voucher: Readonly<Voucher>): number =>
  voucher.ct ? r2(voucher.amount + (voucher.fxAdj ?? 0) - sum(voucher.alloc ?? [], (part) => part.amt)) : 0;
