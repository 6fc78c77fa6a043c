import { cclone, cjs, same } from './hash.rules.ts';

/**
 * The three-way merge: `base` is what both sides started from, `mine` and `theirs` what each made of it.
 * What one side changed arrives; what both changed differently is a conflict and stays as theirs.
 */

type Values = Record<string, unknown>;

export const isRecord = (value: unknown): value is Values => typeof value === 'object' && value !== null && !Array.isArray(value);

interface Merge<T> {
  out: T;
  conflicts: number;
}

/** Changes none of its inputs and shares nothing with them. */
export function merge3<T extends object>(
  base: T | null | undefined,
  mine: T | null | undefined,
  theirs: T | null | undefined,
): Merge<T> {
  const { out, conflicts } = mergeRecords(base ?? {}, mine ?? {}, theirs ?? {});
  return { out: cclone(out) as T, conflicts };
}

function mergeRecords(base: object, mine: object, theirs: object): Merge<Values> {
  // Neither a lookup nor the result may reach what every object inherits.
  const [b, m, t] = [base, mine, theirs].map((one) => new Map<string, unknown>(Object.entries(one))) as [Side, Side, Side];
  const out = new Map(t);
  let conflicts = 0;
  for (const name of new Set([...b.keys(), ...m.keys(), ...t.keys()])) {
    const merged = mergeValues(name, b.get(name), m.get(name), t.get(name));
    conflicts += merged.conflicts;
    if (merged.out === undefined) out.delete(name);
    else out.set(name, merged.out);
  }
  return { out: Object.fromEntries(out), conflicts };
}

type Side = Map<string, unknown>;

/** Figures in a list belong together, such as the twelve months of a budget. */
const areFigures = (list: readonly unknown[]): boolean => list.some((value) => typeof value === 'number');

function mergeValues(name: string, b: unknown, m: unknown, t: unknown): Merge<unknown> {
  if (same(m, b)) return { out: t, conflicts: 0 };
  if (same(t, b) || same(t, m)) return { out: m, conflicts: 0 };
  if (name === 'seq' && isRecord(m) && isRecord(t)) return { out: largest(t, m), conflicts: 0 };
  const time = latestChange(name, m, t);
  if (time) return { out: time, conflicts: 0 };
  const areLists = Array.isArray(m) && Array.isArray(t) && (Array.isArray(b) || b === undefined);
  if (areLists && !areFigures([...m, ...t])) return mergeLists(b ?? [], m, t);
  if (isRecord(m) && isRecord(t)) return mergeRecords(isRecord(b) ? b : {}, m, t);
  return { out: t, conflicts: 1 };
}

/** The field `at` tells when a record was last changed: the later time holds. */
export const latestChange = (name: string, a: unknown, b: unknown): string | undefined =>
  name === 'at' && typeof a === 'string' && typeof b === 'string' ? (a > b ? a : b) : undefined;

/** Counters never go back. */
export function largest(a: Values, b: Values): Record<string, number> {
  const number = (value: unknown): number => Number(value) || 0;
  const out = new Map(Object.entries(a) as [string, number][]);
  for (const [key, value] of Object.entries(b)) out.set(key, Math.max(number(out.get(key)), number(value)));
  return Object.fromEntries(out);
}

function mergeLists(b: unknown[], m: unknown[], t: unknown[]): Merge<unknown[]> {
  const key = keyOf([b, m, t]);
  if (!key) {
    // Without keys a list is only ever added to, as the audit trail is.
    const known = new Set([...b, ...t].map(cjs));
    return { out: [...t, ...m.filter((one) => !known.has(cjs(one)))], conflicts: 0 };
  }
  const index = (list: unknown[]) => new Map((list as Values[]).map((one) => [one[key], one]));
  const [earlier, own, other] = [index(b), index(m), index(t)];
  let conflicts = 0;
  const out: Values[] = [];
  for (const id of new Set([...other.keys(), ...own.keys()])) {
    const [before, mine, theirs] = [earlier.get(id), own.get(id), other.get(id)];
    const unchanged = same(mine, before);
    const clash = !unchanged && !same(theirs, before) && !same(theirs, mine);
    const kept = unchanged || clash ? theirs : mine;
    if (kept) out.push(kept);
    if (clash) conflicts++;
  }
  for (const [id, before] of earlier) if (!own.has(id) && other.has(id) && !same(other.get(id), before)) conflicts++;
  return { out, conflicts };
}

/** What tells the records of the lists apart: accounts and tax codes have a code and no id, approval rules a type. */
export function keyOf(lists: readonly (readonly unknown[])[]): string | undefined {
  const has = (key: string) => lists.every((list) => list.every((one) => isRecord(one) && one[key] != null));
  const distinct = (key: string) =>
    lists.every((list) => new Set((list as Values[]).map((one) => one[key])).size === list.length);
  if (has('id')) return 'id';
  return ['code', 'type'].find((key) => has(key) && distinct(key));
}
