import { keep } from '../kernel/atomic.ts';
import { S } from '../kernel/state.ts';
import { audit } from './audit.ts';
import { acc, accountsFor } from './lookups.ts';
import type { Account, AccountType, CompanyData } from './records.ts';

/** Opens an account that can be posted to, with the first free code from `first` on. Returns the code. */
export function openAccount(first: number, account: Omit<Account, 'code' | 'postable' | 'active'>, d: CompanyData = S): string {
  let number = first;
  while (d.accounts.some(({ code }) => code === String(number))) number++;
  const code = String(number);
  keep(d.accounts).push({ code, ...account, postable: true, active: true });
  return code;
}

/** The first free code below a parent: 1101 to 1199, then 1199-1, 1199-2 … */
function freeCodeBelow(parent: string): string {
  for (let n = 1; n <= 99; n++) {
    const code = parent + String(n).padStart(2, '0');
    if (!acc(code)) return code;
  }
  let n = 1;
  while (acc(`${parent}99-${n}`)) n++;
  return `${parent}99-${n}`;
}

/**
 * The code of the account that carries a system role; opens it below the parent when the chart lacks it.
 * For modules that need an account of their own. It changes the books: call it from operations, not from views.
 */
export function xAcc(role: string, parent: string, type: AccountType, ar: string, en: string): string {
  const found = accountsFor(role).find(({ postable }) => postable);
  if (found) return found.code;

  const code = freeCodeBelow(parent);
  keep(S.accounts).push({ code, parent: acc(parent) ? parent : '', type, ar, en, postable: true, active: true, role });
  audit('create', 'account', code);
  return code;
}
