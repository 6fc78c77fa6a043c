import type { Changeset } from '../../src/cloud/merging/changesets.rules.ts';
import { type Books, type Change, keyIn, withChanges, withSettings } from '../../src/ledger/books.ts';
import { takeOpen } from '../../src/ledger/documents/credited-lines.ts';
import { r2 } from '../../src/ledger/money.ts';
import { docTotals } from '../../src/ledger/posting/lines.ts';
import { journalLine } from '../../src/ledger/posting/posting.ts';
import { saleLines } from '../../src/ledger/posting/sale-entry.ts';
import type { Sale } from '../../src/ledger/records.ts';

/**
 * Works out again the cents of credit notes. Two people may credit pieces of one invoice at the same moment, and each page
 * rounds as if its own note were the only one. Pages of earlier releases know neither cents nor prices with VAT.
 */
export const recredit = (changes: Changeset, books: Books): Changeset =>
  withSettings(books.settings, () => {
    const issued = changes.records.flatMap(({ list, before, after }) => {
      const isIssued =
        list === 'sales' && after?.['kind'] === 'cn' && after['status'] === 'issued' && before?.['status'] !== 'issued';
      return isIssued ? [after as unknown as Sale] : [];
    });
    if (!issued.length) return changes;

    const later = withChanges(books, changes.records as Change[]);
    const revised = new Map<string, object>();
    // One note of each invoice takes what all of them have left.
    for (const [orig, note] of new Map(issued.map((note) => [note.orig ?? '', note]))) {
      const invoice = later.find('sales', orig);
      const open = r2(later.sum('open', orig) + docTotals(note).total);
      const lines = invoice && open > 0 ? takeOpen(invoice, note.lines, open) : note.lines;
      if (!lines.some(({ cents, withVat }) => cents || withVat)) continue;
      const posted = saleLines({ ...note, lines }, later).map(journalLine);
      revised.set(note.id, { lines });
      revised.set(note.je ?? '', { lines: posted.filter(({ dr, cr }) => dr || cr) });
    }
    if (!revised.size) return changes;

    const records = changes.records.map((change) => {
      const record = change.after && revised.get(keyIn(change.list, change.after));
      return record ? { ...change, after: { ...change.after, ...record } } : change;
    });
    return { ...changes, records };
  });
