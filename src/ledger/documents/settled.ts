import { S } from '../../kernel/state.ts';
import { groupedBy } from '../groups.ts';
import { sum } from '../money.ts';
import { docTotals } from '../posting/lines.ts';
import type { Sale, Voucher } from '../records.ts';

/** What has settled invoices and bills: vouchers and credit notes. */

export const vouchersFor = groupedBy(({ alloc = [] }: Readonly<Voucher>) => alloc.map(({ doc }) => doc));
const creditNotesFor = groupedBy(({ orig }: Readonly<Sale>) => (orig ? [orig] : []));

/** The amount that a voucher applies to a document. */
export const appliedTo = (document: string, voucher: Readonly<Voucher> | undefined): number =>
  sum(voucher?.alloc ?? [], (part) => (part.doc === document ? part.amt : 0));

/** The posted vouchers that settle a document, or a part of it. */
export const paymentsOf = (document: string): Readonly<Voucher>[] =>
  vouchersFor(S.vouchers, document).filter(({ status }) => status === 'posted');

export const paidFor = (document: string): number => sum(paymentsOf(document), (voucher) => appliedTo(document, voucher));

export const creditedFor = (invoice: string): number =>
  sum(creditNotesFor(S.sales, invoice), (note) => (note.kind === 'cn' && note.status === 'issued' ? docTotals(note).total : 0));
