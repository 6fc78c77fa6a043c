import { getHeapStatistics } from 'node:v8';
import { cjs } from '../../src/cloud/merging/hash.rules.ts';
import type { AnyRecord } from '../../src/ledger/books.ts';
import type { CompanyData } from '../../src/ledger/records.ts';
import { nextTurn } from './batches.ts';
import type { Queries } from './database.ts';

/**
 * A cache of company documents, as JSON texts. When the version in the database is newer than the cached one, only the
 * changed records are read again. So it doesn't matter which server has changed the document.
 */

/** Records per chunk. */
const CHUNK = 32;
/** The place of a member's own row, before its records. */
export const PLACE_OF_MEMBER = -256;
/** The chunk of that row. */
const OWN = PLACE_OF_MEMBER / CHUNK;

/** The number of past versions that are kept for merging. What was deleted before is no longer known. */
export const REMEMBERED = 2000;

/** The largest number of characters in the cache. A parsed document takes about five bytes per character. */
const MEMORY = Math.max(40e6, getHeapStatistics().heap_size_limit / 20);

/** Characters whose records are worked through at once, so that other requests get their turn in between. */
const PARSED = 1e6;

interface Chunk {
  /** By place. Empty where a record was deleted. */
  texts: string[];
  /** The parsed records, once the document has been read. */
  records?: unknown[];
  /** All records as JSON text, once the document has been sent. */
  text?: string;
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

const textsIn = (chunk: Chunk | undefined): string[] => chunk?.texts.filter(Boolean) ?? [];

/** The chunks of a list. None when the member is not a list, or an empty one. */
const recordChunks = (chunks: ReadonlyMap<number, Chunk>): Chunk[] =>
  [...chunks].flatMap(([n, chunk]) => (n >= 0 ? [chunk] : []));

/** Adds the texts up with `+`, which only links them in memory: `join` would copy them. */
function textOf(chunk: Chunk): string {
  chunk.text ??= textsIn(chunk).reduce((text, record) => (text ? `${text},${record}` : record), '');
  return chunk.text;
}

/**
 * What somebody sees of the records of some lists: all or a part of a record, or nothing. All other lists are seen as they
 * are.
 */
export type View = ReadonlyMap<string, (record: AnyRecord) => AnyRecord | undefined>;

/** The texts of the records in a list as somebody sees them. Payrolls of a thousand employees take a while. */
async function seenTexts(chunks: readonly Chunk[], see: (record: AnyRecord) => AnyRecord | undefined): Promise<string[]> {
  const texts: string[] = [];
  let length = 0;
  for (const chunk of chunks) {
    const records: AnyRecord[] = [];
    for (const [n, text] of textsIn(chunk).entries()) {
      const record = (chunk.records?.[n] ?? JSON.parse(text)) as AnyRecord;
      records.push(record);
      const seen = see(record);
      if (seen) texts.push(seen === record ? text : cjs(seen));
      length += text.length;
      if (length < PARSED) continue;
      length = 0;
      await nextTurn();
    }
    chunk.records ??= records;
  }
  return texts;
}

/** The JSON text of each member, in parts, so that large documents aren't copied before they are sent. */
export const textsOfMembers = ({ members }: Copy, view?: View): Promise<[name: string, texts: string[]][]> =>
  Promise.all(
    [...members].map(async ([name, chunks]): Promise<[string, string[]]> => {
      const records = recordChunks(chunks);
      const see = view?.get(name);
      const texts = see ? await seenTexts(records, see) : records.map(textOf).filter(Boolean);
      if (texts.length) return [name, ['[', ...texts.map((text, n) => (n ? `,${text}` : text)), ']']];
      return [name, textsIn(chunks.get(OWN))];
    }),
  );

export const textsOf = async (copy: Copy, view?: View): Promise<string[]> => [
  '{',
  ...(await textsOfMembers(copy, view)).flatMap(([name, texts], n) => [`${n ? ',' : ''}${cjs(name)}:`, ...texts]),
  '}',
];

function parsed(chunk: Chunk): unknown[] {
  chunk.records ??= JSON.parse(`[${textsIn(chunk).join(',')}]`) as unknown[];
  return chunk.records;
}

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

/** The documents of copies that have been read. */
const documents = new WeakMap<Copy, CompanyData>();

/** The same, with pauses in which other requests get their turn. It is shared, also its lists. */
export async function documentInParts(copy: Copy): Promise<CompanyData> {
  let length = 0;
  for (const chunk of [...copy.members.values()].flatMap((chunks) => [...chunks.values()])) {
    if (chunk.records) continue;
    parsed(chunk);
    length += textsIn(chunk).reduce((sum, text) => sum + text.length, 0);
    if (length < PARSED) continue;
    length = 0;
    await nextTurn();
  }
  const document = documents.get(copy) ?? documentOf(copy);
  documents.set(copy, document);
  return document;
}

interface Row {
  member: string;
  place: number;
  /** Empty when the record was deleted. */
  text: string;
}

function withRows(copy: Copy, rows: readonly Row[], version: number): Copy {
  const members = new Map([...copy.members].map(([name, chunks]) => [name, new Map(chunks)]));
  const changed = new Set<Chunk>();
  let { size } = copy;
  for (const { member, place, text } of rows) {
    const chunks = members.get(member) ?? new Map<number, Chunk>();
    members.set(member, chunks);
    const n = Math.floor(place / CHUNK);
    let chunk = chunks.get(n);
    if (!chunk || !changed.has(chunk)) {
      chunk = { texts: [...(chunk?.texts ?? [])] };
      changed.add(chunk);
      chunks.set(n, chunk);
    }
    const { texts } = chunk;
    const at = place - n * CHUNK;
    while (texts.length < at) texts.push('');
    size += text.length - (texts[at]?.length ?? 0);
    texts[at] = text;
  }
  for (const [name, chunks] of members) if (!textsIn(chunks.get(OWN)).length) members.delete(name);
  return { ...copy, version, members, size };
}

/** Places and bytes that are read at once, so that other requests get their turn in between, and memory for what they need. */
const PLACES = 4096;
const BYTES = 4e6;

interface ChangedList {
  member: string;
  first: number;
  last: number;
  records: number;
  bytes: number;
}

/** The lists with changes since the copy was made, if there are so many that they have to be read in parts. */
async function manyChanges(queries: Queries, id: string, copy: Copy): Promise<ChangedList[] | undefined> {
  const lists = await queries.all<ChangedList>`
    WITH changed AS MATERIALIZED (
      SELECT member, place, octet_length(text) AS bytes FROM record WHERE company = ${id} AND version > ${copy.version}
    )
    SELECT member, min(place) AS first, max(place) AS last, count(*) AS records, sum(bytes) AS bytes
    FROM changed GROUP BY member ORDER BY member`;
  const total = (count: 'records' | 'bytes'): number => lists.reduce((sum, list) => sum + list[count], 0);
  return total('records') > PLACES || total('bytes') > BYTES ? lists : undefined;
}

/**
 * Others may change the company meanwhile: the copy has the version from before, so that everything newer is read again.
 */
async function readInParts(
  queries: Queries,
  id: string,
  copy: Copy,
  lists: readonly ChangedList[],
  version: number,
): Promise<Copy> {
  const rows: Row[] = [];
  for (const { member, first, last } of lists)
    for (let from = first; from <= last; ) {
      const next = from + PLACES;
      // One record may have more bytes than that.
      const part = await queries.get<{ last: number | null }>`
        SELECT coalesce(max(CASE WHEN bytes <= ${BYTES} THEN place END), min(place)) AS last
        FROM (
          SELECT place, sum(octet_length(text)) OVER (ORDER BY place) AS bytes FROM record
          WHERE company = ${id} AND member = ${member} AND place >= ${from} AND place < ${next} AND version > ${copy.version}
        ) AS sizes`;
      const to = part?.last ?? next - 1;
      rows.push(
        ...(await queries.all<Row>`
          SELECT member, place, text FROM record
          WHERE company = ${id} AND member = ${member} AND place >= ${from} AND place <= ${to} AND version > ${copy.version}
          ORDER BY place`),
      );
      from = to + 1;
      // Within a transaction, SQLite answers at once.
      await nextTurn();
    }
  return withRows(copy, rows, version);
}

/** Reads the records that have changed since the copy was made, in one statement, so that they are of the same version. */
async function refreshed(queries: Queries, id: string, copy: Copy, version: number): Promise<Copy> {
  const rows = await queries.all<Row & { latest: number }>`
    SELECT company.version AS latest, record.member, record.place, record.text FROM company
    JOIN record ON record.company = company.id AND record.version > ${copy.version}
    WHERE company.id = ${id} ORDER BY record.member, record.place`;
  return withRows(copy, rows, rows[0]?.latest ?? version);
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

  /** Without `isPatient`, nothing is returned if it takes long. */
  async function read(queries: Queries, id: string, isPatient: boolean, cached = copies.get(id)): Promise<Copy | undefined> {
    const row = await queries.get<Pick<Copy, 'version' | 'created'> & { replaced: number }>`
      SELECT version, created, replaced FROM company WHERE id = ${id}`;
    const { version, created, replaced } = row ?? { version: 0, created: '', replaced: 0 };
    const oldest = Math.max(replaced, version - REMEMBERED);
    const isUsable = cached?.created === created && cached.version >= oldest && cached.version <= version;
    const known = isUsable ? cached : { ...EMPTY, created };
    const isCurrent = known.version === version;
    const many = isCurrent ? undefined : await manyChanges(queries, id, known);
    if (many && !isPatient) return undefined;
    // The company may have been changed or replaced since.
    if (many) return read(queries, id, isPatient, await readInParts(queries, id, known, many, version));

    const latest = isCurrent ? known : await refreshed(queries, id, known, version);
    queries.afterCommit(() => keep(id, latest));
    return latest;
  }

  const underWay = new Map<string, Promise<unknown>>();

  return {
    /** The current document of a company. Large books that several people open at once are only read once. */
    async read(queries: Queries, id: string): Promise<Copy> {
      const earlier = underWay.get(id) ?? Promise.resolve();
      const reading = earlier.catch(() => {}).then(() => read(queries, id, true) as Promise<Copy>);
      underWay.set(id, reading);
      try {
        return await reading;
      } finally {
        if (underWay.get(id) === reading) underWay.delete(id);
      }
    },
    /**
     * The same within a transaction, with its changes. Unless it `isPatient`, it returns nothing if many records have to be
     * read: others would wait for that.
     */
    readWithin: (tx: Queries, id: string, isPatient: boolean): Promise<Copy | undefined> => read(tx, id, isPatient),
  };
}
