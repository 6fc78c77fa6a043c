import { keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { acc, children, descendants, openBooks } from '../../ledger/lookups.ts';
import { isCounted, nextFree } from '../../ledger/numbers.ts';
import type { Account } from '../../ledger/records.ts';
import { changesNature, NATURE_STAYS } from '../../ledger/rules/account-rules.ts';
import { CASH_STAYS } from '../../ledger/rules/cash-rules.ts';
import { accountUsed } from '../../ledger/rules/references.ts';
import { checkStockAccount } from '../../ledger/stock/stock-accounts.ts';

/** Creating, changing and deleting accounts. */

/** Accounts in use or with children keep their level, and are deactivated instead of deleted. */
export const isFixed = (code: string): boolean => accountUsed(code) || children(code).length > 0;

/** The proposed code of a new account below a header: the next one that is free. */
export function nextChildCode(parent: string): string {
  const codes = children(parent)
    .map((account) => account.code)
    .filter(isCounted);
  // By value: 1204 comes after 129, also below 12.
  const last = codes.sort((a, b) => Number(a) - Number(b)).at(-1);
  const isFree = (code: string): boolean => !acc(code);
  return (last ? nextFree(last, isFree) : nextFree(`${parent}${parent.length === 1 ? '0' : '00'}`, isFree, 0, parent)).code;
}

/** The fields of the editor. */
export type AccountInput = Pick<Account, 'code' | 'parent' | 'type' | 'ar' | 'en' | 'postable' | 'active'> & { cash: boolean };

/** Updates the account with the code, or creates one without a code. */
export function saveAccount(input: AccountInput, code?: string): Account {
  const { ar, en, postable, cash, active } = input;
  if (!/^[\dA-Za-z.-]+$/.test(input.code))
    fail('رقم الحساب مطلوب (أرقام وحروف لاتينية فقط)', 'Account code is required (digits/latin letters)');
  if (!ar && !en) fail('اسم الحساب مطلوب', 'Account name is required');
  const header = acc(input.parent);
  if (input.parent && header?.postable !== false) fail('الحساب الرئيسي يجب أن يكون تجميعياً', 'Parent must be a header account');
  const parent = header?.code ?? null;
  const type = header?.type ?? input.type;
  if (cash && type !== 'asset') fail('حساب النقدية يجب أن يكون من الأصول', 'A cash account must be an asset');
  const account = acc(code);
  if (!account) {
    if (acc(input.code)) fail('رقم الحساب مستخدم من قبل', 'This account code already exists');
    const created: Account = { code: input.code, parent, type, ar, en, postable, cash, active, role: null };
    keep(S.accounts).push(created);
    audit('create', 'account', created.code);
    return created;
  }
  const fixed = isFixed(account.code);
  if (account.active && !active) checkStockAccount(account.code);
  if (!account.role && account.cash && !cash && openBooks.sum('cash uses', account.code)) fail(...CASH_STAYS);
  if (account.role && !active) fail('لا يمكن إيقاف حساب نظام', 'A system account cannot be deactivated');
  if (postable !== account.postable && fixed)
    fail('لا يمكن تغيير مستوى حساب مستخدم أو له حسابات فرعية', 'Cannot change the level of a used account or one with children');
  if (parent && (parent === account.code || descendants(account.code).includes(parent)))
    fail('لا يمكن جعل الحساب تابعاً لنفسه', 'An account cannot be its own parent');
  // The header decides on the type when it is chosen.
  const place = header && header.code === account.parent ? {} : { parent, type };
  if (!account.role && changesNature(account, { ...account, cash, ...place }, openBooks)) fail(...NATURE_STAYS);
  Object.assign(keep(account), { ar, en }, !account.role && { postable, cash, active, ...place });
  audit('edit', 'account', account.code);
  return account;
}

/** Deletes an account; one with entries or children is deactivated instead. */
export function removeAccount(code: string): void {
  const account = acc(code);
  if (!account) return;
  const fixed = isFixed(code);
  if (fixed) checkStockAccount(code);
  if (fixed) keep(account).active = false;
  else keep(S.accounts).splice(S.accounts.indexOf(account), 1);
  audit(fixed ? 'deactivate' : 'delete', 'account', code);
}
