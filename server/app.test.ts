import { copyFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from '@photostructure/sqlite';
import { afterAll, expect, test, vi } from 'vitest';
import { createApp } from './app.ts';
import { openDatabase } from './database.ts';

const folder = mkdtempSync(join(tmpdir(), 'tarqel-'));
const page = join(folder, 'page');
mkdirSync(join(page, 'assets'), { recursive: true });
writeFileSync(join(page, 'index.html'), '<p>Tarqel');
writeFileSync(join(page, 'assets/main-1a2b.js'), '0');
const app = await createApp({ data: folder, page });
app.get('/fails', () => {
  throw new Error('secret detail');
});

afterAll(async () => {
  await app.close();
  rmSync(folder, { recursive: true });
});

test('the page is asked for again each time, what its hashed files hold is kept for good', async () => {
  const index = await app.request('/');
  expect(await index.text()).toBe('<p>Tarqel');
  expect(index.headers.get('content-security-policy')).toContain("default-src 'self'; script-src 'self' 'wasm-unsafe-eval';");
  expect(index.headers.get('cache-control')).toBe('no-cache');
  const again = await app.request('/', { headers: { 'if-none-match': index.headers.get('etag') ?? '' } });
  expect(again.status).toBe(304);
  expect((await app.request('/assets/main-1a2b.js')).headers.get('cache-control')).toContain('immutable');
});

test('an unknown API address and a fault answer in both languages and tell nothing of the inside', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  for (const [address, status, code] of [
    ['/api/nothing', 404, 'notFound'],
    ['/fails', 500, 'internal'],
  ] as const) {
    const answer = await app.request(address);
    expect(answer.status).toBe(status);
    expect(await answer.json()).toMatchObject({
      error: { code, ar: expect.stringMatching(/\p{Script=Arabic}/u), en: expect.any(String) },
    });
  }
  expect(logged).toHaveBeenCalledWith('GET /fails', expect.objectContaining({ message: 'secret detail' }));
});

test('what has been answered is on the disk, also after a power cut', async () => {
  const db = await openDatabase(folder);
  const pragmas = await Promise.all([db.get`PRAGMA journal_mode`, db.get`PRAGMA synchronous`]);
  expect(pragmas).toEqual([{ journal_mode: 'wal' }, { synchronous: 2 }]);
  await db.close();
});

test('once the server has stopped, a copy of the database file has everything', async () => {
  const data = mkdtempSync(join(tmpdir(), 'tarqel-'));
  await (await createApp({ data })).close();
  const copy = join(data, 'copy.db');
  copyFileSync(join(data, 'tarqel.db'), copy);
  const database = new DatabaseSync(copy);
  expect(database.prepare('SELECT version FROM platform').get()).toEqual({ version: 1 });
  database.close();
  rmSync(data, { recursive: true });
});

test('an older release leaves the data of a newer one alone', async () => {
  const data = mkdtempSync(join(tmpdir(), 'tarqel-'));
  await (await createApp({ data })).close();
  const database = new DatabaseSync(join(data, 'tarqel.db'));
  database.exec('PRAGMA user_version = 99');
  const said = vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(process, 'exit').mockImplementation(() => {
    throw new Error('ended');
  });
  await expect(createApp({ data })).rejects.toThrow('ended');
  expect(said).toHaveBeenCalledWith(expect.stringContaining('newer release'));
  expect(database.prepare('PRAGMA user_version').get()).toEqual({ user_version: 99 });
  database.close();
  rmSync(data, { recursive: true });
});
