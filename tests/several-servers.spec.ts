/*
 * Runs two servers on one PostgreSQL database and crashes the second again and again while four
 * pages issue invoices through both. Each page sends through a balancer that repeats a request on
 * the other server until one answers, so a save whose answer was lost is sent again. When all
 * pages are done, the books are loaded afresh and must hold each invoice once, under a number of
 * its own, and pass checkBooks.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from '@playwright/test';
import { Page } from '../server/testing/page.ts';
import { visitor } from '../server/testing/seed.ts';
import { nowISO } from '../src/kernel/clock.ts';
import { uid } from '../src/kernel/random.ts';
import type { User } from '../src/kernel/state.ts';
import { issueSale, saveSale } from '../src/ledger/documents/sales.ts';
import { checkBooks } from '../src/ledger/rules/check-books.ts';
import { startPostgres } from '../tools/postgres.mjs';
import { ownServer } from './own-server.ts';

test.skip(!!process.env['BASE_URL'], 'needs the server that the tests have built');

const PAGES = 4;
const INVOICES = 25;

/** Sends a request to the first server that answers, as a load balancer does, beginning with the given one. */
const balancer = (urls: readonly string[], first: number) => ({
  async request(path: string, init: RequestInit): Promise<Response> {
    // Each failure moves on to the other server: with two servers and first = 3 it tries 1, 0, 1
    // and so on, without a limit. A reply with an error status is returned as it is, as fetch
    // rejects only when no answer comes.
    for (let n = first; ; n++) {
      try {
        const reply = await fetch(`${urls[n % urls.length]}${path}`, init);
        // A server may also crash in the middle of its answer.
        await reply.clone().arrayBuffer();
        return reply;
      } catch {
        await wait(20);
      }
    }
  },
});

test('two servers share a database and one keeps crashing: nothing is lost or stored twice', async () => {
  const postgres = await startPostgres();
  const database = postgres.urlOf('postgres');
  const servers = [await ownServer({ database }), await ownServer({ database, people: false })];
  const urls = servers.map((server) => server.url);
  const user = { id: 'admin', username: 'admin' } as User;
  const open = async (first: number): Promise<Page> => {
    const somebody = visitor(balancer(urls, first));
    await somebody.signIn({ username: 'admin', password: 'tarqel2026' });
    return new Page(somebody, user).load();
  };

  const issued: string[] = [];
  // Each page that is done lowers this; at 0 the loop of kills ends.
  let working = PAGES;
  const work = async (first: number): Promise<void> => {
    const page = await open(first);
    const ct = page.books.contacts.find((contact) => contact.kind === 'customer')?.id ?? '';
    for (let n = 0; n < INVOICES; n++) {
      const { id } = page.work(() => {
        const lines = [{ desc: uid(), qty: 1, price: 100, tax: 'S', acc: '4101' }];
        return issueSale(saveSale({ kind: 'inv', ct, date: nowISO().slice(0, 10), lines }).id);
      });
      // A repeated upload must also end in a single 200, even if the first attempt was stored
      // before the crash.
      expect(await page.send()).toEqual([200]);
      issued.push(id);
    }
    working--;
  };
  const before = (await open(0)).books.sales.length;
  const kills = async (): Promise<number> => {
    for (let n = 0; ; n++) {
      await wait(300);
      // Checked before the next kill, so the second server is running when the loop ends.
      if (!working) return n;
      await servers[1]?.kill();
      await servers[1]?.start();
    }
  };
  const [killed] = await Promise.all([kills(), ...Array.from({ length: PAGES }, (_, n) => work(n))]);

  expect(killed).toBeGreaterThan(2);
  const { books } = await open(0);
  const ids = books.sales.map((sale) => sale.id);
  // 4 pages with 25 invoices add exactly 100 sales. A lost one makes the list shorter, one stored
  // twice makes it longer.
  expect(ids).toHaveLength(before + PAGES * INVOICES);
  expect(ids).toEqual(expect.arrayContaining(issued));
  expect(new Set(books.sales.map((sale) => sale.no)).size).toBe(ids.length);
  expect(checkBooks(books)).toEqual([]);
  for (const server of servers) await server.end();
  await postgres.stop();
});
