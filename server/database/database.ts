import { AsyncLocalStorage } from 'node:async_hooks';
import { badRequest } from '../refusals.ts';
import { openPostgres } from './postgres.ts';
import { openSqlite } from './sqlite.ts';

export type Value = string | number | null | Uint8Array;

/** Statements are written as tagged texts, so that a value never becomes part of one: db.get`SELECT … WHERE id = ${id}`. */
export interface Statements<V = Value> {
  all<T>(text: TemplateStringsArray, ...values: V[]): Promise<T[]>;
  get<T>(text: TemplateStringsArray, ...values: V[]): Promise<T | undefined>;
  /** Tells how many rows it changed. */
  run(text: TemplateStringsArray, ...values: V[]): Promise<number>;
}

/**
 * Several rows for one statement: `VALUES ${[['a', 1], ['b', 2]]}` is sent as `VALUES (?, ?), (?, ?)`. Where they aren't
 * inserted but compared with columns, PostgreSQL takes all values for texts.
 */
export type Rows = readonly (readonly Value[])[];

/** Statements of a transaction run in the order in which they are sent, also when they aren't awaited one by one. */
export interface Queries extends Statements<Value | Rows> {
  /** Keeps other transactions that lock the same row waiting until this one ends. The platform has one row and no id. */
  lock(id: string, table?: Lockable): Promise<void>;
  /** Runs once the transaction is committed, never when it is undone: for changes of what is kept in memory. */
  afterCommit(work: () => void): void;
}

export type Lockable = 'company' | 'tenant' | 'platform';

export interface Database extends Queries {
  /**
   * All or nothing; what was written is on the disk when this resolves. Every statement of `work` goes through
   * `tx`. `work` may run again when another server was in the way, so it changes nothing but the database.
   */
  atomic<T>(work: (tx: Queries) => Promise<T>): Promise<T>;
  /** Everything that `work` reads is of one moment. Others go on writing meanwhile. */
  snapshot<T>(work: (queries: Queries) => Promise<T>): Promise<T>;
  /** Lets another thread write to the database while `work` runs. */
  handOver<T>(work: () => Promise<T>): Promise<T>;
  close(): Promise<void>;
}

/** A database engine. Whatever both engines have in common is in `openDatabase`. */
export interface Engine extends Statements {
  atomic<T>(work: (tx: Statements & Pick<Queries, 'lock'>) => Promise<T>): Promise<T>;
  snapshot<T>(work: (reading: Statements) => Promise<T>): Promise<T>;
  handOver: Database['handOver'];
  close(): Promise<void>;
}

/** PostgreSQL stores no NUL characters, and SQLite texts end there for some of its functions. */
function checkValues(values: readonly Value[]): void {
  if (values.some((value) => typeof value === 'string' && value.includes('\0'))) throw badRequest();
}

/** The text of a statement from its parts, with a value between each two of them. */
export const textOf = (parts: readonly string[]): TemplateStringsArray => Object.assign([...parts], { raw: parts });

/** Writes a statement with rows as one with single values. */
function withoutRows(text: TemplateStringsArray, values: readonly (Value | Rows)[]): [TemplateStringsArray, Value[]] {
  const isRows = (value: Value | Rows): value is Rows => Array.isArray(value);
  if (!values.some(isRows)) return [text, values as Value[]];
  const single: Value[] = [];
  const parts: string[] = [];
  let part = text[0] as string;
  const add = (value: Value, before = ''): void => {
    parts.push(part + before);
    single.push(value);
    part = '';
  };
  for (const [n, value] of values.entries()) {
    if (isRows(value)) {
      for (const [r, row] of value.entries()) for (const [c, cell] of row.entries()) add(cell, c ? ', ' : r ? '), (' : '(');
      part = ')';
    } else add(value);
    part += text[n + 1];
  }
  return [textOf([...parts, part]), single];
}

function checked({ all, get, run }: Statements, check: () => void = () => {}): Statements<Value | Rows> {
  const checking =
    <R>(statement: (text: TemplateStringsArray, ...values: Value[]) => Promise<R>) =>
    async (text: TemplateStringsArray, ...values: (Value | Rows)[]): Promise<R> => {
      check();
      const [written, single] = withoutRows(text, values);
      checkValues(single);
      return statement(written, ...single);
    };
  return { all: checking(all) as Queries['all'], get: checking(get) as Queries['get'], run: checking(run) };
}

/** Opens the PostgreSQL database at an address, or the SQLite file in the data folder. */
export async function openDatabase(folder: string, url?: string): Promise<Database> {
  const engine = await (url ? openPostgres(url) : openSqlite(folder));

  const isSource = import.meta.url.endsWith('.ts');
  /** The transaction that the running code belongs to. Tests check it; the built server would lose a tenth of its time by that. */
  const current = isSource ? new AsyncLocalStorage<{ open: boolean }>() : undefined;
  function checkOutside(): void {
    if (current?.getStore()?.open) throw new Error('A statement within a transaction must go through its tx');
  }

  const lock = (): Promise<never> => Promise.reject(new Error('Only a transaction can lock a row'));
  return {
    ...checked(engine, checkOutside),
    lock,
    afterCommit: (work) => work(),
    snapshot: (work) => engine.snapshot((reading) => work({ ...checked(reading), lock, afterCommit: () => {} })),
    async atomic(work) {
      checkOutside();
      let committed: (() => void)[] = [];
      const result = await engine.atomic(async (tx) => {
        committed = [];
        const state = { open: true };
        // Statements that were sent together go on when one of them has failed: then they must not write any more.
        const checkOpen = (): void => {
          if (!state.open) throw new Error('The transaction has ended');
        };
        const queries: Queries = { ...checked(tx, checkOpen), lock: tx.lock, afterCommit: (done) => void committed.push(done) };
        try {
          return await (current ? current.run(state, () => work(queries)) : work(queries));
        } finally {
          state.open = false;
        }
      });
      for (const done of committed) done();
      return result;
    },
    handOver: engine.handOver,
    close: engine.close,
  };
}
