import { AsyncLocalStorage } from 'node:async_hooks';
import { join } from 'node:path';
import { DatabaseSync } from '@photostructure/sqlite';
import { refuse } from './settings.ts';

/** The only file that knows which SQLite package is used; its calls are those of `node:sqlite`. */

type Connection = InstanceType<typeof DatabaseSync>;
type Value = string | number | null | Uint8Array;

/** Statements are written as tagged texts, so that a value never becomes part of one: db.get`SELECT … WHERE id = ${id}`. */
export interface Queries {
  all<T>(text: TemplateStringsArray, ...values: Value[]): Promise<T[]>;
  get<T>(text: TemplateStringsArray, ...values: Value[]): Promise<T | undefined>;
  /** Tells how many rows it changed. */
  run(text: TemplateStringsArray, ...values: Value[]): Promise<number>;
  /** Keeps other transactions that lock the same company waiting until this one ends. */
  lock(company: string): Promise<void>;
  /** Runs once the transaction is committed, never when it is undone: for changes of what is kept in memory. */
  afterCommit(work: () => void): void;
}

export interface Database extends Queries {
  /** All or nothing; what was written is on the disk when this resolves. Every statement of `work` goes through `tx`. */
  atomic<T>(work: (tx: Queries) => Promise<T>): Promise<T>;
  close(): Promise<void>;
}

const SCHEMA = `
-- One row: what the operator keeps besides accounts and subscribers.
CREATE TABLE platform (version INTEGER NOT NULL, data TEXT NOT NULL);
INSERT INTO platform VALUES (1, json_object(
  'v', 1, 'audit', json('[]'), 'seq', json('{}'), 'created', strftime('%Y-%m-%dT%H:%M:%fZ', 'now'), 'migrated', json('true')));
CREATE TABLE tenant (
  id TEXT PRIMARY KEY,
  record TEXT NOT NULL,
  roles TEXT NOT NULL,
  rules TEXT NOT NULL,
  version INTEGER NOT NULL DEFAULT 1,
  two_step INTEGER NOT NULL DEFAULT 0
);
-- Everybody who can sign in. The profile is what the pages may see of an account.
CREATE TABLE account (
  id TEXT PRIMARY KEY,
  kind TEXT NOT NULL,
  tenant TEXT REFERENCES tenant ON DELETE CASCADE,
  username TEXT NOT NULL UNIQUE,
  email TEXT NOT NULL,
  active INTEGER NOT NULL DEFAULT 1,
  profile TEXT NOT NULL,
  password TEXT NOT NULL,
  recovery TEXT,
  must_change INTEGER NOT NULL DEFAULT 0,
  last_login TEXT,
  two_step TEXT,
  two_step_new TEXT,
  two_step_used INTEGER NOT NULL DEFAULT 0
);
CREATE INDEX account_email ON account (email);
CREATE INDEX account_tenant ON account (tenant);
-- Sessions, reset links and the tickets between password and code: only their hashes.
CREATE TABLE token (
  hash TEXT PRIMARY KEY,
  purpose TEXT NOT NULL,
  account TEXT NOT NULL REFERENCES account ON DELETE CASCADE,
  until INTEGER NOT NULL,
  tries INTEGER NOT NULL DEFAULT 0
);
CREATE INDEX token_account ON token (account);
CREATE TABLE company (
  id TEXT PRIMARY KEY,
  tenant TEXT NOT NULL REFERENCES tenant ON DELETE CASCADE,
  ar TEXT NOT NULL,
  en TEXT NOT NULL,
  created TEXT NOT NULL,
  version INTEGER NOT NULL DEFAULT 0
);
CREATE INDEX company_tenant ON company (tenant);
-- A company document in pieces: a change writes the pieces that it touches.
CREATE TABLE piece (
  company TEXT NOT NULL REFERENCES company ON DELETE CASCADE,
  member TEXT NOT NULL,
  n INTEGER NOT NULL,
  text TEXT NOT NULL,
  PRIMARY KEY (company, member, n)
);
-- What members of company documents and the stores of subscribers were until a version: for merging.
CREATE TABLE earlier (
  doc TEXT NOT NULL,
  member TEXT NOT NULL,
  until INTEGER NOT NULL,
  text TEXT NOT NULL,
  PRIMARY KEY (doc, member, until)
);
-- Uploads that were taken, in case a page sends one again because it got no answer.
CREATE TABLE upload (
  company TEXT NOT NULL REFERENCES company ON DELETE CASCADE,
  id TEXT NOT NULL,
  version INTEGER NOT NULL,
  renum TEXT NOT NULL,
  PRIMARY KEY (company, id)
);
CREATE TABLE file (
  id TEXT PRIMARY KEY,
  company TEXT NOT NULL REFERENCES company ON DELETE CASCADE,
  name TEXT NOT NULL,
  type TEXT NOT NULL,
  bytes BLOB NOT NULL
);
CREATE INDEX file_company ON file (company);
CREATE TABLE error (
  id INTEGER PRIMARY KEY,
  src TEXT NOT NULL,
  msg TEXT NOT NULL,
  path TEXT NOT NULL,
  who TEXT NOT NULL,
  stack TEXT NOT NULL,
  n INTEGER NOT NULL DEFAULT 1,
  at TEXT NOT NULL,
  UNIQUE (src, msg, path)
);
`;

/** What brings a database of each version to the next. Steps are only ever added. */
const STEPS = [SCHEMA, 'ALTER TABLE file ADD COLUMN account TEXT;'];

/** The transaction that the running code belongs to. */
const current = new AsyncLocalStorage<{ open: boolean }>();

function checkOutside(): void {
  if (current.getStore()?.open) throw new Error('A statement within a transaction must go through its tx');
}

function connect(file: string): Connection {
  const connection = new DatabaseSync(file, { timeout: 5000 });
  connection.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL; PRAGMA foreign_keys = ON');
  return connection;
}

const queriesOn = (connection: Connection): Pick<Queries, 'all' | 'get' | 'run'> => {
  const statements = connection.createTagStore(200);
  return {
    all: async <T>(text: TemplateStringsArray, ...values: Value[]) => statements.all(text, ...values) as T[],
    get: async <T>(text: TemplateStringsArray, ...values: Value[]) => statements.get(text, ...values) as T | undefined,
    run: async (text, ...values) => statements.run(text, ...values).changes,
  };
};

function migrate(connection: Connection, folder: string): void {
  connection.exec('BEGIN IMMEDIATE');
  const { user_version: version } = connection.prepare('PRAGMA user_version').get() as { user_version: number };
  // Its steps would be taken a second time once the newer release is back.
  if (version > STEPS.length) refuse(`The data folder ${folder} was last used by a newer release of Tarqel. Start that one.`);
  for (const step of STEPS.slice(version)) connection.exec(step);
  // Without a step nothing is written: also on a full disk the books can be read.
  if (version < STEPS.length) connection.exec(`PRAGMA user_version = ${STEPS.length}`);
  connection.exec('COMMIT');
}

/** One connection writes, one transaction after the other; another one reads what has been committed. */
export async function openDatabase(folder: string): Promise<Database> {
  const file = join(folder, 'tarqel.db');
  const writer = connect(file);
  migrate(writer, folder);
  const reader = connect(file);
  const [writing, reading] = [queriesOn(writer), queriesOn(reader)];
  let lastInQueue: Promise<unknown> = Promise.resolve();
  function queue<T>(work: () => Promise<T>): Promise<T> {
    const done = lastInQueue.then(work);
    lastInQueue = done.catch(() => {});
    return done;
  }

  const isRead = (text: TemplateStringsArray): boolean => /^\s*SELECT\b/.test(text[0] as string);

  async function transaction<T>(work: (tx: Queries) => Promise<T>): Promise<T> {
    const state = { open: true };
    const committed: (() => void)[] = [];
    const tx: Queries = { ...writing, lock: async () => {}, afterCommit: (done) => void committed.push(done) };
    writer.exec('BEGIN IMMEDIATE');
    let result: T;
    try {
      result = await current.run(state, () => work(tx));
      writer.exec('COMMIT');
    } catch (error) {
      if (writer.isTransaction) writer.exec('ROLLBACK');
      throw error;
    } finally {
      state.open = false;
    }
    for (const done of committed) done();
    return result;
  }

  return {
    async all(text, ...values) {
      checkOutside();
      return isRead(text) ? reading.all(text, ...values) : queue(() => writing.all(text, ...values));
    },
    async get(text, ...values) {
      checkOutside();
      return isRead(text) ? reading.get(text, ...values) : queue(() => writing.get(text, ...values));
    },
    async run(text, ...values) {
      checkOutside();
      return queue(() => writing.run(text, ...values));
    },
    lock: () => Promise.reject(new Error('Only a transaction can lock a company')),
    afterCommit: (work) => work(),
    async atomic(work) {
      checkOutside();
      return queue(() => transaction(work));
    },
    async close() {
      await lastInQueue;
      reader.close();
      // The statements that are kept would leave the latest changes beside the file, where a copy or a restore misses them.
      try {
        writer.exec('PRAGMA wal_checkpoint(TRUNCATE)');
      } catch {
        // The disk is full: there they stay for the next start.
      }
      writer.close();
    },
  };
}
