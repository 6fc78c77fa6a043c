/*
 * Adds, changes and removes subscribers whose stores all lie in this browser. New stores are
 * written before the record joins PLAT, so a failed write leaves no tenant without data. The
 * methods that add or remove a record change PLAT in memory, and change() is the one here that
 * saves it.
 */
import { atomic } from '../kernel/atomic.ts';
import { nowISO } from '../kernel/clock.ts';
import { uid } from '../kernel/random.ts';
import {
  type CompanyData,
  OWNER,
  PLAT,
  type PlatformOwner,
  type PlatformStore,
  type TenantRecord,
  type User,
} from '../kernel/state.ts';
import { storageFull } from '../shell/guard.ts';
import type { Edition } from '../tenancy/edition.ts';
import { type ApprovalRule, BOOKS_ADMIN, defaultRoles, defaultRules, rulesOff } from '../tenancy/roles.rules.ts';
import { CKEY, TKEY } from '../tenancy/storage.ts';
import { nextPlatCode, savePlat, saveTenantStore, tenantStore } from '../tenancy/stores.ts';
import { newPassword, newRecovery } from './credentials.ts';
import { storage } from './storage.ts';

/** The operator's customers, with all their stores in this browser. */

function dropStores({ id, companies }: TenantRecord): void {
  for (const key of [TKEY(id), ...companies.map((company) => CKEY(company.id))]) storage.drop(key);
}

/** Writes the stores of a new subscriber. */
function writeStores(record: TenantRecord, admin: User, books: CompanyData, approvalRules: ApprovalRule[]): void {
  for (const { id } of record.companies) storage.set(CKEY(id), books);
  saveTenantStore({ id: record.id, users: [admin], roles: defaultRoles(), approvalRules });
  if (!storage.allWritten()) {
    // Dropping the keys removes what did get written and also clears their failure marks, which
    // would otherwise keep allWritten() false for stores that are gone.
    dropStores(record);
    throw storageFull();
  }
}

export const subscribers: Edition['subscribers'] = {
  async add(record, { name, username, email, password }, books) {
    // This code is the recovery code handed back to the caller. The subscriber's own code comes
    // from nextPlatCode(), after the stores are written, so a failed write does not ask for one.
    const { code, fields } = await newRecovery();
    const admin: User = {
      id: uid(),
      username,
      ar: name,
      en: name,
      email,
      role: 'admin',
      active: true,
      created: nowISO(),
      mustChange: true,
      ...(await newPassword(password)),
      ...fields,
    };
    writeStores(record, admin, books, defaultRules());
    (PLAT as PlatformStore).tenants.push({ ...record, code: nextPlatCode() });
    return code;
  },

  async remove(record) {
    const platform = PLAT as PlatformStore;
    platform.tenants = platform.tenants.filter((tenant) => tenant.id !== record.id);
    dropStores(record);
  },

  async addBooks(record, books) {
    const { ar, en } = OWNER as PlatformOwner;
    // This administrator gets no password or recovery fields and carries the operator's names. An
    // operator must be signed in, as OWNER is read without a check.
    const admin: User = { id: uid(), username: BOOKS_ADMIN, ar, en, email: '', role: 'admin', active: true, created: nowISO() };
    writeStores(record, admin, books, rulesOff());
    (PLAT as PlatformStore).tenants.push(record);
  },

  async change(work) {
    const result = atomic(work);
    savePlat();
    if (!storage.allWritten()) throw storageFull();
    return result;
  },

  fetch: async () => {},
  fetchUsers: async () => {},
  // A user without the active field counts as active; just an explicit false leaves one out.
  activeUsers: ({ id }) => tenantStore(id).users.filter((user) => user.active !== false).length,
};
