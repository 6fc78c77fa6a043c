import type { StoreUpload, UserFields } from '../src/cloud/contract.ts';
import { cjs } from '../src/cloud/hash.rules.ts';
import { largest, merge3 } from '../src/cloud/merge.rules.ts';
import { nowISO } from '../src/kernel/clock.ts';
import type { PlatformStore, TenantRecord, TenantStore } from '../src/kernel/state.ts';
import { type ApprovalRule, type Role, roleCan } from '../src/tenancy/roles.rules.ts';
import { type Account, emailRule, emailTaken, seenAccount } from './accounts.ts';
import type { Database } from './database.ts';
import { badRequest, notYours, Refusal, refusalOf } from './refusals.ts';
import type { Writer } from './upload-rules.ts';

/** The operator's store and those of the subscribers: put together from their rows for whoever may see them. */

interface TenantRow {
  id: string;
  record: string;
  roles: string;
  rules: string;
  version: number;
  two_step: 0 | 1;
}

interface CompanyRow {
  id: string;
  tenant: string;
  version: number;
}

const LOG_LONGEST = 2000;

/** Every page asks for the operator's store anew. */
export const platformChanged = (db: Database): void => {
  db.run`UPDATE platform SET version = version + 1`;
};

type PlatformData = Omit<PlatformStore, 'owners' | 'tenants'>;

function platformRow(db: Database): { version: number; data: PlatformData } {
  const { version, data } = db.get`SELECT * FROM platform` as { version: number; data: string };
  return { version, data: JSON.parse(data) };
}

const recordOf = (db: Database, { id, record }: TenantRow): TenantRecord => ({
  id,
  ...JSON.parse(record),
  companies: db.all`SELECT id, ar, en, created FROM company WHERE tenant = ${id} ORDER BY rowid`,
});

/** The platform store as the account may see it: its own subscriber alone, without the operator's notes, unless it is the operator's. */
export function platformFor(db: Database, { kind, tenant }: Account): { data: PlatformStore; version: number } {
  const { version, data } = platformRow(db);
  if (kind === 'owner') {
    const owners = db.all<Account>`SELECT * FROM account WHERE kind = 'owner' ORDER BY rowid`.map(seenAccount);
    const tenants = db.all<TenantRow>`SELECT * FROM tenant ORDER BY rowid`.map((row) => recordOf(db, row));
    return { version, data: { ...data, owners, tenants } };
  }
  const own = { ...recordOf(db, tenantRow(db, tenant ?? '')), notes: '' };
  return { version, data: { v: data.v, owners: [], tenants: [own], audit: [], seq: {}, created: data.created, migrated: true } };
}

/** Takes what the operator's page made of the platform store. Accounts, subscribers and companies come and go on roads of their own. */
export function changePlatform(db: Database, sent: PlatformStore): number {
  const { owners: _owners, tenants, ...rest } = sent;
  return db.atomic(() => {
    for (const { id, companies: _companies, ...record } of tenants)
      db.run`UPDATE tenant SET record = ${cjs(record)} WHERE id = ${id}`;
    const { version, data: held } = platformRow(db);
    const next = { ...rest, seq: largest(held.seq, rest.seq), audit: joined(held.audit, rest.audit) };
    db.run`UPDATE platform SET version = ${version + 1}, data = ${cjs(next)}`;
    return version + 1;
  });
}

/** Both logs in one: the server writes into it as well. */
const joined = (held: PlatformStore['audit'], sent: PlatformStore['audit']): PlatformStore['audit'] => {
  const known = new Set(sent.map(cjs));
  return [...sent, ...held.filter((one) => !known.has(cjs(one)))].sort((a, b) => (a.at < b.at ? -1 : 1)).slice(-LOG_LONGEST);
};

/** Writes into the operator's log. Pages need not ask for the store because of it. */
export function logPlatform(db: Database, user: string, act: string, what: string): void {
  const { data } = platformRow(db);
  db.run`UPDATE platform SET data = ${cjs({ ...data, audit: [...data.audit, { at: nowISO(), user, act, what }].slice(-LOG_LONGEST) })}`;
}

export function tenantRow(db: Database, id: string): TenantRow {
  const row = db.get<TenantRow>`SELECT * FROM tenant WHERE id = ${id}`;
  if (!row) throw notYours();
  return row;
}

const usersOf = (db: Database, tenant: string): Account[] =>
  db.all<Account>`SELECT * FROM account WHERE tenant = ${tenant} AND kind = 'user' ORDER BY rowid`;

export function storeOf(db: Database, tenant: string): { store: TenantStore; version: number } {
  const { roles, rules, version } = tenantRow(db, tenant);
  const users = usersOf(db, tenant).map(seenAccount);
  return { store: { id: tenant, users, roles: JSON.parse(roles), approvalRules: JSON.parse(rules) }, version };
}

/** What somebody is within a subscriber's companies. The operator works there as an administrator. */
export function writerIn(db: Database, { id, username, kind, tenant, profile }: Account, of: string): Writer {
  if (kind === 'owner') return { id, username, role: { id: 'admin', perms: [] }, rules: [], support: true };
  if (tenant !== of) throw notYours();
  const row = tenantRow(db, of);
  const roles: Role[] = JSON.parse(row.roles);
  return { id, username, role: roles.find((role) => role.id === JSON.parse(profile).role), rules: JSON.parse(row.rules) };
}

export const mayIn = (db: Database, account: Account, tenant: string, right: string): boolean =>
  roleCan(writerIn(db, account, tenant).role, right);

/** The companies of a subscriber that the account may open; who manages users may open all. */
export function companiesFor(db: Database, account: Account, tenant: string): CompanyRow[] {
  const rows = db.all<CompanyRow>`SELECT id, tenant, version FROM company WHERE tenant = ${tenant} ORDER BY rowid`;
  const { companies } = JSON.parse(account.profile) as { companies?: string[] };
  if (!companies?.length || mayIn(db, account, tenant, 'users.manage')) return rows;
  return rows.filter((one) => companies.includes(one.id));
}

/** The company, when the account may open it. */
export function companyFor(db: Database, account: Account, id: string): CompanyRow {
  const row = db.get<CompanyRow>`SELECT id, tenant, version FROM company WHERE id = ${id}`;
  if (!row || (account.kind === 'user' && account.tenant !== row.tenant)) throw notYours();
  if (!companiesFor(db, account, row.tenant).some((one) => one.id === id)) throw notYours();
  return row;
}

/** What a page may change of a subscriber's store, in the form in which it is merged: users and roles by their ids. */
interface Changeable {
  roles: Role[];
  approvalRules: ApprovalRule[];
  users: Record<string, Omit<UserFields, 'id' | 'lastCo' | 'companies'> & { companies: string }>;
}

const changeable = ({ roles, approvalRules, users }: Pick<StoreUpload, 'roles' | 'approvalRules' | 'users'>): Changeable => ({
  roles,
  approvalRules,
  users: Object.fromEntries(
    users.map(({ id, ar, en, email, role, active, companies }) => [
      id,
      { ar, en, email: email.trim().toLowerCase(), role, active: active !== false, companies: cjs(companies ?? []) },
    ]),
  ),
});

/**
 * Takes what a page made of a subscriber's store. Every sign-in of every user sends one, for the company
 * opened last; the rest is for those who manage users. What others changed meanwhile stays; of two changes
 * of the same thing the later one holds.
 */
export function changeStore(
  db: Database,
  account: Account,
  tenant: string,
  sent: StoreUpload,
): { store: TenantStore; version: number } {
  const may = mayIn(db, account, tenant, 'users.manage');
  return db.atomic(() => {
    const lastCo = sent.users.find((one) => one.id === account.id)?.lastCo;
    if (lastCo) changeProfile(db, account.id, { lastCo });
    const { store, version } = storeOf(db, tenant);
    if (!may) return { store, version };
    const held = changeable(store as unknown as StoreUpload);
    const earlier = db.get<{ text: string }>`
      SELECT text FROM earlier WHERE doc = ${tenant} AND until >= ${sent.version ?? version} ORDER BY until LIMIT 1`;
    const base: Changeable = earlier ? JSON.parse(earlier.text) : held;
    // Where both changed the same, merging keeps the third: here that is what was just sent.
    const next = merge3(base, held, changeable(sent)).out;
    next.users = Object.fromEntries(Object.entries(held.users).map(([id, user]) => [id, next.users[id] ?? user]));
    if (cjs(next) === cjs(held)) return { store, version };
    try {
      checkStore(db, account, held, next);
    } catch (error) {
      throw refusalOf(error, { latest: store, version }) ?? error;
    }
    db.run`INSERT INTO earlier VALUES (${tenant}, '', ${version}, ${cjs(held)})`;
    db.run`UPDATE tenant SET roles = ${cjs(next.roles)}, rules = ${cjs(next.approvalRules)}, version = version + 1 WHERE id = ${tenant}`;
    for (const [id, user] of Object.entries(next.users)) {
      if (cjs(user) === cjs(held.users[id])) continue;
      const { email, active, companies, ...names } = user;
      changeProfile(db, id, { ...names, companies: JSON.parse(companies) });
      db.run`UPDATE account SET email = ${email}, active = ${active ? 1 : 0} WHERE id = ${id}`;
    }
    return storeOf(db, tenant);
  });
}

function changeProfile(db: Database, id: string, fields: object): void {
  db.run`UPDATE account SET profile = json_patch(profile, ${cjs(fields)}) WHERE id = ${id}`;
}

function checkStore(db: Database, { id: self }: Account, held: Changeable, next: Changeable): void {
  const [before, after] = [held.users[self], next.users[self]];
  if (before && (before.role !== after?.role || !after.active))
    throw new Refusal(422, 'لا يمكنك إيقاف حسابك أو تغيير دورك بنفسك', 'You cannot deactivate yourself or change your own role');
  const users = Object.entries(next.users);
  if (!users.some(([, user]) => user.role === 'admin' && user.active))
    throw new Refusal(422, 'يجب أن يبقى مدير نظام نشط واحد على الأقل', 'At least one active administrator must remain');
  const had = new Set(held.roles.map((role) => role.id));
  const has = new Set(next.roles.map((role) => role.id));
  if (users.some(([, { role }]) => had.has(role) && !has.has(role)))
    throw new Refusal(422, 'الدور مسند لمستخدمين. غيّر أدوارهم أولاً', 'This role is assigned to users. Change their role first');
  for (const [id, user] of users) {
    if (!user.ar) throw badRequest();
    if (user.email === held.users[id]?.email) continue;
    emailRule(db, user.email, id);
    if (users.some(([other, { email }]) => other !== id && email === user.email)) throw emailTaken();
  }
}
