import { getHeapStatistics } from 'node:v8';
import { cjs } from '../../src/cloud/merging/hash.rules.ts';
import type { AnyRecord } from '../../src/ledger/books.ts';
import type { CompanyData } from '../../src/ledger/records.ts';
import { nextTurn } from './batches.ts';
import type { Queries } from './database.ts';

/**
 * A cache of company documents, as JSON texts of 32 records each. When the version in the database is newer than the cached
 * one, only chunks with changed records are read again. So it doesn't matter which server has changed the document.
 */

/** Records per chunk; `changedChunks` has the same number. */
const CHUNK = 32;
/** The place of a member's own row, before its records. */
export const PLACE_OF_MEMBER = -256;
/** The chunk of that row. */
const OWN = PLACE_OF_MEMBER / CHUNK;

/** The number of past versions that are kept for merging. What was deleted before is no longer known. */
export const REMEMBERED = 2000;

/** The largest number of characters in the cache. A parsed document takes about five bytes per character. */
const MEMORY = Math.max(40e6, getHeapStatistics().heap_size_limit / 20);

interface Chunk {
  /** The records as JSON texts, with commas in between. */
  text: string;
  /** The parsed records, once the document has been read. */
  records?: unknown[];
}

export interface Copy {
  version: number;
  /** When the company was added. It shows whether the id now belongs to another company than the cached one. */
  created: string;
  /** The chunks of each member by number. */
  members: ReadonlyMap<string, ReadonlyMap<number, Chunk>>;
  /** The number of characters. */
  size: number;
}

const EMPTY: Copy = { version: -1, created: '', members: new Map(), size: 0 };

/** The chunks of a list. None when the member is not a list, or an empty one. */
const recordChunks = (chunks: ReadonlyMap<number, Chunk>): Chunk[] =>
  [...chunks].flatMap(([n, chunk]) => (n >= 0 && chunk.text ? [chunk] : []));

function parsed(chunk: Chunk): unknown[] {
  chunk.records ??= JSON.parse(`[${chunk.text}]`) as unknown[];
  return chunk.records;
}

/**
 * What somebody sees of the records of some lists: all or a part of a record, or nothing. All other lists are seen as they
 * are.
 */
export type View = ReadonlyMap<string, (record: AnyRecord) => AnyRecord | undefined>;

/** The text of a chunk as somebody sees its records. */
function seenText(chunk: Chunk, see: (record: AnyRecord) => AnyRecord | undefined): string {
  const records = parsed(chunk) as AnyRecord[];
  const seen = records.map(see);
  return seen.every((record, n) => record === records[n]) ? chunk.text : seen.filter(Boolean).map(cjs).join();
}

/** The JSON text of each member, in parts, so that large documents aren't copied before they are sent. */
export const textsOfMembers = ({ members }: Copy, view?: View): [name: string, texts: string[]][] =>
  [...members].map(([name, chunks]) => {
    const see = view?.get(name);
    const texts = recordChunks(chunks).map((chunk) => (see ? seenText(chunk, see) : chunk.text));
    const shown = texts.filter(Boolean);
    if (shown.length) return [name, ['[', ...shown.map((text, n) => (n ? `,${text}` : text)), ']']];
    return [name, [chunks.get(OWN)?.text ?? '']];
  });

export const textsOf = (copy: Copy, view?: View): string[] => [
  '{',
  ...textsOfMembers(copy, view).flatMap(([name, texts], n) => [`${n ? ',' : ''}${cjs(name)}:`, ...texts]),
  '}',
];

/** The records of all chunks. With `flatMap`, large books would take six times as long. */
function recordsOf(chunks: readonly Chunk[]): unknown[] {
  const parts = chunks.map(parsed);
  const records = new Array<unknown>(parts.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const part of parts) for (const record of part) records[at++] = record;
  return records;
}

/** The parsed records of a list, read-only. */
export const listIn = ({ members }: Copy, name: string): unknown[] => recordsOf(recordChunks(members.get(name) ?? new Map()));

/** The parsed document, read-only. Records in unchanged chunks are the same objects as before. */
export const documentOf = ({ members }: Copy): CompanyData =>
  Object.fromEntries(
    [...members].map(([name, chunks]) => {
      const records = recordsOf(recordChunks(chunks));
      return [name, records.length ? records : parsed(chunks.get(OWN) as Chunk)[0]];
    }),
  ) as unknown as CompanyData;

/** Characters that are parsed at once. Others would wait for a third of a second if it were all that `IN_SERVER` allows. */
const PARSED = 1e6;

/** Parses all records, or those of some lists, so that reading them takes no time. Other requests get their turn in between. */
export async function parseRecords(copy: Copy, lists?: { has(name: string): boolean }): Promise<Copy> {
  let length = 0;
  for (const [name, chunks] of copy.members)
    for (const chunk of lists && !lists.has(name) ? [] : chunks.values()) {
      if (chunk.records) continue;
      parsed(chunk);
      length += chunk.text.length;
      if (length < PARSED) continue;
      length = 0;
      await nextTurn();
    }
  return copy;
}

/** The documents of copies that have been read. */
const documents = new WeakMap<Copy, CompanyData>();

/** The same document for everybody who reads the copy. It is read-only, also its lists. */
export function sharedDocumentOf(copy: Copy): CompanyData {
  const document = documents.get(copy) ?? documentOf(copy);
  documents.set(copy, document);
  return document;
}

/** What is read at once. Others have to wait for that. */
interface Limit {
  records: number;
  bytes: number;
}

/** Reading so much takes a tenth of a second. */
const IN_SERVER: Limit = { records: 120_000, bytes: 12e6 };
/** Within a transaction, nobody can save meanwhile. */
const IN_TRANSACTION: Limit = { records: 4096, bytes: 4e6 };

/** The books are too large for the server itself: a helper answers the request, see `createLongRequests`. */
export class LargeBooks extends Error {
  readonly company: string;
  constructor(company: string) {
    super('The books are too large to be read in this process');
    this.company = company;
  }
}

/** Whether more has changed since a version than the limit allows. Without a `list`, all of the books count. */
async function isMore(queries: Queries, id: string, list: string, since: number, { records, bytes }: Limit): Promise<boolean> {
  const changed = await queries.get<{ records: number; bytes: number | null }>`
    SELECT count(*) AS records, sum(bytes) AS bytes FROM (
      SELECT octet_length(text) AS bytes FROM record
      WHERE company = ${id} AND version > ${since} AND ${list} IN ('', member) LIMIT ${records + 1}
    ) AS changed`;
  return !!changed && (changed.records > records || (changed.bytes ?? 0) > bytes);
}

interface Row {
  latest: number;
  replaced: number;
  member: string;
  chunk: number;
  /** Null when all records were deleted. */
  text: string | null;
}

/** Reads the chunks with changes since a version, in one statement, so that all are of the same version. */
const changedChunks = (queries: Queries, id: string, list: string, since: number): Promise<Row[]> =>
  queries.all<Row>`
    WITH changed AS MATERIALIZED (
      SELECT DISTINCT member, place / 32 AS chunk FROM record
      WHERE company = ${id} AND version > ${since} AND ${list} IN ('', member)
    )
    SELECT company.version AS latest, replaced, member, chunk, (
      SELECT string_agg(text, ',' ORDER BY place) FROM record
      WHERE company = company.id AND member = changed.member AND place >= 32 * chunk AND place < 32 * chunk + 32 AND text <> ''
    ) AS text
    FROM company CROSS JOIN changed WHERE company.id = ${id} ORDER BY member, chunk`;

function withChunks(copy: Copy, rows: readonly Row[], version: number): Copy {
  const members = new Map(copy.members);
  const changed = new Map<string, Map<number, Chunk>>();
  let { size } = copy;
  for (const { member, chunk, text } of rows) {
    const chunks = changed.get(member) ?? new Map(members.get(member));
    changed.set(member, chunks);
    members.set(member, chunks);
    size += (text ?? '').length - (chunks.get(chunk)?.text.length ?? 0);
    chunks.set(chunk, { text: text ?? '' });
  }
  for (const [name, chunks] of changed) if (!chunks.get(OWN)?.text) members.delete(name);
  return { ...copy, version, members, size };
}

/** `isHelper` says that reading may take long, as nobody waits for it. */
export function createCopies(isHelper = false) {
  const copies = new Map<string, Copy>();
  /** What was too large to be read, each with the version in which the books took the place of others. */
  const large = new Map<string, number>();

  function keep(name: string, copy: Copy): void {
    copies.delete(name);
    copies.set(name, copy);
    let size = [...copies.values()].reduce((sum, cached) => sum + cached.size, 0);
    for (const [oldest, cached] of copies) {
      if (size <= MEMORY || oldest === name) break;
      copies.delete(oldest);
      size -= cached.size;
    }
  }

  /** The current copy of a document, or of one of its lists. Unless it `isPatient`, nothing is returned if it takes long. */
  async function read(queries: Queries, id: string, list: string, isPatient: boolean): Promise<Copy | undefined> {
    const name = `${id} ${list}`;
    const row = await queries.get<Pick<Copy, 'version' | 'created'> & { replaced: number }>`
      SELECT version, created, replaced FROM company WHERE id = ${id}`;
    const { version, created, replaced } = row ?? { version: 0, created: '', replaced: 0 };
    const oldest = Math.max(replaced, version - REMEMBERED);
    const cached = copies.get(name);
    const isUsable = cached?.created === created && cached.version >= oldest && cached.version <= version;
    const known = isUsable ? cached : { ...EMPTY, created };
    if (known.version === version) return known;

    if (!isPatient) {
      if (await isMore(queries, id, list, known.version, IN_TRANSACTION)) return undefined;
    } else if (!isHelper) {
      const wasLarge = !isUsable && large.get(name) === replaced;
      if (wasLarge || (await isMore(queries, id, list, known.version, IN_SERVER))) {
        large.set(name, replaced);
        throw new LargeBooks(id);
      }
    }

    const rows = await changedChunks(queries, id, list, known.version);
    // Other books may have taken the place of the former ones meanwhile.
    if (isUsable && rows[0] && rows[0].replaced > known.version) {
      copies.delete(name);
      return read(queries, id, list, isPatient);
    }
    const latest = withChunks(known, rows, rows[0]?.latest ?? version);
    queries.afterCommit(() => keep(name, latest));
    return latest;
  }

  const underWay = new Map<string, Promise<unknown>>();

  return {
    /** The current document of a company, or only one of its lists. What several people open at once is only read once. */
    async read(queries: Queries, id: string, list = ''): Promise<Copy> {
      const name = `${id} ${list}`;
      const earlier = underWay.get(name) ?? Promise.resolve();
      const reading = earlier.catch(() => {}).then(() => read(queries, id, list, true) as Promise<Copy>);
      underWay.set(name, reading);
      try {
        return await reading;
      } finally {
        if (underWay.get(name) === reading) underWay.delete(name);
      }
    },
    /**
     * The same within a transaction, with its changes. Unless it `isPatient`, it returns nothing if many records have to be
     * read: others would wait for that.
     */
    readWithin: (tx: Queries, id: string, isPatient: boolean, list = ''): Promise<Copy | undefined> =>
      read(tx, id, list, isPatient),
  };
}
