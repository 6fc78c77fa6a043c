import { COLLECTIONS, type Collection } from '../ledger/collections.ts';
import type { CompanyData } from '../ledger/records.ts';
import { cjs } from './hash.rules.ts';

/** Document numbers when several people issue at once. */

type Rec = Record<string, unknown>;

const listOf = (doc: CompanyData, name: string): readonly Rec[] => {
  const list = (doc as unknown as Rec)[name];
  return Array.isArray(list) ? list : [];
};

/** What must be unique in a list. Invoices and credit notes count for themselves and may share a prefix. */
const numberOf = (one: Rec, field: NonNullable<Collection['numbered']>): string | undefined =>
  one[field] ? `${one['kind'] ?? ''} ${one[field]}` : undefined;

/** The first number that occurs twice, with its list: "sales:INV-00012". */
export function dupNumbers(doc: CompanyData): string | null {
  for (const { name, numbered } of COLLECTIONS) {
    const seen = new Set<string>();
    for (const one of numbered ? listOf(doc, name) : []) {
      const number = numberOf(one, numbered as 'no');
      if (number && seen.size === seen.add(number).size) return `${name}:${one[numbered as 'no']}`;
    }
  }
  return null;
}

/** A number or code that was taken, and the one that its record got instead. */
export interface Renumbering {
  from: string;
  to: string;
  /** The list of the record. */
  c?: string;
}

/**
 * Gives the next number to whatever came with one that is taken, and changes it wherever it is named by
 * what came along: entries, vouchers, accounts, the audit trail. Records that are the same objects in
 * both documents were there before; they keep their numbers.
 */
export function renumber(before: CompanyData, after: CompanyData): { doc: CompanyData; renum: Renumbering[] } {
  const seq = { ...after.seq };
  const changes = new Map<Rec, Renumbering & { field: string }>();
  const counted = new Map<Rec, number>();
  for (const { name, numbered } of COLLECTIONS) {
    const came = numbered ? cameIn(before, after, name) : [];
    if (!numbered || !came.length) continue;
    const numbers = new Map(listOf(before, name).map((one) => [one['id'], numberOf(one, numbered)]));
    const keeps = (one: Rec): boolean => numbers.get(one['id']) === numberOf(one, numbered);
    const newcomers = new Set(came.filter((one) => one[numbered] && !keeps(one)));
    const list = listOf(after, name);
    const taken = new Set(list.filter((one) => !newcomers.has(one)).map((one) => numberOf(one, numbered)));
    const next = counting(list, numbered, after.settings.prefixes, seq);
    for (const one of newcomers) {
      if (taken.size < taken.add(numberOf(one, numbered)).size) continue;
      const from = String(one[numbered]);
      changes.set(one, { from, to: next(from), field: numbered });
    }
    if (name === 'sales') countAgain(newcomers, list, seq, counted);
  }
  if (!changes.size && !counted.size) return { doc: after, renum: [] };
  const doc = { ...rename(before, after, changes, counted), seq };
  return { doc, renum: [...changes.values()].map(({ from, to }) => ({ from, to })) };
}

/** What is in a list of the second document and was not, as it is, in the first. */
function cameIn(before: CompanyData, after: CompanyData, name: string): Rec[] {
  const [was, is] = [listOf(before, name), listOf(after, name)];
  if (was === is) return [];
  const known = new Set(was);
  return is.filter((one) => !known.has(one));
}

/** Gives, for a number, the one after all of its form that the list holds. The counters that give such numbers go along. */
function counting(
  list: readonly Rec[],
  field: string,
  prefixes: Record<string, string>,
  seq: Record<string, number>,
): (number: string) => string {
  const last = new Map<string, number>();
  return (number) => {
    const digits = /\d*$/.exec(number)?.[0] ?? '';
    const prefix = number.slice(0, number.length - digits.length);
    const counters = Object.keys(seq).filter((key) => (prefixes[key] ?? `${key.toUpperCase()}-`) === prefix);
    const count = (one: Rec): number => {
      const text = String(one[field]);
      return text.startsWith(prefix) && /^\d+$/.test(text.slice(prefix.length)) ? Number(text.slice(prefix.length)) : 0;
    };
    const largest = last.get(prefix) ?? list.reduce((most, one) => Math.max(most, count(one)), 0);
    const next = Math.max(largest, ...counters.map((key) => seq[key] ?? 0)) + 1;
    last.set(prefix, next);
    for (const key of counters) seq[key] = next;
    return prefix + String(next).padStart(digits.length, '0');
  };
}

/** Invoices and credit notes share a counter that every issue advances. */
function countAgain(came: ReadonlySet<Rec>, sales: readonly Rec[], seq: Record<string, number>, counted: Map<Rec, number>): void {
  const taken = new Set(sales.filter((one) => !came.has(one)).map((one) => one['icv']));
  for (const one of came) {
    if (!one['icv'] || taken.size < taken.add(one['icv']).size) continue;
    const next = Math.max(seq['icv'] ?? 0, ...[...taken].map((count) => Number(count) || 0)) + 1;
    seq['icv'] = next;
    taken.add(next);
    counted.set(one, next);
  }
}

/** Every text in a value. */
export function* textsIn(value: unknown): Generator<string> {
  if (typeof value === 'string') yield value;
  else if (value && typeof value === 'object') for (const part of Object.values(value)) yield* textsIn(part);
}

/** Changes the numbers in the records themselves and in those that came along and name them or are named by them. */
function rename(
  before: CompanyData,
  after: CompanyData,
  changes: ReadonlyMap<Rec, Renumbering & { field: string }>,
  counted: ReadonlyMap<Rec, number>,
): CompanyData {
  const lists = Object.keys(after).filter((name) => name !== 'audit' && cameIn(before, after, name).length);
  const came = lists.flatMap((name) => cameIn(before, after, name));
  const byId = new Map(came.filter((one) => typeof one?.['id'] === 'string').map((one) => [one['id'], one]));
  const near = new Map<Rec, Set<Rec>>(came.map((one) => [one, new Set([one])]));
  for (const one of came) {
    for (const text of textsIn(one)) {
      const other = byId.get(text);
      if (!other) continue;
      near.get(one)?.add(other);
      near.get(other)?.add(one);
    }
  }
  const renamed = (one: Rec, names: readonly Renumbering[]): Rec => {
    const own = changes.get(one);
    const icv = counted.get(one);
    if (!names.length && !icv) return one;
    const out = replaceTexts(one, names);
    // Numbers of different lists may look alike.
    for (const field of ['no', 'code']) if (field in one) out[field] = own?.field === field ? own.to : one[field];
    return icv ? Object.assign(out, { icv }) : out;
  };
  const next = { ...after } as unknown as Rec;
  for (const name of lists)
    next[name] = listOf(after, name).map((one) =>
      renamed(
        one,
        [...(near.get(one) ?? [])].flatMap((other) => changes.get(other) ?? []),
      ),
    );
  const trail = new Set(cameIn(before, after, 'audit'));
  next['audit'] = listOf(after, 'audit').map((one) => (trail.has(one) ? replaceTexts(one, [...changes.values()]) : one));
  return next as unknown as CompanyData;
}

function replaceTexts(one: Rec, names: readonly Renumbering[]): Rec {
  const patterns = names.map(({ from, to }) => {
    const text = from.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');
    return [new RegExp(`(?<![\\p{L}\\p{N}])${text}(?![\\p{L}\\p{N}])`, 'gu'), to] as const;
  });
  return JSON.parse(cjs(one), (_, value) =>
    typeof value === 'string' ? patterns.reduce((text, [from, to]) => text.replace(from, () => to), value) : value,
  );
}
