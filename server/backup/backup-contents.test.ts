/*
 * Checks the life of stored contents against a real database and folder: two archives are made
 * around a deletion and a replacement, then the first archive is dropped. The steps build on each
 * other, as each expects the files that the earlier ones left.
 */
import { readdirSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { openDatabase } from '../database/open-database.ts';
import { newStorage } from '../testing/testing.ts';
import { packPlatform } from './archive.ts';
import { dropContents, keepContents, readContent } from './backup-contents.ts';

const { data, database } = await newStorage();
const db = await openDatabase(data, database);
afterAll(() => db.close());

test('a content stays as long as an archive names it, and one that none has named stays for good', async () => {
  const folder = join(data, 'files');
  await db.run`INSERT INTO tenant (id, record, roles, rules) VALUES ('t', '', '', '')`;
  await db.run`INSERT INTO company (id, tenant, ar, en, created) VALUES ('c', 't', '', '', '')`;
  for (const id of ['kept', 'changed', 'deleted'])
    await db.run`INSERT INTO file (id, company, name, type, bytes) VALUES (${id}, 'c', '', '', ${new Uint8Array([1])})`;
  // Archive and contents come from the same snapshot, so the folder holds what the archive names.
  const backUp = async (name: string): Promise<string> => {
    const path = join(data, name);
    await db.snapshot(async (snapshot) => {
      await packPlatform(snapshot, path, { exportedAt: '', why: 'auto' });
      await keepContents(snapshot, folder);
    });
    return path;
  };
  const first = await backUp('first');
  await db.run`DELETE FROM file WHERE id = 'deleted'`;
  // New bytes come with a new content name, so the first archive's file 'changed' isn't
  // overwritten.
  await db.run`UPDATE file SET bytes = ${new Uint8Array([2])}, content = 'newer' WHERE id = 'changed'`;
  const second = await backUp('second');
  writeFileSync(join(folder, 'copied'), 'from the old server');
  // With no archive to drop, nothing is deleted, although 'copied' is named by neither.
  await dropContents(folder, [], [first, second]);
  expect(readdirSync(folder).sort()).toEqual(['changed', 'copied', 'deleted', 'kept', 'newer']);
  // Somebody may still be copying a new file.
  expect(await readContent(folder, 'copied')).toBeUndefined();
  // Files younger than ten seconds read as undefined, so their times are set far back.
  for (const name of ['changed', 'newer']) utimesSync(join(folder, name), 0, 0);
  expect([await readContent(folder, 'changed'), await readContent(folder, 'newer')]).toEqual([
    Buffer.from([1]),
    Buffer.from([2]),
  ]);
  // The first names kept, changed and deleted; the second still needs 'kept', so only the other
  // two go.
  await dropContents(folder, [first], [second]);
  expect(readdirSync(folder).sort()).toEqual(['copied', 'kept', 'newer']);
});
