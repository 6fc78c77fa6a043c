/*
 * Checks visit counting end to end: a demo server serves a small page folder, requests with chosen
 * browsers and headers go through it, and the operator's endpoints are asked for the totals.
 * Counting goes on after a page is answered, so the tests poll until the figures arrive. Both
 * tests share one server and its storage, and the second expects the two visitors that the first
 * has left there, so their order matters.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { setClock } from '../src/kernel/clock.ts';
import { dayOf, nextTime } from '../src/kernel/riyadh.ts';
import { demo, newStorage, textOfStorage, told } from './testing/testing.ts';

const page = join((await newStorage()).data, 'page');
mkdirSync(page);
for (const name of ['index.html', 'local.html', 'app.js']) writeFileSync(join(page, name), '');
const server = await demo({ page });
afterAll(() => setClock());

const PHONE =
  'Mozilla/5.0 (iPhone; CPU iPhone OS 18_0 like Mac OS X) AppleWebKit/605.1.15 Version/18.0 Mobile/15E148 Safari/604.1';
const DESKTOP = 'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 Chrome/131.0.0.0 Safari/537.36';
const ROBOT = 'Mozilla/5.0 (compatible; Googlebot/2.1; +http://www.google.com/bot.html)';
/**
 * Only requests whose `Accept` names `text/html` are counted. The extra headers come last, so a
 * test can replace these defaults.
 */
const visit = (path: string, browser: string, headers: Record<string, string> = {}) =>
  server.visitor().ask('GET', path, undefined, { Accept: 'text/html,*/*', 'User-Agent': browser, ...headers });

test('people are counted once a day with country, city and source; robots, files and signed-in people are not', async () => {
  const operator = await server.as('operator');
  const stats = () => operator.call('GET /api/owner/visits?days=7' as 'GET /api/owner/visits');
  // Node.js reads header bytes as Latin-1, so the UTF-8 bytes of the city are passed in that form;
  // `placeOf` turns them back.
  const riyadh = { 'CF-IPCountry': 'SA', 'CF-IPCity': Buffer.from('الرياض').toString('latin1') };
  await visit('/', PHONE, { ...riyadh, Referer: 'https://www.search.example/?q=books' });
  // Visits are stored after their answer; the first one of the day says where somebody comes from.
  await vi.waitFor(async () => expect(await stats()).toMatchObject({ views: 1 }), 20_000);
  // Same address and browser on the same day: this adds a view and a page, but no visitor, country
  // or source.
  await visit('/local.html', PHONE, riyadh);
  // `<b>` is no two-character country code, so the country is looked up by address and ends as
  // `??`.
  await visit('/', DESKTOP, { 'CF-IPCountry': '<b>' });
  for (const [path, browser] of [
    ['/', ROBOT],
    ['/app.js', DESKTOP],
    ['/nothing', DESKTOP],
  ] as const)
    await visit(path, browser);
  await visit('/', DESKTOP, { Cookie: operator.cookie() });
  // Three views are two from the phone and one from the desktop.
  await vi.waitFor(async () => expect(await stats()).toMatchObject({ visitors: 2, views: 3 }), 20_000);

  const { logins, daily, ...rest } = await stats();
  expect(daily).toEqual([{ day: dayOf(Date.now()), visitors: 2, views: 3, logins }]);
  expect(logins).toBeGreaterThan(0);
  // Equal counts are sorted by key, which puts `??` before `SA`.
  expect(rest).toMatchObject({
    days: 7,
    countries: [
      { k: '??', n: 1 },
      { k: 'SA', n: 1 },
    ],
    cities: [{ k: 'الرياض، SA', n: 1 }],
    pages: [
      { k: '/', n: 2 },
      { k: '/local.html', n: 1 },
    ],
    refs: [
      { k: '', n: 1 },
      { k: 'search.example', n: 1 },
    ],
    devs: [
      { k: 'desktop', n: 1 },
      { k: 'mobile', n: 1 },
    ],
  });
  expect(await textOfStorage(server.storage)).not.toContain('iPhone');
  // Only the periods 7, 30, 90 and 365 are accepted.
  expect(await told(operator.ask('GET', '/api/owner/visits?days=8'))).toContain(422);
  expect(await operator.call('POST /api/owner/visits/report', {})).toEqual({ mail: false });
});

test('the operator gets the week’s figures on Sunday morning', async () => {
  const sunday = nextTime(Date.now(), 7, 0);
  setClock(() => sunday + 60_000);
  await server.restart();
  await vi.waitFor(() => expect(server.mails().join()).toMatch(/visits of the week.*Visitors: 2/s), 20_000);
  expect(await (await server.as('operator')).call('GET /api/owner/visits?days=7' as 'GET /api/owner/visits')).toMatchObject({
    visitors: 2,
  });
});
