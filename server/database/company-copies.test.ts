/*
 * Takes one company through a single cache, writing its rows straight to the database between the
 * reads. Each read starts from the copy that the one before left behind: first records are
 * changed, added and emptied, then all books are swapped in the middle of a read. So the order of
 * the steps matters.
 */
import { afterAll, expect, test } from 'vitest';
import { newStorage } from '../testing/testing.ts';
import { createCopies, documentOf, PLACE_OF_MEMBER } from './company-copies.ts';
import type { Queries } from './database.ts';
import { openDatabase } from './open-database.ts';

const { data, database } = await newStorage();
const db = await openDatabase(data, database);
afterAll(() => db.close());

/**
 * A negative place gets the empty key, which is the member's own row; place 40 gets `r40`.
 */
const put = (member: string, place: number, version: number, value: unknown): Promise<number> =>
  db.run`
    INSERT INTO record (company, member, key, place, version, text)
    VALUES ('C1', ${member}, ${place < 0 ? '' : `r${place}`}, ${place}, ${version}, ${JSON.stringify(value)})
    ON CONFLICT (company, member, key) DO UPDATE SET version = excluded.version, text = excluded.text`;

test('books that are replaced while their latest changes are read are read as they are afterwards', async () => {
  await db.run`INSERT INTO tenant (id, record, roles, rules) VALUES ('T1', '', '', '')`;
  await db.run`INSERT INTO company (id, tenant, ar, en, created, version) VALUES ('C1', 'T1', '', '', '', 1)`;
  await put('contacts', PLACE_OF_MEMBER, 1, []);
  await put('sales', PLACE_OF_MEMBER, 1, []);
  await put('settings', PLACE_OF_MEMBER, 1, { currency: 'SAR' });
  for (let place = 0; place < 100; place++) await put('sales', place, 1, { id: place });
  const copies = createCopies();
  const sales = Array.from({ length: 100 }, (_, id) => ({ id }));
  expect(documentOf(await copies.read(db, 'C1'))).toEqual({ contacts: [], sales, settings: { currency: 'SAR' } });

  await put('sales', 40, 2, { id: 'changed' });
  await put('sales', 100, 2, { id: 'added' });
  // An empty text counts as deleted. Places 0 to 31 are all of chunk 0, so its text becomes null.
  await db.run`UPDATE record SET version = 2, text = '' WHERE member = 'sales' AND place BETWEEN 0 AND 31`;
  await db.run`UPDATE company SET version = 2`;
  const changed = [...sales.slice(32).map((sale) => (sale.id === 40 ? { id: 'changed' } : sale)), { id: 'added' }];
  expect(documentOf(await copies.read(db, 'C1')).sales).toEqual(changed);

  // No record has this version, but without it the cached copy would be returned before any chunks
  // are read.
  await db.run`UPDATE company SET version = 3`;
  const replacing: Queries = {
    ...db,
    async get<T>(text: TemplateStringsArray, ...values: Parameters<Queries['get']>[1][]): Promise<T | undefined> {
      const row = await db.get<T>(text, ...values);
      // Swaps the books once, after the first row was fetched. The chunks then report `replaced`
      // 4, above the cached version 2, so reading starts afresh; otherwise the old contacts and
      // sales would remain.
      if (!(await db.get`SELECT 1 FROM record WHERE version = 4`)) {
        await db.run`DELETE FROM record`;
        await put('settings', PLACE_OF_MEMBER, 4, { currency: 'AED' });
        await db.run`UPDATE company SET version = 4, replaced = 4`;
      }
      return row;
    },
  };
  expect(documentOf(await copies.read(replacing, 'C1'))).toEqual({ settings: { currency: 'AED' } });
});
