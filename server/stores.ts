import { isServedBy, type PlatformAccountant } from '../src/bookkeeping/clients.rules.ts';
import type { PlatformUpload, SessionKind } from '../src/cloud/contract.ts';
import { cjs } from '../src/cloud/merging/hash.rules.ts';
import { largest } from '../src/cloud/merging/merge.rules.ts';
import { nowISO } from '../src/kernel/clock.ts';
import type { PlatformStore, TenantRecord } from '../src/kernel/state.ts';
import type { PlatformBilling } from '../src/platform/billing/billing.rules.ts';
import { JsonText } from './base/json.ts';
import { type BILLED, putBilling } from './database/billing-rows.ts';
import type { Database, Queries } from './database/database.ts';
import { notYours, Refusal } from './refusals.ts';
import { type Account, seenAccount } from './sign-in/accounts.ts';

/** The operator's store with its subscribers and their billing, limited to what each account may see. */

export interface TenantRow {
  id: string;
  record: string;
  roles: string;
  rules: string;
  version: number;
  two_step: 0 | 1;
  trial: 0 | 1;
}

const LOG_LONGEST = 2000;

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
export async function inTenants<T extends { tenant: string }>(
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
export const accountsOf = (db: Queries, tenant: string | null, kind: SessionKind): Promise<Account[]> =>
  tenant === null
    ? db.all<Account>`SELECT * FROM account WHERE tenant IS NULL AND kind = ${kind} ORDER BY place, id`
    : db.all<Account>`SELECT * FROM account WHERE tenant = ${tenant} AND kind = ${kind} ORDER BY place, id`;
