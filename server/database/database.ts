export type Value = string | number | null | Uint8Array;

/** Statements are tagged templates, so that values are always sent as parameters: db.get`SELECT … WHERE id = ${id}`. */
export interface Statements<V = Value> {
  all<T>(text: TemplateStringsArray, ...values: V[]): Promise<T[]>;
  get<T>(text: TemplateStringsArray, ...values: V[]): Promise<T | undefined>;
  /** Returns the number of changed rows. */
  run(text: TemplateStringsArray, ...values: V[]): Promise<number>;
}

/**
 * Several rows for one statement: `VALUES ${[['a', 1], ['b', 2]]}` is sent as `VALUES (?, ?), (?, ?)`. PostgreSQL treats
 * all values as texts, unless they are inserted into a table.
 */
export type Rows = readonly (readonly Value[])[];

/** Statements of a transaction. They run in the order of the calls, even if they aren't awaited one by one. */
export interface Queries extends Statements<Value | Rows> {
  /** Locks a row until the transaction ends: others that lock the same row wait. The platform has a single row without an id. */
  lock(id: string, table?: Lockable): Promise<void>;
  /** Whether each statement takes time to travel. Then it pays to find out early what else to ask for. */
  isRemote: boolean;
  /** Runs `work` after the transaction was committed, but not if it is rolled back. Use it to change data in memory. */
  afterCommit(work: () => void): void;
}

export type Lockable = 'company' | 'tenant' | 'platform';

export interface Database extends Queries {
  /**
   * Runs a transaction; its changes are on disk when this resolves. `work` has to use `tx` for all statements. It may be
   * repeated after a conflict with another server, so it must not change anything but the database.
   *
   * For large changes, `prepare` does first what takes long: it writes to temporary tables, and nobody waits for it.
   */
  atomic<T>(work: (tx: Queries) => Promise<T>, prepare?: (own: Queries) => Promise<void>): Promise<T>;
  /** Everything that `work` reads is from the same moment, while others keep writing. */
  snapshot<T>(work: (queries: Queries) => Promise<T>): Promise<T>;
  /** For how many milliseconds a transaction has kept all others from writing. */
  heldFor(): number;
  close(): Promise<void>;
}

/**
 * Who works with the database: a server, a process that answers long requests for one, or anything else, such as a backup,
 * whose statements may take any time.
 */
export type DatabaseUser = 'server' | 'helper' | 'tool';

export type InTransaction<T> = (tx: Statements & Pick<Queries, 'lock'>) => Promise<T>;

/** A database engine. The code that both engines share is in `openDatabase`. */
export interface Engine extends Statements {
  isRemote: boolean;
  atomic<T>(work: InTransaction<T>, prepare?: InTransaction<void>): Promise<T>;
  snapshot<T>(work: (reading: Statements) => Promise<T>): Promise<T>;
  heldFor: Database['heldFor'];
  close(): Promise<void>;
}
