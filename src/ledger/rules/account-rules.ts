import { type Books, joined } from '../books.ts';
import type { Account } from '../records.ts';
import { addBookRule } from './book-rules.ts';

/** What an account is: its type, its place in the chart, and whether it holds money. Reports and approvals depend on it. */

export const NATURE_STAYS = [
  'الحساب مستخدم، فيبقى نوعه وحسابه الرئيسي كما هما، ولا تُزال عنه علامة «حساب نقدية/بنك»',
  'This account is in use: its type and parent stay as they are, and so does its mark as a cash/bank account',
] as const;

/**
 * Whether a change would make another account of one that is in use. The mark as a cash or bank account can be added at any
 * time, as people forget it.
 */
export function changesNature(before: Readonly<Account>, after: Readonly<Account>, books: Books): boolean {
  const { code, cash } = before;
  const isMoved = (['type', 'parent', 'direct'] as const).some((field) => (before[field] || null) !== (after[field] || null));
  if (!isMoved && (!cash || after.cash)) return false;
  const hasEntries = !!books.sum('postings', code) || !!books.sum('accounts below', code);
  return hasEntries || (isMoved && !!books.sum('references', joined('accounts', code)));
}

/** Statements add up the accounts of a type from the top of the chart. */
addBookRule('type of header', {
  // Accounts of earlier releases may stand elsewhere.
  changesOnly: true,
  touches: { accounts: ({ code, parent }) => (parent ? [code] : []) },
  check(code, books) {
    const account = books.find('accounts', code);
    const header = books.find('accounts', account?.parent ?? '');
    if (!account || !header || header.type === account.type) return undefined;
    return {
      ar: `الحساب ${code} ليس من نوع حسابه الرئيسي ${header.code}`,
      en: `Account ${code} is not of the type of its parent ${header.code}`,
    };
  },
});
