import { setImmediate } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { setClock } from '../../src/kernel/clock.ts';
import { seeded, setRandom } from '../../src/kernel/random.ts';
import { listOf, S, type User } from '../../src/kernel/state.ts';
import { TErr } from '../../src/kernel/texts.ts';
import { inCodeOrder } from '../../src/ledger/lookups.ts';
import type { CompanyData } from '../../src/ledger/records.ts';
import { checkBooks } from '../../src/ledger/rules/check-books.ts';
import { anything, masterData, openBusyCompany } from '../../src/ledger/testing/random-operations.ts';
import { SyncedPage } from '../testing/synced-page.ts';
import { demo } from '../testing/testing.ts';

const server = await demo();

/** Operations in each run, and the seeds of the runs: `STEPS=1000 SEEDS=3,4,5` for more. */
const STEPS = Number(process.env['STEPS'] ?? 150);
const SEEDS = (process.env['SEEDS'] ?? '1,2').split(',').map(Number);

const LISTS = [
  'sales',
  'bills',
  'vouchers',
  'stockDocs',
  'entries',
  'payrolls',
  'depRuns',
  'assets',
  'contacts',
  'items',
  'employees',
];
const idsIn = (books: CompanyData): Set<string> =>
  new Set(LISTS.flatMap((list) => listOf<{ id: string }>(books, list).map(({ id }) => id)));

/** The chart of accounts is sorted by code wherever it is shown. The place of a code that was free again may differ. */
const inOrder = (books: CompanyData): CompanyData => ({ ...books, accounts: books.accounts.toSorted(inCodeOrder) });

/** Three people who have the same busy books open. */
async function openPages(): Promise<SyncedPage[]> {
  const pages: SyncedPage[] = [];
  for (const role of ['admin', 'cfo', 'admin'])
    pages.push(await new SyncedPage(await server.as(role), { id: role, username: role } as User).load());
  const [first] = pages as [SyncedPage];
  if (!first.books.contacts.length) {
    openBusyCompany();
    // The clock of its company stands still: the server wants the time of the audit trail to be plausible.
    setClock();
    const busy = S;
    first.work(() => Object.assign(first.books, busy, { created: first.books.created }));
    for (const page of pages) await page.exchange();
  }
  return pages;
}

test.each(SEEDS)(
  'three pages on a bad network end with the same sound books, and nothing is lost unsaid (%i)',
  {
    timeout: 60_000 + STEPS * 200,
  },
  async (seed) => {
    const random = seeded(seed);
    setRandom(random);
    const pages = await openPages();
    for (const page of pages) page.loses = () => (random() < 0.2 ? (random() < 0.5 ? 'request' : 'answer') : undefined);
    const made = new Map(pages.map((page) => [page, new Set<string>()]));
    const deleted = new Set<string>();
    for (let step = 0; step < STEPS; step++) {
      const page = pages[Math.floor(random() * pages.length)] as SyncedPage;
      const work = (): void => {
        const before = idsIn(page.books);
        try {
          page.work(random() < 0.2 ? masterData(random) : anything(random));
        } catch (error) {
          if (!(error instanceof TErr)) throw error;
        }
        const after = idsIn(page.books);
        for (const id of after) if (!before.has(id)) made.get(page)?.add(id);
        for (const id of before) if (!after.has(id)) deleted.add(id);
      };
      work();
      if (random() < 0.4) {
        const exchange = page.exchange();
        // The user doesn't wait for the server.
        for (let turns = Math.floor(random() * 20); turns > 0; turns--) await setImmediate();
        work();
        await exchange;
      }
      if (random() < 0.02) await server.restart();
    }
    for (const page of pages) page.loses = () => undefined;
    for (let round = 0; round < 2; round++) for (const page of pages) expect(await page.exchange()).toBe(true);

    const [{ books }] = pages as [SyncedPage];
    expect(checkBooks(books)).toEqual([]);
    const there = idsIn(books);
    expect(there.size).toBeGreaterThan(STEPS / 5);
    for (const [page, ids] of made) {
      expect(inOrder(page.books)).toEqual(inOrder(books));
      const told = JSON.stringify(page.lost);
      expect([...ids].filter((id) => !there.has(id) && !deleted.has(id) && !told.includes(id))).toEqual([]);
    }
  },
);
