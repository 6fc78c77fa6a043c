import { S } from '../../kernel/state.ts';
import { L, ltr } from '../../kernel/texts.ts';
import type { Books } from '../books.ts';
import { byId } from '../lookups.ts';
import { sum } from '../money.ts';
import type { Account, AccountType, JournalEntry, LineInput } from '../records.ts';
import { isInventory } from './item-accounts.ts';

/** Entries that close a year: they move its results to equity, and reports show the results as they were before. */

export const isResult = ({ type }: Pick<Account, 'type'>): boolean => type === 'revenue' || type === 'expense';

/** What lines take away from revenue and costs; negative when they add to them. */
export const takenFromResults = (lines: readonly LineInput[], books: Books): number =>
  sum(lines, ({ acc, dr = 0, cr = 0 }) => {
    const type = books.find('accounts', acc)?.type;
    return type === 'revenue' ? dr - cr : type === 'expense' ? cr - dr : 0;
  });

/**
 * Whether an entry with these lines can close a year: it lies between results and equity, or takes results to the account of a
 * partner, who may owe the company. With cash, stock, customers, suppliers or other system accounts in it, the mark would hide
 * revenue or costs from the profit.
 */
export function canClose(lines: readonly LineInput[], books: Books): boolean {
  const types = new Set<AccountType>();
  for (const { acc } of lines) {
    const account = books.find('accounts', acc);
    if (!account) return false;
    const { type, cash, role } = account;
    const isPartner = type === 'asset' || type === 'liability';
    if (isPartner && (cash || role || isInventory(acc, books))) return false;
    types.add(type);
  }
  return types.has('revenue') || types.has('expense');
}

export const CANNOT_CLOSE = [
  'قيد الإقفال ينقل الإيرادات والمصروفات إلى حقوق الملكية أو جاري الشركاء فقط. سجّل الزكاة والضرائب والنقد والمخزون والعملاء والموردين في قيد مستقل',
  "Only an entry between revenue or costs and equity or a partner's account can close a year. Post zakat, taxes, cash, stock, customers and suppliers in an entry of their own",
] as const;

type ClosingMark = JournalEntry['closes'];

/** Whether somebody has said if an entry closes a year. Earlier releases stored an empty text without asking. */
export const isAnswered = (closes: ClosingMark): boolean => !!closes || closes === false;

/** What the mark of an entry says; empty without one. */
export function closesText(closes: ClosingMark): string {
  if (closes === false)
    return L('لا يُقفل سنة: يسجّل إيرادات أو مصروفات أو يصحّحها', 'Closes no year: it records or corrects revenue or costs');
  if (!closes) return '';
  return L(
    `يُقفل السنة المنتهية في ${ltr(closes)}: تبقى نتائجها في قائمة الدخل كما كانت قبل القيد`,
    `Closes the year ending ${closes}: its income statement stays as it was before this entry`,
  );
}

/** The last day of the year that an entry closes, or that it opens again as the reversal of such an entry. */
export const closedYearOf = (entry: Readonly<JournalEntry>, entries: readonly JournalEntry[] = S.entries): string | undefined =>
  (entry.reversalOf ? byId(entries, entry.reversalOf) : entry)?.closes || undefined;

/** What the audit trail calls the mark of a posted entry. */
export const CLOSING_MARK = 'year-end closing';
