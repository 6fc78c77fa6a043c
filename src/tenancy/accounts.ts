import { operation } from '../kernel/operation.ts';
import { PLAT, type PlatformOwner, TEN, type TenantRecord, type TenantStore, type User } from '../kernel/state.ts';
import { fail } from '../kernel/texts.ts';
import { emailForm, usernameForm } from './passwords.rules.ts';
import type { AccountRecord } from './records.ts';
import { savePlat, saveTenantStore, tenantStore } from './stores.ts';

/** Somebody who can sign in, with the place where the account is kept. */
export type PlatformAccount =
  | { kind: 'owner'; u: PlatformOwner }
  | { kind: 'user'; u: User; t: TenantRecord; store: TenantStore }
  /** Of the employee portal. */
  | { kind: 'emp'; u: AccountRecord; t: TenantRecord; store: TenantStore }
  /** The operator's accountants. */
  | { kind: 'staff'; u: AccountRecord };

/** Every account of the platform, in the order in which sign-in tries them. */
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

/** Stores a changed account where it lives; it must be the very one that was found, not a fresh copy. */
export function persistAccount(account: PlatformAccount): void {
  if ('store' in account) saveTenantStore(account.store);
  else savePlat();
}

const taken = (ownId: string | undefined, same: (u: AccountRecord) => boolean): boolean =>
  allAccounts().some(({ u }) => u.id !== ownId && same(u));

/** Refuses what is no e-mail address or belongs to another account. Takes it trimmed, in lower case. */
export function emailRule(email: string, ownId?: string): void {
  emailForm(email);
  if (taken(ownId, (u) => u.email?.toLowerCase() === email.toLowerCase()))
    fail('البريد الإلكتروني مرتبط بمستخدم آخر', 'This email is linked to another user');
}

/** Refuses what is no username or belongs to another account. Takes it trimmed, in lower case. */
export function usernameRule(username: string, ownId?: string): void {
  usernameForm(username);
  if (taken(ownId, (u) => u.username === username))
    fail('اسم المستخدم مستخدم من قبل على المنصة', 'This username is already taken on the platform');
}
