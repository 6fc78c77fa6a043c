import { cclone, cjs, same } from './hash.rules.ts';

/**
 * Three-way merge: `base` is the version that both sides started from, `mine` and `theirs` are their versions of it.
 * A value that both changed differently is a conflict and stays as in `theirs`.
 */

type Values = Record<string, unknown>;

export const isRecord = (value: unknown): value is Values => typeof value === 'object' && value !== null && !Array.isArray(value);

interface Merge<T> {
  out: T;
  conflicts: number;
}

/** The result is a deep copy. */
export function merge3<T extends object>(
  base: T | null | undefined,
  mine: T | null | undefined,
  theirs: T | null | undefined,
): Merge<T> {
  const { out, conflicts } = mergeRecords(base ?? {}, mine ?? {}, theirs ?? {});
  return { out: cclone(out) as T, conflicts };
}

/** The working hours in the settings belong to what held before them. When both sides have changed that, they are not mixed. */
const HOURS = ['formerHours', 'start', 'end', 'hours', 'grace', 'weekend'];

const isClash = ([base, mine, theirs]: readonly unknown[]): boolean =>
  !same(mine, base) && !same(theirs, base) && !same(theirs, mine);

function mergeRecords(base: object, mine: object, theirs: object): Merge<Values> {
  // Maps, since a member may be called `__proto__` or `constructor`.
  const sides = [base, mine, theirs].map((side) => new Map<string, unknown>(Object.entries(side)));
  const out = new Map(sides[2]);
  const keepsHours = isClash(sides.map((side) => side.get('formerHours')));
  let conflicts = Number(keepsHours);
  for (const name of new Set(sides.flatMap((side) => [...side.keys()]))) {
    if (keepsHours && HOURS.includes(name)) continue;
    const [before, own, other] = sides.map((side) => side.get(name));
    const merged = mergeValues(name, before, own, other);
    conflicts += merged.conflicts;
    if (merged.out === undefined) out.delete(name);
    else out.set(name, merged.out);
  }
  return { out: Object.fromEntries(out), conflicts };
}

/** Lists of figures, such as the twelve months of a budget, are not merged. */
const areFigures = (list: readonly unknown[]): boolean => list.some((value) => typeof value === 'number');

function mergeValues(name: string, base: unknown, mine: unknown, theirs: unknown): Merge<unknown> {
  if (same(mine, base)) return { out: theirs, conflicts: 0 };
  if (same(theirs, base) || same(theirs, mine)) return { out: mine, conflicts: 0 };
  if (name === 'seq' && isRecord(mine) && isRecord(theirs)) return { out: largest(theirs, mine), conflicts: 0 };
  const time = latestChange(name, mine, theirs);
  if (time) return { out: time, conflicts: 0 };
  const areLists = Array.isArray(mine) && Array.isArray(theirs) && (Array.isArray(base) || base === undefined);
  if (areLists && !areFigures([...mine, ...theirs])) return mergeLists(base ?? [], mine, theirs);
  if (isRecord(mine) && isRecord(theirs)) return mergeRecords(isRecord(base) ? base : {}, mine, theirs);
  return { out: theirs, conflicts: 1 };
}

/** Times of a record's last change and of a payroll's last file. The later time counts. */
const LATEST = ['at', 'wpsAt'];

export const latestChange = (name: string, a: unknown, b: unknown): string | undefined =>
  LATEST.includes(name) && typeof a === 'string' && typeof b === 'string' ? (a > b ? a : b) : undefined;

/** Counters never go back. */
export function largest(a: Values, b: Values): Record<string, number> {
  const number = (value: unknown): number => Number(value) || 0;
  const out = new Map(Object.entries(a) as [string, number][]);
  for (const [key, value] of Object.entries(b)) out.set(key, Math.max(number(out.get(key)), number(value)));
  return Object.fromEntries(out);
}

function mergeLists(base: unknown[], mine: unknown[], theirs: unknown[]): Merge<unknown[]> {
  const key = keyOf([base, mine, theirs]);
  if (!key) {
    // Records are only ever added to lists without keys, such as the audit trail.
    const known = new Set([...base, ...theirs].map(cjs));
    return { out: [...theirs, ...mine.filter((record) => !known.has(cjs(record)))], conflicts: 0 };
  }
  const index = (list: unknown[]) => new Map((list as Values[]).map((record) => [record[key], record]));
  const [earlier, own, others] = [index(base), index(mine), index(theirs)];
  let conflicts = 0;
  const out: Values[] = [];
  for (const id of new Set([...others.keys(), ...own.keys()])) {
    const [before, changed, other] = [earlier.get(id), own.get(id), others.get(id)];
    const unchanged = same(changed, before);
    const clash = !unchanged && !same(other, before) && !same(other, changed);
    const kept = unchanged || clash ? other : changed;
    if (kept) out.push(kept);
    if (clash) conflicts++;
  }
  for (const [id, before] of earlier) if (!own.has(id) && others.has(id) && !same(others.get(id), before)) conflicts++;
  return { out, conflicts };
}

/** The field that identifies the records of the lists: accounts and tax codes have a code and no id, approval rules a type. */
function keyOf(lists: readonly (readonly unknown[])[]): string | undefined {
  const has = (key: string) => lists.every((list) => list.every((record) => isRecord(record) && record[key] != null));
  const distinct = (key: string) =>
    lists.every((list) => new Set((list as Values[]).map((record) => record[key])).size === list.length);
  if (has('id')) return 'id';
  return ['code', 'type'].find((key) => has(key) && distinct(key));
}
