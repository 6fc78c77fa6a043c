import type { Books } from '../books.ts';
import { openBooks } from '../lookups.ts';

/**
 * How often a period counts a document, as the ledger has it: 1 when it was posted in the period, -1 when it was posted
 * earlier and cancelled in it, 0 for all others. A later cancellation leaves the reports of earlier periods as they were.
 */
export function periodCount(
  { je = '', date }: { je?: string | undefined; date: string },
  { from, to }: { from: string; to: string },
  books: Books = openBooks,
): number {
  const posted = books.find('entries', je);
  const reversal = books.find('entries', posted?.reversedBy ?? '');
  const within = (day: string | undefined): number => Number(!!day && day >= from && day <= to);
  return posted ? within(date) - within(reversal?.date) : 0;
}
