import { join } from 'node:path';
import { DatabaseSync } from '@photostructure/sqlite';
import { refuse } from './settings.ts';

/** The only file that knows which SQLite package is used; its calls are those of `node:sqlite`. */

type Value = string | number | null | Uint8Array;

/** Statements are written as tagged texts, so that a value never becomes part of one: db.get`SELECT … WHERE id = ${id}`. */
export interface Database {
  all<T>(text: TemplateStringsArray, ...values: Value[]): T[];
  get<T>(text: TemplateStringsArray, ...values: Value[]): T | undefined;
  /** Tells how many rows it changed. */
  run(text: TemplateStringsArray, ...values: Value[]): number;
  /** All or nothing; what was written is on the disk when this returns. Within another `atomic` it is part of that one. */
  atomic<T>(work: () => T): T;
  /** Runs whenever what was written has been taken back: nothing kept in memory may go on from it. */
  onUndo(forget: () => void): void;
  close(): void;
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

export function openDatabase(folder: string): Database {
  const database = new DatabaseSync(join(folder, 'tarqel.db'), { timeout: 5000 });
  database.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL; PRAGMA foreign_keys = ON');
  const statements = database.createTagStore(200);
  const undone: (() => void)[] = [];
  let depth = 0;
  const db: Database = {
    all: <T>(text: TemplateStringsArray, ...values: Value[]) => statements.all(text, ...values) as T[],
    get: <T>(text: TemplateStringsArray, ...values: Value[]) => statements.get(text, ...values) as T | undefined,
    run: (text, ...values) => statements.run(text, ...values).changes,
    atomic(work) {
      if (depth) return work();
      database.exec('BEGIN IMMEDIATE');
      depth++;
      try {
        const result = work();
        database.exec('COMMIT');
        return result;
      } catch (error) {
        if (database.isTransaction) database.exec('ROLLBACK');
        for (const forget of undone) forget();
        throw error;
      } finally {
        depth--;
      }
    },
    onUndo: (forget) => {
      undone.push(forget);
    },
    close() {
      // The statements that are kept would leave the latest changes beside the file, where a copy or a restore misses them.
      try {
        database.exec('PRAGMA wal_checkpoint(TRUNCATE)');
      } catch {
        // The disk is full: there they stay for the next start.
      }
      database.close();
    },
  };
  db.atomic(() => {
    const { user_version: version } = database.prepare('PRAGMA user_version').get() as { user_version: number };
    // Its steps would be taken a second time once the newer release is back.
    if (version > STEPS.length) refuse(`The data folder ${folder} was last used by a newer release of Tarqel. Start that one.`);
    for (const step of STEPS.slice(version)) database.exec(step);
    // Without a step nothing is written: also on a full disk the books can be read.
    if (version < STEPS.length) database.exec(`PRAGMA user_version = ${STEPS.length}`);
  });
  return db;
}
