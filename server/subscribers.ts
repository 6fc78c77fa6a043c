import { z } from 'zod';
import type { Reply } from '../src/cloud/contract.ts';
import { cjs } from '../src/cloud/hash.rules.ts';
import type { TenantRecord } from '../src/kernel/state.ts';
import { type Account, prepareAccount } from './accounts.ts';
import type { Queries } from './database.ts';
import { type Endpoint, newId, type Server, text } from './endpoint.ts';
import { companyForm } from './forms/index.ts';
import { badRequest } from './refusals.ts';
import { companiesFor, logPlatform, platformChanged, platformFor, platformRow, storeOf, tenantRow, writerIn } from './stores.ts';
import { storeForm } from './uploads.ts';

/** The operator adds subscribers, each with a company and an administrator, and deletes them with everything they have. */

const tenantForm = z.looseObject({
  id: newId,
  code: text,
  ar: text.min(1),
  companies: z.array(z.looseObject({ id: newId })).length(1),
});
const newTenant = z.object({
  tenant: tenantForm,
  admin: z.object({ name: text.trim().min(1), username: text, email: text, password: text }),
  company: companyForm,
  roles: storeForm.shape.roles,
  approvalRules: storeForm.shape.approvalRules,
  seq: z.record(z.string(), z.number()),
});

/** All stores of a subscriber, for one of the operator's people who opens them. The operator's log names who did. */
export async function openedBooks(
  { db, companies }: Server,
  account: Account,
  id: string,
): Promise<Reply<'GET /api/owner/tenants/:id/full'>> {
  await writerIn(db, account, id);
  const { code } = JSON.parse((await tenantRow(db, id)).record) as TenantRecord;
  await db.atomic((tx) => logPlatform(tx, account.username, 'open', code));
  const { store, version: storeVersion } = await storeOf(db, id);
  // The books are opened in the place of this user.
  const admin = store.users.find((user) => user.role === 'admin' && user.active !== false);
  return { store, storeVersion, ...(await companies.documents(await companiesFor(db, account, id), admin)) };
}

export function install(endpoint: Endpoint, server: Server): void {
  const { db, companies, hashCost } = server;

  const OPERATOR = ['owner'] as const;

  /** The subscriber's number, or the next free number if another operator has taken it. */
  async function freeCode(tx: Queries, code: string, counters: Record<string, number>): Promise<string> {
    const records = await tx.all<{ record: string }>`SELECT record FROM tenant`;
    const taken = new Set(records.map(({ record }) => (JSON.parse(record) as TenantRecord).code));
    let free = code;
    for (let n = counters['t'] ?? 0; taken.has(free); n++) free = `SUB-${String(n + 1).padStart(4, '0')}`;
    return free;
  }

  endpoint('POST /api/owner/tenants', { for: OPERATOR, most: 5e6, body: newTenant }, async ({ account, body }) => {
    const {
      id,
      companies: [company],
      ...record
    } = body.tenant;
    const { admin } = body;
    const name = admin.name.trim();
    const profile = { ar: name, en: name, role: 'admin', companies: [] };
    const { code: recoveryCode, enter } = await prepareAccount(
      { ...admin, kind: 'user', tenant: id, profile, mustChange: true },
      hashCost,
    );
    const companyVersion = await db.atomic(async (tx) => {
      if (!company || (await tx.get`SELECT 1 FROM tenant WHERE id = ${id}`)) throw badRequest();
      if (await tx.get`SELECT 1 FROM company WHERE id = ${company.id}`) throw badRequest();
      await tx.lock('', 'platform');
      const { data } = await platformRow(tx);
      const code = await freeCode(tx, record.code, body.seq);
      const t = Math.max(Number(/\d+$/.exec(code)?.[0]), data.seq['t'] ?? 0);
      await tx.run`INSERT INTO tenant (id, record, roles, rules, place) VALUES (${id}, ${cjs({ ...record, code })},
        ${cjs(body.roles)}, ${cjs(body.approvalRules)}, (SELECT coalesce(max(place), 0) + 1 FROM tenant))`;
      await companies.enter(tx, company.id, id);
      const version = await companies.replace(tx, company.id, body.company, await writerIn(tx, account, id));
      await enter(tx);
      await tx.run`UPDATE platform SET version = version + 1, data = ${cjs({ ...data, seq: { ...data.seq, t } })}`;
      return version;
    });
    const { data: plat, version: platVersion } = await platformFor(db, account);
    const { store, version: storeVersion } = await storeOf(db, id);
    return { platVersion, plat, store, storeVersion, companyVersion, recoveryCode };
  });

  endpoint('DELETE /api/owner/tenants/:id', { for: OPERATOR }, async ({ account, id }) => {
    await tenantRow(db, id);
    await db.atomic(async (tx) => {
      for (const company of await companiesFor(tx, account, id)) await tx.lock(company.id);
      await tx.run`DELETE FROM earlier WHERE doc = ${id}`;
      await tx.run`DELETE FROM tenant WHERE id = ${id}`;
      await platformChanged(tx);
    });
    const { data: plat, version: platVersion } = await platformFor(db, account);
    return { platVersion, plat };
  });

  endpoint('GET /api/owner/tenants/:id/full', { for: OPERATOR }, ({ account, id }) => openedBooks(server, account, id));
}
