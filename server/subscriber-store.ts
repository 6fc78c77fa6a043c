import type { StoreUpload, UserFields } from '../src/cloud/contract.ts';
import { cjs } from '../src/cloud/merging/hash.rules.ts';
import { merge3 } from '../src/cloud/merging/merge.rules.ts';
import type { PortalAccount } from '../src/hr/portal/portal-calls.rules.ts';
import type { TenantStore, User } from '../src/kernel/state.ts';
import type { AuditRecord } from '../src/ledger/records.ts';
import { isRight, type Right } from '../src/ledger/rights.ts';
import type { ApprovalRule, Role } from '../src/tenancy/roles.rules.ts';
import { isOpenTo, mayIn, writerIn } from './access.ts';
import { transactionFor } from './base/transactions.ts';
import type { Database, Queries } from './database/database.ts';
import { badRequest, notYours, Refusal, refusalOf } from './refusals.ts';
import { sightOf } from './rules/views.ts';
import { type Account, emailRule, emailTaken, seenAccount, setActive, setEmail } from './sign-in/accounts.ts';
import { accountsOf, platformChanged, tenantRow } from './stores.ts';

/** The users, roles and approval rules of a subscriber, which several administrators can change at once. */

/** The number of past versions of a subscriber's store that are kept for merging. */
const KEPT = 50;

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

/**
 * The store of a subscriber as an account may see it: only human resources see who may sign in to the portal of employees, in
 * the companies that they may open.
 */
export async function storeFor(db: Queries, account: Account, tenant: string): Promise<StoredStore> {
  const writer = await writerIn(db, account, tenant);
  const { store, version } = await storeOf(db, tenant);
  const ess = (store.ess ?? []).filter(({ cid }) => sightOf(writer) === 'all' && isOpenTo(account, writer, cid));
  return { store: { ...store, ess }, version };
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
      throw new Refusal(409, 'تغيّر المستخدمون أو الأدوار من جهاز آخر', 'Users or roles were changed on another device', {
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
