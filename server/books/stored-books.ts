import { type Books, joined, type ListName, type RecordOf } from '../../src/ledger/books.ts';
import type { Account, CompanyData, StockMove } from '../../src/ledger/records.ts';
import { UNNAMED, withDeliveries } from '../../src/ledger/stock/former-returns.ts';
import { inBatches } from '../database/batches.ts';
import type { Queries, Rows } from '../database/database.ts';
import { tooLarge } from '../refusals.ts';

/** The row key for members that are stored whole, such as the settings. Records of lists have their own keys. */
export const ITSELF = '';

/** The most characters of stored records that a change may concern: a page then sends its changes in smaller uploads. */
const MOST_READ = 30e6;
/** Statements that read records at once: each record may have some hundred thousand characters. */
const READING = 8;

type Kind = 'record' | 'total' | 'totals' | 'last place' | 'roles' | 'moves';

/**
 * The stored books of a company, of which only the necessary records are loaded. Rules read them like books in memory.
 * When a record isn't loaded yet, it is noted as missing and loaded, and the rule runs again. So the time to check a
 * change doesn't depend on the size of the company, as long as no rule searches from record to record.
 */
export class StoredBooks implements Books {
  readonly #tx: Queries;
  readonly #company: string;
  readonly #readMoves: () => Promise<readonly StockMove[]>;
  readonly #loaded = new Map<string, unknown>();
  /** The characters of the records that were read. */
  #read = 0;
  /** What the rules asked for and isn't loaded yet, by the same names as in `#loaded`. */
  readonly #missing = new Map<string, readonly [kind: Kind, ...keys: string[]]>();
  /** Whether the running work has asked for something that isn't loaded yet. */
  #lacks = false;

  constructor(tx: Queries, company: string, readMoves = async (): Promise<readonly StockMove[]> => []) {
    this.#tx = tx;
    this.#company = company;
    this.#readMoves = readMoves;
  }

  /** Returns the result of `work`, which must be pure: it is repeated until everything that it reads is loaded. */
  async ask<T>(work: () => T): Promise<T> {
    return (await this.askEach([work]))[0] as T;
  }

  /** The results of several works. Each is repeated only until everything that it reads itself is loaded. */
  async askEach<T>(works: readonly (() => T)[]): Promise<T[]> {
    const results: T[] = [];
    let waiting = [...works.entries()];
    while (waiting.length) {
      waiting = waiting.filter(([n, work]) => {
        this.#lacks = false;
        try {
          results[n] = work();
        } catch (error) {
          if (!this.#lacks) throw error;
        }
        return this.#lacks;
      });
      if (waiting.length) await this.#load();
    }
    return results;
  }

  /** Notes what `work` reads, so that the next `ask` loads it in the same statements as its own data. */
  expect(work: () => unknown): void {
    if (!this.#tx.isRemote) return;
    try {
      work();
    } catch {
      // Errors are expected while data is missing.
    }
  }

  #get(kind: Kind, ...keys: string[]): unknown {
    const name = joined(kind, ...keys);
    if (!this.#loaded.has(name)) {
      this.#missing.set(name, [kind, ...keys]);
      this.#lacks = true;
    }
    return this.#loaded.get(name);
  }

  /** Loads everything that is missing in a few statements, as most of a statement's time is spent on sending it. */
  async #load(): Promise<void> {
    const missing = [...this.#missing.values()];
    const keysOf = (kind: Kind): string[][] => missing.filter(([first]) => first === kind).map(([, ...keys]) => keys);
    const names = [...this.#missing.keys()];
    this.#missing.clear();
    await Promise.all([
      inBatches(keysOf('record'), (keys) => this.#loadRecords(keys), READING),
      inBatches(keysOf('total'), (keys) => this.#loadTotals(keys)),
      ...keysOf('totals').map(([name = '']) => this.#loadAll(name)),
      inBatches(keysOf('last place'), (lists) => this.#loadPlaces(lists)),
      keysOf('roles').length && this.#loadRoles(),
      keysOf('moves').length && this.#loadMoves(),
    ]);
    // Names without a row don't exist in the database.
    for (const name of names) if (!this.#loaded.has(name)) this.#loaded.set(name, undefined);
  }

  async #loadRecords(keys: Rows): Promise<void> {
    const rows = await this.#tx.all<{ member: string; key: string; text: string }>`
      SELECT member, key, text FROM record WHERE company = ${this.#company} AND (member, key) IN (VALUES ${keys})`;
    this.#read += rows.reduce((sum, { text }) => sum + text.length, 0);
    if (this.#read > MOST_READ) throw tooLarge(MOST_READ);
    for (const { member, key, text } of rows) if (text) this.#loaded.set(joined('record', member, key), JSON.parse(text));
  }

  async #loadTotals(keys: Rows): Promise<void> {
    const rows = await this.#tx.all<{ name: string; key: string; amount: number }>`
      SELECT name, key, amount FROM total WHERE company = ${this.#company} AND (name, key) IN (VALUES ${keys})`;
    for (const { name, key, amount } of rows) this.#loaded.set(joined('total', name, key), amount);
  }

  async #loadAll(name: string): Promise<void> {
    const rows = await this.#tx.all<{ key: string; amount: number }>`
      SELECT key, amount FROM total WHERE company = ${this.#company} AND name = ${name}`;
    this.#loaded.set(joined('totals', name), new Map(rows.map(({ key, amount }) => [key, amount])));
  }

  async #loadPlaces(lists: Rows): Promise<void> {
    const rows = await this.#tx.all<{ list: string; last: number | null }>`
      SELECT column1 AS list,
        (SELECT max(place) FROM record WHERE company = ${this.#company} AND member = column1 AND place >= 0) AS last
      FROM (VALUES ${lists}) AS lists`;
    for (const { list, last } of rows) this.#loaded.set(joined('last place', list), last ?? -1);
  }

  async #loadRoles(): Promise<void> {
    const rows = await this.#tx.all<{ text: string }>`
      SELECT text FROM record WHERE company = ${this.#company} AND member = 'accounts' AND text LIKE '%"role":"%'
      ORDER BY place DESC`;
    const accounts = rows.map(({ text }): Account => JSON.parse(text));
    this.#loaded.set('roles', new Map(accounts.map(({ role, code }) => [role, code])));
  }

  async #loadMoves(): Promise<void> {
    const moves = await this.#readMoves();
    const unnamed = (): ReadonlyMap<string, number> => this.sums(UNNAMED);
    const mayLackIt = ({ doc, item }: StockMove): boolean => unnamed().has(joined(doc, item));
    this.#loaded.set('moves', await this.ask(() => (unnamed().size ? withDeliveries(moves, this, mayLackIt) : moves)));
  }

  find<L extends ListName>(list: L, key: string): Readonly<RecordOf<L>> | undefined {
    return key === ITSELF ? undefined : (this.#get('record', list, key) as RecordOf<L> | undefined);
  }

  /** The value of a member that isn't a list of records. */
  member(name: string): unknown {
    return this.#get('record', name, ITSELF);
  }

  get settings(): CompanyData['settings'] {
    return this.member('settings') as CompanyData['settings'];
  }

  sum(name: string, key: string): number {
    return (this.#get('total', name, key) as number | undefined) ?? 0;
  }

  /** All amounts of a sum that has few keys. */
  sums(name: string): ReadonlyMap<string, number> {
    return (this.#get('totals', name) as ReadonlyMap<string, number> | undefined) ?? new Map();
  }

  /** The place of the last record that a list has had; -1 for none. */
  lastPlace(list: string): number {
    return (this.#get('last place', list) as number | undefined) ?? -1;
  }

  /** All stock moves, in the order in which they were recorded. Only first in, first out, takes more than their sums. */
  moves(): readonly StockMove[] {
    return (this.#get('moves') as readonly StockMove[] | undefined) ?? [];
  }

  role(name: string): string | undefined {
    return (this.#get('roles') as ReadonlyMap<string, string> | undefined)?.get(name);
  }
}
