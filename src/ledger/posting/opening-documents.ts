import { openBooks, sale } from '../lookups.ts';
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
