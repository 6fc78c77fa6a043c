import type { CompanyData } from '../../ledger/records.ts';
import { cjs } from './hash.rules.ts';
import { isRecArr } from './patch.rules.ts';

/**
 * A company document at one moment, as JSON text: the name of each member with its text in chunks. Long lists have many
 * chunks, so a change affects only a few of them, and two snapshots share the rest.
 */
export type Snapshot = ReadonlyMap<string, readonly string[]>;

export const EMPTY: Snapshot = new Map();

/** Records per chunk. */
const CHUNK = 256;

/** Splits a value into chunks. Those of a list begin with "[" or "," and can be joined; only the closing "]" is missing. */
function chunksOf(value: unknown): string[] {
  if (!Array.isArray(value)) return [cjs(value)];
  return Array.from({ length: Math.max(1, Math.ceil(value.length / CHUNK)) }, (_, n) => {
    const records = value.slice(n * CHUNK, (n + 1) * CHUNK);
    // A first element that is cut off gives the leading comma: adding it to the finished text would copy the whole text.
    return n ? cjs([0, ...records]).slice(2, -1) : cjs(records).slice(0, -1);
  });
}

const isList = ([first]: readonly (string | number)[]): boolean => typeof first === 'string' && first[0] === '[';

export const snapshotOf = (doc: object): Snapshot =>
  new Map(
    Object.entries(doc)
      .filter(([, value]) => value !== undefined)
      .map(([name, value]) => [name, chunksOf(value)]),
  );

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

/** Decodes a difference: gives the later snapshot. */
export const follow = (from: Snapshot, to: Difference): Snapshot =>
  new Map(
    to.map(([name, chunks]) => [
      name,
      chunks.map((chunk) => (typeof chunk === 'number' ? (from.get(name)?.[chunk] as string) : chunk)),
    ]),
  );

/** Like `follow`, with the parsed members in place of their texts. Records in unchanged chunks stay the same objects. */
export function followValues(from: ReadonlyMap<string, unknown>, to: Difference): Map<string, unknown> {
  const memberOf = (name: string, chunks: readonly (string | number)[]): unknown => {
    const known = from.get(name);
    if (isList(chunks) || (typeof chunks[0] === 'number' && Array.isArray(known)))
      return chunks.flatMap((chunk) =>
        typeof chunk === 'number' ? (known as unknown[]).slice(chunk * CHUNK, (chunk + 1) * CHUNK) : recordsIn([chunk]),
      );
    return typeof chunks[0] === 'string' ? JSON.parse(chunks[0]) : known;
  };
  return new Map(to.map(([name, chunks]) => [name, memberOf(name, chunks)]));
}

/** Whether a difference changes nothing. */
export const isNothing = (from: Snapshot, to: Difference): boolean =>
  from.size === to.length &&
  to.every(([name, chunks]) => chunks.length === from.get(name)?.length && chunks.every((chunk, n) => chunk === n));
