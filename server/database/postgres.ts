import { setTimeout as wait } from 'node:timers/promises';
import postgres, { type ISql, type Row } from 'postgres';
import { random } from '../../src/kernel/random.ts';
import { refuse } from '../settings.ts';
import type { DatabaseUser, Engine, Lockable, Statements, Value } from './database.ts';
import { migrate, SCHEMA_VERSION } from './schema.ts';

/** The only file that uses the PostgreSQL package. */

/**
 * Errors after which a transaction is repeated: conflicts with another transaction, and a column that a newer release has
 * just added. 25P02 is the error of statements after the failed one, which may be reported first.
 */
const TRY_AGAIN = ['40001', '40P01', '0A000', '25P02'];
const TRIES = 5;

/** Errors while the database can't be reached, ends its connections, or is starting. */
const AWAY = [
  ...['CONNECTION_CLOSED', 'CONNECTION_ENDED', 'CONNECTION_DESTROYED', 'CONNECT_TIMEOUT'],
  ...['ECONNREFUSED', 'ECONNRESET', 'EHOSTUNREACH', 'ENOTFOUND', 'EAI_AGAIN', 'ETIMEDOUT', 'EPIPE'],
  ...['57P01', '57P02', '57P03'],
];

export const isAway = (error: Error): boolean => AWAY.includes((error as { code?: string }).code ?? '');

/**
 * How long a statement may take, and how long a transaction may pause between two of them, in milliseconds. What takes longer
 * would keep its locks, also when the process that has sent it is ended.
 */
const LONGEST: Record<DatabaseUser, object> = {
  server: { statement_timeout: 60_000, idle_in_transaction_session_timeout: 3000 },
  helper: { statement_timeout: 600_000, idle_in_transaction_session_timeout: 600_000 },
  tool: {},
};
function statementsOn(sql: ISql): Statements {
  return {
    all: async <T>(text: TemplateStringsArray, ...values: Value[]) => (await sql(text, ...values)) as Row[] as T[],
    get: async <T>(text: TemplateStringsArray, ...values: Value[]) => (await sql(text, ...values))[0] as T | undefined,
    run: async (text, ...values) => (await sql(text, ...values)).count,
  };
}

/**
 * Locks a row. What follows in the transaction gets less time, as others wait for the row: three seconds for each statement and
 * each pause. The time for which it waits for the lock itself doesn't count.
 */
const lockOn =
  (sql: ISql, user: DatabaseUser) =>
  async (id: string, table: Lockable = 'company'): Promise<void> => {
    // A large import may keep a company's own users waiting.
    const mayTakeLong = user === 'tool' || (user === 'helper' && table === 'company');
    const limits = mayTakeLong
      ? sql`1`
      : sql`set_config('statement_timeout', '3000', true), set_config('idle_in_transaction_session_timeout', '3000', true)`;
    if (table === 'company') await sql`SELECT ${limits} FROM company WHERE id = ${id} FOR NO KEY UPDATE`;
    if (table === 'tenant') await sql`SELECT ${limits} FROM tenant WHERE id = ${id} FOR NO KEY UPDATE`;
    if (table === 'platform') await sql`SELECT ${limits} FROM platform FOR NO KEY UPDATE`;
  };

/** Several servers can share a PostgreSQL database. */
export async function openPostgres(url: string, user: DatabaseUser): Promise<Engine> {
  const sql = postgres(url, {
    connection: { application_name: 'tarqel', ...LONGEST[user] },
    onnotice: false,
    // Each process of each server has as many.
    max: 6,
    // After a restart of the database, the package would wait longer each time before it connects again. In seconds.
    backoff: 0.2,
    // By default, statements are also sent on connections that are busy, and wait there for a slow one.
    max_pipeline: 1,
    types: { bigint: { to: 20, from: [20], parse: Number, serialize: String } },
  });

  /** Sends BEGIN together with the first statements of `work`: the package's own `begin` would wait for an answer in between. */
  async function transaction<T>(begin: string, work: (tx: ISql) => Promise<T>): Promise<T> {
    const tx = await sql.reserve();
    try {
      const [, result] = await Promise.all([tx.unsafe(begin).execute(), work(tx)]);
      const { command } = await tx`COMMIT`;
      if (command !== 'COMMIT') throw new Error('A statement of the transaction has failed');
      return result;
    } catch (error) {
      await tx`ROLLBACK`.catch(() => {});
      throw error;
    } finally {
      tx.release();
    }
  }

  const atomic: Engine['atomic'] = async (work, prepare) => {
    for (let tries = 1; ; tries++) {
      try {
        return await transaction('BEGIN', (sql) => {
          const tx = { ...statementsOn(sql), lock: lockOn(sql, user) };
          return prepare ? prepare(tx).then(() => work(tx)) : work(tx);
        });
      } catch (error) {
        if (tries === TRIES || !TRY_AGAIN.includes((error as { code?: string }).code ?? '')) throw error;
        // A random pause, so that two conflicting transactions don't meet again.
        await wait(random() * 100 * tries);
      }
    }
  };

  try {
    await sql`SELECT 1`;
  } catch (error) {
    const { hostname, pathname } = new URL(url);
    refuse(`The database ${pathname.slice(1)} at ${hostname} cannot be opened: ${(error as Error).message}`);
  }
  async function prepare(tx: ISql): Promise<void> {
    await tx`SET LOCAL statement_timeout = 0`;
    await tx`SELECT pg_advisory_xact_lock(7283)`;
    await tx`CREATE TABLE IF NOT EXISTS release (version INTEGER NOT NULL)`;
    const version = (await tx<{ version: number }[]>`SELECT version FROM release`)[0]?.version ?? 0;
    if (version > SCHEMA_VERSION) refuse('The database was last used by a newer release of Tarqel. Start that one.');
    if (version === SCHEMA_VERSION) return;
    await migrate(statementsOn(tx), version, async (script) => void (await tx.unsafe(script).simple()));
    await tx`DELETE FROM release`;
    await tx`INSERT INTO release (version) VALUES (${SCHEMA_VERSION})`;
  }
  // When several servers start at the same time, one creates the tables and the others wait. While a newer release is
  // being installed on them, the running servers work on with its tables, and so do their processes.
  if (user !== 'helper') await transaction('BEGIN', prepare);

  const snapshot: Engine['snapshot'] = (work) =>
    transaction('BEGIN ISOLATION LEVEL REPEATABLE READ READ ONLY', (tx) => work(statementsOn(tx)));

  return { ...statementsOn(sql), isRemote: true, atomic, snapshot, heldFor: () => 0, close: () => sql.end({ timeout: 5 }) };
}
