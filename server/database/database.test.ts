import { afterAll, expect, test } from 'vitest';
import { newStorage } from '../testing/testing.ts';
import type { Queries } from './database.ts';
import { openDatabase } from './open-database.ts';

const { data, database } = await newStorage();
const db = await openDatabase(data, database);
afterAll(() => db.close());

const add = (queries: Queries, id: string) =>
  queries.run`INSERT INTO tenant (id, record, roles, rules) VALUES (${id}, '', '', '')`;
const versionOf = async (queries: Queries, id: string): Promise<number | undefined> =>
  (await queries.get<{ version: number }>`SELECT version FROM tenant WHERE id = ${id}`)?.version;

test('a transaction is seen by others once it is committed, and not at all when it fails', async () => {
  const events: string[] = [];
  const failed = db.atomic(async (tx) => {
    await add(tx, 'failed');
    tx.afterCommit(() => events.push('failed'));
    throw new Error('no');
  });
  await expect(failed).rejects.toThrow('no');
  await db.atomic(async (tx) => {
    await add(tx, 'kept');
    tx.afterCommit(() => events.push('kept'));
    expect(await versionOf(tx, 'kept')).toBe(1);
    await expect(versionOf(db, 'kept')).rejects.toThrow('must go through its tx');
    expect(events).toEqual([]);
  });
  expect([await versionOf(db, 'failed'), await versionOf(db, 'kept'), events]).toEqual([undefined, 1, ['kept']]);
});

test('what was sent together with a failed statement is not stored', async () => {
  const failed = db.atomic((tx) =>
    Promise.all([
      tx.run`INSERT INTO tenant (id) VALUES ('incomplete')`,
      add(tx, 'together')
        .then(() => new Promise(setImmediate))
        .then(() => add(tx, 'later')),
    ]),
  );
  await expect(failed).rejects.toThrow();
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect([await versionOf(db, 'together'), await versionOf(db, 'later')]).toEqual([undefined, undefined]);
});

test('one statement takes several rows', async () => {
  const rows = ['b', 'a', 'c'].map((name) => ['several', name]);
  expect(await db.run`INSERT INTO offsite (store, name) VALUES ${rows}`).toBe(3);
  const some = rows.slice(1);
  const found = await db.all`
    SELECT name FROM offsite WHERE store = ${'several'} AND (store, name) IN (VALUES ${some}) AND name <> ${'x'} ORDER BY name`;
  expect(found).toEqual([{ name: 'a' }, { name: 'c' }]);
});

test('reading goes on during a transaction and sees the state before it', async () => {
  let end = (): void => {};
  const pause = new Promise<void>((resolve) => {
    end = resolve;
  });
  const changing = db.atomic(async (tx) => {
    await add(tx, 'slow');
    await pause;
  });
  expect(await versionOf(db, 'slow')).toBeUndefined();
  end();
  await changing;
  expect(await versionOf(db, 'slow')).toBe(1);
});

test('others write while large changes are prepared, and nothing stays of one that fails', async () => {
  let end = (): void => {};
  const pause = new Promise<void>((resolve) => {
    end = resolve;
  });
  const change = (name: string) =>
    db.atomic(
      async (tx) => {
        await tx.run`INSERT INTO offsite (store, name) SELECT 'staged', name FROM staged`;
        await tx.run`DROP TABLE staged`;
        if (name === 'failed') throw new Error('no');
      },
      async (own) => {
        await own.run`CREATE TEMP TABLE staged (name TEXT)`;
        await own.run`INSERT INTO staged (name) VALUES (${name})`;
        await pause;
      },
    );
  const changes = Promise.allSettled(['one', 'failed', 'two'].map(change));
  await add(db, 'beside them');
  end();
  expect((await changes).map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled']);
  expect(await db.all`SELECT name FROM offsite WHERE store = 'staged' ORDER BY name`).toEqual([{ name: 'one' }, { name: 'two' }]);
});

test('changes that depend on what is stored wait for each other when they lock the row', async () => {
  await add(db, 'counter');
  const increase = () =>
    db.atomic(async (tx) => {
      const [, version] = await Promise.all([tx.lock('counter', 'tenant'), versionOf(tx, 'counter')]);
      await tx.run`UPDATE tenant SET version = ${(version as number) + 1} WHERE id = 'counter'`;
    });
  await Promise.all(Array.from({ length: 20 }, increase));
  expect(await versionOf(db, 'counter')).toBe(21);
});

test('transactions in each other’s way all succeed', async () => {
  for (const id of ['one', 'other']) await add(db, id);
  const change = (first: string, second: string) =>
    db.atomic(async (tx) => {
      for (const id of [first, second]) await tx.run`UPDATE tenant SET version = version + 1 WHERE id = ${id}`;
    });
  await Promise.all(Array.from({ length: 4 }, (_, n) => (n % 2 ? change('one', 'other') : change('other', 'one'))));
  expect([await versionOf(db, 'one'), await versionOf(db, 'other')]).toEqual([5, 5]);
});

test('times, texts and files come back as they were stored', async () => {
  const [until, name, bytes] = [Date.UTC(2100, 1), 'فاتورة ٧ 🧾 \'";--', new Uint8Array([0, 255, 92, 120])];
  await db.run`INSERT INTO attempt (id, n, until) VALUES (${name}, 1, ${until})`;
  expect(await db.all`SELECT * FROM attempt`).toEqual([{ id: name, n: 1, until }]);
  await db.run`INSERT INTO company (id, tenant, ar, en, created) VALUES ('c', 'kept', '', '', '')`;
  await db.run`INSERT INTO file (id, company, name, type, bytes) VALUES ('f', 'c', '', '', ${bytes})`;
  const file = await db.get<{ bytes: Uint8Array }>`SELECT bytes FROM file WHERE id = 'f'`;
  expect([...(file?.bytes ?? [])]).toEqual([...bytes]);
  await expect(db.get`SELECT 1 FROM account WHERE username = ${'a\0b'}`).rejects.toMatchObject({ status: 422 });
});

// A data folder belongs to one server.
test.runIf(database)('several servers start on one empty database at the same time', async () => {
  const storage = await newStorage();
  const servers = await Promise.all([1, 2, 3].map(() => openDatabase(storage.data, storage.database)));
  for (const server of servers) expect(await server.all`SELECT version FROM platform`).toEqual([{ version: 1 }]);
  for (const server of servers) await server.close();
});

test.runIf(database)('a slow statement holds up no others', async () => {
  const transactions = Array.from({ length: 5 }, () => db.atomic((tx) => tx.get`SELECT pg_sleep(0.1)`));
  const slow = db.get`SELECT pg_sleep(1)`.then(() => 'slow');
  const other = versionOf(db, 'kept').then(() => 'other');
  expect(await Promise.race([slow, other])).toBe('other');
  await Promise.all(transactions);
  await slow;
});

// On SQLite, the process is ended.
test.runIf(database)('a transaction that hangs gives its rows back', async () => {
  const server = await openDatabase(data, database, 'server');
  const hang = [(tx: Queries) => tx.get`SELECT pg_sleep(60)`, () => new Promise(() => {})];
  await Promise.all(
    ['kept', 'other'].map(
      (id, n) =>
        new Promise((locked) => {
          const work = (tx: Queries) =>
            tx
              .lock(id, 'tenant')
              .then(locked, locked)
              .then(() => hang[n]?.(tx));
          server.atomic(work).catch(() => {});
        }),
    ),
  );
  const start = performance.now();
  await db.atomic(async (tx) => {
    for (const id of ['kept', 'other']) await tx.lock(id, 'tenant');
  });
  expect(performance.now() - start).toBeGreaterThan(1000);
  await server.close();
});
