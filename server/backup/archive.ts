import { createWriteStream } from 'node:fs';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { createGzip } from 'node:zlib';
import type { BackupInfo } from '../../src/cloud/contract.ts';
import { createCopies, textsOf } from '../database/company-copies.ts';
import type { Queries } from '../database/database.ts';
import { pagesOf } from '../database/transfer.ts';

/** The archive of the whole platform, used for full exports and backups. */

export interface ArchiveHead {
  format: 'tarqel-export';
  exportedAt: string;
  why: BackupInfo['why'] | 'export';
  /** The number of companies. */
  count: number;
}

export interface Archived {
  /** The archived columns. Versions are left out, as they count the changes of one database. */
  columns: string;
  /** The column with the owner of a row. Restoring a backup replaces all rows of the owners in it. */
  of?: 'company' | 'tenant';
}

/**
 * The tables in an archive, besides the companies' documents. The contents of files are not in the archive: backups keep
 * them in a folder beside it.
 */
export const ARCHIVED = {
  platform: { columns: 'data' },
  billing: { columns: 'kind, id, tenant, place, text' },
  tenant: { columns: 'id, record, roles, rules, two_step, place' },
  account: { columns: '*', of: 'tenant' },
  company: { columns: 'id, tenant, ar, en, created, place' },
  file: { columns: 'id, company, name, type, account, coalesce(content, id) AS content' },
  applicant: { columns: 'id, created, status, notes, data, coalesce(content, id) AS content' },
  lead: { columns: '*' },
  visit: { columns: '*' },
  pay_key: { columns: '*', of: 'company' },
  pay_link: { columns: '*', of: 'company' },
  // Existing links are kept: restoring could bring back a link that was replaced since.
  portal_link: { columns: '*' },
  // Existing keys are kept as well: a key that was revoked since must not work again.
  api_key: { columns: '*' },
  webhook: { columns: '*', of: 'company' },
} satisfies Record<string, Archived>;

export type ArchivedTable = keyof typeof ARCHIVED;

const ROWS_AT_ONCE = 1000;

/** The JSON text of the archive, in parts, so that no more than one company is in memory. */
async function* textsOfArchive(snapshot: Queries, head: Omit<ArchiveHead, 'count'>): AsyncGenerator<string> {
  const companies = await snapshot.all<{ id: string }>`SELECT id FROM company ORDER BY id`;
  yield JSON.stringify({ ...head, count: companies.length } satisfies ArchiveHead).slice(0, -1);
  let before = ',"tables":{';
  for (const [table, { columns }] of Object.entries(ARCHIVED)) {
    yield `${before}"${table}":[`;
    before = '';
    for await (const rows of pagesOf(snapshot, table as ArchivedTable, ROWS_AT_ONCE, columns)) {
      yield before + rows.map((row) => JSON.stringify(row)).join(',\n');
      before = ',\n';
    }
    before = '],\n';
  }
  before = ']},\n"companies":{';
  const copies = createCopies();
  for (const { id } of companies) {
    yield `${before}${JSON.stringify(id)}:`;
    yield* textsOf(await copies.read(snapshot, id));
    before = ',\n';
  }
  yield companies.length ? '}}' : `${before}}}`;
}

/** Writes the archive, compressed. */
export const packPlatform = (snapshot: Queries, path: string, head: Omit<ArchiveHead, 'count'>): Promise<void> =>
  pipeline(Readable.from(textsOfArchive(snapshot, head)), createGzip(), createWriteStream(path, { mode: 0o600 }));
