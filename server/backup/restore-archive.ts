import { z } from 'zod';
import type { RestoreResult } from '../../src/cloud/contract.ts';
import { cjs } from '../../src/cloud/merging/hash.rules.ts';
import { largest } from '../../src/cloud/merging/merge.rules.ts';
import { nowMs } from '../../src/kernel/clock.ts';
import { isList, startDocument } from '../books/record-rows.ts';
import { putBilling } from '../database/billing-rows.ts';
import type { Database, Queries } from '../database/database.ts';
import { SCHEMA_VERSION } from '../database/schema.ts';
import { addRow, dropRows, putRow, type Row } from '../database/transfer.ts';
import { ENVELOPE } from '../forms/index.ts';
import { Refusal } from '../refusals.ts';
import { logPlatform, platformRow } from '../stores.ts';
import { ARCHIVED, type Archived, type ArchivedTable, damaged, headOf, readArchive } from './archive.ts';

/** Restores an archive: the platform, its subscribers and the books of their companies. Everything else is kept. */

const row = z.record(z.string().regex(/^[a-z_]+$/), z.union([z.string(), z.number(), z.null()]));
/** `content` becomes a file name, so it must not contain a path. */
const rowWithContent = row.refine(({ content }) => /^[\w-]{1,60}$/.test(String(content)));

function rowsOf(table: string, value: unknown): readonly Row[] {
  const rows = z.array(['file', 'applicant'].includes(table) ? rowWithContent : row).safeParse(value);
  if (!rows.success) throw damaged();
  return rows.data;
}

/** Whether a member of a company's document, or some records of a list, can be stored. */
function isSound(member: string, value: unknown): boolean {
  const form = isList(member) ? ENVELOPE.accounts : (ENVELOPE as Record<string, z.ZodType>)[member];
  return form?.safeParse(value).success ?? true;
}

/** What an archive holds. */
interface Contents {
  exportedAt: string;
  tenants: string[];
  /** The companies whose books can be stored, and the others. */
  sound: Set<string>;
  failed: string[];
}

/** Reads the whole archive, so that it is refused before anything changes if it can't be restored. */
async function checked(path: string): Promise<Contents> {
  const head = await headOf(path);
  if (!head) throw new Refusal(422, 'الملف ليس نسخة كاملة من ترقل', 'This is not a full Tarqel export');
  if ((head.schema ?? 0) > SCHEMA_VERSION)
    throw new Refusal(
      422,
      'الملف من إصدار أحدث من ترقل. حدّث هذا الخادم أولاً',
      'The file is from a newer release of Tarqel. Update this server first',
    );

  const tenants: string[] = [];
  let hasOwner = false;
  /** The sound members of each company. */
  const members = new Map<string, Set<string>>();
  const failed = new Set<string>();
  for await (const { path: inside, value } of readArchive(path)) {
    const [section, name = '', member = ''] = inside;
    if (section === 'tables' && name in ARCHIVED) {
      const rows = rowsOf(name, value);
      if (name === 'tenant') tenants.push(...rows.map(({ id }) => String(id)));
      if (name === 'account') hasOwner ||= rows.some(({ kind, active }) => kind === 'owner' && !!active);
    } else if (section === 'companies' && name) {
      if (!isSound(member, value)) failed.add(name);
      members.set(name, (members.get(name) ?? new Set()).add(member));
    }
  }
  if (!hasOwner) throw new Refusal(422, 'لا يوجد في الملف مالك نشط للمنصة', 'The file holds no active owner of the platform');

  // A company that has no books yet is one piece without a member.
  for (const [company, found] of members)
    if (!found.has('') && !Object.keys(ENVELOPE).every((member) => found.has(member))) failed.add(company);
  const sound = new Set([...members.keys()].filter((company) => !failed.has(company)));
  return { exportedAt: head.exportedAt, tenants, sound, failed: [...failed] };
}

/**
 * The version of a restored document. An open page may have a later version than a new database, and must notice that
 * its copy is outdated. So restored versions are at least the number of minutes since 1970, which no page has reached.
 */
const nextVersion = (present = 0): number => Math.max(present + 1, Math.floor(nowMs() / 60_000));

async function restorePlatform(tx: Queries, text: string, version: number): Promise<void> {
  const present = await platformRow(tx);
  const data = JSON.parse(text);
  // Archives of earlier releases have the invoices in the platform's row.
  const billing = await putBilling(tx, data.billing, version);
  // Subscribers that are not in the archive keep their numbers.
  const next = { ...data, billing, seq: largest(present.data.seq, data.seq) };
  await tx.run`UPDATE platform SET data = ${cjs(next)}, version = ${version}`;
}

async function restoreTenant(tx: Queries, row: Row): Promise<void> {
  const present = await tx.get<{ version: number }>`SELECT version FROM tenant WHERE id = ${row['id'] as string}`;
  await putRow(tx, 'tenant', { ...row, version: nextVersion(present?.version) });
}

async function restoreAccount(tx: Queries, row: Row): Promise<void> {
  const username = row['username'] as string;
  // The accounts that the archive replaces are already deleted.
  if (await tx.get`SELECT 1 FROM account WHERE username = ${username}`)
    throw new Refusal(
      422,
      `اسم المستخدم ${username} في الملف يستخدمه الآن مشترك آخر. غيّره ثم أعد الاستعادة`,
      `The username ${username} in the file now belongs to another subscriber. Change it, then restore again`,
    );
  await putRow(tx, 'account', row);
}

interface Target {
  /** The companies that are restored. */
  companies: ReadonlySet<string>;
  /** The new version of the platform. */
  version: number;
}

async function restoreRow(tx: Queries, table: ArchivedTable, row: Row, { companies, version }: Target): Promise<void> {
  if (table === 'platform') return restorePlatform(tx, row['data'] as string, version);
  if (table === 'billing') return void (await addRow(tx, table, { ...row, version }));
  if (table === 'tenant') return restoreTenant(tx, row);
  if (table === 'account') return restoreAccount(tx, row);
  const company = table === 'company' ? row['id'] : row['company'];
  if (company !== undefined && !companies.has(String(company))) return;
  if (table === 'company') await putRow(tx, table, row);
  // The archive has no contents of files: a job fetches them from the folder beside it.
  else await addRow(tx, table, 'content' in row ? { ...row, bytes: new Uint8Array(), awaited: 1 } : row);
}

/**
 * Deletes what the archive replaces: the invoices to subscribers, the accounts of the operator and of its subscribers,
 * which ends their sessions, and rows of its companies.
 */
async function dropReplaced(tx: Queries, { tenants, sound }: Contents): Promise<void> {
  await tx.run`DELETE FROM billing`;
  await tx.run`DELETE FROM account WHERE tenant IS NULL`;
  for (const tenant of tenants) {
    await tx.run`DELETE FROM earlier WHERE doc = ${tenant}`;
    await tx.run`DELETE FROM account WHERE tenant = ${tenant}`;
  }
  for (const [table, { of }] of Object.entries<Archived>(ARCHIVED))
    if (of === 'company') for (const company of sound) await dropRows(tx, table as ArchivedTable, of, company);
}

async function replaceDocument(tx: Queries, company: string): ReturnType<typeof startDocument> {
  const present = await tx.get<{ version: number }>`SELECT version FROM company WHERE id = ${company}`;
  return startDocument(tx, { id: company, version: nextVersion(present?.version) });
}

export async function restoreArchive(db: Database, path: string, username: string): Promise<RestoreResult> {
  const contents = await checked(path);
  const { sound, failed, exportedAt } = contents;

  await db.atomic(async (tx) => {
    await tx.lock('', 'platform');
    const off = await tx.all<{ id: string }>`SELECT id FROM account WHERE active = 0`;
    const target = { companies: sound, version: nextVersion((await platformRow(tx)).version) };
    await dropReplaced(tx, contents);
    let [company, addMember]: [string?, Awaited<ReturnType<typeof startDocument>>?] = [];
    for await (const { path: inside, value } of readArchive(path)) {
      const [section, name = '', member] = inside;
      if (section === 'tables' && name in ARCHIVED)
        await Promise.all((value as Row[]).map((row) => restoreRow(tx, name as ArchivedTable, row, target)));
      if (section !== 'companies' || !sound.has(name)) continue;
      if (name !== company) [company, addMember] = [name, await replaceDocument(tx, name)];
      if (member !== undefined) await addMember?.(member, value);
    }
    await logPlatform(tx, username, 'restore', exportedAt);
    // People who have left since the backup stay out. `noticesOf` tells when a subscriber has no administrator then.
    for (const { id } of off) await tx.run`UPDATE account SET active = 0 WHERE id = ${id}`;
  });
  return { companies: sound.size, failed };
}
