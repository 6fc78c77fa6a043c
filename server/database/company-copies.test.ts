import { afterAll, expect, test } from 'vitest';
import { newStorage } from '../testing/testing.ts';
import { createCopies, documentOf, PLACE_OF_MEMBER } from './company-copies.ts';
import type { Queries } from './database.ts';
import { openDatabase } from './open-database.ts';

const { data, database } = await newStorage();
const db = await openDatabase(data, database);
afterAll(() => db.close());

const SALES = 9000;

const put = (queries: Queries, member: string, place: number, version: number, value: unknown): Promise<number> =>
  queries.run`
    INSERT INTO record (company, member, key, place, version, text)
    VALUES ('C1', ${member}, ${place < 0 ? '' : `r${place}`}, ${place}, ${version}, ${JSON.stringify(value)})
    ON CONFLICT (company, member, key) DO UPDATE SET version = excluded.version, text = excluded.text`;

test('a large company that changes while it is read in parts is read as it is afterwards', async () => {
  await db.run`INSERT INTO tenant (id, record, roles, rules) VALUES ('T1', '', '', '')`;
  await db.run`INSERT INTO company (id, tenant, ar, en, created, version) VALUES ('C1', 'T1', '', '', '', 1)`;
  await db.atomic(async (tx) => {
    await put(tx, 'contacts', PLACE_OF_MEMBER, 1, []);
    await put(tx, 'sales', PLACE_OF_MEMBER, 1, []);
    await put(tx, 'settings', PLACE_OF_MEMBER, 1, { currency: 'SAR' });
    for (let place = 0; place < SALES; place++) await put(tx, 'sales', place, 1, { id: place });
  });

  let parts = 0;
  const changing: Queries = {
    ...db,
    async all<T>(text: TemplateStringsArray, ...values: Parameters<Queries['all']>[1][]): Promise<T[]> {
      const rows = await db.all<T>(text, ...values);
      // After the first sales have been read, one of them changes, and another is added.
      if (text.join().includes('SELECT member, place, text') && ++parts === 2) {
        await put(db, 'sales', 0, 2, { id: 'changed' });
        await put(db, 'sales', SALES, 2, { id: 'added' });
        await db.run`UPDATE company SET version = 2`;
      }
      return rows;
    },
  };
  const copy = await createCopies().read(changing, 'C1');
  const numbers = Array.from({ length: SALES - 1 }, (_, n) => ({ id: n + 1 }));
  expect(copy.version).toBe(2);
  expect(documentOf(copy)).toEqual({
    contacts: [],
    sales: [{ id: 'changed' }, ...numbers, { id: 'added' }],
    settings: { currency: 'SAR' },
  });
});
