import { S } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { halfUnit, r2, sum } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import type { Bill, JournalEntry, JournalLine, Sale } from '../../ledger/records.ts';
import { OPENING } from '../../tenancy/approvals/needed-approval.rules.ts';

/**
 * The balances of customers, suppliers and stock come either with their details or with the trial balance. From both,
 * they would count twice.
 */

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

/**
 * Returns a function that refuses details whose balance is in the opening entry already. A later entry may have moved
 * the balance out of the account again.
 */
export function detailsCheck(): (role: string) => void {
  const opening = openingEntry();
  // The opening entry may still await its approval.
  const manual = S.entries.filter(
    (entry) => entry === opening || (entry.status === 'posted' && (entry.src?.t ?? 'manual') === 'manual'),
  );
  const inEntry = (role: string): boolean => {
    const account = S.accounts.find((account) => account.role === role)?.code;
    const isOwn = ({ acc, ct }: JournalLine): boolean => acc === account && !ct;
    const left = sum(manual, ({ lines }) => sum(lines.filter(isOwn), ({ dr, cr }) => dr - cr));
    return !!opening?.lines.some(isOwn) && Math.abs(left) > halfUnit();
  };
  const counted = new Map(Object.keys(DETAILS).map((role) => [role, !!opening && inEntry(role)]));
  return (role) => {
    if (!counted.get(role)) return;
    const no = opening?.no ?? '';
    fail(
      `سيُحسب مرتين: رصيده في القيد الافتتاحي ${no}. اعكس القيد، أو انقل الرصيد بقيد إلى «أرصدة افتتاحية»، ثم استورد هذا الملف`,
      `Would count twice: its balance is in opening entry ${no}. Reverse that entry, or move the balance to “Opening balance equity” with a journal entry, and then import this file`,
    );
  };
}
