import { z } from 'zod';
import { cjs } from '../src/cloud/hash.rules.ts';
import type { TenantRecord } from '../src/kernel/state.ts';
import { prepareAccount } from './accounts.ts';
import { companyForm } from './company-form.ts';
import { type Endpoint, newId, type Server, text } from './endpoint.ts';
import { badRequest } from './refusals.ts';
import { companiesFor, logPlatform, platformChanged, platformFor, storeOf, tenantRow, writerIn } from './stores.ts';
import { storeForm } from './uploads.ts';

/** The operator's subscribers: they come with a company and an administrator, and go with all they have. */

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

export function install(endpoint: Endpoint, { db, companies, hashCost }: Server): void {
  const OPERATOR = ['owner'] as const;

  /** The subscriber's number; the next free one when two operators took the same. */
  function freeCode(code: string, counters: Record<string, number>): string {
    const taken = new Set(db.all<{ code: string }>`SELECT record ->> 'code' AS code FROM tenant`.map((one) => one.code));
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
      db,
      { ...admin, kind: 'user', tenant: id, profile, mustChange: true },
      hashCost,
    );
    const companyVersion = db.atomic(() => {
      if (!company || db.get`SELECT 1 FROM tenant WHERE id = ${id}` || db.get`SELECT 1 FROM company WHERE id = ${company.id}`)
        throw badRequest();
      const { data } = platformFor(db, account);
      const code = freeCode(record.code, body.seq);
      const t = Math.max(Number(/\d+$/.exec(code)?.[0]), data.seq['t'] ?? 0);
      db.run`INSERT INTO tenant (id, record, roles, rules) VALUES (${id}, ${cjs({ ...record, code })}, ${cjs(body.roles)}, ${cjs(body.approvalRules)})`;
      companies.enter(company.id, id);
      companies.write(company.id, body.company, writerIn(db, account, id));
      enter();
      db.run`UPDATE platform SET version = version + 1, data = json_set(data, '$.seq.t', ${t})`;
      return companies.document(company.id).version;
    });
    const { data: plat, version: platVersion } = platformFor(db, account);
    const { store, version: storeVersion } = storeOf(db, id);
    return { platVersion, plat, store, storeVersion, companyVersion, recoveryCode };
  });

  endpoint('DELETE /api/owner/tenants/:id', { for: OPERATOR }, ({ account, id }) => {
    tenantRow(db, id);
    db.atomic(() => {
      db.run`DELETE FROM earlier WHERE doc = ${id} OR doc IN (SELECT id FROM company WHERE tenant = ${id})`;
      db.run`DELETE FROM tenant WHERE id = ${id}`;
      platformChanged(db);
    });
    const { data: plat, version: platVersion } = platformFor(db, account);
    return { platVersion, plat };
  });

  endpoint('GET /api/owner/tenants/:id/full', { for: OPERATOR }, ({ account, id }) => {
    const { store, version: storeVersion } = storeOf(db, id);
    logPlatform(db, account.username, 'open', (JSON.parse(tenantRow(db, id).record) as TenantRecord).code);
    const documents = companiesFor(db, account, id).map((one) => [one.id, companies.document(one.id)] as const);
    return {
      store,
      storeVersion,
      companies: Object.fromEntries(documents.map(([company, { data }]) => [company, data])),
      companyVer: Object.fromEntries(documents.map(([company, { version }]) => [company, version])),
    };
  });
}
