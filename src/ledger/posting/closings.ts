import { S } from '../../kernel/state.ts';
import { L, ltr } from '../../kernel/texts.ts';
import type { Books } from '../books.ts';
import { byId } from '../lookups.ts';
import type { Account, AccountType, JournalEntry, LineInput } from '../records.ts';
import { isInventory } from './item-accounts.ts';

/** Entries that close a year: they move its results to equity, and reports show the results as they were before. */

export const isResult = ({ type }: Pick<Account, 'type'>): boolean => type === 'revenue' || type === 'expense';

/**
 * Whether an entry with these lines can close a year: it lies between results and equity, or takes the profit of revenue and
 * expenses to the account of a partner, who may owe the company. With cash, stock, customers, suppliers or other system
 * accounts in it, the mark would hide revenue or costs from the profit.
 */
export function canClose(lines: readonly LineInput[], books: Books): boolean {
  const types = new Set<AccountType>();
  for (const { acc, ct } of lines) {
    const account = books.find('accounts', acc);
    if (!account || ct) return false;
    const { type, cash, role } = account;
    const isPartner = type === 'asset' || type === 'liability';
    if (isPartner && (cash || role || isInventory(acc, books))) return false;
    types.add(type);
  }
  return types.has('equity') ? types.has('revenue') || types.has('expense') : types.has('revenue') && types.has('expense');
}

export const CANNOT_CLOSE = [
  'لا يُقفل السنة إلا قيد بين الإيرادات والمصروفات وحقوق الملكية أو جاري الشركاء، بلا نقد أو مخزون أو عملاء أو موردين',
  "Only an entry between results and equity or a partner's account can close a year, without cash, stock, customers or suppliers",
] as const;

/** What the mark of an entry says. */
export const closesText = (day: string): string =>
  L(
    `يُقفل السنة المنتهية في ${ltr(day)}: تبقى نتائجها في قائمة الدخل كما كانت قبل القيد`,
    `Closes the year ending ${day}: its income statement stays as it was before this entry`,
  );

/** The last day of the year that an entry closes, or that it opens again as the reversal of such an entry. */
export const closedYearOf = (entry: Readonly<JournalEntry>, entries: readonly JournalEntry[] = S.entries): string | undefined =>
  (entry.reversalOf ? byId(entries, entry.reversalOf) : entry)?.closes || undefined;

/** What the audit trail calls the mark of a posted entry. */
export const CLOSING_MARK = 'year-end closing';
