import { createReadStream, createWriteStream } from 'node:fs';
import { open } from 'node:fs/promises';
import { pipeline as pipe, Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { createGunzip, createGzip } from 'node:zlib';
import type { BackupInfo } from '../../src/cloud/contract.ts';
import { type Piece, piecesOf } from '../../src/kernel/json-stream.ts';
import { isList } from '../books/record-rows.ts';
import { ITSELF } from '../books/stored-books.ts';
import type { Queries } from '../database/database.ts';
import { SCHEMA_VERSION } from '../database/schema.ts';
import { pagesOf } from '../database/transfer.ts';
import { Refusal } from '../refusals.ts';

/** The archive of the whole platform, used for full exports and backups. It is one JSON document. */

export interface ArchiveHead {
  format: 'tarqel-export';
  exportedAt: string;
  why: BackupInfo['why'] | 'export';
  /** The number of companies. */
  count: number;
  /** The version of the database's tables. Archives of earlier releases don't have it. */
  schema?: number;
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
  tenant: { columns: 'id, record, roles, rules, two_step, trial, place' },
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

interface RecordRow {
  member: string;
  place: number;
  key: string;
  text: string;
}

/** The JSON text of a company's document, in parts with a few records each. */
async function* textsOfCompany(snapshot: Queries, company: string): AsyncGenerator<string> {
  let last = { member: '', place: 0, key: '' };
  /** The member that has been started, and the bracket that ends it if it is a list. */
  let [member, bracket]: [string?, string?] = [];
  let comma = '';

  function textOf(row: RecordRow): string {
    if (row.key === ITSELF) {
      const start = `${member === undefined ? '{' : `${bracket},\n`}${JSON.stringify(row.member)}:`;
      const isList = row.text === '[]';
      [member, bracket, comma] = [row.member, isList ? ']' : '', ''];
      return start + (isList ? '[' : row.text);
    }
    // The records of a deleted member may still be there.
    if (row.member !== member) return '';
    const text = comma + row.text;
    comma = ',\n';
    return text;
  }

  for (let isOver = false; !isOver; ) {
    const rows = await snapshot.all<RecordRow>`
      SELECT member, place, key, text FROM record
      WHERE company = ${company} AND text <> '' AND (member, place, key) > (${last.member}, ${last.place}, ${last.key})
      ORDER BY member, place, key LIMIT ${ROWS_AT_ONCE}`;
    yield rows.map(textOf).join('');
    last = rows.at(-1) ?? last;
    isOver = rows.length < ROWS_AT_ONCE;
  }
  yield member === undefined ? '{}' : `${bracket}}`;
}

type Made = Pick<ArchiveHead, 'exportedAt' | 'why'>;

/** The JSON text of the archive, in parts. */
async function* textsOfArchive(snapshot: Queries, { exportedAt, why }: Made): AsyncGenerator<string> {
  const companies = await snapshot.all<{ id: string }>`SELECT id FROM company ORDER BY id`;
  const [format, count, schema] = ['tarqel-export', companies.length, SCHEMA_VERSION] as const;
  yield JSON.stringify({ format, exportedAt, why, count, schema } satisfies ArchiveHead).slice(0, -1);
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
  for (const { id } of companies) {
    yield `${before}${JSON.stringify(id)}:`;
    yield* textsOfCompany(snapshot, id);
    before = ',\n';
  }
  yield companies.length ? '}}' : `${before}}}`;
}

/** Writes the archive, compressed. */
export const packPlatform = (snapshot: Queries, path: string, made: Made): Promise<void> =>
  pipeline(Readable.from(textsOfArchive(snapshot, made)), createGzip(), createWriteStream(path, { mode: 0o600, flush: true }));

async function isPacked(path: string): Promise<boolean> {
  const file = await open(path);
  try {
    const { buffer } = await file.read(Buffer.alloc(2), 0, 2);
    return buffer.readUInt16BE() === 0x1f8b;
  } finally {
    await file.close();
  }
}

export const damaged = (): Refusal =>
  new Refusal(422, 'الملف تالف أو غير مكتمل. استخدم نسخة أخرى', 'The file is damaged or incomplete. Use another backup');

/**
 * Reads an archive, compressed or not. The rows of a table and the records of a company's list come in several pieces,
 * everything else is one piece each.
 */
export async function* readArchive(path: string): AsyncGenerator<Piece> {
  const packed = await isPacked(path);
  const file = createReadStream(path);
  const document = packed ? pipe(file, createGunzip({ chunkSize: 1e6 }), () => {}) : file;
  try {
    yield* piecesOf(document, (inside) => inside.length < 3 || (inside.length === 3 && isList(inside[2] as string)));
  } catch (error) {
    const isDamaged = error instanceof SyntaxError || /^Z_/.test((error as NodeJS.ErrnoException).code ?? '');
    throw isDamaged ? damaged() : error;
  } finally {
    file.destroy();
  }
}

/** Reads only the head of an archive; undefined if the file isn't an archive. */
export async function headOf(path: string): Promise<ArchiveHead | undefined> {
  const head: Record<string, unknown> = {};
  try {
    for await (const { path: inside, value } of readArchive(path)) {
      if (inside.length > 1) break;
      head[inside[0] as string] = value;
    }
  } catch {
    return undefined;
  }
  return head['format'] === 'tarqel-export' ? (head as unknown as ArchiveHead) : undefined;
}

/** The names of the contents of files that an archive needs. */
export async function contentsIn(path: string): Promise<Set<string>> {
  const names = new Set<string>();
  for await (const { path: inside, value } of readArchive(path)) {
    // The books of the companies come last and are most of the archive.
    if (inside[0] === 'companies') break;
    if (inside[1] === 'file' || inside[1] === 'applicant')
      for (const { content } of value as { content: string }[]) names.add(content);
  }
  return names;
}
