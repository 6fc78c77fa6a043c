import { completed } from '../../kernel/steps.ts';
import type { CompanyData } from '../../ledger/records.ts';
import { cjs } from './hash.rules.ts';
import { isRecArr } from './patch.rules.ts';

/**
 * A company document at one moment, as JSON text: the name of each member with its text in chunks. Long lists have many
 * chunks, so a change affects only a few of them, and two snapshots share the rest.
 */
export type Snapshot = ReadonlyMap<string, readonly string[]>;

export const EMPTY: Snapshot = new Map();

/** Records per chunk of a long list. In short lists each record has its own: one payroll run has a line for every employee. */
const CHUNK = 256;
const chunkSize = ({ length }: readonly unknown[]): number => (length > CHUNK ? CHUNK : 1);

const isList = ([first]: readonly (string | number)[]): boolean => typeof first === 'string' && first[0] === '[';

/** The members of a document. Lists are split into the chunks of their snapshot, as copies: open books change their own lists. */
export type Values = ReadonlyMap<string, unknown>;

type Chunks = readonly (readonly unknown[])[];

export const valuesOf = (doc: object): Values =>
  new Map(
    Object.entries(doc)
      .filter(([, value]) => value !== undefined)
      .map(([name, value]) => [name, Array.isArray(value) ? chunksOf(value) : value]),
  );

/** Splits a list into chunks. Those of an earlier state that have the same records are used again. */
function chunksOf(list: readonly unknown[], earlier: Chunks = []): Chunks {
  const size = chunkSize(list);
  return Array.from({ length: Math.max(1, Math.ceil(list.length / size)) }, (_, n) => {
    const [start, end] = [n * size, Math.min((n + 1) * size, list.length)];
    const known = earlier[n];
    return known && isPart(known, list, start, end) ? known : list.slice(start, end);
  });
}

function isPart(records: readonly unknown[], list: readonly unknown[], start: number, end: number): boolean {
  if (records.length !== end - start) return false;
  // A plain loop is the fastest: every save compares all records of a large company.
  for (let at = start; at < end; at++) if (records[at - start] !== list[at]) return false;
  return true;
}

/** The text of a chunk begins with "[" or ",", so that chunks can be joined; only the closing "]" is missing. */
const textOfChunk = (records: readonly unknown[], n: number): string =>
  // A first element that is cut off gives the leading comma: adding it to the finished text would copy the whole text.
  n ? cjs([0, ...records]).slice(2, -1) : cjs(records).slice(0, -1);

/** A snapshot with the values that it was made from. */
export interface Written {
  snapshot: Snapshot;
  values: Values;
}

/**
 * Writes a document as text. Of lists, only chunks with new or deleted records and with those in `changed` are written;
 * the others are taken from an earlier state. It can be interrupted after each chunk.
 */
export function* writing(doc: object, earlier?: Written, changed: ReadonlySet<unknown> = new Set()): Generator<void, Written> {
  const snapshot = new Map<string, readonly string[]>();
  const values = new Map<string, unknown>();
  // To find a few records, searching the chunks for them is faster than looking up each record.
  const few = changed.size < 50 && [...changed].filter((target) => !Array.isArray(target));
  const hasChanged = (records: readonly unknown[]): boolean =>
    few ? few.some((record) => records.includes(record)) : records.some((record) => changed.has(record));
  for (const [name, value] of Object.entries(doc)) {
    if (value === undefined) continue;
    if (!Array.isArray(value)) {
      snapshot.set(name, [cjs(value)]);
      values.set(name, value);
      continue;
    }
    const [texts, known] = [earlier?.snapshot.get(name), earlier?.values.get(name)];
    const before = Array.isArray(known) ? (known as Chunks) : [];
    const chunks = chunksOf(value, before);
    values.set(name, chunks);
    const written: string[] = [];
    for (const [n, records] of chunks.entries()) {
      const known = records === before[n] && !hasChanged(records) && texts?.[n];
      if (!known) yield;
      written.push(known || textOfChunk(records, n));
    }
    snapshot.set(name, written);
  }
  return { snapshot, values };
}

export const write = (...args: Parameters<typeof writing>): Written => completed(writing(...args));

export const snapshotOf = (doc: object): Snapshot => write(doc).snapshot;

/** The chunks that make the complete text of a member when they are joined. */
export const textsOf = (chunks: readonly string[]): readonly string[] => (isList(chunks) ? [...chunks, ']'] : chunks);

export const textOf = (snapshot: Snapshot): string =>
  `{${[...snapshot].map(([name, chunks]) => `${cjs(name)}:${textsOf(chunks).join('')}`).join(',')}}`;

/** The document of a snapshot, or only some of its members. */
export const documentOf = (snapshot: Snapshot, names: Iterable<string> = snapshot.keys()): CompanyData =>
  JSON.parse(textOf(new Map([...names].flatMap((name) => (snapshot.has(name) ? [[name, snapshot.get(name) ?? []]] : [])))));

const recordsIn = (chunks: readonly string[]): unknown[] =>
  JSON.parse(
    `[${chunks
      .map((chunk) => chunk.slice(1))
      .filter(Boolean)
      .join(',')}]`,
  );

/** A record that is changed, or deleted when there is no `after`. Without a key, it is known to be new. */
type Changed = readonly [list: string, key: string | undefined, after: object | undefined];

/**
 * Some members of a document. Of a long list, it only has the chunks at these places: those in which the changed records
 * can be, and the last one, to which new records are added.
 */
export interface Part {
  doc: CompanyData;
  places: ReadonlyMap<string, readonly number[]>;
}

/** Whether one of the ids is in the chunk. Searching a text is ten times faster than parsing it. */
function hasId(chunk: string, ids: ReadonlySet<string>): boolean {
  for (const [, id] of chunk.matchAll(/"id":("(?:[^"\\]|\\.)*")/g)) if (ids.has(id as string)) return true;
  return false;
}

/** The members with these names, and the part of the lists that is needed to change some records. */
export function partOf(snapshot: Snapshot, names: Iterable<string>, changes: Iterable<Changed>): Part {
  const whole = new Set(names);
  const sought = new Map<string, { ids: Set<string>; deletes: boolean }>();
  for (const [list, key, after] of changes) {
    const { ids, deletes } = sought.get(list) ?? { ids: new Set(), deletes: false };
    sought.set(list, { ids: key === undefined ? ids : ids.add(cjs(key)), deletes: deletes || !after });
  }
  const lists: Record<string, unknown> = {};
  const places = new Map<string, readonly number[]>();
  for (const [name, { ids, deletes }] of sought) {
    const chunks = snapshot.get(name) ?? [];
    // Accounts have a code in place of an id.
    if (whole.has(name) || name === 'accounts' || recordsIn(chunks.slice(0, 1)).length < CHUNK) {
      whole.add(name);
      continue;
    }
    const all = [...chunks.keys()];
    const found = all.filter((n) => n === all.length - 1 || (ids.size && hasId(chunks[n] as string, ids)));
    // All records after a deleted one move up.
    const own = deletes ? all.slice(found[0]) : found;
    places.set(name, own);
    lists[name] = recordsIn(own.map((n) => chunks[n] as string));
  }
  return { doc: { ...documentOf(snapshot, whole), ...lists }, places };
}

/** The snapshot with a part of its document as it was changed. */
export function withPart(snapshot: Snapshot, { doc, places }: Part, changed: CompanyData): Snapshot {
  const next = new Map(snapshot);
  for (const name of Object.keys(doc)) if (!(name in changed)) next.delete(name);
  const members = Object.entries(changed);
  const whole = Object.fromEntries(members.filter(([name]) => !places.has(name)));
  for (const [name, chunks] of write(whole, { snapshot, values: valuesOf(doc) }).snapshot) next.set(name, chunks);
  for (const [name, records] of members) {
    const own = places.get(name);
    if (!own) continue;
    const chunks = [...(snapshot.get(name) ?? [])];
    const others = chunks.length - own.length;
    const count = Math.ceil(records.length / CHUNK);
    for (let n = 0; n < count; n++) {
      const place = own[n] ?? others + n;
      chunks[place] = textOfChunk(records.slice(n * CHUNK, (n + 1) * CHUNK), place);
    }
    next.set(name, chunks.slice(0, others + count));
  }
  return next;
}

/**
 * The differing parts of two snapshots, as two small documents. They have only the members that differ, and lists of
 * records only have the records of chunks that the other snapshot doesn't have.
 */
export function differing(a: Snapshot, b: Snapshot): [CompanyData, CompanyData] {
  const small: [Record<string, unknown>, Record<string, unknown>] = [{}, {}];
  for (const name of new Set([...a.keys(), ...b.keys()])) {
    const sides = [a.get(name) ?? [], b.get(name) ?? []] as const;
    const [own, other] = sides;
    if (own.length === other.length && own.every((chunk, n) => chunk === other[n]) && name !== 'seq') continue;
    const lists = sides.map((chunks, n) => {
      const shared = new Set(n ? own : other);
      return isList(chunks) ? recordsIn(chunks.filter((chunk) => !shared.has(chunk))) : undefined;
    });
    const ofRecords = lists.some(isRecArr) && lists.every((list) => !list?.length || isRecArr(list));
    for (const [n, chunks] of sides.entries())
      if (chunks.length) small[n as 0][name] = ofRecords ? lists[n] : JSON.parse(textsOf(chunks).join(''));
  }
  return small as unknown as [CompanyData, CompanyData];
}

/** A snapshot encoded with the help of an earlier one: a number stands for the earlier chunk at this index. */
export type Difference = [name: string, chunks: (string | number)[]][];

export const difference = (from: Snapshot, to: Snapshot): Difference =>
  [...to].map(([name, chunks]) => {
    const known = from.get(name);
    return [name, chunks.map((chunk, n) => (chunk === known?.[n] ? n : chunk))];
  });

/** Characters in a part of a difference. Copying a whole large document to the worker would hold up the page. */
const PART = 1e6;

/** Splits a difference into parts. The names of lists that are split are in several of them. */
export function* partsOf(to: Difference): Generator<Difference> {
  let part: Difference = [];
  let size = 0;
  for (const [name, chunks] of to) {
    let own: (string | number)[] = [];
    part.push([name, own]);
    for (const chunk of chunks) {
      if (size > PART) {
        yield part;
        own = [];
        part = [[name, own]];
        size = 0;
      }
      own.push(chunk);
      if (typeof chunk === 'string') size += chunk.length;
    }
  }
  yield part;
}

/** Decodes a difference, or its parts one after the other: gives the later snapshot. */
export function follow(from: Snapshot, to: Difference): Snapshot {
  const next = new Map<string, string[]>();
  for (const [name, chunks] of to) {
    const known = from.get(name);
    const texts = chunks.map((chunk) => (typeof chunk === 'number' ? (known?.[chunk] as string) : chunk));
    next.set(name, next.get(name)?.concat(texts) ?? texts);
  }
  return next;
}

/**
 * Like `follow`, for the values. Records in unchanged chunks stay the same objects. It can be interrupted after each
 * chunk.
 */
export function* followValues(from: Values, to: Difference): Generator<void, Values> {
  const values = new Map<string, unknown>();
  for (const [name, chunks] of to) {
    const [known, first] = [from.get(name), chunks[0]];
    if (!isList(chunks) && !(typeof first === 'number' && Array.isArray(known))) {
      values.set(name, typeof first === 'string' ? JSON.parse(first) : known);
      continue;
    }
    const own: unknown[] = [];
    for (const chunk of chunks) {
      if (typeof chunk === 'string') yield;
      own.push(typeof chunk === 'string' ? recordsIn([chunk]) : (known as Chunks)[chunk]);
    }
    values.set(name, own);
  }
  return values;
}

/** The document with these values. */
export const documentWith = (values: Values): CompanyData =>
  Object.fromEntries(
    [...values].map(([name, value]) => [name, Array.isArray(value) ? value.flat() : value]),
  ) as unknown as CompanyData;

/** Whether a difference changes nothing. */
export const isNothing = (from: Snapshot, to: Difference): boolean =>
  from.size === to.length &&
  to.every(([name, chunks]) => chunks.length === from.get(name)?.length && chunks.every((chunk, n) => chunk === n));
