import { bill, sale } from '../lookups.ts';
import { r2, sum } from '../money.ts';
import type { Bill, Sale, Voucher, VoucherAlloc } from '../records.ts';
import { isFx, MARGIN, worthOf } from './exchange.ts';
import { appliedTo } from './settled.ts';
import { balanceOf, openDocsFor } from './vouchers.ts';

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
      const balance = balanceOf(document);
      return { document, balance: r2(balance + appliedTo(document.id, edited)) };
    });
}

/** Banks change dollars at rates up to 0.3 percent off. Who pays less than that for a document may still owe the rest. */
const SHORT = 0.003;

/** Rates seldom move further than this between a document and its payment. */
const FURTHEST = 0.1;

/**
 * How many of the documents, from the first one on, an amount settles as a whole: their balances, or what they are worth at
 * the rates of the date. When no total is met exactly, the rates of banks may be the reason.
 */
function settledWhole(open: readonly OpenDocument[], amount: number, date: string): number {
  let [booked, present, foreign, nearly] = [0, 0, 0, 0];
  for (const [i, { document, balance }] of open.entries()) {
    const worth = worthOf(balance, document, date);
    booked = r2(booked + balance);
    present = r2(present + worth);
    if (isFx(document)) foreign += worth;
    if (amount === booked || amount === present) return i + 1;
    if (!nearly && amount >= present - foreign * SHORT && amount <= present + foreign * MARGIN) nearly = i + 1;
    if (Math.min(booked, present) > amount) break;
  }
  return nearly;
}

/**
 * Applies the amount of a date to open documents in their order: how much each one gets, by its id. What is left over from
 * foreign documents and may come from their rate stays on the account of the party.
 */
export function applyInOrder(documents: readonly OpenDocument[], amount: number, date: string): Map<string, number> {
  const open = documents.filter(({ balance }) => balance > 0);
  const whole = open.slice(0, settledWhole(open, r2(amount), date));
  if (whole.length) return new Map(whole.map(({ document, balance }) => [document.id, balance]));

  const applied = new Map<string, number>();
  let [left, foreign] = [amount, 0];
  for (const { document, balance } of open) {
    const worth = worthOf(balance, document, date);
    if (left < worth && left <= foreign * FURTHEST) break;
    applied.set(document.id, left < worth ? r2((left / worth) * balance) : balance);
    left = r2(left - worth);
    if (isFx(document)) foreign += worth;
  }
  return applied;
}

/** The whole balances of the documents that get a part of an amount, when exchange rates can be why it is another one. */
export function wholeBalances(
  amount: number,
  alloc: readonly VoucherAlloc[],
  open: readonly OpenDocument[],
): VoucherAlloc[] | undefined {
  const isForeign = ({ doc }: VoucherAlloc): boolean => isFx(sale(doc) ?? bill(doc));
  const chosen = alloc.filter(({ amt }) => amt > 0);
  if (!chosen.some(isForeign)) return undefined;
  const whole = chosen.map((part) => {
    const balance = isForeign(part) && open.find(({ document }) => document.id === part.doc)?.balance;
    return { doc: part.doc, amt: balance || part.amt };
  });
  const total = (parts: readonly VoucherAlloc[]): number => sum(parts, ({ amt }) => amt);
  return Math.abs(total(whole) - amount) <= total(whole.filter(isForeign)) * FURTHEST ? whole : undefined;
}
