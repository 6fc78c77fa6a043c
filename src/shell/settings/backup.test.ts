/*
 * Checks `backupFile` and `companyIn` against each other on a small company, then feeds
 * `companyIn` hand-written files that it must refuse or complete.
 */
import { expect, test } from 'vitest';
import { openCompany } from '../../ledger/testing/testing.ts';
import { backupFile, companyIn } from './backup.ts';

test('a backup holds the books without what signs people in', async () => {
  openCompany((d) => {
    // One shared value lets a single search of the text find a leak of any of the five.
    const secrets = { salt: 'secret', hash: 'secret', recSalt: 'secret', recHash: 'secret', recAt: 'secret' };
    d.users = [{ id: 'u1', username: 'layan', ar: '', en: '', email: '', role: 'admin', ...secrets }];
  });
  const file = await backupFile();
  const text = await file.text();
  // The backup is written piece by piece; this proves that the pieces join into the compact form
  // of `JSON.stringify`. `text()` has already dropped the leading byte order mark.
  expect(text).toBe(JSON.stringify(JSON.parse(text)));
  expect(text).not.toContain('secret');
  const found = await companyIn(file);
  expect(found).toMatchObject({ contacts: [{ id: 'cust' }, { id: 'sup' }], users: [{ username: 'layan' }] });
});

test('a file without books is refused, one that lacks parts is completed', async () => {
  const { accounts } = openCompany();
  // The last text passes the checks of version and lists; its malformed entry fails only in
  // `findFaults`.
  const broken = [
    '',
    'null',
    '[]',
    '{"v":1,"accounts":[],"entries":[]}',
    '{"v":2,"accounts":[]}',
    '{"v":2,"accounts":[],"entries":[{"status":"posted"}]}',
  ];
  // Pairing each result with its text shows which input failed.
  for (const text of broken) expect([text, await companyIn(new Blob([text]))]).toEqual([text, undefined]);
  const file = JSON.stringify({ v: 2, accounts, entries: [], settings: { currency: 'AED' }, later: [1] });
  const found = await companyIn(new Blob([file]));
  // The file's currency wins, the missing country comes from the empty company, and the unknown
  // part `later` survives.
  expect(found).toMatchObject({ sales: [], seq: {}, later: [1], settings: { currency: 'AED', company: { country: 'SA' } } });
  expect(found?.settings.taxes).toHaveLength(6);
});
