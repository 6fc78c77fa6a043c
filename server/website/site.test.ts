/*
 * Builds a small website in a temporary folder, has serveSite load it into Hono apps, and checks
 * the answers through app.request, without opening a port. The pages are written once, while each
 * test gets an app of its own with its own addresses. serveSite reads the folder as soon as it is
 * called, so apps may be created only after beforeAll has written the pages.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { brotliDecompressSync } from 'node:zlib';
import { Hono } from 'hono';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { serveSite } from './site.ts';

const folder = mkdtempSync(join(tmpdir(), 'tarqel-site-'));
/**
 * The "&" shows that settings are escaped when they are inserted: the page contains "A &amp; B".
 */
const operator = { ar: { name: 'شركة', address: 'الرياض' }, en: { name: 'A & B', address: 'Riyadh' } };

// File names decide the addresses: home.html is served at /home and blog/index.html at /blog/. The
// 404 pages get no address, only the role of answers to unknown ones.
beforeAll(() => {
  mkdirSync(join(folder, 'blog'));
  writeFileSync(join(folder, 'home.html'), '{{home}} {{app}} {{operator.en}}');
  writeFileSync(join(folder, 'blog/index.html'), '{{site}}/blog/');
  mkdirSync(join(folder, 'en'));
  writeFileSync(join(folder, '404.html'), 'غير موجودة');
  writeFileSync(join(folder, 'en/404.html'), 'not found');
});
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * The route of the application comes after serveSite, as Hono runs handlers in the order of
 * registration: "/" reaches it only if the site has passed the request on.
 */
function server(addresses: { url?: string; application?: string }): (path: string, host: string) => Promise<string> {
  const app = new Hono();
  serveSite(app, { folder, operator, support: 's@example.com', ...addresses }, 'http://localhost:8080/');
  app.get('/', (c) => c.text('application'));
  return async (path, host) => (await app.request(path, { headers: { Host: host } })).text();
}

test('the home page is at /home everywhere, and at / on the host of the site', async () => {
  const open = server({ url: 'https://www.example.com/', application: 'https://books.example.com/' });
  const home = 'https://www.example.com/ https://books.example.com/ A &amp; B';
  expect(await open('/', 'www.example.com')).toBe(home);
  expect(await open('/home', 'books.example.com')).toBe(home);
  // This host differs from that of `url`, so "/" is looked up as it stands, matches no page and
  // falls through to the application.
  expect(await open('/', 'books.example.com')).toBe('application');
  expect(await open('/blog/', 'books.example.com')).toBe('https://www.example.com/blog/');
});

test('without settings, the site and the application share an address', async () => {
  const open = server({});
  // Without `url`, the fallback loses its final slash and the home page is linked as /home, since
  // "/" belongs to the application.
  expect(await open('/home', 'localhost:8080')).toBe('http://localhost:8080/home / A &amp; B');
  expect(await open('/', 'localhost:8080')).toBe('application');
});

test('browsers get compressed pages and keep those that have not changed', async () => {
  const app = new Hono();
  serveSite(app, { folder, operator, support: '' }, 'http://localhost/');
  const headers = { 'Accept-Encoding': 'gzip, br' };
  const page = await app.request('/blog/', { headers });
  expect(brotliDecompressSync(await page.arrayBuffer()).toString()).toBe('http://localhost/blog/');
  // The tag depends on the body, so the same compressed bytes must come again. If the first reply
  // had no ETag, the empty text would match nothing and the 304 would not come.
  const again = await app.request('/blog/', { headers: { ...headers, 'If-None-Match': page.headers.get('ETag') ?? '' } });
  expect(again.status).toBe(304);
  expect((await app.request('/blog?ar')).headers.get('Location')).toBe('/blog/?ar');
  expect((await app.request('/home/')).headers.get('Location')).toBe('/home');
});

// /404 must not be answered with status 200 like a normal page. The script gets the short text
// because its Accept header doesn't name text/html.
test.each([
  ['/nowhere', 'text/html,*/*', 'غير موجودة'],
  ['/404', 'text/html,*/*', 'غير موجودة'],
  ['/en/nowhere', 'text/html,*/*', 'not found'],
  ['/nowhere.js', '*/*', '404 Not Found'],
])('an unknown address, %s, is answered with a page for people', async (path, accepted, text) => {
  const app = new Hono();
  serveSite(app, { folder, operator, support: '' }, 'http://localhost/');
  const reply = await app.request(path, { headers: { Accept: accepted } });
  expect([reply.status, await reply.text()]).toEqual([404, text]);
});
