import { listOf, S, setS } from '../kernel/state.ts';
import type { CompanyData } from './records.ts';

/**
 * Read access to a company's books for rules and posting functions: single records by key, and sums over
 * records. `booksOf` reads a whole document; the server reads an index, so that checking a change takes time
 * by the size of the change, not of the company.
 */
export interface Books {
  readonly settings: CompanyData['settings'];
  find<L extends ListName>(list: L, key: string): Readonly<RecordOf<L>> | undefined;
  /** The code of the account with that system role. */
  role(name: string): string | undefined;
  /** The sum of that name (see `SUMS`) for a key; 0 when nothing counts towards it. */
  sum(name: string, key: string): number;
}

export type Sums = Pick<Books, 'sum'>;

/** The lists of a company document. */
export type ListName = {
  [K in keyof CompanyData]-?: NonNullable<CompanyData[K]> extends object[] ? K : never;
}[keyof CompanyData];
export type RecordOf<L extends ListName> = NonNullable<CompanyData[L]> extends (infer R)[] ? R : never;

/** A record that was added (no `before`), changed or deleted (no `after`). */
export interface Change<L extends ListName = ListName> {
  list: L;
  before?: Readonly<RecordOf<L>>;
  after?: Readonly<RecordOf<L>>;
}

export type AnyRecord = Readonly<Record<string, unknown>>;

type Reader<R> = (record: AnyRecord) => Iterable<R>;

/** Readers of records by list. For rules that cover all lists, a function from the list's name to its reader. */
export type ByList<R> =
  { [L in ListName]?: (record: Readonly<RecordOf<L>>) => Iterable<R> } | ((list: string) => Reader<R> | undefined);

/** The amounts that a record adds to a sum: pairs of key and amount. */
export type SumParts = ByList<readonly [key: string, amount: number]>;

const sums = new Map<string, SumParts>();

/** Sums over all records by name: `addSum('paid', { vouchers: (voucher) => … })`. Rules read them with `books.sum`. */
export function addSum(name: string, parts: SumParts): void {
  if (sums.has(name)) throw new Error(`The sum "${name}" is already there`);
  sums.set(name, parts);
}
export const SUMS: ReadonlyMap<string, SumParts> = sums;

/** The reader for a list, if `table` has one. */
export const readerOf = <R>(table: ByList<R>, list: string): Reader<R> | undefined =>
  typeof table === 'function' ? table(list) : (table as Record<string, Reader<R> | undefined>)[list];

/** Finds the readers of a list in many tables, by their names. They are only looked for once, as modules add tables when they load. */
export function readersIn<T, R>(
  tables: ReadonlyMap<string, T>,
  tableOf: (entry: T) => ByList<R>,
): (list: string) => ReadonlyMap<string, Reader<R>> {
  const byList = new Map<string, Map<string, Reader<R>>>();
  let size = 0;
  return (list) => {
    if (size !== tables.size) byList.clear();
    size = tables.size;
    const known = byList.get(list);
    if (known) return known;
    const readers = new Map<string, Reader<R>>();
    for (const [name, entry] of tables) {
      const read = readerOf(tableOf(entry), list);
      if (read) readers.set(name, read);
    }
    byList.set(list, readers);
    return readers;
  };
}

const sumReadersOf = readersIn(sums, (parts) => parts);

/** Reads all records of a document with `table` and calls `take` with each result. */
export function readAll<R>(table: ByList<R>, d: CompanyData, take: (part: R) => void): void {
  for (const [list, records] of Object.entries(d)) {
    const read = Array.isArray(records) ? readerOf(table, list) : undefined;
    if (read) for (const record of records) for (const part of read(record)) take(part);
  }
}

/** The key of a record: accounts have a code, all others an id. */
export const keyIn = (list: string, record: AnyRecord): string => String(record[list === 'accounts' ? 'code' : 'id']);

/** Joins several keys to one, and splits it again. Typed texts contain no tabs. */
export const joined = (...keys: string[]): string => keys.join('\t');
export const parted = (key: string): string[] => key.split('\t');

/** Runs with the books of another company open. */
export function withBooks<R>(books: CompanyData, run: () => R): R {
  const open = S;
  setS(books);
  try {
    return run();
  } finally {
    setS(open);
  }
}

/**
 * Runs with `S.settings` set to the company's, so that rounding and tax codes work where no company is open,
 * as on the server. The rest of `S` is missing.
 */
export const withSettings = <R>(settings: CompanyData['settings'], run: () => R): R =>
  S?.settings === settings ? run() : withBooks({ settings } as CompanyData, run);

/** Smaller sums count as zero. Their keys are dropped, so that settled documents take no memory. */
export const NOTHING = 1e-6;

function addTo(totals: Map<string, number>, key: string, amount: number): void {
  const total = (totals.get(key) ?? 0) + amount;
  if (Math.abs(total) < NOTHING) totals.delete(key);
  else totals.set(key, total);
}

/** Sums over records, updated record by record. */
export class BookIndex {
  readonly #totals = new Map<string, Map<string, number>>();

  /** Updates the sums. To read a whole company, pass each record as an added one. */
  change({ list, before, after }: Change, settings: CompanyData['settings']): void {
    withSettings(settings, () => {
      this.#count(list, before as AnyRecord | undefined, -1);
      this.#count(list, after as AnyRecord | undefined, 1);
    });
  }

  #count(list: string, record: AnyRecord | undefined, sign: 1 | -1): void {
    if (!record) return;
    for (const [name, read] of sumReadersOf(list)) {
      const totals = this.#totals.get(name) ?? new Map<string, number>();
      this.#totals.set(name, totals);
      for (const [key, amount] of read(record)) addTo(totals, key, sign * amount);
    }
  }

  sum(name: string, key: string): number {
    return this.#totals.get(name)?.get(key) ?? 0;
  }

  /** All sums that are not zero. */
  *totals(): Generator<readonly [name: string, key: string, amount: number]> {
    for (const [name, totals] of this.#totals) for (const [key, amount] of totals) yield [name, key, amount];
  }
}

const differences = new WeakMap<readonly Change[], { settings: CompanyData['settings']; index: BookIndex }>();

/** How the changes change the sums. Several checks read it for the same changes. */
export function differenceOf(changes: readonly Change[], settings: CompanyData['settings']): BookIndex {
  const known = differences.get(changes);
  // Stored books may not have loaded their settings yet: not `known?.settings`.
  if (known && known.settings === settings) return known.index;
  const index = new BookIndex();
  for (const change of changes) index.change(change, settings);
  differences.set(changes, { settings, index });
  return index;
}

/** The books as they would be after the changes. */
export function withChanges(books: Books, changes: readonly Change[]): Books {
  const changed = new Map<string, AnyRecord | undefined>();
  const roles = new Map<unknown, string>();
  for (const { list, before, after } of changes as readonly { list: string; before?: AnyRecord; after?: AnyRecord }[]) {
    const key = keyIn(list, (after ?? before) as AnyRecord);
    changed.set(joined(list, key), after);
    if (list === 'accounts' && after?.['role']) roles.set(after['role'], key);
  }
  return {
    settings: books.settings,
    find<L extends ListName>(list: L, key: string) {
      const place = joined(list, key);
      return changed.has(place) ? (changed.get(place) as Readonly<RecordOf<L>> | undefined) : books.find(list, key);
    },
    role: (name) => roles.get(name) ?? books.role(name),
    sum: (name, key) => books.sum(name, key) + differenceOf(changes, books.settings).sum(name, key),
  };
}

/** The books as long as nothing changes: each sum is worked out once. */
export function unchanging({ settings, find, role, sum }: Books): Books {
  const sums = new Map<string, number>();
  return {
    settings,
    find,
    role,
    sum(name, key) {
      const place = joined(name, key);
      const known = sums.get(place) ?? sum(name, key);
      sums.set(place, known);
      return known;
    },
  };
}

/** The books of a whole document. Each list and each sum is read once, when it is first asked for. */
export function booksOf(d: CompanyData): Books {
  const listed = new Map<string, Map<string, AnyRecord>>();
  const summed = new Map<string, Map<string, number>>();
  const index = (list: string): Map<string, AnyRecord> => {
    const found = listed.get(list) ?? new Map(listOf<AnyRecord>(d, list).map((record) => [keyIn(list, record), record]));
    listed.set(list, found);
    return found;
  };
  const total = (name: string): Map<string, number> => {
    const found = summed.get(name);
    if (found) return found;
    const totals = new Map<string, number>();
    withSettings(d.settings, () => readAll(SUMS.get(name) ?? {}, d, ([key, amount]) => addTo(totals, key, amount)));
    summed.set(name, totals);
    return totals;
  };
  return {
    settings: d.settings,
    find: <L extends ListName>(list: L, key: string) => index(list).get(key) as Readonly<RecordOf<L>> | undefined,
    role: (name) => d.accounts.find((account) => account.role === name)?.code,
    sum: (name, key) => total(name).get(key) ?? 0,
  };
}
