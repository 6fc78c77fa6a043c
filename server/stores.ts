import { isClient, isServedBy, type PlatformAccountant } from '../src/bookkeeping/clients.rules.ts';
import type { PlatformUpload, SessionKind, StoreUpload, UserFields } from '../src/cloud/contract.ts';
import { cjs } from '../src/cloud/merging/hash.rules.ts';
import { largest, merge3 } from '../src/cloud/merging/merge.rules.ts';
import type { PortalAccount } from '../src/hr/portal/portal-calls.rules.ts';
import { nowISO } from '../src/kernel/clock.ts';
import type { PlatformStore, TenantRecord, TenantStore, User } from '../src/kernel/state.ts';
import type { AuditRecord } from '../src/ledger/records.ts';
import { isRight, type Right } from '../src/ledger/rights.ts';
import type { PlatformBilling } from '../src/platform/billing/billing.rules.ts';
import type { ApprovalRule, Role } from '../src/tenancy/roles.rules.ts';
import { JsonText } from './base/json.ts';
import { transactionFor } from './base/transactions.ts';
import { type BILLED, putBilling } from './database/billing-rows.ts';
import type { Database, Queries } from './database/database.ts';
import { badRequest, notYours, Refusal, refusalOf } from './refusals.ts';
import { mayDo, type Writer } from './rules/rights.ts';
import { sightOf } from './rules/views.ts';
import { type Account, emailRule, emailTaken, seenAccount, setActive, setEmail } from './sign-in/accounts.ts';

/** The operator's store and the stores of the subscribers, limited to what each account may see. */

interface TenantRow {
  id: string;
  record: string;
  roles: string;
  rules: string;
  version: number;
  two_step: 0 | 1;
  trial: 0 | 1;
}

interface CompanyRow {
  id: string;
  tenant: string;
  version: number;
}

const LOG_LONGEST = 2000;
/** The number of past versions of a subscriber's store that are kept for merging. */
const KEPT = 50;

/** Makes all pages reload the operator's store. */
export const platformChanged = async (tx: Queries): Promise<void> => {
  await Promise.all([tx.lock('', 'platform'), tx.run`UPDATE platform SET version = version + 1`]);
};

type PlatformData = Omit<PlatformStore, 'owners' | 'staff' | 'tenants'>;

export async function platformRow(db: Queries): Promise<{ version: number; data: PlatformData }> {
  const { version, data } = (await db.get`SELECT * FROM platform`) as { version: number; data: string };
  return { version, data: JSON.parse(data) };
}

/** The columns of a subscriber that lists need. Roles and rules are much longer than the rest. */
type ListedTenant = Pick<TenantRow, 'id' | 'record' | 'version' | 'trial'>;

/** The record of a subscriber, without its companies. */
export const recordIn = ({ id, record, trial }: Pick<TenantRow, 'id' | 'record' | 'trial'>): Omit<TenantRecord, 'companies'> => ({
  id,
  ...JSON.parse(record),
  ...(trial && { trial: true }),
});

/** The records of subscribers with their companies. */
export async function recordsOf(db: Queries, tenants: readonly ListedTenant[]): Promise<TenantRecord[]> {
  const companies = await inTenants<TenantRecord['companies'][number] & { tenant: string }>(
    tenants,
    (id) => db.all`SELECT id, ar, en, created, tenant FROM company WHERE tenant = ${id} ORDER BY place, id`,
    () => db.all`SELECT id, ar, en, created, tenant FROM company ORDER BY place, id`,
  );
  return tenants.map((tenant) => ({
    ...recordIn(tenant),
    companies: (companies.get(tenant.id) ?? []).map(({ tenant: _tenant, ...company }) => company),
  }));
}

/** Rows by their subscriber: those of one, or of many with a single statement. */
async function inTenants<T extends { tenant: string }>(
  [first, ...others]: readonly { id: string }[],
  ofOne: (id: string) => Promise<T[]>,
  ofAll: () => Promise<T[]>,
): Promise<Map<string, T[]>> {
  const rows = new Map<string, T[]>();
  if (first)
    for (const row of await (others.length ? ofAll() : ofOne(first.id))) {
      const own = rows.get(row.tenant);
      if (own) own.push(row);
      else rows.set(row.tenant, [row]);
    }
  return rows;
}

/**
 * The subscribers that an account works for: all for the operator, the assigned clients for an accountant, the own one
 * for others.
 */
export async function tenantsFor(db: Queries, { id, kind, tenant }: Account): Promise<ListedTenant[]> {
  if (kind !== 'owner' && kind !== 'staff')
    return db.all<ListedTenant>`SELECT id, record, version, trial FROM tenant WHERE id = ${tenant}`;
  const rows = await db.all<ListedTenant>`SELECT id, record, version, trial FROM tenant ORDER BY place, id`;
  return kind === 'staff' ? rows.filter((row) => isServedBy(JSON.parse(row.record), id)) : rows;
}

/** The client's record for accountants, without the subscription. */
const clientRecord = (tenant: TenantRecord): TenantRecord => {
  const { id, code, ar, en, contact, companies, created, bkPlan = '', bkAcct = '', bkAcctName = '', bkSince = '' } = tenant;
  return { id, code, ar, en, contact, companies, created, notes: '', bkPlan, bkAcct, bkAcctName, bkSince };
};

/** Records of the billing that are read at once, so that other requests get their turn in between. */
const BILLED_AT_ONCE = 2000;

/** A list of the billing as it is stored: only records that have changed after a version. */
async function billedSince(db: Queries, kind: (typeof BILLED)[number], since: number): Promise<JsonText> {
  const texts: string[] = [];
  for (let after = -1; ; ) {
    const part = await db.get<{ text: string | null; last: number }>`
      SELECT string_agg(text, ',' ORDER BY place) AS text, max(place) AS last FROM (
        SELECT place, text FROM billing WHERE kind = ${kind} AND place > ${after} AND version > ${since}
        ORDER BY place LIMIT ${BILLED_AT_ONCE}
      ) AS part`;
    if (!part?.text) return new JsonText(['[', ...texts, ']']);
    texts.push(texts.length ? `,${part.text}` : part.text);
    after = part.last;
  }
}

/** The number of users who can sign in, by subscriber. */
async function activeUsers(db: Queries): Promise<Map<string, number>> {
  const rows = await db.all<{ tenant: string; users: number }>`
    SELECT tenant, count(*) AS users FROM account WHERE kind = 'user' AND active = 1 GROUP BY tenant`;
  return new Map(rows.map(({ tenant, users }) => [tenant, users]));
}

/**
 * The platform store as an account may see it. Accountants see their clients, other users only their own subscriber.
 * Operators who have the store up to a version get only the invoices and receipts that have changed since.
 */
export async function platformFor(db: Queries, account: Account, since = -1): Promise<{ data: PlatformStore; version: number }> {
  const { kind } = account;
  const { version, data } = await platformRow(db);
  const tenants = await recordsOf(db, await tenantsFor(db, account));
  if (kind === 'owner') {
    const owners = (await accountsOf(db, null, 'owner')).map(seenAccount);
    const staff = (await accountsOf(db, null, 'staff')).map((row) => seenAccount<PlatformAccountant>(row));
    const users = await activeUsers(db);
    const counted = tenants.map((tenant) => ({ ...tenant, users: users.get(tenant.id) ?? 0 }));
    const billing = data.billing && {
      ...data.billing,
      invoices: await billedSince(db, 'invoices', since),
      payments: await billedSince(db, 'payments', since),
    };
    // A receipt without its invoice would lower a balance.
    if ((await platformRow(db)).version !== version) return platformFor(db, account, since);
    return {
      version,
      data: { ...data, owners, staff, tenants: counted, ...(billing && { billing: billing as unknown as PlatformBilling }) },
    };
  }
  const { v, created, plans = [] } = data;
  const seen = { v, owners: [], audit: [], seq: {}, created, migrated: true };
  if (kind === 'staff') return { version, data: { ...seen, plans, tenants: tenants.map(clientRecord) } };
  const own = tenants.map((tenant) => ({ ...tenant, notes: '' }));
  return { version, data: { ...seen, plans: plans.filter(({ id }) => id === own[0]?.bkPlan), tenants: own } };
}

/**
 * Stores the platform data that the operator's page sends. Its lists hold at least the records that have changed. Accounts,
 * subscribers and companies have their own endpoints.
 */
export function changePlatform(db: Database, account: Account, sent: PlatformUpload): Promise<number> {
  const { owners: _owners, staff: _staff, tenants, ...rest } = sent.data;
  return db.atomic(async (tx) => {
    await tx.lock('', 'platform');
    const { version, data: stored } = await platformRow(tx);
    if (sent.version !== version) {
      const latest = await platformFor(tx, account, sent.partial ? sent.version : undefined);
      throw new Refusal(409, 'تم تحديث بيانات المنصة من جلسة أخرى', 'Platform data was updated from another session', {
        code: 'conflict',
        latest: latest.data,
        version,
      });
    }
    await Promise.all(
      tenants.map(
        ({ id, companies: _companies, users: _users, trial: _trial, ...record }) =>
          tx.run`UPDATE tenant SET record = ${cjs(record)} WHERE id = ${id}`,
      ),
    );
    // Servers of the previous release may have put invoices there.
    await putBilling(tx, stored.billing, version + 1);
    const billing = await putBilling(tx, rest.billing, version + 1);
    const [seq, audit] = [largest(stored.seq, rest.seq), joined(stored.audit, rest.audit)];
    await tx.run`UPDATE platform SET version = ${version + 1}, data = ${cjs({ ...rest, seq, audit, billing })}`;
    return version + 1;
  });
}

/** Merges the log of the page with the stored one, to which the server has added records. */
const joined = (stored: PlatformStore['audit'], sent: PlatformStore['audit']): PlatformStore['audit'] => {
  const known = new Set(sent.map(cjs));
  return [...sent, ...stored.filter((record) => !known.has(cjs(record)))]
    .sort((a, b) => (a.at < b.at ? -1 : 1))
    .slice(-LOG_LONGEST);
};

/** Adds a record to the operator's log. Keeps the version, so that pages don't reload the store because of it. */
export async function logPlatform(tx: Queries, user: string, act: string, what: string): Promise<void> {
  await tx.lock('', 'platform');
  const { data } = await platformRow(tx);
  await tx.run`UPDATE platform SET data = ${cjs({ ...data, audit: [...data.audit, { at: nowISO(), user, act, what }].slice(-LOG_LONGEST) })}`;
}

export async function tenantRow(db: Queries, id: string): Promise<TenantRow> {
  const row = await db.get<TenantRow>`SELECT * FROM tenant WHERE id = ${id}`;
  if (!row) throw notYours();
  return row;
}

/** The accounts of a subscriber; those of the operator when `tenant` is null. */
const accountsOf = (db: Queries, tenant: string | null, kind: SessionKind): Promise<Account[]> =>
  tenant === null
    ? db.all<Account>`SELECT * FROM account WHERE tenant IS NULL AND kind = ${kind} ORDER BY place, id`
    : db.all<Account>`SELECT * FROM account WHERE tenant = ${tenant} AND kind = ${kind} ORDER BY place, id`;

interface StoredStore {
  store: TenantStore;
  version: number;
}

export async function storeOf(db: Queries, tenant: string): Promise<StoredStore> {
  const { id, roles, rules, version } = await tenantRow(db, tenant);
  const accounts = await db.all<Account>`SELECT * FROM account WHERE tenant = ${tenant} ORDER BY place, id`;
  const users = accounts.filter(({ kind }) => kind === 'user').map((user) => seenAccount(user));
  const ess = accounts.filter(({ kind }) => kind === 'emp').map((account) => seenAccount<PortalAccount>(account));
  return { store: { id, users, roles: JSON.parse(roles), approvalRules: JSON.parse(rules), ess }, version };
}

/** The employees of a subscriber who can sign in to the portal. */
export const portalAccountsOf = async (db: Queries, tenant: string): Promise<PortalAccount[]> =>
  (await accountsOf(db, tenant, 'emp')).map((account) => seenAccount<PortalAccount>(account));

/** Whether an account works for the subscriber. Accountants only work for the clients that are assigned to them. */
const worksFor = ({ id, kind, tenant }: Account, row: TenantRow): boolean =>
  kind === 'staff' ? isServedBy(JSON.parse(row.record), id) : kind === 'owner' || tenant === row.id;

/**
 * The role and rules that apply to an account in a subscriber's companies. The operator's people work there as
 * administrators.
 */
function writerFor(account: Account, row: TenantRow): Writer {
  if (!worksFor(account, row)) throw notYours();
  const { id, username, kind } = account;
  const { ar, en, role } = JSON.parse(account.profile) as User;
  const record: TenantRecord = JSON.parse(row.record);
  const person = { id, username, ar, en, ...(isClient(record) && { client: true as const }) };
  const rules: ApprovalRule[] = JSON.parse(row.rules);
  if (kind === 'owner' || kind === 'staff') {
    const operator = kind === 'owner' && { operator: true as const, ...(record.internal && { ownBooks: true as const }) };
    return { ...person, role: { id: 'admin', perms: [] }, rules, support: true, ...operator };
  }
  const roles: Role[] = JSON.parse(row.roles);
  return {
    ...person,
    role: roles.find(({ id }) => id === role),
    rules,
    fixedAddons: !record.allowModules,
  };
}

export const writerIn = async (db: Queries, account: Account, tenant: string): Promise<Writer> =>
  writerFor(account, await tenantRow(db, tenant));

export const mayIn = async (db: Queries, account: Account, tenant: string, right: Right): Promise<boolean> =>
  mayDo(await writerIn(db, account, tenant), right);

/** The store of a subscriber as an account may see it: only human resources see who may sign in to the portal of employees. */
export async function storeFor(db: Queries, account: Account, tenant: string): Promise<StoredStore> {
  const writer = await writerIn(db, account, tenant);
  const { store, version } = await storeOf(db, tenant);
  return { store: sightOf(writer) === 'all' ? store : { ...store, ess: [] }, version };
}

/** The only companies that an account may open without the right to manage users; none for all of them. */
const limitsOf = ({ profile }: Account): readonly string[] => (JSON.parse(profile) as { companies?: string[] }).companies ?? [];

/** The companies of subscribers that an account may open. */
export async function companiesFor(db: Queries, account: Account, tenants: readonly { id: string }[]): Promise<CompanyRow[]> {
  const rows = await inTenants<CompanyRow>(
    tenants,
    (id) => db.all`SELECT id, tenant, version FROM company WHERE tenant = ${id} ORDER BY place, id`,
    () => db.all`SELECT id, tenant, version FROM company ORDER BY place, id`,
  );
  const all = tenants.flatMap(({ id }) => rows.get(id) ?? []);
  const limits = limitsOf(account);
  // Only users of a subscriber are limited.
  if (!limits.length || !account.tenant || (await mayIn(db, account, account.tenant, 'users.manage'))) return all;
  return all.filter(({ id }) => limits.includes(id));
}

/** A company with what an account may do there. */
interface OpenCompany {
  id: string;
  tenant: string;
  writer: Writer;
}

/** The company with this id, if there is one. Refuses a company that the account may not open. */
export async function findCompany(db: Queries, account: Account, id: string): Promise<OpenCompany | undefined> {
  const row = await db.get<TenantRow>`
    SELECT tenant.* FROM company JOIN tenant ON tenant.id = company.tenant WHERE company.id = ${id}`;
  if (!row) return undefined;
  const writer = writerFor(account, row);
  const limits = limitsOf(account);
  if (limits.length && !limits.includes(id) && !mayDo(writer, 'users.manage')) throw notYours();
  return { id, tenant: row.id, writer };
}

/** The company, if the account may open it. */
export async function companyFor(db: Queries, account: Account, id: string): Promise<OpenCompany> {
  const company = await findCompany(db, account, id);
  if (!company) throw notYours();
  return company;
}

/** The part of a subscriber's store that pages can change, in a form that can be merged: users, roles and rights by their ids. */
interface Changeable {
  roles: Record<string, Omit<Role, 'perms'> & { perms: Record<string, true> }>;
  approvalRules: ApprovalRule[];
  users: Record<string, Omit<UserFields, 'id' | 'lastCo' | 'companies'> & { companies: string }>;
}

/** Rights that an earlier release had are left out. */
const changeable = ({ roles, approvalRules, users }: Pick<StoreUpload, 'roles' | 'approvalRules' | 'users'>): Changeable => ({
  roles: Object.fromEntries(
    roles.map((role) => [
      role.id,
      { ...role, perms: Object.fromEntries(role.perms.filter(isRight).map((right) => [right, true])) },
    ]),
  ),
  approvalRules,
  users: Object.fromEntries(
    users.map(({ id, ar, en, email, role, active, companies }) => [
      id,
      { ar, en, email: email.trim().toLowerCase(), role, active: active !== false, companies: cjs(companies ?? []) },
    ]),
  ),
});

const rolesIn = ({ roles }: Changeable): Role[] =>
  Object.values(roles).map((role) => ({ ...role, perms: Object.keys(role.perms) as Right[] }));

type Act = Pick<AuditRecord, 'act' | 'what' | 'ref'>;

/** How much a user sees of the books of the companies. */
const sightIn = (store: Changeable, id: string): ReturnType<typeof sightOf> => {
  const role = rolesIn(store).find((role) => role.id === store.users[id]?.role);
  return sightOf({ role, rules: store.approvalRules });
};

/** What the audit trail tells of a change. */
function actsBetween(stored: Changeable, next: Changeable, users: readonly User[]): Act[] {
  const roles = Object.keys({ ...stored.roles, ...next.roles })
    .filter((id) => cjs(stored.roles[id]) !== cjs(next.roles[id]))
    .map((ref) => ({ act: stored.roles[ref] ? (next.roles[ref] ? 'edit' : 'delete') : 'create', what: 'role', ref }));
  const edited = users
    .filter(({ id }) => cjs(stored.users[id]) !== cjs(next.users[id]))
    .map(({ username }) => ({ act: 'edit', what: 'user', ref: username }));
  const hasRules = cjs(stored.approvalRules) !== cjs(next.approvalRules);
  return [...roles, ...edited, ...(hasRules ? [{ act: 'edit', what: 'approval rules', ref: '' }] : [])];
}

interface StoreEvents {
  /** Puts what has changed into the audit trail. */
  note(tx: Queries, acts: Act[], showsOther: boolean): Promise<void>;
  /** An account has got another e-mail address than this one. */
  moved(former: { username: string; email: string }): void;
}

/**
 * Merges a page's changes into a subscriber's store. Every sign-in uploads it to store the user's last company; all other
 * fields need the right to manage users. When two users change the same field, the later change wins.
 */
export function changeStore(
  db: Database,
  account: Account,
  tenant: string,
  sent: StoreUpload,
  { note, moved }: StoreEvents,
): Promise<{ store: TenantStore; version: number }> {
  return transactionFor(db, tenant, async (tx) => {
    await tx.lock(tenant, 'tenant');
    const may = await mayIn(tx, account, tenant, 'users.manage');
    const lastCo = sent.users.find(({ id }) => id === account.id)?.lastCo;
    if (lastCo) await changeProfile(tx, account.id, { lastCo });
    const { store, version } = await storeFor(tx, account, tenant);
    if (!may) return { store, version };
    const stored = changeable(store);
    if ((sent.version ?? version) < (await oldestKept(tx, tenant)))
      throw new Refusal(409, 'غيّر مستخدم آخر المستخدمين أو الأدوار', 'Somebody else has changed users or roles', {
        code: 'conflict',
        latest: store,
        version,
      });
    const earlier = await tx.get<{ text: string }>`
      SELECT text FROM earlier WHERE doc = ${tenant} AND until >= ${sent.version ?? version} ORDER BY until LIMIT 1`;
    const base: Changeable = earlier ? JSON.parse(earlier.text) : stored;
    // In a conflict, `merge3` keeps the value of its third argument.
    const next = merge3(base, stored, changeable(sent)).out;
    next.users = Object.fromEntries(Object.entries(stored.users).map(([id, user]) => [id, next.users[id] ?? user]));
    if (cjs(next) === cjs(stored)) return { store, version };
    try {
      await checkStore(tx, account, stored, next);
    } catch (error) {
      throw refusalOf(error, { latest: store, version }) ?? error;
    }
    const showsOther = Object.keys(next.users).some((id) => sightIn(stored, id) !== sightIn(next, id));
    await keepEarlier(tx, tenant, version, stored);
    await tx.run`UPDATE tenant SET roles = ${cjs(rolesIn(next))}, rules = ${cjs(next.approvalRules)}, version = version + 1 WHERE id = ${tenant}`;
    await note(tx, actsBetween(stored, next, store.users), showsOther);
    for (const [id, user] of Object.entries(next.users)) {
      if (cjs(user) === cjs(stored.users[id])) continue;
      const { email, active, companies, ...names } = user;
      await changeProfile(tx, id, { ...names, companies: JSON.parse(companies) });
      const former = store.users.find((known) => known.id === id) as User & { email: string };
      if (await setEmail(tx, id, email, 'administrator')) tx.afterCommit(() => moved(former));
      if (active === stored.users[id]?.active) continue;
      await setActive(tx, id, !!active);
      // The operator's page shows the number of active users.
      await platformChanged(tx);
    }
    return storeFor(tx, account, tenant);
  });
}

/** Keeps a version of the store, so that changes by pages that still have it can be merged. */
const keepEarlier = async (tx: Queries, tenant: string, version: number, stored: Changeable): Promise<void> => {
  await tx.run`INSERT INTO earlier (doc, member, until, text) VALUES (${tenant}, '', ${version}, ${cjs(stored)})`;
  await tx.run`DELETE FROM earlier WHERE doc = ${tenant} AND until < ${await oldestKept(tx, tenant)}`;
};

/** The earliest version that can still be merged; earlier ones are deleted. */
async function oldestKept(tx: Queries, tenant: string): Promise<number> {
  const row = await tx.get<{ until: number }>`
    SELECT until FROM earlier WHERE doc = ${tenant} ORDER BY until DESC LIMIT 1 OFFSET ${KEPT}`;
  return row?.until ?? -1;
}

/** Changes the e-mail address of a user at the user's own request. `isProved` says that a code mailed there was entered. */
export async function changeEmail(db: Database, { id, tenant }: Account, email: string, isProved: boolean): Promise<boolean> {
  if (!tenant) throw notYours();
  return transactionFor(db, tenant, async (tx) => {
    await tx.lock(tenant, 'tenant');
    await emailRule(tx, email, id);
    const { store, version } = await storeOf(tx, tenant);
    await keepEarlier(tx, tenant, version, changeable(store));
    await tx.run`UPDATE tenant SET version = version + 1 WHERE id = ${tenant}`;
    return setEmail(tx, id, email, isProved ? 'proof' : 'user');
  });
}

async function changeProfile(tx: Queries, id: string, fields: object): Promise<void> {
  const row = await tx.get<{ profile: string }>`SELECT profile FROM account WHERE id = ${id}`;
  if (row) await tx.run`UPDATE account SET profile = ${cjs({ ...JSON.parse(row.profile), ...fields })} WHERE id = ${id}`;
}

async function checkStore(tx: Queries, { id: self }: Account, stored: Changeable, next: Changeable): Promise<void> {
  const [before, after] = [stored.users[self], next.users[self]];
  if (before && (before.role !== after?.role || !after.active))
    throw new Refusal(422, 'لا يمكنك إيقاف حسابك أو تغيير دورك بنفسك', 'You cannot deactivate yourself or change your own role');
  if (before && before.email !== after?.email)
    throw new Refusal(422, 'لتغيير بريدك الإلكتروني أدخل كلمة المرور', 'To change your own email, enter your password');
  const users = Object.entries(next.users);
  if (!users.some(([, user]) => user.role === 'admin' && user.active))
    throw new Refusal(422, 'يجب أن يبقى مدير نظام نشط واحد على الأقل', 'At least one active administrator must remain');
  if (users.some(([, { role }]) => stored.roles[role] && !next.roles[role]))
    throw new Refusal(422, 'الدور مسند لمستخدمين. غيّر أدوارهم أولاً', 'This role is assigned to users. Change their role first');
  for (const [id, user] of users) {
    if (!user.ar) throw badRequest();
    if (user.email === stored.users[id]?.email) continue;
    await emailRule(tx, user.email, id);
    if (users.some(([other, { email }]) => other !== id && email === user.email)) throw emailTaken();
  }
}
