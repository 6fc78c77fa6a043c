import { z } from 'zod';
import { nowMs } from '../../src/kernel/clock.ts';
import type { PlatformStore } from '../../src/kernel/state.ts';
import type { AuditRecord } from '../../src/ledger/records.ts';
import { checkCompanies } from '../../src/tenancy/company-limit.rules.ts';
import type { ApprovalRule, Role } from '../../src/tenancy/roles.rules.ts';
import { companiesFor, companyFor, findCompany, writerIn } from '../access.ts';
import type { Queries } from '../database/database.ts';
import { type Endpoint, type Head, newId, type Server, SIGNED_IN, sinceIn, text, versionForm } from '../endpoint.ts';
import { partOf } from '../forms/form.ts';
import { companyForm, counters } from '../forms/index.ts';
import { notYours } from '../refusals.ts';
import { mayDo, rightsOf } from '../rules/rights.ts';
import { viewOf } from '../rules/views.ts';
import { tellFormerAddress } from '../sign-in/account-mails.ts';
import { type Account, accountNow } from '../sign-in/accounts.ts';
import { changePlatform, platformFor, recordIn, tenantRow, tenantsFor } from '../stores.ts';
import { changeStore, storeFor } from '../subscriber-store.ts';

/** Endpoints with which pages fetch their stores and upload changes. */

/** The largest bodies in bytes. Whole documents contain logos and pictures. */
const LARGEST = { document: 100e6, patch: 10e6, fromReader: 1e6 };

/** A restored backup of a large company takes a minute, on a slow server several. */
const LONGEST_MS = 10 * 60_000;

const HOUR = 3_600_000;

/** The most members in a patch; a document has fewer than a hundred. */
const MEMBERS = 200;

const patchForm = z.object({
  ops: z.array(
    z
      .object({
        c: text,
        id: text,
        r: z.looseObject({ id: text }).optional(),
        del: z.literal(true).optional(),
        h: text.nullable(),
      })
      .refine(({ id, r }) => !r || r.id === id),
  ),
  keys: z.array(z.object({ k: text, v: z.unknown().optional() })).max(MEMBERS),
  audit: z.array(partOf<AuditRecord>({ at: text, user: text, act: text })),
  seq: z.record(text, z.number()),
});

const head = {
  version: versionForm,
  tenant: text.optional(),
  upload: text.optional(),
  books: text.optional(),
  news: z.literal(true).optional(),
};
const uploadForm = z.union([z.object({ ...head, patch: patchForm, expectHash: text }), z.object({ ...head, data: companyForm })]);

/** More roles than a subscriber needs. */
const ROLES = 500;

/** Pages send back what is stored, also roles and rules of earlier releases, which may lack other fields. */
const storeForm = z.object({
  roles: z.array(partOf<Role>({ id: text, perms: z.array(text) })).max(ROLES),
  approvalRules: z.array(partOf<ApprovalRule>({ type: text, roles: z.array(text) })),
  users: z.array(
    z.looseObject({
      id: text,
      ar: text,
      en: text,
      email: text,
      role: text,
      active: z.boolean().optional(),
      companies: z.array(text).optional(),
      lastCo: text.max(100).optional(),
    }),
  ),
  version: versionForm.optional(),
});

/** The server ignores the lists of accounts, and only stores the members that aren't named here. */
const platformForm = partOf<PlatformStore>({
  v: z.number(),
  created: text,
  tenants: z.array(z.looseObject({ id: text })),
  audit: z.array(z.looseObject({ at: text })),
  seq: counters,
});

const platformUpload = z.object({ data: platformForm, version: z.number(), partial: z.literal(true).optional() });

const versionsOf = (rows: readonly { id: string; version: number }[]): Record<string, number> =>
  Object.fromEntries(rows.map(({ id, version }) => [id, version]));

export function install(endpoint: Endpoint, server: Server): void {
  const { db, companies, schedule } = server;

  endpoint('GET /api/versions', { for: SIGNED_IN, right: null }, async ({ account }) => {
    const tenants = await tenantsFor(db, account);
    return {
      plat: (await db.get<{ version: number }>`SELECT version FROM platform`)?.version ?? 0,
      stores: versionsOf(tenants),
      companies: versionsOf(await companiesFor(db, account, tenants)),
    };
  });

  endpoint('GET /api/platform', { for: SIGNED_IN, right: null }, ({ account, c }) => platformFor(db, account, sinceIn(c)));

  endpoint('PUT /api/platform', { for: ['owner'], most: LARGEST.document, body: platformUpload }, async ({ account, body }) => ({
    version: await changePlatform(db, account, body),
  }));

  endpoint('GET /api/tenants/:id/store', { for: SIGNED_IN, right: null }, ({ account, id }) => storeFor(db, account, id));

  endpoint(
    'PUT /api/tenants/:id/store',
    { for: SIGNED_IN, right: null, most: 1e6, body: storeForm },
    async ({ account, body, id }) => {
      const changed = await changeStore(db, account, id, body, {
        note: (tx, ...changes) => companies.noteInAll(tx, id, account.username, ...changes),
        moved: (former) => void tellFormerAddress(server, former),
      });
      await companies.writeNotes(id);
      return changed;
    },
  );
  // What a server that was ended has left.
  schedule.add('trail notes', async () => {
    await companies.writeNotes();
    return nowMs() + HOUR;
  });

  endpoint('GET /api/companies/:id', { for: SIGNED_IN, right: 'open', company: (id) => id }, ({ account, id, c }) =>
    companies.present(id, sinceIn(c), async () => viewOf((await companyFor(db, await accountNow(db, account), id)).writer)),
  );

  /** Users who may restore a backup or add a company can upload whole documents. Users who can only read need little. */
  async function largestUpload({ account, id, c }: Head<Account>): Promise<number> {
    // All users may send that much, so most uploads don't need the checks below.
    const isSmall = Number(c.req.header('Content-Length') || Number.NaN) <= LARGEST.fromReader;
    if (isSmall && !c.req.header('Content-Encoding')) return LARGEST.fromReader;
    const company = await findCompany(db, account, id);
    // For a new company, the operator's people name the subscriber in the body, which isn't read yet.
    if (!company && !account.tenant) return LARGEST.document;
    const { can, worksAtAll } = rightsOf(company?.writer ?? (await writerIn(db, account, account.tenant as string)));
    if (can(company ? 'setup.manage' : 'users.manage')) return LARGEST.document;
    if (!company) throw notYours();
    return worksAtAll ? LARGEST.patch : LARGEST.fromReader;
  }

  async function checkNumber(tx: Queries, tenant: string): Promise<void> {
    await tx.lock(tenant, 'tenant');
    const row = await tx.get<{ present: number }>`SELECT count(*) AS present FROM company WHERE tenant = ${tenant}`;
    checkCompanies(recordIn(await tenantRow(tx, tenant)), row?.present ?? 0);
  }

  // Each record that is sent takes a right of its own.
  const upload = {
    for: SIGNED_IN,
    right: null,
    most: largestUpload,
    compressed: true,
    longest: LONGEST_MS,
    body: uploadForm,
  } as const;
  endpoint('PUT /api/companies/:id', upload, ({ account: caller, body: sent, id }) =>
    companies.upload(id, sent, async (tx) => {
      const account = await accountNow(tx, caller);
      const company = await findCompany(tx, account, id);
      const tenant = 'data' in sent && newId.safeParse(id).success && sent.tenant;
      if (company || !tenant) {
        if (!company || (sent.tenant && sent.tenant !== company.tenant)) throw notYours();
        return company.writer;
      }
      // The id is new: add a company to the subscriber.
      const writer = await writerIn(tx, account, tenant);
      if (!mayDo(writer, 'users.manage')) throw notYours();
      if (!writer.operator) await checkNumber(tx, tenant);
      await companies.enter(tx, id, tenant);
      return writer;
    }),
  );
}
