/*
 * Throws random but repeatable work at a demo server and checks that the books stay sound. In the
 * first test, three pages work on their own copies, upload them, lose answers and merge what comes
 * back, while the server restarts now and then. In the second, a role without ledger rights does
 * whatever the page allows, and the server must accept each upload. Both tests use the same
 * server, so later runs start from the books that earlier ones left.
 */
import { expect, test } from 'vitest';
import { cclone } from '../src/cloud/hash.rules.ts';
import { merge3 } from '../src/cloud/merge.rules.ts';
import { dupNumbers } from '../src/cloud/numbers.rules.ts';
import { random, seeded, setRandom } from '../src/kernel/random.ts';
import { S, type User } from '../src/kernel/state.ts';
import { TErr } from '../src/kernel/texts.ts';
import { approveBill, saveBill, voidBill } from '../src/ledger/bills.ts';
import { checkBooks } from '../src/ledger/check-books.ts';
import { postDraft, reverseEntry, saveJournalDraft } from '../src/ledger/posting.ts';
import { anything, openBusyCompany } from '../src/ledger/random-operations.ts';
import type { CompanyData, JournalLine } from '../src/ledger/records.ts';
import { issueSale, saveSale } from '../src/ledger/sales.ts';
import { cancelStockDoc, postStockDoc } from '../src/ledger/stock.ts';
import { cancelVoucher, postVoucher } from '../src/ledger/vouchers.ts';
import { Page } from './page.ts';
import { TENANT } from './seed.ts';
import { demo } from './testing.ts';

const server = await demo();
const date = '2026-07-01';

/**
 * An empty list gives undefined in spite of the cast, which is why the callers below write ?.id.
 * With four entries and a random value of 0.6, the index is 2.
 */
const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)] as T;
const draftSale = () =>
  saveSale({ kind: 'inv', ct: 'cust', date, lines: [{ desc: 'x', qty: 1, price: 100, tax: 'S', acc: '4101' }] });

/** What people do, each on the copy that the own page has. */
const WORK: (() => unknown)[] = [
  draftSale,
  () => issueSale(draftSale().id),
  () => issueSale(pick(S.sales.filter((one) => one.status === 'draft'))?.id),
  () => approveBill(saveBill({ ct: 'sup', date, lines: [{ desc: 'x', qty: 1, price: 50, tax: 'S', acc: '5202' }] }).id),
  () => voidBill(pick(S.bills)?.id, date),
  () => postVoucher({ kind: 'rcpt', date, method: '1102', ct: 'cust', amount: 10 }),
  () => cancelVoucher(pick(S.vouchers)?.id, date),
  () => postStockDoc({ kind: 'grn', date, wh: 'WH-01', ct: 'sup', lines: [{ item: 'PIPE', qty: 5, cost: 2 }] }),
  () => cancelStockDoc(pick(S.stockDocs)?.id, date),
  () =>
    postDraft(
      saveJournalDraft({
        date,
        memo: 'x',
        lines: [
          { acc: '1102', dr: 5 },
          { acc: '1101', cr: 5 },
        ] as unknown as JournalLine[],
      }).id,
    ),
  () => reverseEntry(pick(S.entries.filter((one) => one.src?.t === 'manual'))?.id, date),
  () => {
    // The braces keep the contact from being returned. Otherwise do() would note its id as a new
    // document, and the final check, which doesn't look among contacts, would miss it.
    Object.assign(pick(S.contacts), { phone: String(random()) });
  },
  () => Object.assign(S.settings, { paymentTerms: Math.floor(random() * 90) }),
];

/** A page as people use it: work goes on while an upload is under way, and an upload without an answer is sent again. */
class BusyPage extends Page {
  /**
   * Ids of documents made since the last upload was put together.
   */
  made = new Set<string>();
  /**
   * Stays set until an answer is read, together with the books as they were sent and the ids that
   * went with them.
   */
  underWay?: { upload: ReturnType<Page['upload']>; sent: CompanyData; made: Set<string> };

  do(): void {
    const work = pick(WORK);
    // Work may change the books before it is refused, so a copy is needed to go back to.
    const before = cclone(this.books);
    try {
      const one = this.work(work) as { id?: string } | undefined;
      if (one?.id) this.made.add(one.id);
    } catch (error) {
      // A TErr is an ordinary refusal, such as cancelling something already cancelled. Any other
      // error is a real failure and ends the test.
      if (!(error instanceof TErr)) throw error;
      this.books = before;
    }
  }
  /** Sends what there is; the answer may get lost. Tells which documents have arrived. */
  async exchange(loses: boolean): Promise<Set<string>> {
    // After a lost answer, the same upload goes out again, not a new one with later work in it.
    this.underWay ??= { upload: this.upload(), sent: cclone(this.books), made: this.made };
    const { upload, sent, made } = this.underWay;
    // The set now belongs to the upload, so later work needs its own. When an upload is repeated,
    // the two already differ and the newer set is kept.
    if (this.made === made) this.made = new Set();
    const answer = await this.somebody.ask('PUT', `/api/companies/${this.company}`, upload);
    const { version, data, latest, error } = await answer.json();
    expect([200, 409, 422]).toContain(answer.status);
    // The server may have stored the upload, but the page doesn't know, so underWay stays and no
    // id counts as arrived yet.
    if (loses) return new Set();
    this.underWay = undefined;
    this.version = version;
    this.base = data ?? latest ?? sent;
    // The sent copy is the common ancestor: work done since then is carried over onto the server's
    // books. After an error the page takes over the server's books and drops its own work, so the
    // ids made meanwhile are cleared too.
    this.books = error ? cclone(this.base) : merge3(sent, this.books, this.base).out;
    if (error) this.made.clear();
    return error ? new Set() : made;
  }
}

test.each([1, 2])('three people, a network that loses answers and a server that stops leave sound books (%i)', async (seed) => {
  setRandom(seeded(seed));
  const pages: BusyPage[] = [];
  for (const role of ['admin', 'cfo', 'admin'])
    pages.push(await new BusyPage(await server.as(role), { id: role, username: role } as User).load());
  const [first] = pages as [BusyPage];
  // Only the first seed finds no contacts. The second run goes on with the same company.
  if (!first.books.contacts.length) {
    first.work(() => {
      S.contacts.push(
        { id: 'cust', kind: 'customer', code: 'C-1', ar: 'x', en: 'x' },
        { id: 'sup', kind: 'supplier', code: 'S-1', ar: 'x', en: 'x' },
      );
      S.items.push({ id: 'PIPE', code: 'PIPE', ar: 'x', en: 'x', type: 'stock' });
    });
    await first.exchange(false);
    // The other pages need the contacts and the item too, since the random work refers to them by
    // id.
    for (const page of pages) await page.load();
  }
  const arrived = new Set<string>();
  for (let step = 0; step < 150; step++) {
    const page = pick(pages);
    page.do();
    // About half the steps are followed by an exchange, and a fifth of those lose their answer.
    if (random() < 0.5) for (const id of await page.exchange(random() < 0.2)) arrived.add(id);
    if (random() < 0.05) await server.restart();
  }
  // May take two rounds for a page: one to settle the upload under way, another for what was made
  // since.
  for (const page of pages) while (page.underWay || page.made.size) for (const id of await page.exchange(false)) arrived.add(id);

  // Loads from the server again, so the checks apply to the stored books and not to a page's copy.
  const { books } = await first.load();
  expect([checkBooks(books), dupNumbers(books)]).toEqual([[], null]);
  const ids = new Set(
    [books.sales, books.bills, books.vouchers, books.stockDocs, books.entries].flatMap((list) => list.map((one) => one.id)),
  );
  expect([...arrived].filter((id) => !ids.has(id))).toEqual([]);
  // Guards against a run in which nearly everything was refused and the checks above prove little.
  expect(arrived.size).toBeGreaterThan(30);
});

test('what the page lets somebody do without rights in the ledger, the server takes', async () => {
  const admin = await server.as('admin');
  const { store } = await admin.call('GET /api/tenants/:id/store', undefined, TENANT);
  // Gives the accountant twenty rights, four actions in each of five modules, and none in the
  // ledger itself.
  for (const role of store.roles)
    if (role.id === 'accountant')
      role.perms = ['sales', 'purch', 'inv', 'assets', 'hr'].flatMap((module) =>
        ['create', 'edit', 'post', 'cancel'].map((action) => `${module}.${action}`),
      );
  await admin.call('PUT /api/tenants/:id/store', store, TENANT);
  const first = await new Page(admin, { id: 'admin', username: 'admin' } as User).load();
  openBusyCompany();
  expect(await first.send({ version: first.version, data: cclone(S) })).toEqual([200]);

  const page = await new Page(await server.as('accountant'), { id: 'x', username: 'accountant' } as User).load();
  // Hides the imported random within this test, so its sequence depends on this seed alone.
  const random = seeded(5);
  // Operations to leave out, recognised by the names in their source text.
  const others = /saveJournalDraft|postDraft|deleteDraft|reverseEntry|settleVat|faConvertCat|settings/;
  let done = 0;
  for (let step = 0; step < 400; step++) {
    const before = cclone(page.books);
    // Only chooses an operation, with the books open. It runs further down, once its text has been
    // checked.
    const run = page.work(() => anything(random));
    if (others.test(String(run))) continue;
    try {
      page.work(run);
    } catch (error) {
      if (!(error instanceof TErr)) throw error;
      page.books = before;
      continue;
    }
    // Several steps may go up at once.
    if (random() < 0.6) expect([String(run), await page.send()]).toEqual([String(run), [200]]);
    // Counts work that succeeded on the page, whether or not it was sent at once.
    done++;
  }
  expect(done).toBeGreaterThan(100);
});
