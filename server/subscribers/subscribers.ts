import { z } from 'zod';
import type { NewTenant, OwnBooks, Reply } from '../../src/cloud/contract.ts';
import { cjs } from '../../src/cloud/merging/hash.rules.ts';
import { nowISO } from '../../src/kernel/clock.ts';
import { uid } from '../../src/kernel/random.ts';
import type { TenantRecord } from '../../src/kernel/state.ts';
import type {} from '../../src/platform/billing/billing.rules.ts';
import { BOOKS_ADMIN } from '../../src/tenancy/roles.rules.ts';
import { companiesFor, writerIn } from '../access.ts';
import type { Queries } from '../database/database.ts';
import { type Endpoint, newId, type Server, sinceIn, text } from '../endpoint.ts';
import { companyForm } from '../forms/index.ts';
import { approvalRule, role, tenantRecord } from '../forms/new-subscriber.ts';
import { badRequest, Refusal } from '../refusals.ts';
import type { Writer } from '../rules/rights.ts';
import { type Account, prepareAccount } from '../sign-in/accounts.ts';
import { hashOfNothing } from '../sign-in/passwords.ts';
import { logPlatform, platformChanged, platformFor, platformRow, tenantRow } from '../stores.ts';
import { storeOf } from '../subscriber-store.ts';

/** Endpoints for operators to add subscribers with a company and an administrator, and to delete them with all their data. */

const tenantForm = tenantRecord.and(
  z.looseObject({
    id: newId,
    code: text,
    ar: text.min(1),
    companies: z.array(z.looseObject({ id: newId })).length(1),
  }),
);
const start = {
  tenant: tenantForm,
  company: companyForm,
  roles: z.array(role),
  approvalRules: z.array(approvalRule),
};
const newTenant = z.object({
  ...start,
  admin: z.object({ name: text.trim().min(1), username: text, email: text, password: text }),
  seq: z.record(z.string(), z.number()),
});
const ownBooks = z.object({
  ...start,
  admin: z.object({ linkOwner: z.literal(true) }),
  billing: z.object({ books: z.object({ tid: newId, cid: newId }) }),
});

/** All stores of a subscriber, for one of the operator's people. Adds to the operator's log who has opened them. */
export async function openedBooks(
  { db, companies }: Server,
  account: Account,
  id: string,
): Promise<Reply<'GET /api/owner/tenants/:id/full'>> {
  await writerIn(db, account, id);
  const { code } = JSON.parse((await tenantRow(db, id)).record) as TenantRecord;
  await db.atomic((tx) => logPlatform(tx, account.username, 'open', code));
  const { store, version: storeVersion } = await storeOf(db, id);
  // The page opens the books as this user.
  const admin = store.users.find((user) => user.role === 'admin' && user.active !== false);
  return { store, storeVersion, ...(await companies.documents(await companiesFor(db, account, [{ id }]), admin)) };
}

/**
 * Stores a subscriber and the books of its company, and returns their version. The caller must have locked the platform
 * store.
 */
export async function enterTenant(
  { companies }: Server,
  tx: Queries,
  { tenant, company: books, roles, approvalRules }: Pick<NewTenant, 'tenant' | 'company' | 'roles' | 'approvalRules'>,
  code: string,
  writer: () => Promise<Writer>,
): Promise<number> {
  const {
    id,
    companies: [company],
    ...record
  } = tenant;
  if (!company || (await tx.get`SELECT 1 FROM tenant WHERE id = ${id}`)) throw badRequest();
  if (await tx.get`SELECT 1 FROM company WHERE id = ${company.id}`) throw badRequest();
  await tx.run`INSERT INTO tenant (id, record, roles, rules, place) VALUES (${id}, ${cjs({ ...record, code })},
    ${cjs(roles)}, ${cjs(approvalRules)}, (SELECT coalesce(max(place), 0) + 1 FROM tenant))`;
  await companies.enter(tx, company.id, id);
  return companies.begin(tx, company.id, books, await writer());
}

export function install(endpoint: Endpoint, server: Server): void {
  const { db, hashCost } = server;

  const OPERATOR = ['owner'] as const;

  /** The subscriber's number, or the next free number if another operator has taken it. */
  async function freeCode(tx: Queries, code: string, counters: Record<string, number>): Promise<string> {
    const records = await tx.all<{ record: string }>`SELECT record FROM tenant`;
    const taken = new Set(records.map(({ record }) => (JSON.parse(record) as TenantRecord).code));
    let free = code;
    for (let n = counters['t'] ?? 0; taken.has(free); n++) free = `SUB-${String(n + 1).padStart(4, '0')}`;
    return free;
  }

  async function addSubscriber(account: Account, body: NewTenant): Promise<number> {
    const { admin, tenant } = body;
    const name = admin.name.trim();
    const profile = { ar: name, en: name, role: 'admin', companies: [] };
    const { enter } = await prepareAccount({ ...admin, kind: 'user', tenant: tenant.id, profile, mustChange: true }, hashCost);
    return db.atomic(async (tx) => {
      await tx.lock('', 'platform');
      const { data } = await platformRow(tx);
      const code = await freeCode(tx, tenant.code, body.seq);
      const t = Math.max(Number(/\d+$/.exec(code)?.[0]), data.seq['t'] ?? 0);
      const writer = () => writerIn(tx, account, tenant.id);
      const version = await enterTenant(server, tx, { ...body, tenant: { ...tenant, internal: undefined } }, code, writer);
      await enter(tx);
      await tx.run`UPDATE platform SET version = version + 1, data = ${cjs({ ...data, seq: { ...data.seq, t } })}`;
      return version;
    });
  }

  /**
   * Adds the operator's own books, if they don't exist yet. Their administrator can't sign in: operators open them from
   * the console.
   */
  const addOwnBooks = (account: Account, body: OwnBooks): Promise<number> =>
    db.atomic(async (tx) => {
      const { tenant, billing } = body;
      const { tid, cid } = billing.books;
      if (tid !== tenant.id || cid !== tenant.companies[0]?.id) throw badRequest();
      await tx.lock('', 'platform');
      const records = await tx.all<{ record: string }>`SELECT record FROM tenant`;
      if (records.some(({ record }) => (JSON.parse(record) as TenantRecord).internal))
        throw new Refusal(409, 'حسابات شركتك موجودة', 'Your company books already exist');
      const writer = () => writerIn(tx, account, tid);
      const version = await enterTenant(server, tx, { ...body, tenant: { ...tenant, internal: true } }, tenant.code, writer);
      const { ar, en } = JSON.parse(account.profile);
      const profile = cjs({ ar, en, role: 'admin', companies: [], owner: account.id, created: nowISO() });
      await tx.run`INSERT INTO account (id, kind, tenant, username, email, profile, password, place)
        VALUES (${uid()}, 'user', ${tid}, ${BOOKS_ADMIN}, '', ${profile}, ${hashOfNothing(hashCost)}, 1)`;
      const { data } = await platformRow(tx);
      const linked = { ...data, billing: { ...data.billing, books: { tid, cid } } };
      await tx.run`UPDATE platform SET version = version + 1, data = ${cjs(linked)}`;
      return version;
    });

  const newSubscriber = { for: OPERATOR, most: 5e6, body: z.union([newTenant, ownBooks]) };
  endpoint('POST /api/owner/tenants', newSubscriber, async ({ account, body, c }) => {
    const companyVersion = await ('billing' in body ? addOwnBooks(account, body) : addSubscriber(account, body));
    const { data: plat, version: platVersion } = await platformFor(db, account, sinceIn(c));
    const { store, version: storeVersion } = await storeOf(db, body.tenant.id);
    return { platVersion, plat, store, storeVersion, companyVersion };
  });

  endpoint('DELETE /api/owner/tenants/:id', { for: OPERATOR }, async ({ account, id, c }) => {
    await tenantRow(db, id);
    await db.atomic(async (tx) => {
      for (const company of await companiesFor(tx, account, [{ id }])) await tx.lock(company.id);
      await tx.run`DELETE FROM earlier WHERE doc = ${id}`;
      await tx.run`DELETE FROM tenant WHERE id = ${id}`;
      await platformChanged(tx);
    });
    const { data: plat, version: platVersion } = await platformFor(db, account, sinceIn(c));
    return { platVersion, plat };
  });

  endpoint('GET /api/owner/tenants/:id/full', { for: OPERATOR }, ({ account, id }) => openedBooks(server, account, id));
}
