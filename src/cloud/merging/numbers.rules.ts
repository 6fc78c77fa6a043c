import { type AnyRecord, type Books, joined, keyIn } from '../../ledger/books.ts';
import { isCounted, nextFree } from '../../ledger/numbers.ts';
import { collectionOf } from '../../ledger/posting/collections.ts';
import type { EntrySource, NumberSeq } from '../../ledger/records.ts';
import { numbersOf } from '../../ledger/rules/entry-rules.ts';
import { ACCOUNTS_ALSO_IN, ACCOUNTS_IN } from '../../ledger/rules/references.ts';
import { codesOf, followingBarcode, isInternal, mapBarcodes } from '../../output/item-barcodes.rules.ts';
import type { Changeset, RecordChange } from './changesets.rules.ts';

/** Gives new document numbers, codes and barcodes when several people create records at the same time. */

/** A number or code that was taken, and the one that replaces it. */
export interface Renumbering {
  from: string;
  to: string;
  /** The list of the record. */
  c?: string;
}

interface Renumbered {
  changes: Changeset;
  /** The counters of the company after the upload. */
  seq: NumberSeq;
  renum: Renumbering[];
}

/**
 * Gives records the next free number or code when theirs is taken. The same upload then has the new one in the fields that
 * refer to an account, and in the memos that operations write.
 */
export function renumber(changes: Changeset, books: Books, counters: NumberSeq): Renumbered {
  const accounts = recodeAccounts(changes, books);
  const counterOf = counterFinder(changes, books, counters);
  const seq = advance(counters, changes, counterOf);
  const numbers = numberRecords(accounts.changes, books, seq, counterOf);
  const counts = countInvoices(accounts.changes, counters['icv'] ?? 0, seq);
  const barcodes = renewBarcodes(rename(accounts.changes, numbers, counts), books);
  return {
    changes: barcodes.changes,
    seq,
    renum: [...accounts.renum, ...[...numbers.values()].map(({ field: _, ...renum }) => renum), ...barcodes.renum],
  };
}

/** How far a number may be ahead of its counter: the page has deleted documents again, or uploads the others later. */
const SPARE = 100;

interface Counter {
  prefix: string;
  /** The counters of the list with this prefix. */
  names: string[];
  count: number;
}

/**
 * Returns a function that finds the counter from which a record got its number. Numbers that are far ahead of it were not
 * counted. So no upload can use up the company's numbers.
 */
const counterFinder =
  ({ records }: Changeset, books: Books, counters: NumberSeq) =>
  (list: string, number: string): Counter | undefined => {
    const { prefixes } = books.settings;
    const found = (collectionOf(list)?.counters ?? []).flatMap((name) => {
      const prefix = prefixes[name] ?? `${name.toUpperCase()}-`;
      const digits = number.startsWith(prefix) ? number.slice(prefix.length) : '';
      const count = Number(digits);
      const isNear = isCounted(digits) && count <= (counters[name] ?? 0) + records.length + SPARE;
      return isNear ? [{ name, prefix, count }] : [];
    });
    // A prefix may end in digits, such as those of the year. The longest one that matches is the right one.
    const [longest] = found.sort((a, b) => b.prefix.length - a.prefix.length);
    const names = found.filter(({ prefix }) => prefix === longest?.prefix).map(({ name }) => name);
    return longest && { ...longest, names };
  };

type CounterOf = ReturnType<typeof counterFinder>;

function raise(seq: NumberSeq, { names, count }: Pick<Counter, 'names' | 'count'>): void {
  for (const name of names) seq[name] = Math.max(seq[name] ?? 0, count);
}

/** The number or code that a change gives to a record, if it is a new one. */
function newNumberOf({ list, before, after }: RecordChange): string | undefined {
  const [earlier, present] = [before, after].map((record) => record && [...numbersOf(list, record)][0]);
  return present && present !== earlier ? String(after?.[collectionOf(list)?.numbered ?? '']) : undefined;
}

/** The counters with the new numbers of an upload. Those that the page sends may have counted anything. */
function advance(counters: NumberSeq, { records }: Changeset, counterOf: CounterOf): NumberSeq {
  const seq = { ...counters };
  for (const change of records) {
    const number = newNumberOf(change);
    const counter = number && counterOf(change.list, number);
    if (counter) raise(seq, counter);
  }
  return seq;
}

interface NewNumber extends Renumbering {
  field: 'no' | 'code';
}

/** New numbers by the record that gets them. Advances the counters, too. */
function numberRecords({ records }: Changeset, books: Books, seq: NumberSeq, counterOf: CounterOf): Map<AnyRecord, NewNumber> {
  const numbers = new Map<AnyRecord, NewNumber>();
  const claimed = new Set<string>();
  /** The last new number of each row, by its beginning: others of the row follow it. */
  const given = new Map<string, number>();
  for (const change of records) {
    const { list, after } = change;
    const field = collectionOf(list)?.numbered;
    const from = newNumberOf(change);
    if (!after || !field || !from) continue;
    const keyOf = (number: string): string => [...numbersOf(list, { ...after, [field]: number })][0] ?? '';
    const isFree = (number: string): boolean => !claimed.has(keyOf(number)) && !books.sum('numbers', keyOf(number));
    let to = from;
    if (!isFree(from)) {
      const { prefix, names = [] } = counterOf(list, from) ?? {};
      const row = joined(list, from.replace(/\d+$/, ''));
      const last = Math.max(given.get(row) ?? 0, ...names.map((name) => seq[name] ?? 0));
      const next = nextFree(from, isFree, last, prefix);
      given.set(row, next.n);
      raise(seq, { names, count: next.n });
      to = next.code;
      numbers.set(after, { from, to, c: list, field });
    }
    claimed.add(keyOf(to));
  }
  return numbers;
}

/** Invoices and credit notes share the counter `icv`, which leaves no number out. Gives new values by record where they differ. */
function countInvoices({ records }: Changeset, last: number, seq: NumberSeq): Map<AnyRecord, number> {
  const counts = new Map<AnyRecord, number>();
  const issued = records.flatMap(({ list, before, after }) =>
    list === 'sales' && after?.['icv'] && !before?.['icv'] ? [after] : [],
  );
  let count = last;
  for (const sale of issued.sort((a, b) => Number(a['icv']) - Number(b['icv']))) {
    count++;
    if (sale['icv'] !== count) counts.set(sale, count);
  }
  if (issued.length) seq['icv'] = count;
  return counts;
}

/** Gives items another barcode when somebody else's item has got the same generated one. */
function renewBarcodes(changes: Changeset, books: Books): Pick<Renumbered, 'changes' | 'renum'> {
  const renum: Renumbering[] = [];
  const items = changes.records.filter(({ list }) => list === 'items');
  const earlier = new Set(items.flatMap(({ before }) => (before ? codesOf(before) : [])));
  const claimed = new Set(items.flatMap(({ after }) => (after ? codesOf(after) : [])));
  const isTaken = (code: string): boolean => !earlier.has(code) && books.sum('barcode', code) > 0;
  const renewed = (from: string): string => {
    if (!isInternal(from) || !isTaken(from)) return from;
    const to = followingBarcode(from, (code) => !isTaken(code) && !claimed.has(code));
    claimed.add(to);
    renum.push({ c: 'items', from, to });
    return to;
  };
  if (![...claimed].some((code) => isInternal(code) && isTaken(code))) return { changes, renum };
  const records = changes.records.map((change) =>
    change.list === 'items' && change.after ? { ...change, after: mapBarcodes(change.after, renewed) } : change,
  );
  return { changes: { ...changes, records }, renum };
}

/** All texts in a value. */
function* textsIn(value: unknown): Generator<string> {
  if (typeof value === 'string') yield value;
  else if (value && typeof value === 'object') for (const part of Object.values(value)) yield* textsIn(part);
}

/** The value with other texts at a path such as `lines.acc`. */
function replaceAt<T>(value: T, path: readonly string[], map: (text: string) => string): T {
  if (Array.isArray(value)) return value.map((part) => replaceAt(part, path, map)) as T;
  const [name, ...rest] = path;
  if (name === undefined) return typeof value === 'string' ? (map(value) as T) : value;
  const part = (value as AnyRecord | null | undefined)?.[name];
  return part ? { ...value, [name]: replaceAt(part, rest, map) } : value;
}

type Paths = readonly (readonly [list: string, path: string, ...unknown[]])[];

/** The record of a list with other texts at those of the paths that belong to its list. */
const replaceIn = <R extends AnyRecord | undefined>(list: string, record: R, paths: Paths, map: (text: string) => string): R =>
  paths.reduce((replaced, [owner, path]) => (owner === list ? replaceAt(replaced, path.split('.'), map) : replaced), record);

/** Replaces account codes in changes that were made before the server gave the accounts other codes. */
export function recode(changes: Changeset, renum: readonly Renumbering[]): Changeset {
  const codes = new Map(renum.flatMap(({ c, from, to }) => (c === 'accounts' ? [[from, to]] : [])));
  if (!codes.size) return changes;
  const paths = [...ACCOUNTS_IN, ...ACCOUNTS_ALSO_IN];
  const recoded = <R extends AnyRecord | undefined>(list: string, record: R): R =>
    replaceIn(list, record, paths, (code) => codes.get(code) ?? code);
  return {
    ...changes,
    records: changes.records.map(({ list, before, after }) => ({
      list,
      before: recoded(list, before),
      after: recoded(list, after),
    })),
    audit: changes.audit.map((record) =>
      record.what === 'account' ? { ...record, ref: codes.get(record.ref) ?? record.ref } : record,
    ),
  };
}

/**
 * When two people open accounts with the same code, such as those of new assets and employees, the second one gets
 * another code. A system account that both have opened is kept only once.
 */
function recodeAccounts(changes: Changeset, books: Books): Pick<Renumbered, 'changes' | 'renum'> {
  const renum: Renumbering[] = [];
  const opened = changes.records.flatMap(({ list, before, after }) => (list === 'accounts' && !before && after ? [after] : []));
  const claimed = new Set(opened.map((account) => account['code']));
  const doubled = new Set<AnyRecord>();
  for (const account of opened) {
    const from = String(account['code']);
    const known = account['role'] ? books.role(String(account['role'])) : undefined;
    if (known) doubled.add(account);
    else if (!books.find('accounts', from)) continue;
    const to = known ?? nextFree(from, (code) => !claimed.has(code) && !books.find('accounts', code)).code;
    claimed.add(to);
    if (to !== from) renum.push({ from, to, c: 'accounts' });
  }
  if (!renum.length && !doubled.size) return { changes, renum };
  const kept = changes.records.filter(({ after }) => !after || !doubled.has(after));
  const recoded = recode({ ...changes, records: kept }, renum);
  // Records that are stored already keep their codes.
  const records = recoded.records.map((change, n): RecordChange => ({ ...change, before: kept[n]?.before }));
  return { changes: { ...recoded, records }, renum };
}

/** The memos and labels in which operations write the numbers of other records. */
const MEMOS: Paths = [
  ['accounts', 'ar'],
  ['accounts', 'en'],
  ['entries', 'memo'],
  ['entries', 'ref'],
  ['entries', 'lines.note'],
  ['sales', 'notes'],
  ['sales', 'ref'],
  ['vouchers', 'memo'],
  ['stockDocs', 'memo'],
  ['bankLines', 'how.no'],
  ['wmsPallets', 'lpn'],
];

/** Sets the new numbers, and replaces them in the memos of records that refer to the numbered ones, or that they refer to. */
function rename(
  changes: Changeset,
  numbers: ReadonlyMap<AnyRecord, NewNumber>,
  counts: ReadonlyMap<AnyRecord, number>,
): Changeset {
  if (!numbers.size && !counts.size) return changes;
  const present = changes.records.flatMap(({ list, after }) => (after ? [{ key: keyIn(list, after), record: after }] : []));
  const byKey = new Map(present.map(({ key, record }) => [key, record]));
  const near = new Map(present.map(({ record }) => [record, new Set([record])]));
  for (const { record } of present) {
    for (const text of textsIn(record)) {
      const other = byKey.get(text);
      if (!other) continue;
      // Thousands of records may refer to the same one.
      if (numbers.has(other)) near.get(record)?.add(other);
      if (numbers.has(record)) near.get(other)?.add(record);
    }
  }
  const renamed = (list: string, record: AnyRecord): AnyRecord => {
    // The memo of an entry may contain the number of a record that its document refers to, such as a production order.
    const source = byKey.get(String((record['src'] as EntrySource | undefined)?.id));
    const named = new Set([...(near.get(record) ?? []), ...((source && near.get(source)) ?? [])]);
    const names = [...named].flatMap((other) => numbers.get(other) ?? []);
    const count = counts.get(record);
    if (!names.length && !count) return record;
    const own = numbers.get(record);
    return {
      ...replaceIn(list, record, MEMOS, replacer(names)),
      ...(own && { [own.field]: own.to }),
      ...(count && { icv: count }),
    };
  };
  const replaced = replacer([...numbers.values()]);
  return {
    ...changes,
    records: changes.records.map((change) => ({ ...change, after: change.after && renamed(change.list, change.after) })),
    audit: changes.audit.map((record) => ({ ...record, ref: replaced(record.ref) })),
  };
}

/** The longest memo that operations write. */
const LONGEST_MEMO = 1000;

const isInWord = (char: string | undefined): boolean => !!char && /[\p{L}\p{N}]/u.test(char);

/** Returns a function that replaces numbers that stand by themselves: INV-1 in "For INV-1", but not in "INV-10". */
function replacer(names: readonly Renumbering[]): (text: string) => string {
  // Replace all in one pass: the new number of one record may be the old number of another.
  const numbers = new Map(names.map(({ from, to }) => [from, to]));
  const lengths = [...new Set([...numbers.keys()].map(({ length }) => length))].sort((a, b) => b - a);
  return (text) => {
    if (text.length > LONGEST_MEMO) return text;
    let [out, copied] = ['', 0];
    for (let at = 0; at < text.length; at++) {
      if (isInWord(text[at - 1])) continue;
      const length = lengths.find((length) => numbers.has(text.slice(at, at + length)) && !isInWord(text[at + length]));
      if (!length) continue;
      out += text.slice(copied, at) + numbers.get(text.slice(at, at + length));
      copied = at + length;
      at = copied - 1;
    }
    return out + text.slice(copied);
  };
}
