import { type Books, joined, type ListName, type RecordOf } from '../src/ledger/books.ts';
import type { Account, CompanyData } from '../src/ledger/records.ts';
import type { Queries } from './database.ts';

/** The key of the row that holds a member itself: the value of a member that is no list. */
export const ITSELF = '';

/**
 * The books of a company as they are stored, record by record. Rules ask them like books in memory; what
 * isn't loaded yet is noted, loaded, and the rules are asked again. Judging a change so costs what the change
 * touches, whatever the size of the company, and nothing has to be in memory.
 */
export class StoredBooks implements Books {
  readonly #tx: Queries;
  readonly #company: string;
  readonly #loaded = new Map<string, unknown>();
  readonly #missing = new Map<string, () => Promise<unknown>>();

  constructor(tx: Queries, company: string) {
    this.#tx = tx;
    this.#company = company;
  }

  /** The result of `work`, which must be pure: it runs until everything that it asks for is loaded. */
  async ask<T>(work: () => T): Promise<T> {
    for (;;) {
      this.#missing.clear();
      let answer: { result: T } | { error: unknown };
      try {
        answer = { result: work() };
      } catch (error) {
        answer = { error };
      }
      if (!this.#missing.size) {
        if ('error' in answer) throw answer.error;
        return answer.result;
      }
      const loads = [...this.#missing].map(async ([name, load]) => this.#loaded.set(name, await load()));
      await Promise.all(loads);
    }
  }

  #get(name: string, load: () => Promise<unknown>): unknown {
    if (!this.#loaded.has(name)) this.#missing.set(name, load);
    return this.#loaded.get(name);
  }

  #record(member: string, key: string): unknown {
    return this.#get(joined('record', member, key), async () => {
      const row = await this.#tx.get<{ text: string }>`
        SELECT text FROM record WHERE company = ${this.#company} AND member = ${member} AND key = ${key}`;
      return row?.text ? JSON.parse(row.text) : undefined;
    });
  }

  find<L extends ListName>(list: L, key: string): Readonly<RecordOf<L>> | undefined {
    return key === ITSELF ? undefined : (this.#record(list, key) as RecordOf<L> | undefined);
  }

  /** The value of a member that is no list of records. */
  member(name: string): unknown {
    return this.#record(name, ITSELF);
  }

  get settings(): CompanyData['settings'] {
    return this.member('settings') as CompanyData['settings'];
  }

  sum(name: string, key: string): number {
    const total = this.#get(joined('total', name, key), async () => {
      const row = await this.#tx.get<{ amount: number }>`
        SELECT amount FROM total WHERE company = ${this.#company} AND name = ${name} AND key = ${key}`;
      return row?.amount ?? 0;
    });
    return (total as number | undefined) ?? 0;
  }

  role(name: string): string | undefined {
    const codes = this.#get('roles', async () => {
      const rows = await this.#tx.all<{ text: string }>`
        SELECT text FROM record WHERE company = ${this.#company} AND member = 'accounts' AND text LIKE '%"role":"%'
        ORDER BY place DESC`;
      return new Map(rows.map(({ text }) => JSON.parse(text) as Account).map((account) => [account.role, account.code]));
    }) as ReadonlyMap<string, string> | undefined;
    return codes?.get(name);
  }
}
