import type { Books } from '../books.ts';
import { openBooks, role, sale } from '../lookups.ts';
import type { Bill, Sale } from '../records.ts';

/**
 * Returns a test for the lines of a document that only carry a balance of earlier software, which is no sale or purchase. A
 * credit note that lowers such an invoice has them as well, beside those that take something from revenue.
 */
export function openingTest(document: Readonly<Sale | Bill>): (line: { acc: string }) => boolean {
  if (document.opening) return () => true;
  if (!('orig' in document) || !sale(document.orig)?.opening) return () => false;
  const account = openBooks.role('opening');
  return ({ acc }) => acc === account;
}

/** The documents without such lines. Those that have no others are left out. */
export const withoutOpening = <D extends Sale | Bill>(documents: readonly Readonly<D>[]): Readonly<D>[] =>
  documents.flatMap((document) => {
    const isOpening = openingTest(document);
    const lines = document.lines.filter((line) => !isOpening(line));
    if (lines.length === document.lines.length) return [document];
    return lines.length ? [{ ...document, lines }] : [];
  });

/**
 * Whether a document only puts a name to a part of what a trial balance has on the account of customers or suppliers, or is a
 * credit note that takes some of it back.
 */
export function dividesBalance(document: Readonly<Sale | Bill> | undefined, books: Books): boolean {
  const orig = document && 'orig' in document && document.orig;
  return !!(orig ? books.find('sales', orig) : document)?.divides;
}

/**
 * Returns the account to which a line of a document posts. Where the document divides a balance, its lines on the account for
 * opening balances take their amount from `control`, the account of customers or suppliers.
 */
export function postedTo(document: Readonly<Sale | Bill>, control: 'ar' | 'ap', books: Books): (acc: string) => string {
  if (!dividesBalance(document, books)) return (acc) => acc;
  const opening = books.role('opening');
  return (acc) => (acc === opening ? role(control, books) : acc);
}
