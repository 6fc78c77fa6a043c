import type { CompanyData } from './records.ts';

/**
 * Read access to a company's books as far as judging a change needs it: single records by key, and sums
 * that are kept up to date record by record. `booksOf` answers from a whole document; the server answers
 * from an index, so that judging a change costs what the change touches, not what the company has.
 */
export interface Books {
  readonly settings: CompanyData['settings'];
  find<L extends ListName>(list: L, key: string): Readonly<RecordOf<L>> | undefined;
  /** The sum of that name (see `SUMS`) for a key; 0 when nothing counts towards it. */
  sum(name: string, key: string): number;
}

/** The lists of a company document. */
export type ListName = {
  [K in keyof CompanyData]-?: NonNullable<CompanyData[K]> extends object[] ? K : never;
}[keyof CompanyData];
export type RecordOf<L extends ListName> = NonNullable<CompanyData[L]> extends (infer R)[] ? R : never;

/** A record that has come (no `was`), changed, or gone (no `is`). */
export interface Change<L extends ListName = ListName> {
  list: L;
  was?: Readonly<RecordOf<L>>;
  is?: Readonly<RecordOf<L>>;
}

/** What a record gives, by the list that it is in. */
type ByList<R> = { [L in ListName]?: (record: Readonly<RecordOf<L>>) => Iterable<R> };

/** What single records add to a sum: pairs of key and amount. */
export type SumParts = ByList<readonly [key: string, amount: number]>;

const sums = new Map<string, SumParts>();

/** Sums over all records by name: `addSum('paid', { vouchers: (voucher) => … })`. Rules read them with `books.sum`. */
export function addSum(name: string, parts: SumParts): void {
  if (sums.has(name)) throw new Error(`The sum "${name}" is already there`);
  sums.set(name, parts);
}
export const SUMS: ReadonlyMap<string, SumParts> = sums;

type AnyRecord = Readonly<Record<string, unknown>>;

/** What `table` gives for a record of that list. */
export const partsOf = <R>(table: ByList<R>, list: string, record: AnyRecord): Iterable<R> =>
  (table as Record<string, ((record: AnyRecord) => Iterable<R>) | undefined>)[list]?.(record) ?? [];

/** The key of a record: accounts have a code, all others an id. */
export const keyIn = (list: string, record: AnyRecord): string => String(record[list === 'accounts' ? 'code' : 'id']);

const placeOf = (list: string, key: string): string => `${list} ${key}`;

/** The same books after some changes. The books themselves stay as they are. */
export function withChanges(books: Books, changes: readonly Change[]): Books {
  const changed = new Map<string, AnyRecord | undefined>();
  for (const { list, was, is } of changes) {
    const record = (is ?? was) as unknown as AnyRecord;
    changed.set(placeOf(list, keyIn(list, record)), is as AnyRecord | undefined);
  }
  const differences = new Map<string, Map<string, number>>();
  const differencesOf = (name: string): Map<string, number> => {
    let found = differences.get(name);
    if (found) return found;
    found = new Map<string, number>();
    for (const { list, was, is } of changes) {
      for (const [record, sign] of [[was, -1] as const, [is, 1] as const]) {
        if (!record) continue;
        for (const [key, amount] of partsOf(SUMS.get(name) ?? {}, list, record as unknown as AnyRecord))
          found.set(key, (found.get(key) ?? 0) + sign * amount);
      }
    }
    differences.set(name, found);
    return found;
  };
  return {
    settings: books.settings,
    find<L extends ListName>(list: L, key: string) {
      const place = placeOf(list, key);
      return changed.has(place) ? (changed.get(place) as Readonly<RecordOf<L>> | undefined) : books.find(list, key);
    },
    sum: (name, key) => books.sum(name, key) + (differencesOf(name).get(key) ?? 0),
  };
}

/** The books of a whole document. Each list and each sum is read once, when it is first asked for. */
export function booksOf(d: CompanyData): Books {
  const listed = new Map<string, Map<string, AnyRecord>>();
  const summed = new Map<string, Map<string, number>>();
  const recordsIn = (list: string): AnyRecord[] => (d as unknown as Record<string, AnyRecord[] | undefined>)[list] ?? [];
  const index = (list: string): Map<string, AnyRecord> => {
    const found = listed.get(list) ?? new Map(recordsIn(list).map((record) => [keyIn(list, record), record]));
    listed.set(list, found);
    return found;
  };
  const total = (name: string): Map<string, number> => {
    let found = summed.get(name);
    if (found) return found;
    found = new Map<string, number>();
    const parts = SUMS.get(name) ?? {};
    for (const list of Object.keys(parts))
      for (const record of recordsIn(list))
        for (const [key, amount] of partsOf(parts, list, record)) found.set(key, (found.get(key) ?? 0) + amount);
    summed.set(name, found);
    return found;
  };
  return {
    settings: d.settings,
    find: <L extends ListName>(list: L, key: string) => index(list).get(key) as Readonly<RecordOf<L>> | undefined,
    sum: (name, key) => total(name).get(key) ?? 0,
  };
}
