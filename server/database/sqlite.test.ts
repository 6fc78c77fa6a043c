/*
 * Exercises the SQLite engine on real files, each test in a data folder that it gets from
 * `newStorage`. The first two tests use the engine directly through `openDatabase`. The others
 * start the whole server with `createApp`, so that it creates and migrates `tarqel.db`, then work
 * on the file themselves: copy it, damage it, or take its schema back to an earlier state. The
 * server is closed before that, and where a second start follows, it has to migrate the file or
 * refuse it.
 */
import { copyFileSync, readFileSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { DatabaseSync } from '@photostructure/sqlite';
import { expect, test, vi } from 'vitest';
import { nowISO } from '../../src/kernel/clock.ts';
import { S, type User } from '../../src/kernel/state.ts';
import { createApp } from '../app.ts';
import { Page } from '../testing/page.ts';
import { COMPANY, fill, type SignIn, TENANT, visitor } from '../testing/seed.ts';
import { newStorage } from '../testing/testing.ts';
import type { Queries } from './database.ts';
import { openDatabase } from './open-database.ts';
import { SCHEMA_VERSION } from './schema.ts';

test('what has been answered is on the disk, also after a power cut', async () => {
  const { data } = await newStorage();
  const db = await openDatabase(data);
  // The 2 stands for FULL: the log is synced at each commit. With NORMAL, a power cut in WAL mode
  // could take back the last commits although they had been answered.
  const pragmas = await Promise.all([db.get`PRAGMA journal_mode`, db.get`PRAGMA synchronous`]);
  expect(pragmas).toEqual([{ journal_mode: 'wal' }, { synchronous: 2 }]);
  await db.close();
});

test('two processes write in turns, and one that waits goes on answering', async () => {
  const { data } = await newStorage();
  const [first, second] = [await openDatabase(data), await openDatabase(data)];
  const events: string[] = [];
  const add = (to: Queries, name: string): Promise<unknown> =>
    to.run`INSERT INTO offsite (store, name) VALUES ('', ${name})`.then(() => events.push(name));

  // These two can't settle before the transaction of `first` has ended. Awaiting them inside it
  // would wait forever, so they are kept for afterwards.
  let saved: Promise<unknown> | undefined;
  let changed: Promise<unknown> | undefined;
  await first.atomic(async (tx) => {
    await add(tx, 'first');
    // The row doesn't exist for `second` yet. The statement is tried again every 2 ms while the
    // file is locked, and finds the row only because it runs after the commit. As a change that
    // returns a row, it goes through the queue of writes although it is called with `get`.
    changed = second.get`UPDATE offsite SET store = '1' WHERE name = 'first' RETURNING name`;
    saved = add(second, 'second');
    await wait(50);
    // Reads don't queue behind the waiting writes, so this one is answered in the middle of the
    // transaction, and doesn't count the uncommitted row. The limit of 40 leaves some room below
    // the 50 ms of the timer.
    expect([await second.get`SELECT count(*) AS count FROM offsite`, first.heldFor() > 40]).toEqual([{ count: 0 }, true]);
    await add(tx, 'first again');
  });
  await saved;
  expect(await changed).toEqual({ name: 'first' });
  // `second` was asked before `first again`, but comes last because it had to wait for the whole
  // transaction. The time held is back at 0 once that has ended.
  expect([events, first.heldFor()]).toEqual([['first', 'first again', 'second'], 0]);
  await Promise.all([first.close(), second.close()]);
});

test('once the server has stopped, a copy of the database file has everything', async () => {
  const { data } = await newStorage();
  await (await createApp({ data })).close();
  const copy = join(data, 'copy.db');
  // The log beside the file is not copied. A change that closing had left in there would be
  // missing from the copy.
  copyFileSync(join(data, 'tarqel.db'), copy);
  const database = new DatabaseSync(copy);
  expect(database.prepare('SELECT version FROM platform').get()).toEqual({ version: 1 });
  database.close();
});

/** Lets a test see the sentence with which the server refuses to start. */
function refusals() {
  // The real `exit` doesn't return. Throwing keeps that, so the start goes no further, and
  // `createApp` rejects with an error that the tests can expect.
  vi.spyOn(process, 'exit').mockImplementation(() => {
    throw new Error('ended');
  });
  return vi.spyOn(console, 'error').mockImplementation(() => {});
}

// The flag `r+` keeps the length and replaces just the first 100 bytes, the header by which SQLite
// knows its files. Cutting leaves the header whole, but takes away pages that it counts on.
test.each([
  ['overwritten', (file: string) => writeFileSync(file, 'x'.repeat(100), { flag: 'r+' })],
  ['cut', (file: string) => truncateSync(file, 60_000)],
])('a database whose file was %s is called damaged, and stays as it is', async (_, damage) => {
  const { data } = await newStorage();
  const file = join(data, 'tarqel.db');
  await (await createApp({ data })).close();
  damage(file);
  // Read after the damage, because the damaged bytes are what must survive the refused start.
  const before = readFileSync(file);
  const said = refusals();
  await expect(createApp({ data })).rejects.toThrow('ended');
  expect(said).toHaveBeenCalledWith(expect.stringContaining('damaged'));
  expect(readFileSync(file).equals(before)).toBe(true);
});

test('an older release leaves the data of a newer one alone', async () => {
  const { data } = await newStorage();
  await (await createApp({ data })).close();
  const database = new DatabaseSync(join(data, 'tarqel.db'));
  database.exec('PRAGMA user_version = 99');
  const said = refusals();
  // The refusal is thrown inside the transaction that would have migrated, which is then rolled
  // back. That is why 99 is still there below.
  await expect(createApp({ data })).rejects.toThrow('ended');
  expect(said).toHaveBeenCalledWith(expect.stringContaining('newer release'));
  expect(database.prepare('PRAGMA user_version').get()).toEqual({ user_version: 99 });
  database.close();
});

test('a database of an earlier release is brought up to date with everything in it', async () => {
  const { data } = await newStorage();
  const open = () => createApp({ data, hashCost: 2, twoStepOptional: true });
  let app = await open();
  const people = await fill(app);
  await app.close();
  const database = new DatabaseSync(join(data, 'tarqel.db'));
  for (const table of ['tenant', 'account', 'company']) database.exec(`ALTER TABLE ${table} DROP COLUMN place`);
  // Takes the schema back to version 1, in an order that matters. Indexes go before the columns
  // they use, since SQLite doesn't drop an indexed column. `piece` is filled before `record` is
  // dropped: a member's rows become one text, so `{"id":"a"}` and `{"id":"b"}` turn into
  // `[{"id":"a"},{"id":"b"}]`. The version at the end makes the next start migrate.
  database.exec(`
    ALTER TABLE account DROP COLUMN unproved;
    ALTER TABLE tenant DROP COLUMN trial;
    UPDATE platform SET data = json_set(data, '$.billing', json('{"invoices":[{"id":"I1","tid":"${TENANT}"}],"payments":[]}'));
    DROP TABLE billing;
    DROP INDEX file_facts;
    DROP INDEX file_awaited;
    DROP INDEX file_size;
    DROP INDEX upload_version;
    ALTER TABLE file DROP COLUMN account;
    ALTER TABLE company DROP COLUMN replaced;
    ALTER TABLE company DROP COLUMN totals;
    CREATE TABLE piece (company TEXT, member TEXT, n INTEGER, text TEXT);
    INSERT INTO piece SELECT company, member, 0, text FROM record WHERE key = '' AND text <> '[]';
    INSERT INTO piece SELECT company, member, 0, '[' || string_agg(text, ',' ORDER BY place) FROM record WHERE key <> '' GROUP BY company, member;
    DROP TABLE record;
    DROP TABLE trail_note;
    DROP TABLE total;
    DROP TABLE history;
    DROP TABLE attempt;
    DROP TABLE chat_event;
    DROP TABLE job;
    DROP TABLE error;
    DROP TABLE pay_key;
    DROP TABLE pay_link;
    DROP TABLE portal_link;
    DROP TABLE webhook_event;
    DROP TABLE webhook;
    DROP TABLE api_key;
    ALTER TABLE file DROP COLUMN content;
    ALTER TABLE file DROP COLUMN awaited;
    ALTER TABLE file DROP COLUMN unnamed;
    DROP TABLE lead;
    DROP TABLE applicant;
    DROP TABLE offsite;
    DROP TABLE visit_salt;
    DROP TABLE visit;
    CREATE TABLE error (id INTEGER PRIMARY KEY, src TEXT, msg TEXT, path TEXT, who TEXT, stack TEXT, n INTEGER, at TEXT);
    INSERT INTO error VALUES (7, 'client', 'broken', '/', 'sales', '', 2, '${nowISO()}');
    PRAGMA user_version = 1`);
  database.close();
  app = await open();
  const operator = visitor(app);
  await operator.signIn(people[0] as SignIn);
  // The id was stored as the integer 7 and comes back as text.
  expect(await operator.call('GET /api/owner/errors')).toEqual([expect.objectContaining({ id: '7', msg: 'broken', n: 2 })]);
  const { store } = await operator.call('GET /api/tenants/:id/store', undefined, TENANT);
  // The first of `people` is the operator, who is not among the users of the tenant.
  expect(store.users.map((user) => user.role)).toEqual(people.slice(1).map((one) => one.role));

  const admin = visitor(app);
  await admin.signIn(people[1] as SignIn);
  // The invoice was put into the JSON of `platform`, without `by`. It is now found with an empty
  // one.
  expect((await admin.call('GET /api/billing/mine')).invoices).toEqual([{ id: 'I1', tid: TENANT, by: '' }]);

  // The first change finds the records in lists that the earlier release stored as one value.
  const page = await new Page(operator, people[0] as unknown as User).load();
  page.work(() => Object.assign(S.itemCats[0] as object, { en: 'Other goods' }));
  expect(await page.send()).toEqual([200]);
  await app.close();
});

test('files and messages about payrolls that an earlier release left open are marked', async () => {
  const { data } = await newStorage();
  const open = () => createApp({ data, hashCost: 2, twoStepOptional: true });
  let app = await open();
  await fill(app);
  await app.close();
  const database = new DatabaseSync(join(data, 'tarqel.db'));
  // The record gets the current version of the company, so that a later change by the migration
  // shows as a higher one. The SELECT gives one row per company, and the key is the same in each,
  // so this works with a single company.
  const add = (member: string, key: string, record: object) =>
    database.exec(
      `INSERT INTO record SELECT '${COMPANY}', '${member}', '${key}', 0, version, '${JSON.stringify(record)}' FROM company`,
    );
  add('entries', 'E1', { src: { t: 'payroll' } });
  add('entries', 'E2', { src: { t: 'sale' } });
  add('bkDocs', 'B1', { kind: 'payroll' });
  add('bkDocs', 'B2', { kind: 'bank' });
  for (const doc of ['B1', 'B2']) add('bkMsgs', `M-${doc}`, { doc });
  // F1 leads to a payroll through its entry and F3 through its document, while F2 and F4 don't:
  // one belongs to a sale, the other refers to nothing.
  const files = {
    F1: { k: 'je', ref: 'E1' },
    F2: { k: 'je', ref: 'E2' },
    F3: { k: 'bkdoc', ref: 'B1' },
    F4: { k: 'je', ref: null },
  };
  for (const [id, file] of Object.entries(files)) add('attachments', id, file);
  const { version = 0 } = database.prepare('SELECT version FROM company').get() ?? {};
  // Counts back from the newest version to before the marking. With another migration added, the
  // same number would start one step later, so it has to be checked then.
  database.exec(`DROP TABLE trail_note; PRAGMA user_version = ${SCHEMA_VERSION - 3}`);
  app = await open();
  await app.close();
  // The version leaves out records that had the mark before. E1 and B1 are not expected: what
  // refers to a payroll is marked, not the payroll's own entry or document.
  const marked = `SELECT key FROM record WHERE version > ${version} AND text LIKE '%"staff":true%' ORDER BY key`;
  expect(database.prepare(marked).all()).toEqual([{ key: 'F1' }, { key: 'F3' }, { key: 'M-B1' }]);
  database.close();
});
