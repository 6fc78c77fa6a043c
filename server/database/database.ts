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
