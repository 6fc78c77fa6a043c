import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { setClock } from '../../src/kernel/clock.ts';
import { openDatabase } from '../database/open-database.ts';
import { newStorage } from '../testing/testing.ts';
import { dropContents, keepContents, readContent } from './backup-contents.ts';

const { data, database } = await newStorage();
const db = await openDatabase(data, database);
afterAll(() => db.close());

test('a content stays as long as a kept backup needs it, and a changed file gets another one', async () => {
  const folder = join(data, 'files');
  await db.run`INSERT INTO tenant (id, record, roles, rules) VALUES ('t', '', '', '')`;
  await db.run`INSERT INTO company (id, tenant, ar, en, created) VALUES ('c', 't', '', '', '')`;
  for (const id of ['kept', 'changed', 'deleted'])
    await db.run`INSERT INTO file (id, company, name, type, bytes) VALUES (${id}, 'c', '', '', ${new Uint8Array([1])})`;
  const backUp = async (time: number) => {
    setClock(() => time);
    await db.snapshot((snapshot) => keepContents(snapshot, folder));
  };
  const [first, second] = [Date.parse('2026-01-01'), Date.parse('2026-06-01')];
  await backUp(first);
  await db.run`DELETE FROM file WHERE id = 'deleted'`;
  await db.run`UPDATE file SET bytes = ${new Uint8Array([2])}, content = 'newer' WHERE id = 'changed'`;
  await backUp(second);
  await dropContents(folder, first);
  expect(readdirSync(folder).sort()).toEqual(['changed', 'deleted', 'kept', 'newer']);
  expect([await readContent(folder, 'changed'), await readContent(folder, 'newer')]).toEqual([
    Buffer.from([1]),
    Buffer.from([2]),
  ]);
  await dropContents(folder, second);
  expect(readdirSync(folder).sort()).toEqual(['kept', 'newer']);
});
