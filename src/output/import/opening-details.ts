import { S } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { r2, sum } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import type { Bill, JournalEntry, Sale } from '../../ledger/records.ts';

/**
 * The balances of customers, suppliers and stock come either with their details or with the trial balance. From both,
 * they would count twice.
 */

/** The reference of entries with imported opening balances. */
export const OPENING = 'OPEN';

type Words = readonly [ar: string, en: string];

interface Details {
  /** The import that has them. */
  by: Words;
  better: Words;
  /** What was imported with them. */
  total(): number;
}

/** What parties owe by their opening documents, less what they have paid in advance. */
const openInvoices = (role: 'ar' | 'ap', documents: () => readonly (Sale | Bill)[]): Details => ({
  by: ['الفواتير المفتوحة', 'Open invoices'],
  better: ['أرصدة العملاء والموردين تُفضّل من «الفواتير المفتوحة»', 'Prefer “Open invoices” for customer and supplier balances'],
  total() {
    const account = S.accounts.find((account) => account.role === role)?.code;
    const credits = S.entries
      .filter((entry) => entry.opening && entry.ref !== OPENING && !entry.reversedBy && !entry.reversalOf)
      .flatMap(({ lines }) => lines.filter(({ acc }) => acc === account));
    const opening = documents().filter((document) => document.opening && document.status !== 'void');
    return r2(sum(opening, (document) => docTotals(document).total) - sum(credits, ({ dr, cr }) => dr + cr));
  },
});

/** By the role of their account. */
export const DETAILS: Partial<Record<string, Details>> = {
  ar: openInvoices('ar', () => S.sales),
  ap: openInvoices('ap', () => S.bills),
  inventory: {
    by: ['الأصناف والمخزون الافتتاحي', 'Items & opening stock'],
    better: ['رصيد المخزون يُفضّل من «الأصناف والمخزون الافتتاحي»', 'Prefer “Items & opening stock” for the stock balance'],
    total: () =>
      sum(
        S.stockDocs.filter((document) => document.opening && document.status !== 'cancelled'),
        (document) => document.total,
      ),
  },
};

/** The latest of them that has not been reversed. */
export const openingEntry = (): Readonly<JournalEntry> | undefined =>
  S.entries.findLast((entry) => entry.ref === OPENING && !entry.reversedBy && !entry.reversalOf);

/** Returns a function that refuses details whose balance is in the opening entry already. */
export function detailsCheck(): (role: string) => void {
  const entry = openingEntry();
  const roles = new Set(entry?.lines.map(({ acc }) => S.accounts.find(({ code }) => code === acc)?.role));
  return (role) => {
    if (!roles.has(role)) return;
    const no = entry?.no ?? '';
    fail(
      `سيُحسب مرتين: رصيده في القيد الافتتاحي ${no}. اعكس القيد أولاً، ثم استورد هذا الملف وبعده الأرصدة`,
      `Would count twice: its balance is in opening entry ${no}. Reverse that entry first, then import this file and the balances after it`,
    );
  };
}
