import { operation } from '../kernel/operation.ts';
import { PLAT, type PlatformOwner, TEN, type TenantRecord, type TenantStore, type User } from '../kernel/state.ts';
import { fail } from '../kernel/texts.ts';
import { emailForm, usernameForm } from './passwords.rules.ts';
import type { AccountRecord } from './records.ts';
import { savePlat, saveTenantStore, tenantStore } from './stores.ts';

/** An account together with the store that holds it. */
export type PlatformAccount =
  | { kind: 'owner'; u: PlatformOwner }
  | { kind: 'user'; u: User; t: TenantRecord; store: TenantStore }
  /** An employee's account for the portal. */
  | { kind: 'emp'; u: AccountRecord; t: TenantRecord; store: TenantStore }
  /** An accountant of the operator. */
  | { kind: 'staff'; u: AccountRecord };

/** All accounts in the order in which sign-in tries them. */
export const allAccounts = operation('allAccounts', (): PlatformAccount[] => [
  ...(PLAT?.owners ?? []).map((u) => ({ kind: 'owner' as const, u })),
  ...(PLAT?.tenants ?? []).flatMap((t) => {
    const store = TEN?.id === t.id ? TEN : tenantStore(t.id);
    return store.users.map((u) => ({ kind: 'user' as const, u, t, store }));
  }),
]);

/** The accounts with this username or e-mail address. */
export function findAccounts(login: string): PlatformAccount[] {
  const wanted = login.trim().toLowerCase();
  return wanted ? allAccounts().filter(({ u }) => u.username === wanted || u.email?.toLowerCase() === wanted) : [];
}

/** Saves a changed account. It must be the object that `findAccounts` returned, not a copy. */
export function persistAccount(account: PlatformAccount): void {
  if ('store' in account) saveTenantStore(account.store);
  else savePlat();
}

const taken = (ownId: string | undefined, same: (u: AccountRecord) => boolean): boolean =>
  allAccounts().some(({ u }) => u.id !== ownId && same(u));

/** Refuses invalid addresses and those of other accounts. Expects trimmed lower case. */
export function emailRule(email: string, ownId?: string): void {
  emailForm(email);
  if (taken(ownId, (u) => u.email?.toLowerCase() === email.toLowerCase()))
    fail('البريد الإلكتروني مرتبط بمستخدم آخر', 'This email is linked to another user');
}

/** Refuses invalid usernames and those of other accounts. Expects trimmed lower case. */
export function usernameRule(username: string, ownId?: string): void {
  usernameForm(username);
  if (taken(ownId, (u) => u.username === username))
    fail('اسم المستخدم مستخدم من قبل على المنصة', 'This username is already taken on the platform');
}
