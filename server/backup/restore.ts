import { z } from 'zod';
import { cjs } from '../../src/cloud/merging/hash.rules.ts';
import { largest } from '../../src/cloud/merging/merge.rules.ts';
import { nowMs } from '../../src/kernel/clock.ts';
import type { CompanyData } from '../../src/ledger/records.ts';
import { storeDocument } from '../books/record-rows.ts';
import { totalsOf } from '../books/totals.ts';
import { putBilling } from '../database/billing-rows.ts';
import type { Queries } from '../database/database.ts';
import { addRow, dropRows, putRow, type Row } from '../database/transfer.ts';
import type { Endpoint, Server } from '../endpoint.ts';
import { companyForm } from '../forms/index.ts';
import { Refusal } from '../refusals.ts';
import { logPlatform, platformRow } from '../stores.ts';
import { ARCHIVED, type Archived, type ArchivedTable } from './archive.ts';
import { RESTORED_FILES } from './awaited-files.ts';

/** Restores an archive: the platform, its subscribers and the books of their companies. Everything else is kept. */

const LARGEST = 500e6;
const LONGEST_MS = 30 * 60_000;

const row = z.record(z.string().regex(/^[a-z_]+$/), z.union([z.string(), z.number(), z.null()]));
/** `content` becomes a file name, so it must not contain a path. */
const rowWithContent = row.refine(({ content }) => /^[\w-]{1,60}$/.test(String(content)));
const archive = z.looseObject({
  format: z.literal('tarqel-export'),
  exportedAt: z.string(),
  confirm: z.literal('RESTORE'),
  tables: z.looseObject({
    ...Object.fromEntries(Object.keys(ARCHIVED).map((table) => [table, z.array(row).optional()])),
    platform: z.array(row).length(1),
    file: z.array(rowWithContent),
    applicant: z.array(rowWithContent),
  }),
  companies: z.record(z.string(), z.looseObject({})),
});

type Tables = Readonly<Partial<Record<ArchivedTable, readonly Row[]>>>;

/**
 * The version of a restored document. An open page may have a later version than a new database, and must notice that
 * its copy is outdated. So restored versions are at least the number of minutes since 1970, which no page has reached.
 */
const nextVersion = (present = 0): number => Math.max(present + 1, Math.floor(nowMs() / 60_000));

const versionsIn = (rows: readonly { id: string; version: number }[]): Map<string, number> =>
  new Map(rows.map(({ id, version }) => [id, version]));

async function restorePlatform(tx: Queries, { platform = [], billing: records = [] }: Tables): Promise<void> {
  await tx.lock('', 'platform');
  const present = await platformRow(tx);
  const version = nextVersion(present.version);
  const data = JSON.parse(String(platform[0]?.['data']));
  await tx.run`DELETE FROM billing`;
  // Archives of earlier releases have the invoices in the platform's row.
  const billing = await putBilling(tx, data.billing, version);
  for (const record of records) await addRow(tx, 'billing', { ...record, version });
  // Subscribers that are not in the archive keep their numbers.
  const next = { ...data, billing, seq: largest(present.data.seq, data.seq) };
  await tx.run`UPDATE platform SET data = ${cjs(next)}, version = ${version}`;
}

async function restoreTenants(tx: Queries, tenants: readonly Row[]): Promise<void> {
  const versions = versionsIn(await tx.all`SELECT id, version FROM tenant`);
  for (const tenant of tenants) {
    const id = String(tenant['id']);
    await tx.run`DELETE FROM earlier WHERE doc = ${id}`;
    await putRow(tx, 'tenant', { ...tenant, version: nextVersion(versions.get(id)) });
  }
}

/** Replaces the accounts of the operator and of all subscribers in the archive. This ends their sessions. */
async function restoreAccounts(tx: Queries, tenants: readonly Row[], accounts: readonly Row[]): Promise<void> {
  await tx.run`DELETE FROM account WHERE tenant IS NULL`;
  for (const { id } of tenants) await tx.run`DELETE FROM account WHERE tenant = ${id as string}`;
  const others = await tx.all<{ username: string }>`SELECT username FROM account`;
  const taken = new Set(others.map(({ username }) => username));
  for (const account of accounts) {
    const username = String(account['username']);
    if (taken.has(username))
      throw new Refusal(
        422,
        `اسم المستخدم ${username} في الملف يستخدمه الآن مشترك آخر. غيّره ثم أعد الاستعادة`,
        `The username ${username} in the file now belongs to another subscriber. Change it, then restore again`,
      );
    await putRow(tx, 'account', account);
  }
}

/** Whether the books can be stored. */
function isSound(doc: unknown): doc is CompanyData {
  if (!companyForm.safeParse(doc).success) return false;
  try {
    totalsOf(doc as CompanyData);
    return true;
  } catch {
    return false;
  }
}

async function restoreCompanies(
  tx: Queries,
  rows: readonly Row[],
  documents: Readonly<Record<string, unknown>>,
): Promise<Set<string>> {
  const versions = versionsIn(await tx.all`SELECT id, version FROM company`);
  const restored = new Set<string>();
  for (const company of rows) {
    const id = String(company['id']);
    const doc = documents[id];
    if (!isSound(doc)) continue;
    await putRow(tx, 'company', company);
    await storeDocument(tx, { id, version: nextVersion(versions.get(id)) }, doc);
    restored.add(id);
  }
  return restored;
}

/** Replaces the rows of companies in the archive. Rows without a company are only added if they are missing. */
async function restoreRows(tx: Queries, tables: Tables, companies: ReadonlySet<string>): Promise<void> {
  for (const [name, { of }] of Object.entries<Archived>(ARCHIVED)) {
    const table = name as ArchivedTable;
    if (['platform', 'billing', 'tenant', 'account', 'company'].includes(table)) continue;
    if (of) for (const company of companies) await dropRows(tx, table, of, company);
    for (const { ...row } of tables[table] ?? []) {
      if ('company' in row && !companies.has(String(row['company']))) continue;
      // The archive has no contents of files: a job fetches them from the folder beside it.
      if ('content' in row) Object.assign(row, { bytes: new Uint8Array(), awaited: 1 });
      await addRow(tx, table, row);
    }
  }
}

export function install(endpoint: Endpoint, { db, schedule }: Server): void {
  endpoint(
    'POST /api/owner/import',
    { for: ['owner'], most: LARGEST, longest: LONGEST_MS, body: archive },
    async ({ account, body }) => {
      const { tables, companies: documents, exportedAt } = body as unknown as { tables: Tables } & z.infer<typeof archive>;
      const { tenant = [], account: accounts = [], company = [] } = tables;
      if (!accounts.some(({ kind, active }) => kind === 'owner' && active))
        throw new Refusal(422, 'لا يوجد في الملف مالك نشط للمنصة', 'The file holds no active owner of the platform');

      const result = await db.atomic(async (tx) => {
        await restorePlatform(tx, tables);
        await restoreTenants(tx, tenant);
        await restoreAccounts(tx, tenant, accounts);
        const restored = await restoreCompanies(tx, company, documents);
        await restoreRows(tx, tables, restored);
        await logPlatform(tx, account.username, 'restore', exportedAt);
        return { companies: restored.size, failed: Object.keys(documents).filter((id) => !restored.has(id)) };
      });
      void schedule.look(RESTORED_FILES);
      return result;
    },
  );
}
