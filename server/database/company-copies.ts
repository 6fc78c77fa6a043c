import { getHeapStatistics } from 'node:v8';
import { cjs } from '../../src/cloud/merging/hash.rules.ts';
import type { CompanyData } from '../../src/ledger/records.ts';
import type { Queries } from './database.ts';

/**
 * A cache of company documents, as JSON texts. When the version in the database is newer than the cached one, only the
 * changed chunks are read again. So it doesn't matter which server has changed the document.
 */

/** Records per chunk. The statement below contains the number as text, so that both engines use integer division. */
const CHUNK = 256;
/** The place of a member's own row: one chunk before its records. */
export const PLACE_OF_MEMBER = -CHUNK;

/** The largest number of characters in the cache. A parsed document takes about five bytes per character. */
const MEMORY = Math.max(40e6, getHeapStatistics().heap_size_limit / 20);

interface Chunk {
  text: string;
  /** The parsed text, once the document has been read. */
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

const EMPTY = { version: -1, members: new Map(), size: 0 };

/** The chunks that contain records. Empty when the member is not a list, or an empty one. */
const recordChunks = (chunks: ReadonlyMap<number, Chunk>): Chunk[] =>
  [...chunks].flatMap(([n, chunk]) => (n >= 0 && chunk.text ? [chunk] : []));

/** The JSON text of each member, in parts, so that large documents aren't copied before they are sent. */
export const textsOfMembers = ({ members }: Copy): [name: string, texts: string[]][] =>
  [...members].map(([name, chunks]) => {
    const texts = recordChunks(chunks).flatMap(({ text }, n) => (n ? [',', text] : [text]));
    return [name, texts.length ? ['[', ...texts, ']'] : [chunks.get(-1)?.text ?? 'null']];
  });

export const textsOf = (copy: Copy): string[] => [
  '{',
  ...textsOfMembers(copy).flatMap(([name, texts], n) => [`${n ? ',' : ''}${cjs(name)}:`, ...texts]),
  '}',
];

function parsed(chunk: Chunk): unknown[] {
  chunk.records ??= JSON.parse(`[${chunk.text}]`) as unknown[];
  return chunk.records;
}

/** The parsed records of a list, read-only. */
export const listIn = ({ members }: Copy, name: string): unknown[] =>
  recordChunks(members.get(name) ?? new Map()).flatMap(parsed);

/** The parsed document, read-only. Records in unchanged chunks are the same objects as before. */
export const documentOf = ({ members }: Copy): CompanyData =>
  Object.fromEntries(
    [...members].map(([name, chunks]) => {
      const records = recordChunks(chunks).flatMap(parsed);
      return [name, records.length ? records : parsed(chunks.get(-1) ?? { text: 'null' })[0]];
    }),
  ) as unknown as CompanyData;

interface ChunkRow {
  member: string;
  chunk: number;
  /** Null when all of its records have been deleted. */
  text: string | null;
}

function withChunks(copy: Copy, rows: readonly ChunkRow[], version: number): Copy {
  const members = new Map([...copy.members].map(([name, chunks]) => [name, new Map(chunks)]));
  let { size } = copy;
  for (const { member, chunk, text } of rows) {
    const chunks = members.get(member) ?? new Map<number, Chunk>();
    size += (text?.length ?? 0) - (chunks.get(chunk)?.text.length ?? 0);
    members.set(member, chunks.set(chunk, { text: text ?? '' }));
  }
  for (const [name, chunks] of members) if (!chunks.get(-1)?.text) members.delete(name);
  return { ...copy, version, members, size };
}

/** Places whose records are read at once, so that other requests get their turn in between. */
const AT_ONCE = 16 * CHUNK;

/**
 * Reads a large company in parts; of a smaller one, nothing. Others may change the company meanwhile: the copy has the
 * version from before, so that everything newer is read again.
 */
async function readInParts(queries: Queries, id: string, copy: Copy, version: number): Promise<Copy | undefined> {
  const lists = await queries.all<{ member: string; last: number; records: number }>`
    SELECT member, max(place) AS last, count(*) AS records FROM record WHERE company = ${id} GROUP BY member ORDER BY member`;
  if (lists.reduce((sum, { records }) => sum + records, 0) <= AT_ONCE) return undefined;
  const rows: ChunkRow[] = [];
  for (const { member, last } of lists)
    for (let from = PLACE_OF_MEMBER; from <= last; from += AT_ONCE)
      rows.push(
        ...(await queries.all<ChunkRow>`
          SELECT member, place / 256 AS chunk, string_agg(text, ',' ORDER BY place) AS text FROM record
          WHERE company = ${id} AND member = ${member} AND place >= ${from} AND place < ${from + AT_ONCE} AND text <> ''
          GROUP BY member, place / 256 ORDER BY place / 256`),
      );
  return withChunks(copy, rows, version);
}

/** Reads the chunks that have changed since the copy was made, in one statement, so that they are of the same version. */
async function refreshed(queries: Queries, id: string, copy: Copy, version: number): Promise<Copy> {
  const rows = await queries.all<ChunkRow & { version: number }>`
    SELECT company.version, changed.member, changed.chunk,
      (SELECT string_agg(text, ',' ORDER BY place) FROM record
        WHERE company = ${id} AND member = changed.member AND text <> ''
          AND place >= changed.chunk * 256 AND place < (changed.chunk + 1) * 256) AS text
    FROM company
    JOIN (SELECT DISTINCT member, place / 256 AS chunk FROM record WHERE company = ${id} AND version > ${copy.version}) AS changed
      ON company.id = ${id}
    ORDER BY changed.member, changed.chunk`;
  return withChunks(copy, rows, rows[0]?.version ?? version);
}

export function createCopies() {
  const copies = new Map<string, Copy>();

  function keep(id: string, copy: Copy): void {
    copies.delete(id);
    copies.set(id, copy);
    let size = [...copies.values()].reduce((sum, cached) => sum + cached.size, 0);
    for (const [oldest, cached] of copies) {
      if (size <= MEMORY || oldest === id) break;
      copies.delete(oldest);
      size -= cached.size;
    }
  }

  /** The current document of a company. Within a transaction, it includes the changes of that transaction. */
  async function read(queries: Queries, id: string, cached = copies.get(id)): Promise<Copy> {
    const row = await queries.get<Pick<Copy, 'version' | 'created'> & { replaced: number }>`
      SELECT version, created, replaced FROM company WHERE id = ${id}`;
    const { version, created, replaced } = row ?? { version: 0, created: '', replaced: 0 };
    const isUsable = cached?.created === created && cached.version >= replaced && cached.version <= version;
    const known = isUsable ? cached : { ...EMPTY, created };
    const large = isUsable ? undefined : await readInParts(queries, id, known, version);
    // The company may have been changed or replaced since.
    if (large) return read(queries, id, large);

    const latest = known.version === version ? known : await refreshed(queries, id, known, version);
    queries.afterCommit(() => keep(id, latest));
    return latest;
  }

  return { read: (queries: Queries, id: string): Promise<Copy> => read(queries, id) };
}
