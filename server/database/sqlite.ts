import { join } from 'node:path';
import { DatabaseSync } from '@photostructure/sqlite';
import { oneAtATime } from '../../src/kernel/one-at-a-time.ts';
import { refuse } from '../settings.ts';
import { nextTurn } from './batches.ts';
import type { DatabaseUser, Engine, InTransaction, Statements, Value } from './database.ts';
import { migrate, SCHEMA_VERSION } from './schema.ts';

/** The only file that uses the SQLite package, which has the interface of `node:sqlite`. */

type Connection = InstanceType<typeof DatabaseSync>;

function connect(file: string): Connection {
  const connection = new DatabaseSync(file, { timeout: 5000 });
  connection.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL; PRAGMA foreign_keys = ON');
  // A large import leaves a large log behind. It would keep its size.
  connection.exec('PRAGMA journal_size_limit = 50000000');
  return connection;
}

/** A connection that writes. `whenFree` does the waiting for others. */
function connectToWrite(file: string): Connection {
  const connection = connect(file);
  connection.exec('PRAGMA busy_timeout = 0');
  // Most transactions change the same pages: more of them stay in memory, and they go into the main file less often.
  connection.exec('PRAGMA cache_size = -16000; PRAGMA wal_autocheckpoint = 4000');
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

/** Writes the log (WAL) into the main file. */
function writeLog(connection: Connection, mode: 'PASSIVE' | 'TRUNCATE'): void {
  try {
    connection.exec(`PRAGMA wal_checkpoint(${mode})`);
  } catch {
    // The disk is full: the changes stay in the log.
  }
}

/** Errors of `all` have no number in this package. */
const isLocked = (error: unknown): boolean => (error as Error).message === 'database is locked';

/** How long to wait, in milliseconds, before SQLite is asked again whether another process has finished writing. */
const AGAIN_MS = 2;

/** Writes as soon as no other process does. SQLite itself would wait, too, but hold up all other requests meanwhile. */
async function whenFree<T>(write: () => T | Promise<T>): Promise<T> {
  for (;;) {
    try {
      return await write();
    } catch (error) {
      if (!isLocked(error)) throw error;
    }
    await new Promise((resolve) => setTimeout(resolve, AGAIN_MS));
  }
}

async function transaction<T>(connection: Connection, begin: string, statements: Statements, work: InTransaction<T>): Promise<T> {
  await whenFree(() => connection.exec(begin));
  try {
    // Only one transaction writes at a time, so nothing needs a lock.
    const result = await work({ ...statements, lock: async () => {} });
    connection.exec('COMMIT');
    return result;
  } catch (error) {
    if (connection.isTransaction) connection.exec('ROLLBACK');
    throw error;
  }
}

/** How long statements may follow each other before other requests get their turn, in milliseconds. */
const TURN_MS = 10;

/**
 * SQLite answers at once. Without pauses, a flood of 600 requests would be answered before any other, which takes longer than
 * `main.ts` lets a process stand still.
 */
function createPauses(): () => Promise<void> {
  let end = 0;
  return async () => {
    if (performance.now() < end) return;
    await nextTurn();
    end = performance.now() + TURN_MS;
  };
}

const isRead = (text: TemplateStringsArray): boolean => /^\s*(SELECT|WITH)\b/.test(text[0] as string);

/** SQLITE_CORRUPT and SQLITE_NOTADB. */
const DAMAGED = [11, 26];

export const openSqlite = (folder: string, user: DatabaseUser): Promise<Engine> =>
  open(folder, user).catch((error) => {
    if (!DAMAGED.includes(error.errcode & 255)) throw error;
    refuse(
      `The database in ${folder} is damaged. Move its files away, all that begin with "tarqel.db", start again and restore the newest backup.`,
    );
  });

/** One connection runs the transactions, one after the other. While one is running, a second one reads committed data. */
async function open(folder: string, user: DatabaseUser): Promise<Engine> {
  const file = join(folder, 'tarqel.db');
  const writer = connectToWrite(file);
  const writing = statementsOn(writer);
  const inOrder = oneAtATime();
  const pause = createPauses();
  /** The server ends a helper that keeps others from writing for too long. */
  const tell = (turn: 'writing' | 'written'): void =>
    void (user === 'helper' && process.connected && process.send?.(turn, undefined, undefined, () => {}));
  /** When the running transaction began, in milliseconds. */
  let since = 0;
  const queue = <T>(work: () => Promise<T>): Promise<T> => inOrder(() => pause().then(work));
  const write = <T>(connection: Connection, statements: Statements, work: InTransaction<T>): Promise<T> =>
    queue(() =>
      transaction(connection, 'BEGIN IMMEDIATE', statements, (tx) => {
        since = performance.now();
        tell('writing');
        return work(tx);
      }).finally(() => {
        since = 0;
        tell('written');
      }),
    );

  const writeOne = <T>(statement: () => Promise<T>): Promise<T> => queue(() => whenFree(statement));

  const atomic: Engine['atomic'] = async (work, prepare) => {
    if (!prepare) return write(writer, writing, work);
    // Temporary tables belong to a connection, and are gone with it.
    const own = connectToWrite(file);
    try {
      const statements = statementsOn(own);
      await transaction(own, 'BEGIN', statements, prepare);
      own.exec('PRAGMA wal_autocheckpoint = 0');
      const result = await write(own, statements, work);
      // Others can write again while the log goes into the main file.
      writeLog(own, 'PASSIVE');
      return result;
    } finally {
      own.close();
    }
  };

  const versionIn = async (tx: Statements): Promise<number> =>
    ((await tx.get`SELECT user_version AS version FROM pragma_user_version`) as { version: number }).version;
  // Only start a transaction if a migration is due: it would have to wait for writers.
  if ((await versionIn(writing)) !== SCHEMA_VERSION)
    await atomic(async (tx) => {
      const version = await versionIn(tx);
      // Setting the older version would make the newer release repeat its migrations.
      if (version > SCHEMA_VERSION)
        refuse(`The data folder ${folder} was last used by a newer release of Tarqel. Start that one.`);
      // Another server has migrated the file meanwhile. Don't write, so that the server also starts on a full disk.
      if (version === SCHEMA_VERSION) return;
      await migrate(tx, version, async (script) => writer.exec(script));
      writer.exec(`PRAGMA user_version = ${SCHEMA_VERSION}`);
    }).catch((error) => {
      if (!/disk is full/.test(String(error))) throw error;
      refuse(`The disk is full, and this release needs room to change the data in ${folder}. Free some space and start again.`);
    });
  const reader = connect(file);
  const reading = statementsOn(reader);

  /** Prefers the connection that writes, which has what it changed in memory. */
  const read = <T>(statement: (idle: Statements) => Promise<T>): Promise<T> =>
    pause().then(() => whenFree(() => statement(writer.isTransaction ? reading : writing)));

  return {
    isRemote: false,
    all: (text, ...values) =>
      isRead(text) ? read((idle) => idle.all(text, ...values)) : writeOne(() => writing.all(text, ...values)),
    get: async <T>(text: TemplateStringsArray, ...values: Value[]) =>
      // When a change can't be stored, as on a full disk, `get` of the package doesn't say so.
      isRead(text) ? read((idle) => idle.get<T>(text, ...values)) : (await writeOne(() => writing.all<T>(text, ...values)))[0],
    run: (text, ...values) => writeOne(() => writing.run(text, ...values)),
    atomic,
    async snapshot(work) {
      const connection = connect(file);
      try {
        connection.exec('BEGIN');
        return await work(statementsOn(connection));
      } finally {
        // Closing alone would keep the transaction, and with it the log, until the statements are collected.
        connection.exec('COMMIT');
        connection.close();
      }
    },
    heldFor: () => (since ? performance.now() - since : 0),
    async close() {
      await queue(async () => {});
      reader.close();
      // What follows would hold up the server.
      if (user === 'helper') return writer.close();
      // So that a copy of the file has all changes. `close` doesn't do it while prepared statements exist.
      writeLog(writer, 'TRUNCATE');
      writer.close();
    },
  };
}
