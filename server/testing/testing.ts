import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { DatabaseSync } from '@photostructure/sqlite';
import postgres from 'postgres';
import { afterAll, inject } from 'vitest';
import { rulesOff } from '../../src/tenancy/roles.rules.ts';
import { createApp } from '../app.ts';
import type { AppOptions } from '../settings.ts';
import { fill, type SignIn, TENANT, visitor } from './seed.ts';

declare module 'vitest' {
  interface ProvidedContext {
    /** The PostgreSQL server of the tests; empty when they run on SQLite. */
    postgres: string;
  }
}

type Storage = Pick<AppOptions, 'data' | 'database'>;

const folders: string[] = [];
afterAll(() => {
  for (const folder of folders) rmSync(folder, { recursive: true });
});

/** Creates an empty database and a data folder, which is deleted after the tests of the file. */
export async function newStorage(): Promise<Storage> {
  const data = mkdtempSync(join(tmpdir(), 'tarqel-'));
  folders.push(data);
  const server = inject('postgres');
  if (!server) return { data };
  const name = basename(data);
  await execute({ data, database: server }, `CREATE DATABASE "${name}"`);
  return { data, database: new URL(name, server).href };
}

/** Runs SQL directly on the database. */
export async function execute({ data, database }: Storage, script: string): Promise<void> {
  if (database) {
    const sql = postgres(database, { onnotice: false });
    await sql.unsafe(script).simple();
    await sql.end();
  } else {
    const connection = new DatabaseSync(join(data, 'tarqel.db'));
    connection.exec(script);
    connection.close();
  }
}

/** The complete contents of the database and the data folder, as text. */
export async function textOfStorage({ data, database }: Storage): Promise<string> {
  if (!database) return ['tarqel.db', 'tarqel.db-wal'].map((name) => readFileSync(join(data, name), 'latin1')).join();
  const sql = postgres(database);
  const [row] = await sql<{ text: string }[]>`SELECT database_to_xml(true, false, '')::text AS text`;
  await sql.end();
  return row?.text ?? '';
}

/** Makes every write to a table fail until the returned function is called. */
export async function stopWrites(storage: Storage, table: string): Promise<() => Promise<void>> {
  const [stop, resume] = storage.database
    ? [
        `CREATE FUNCTION stop() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN RAISE 'stopped'; END $$;
         CREATE TRIGGER stop BEFORE INSERT OR UPDATE ON ${table} EXECUTE FUNCTION stop()`,
        'DROP FUNCTION stop CASCADE',
      ]
    : [
        `CREATE TRIGGER stop_insert BEFORE INSERT ON ${table} BEGIN SELECT RAISE(ABORT, 'stopped'); END;
         CREATE TRIGGER stop_update BEFORE UPDATE ON ${table} BEGIN SELECT RAISE(ABORT, 'stopped'); END`,
        'DROP TRIGGER stop_insert; DROP TRIGGER stop_update',
      ];
  await execute(storage, stop);
  return () => execute(storage, resume);
}

/** A server with the accounts of the demonstration, shared by the tests of a file. */
export async function demo(options: Partial<AppOptions> = {}) {
  const storage = await newStorage();
  const { data } = storage;
  const open = () => createApp({ ...storage, twoStepOptional: true, hashCost: 2, ...options });
  let app = await open();
  afterAll(() => app.close());
  const people = await fill(app);
  const running = { request: (...call: Parameters<typeof app.request>) => app.request(...call) };
  const signIn = (role: string): SignIn => people.find((person) => person.role === role) as SignIn;
  return {
    storage,
    request: running.request,
    visitor: () => visitor(running),
    /** Signs in a user with this role. */
    async as(role: string) {
      const somebody = visitor(running);
      await somebody.signIn(signIn(role));
      return somebody;
    },
    signIn,
    /** Switches the approval rules off, for tests that post directly. */
    async withoutApprovals(): Promise<void> {
      const admin = visitor(running);
      await admin.signIn(signIn('admin'));
      const { store } = await admin.call('GET /api/tenants/:id/store', undefined, TENANT);
      await admin.call('PUT /api/tenants/:id/store', { ...store, approvalRules: rulesOff() }, TENANT);
    },
    /** Restarts the server. */
    async restart(): Promise<void> {
      await app.close();
      app = await open();
    },
    /** The sent mails, newest first. */
    mails: (): string[] =>
      (existsSync(join(data, 'outbox')) ? readdirSync(join(data, 'outbox')) : [])
        .sort()
        .reverse()
        .map((name) => readFileSync(join(data, 'outbox', name), 'utf8')),
  };
}

/** Status and English text of an answer. */
export async function told(response: Promise<Response>): Promise<[status: number, text?: string]> {
  const answer = await response;
  const { error } = await answer.json();
  return error ? [answer.status, error.en] : [answer.status];
}
