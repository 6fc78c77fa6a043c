/*
 * Simulates several open pages that edit one company against a running server and checks that
 * their books agree in the end. A page changes its own books inside `work`, where the kernel's `S`
 * stands for them, and `exchange` sends those changes and fetches what others have saved. Setting
 * `loses` drops requests or answers on the way, and `lost` collects what the page has told its
 * user was not kept. Server, clock and random source are shared by the tests, so counts are taken
 * relative to what is already there. A freshly loaded page serves as the view of what the server
 * has stored.
 */
import { setImmediate } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { append } from '../../src/kernel/atomic.ts';
import { nowISO, setClock } from '../../src/kernel/clock.ts';
import { seeded, setRandom, uid } from '../../src/kernel/random.ts';
import { listOf, S, type User } from '../../src/kernel/state.ts';
import { TErr } from '../../src/kernel/texts.ts';
import { issueSale, saveSale } from '../../src/ledger/documents/sales.ts';
import { postVoucher } from '../../src/ledger/documents/vouchers.ts';
import { inCodeOrder } from '../../src/ledger/lookups.ts';
import type { AuditRecord, CompanyData, Contact } from '../../src/ledger/records.ts';
import { allPerms } from '../../src/ledger/rights.ts';
import { checkBooks } from '../../src/ledger/rules/check-books.ts';
import { postStockDoc } from '../../src/ledger/stock/stock.ts';
import { anything, masterData, openBusyCompany } from '../../src/ledger/testing/random-operations.ts';
import { reconcile } from '../../src/ledger/testing/reconcile.ts';
import { TENANT } from '../testing/seed.ts';
import { SyncedPage } from '../testing/synced-page.ts';
import { demo } from '../testing/testing.ts';

const server = await demo();

/** A role that works everywhere except in human resources, and therefore sees less of the books. */
const LIMITED = {
  id: 'limited',
  ar: 'محدود',
  en: 'Limited',
  perms: allPerms().filter((right) => !/^(hr|setup|users)\./.test(right)),
};

/** Gives the finance manager another role, while pages are open. */
async function changeRole(role: string): Promise<void> {
  const admin = await server.as('admin');
  // The version read here goes back with the store below, so the change is based on the state just
  // loaded.
  const { store, version } = await admin.call('GET /api/tenants/:id/store', undefined, TENANT);
  const users = store.users.map((user) => (user.username === 'cfo' ? { ...user, role } : user));
  // Dropping an earlier copy first keeps a single `limited` role however often this runs.
  const roles = [...store.roles.filter(({ id }) => id !== LIMITED.id), LIMITED];
  await admin.call('PUT /api/tenants/:id/store', { ...store, version, users, roles }, TENANT);
}

/** Operations in each run, and the seeds of the runs: `STEPS=1000 SEEDS=3,4,5` for more. */
const STEPS = Number(process.env['STEPS'] ?? 150);
const SEEDS = (process.env['SEEDS'] ?? '1,2').split(',').map(Number);

/**
 * Records of these lists are followed by id to find silent losses. Accounts are not among them;
 * they are covered by the comparison of whole books.
 */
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

/** Three people who have the same busy books open. The second one sometimes sees less of them. */
async function openPages(): Promise<SyncedPage[]> {
  const pages: SyncedPage[] = [];
  for (const role of ['admin', 'cfo', 'admin'])
    pages.push(await new SyncedPage(await server.as(role), { id: role, username: role } as User).load());
  const [first] = pages as [SyncedPage];
  if (!first.books.contacts.length) {
    openBusyCompany();
    // The clock of its company stands still: the server wants the time of the audit trail to be plausible.
    setClock();
    // Taken before `work`, because inside it `S` means the books of the page.
    const busy = S;
    const { created, audit } = first.books;
    // `created` tells the server which books an upload belongs to, so the page keeps its own. Its
    // audit trail also stays, with the new records after it.
    first.work(() => Object.assign(first.books, busy, { created, audit: [...audit, ...busy.audit] }));
    // The order matters: the first page uploads the busy books, then the others fetch them.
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
    // The kernel and the choices of this test draw from one generator, so an additional draw
    // anywhere shifts everything that follows for that seed.
    setRandom(random);
    const pages = await openPages();
    // About 10% of requests and 10% of answers get lost. After a lost answer the server may have
    // stored what the page still considers unsent.
    for (const page of pages) page.loses = () => (random() < 0.2 ? (random() < 0.5 ? 'request' : 'answer') : undefined);
    const made = new Map(pages.map((page) => [page, new Set<string>()]));
    // Shared by the pages, since one may delete what another has made.
    const deleted = new Set<string>();
    for (let step = 0; step < STEPS; step++) {
      const page = pages[Math.floor(random() * pages.length)] as SyncedPage;
      const work = (): void => {
        // Nothing is awaited between the two snapshots, so records that arrive through an exchange
        // are not counted as made here.
        const before = idsIn(page.books);
        try {
          page.work(random() < 0.2 ? masterData(random) : anything(random));
        } catch (error) {
          // A `TErr` is an operation refused by the rules, which random input is bound to cause.
          // Other errors fail the test.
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
        // This falls into the running exchange, after 0 to 19 turns of the event loop, so new
        // changes must survive the merging of the answer.
        work();
        await exchange;
      }
      if (random() < 0.02) await server.restart();
      // Both run at once, so the second page's rights may change in the middle of its upload.
      if (random() < 0.05) await Promise.all([changeRole(random() < 0.7 ? LIMITED.id : 'cfo'), pages[1]?.exchange()]);
    }
    for (const page of pages) page.loses = () => undefined;
    // One round is not enough: the first page exchanges before the third has sent its last work,
    // and gets that in the second round.
    for (let round = 0; round < 2; round++) for (const page of pages) expect(await page.exchange()).toBe(true);

    const [{ books }] = pages as [SyncedPage];
    expect(checkBooks(books)).toEqual([]);
    // `reconcile` is given no books, so it runs inside `work` to read those of the page.
    expect(pages[0]?.work(() => reconcile('2999-12-31'))).toEqual({});
    const there = idsIn(books);
    // Guards against a run in which nearly everything was refused: 150 steps must leave more than
    // 30 records.
    expect(there.size).toBeGreaterThan(STEPS / 5);
    for (const [page, ids] of made) {
      // Loaded as the same user, because a limited role is sent less than the whole books.
      const { books: sent } = await new SyncedPage(page.somebody, page.user).load();
      expect(inOrder(page.books)).toEqual(inOrder(sent));
      const told = JSON.stringify(page.lost);
      // What a page made must still exist, have been deleted by someone, or be mentioned in what
      // the page reported as lost.
      expect([...ids].filter((id) => !there.has(id) && !deleted.has(id) && !told.includes(id))).toEqual([]);
    }
  },
);

const DOCUMENTS = 40;

/** A single operation with many documents that depend on each other, such as an import: goods are delivered once they are received. */
function tradeInBulk(): void {
  const date = '2026-03-01';
  // Used four times in each of 40 rounds, this alone makes 144,000 characters, so the batch is
  // large.
  const memo = 'x'.repeat(900);
  for (let n = 0; n < DOCUMENTS; n++) {
    const ct = uid();
    S.contacts.push({ id: ct, kind: 'customer', code: `B-${ct}`, ar: 'عميل', en: '' });
    const line = { item: 'PIPE', qty: 1000 };
    // Receives exactly the 1000 that the next line delivers, so the delivery depends on this
    // document arriving with or before it.
    postStockDoc({ kind: 'grn', date, wh: 'WH-01', ct: 'sup', memo, lines: [{ ...line, cost: 3 }] });
    postStockDoc({ kind: 'dn', date, wh: 'WH-01', ct: n % 2 ? ct : 'cust', memo, lines: [line] });
    const sale = issueSale(saveSale({ ct, date, lines: [{ desc: memo, qty: 1, price: 100, tax: 'Z', acc: '4101' }] }).id);
    postVoucher({ kind: 'rcpt', ct, date, method: '1102', amount: 100, memo, alloc: [{ doc: sale.id, amt: 100 }] });
  }
}

test('a large batch arrives in several uploads, and the books are sound after each of them', { timeout: 60_000 }, async () => {
  const [page, other] = (await openPages()) as [SyncedPage, SyncedPage];
  // Earlier tests may have left sales, so arrivals are counted from here.
  const before = page.books.sales.length;
  const arrived = async (): Promise<number> => {
    await other.exchange();
    expect(checkBooks(other.books)).toEqual([]);
    return other.books.sales.length - before;
  };

  page.work(tradeInBulk);
  let requests = 0;
  // Loses the answers of the first, third, fifth request and so on; those between get through.
  page.loses = () => (requests++ % 2 ? undefined : 'answer');
  const seen = new Set<number>();
  // More than one distinct count in `seen` proves that the sales came in parts.
  while (!(await page.exchange())) seen.add(await arrived());
  expect([seen.size > 1, await arrived(), page.lost]).toEqual([true, DOCUMENTS, []]);

  // The page is closed before everything has arrived.
  page.work(tradeInBulk);
  page.loses = () => 'answer';
  await page.exchange();
  // Both batches make 80 sales. Between 1 and 39 missing means that the second one arrived in
  // part.
  const left = 2 * DOCUMENTS - (await arrived());
  expect([left > 0, left < DOCUMENTS]).toEqual([true, true]);
});

const customer = (code: string, note = '') => ({ id: code, kind: 'customer', code, ar: 'عميل', en: '', note }) as Contact;

test('a change above the size limit is taken back with the reason, and all others are saved', async () => {
  const page = await new SyncedPage(await server.as('accountant'), { id: 'accountant', username: 'accountant' } as User).load();
  // The note of 11 million characters exceeds the limit by itself, and its neighbours show that
  // the refusal doesn't spread.
  page.work(() => S.contacts.push(customer('C-1'), customer('C-2', 'x'.repeat(11e6)), customer('C-3')));
  expect(await page.exchange()).toBe(true);
  expect(page.lost).toMatchObject([{ reason: { en: 'The data sent is too large. The limit is 10 MB' } }]);
  const { books } = await new SyncedPage(page.somebody, page.user).load();
  expect(books.contacts.map(({ code }) => code)).toEqual(expect.arrayContaining(['C-1', 'C-3']));
  // The page must have removed the refused contact from its own books too.
  expect(books.contacts).toEqual(page.books.contacts);
});

test('changes that can’t be compared are not reported as saved, and arrive once that succeeds', async () => {
  const page = await new SyncedPage(await server.as('admin'), { id: 'admin', username: 'admin' } as User).load();
  // The null record makes the exchange throw, while the valid contact beside it is still waiting
  // to be sent.
  page.work(() => [S.contacts.push(customer('C-4')), S.audit.push(null as unknown as AuditRecord)]);
  await expect(page.exchange()).rejects.toThrow();
  page.work(() => S.audit.pop());
  expect(await page.exchange()).toBe(true);
  const { books } = await new SyncedPage(page.somebody, page.user).load();
  expect(books.contacts.at(-1)).toMatchObject({ code: 'C-4' });
});

test('a restored backup whose answer was lost is in the books once, and not reported as lost', async () => {
  const page = await new SyncedPage(await server.as('admin'), { id: 'admin', username: 'admin' } as User).load();
  // A new `created` marks these as other books, so they replace the former ones instead of being
  // merged.
  page.work(() => Object.assign(S, { created: nowISO(), contacts: [customer('C-9')] }));
  page.loses = () => 'answer';
  expect(await page.exchange()).toBe(false);
  page.loses = () => undefined;
  // The server has stored the backup already, and this repetition must be recognised rather than
  // refused as work on former books.
  expect(await page.exchange()).toBe(true);
  expect(page.lost).toEqual([]);
  expect(page.books.contacts).toHaveLength(1);
});

test('what is done goes up while the page goes on working', async () => {
  const [page, other] = (await openPages()) as [SyncedPage, SyncedPage];
  let isWorking = true;
  const work = async (): Promise<void> => {
    for (let n = 1; isWorking; n++) {
      page.work(() =>
        append(S.contacts, { id: uid(), kind: 'customer', code: `LONG-${n}`, ar: 'عميل', en: '', active: true } as Contact),
      );
      // Gives the exchange its turns; without it the loop would never let go of the thread.
      await setImmediate();
    }
  };
  const working = work();
  // `work` has run up to its first pause, so `LONG-1` exists when the upload begins and later
  // contacts are added during it.
  const uploading = page.exchange();
  const arrived = async (): Promise<boolean> => {
    await other.exchange();
    return other.books.contacts.some(({ code }) => code === 'LONG-30');
  };
  await expect.poll(arrived, { timeout: 4000 }).toBe(true);
  // Must come before the wait, as the loop in `work` ends no other way.
  isWorking = false;
  await Promise.all([working, uploading]);
});
