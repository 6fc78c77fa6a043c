import { bill, sale } from '../lookups.ts';
import { r2, sum } from '../money.ts';
import type { Bill, Sale, Voucher } from '../records.ts';
import { billBalance } from './bills.ts';
import { saleBalance } from './sales.ts';
import { settled } from './settled.ts';
import { openDocsFor } from './vouchers.ts';

/** How the amount of a receipt or a payment is applied to the documents of its party. */

export interface OpenDocument {
  document: Readonly<Sale | Bill>;
  balance: number;
}

/** What a voucher applies to a document. */
export const appliedTo = (document: string, voucher: Readonly<Voucher> | undefined): number =>
  sum(voucher?.alloc ?? [], (part) => (part.doc === document ? part.amt : 0));

/**
 * The documents of a party that wait for money, oldest first. The balances are those before the voucher
 * that is being edited, so a document that it has closed is among them.
 */
export function openDocuments(party: string, kind: Voucher['kind'], edited?: Readonly<Voucher>): OpenDocument[] {
  const paid = settled();
  const receipt = kind === 'rcpt';
  const open: Readonly<Sale | Bill>[] = openDocsFor(party, kind, paid);
  for (const { doc: id } of (edited?.ct === party && edited.alloc) || []) {
    const closed = receipt ? sale(id) : bill(id);
    if (closed && !open.includes(closed)) open.push(closed);
  }
  return open
    .sort((a, b) => (a.date < b.date ? -1 : a.date > b.date ? 1 : 0))
    .map((document) => {
      const balance = receipt ? saleBalance(document as Sale, paid) : billBalance(document as Bill, paid);
      return { document, balance: r2(balance + appliedTo(document.id, edited)) };
    });
}

/** Applies an amount to open documents in their order: how much each one gets, by its id. */
export function applyInOrder(open: readonly OpenDocument[], amount: number): Map<string, number> {
  const applied = new Map<string, number>();
  let left = amount;
  for (const { document, balance } of open) {
    const part = r2(Math.min(balance, left));
    if (part <= 0) continue;
    applied.set(document.id, part);
    left = r2(left - part);
  }
  return applied;
}

/** What a voucher leaves on the account of its party, because it is applied to no document. */
export const advanceOf = (voucher: Readonly<Voucher>): number =>
  voucher.ct ? r2(voucher.amount + (voucher.fxAdj ?? 0) - sum(voucher.alloc ?? [], (part) => part.amt)) : 0;
