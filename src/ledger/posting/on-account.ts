import { S } from '../../kernel/state.ts';
import { type Books, joined } from '../books.ts';
import { groupedBy } from '../groups.ts';
import { r2, sum } from '../money.ts';
import type { JournalEntry, Offset, Voucher, VoucherAlloc } from '../records.ts';
import { isManual } from './collections.ts';

/** What receipts, payments and entries leave on the account of a customer or a supplier, without a document. */

/** The part of a voucher that was not applied to documents when it was posted. */
export const advanceOf = (voucher: Readonly<Voucher>): number =>
  voucher.ct ? r2(voucher.amount + (voucher.fxAdj ?? 0) - sum(voucher.alloc ?? [], (part) => part.amt)) : 0;

/** Whether an entry can leave an amount on account: one by hand, or the balance of an earlier system. */
export const isOnAccount = (entry: Readonly<JournalEntry>): boolean =>
  entry.status === 'posted' && !entry.reversedBy && !entry.reversalOf && isManual(entry);

/** What an entry credits a customer with, or takes off what is owed to a supplier. */
export function creditedBy({ lines }: Readonly<JournalEntry>, ct: string, books: Books): number {
  const accounts = [books.role('ar'), books.role('ap')];
  const side = books.find('contacts', ct)?.kind === 'supplier' ? 1 : -1;
  const own = lines.filter((line) => line.ct === ct && accounts.includes(line.acc));
  return r2(side * sum(own, ({ dr, cr }) => dr - cr));
}

/** The amount in favour of a party that a voucher or a manual entry has left on its account, before any of it was used. */
export function leftOnAccount(from: string, ct: string, books: Books): number {
  const voucher = books.find('vouchers', from);
  if (voucher) return voucher.status === 'posted' && voucher.ct === ct ? advanceOf(voucher) : 0;
  const entry = books.find('entries', from);
  return entry && isOnAccount(entry) ? Math.max(0, creditedBy(entry, ct, books)) : 0;
}

/** How much of an amount on account was used. The document can be settled by more or less, at the rate of another day. */
export const usedBy = ({ amt, fxAdj = 0 }: Readonly<Offset>): number => r2(amt - fxAdj);

/** How much of the amount on account was set against documents since. */
export const usedOf = (from: string, ct: string, books: Books): number => r2(books.sum('offset', joined(from, ct)));

/** Whether an offset counts: now, or at the end of a past day. */
export const isInForce = ({ date, until = '' }: Readonly<Offset>, asOf = ''): boolean =>
  asOf ? date <= asOf && !(until && until <= asOf) : !until;

export const offsetsFrom = groupedBy(({ from }: Readonly<Offset>) => [from]);

/** What a voucher settles: the documents that it was applied to when it was posted, and those that have used the rest since. */
export const settledWith = ({ id, alloc = [] }: Readonly<Voucher>): readonly VoucherAlloc[] => [
  ...alloc,
  ...offsetsFrom(S.offsets, id).filter((offset) => isInForce(offset)),
];
