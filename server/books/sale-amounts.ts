import type { Changeset } from '../../src/cloud/merging/changesets.rules.ts';
import { same } from '../../src/cloud/merging/hash.rules.ts';
import { type Books, type Change, keyIn, withChanges, withSettings } from '../../src/ledger/books.ts';
import { type Left, takeOpen } from '../../src/ledger/documents/credited-lines.ts';
import { r2 } from '../../src/ledger/money.ts';
import { docTotals, exactValue } from '../../src/ledger/posting/lines.ts';
import { journalLine } from '../../src/ledger/posting/posting.ts';
import { saleLines } from '../../src/ledger/posting/sale-entry.ts';
import type { Sale } from '../../src/ledger/records.ts';

/** What payments and other credit notes have left of the invoice of a credit note. */
function leftBeside({ orig = '', lines }: Readonly<Sale>, books: Books): Left {
  const { total } = docTotals({ lines });
  return {
    open: r2(books.sum('open', orig) + total),
    credited: r2(books.sum('credited', orig) - total),
    value: books.sum('credited value', orig) - exactValue(lines),
  };
}

/**
 * Works out again the amounts of credit notes, and of invoices whose prices include VAT. Two people may credit pieces of one
 * invoice at the same moment, and each page rounds as if its own note were the only one. Pages of earlier releases know neither
 * cents nor prices with VAT, so that they post other amounts.
 */
export const recountSales = (changes: Changeset, books: Books): Changeset =>
  withSettings(books.settings, () => {
    const issued = changes.records.flatMap(({ list, before, after }) => {
      const isIssued = list === 'sales' && after?.['status'] === 'issued' && before?.['status'] !== 'issued';
      return isIssued ? [after as unknown as Sale] : [];
    });
    if (!issued.length) return changes;

    const later = withChanges(books, changes.records as Change[]);
    const revised = new Map<string, object>();
    const lastNotes = new Map(issued.map((document) => [document.orig, document]));
    for (const document of issued) {
      // One note of each invoice takes what all of them have left.
      const isLast = document.kind === 'cn' && lastNotes.get(document.orig) === document;
      const invoice = isLast ? later.find('sales', document.orig ?? '') : undefined;
      const lines = invoice ? takeOpen(invoice, document.lines, leftBeside(document, later)) : document.lines;
      if (!lines.some(({ cents, withVat }) => cents || withVat)) continue;
      const posted = saleLines({ ...document, lines }, later)
        .map(journalLine)
        .filter(({ dr, cr }) => dr || cr);
      // Whoever has sent exactly this needs no answer with it.
      if (same([lines, posted], [document.lines, later.find('entries', document.je ?? '')?.lines])) continue;
      revised.set(document.id, { lines });
      revised.set(document.je ?? '', { lines: posted });
    }
    if (!revised.size) return changes;

    const records = changes.records.map((change) => {
      const record = change.after && revised.get(keyIn(change.list, change.after));
      return record ? { ...change, after: { ...change.after, ...record } } : change;
    });
    return { ...changes, records };
  });
