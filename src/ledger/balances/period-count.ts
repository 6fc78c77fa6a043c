import type { Books } from '../books.ts';
import { openBooks } from '../lookups.ts';

interface Posted {
  je?: string | undefined;
  date: string;
}

/** The days on which the ledger counts a document: 1 on its date, -1 on that of its cancellation. */
export function countedOn({ je = '', date }: Posted, books: Books = openBooks): { date: string; count: 1 | -1 }[] {
  const posted = books.find('entries', je);
  const reversal = books.find('entries', posted?.reversedBy ?? '');
  if (!posted) return [];
  return reversal
    ? [
        { date, count: 1 },
        { date: reversal.date, count: -1 },
      ]
    : [{ date, count: 1 }];
}

/**
 * How often a period counts a document, as the ledger has it: 1 when it was posted in the period, -1 when it was posted
 * earlier and cancelled in it, 0 for all others. A later cancellation leaves the reports of earlier periods as they were.
 */
export const periodCount = (document: Posted, { from, to }: { from: string; to: string }, books: Books = openBooks): number =>
  countedOn(document, books).reduce((total, { date, count }) => (date >= from && date <= to ? total + count : total), 0);
