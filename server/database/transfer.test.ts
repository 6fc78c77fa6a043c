import { expect, test } from 'vitest';
import { createApp } from '../app.ts';
import { ARCHIVED } from '../backup/archive.ts';
import { COMPANY, visitor } from '../testing/seed.ts';
import { demo, newStorage } from '../testing/testing.ts';
import type { Database } from './database.ts';
import { openDatabase } from './open-database.ts';
import { copyDatabase, TABLES } from './transfer.ts';

const server = await demo();

test('everything moves into an empty database of either engine, where people go on as they were', async () => {
  const admin = await server.as('admin');
  const before = await admin.call('GET /api/bootstrap');
  for (let n = 0; n < 50; n++) await admin.ask('PUT', `/api/files/file${n}?company=${COMPANY}`, new Uint8Array([0, n, 255]));

  // Into a data folder, and from there into a database of the engine that the tests run on.
  const folder = { ...(await newStorage()), database: undefined };
  const storage = await newStorage();
  const databases = [];
  for (const { data, database } of [server.storage, folder, storage]) databases.push(await openDatabase(data, database));
  const [first, second, third] = databases as [Database, Database, Database];
  expect([await copyDatabase(first, second), await copyDatabase(second, third)]).toEqual([true, true]);
  expect(await copyDatabase(first, third)).toBe(false);
  for (const database of databases) await database.close();

  const app = await createApp({ ...storage, hashCost: 2, twoStepOptional: true });
  const again = visitor(app);
  const headers = { Cookie: admin.cookie() };
  expect(await (await again.ask('GET', '/api/bootstrap', undefined, headers)).json()).toEqual(before);
  const file = await again.ask('GET', '/api/files/file49', undefined, headers);
  expect([...new Uint8Array(await file.arrayBuffer())]).toEqual([0, 49, 255]);
  await app.close();
});

test('every table moves along and is in backups, or is known to be left out', async () => {
  const { data } = await newStorage();
  const db = await openDatabase(data);
  const tables = (await db.all<{ name: string }>`SELECT name FROM sqlite_schema WHERE type = 'table'`).map(({ name }) => name);
  await db.close();
  const passing = ['attempt', 'job', 'visit_salt'];
  expect(tables.filter((name) => !(name in TABLES)).sort()).toEqual(passing);
  // Companies are in backups as documents; nobody stays signed in.
  const notRestored = [
    'record',
    'total',
    'trail_note',
    'history',
    'earlier',
    'upload',
    'token',
    'error',
    'offsite',
    'webhook_event',
    'chat_event',
    ...passing,
  ];
  expect(tables.filter((name) => !(name in ARCHIVED)).sort()).toEqual(notRestored.sort());
});
