import { S } from '../../kernel/state.ts';
import { groupedBy } from '../groups.ts';
import { halfUnit, sum } from '../money.ts';
import { docTotals } from '../posting/lines.ts';
import type { Sale } from '../records.ts';

/** What credit notes have taken back of invoices. */

const notesFor = groupedBy(({ kind, orig }: Readonly<Sale>) => (kind === 'cn' && orig ? [orig] : []));

/** The issued credit notes of an invoice. */
export const creditNotesOf = (invoice: string): Readonly<Sale>[] =>
  notesFor(S.sales, invoice).filter(({ status }) => status === 'issued');

export const creditedFor = (invoice: string): number => sum(creditNotesOf(invoice), (note) => docTotals(note).total);

/** Whether a whole invoice was credited: its goods can be invoiced again, and it waits for none. */
export const isCreditedInFull = (invoice: Readonly<Sale>): boolean =>
  creditedFor(invoice.id) >= docTotals(invoice).total - halfUnit();
