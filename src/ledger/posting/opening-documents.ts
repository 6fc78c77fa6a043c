import { openBooks, sale } from '../lookups.ts';
import type { Bill, Sale } from '../records.ts';

/**
 * Whether a document only carries a balance of earlier software, which is no sale or purchase. A credit note that lowers
 * such an invoice is none either, unless it takes something from revenue.
 */
export function isOpening(document: Readonly<Sale | Bill>): boolean {
  if (document.opening) return true;
  if (!('orig' in document) || !sale(document.orig)?.opening) return false;
  const account = openBooks.role('opening');
  return document.lines.every(({ acc }) => acc === account);
}
