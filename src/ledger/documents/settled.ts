import { S } from '../../kernel/state.ts';
import { dueOf } from '../balances/party-accounts.ts';
import { groupedBy } from '../groups.ts';
import { halfUnit, sum } from '../money.ts';
import { isInForce } from '../posting/on-account.ts';
import type { Bill, Offset, Sale, Voucher } from '../records.ts';

/** What has settled invoices and bills: vouchers, and amounts on account that were set against them. */

export const vouchersFor = groupedBy(({ alloc = [] }: Readonly<Voucher>) => alloc.map(({ doc }) => doc));

/** The amount that a voucher applies to a document. */
export const appliedTo = (document: string, voucher: Readonly<Voucher> | undefined): number =>
  sum(voucher?.alloc ?? [], (part) => (part.doc === document ? part.amt : 0));

/** The posted vouchers that settle a document, or a part of it. */
export const paymentsOf = (document: string): Readonly<Voucher>[] =>
  vouchersFor(S.vouchers, document).filter(({ status }) => status === 'posted');

const offsetsByDocument = groupedBy(({ doc }: Readonly<Offset>) => [doc]);

/** What was on account of the party and was set against the document since. */
export const offsetsOf = (document: string): readonly Readonly<Offset>[] =>
  offsetsByDocument(S.offsets, document).filter((offset) => isInForce(offset));

export const paidFor = (document: string): number =>
  sum([...paymentsOf(document).map((voucher) => appliedTo(document, voucher)), ...offsetsOf(document).map(({ amt }) => amt)]);

/** The state of an issued invoice or an approved bill, by its total, its balance and what is left of it to pay. */
export function openState(document: Readonly<Sale | Bill>, asOf: string, total: number, balance: number, owed = balance): string {
  if (balance <= halfUnit()) return 'paid';
  if (owed <= halfUnit()) return 'covered';
  if (dueOf(document) < asOf) return 'overdue';
  return owed < total ? 'partial' : 'open';
}
