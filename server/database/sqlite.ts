import { join } from 'node:path';
import { DatabaseSync } from '@photostructure/sqlite';
import { refuse } from '../settings.ts';
import type { Engine, Statements, Value } from './database.ts';
import { migrate, SCHEMA_VERSION } from './schema.ts';

/** The only file that knows which SQLite package is used; its calls are those of `node:sqlite`. */

type Connection = InstanceType<typeof DatabaseSync>;

function connect(file: string): Connection {
  const connection = new DatabaseSync(file, { timeout: 5000 });
  connection.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL; PRAGMA foreign_keys = ON');
  return connection;
}

function statementsOn(connection: Connection): Statements {
  const statements = connection.createTagStore(200);
  return {
    all: async <T>(text: TemplateStringsArray, ...values: Value[]) => statements.all(text, ...values) as T[],
    get: async <T>(text: TemplateStringsArray, ...values: Value[]) => statements.get(text, ...values) as T | undefined,
    run: async (text, ...values) => statements.run(text, ...values).changes,
  };
}

const isRead = (text: TemplateStringsArray): boolean => /^\s*SELECT\b/.test(text[0] as string);

/** One connection writes, one transaction after the other; another one reads what has been committed. */
export async function openSqlite(folder: string): Promise<Engine> {
  const file = join(folder, 'tarqel.db');
  const writer = connect(file);
  const writing = statementsOn(writer);
  let lastInQueue: Promise<unknown> = Promise.resolve();
  function queue<T>(work: () => Promise<T>): Promise<T> {
    const done = lastInQueue.then(work);
    lastInQueue = done.catch(() => {});
    return done;
  }

  const atomic: Engine['atomic'] = (work) =>
    queue(async () => {
      writer.exec('BEGIN IMMEDIATE');
      try {
        // Nobody else writes meanwhile, so there is nothing to lock.
        const result = await work({ ...writing, lock: async () => {} });
        writer.exec('COMMIT');
        return result;
      } catch (error) {
        if (writer.isTransaction) writer.exec('ROLLBACK');
        throw error;
      }
    });

  const versionIn = async (tx: Statements): Promise<number> =>
    ((await tx.get`SELECT user_version AS version FROM pragma_user_version`) as { version: number }).version;
  // A thread that only reads doesn't wait for whoever is writing.
  if ((await versionIn(writing)) !== SCHEMA_VERSION)
    await atomic(async (tx) => {
      const version = await versionIn(tx);
      // Its steps would be taken a second time once the newer release is back.
      if (version > SCHEMA_VERSION)
        refuse(`The data folder ${folder} was last used by a newer release of Tarqel. Start that one.`);
      // Without a step nothing is written: also on a full disk the books can be read.
      if (version === SCHEMA_VERSION) return;
      await migrate(tx, version, async (script) => writer.exec(script));
      writer.exec(`PRAGMA user_version = ${SCHEMA_VERSION}`);
    });
  const reader = connect(file);
  const reading = statementsOn(reader);

  return {
    all: (text, ...values) => (isRead(text) ? reading.all(text, ...values) : queue(() => writing.all(text, ...values))),
    get: (text, ...values) => (isRead(text) ? reading.get(text, ...values) : queue(() => writing.get(text, ...values))),
    run: (text, ...values) => queue(() => writing.run(text, ...values)),
    atomic,
    async snapshot(work) {
      const connection = connect(file);
      try {
        connection.exec('BEGIN');
        return await work(statementsOn(connection));
      } finally {
        connection.close();
      }
    },
    // The file takes one writer at a time.
    handOver: queue,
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
