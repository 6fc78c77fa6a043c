/*
 * Tests the assembled app by calling `request` on it, without a port. A temporary folder holds a
 * small page with one hashed file, and extra routes throw errors of several kinds, which the app's
 * error handler turns into replies.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { createApp } from './app.ts';
import { newStorage } from './testing/testing.ts';

const storage = await newStorage();
const page = join(storage.data, 'page');
mkdirSync(join(page, 'assets'), { recursive: true });
writeFileSync(join(page, 'index.html'), '<p>Tarqel');
writeFileSync(join(page, 'assets/main-1a2b.js'), '0');
const app = await createApp({ ...storage, page });
// These routes come after the app's own `*` route and are still reached, since static serving
// passes on when it finds no file. They have to be added before the first request, when Hono fixes
// its routes.
app.get('/fails', () => {
  throw new Error('secret detail');
});
// The handler finds this fault and the one of `/full` by the text of the message, so the wording
// here matters.
app.get('/damaged', () => {
  throw new Error('database disk image is malformed');
});
app.get('/away', () => {
  throw Object.assign(new Error('connect ECONNREFUSED'), { code: 'ECONNREFUSED' });
});
app.get('/full', () => {
  throw new Error('ENOSPC: no space left on device, write');
});

afterAll(() => app.close());

test('the page is asked for again each time, what its hashed files hold is kept for good', async () => {
  const index = await app.request('/');
  expect(await index.text()).toBe('<p>Tarqel');
  // The semicolon at the end matters: it shows that no further script source follows.
  expect(index.headers.get('content-security-policy')).toContain("default-src 'self'; script-src 'self' 'wasm-unsafe-eval';");
  expect(index.headers.get('cache-control')).toBe('no-cache');
  // Sending the ETag back lets the server answer 304 without the content, so `no-cache` costs a
  // request but no second download.
  const again = await app.request('/', { headers: { 'if-none-match': index.headers.get('etag') ?? '' } });
  expect(again.status).toBe(304);
  expect((await app.request('/assets/main-1a2b.js')).headers.get('cache-control')).toContain('immutable');
});

test('an unknown API address and a fault answer in both languages and tell nothing of the inside', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  for (const [address, status, code, en] of [
    ['/api/nothing', 404, 'notFound', 'There is nothing'],
    ['/fails', 500, 'internal', 'The server had an error'],
    ['/full', 500, 'internal', 'The disk of the server is full'],
    ['/damaged', 500, 'internal', 'The database of the server is damaged'],
    ['/away', 503, 'away', 'Your work will be saved'],
  ] as const) {
    const answer = await app.request(address);
    expect(answer.status).toBe(status);
    expect(await answer.json()).toMatchObject({
      error: { code, ar: expect.stringMatching(/\p{Script=Arabic}/u), en: expect.stringContaining(en) },
    });
  }
  // The real message goes to the log, while the reply to `/fails` has only the general text.
  expect(logged).toHaveBeenCalledWith('GET /fails', expect.objectContaining({ message: 'secret detail' }));
});
