/*
 * Tests what happens when pages with different roles upload changed books to one demo server. A
 * page loads a copy of the books, changes it by ledger functions or by hand, with S standing for
 * that copy inside page.work, and sends the result. The tests then compare the answer, the copy
 * the page is left with, and what a newly opened page loads. Server, database, clock and seeded
 * records are shared by the whole run, so order matters: invoice numbers, counters, the lock date
 * and earlier documents carry over from one test to the next.
 */
import { beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import type { CompanyUpload } from '../../src/cloud/contract.ts';
import { merge3 } from '../../src/cloud/merging/merge.rules.ts';
import { deleteLease, saveLease } from '../../src/extensions/leases/leases.ts';
import { applyAddon } from '../../src/industries/ind.rules.ts';
import { saveStorageDoc, wPost } from '../../src/industries/storage/storage-documents.ts';
import { saveSku } from '../../src/industries/storage/storage-master.ts';
import { nowISO, setClock } from '../../src/kernel/clock.ts';
import { S, setP, type User } from '../../src/kernel/state.ts';
import { faConvertCat } from '../../src/ledger/assets/asset-category.ts';
import { addAsset, deleteAsset } from '../../src/ledger/assets/assets.ts';
import { disposeAsset } from '../../src/ledger/assets/disposal.ts';
import { AUDIT_LONGEST, audit } from '../../src/ledger/audit.ts';
import { addDays } from '../../src/ledger/dates.ts';
import { approveBill, deleteBill, saveBill, voidBill } from '../../src/ledger/documents/bills.ts';
import { revalueBalances } from '../../src/ledger/documents/exchange.ts';
import { issueSale, newCreditNoteFrom, saveSale } from '../../src/ledger/documents/sales.ts';
import { cancelVoucher, editVoucher, postVoucher } from '../../src/ledger/documents/vouchers.ts';
import { COLLECTIONS, UNGATED } from '../../src/ledger/posting/collections.ts';
import { postDraft, postEntry, reverseEntry, saveJournalDraft } from '../../src/ledger/posting/posting.ts';
import type {
  Account,
  AssetCategory,
  AuditRecord,
  CompanyData,
  JournalEntry,
  JournalLine,
  Sale,
} from '../../src/ledger/records.ts';
import { checkBooks } from '../../src/ledger/rules/check-books.ts';
import { cancelStockDoc, postStockDoc } from '../../src/ledger/stock/stock.ts';
import { settleVat } from '../../src/ledger/vat/vat.ts';
import type { Attachment } from '../../src/output/attachments/attachments.rules.ts';
import { defaultRoles } from '../../src/tenancy/roles.rules.ts';
import { moveOrder, saveOrder } from '../../src/trading/orders/orders.ts';
import { deleteLead, saveLead } from '../../src/trading/pipeline/leads.ts';
import { posSell } from '../../src/trading/till/till.ts';
import { openDatabase } from '../database/open-database.ts';
import { Page } from '../testing/page.ts';
import { COMPANY, newTenant, TENANT } from '../testing/seed.ts';
import { demo, execute, stopWrites } from '../testing/testing.ts';

const server = await demo();
await server.withoutApprovals();
const date = '2026-07-01';
/**
 * The test clock returns this value and then moves it on by one millisecond, so two readings in a
 * row never give the same time. It starts at the real time, because some tests compare what is
 * stored with the present.
 */
let now = Date.now();

const roles = ['admin', 'cfo', 'accountant', 'sales', 'store', 'hr', 'auditor'] as const;
type Role = (typeof roles)[number];
/**
 * Signing in happens once for each role. What is kept are the constructor arguments of a page, so
 * that a test can open as many pages as it likes for the same person, each like a further device
 * with its own copy of the books.
 */
const people = new Map<Role, ConstructorParameters<typeof Page>>();
for (const role of roles) {
  const somebody = await server.as(role);
  people.set(role, [somebody, (await somebody.call('GET /api/bootstrap')).me as User]);
}
/**
 * Gives a new page that has already loaded the books as they are on the server now. Two pages
 * opened before either sends therefore work from the same version, which is how the tests below
 * bring about a conflict.
 */
const open = (role: Role): Promise<Page> => new Page(...(people.get(role) as ConstructorParameters<typeof Page>)).load();

// Set again before each test, because one test below replaces the clock with a wrong one. The
// counter itself is not set back, so time runs on across tests.
beforeEach(() => setClock(() => now++));
setP({ lang: 'en', theme: 'auto', view: 'auto' });

/**
 * Returns the id of a draft and not the draft, since callers pass it on to issueSale or look the
 * record up in S. It has to run inside page.work, as do the other helpers that write through S.
 */
const saleDraft = (price = 100, on = date): string =>
  saveSale({ kind: 'inv', ct: 'cust', date: on, lines: [{ desc: 'x', qty: 1, price, tax: 'S', acc: '4101' }] }).id;
const billDraft = (): string =>
  saveBill({ ct: 'sup', date, lines: [{ desc: 'x', qty: 1, price: 50, tax: 'S', acc: '5202' }] }).id;
/**
 * Needs no draft: the voucher and its entry come into being in one step. That makes it the
 * shortest piece of posted work, and many tests use it just to have something to send.
 */
const receipt = (amount = 10) => postVoucher({ kind: 'rcpt', date, method: '1102', ct: 'cust', amount });
const journalLine = (acc: string, dr: number, cr: number): JournalLine => ({ acc, dr, cr, proj: '', cc: '', ct: '', note: '' });
/**
 * With the defaults it debits 1102 and credits 1101 by 5, so it balances. The amount of 5 matters
 * further down: takeCash swaps the two sides, and the test of an old fault looks for the debit of
 * 5 in the stored text.
 */
const journalDraft = (on = date, cr = 5): string =>
  saveJournalDraft({ date: on, memo: 'x', lines: [journalLine('1102', 5, 0), journalLine('1101', 0, cr)] }).id;
/**
 * The uploader is fixed as sales. The rows on attachments rely on this: the cfo is refused when
 * removing the file, and sales may remove it.
 */
const file = (ref: string): Attachment => ({
  id: 'A1',
  k: 'sale',
  ref,
  name: 'x',
  type: '',
  size: 1,
  orig: 1,
  at: '',
  by: 'sales',
  byName: '',
  note: '',
  thumb: '',
});
/**
 * Five pipes at a cost of 2 add 10 to the value of the stock. The till test calls this first so
 * that there is something to sell.
 */
const receive = () => postStockDoc({ kind: 'grn', date, wh: 'WH-01', ct: 'sup', lines: [{ item: 'PIPE', qty: 5, cost: 2 }] });

/** Takes a client's goods into the first storage zone. */
function storeGoods() {
  const named = { code: 'BOX', ar: 'صندوق', en: 'Box', barcode: '', unit: 'box' };
  const sku = saveSku('', { ...named, ct: 'cust', perPallet: 40, temp: 'ambient', expiry: false }).id;
  const texts = { ref: '', plate: '', driver: '', tempC: '', notes: '' };
  const lines = [{ sku, qty: 40, pallets: 1, lot: '', exp: '' }];
  // The document names the item by the id that saveSku has just returned, so the order of the
  // calls is fixed. The zone is looked up when the function runs, in the books of the page at
  // work, and falls back to an empty id if there is no zone.
  return wPost(saveStorageDoc({ kind: 'in', ct: 'cust', date, zone: S.wmsZones[0]?.id ?? '', ...texts, lines }));
}

// The company has a customer, a supplier, an item, and of each kind of draft one that waits.
const first = await open('admin');
const drafts = first.work(() => {
  // Rows further down address these two by position: contacts[0] is the customer and contacts[1]
  // the supplier. New contacts therefore have to end up behind them, as the first test does when
  // it adds its customer for the second time.
  S.contacts.push(
    { id: 'cust', kind: 'customer', code: 'C-1', ar: 'عميل', en: 'Customer' },
    { id: 'sup', kind: 'supplier', code: 'S-1', ar: 'مورد', en: 'Supplier' },
  );
  S.items.push({ id: 'PIPE', code: 'PIPE', ar: 'أنبوب', en: 'Pipe', type: 'stock' });
  // These three ids are kept for the tests in which two people issue, approve or post the same
  // draft. No test before those may use the drafts up.
  return { sale: saleDraft(), bill: billDraft(), journal: journalDraft() };
});
/**
 * The id of a journal entry that stays posted throughout. It is the one that gets reversed, that
 * uploads try to edit or remove, and whose stored text is altered by hand near the end.
 */
const posted = first.work(() => postDraft(journalDraft()).id);
// Seed and posted entry go up in one upload. Checking the refusals here as well stops the run at
// once, instead of letting later tests fail for want of their data.
expect([await first.send(), first.refused]).toEqual([[200], []]);

/** What the server holds, which must be sound. */
async function held(): Promise<CompanyData> {
  // Reads through a new page, so the result comes from the server and not from a copy that a test
  // has changed. Each call also asserts that checkBooks finds no fault, which is why some tests
  // call it without using what it returns.
  const { books } = await open('admin');
  expect(checkBooks(books)).toEqual([]);
  return books;
}

test('a record that is deleted and then added again is in the books once', async () => {
  const page = await open('admin');
  const again = { id: 'again', kind: 'customer', code: 'C-AGAIN', ar: 'عميل', en: '' } as const;
  // Goes in at the front and later comes back at the end, with three uploads in between, so the
  // server sees an addition, a deletion and another addition under one id. A leftover of the first
  // would show as a second match in the last line.
  page.books.contacts.unshift({ ...again });
  await page.send();
  await page.load();
  page.books.contacts = page.books.contacts.filter(({ id }) => id !== again.id);
  await page.send();
  page.books.contacts.push({ ...again });
  await page.send();
  expect((await held()).contacts.filter(({ id }) => id === again.id)).toEqual([again]);
});

test('a page whose copy has become another one gets the books whole, at the latest with the 1,024th version', async () => {
  const page = await open('admin');
  const send = async (version: number, expectHash?: string) => {
    // Writes the version straight into the table, one below the wanted one, so that the next
    // upload becomes exactly version 1024 or 2048 without a thousand uploads before it. The page
    // loads afterwards, to start from that number.
    await execute(server.storage, `UPDATE company SET version = ${version - 1} WHERE id = '${COMPANY}'`);
    await page.load();
    page.work(receipt);
    // Without an argument the upload goes out as the page made it. With one, the expected hash is
    // overwritten by a value that cannot match, which stands for a page whose copy has drifted
    // away from the books.
    const upload = { ...page.upload(), news: true, ...(expectHash && { expectHash }) };
    // The names of the members in the answer tell the two cases apart: a lone version means that
    // the page may keep its copy, while data means that it was sent the whole books.
    return Object.keys(await page.somebody.call('PUT /api/companies/:id', upload, COMPANY));
  };
  expect([await send(1024), await send(2048, 'other')]).toEqual([['version'], ['data', 'version']]);
});

describe('several people at once', () => {
  test('keep everything they do, each number once', async () => {
    const pages = await Promise.all([open('admin'), open('cfo'), open('accountant')]);
    // All three pages do their work before any of them sends, so all three hand out the same
    // numbers. The prices 100, 101 and 102 differ by page. Nine ids come out: two invoices and a
    // receipt from each page.
    const ids = pages.flatMap((page, n) =>
      page.work(() => [issueSale(saleDraft(100 + n)).id, receipt().id, issueSale(saleDraft()).id]),
    );
    const before = await held();
    // Sent together and not one after the other; which page is stored first is left open, and the
    // checks below hold for any order.
    expect((await Promise.all(pages.map((page) => page.send()))).map(([status]) => status)).toEqual([200, 200, 200]);
    const after = await held();
    expect([...after.sales, ...after.vouchers].map((one) => one.id)).toEqual(expect.arrayContaining(ids));
    // Three pages with two invoices each make six. Together with the check on the ids above, this
    // shows that nothing was lost and no invoice was stored twice.
    expect(after.sales.length - before.sales.length).toBe(6);
    // A new number has to reach the entry too. The reference and the memo both contain the invoice
    // number, so an entry left with the old one would point to somebody else's invoice. Drafts
    // have no entry and are skipped.
    for (const one of after.sales.filter((sale) => sale.je)) {
      const posting = after.entries.find((entry) => entry.id === one.je);
      expect([posting?.ref, posting?.memo]).toEqual([one.no, `Sales invoice ${one.no} · Customer`]);
    }
    const counts = after.sales.map((one) => one.icv).filter(Boolean);
    expect(new Set(counts).size).toBe(counts.length);
    // The page with the highest version was stored last. It had numbered its first invoice
    // INV-00001 like the others, but the page stored first keeps numbers 1 and 2, so this one must
    // be moved to a later number and be told so in renum.
    const last = pages.toSorted((one, other) => one.version - other.version).at(-1);
    expect(last?.renum).toContainEqual({ c: 'sales', from: 'INV-00001', to: expect.stringMatching(/^INV-0000[3-6]$/) });
    // The last one has what the server holds; the others get it with the next poll.
    expect(last?.books).toEqual(after);
  });

  // The last column is the status for a page that has merged the first page's result into its own
  // work and sends again. 422 means that its own second posting is still in the upload and is
  // refused.
  const twice: [what: string, work: () => unknown, leftOver: number][] = [
    ['reverse an entry', () => reverseEntry(posted, date), 422],
    ['issue a draft', () => issueSale(drafts.sale), 422],
    ['approve a bill', () => approveBill(drafts.bill), 422],
    // A journal is its own entry: nothing is left over.
    ['post a journal', () => postDraft(drafts.journal), 200],
  ];
  test.each(twice)('cannot both %s', async (_, work, leftOver) => {
    // All three open the same version and do the same work. They then stand for three cases: the
    // first to arrive, one that arrives with an outdated copy, and one that merges before it
    // sends.
    const [one, other, late] = [await open('admin'), await open('cfo'), await open('admin')];
    for (const page of [one, other, late]) page.work(work);
    const count = (await held()).entries.length;
    expect(await one.send()).toEqual([200]);
    expect(await other.send()).toEqual([409, 'The same data was changed on another device at the same time']);
    // After the conflict the page has dropped its own work and holds what the server holds, so its
    // user can go on from there.
    expect(other.books).toEqual(await held());
    // A page that merges the first one's change into its own has the second posting left over.
    const { out } = merge3(late.base, late.books, one.books);
    // Taking over the base and the version of the first page as well makes the upload look like
    // work on top of that page's change. Without it the server would answer with the conflict
    // above and the second posting would never be examined.
    Object.assign(late, { base: one.books, books: out, version: one.version });
    expect((await late.send())[0]).toBe(leftOver);
    const { entries } = await held();
    // Three pages have tried, and at most one new entry may have come of it.
    expect(entries.length - count).toBeLessThan(2);
  });

  test('never leave a document to a customer who is gone, whoever comes first', async () => {
    const customer = (id: string): void => {
      S.contacts.push({ id, kind: 'customer', code: `C-${id}`, ar: 'عميل', en: 'Customer' });
    };
    const admin = await open('admin');
    admin.work(() => ['left', 'kept'].forEach(customer));
    await admin.send();
    const other = await open('cfo');
    // The position is looked up when the work runs, since each page has its own array. If the
    // customer were not there, findIndex would give -1 and splice would remove the last contact,
    // so the customer must be in the page's copy.
    const deletes = (id: string) => () =>
      S.contacts.splice(
        S.contacts.findIndex((one) => one.id === id),
        1,
      );
    const invoices = (ct: string) => () =>
      saveSale({ ct, date, lines: [{ desc: 'x', qty: 1, price: 1, tax: 'S', acc: '4101' }] });
    // First order of events: the customer goes, then the invoice arrives. Neither page is wrong by
    // its own copy, as the other page still has the customer; the conflict shows only on the
    // server.
    admin.work(deletes('left'));
    other.work(invoices('left'));
    expect(await admin.send()).toEqual([200]);
    const deleted = [422, 'The customer or supplier was deleted, but other records use it'];
    expect(await other.send()).toEqual(deleted);
    // Second order, with another customer: now the invoice is stored first and it is the deletion
    // that has to give way. Both pages work before either sends, so the admin's copy does not know
    // of the invoice.
    other.work(invoices('kept'));
    admin.work(deletes('kept'));
    expect(await other.send()).toEqual([200]);
    expect(await admin.send()).toEqual(deleted);
    expect(admin.refused).toMatchObject([{ c: 'contacts', id: 'kept' }]);
  });

  test('deliver what is there: of several deliveries the newest is refused', async () => {
    const admin = await open('admin');
    admin.work(() => {
      S.items.push({ id: 'ROD', code: 'ROD', ar: 'قضيب', en: 'Rod', type: 'stock' });
      postStockDoc({ kind: 'grn', date, wh: 'WH-01', ct: 'sup', lines: [{ item: 'ROD', qty: 8, cost: 2 }] });
    });
    await admin.send();
    const deliver = () => postStockDoc({ kind: 'dn', date, wh: 'WH-01', ct: 'cust', lines: [{ item: 'ROD', qty: 2 }] }).id;
    const other = await open('cfo');
    other.work(deliver);
    // Eight rods came in. In the admin's own copy four deliveries of 2 use them up exactly, so all
    // four succeed there. The other page's 2 are stored first and leave 6, so the admin's 8 are
    // short by 2, and leaving out one delivery is enough.
    const [, , , last] = admin.work(() => [deliver(), deliver(), deliver(), deliver()]);
    const move = admin.books.moves.find((one) => one.doc === last);
    expect(await other.send()).toEqual([200]);
    expect(await admin.send()).toEqual([422, 'Insufficient stock for Rod in Main warehouse: short by 2']);
    // The refusal names the stock move and not the delivery note, and it is the move of the last
    // of the four deliveries.
    expect(admin.refused).toMatchObject([{ c: 'moves', id: move?.id }]);
  });

  test('run the depreciation or settle the VAT of a period once', async () => {
    const [one, other] = [await open('admin'), await open('cfo')];
    // Both settle the same quarter from the same copy, so both arrive at the same amounts. Unlike
    // two people who change the same record, the second one gets a 422 with a message of its own,
    // which tells him to look at the returns.
    for (const page of [one, other]) page.work(() => settleVat('2026-07-01', '2026-09-30'));
    expect(await one.send()).toEqual([200]);
    expect(await other.send()).toEqual([
      422,
      'VAT was settled on another device at the same moment. See the returns and settle what is left',
    ]);
  });

  test('open accounts at once, each under a code of its own', async () => {
    const account = (code: string, en: string) => () => {
      // A copy of an existing expense account supplies the fields that an account needs. The role
      // is cleared so that the copy does not take over a role from its model.
      S.accounts.push({ ...(S.accounts.find((one) => one.code === '5202') as Account), code, en, role: null });
    };
    const [one, other, third] = [await open('admin'), await open('cfo'), await open('accountant')];
    one.work(account('5290', 'Parking'));
    other.work(account('5291', 'Tolls'));
    third.work(account('5290', 'Flowers'));
    expect([await one.send(), await other.send(), await third.send()]).toEqual([[200], [200], [200]]);
    // The first and the third page both chose 5290. The third is stored last, when 5290 and 5291
    // are taken, so its account moves to 5292 and the page learns of it through renum. The account
    // keeps its name; nothing is merged.
    expect(third.renum).toEqual([{ c: 'accounts', from: '5290', to: '5292' }]);
    const { accounts } = await held();
    expect(accounts.filter((one) => one.code.startsWith('529')).map((one) => one.en)).toEqual(['Parking', 'Tolls', 'Flowers']);
  });
});

describe('what an upload may not do', () => {
  // Turns a change to the books into work for a page. S is read when the work runs and not when
  // the table is built, so the change meets the copy of the page that is open at that time.
  const set = (change: (d: CompanyData) => unknown) => () => change(S);
  // Expected answers are the status followed by the message. A row that expects [200] so also
  // demands that there is no message.
  const noRight = [403, 'You do not have permission for this action'];
  const frozen = [422, 'Posted entries cannot be edited'];
  // The answer to an entry that does balance and does name a document, but whose lines are not the
  // ones that this document leads to.
  const unexplained = [422, expect.stringMatching(/is not what its document posts\./)];
  const lasting = [422, 'A posted document cannot be changed or deleted'];
  const invalid = [422, 'The data sent is not valid. Check it and try again'];
  /** Posts money out of the bank, as if a document had done so. */
  const takeCash = (t: string, id?: string): JournalEntry => {
    // Starts from a properly posted journal and swaps debit and credit on each line: 1102, debited
    // by 5 before, is now credited by 5. The entry still balances, so the claim about its source
    // is all that can give it away.
    const one = postDraft(journalDraft());
    for (const line of one.lines) Object.assign(line, { dr: line.cr, cr: line.dr });
    // The source is whatever the row claims. The document it names may exist, may be of another
    // kind or may not exist at all.
    return Object.assign(one, { src: { t, id } });
  };
  // Looks in the books of the page at work, so it has to be called inside the same work that
  // posted the document. The cast takes for granted that the entry is there.
  const entryBy = ({ je }: { je?: string }) => S.entries.find((one) => one.id === je) as JournalEntry;
  /** Makes the entry of a document take money out of the bank. */
  const takeBy = (one: { je?: string }) =>
    Object.assign(entryBy(one), { lines: [journalLine('5202', 9, 0), journalLine('1102', 0, 9)] });
  // The audit record belongs to the step: it leaves a trace of the lock even when a later call in
  // the same upload sets the date to something else.
  const lockThrough = (day: string): void => {
    S.settings.lockDate = day;
    audit('lock', 'period', day);
  };
  // Opens December 2025, issues an invoice dated the 15th, and closes the month again. The row
  // before has stored 2025-12-31 as the lock date, so the date ends where it began, and just the
  // two audit records show that the month was open when the invoice was issued.
  const openForAMoment = (): void => {
    lockThrough('2025-11-30');
    issueSale(saleDraft(100, '2025-12-15'));
    lockThrough('2025-12-31');
  };
  /** An invoice in dollars, which have risen since. */
  const revalue = (): JournalEntry => {
    // The draft is priced at 100 in the books' currency, and its lines in dollars are derived from
    // that: 100 / 3.75 is about 26.67. At the later rate of 4 the same dollars are worth about
    // 106.67, so the revaluation has a difference to post.
    const id = saleDraft();
    const draft = S.sales.find((one) => one.id === id) as Sale;
    const lines = draft.lines.map((line) => ({ ...line, price: line.price / 3.75 }));
    Object.assign(draft, { fc: { cur: 'USD', rate: 3.75, lines } });
    issueSale(id);
    // Returns the revaluation entry. One of the rows reads its reversedBy and removes the entry
    // named there, so that the revaluation would stand for good; that upload is refused, while the
    // untouched pair is accepted.
    return revalueBalances(date, { USD: 4 });
  };
  // The first sale with an entry, whichever it is by then. It serves the rows that try to change
  // an invoice after it was issued.
  const issuedIn = (d: CompanyData) => d.sales.find((one) => one.je) as Sale;
  const entryOf = (d: CompanyData) => d.entries.find((one) => one.id === posted) as JournalEntry;

  // biome-ignore format: a table
  test.each<[who: Role, what: string, work: () => unknown, expected: (number | string)[]]>([
    ['sales', 'a draft invoice', () => saleDraft(), [200]],
    ['accountant', 'a receipt with its entry', () => receipt(), [200]],
    ['sales', 'a supplier bill', () => billDraft(), noRight],
    ['sales', 'a journal entry of no document', () => postDraft(journalDraft()), noRight],
    ['sales', 'a supplier', set((d) => Object.assign(d.contacts[1] as object, { ar: 'x' })), noRight],
    ['sales', 'a customer', set((d) => Object.assign(d.contacts[0] as object, { phone: '1' })), [200]],
    ['sales', 'the lock date', set((d) => Object.assign(d.settings, { lockDate: '2026-01-01' })), noRight],
    ['accountant', 'the assumptions of the cash forecast', set((d) => Object.assign(d.settings, { cf: { min: 5, odue: 50 } })), [200]],
    ['store', 'a goods receipt with its moves and its entry', receive, [200]],
    ['sales', 'a write-off of goods', () => postStockDoc({ kind: 'adj', date, wh: 'WH-01', lines: [{ item: 'PIPE', qty: -1 }] }), noRight],
    ['accountant', 'the consolidation', set((d) => Object.assign(d, { consol: { cos: { x: { own: 50 } }, adj: [] } })), [200]],
    ['sales', 'the consolidation', set((d) => Object.assign(d, { consol: { cos: { x: { own: 100 } }, adj: [] } })), noRight],
    ['accountant', 'the VAT settled without the right to post', () => { issueSale(saleDraft(100, '2026-10-01')); settleVat('2026-10-01', '2026-12-31'); }, noRight],
    ['cfo', 'the VAT of a period that ends within a quarter', () => { for (const day of ['2026-11-30', '2026-12-01']) issueSale(saleDraft(100, day)); settleVat('2026-10-01', '2026-11-30'); }, [200]],
    ['accountant', 'an asset sold without the right to post', () => disposeAsset(addAsset({ ar: 'x', en: 'x', cat: 'EQP', date, cost: 9, life: 9, funding: 'cash', method: '1102' }).id, { date, proceeds: 5, method: '1101' }), noRight],
    ['store', 'the price of an item', set((d) => Object.assign(d.items[0] as object, { price: 7 })), [200]],
    ['store', 'an employee', set((d) => d.employees.push({ id: 'E1', code: 'E1', ar: 'x', en: 'x' })), noRight],
    ['auditor', 'a customer', set((d) => { Object.assign(d.contacts[0] as object, { phone: '2' }); audit('edit', 'customer'); }), noRight],
    ['accountant', 'a bill', () => approveBill(billDraft()), [200]],
    ['accountant', 'the tax withheld from an approved bill', set((d) => Object.assign(d.bills.at(-1) as object, { wht: 1 })), lasting],
    ['accountant', 'a journal posted without the right to', () => postDraft(journalDraft()), noRight],
    ['accountant', 'self-approval by administrators', set((d) => Object.assign(d.settings, { allowAdminSelf: true })), noRight],
    ['cfo', 'the lock date', set((d) => Object.assign(d.settings, { lockDate: '2025-12-31' })), [200]],
    ['cfo', 'a month that was open for a moment', openForAMoment, [200]],
    ['accountant', 'open balances at the closing rate', revalue, [200]],
    ['accountant', 'open balances for good', () => { const { reversedBy } = revalue(); S.entries = S.entries.filter(({ id }) => id !== reversedBy); }, noRight],
    ['sales', 'who has approved an invoice', () => { const id = saleDraft(); Object.assign(S.sales.find((one) => one.id === id) as Sale, { approvedBy: 'x' }); }, noRight],
    ['sales', 'the add-ons', () => applyAddon(S, 'contracts'), noRight],
    ['cfo', 'the add-ons', () => applyAddon(S, 'wms'), [200]],
    ['sales', "a client's goods in store", storeGoods, noRight],
    ['store', "a client's goods in store", storeGoods, [200]],
    ['store', 'the pallets on a posted receipt', set((d) => Object.assign(d.wmsDocs[0]?.lines[0] as object, { pallets: 9 })), lasting],
    ['sales', 'the files of an invoice', set((d) => { d.attachments = [file(d.sales[0]?.id ?? '')]; }), [200]],
    ['cfo', 'the files of somebody else', set((d) => { d.attachments = []; }), [422, 'Only the uploader or an administrator can delete this attachment']],
    ['sales', 'an own file', set((d) => { d.attachments = []; }), [200]],
    ['store', 'a stock count', set((d) => d.countScans.push({ id: 'scan', cnt: 'c', at: '', by: 'store', byName: '', item: 'PIPE', qty: 1, lot: '', exp: '' })), [200]],
    ['cfo', 'the scans of somebody else', set((d) => d.countScans.pop()), noRight],
    ['store', 'an own scan', set((d) => d.countScans.pop()), [200]],
    ['sales', 'the bank by an entry that a draft names', () => { const one = takeCash('eos', 'cust'); Object.assign(S.sales.at(-1) as object, { notes: one.id }); }, unexplained],
    ['sales', 'the bank by the entry of a receipt', () => { const one = receipt(); one.je = takeCash('voucher', one.id).id; }, unexplained],
    ['cfo', 'a receipt that was corrected before it was sent', () => { const one = receipt(); editVoucher(one.id, { ...one, amount: 5, alloc: [] }); }, [200]],
    ['sales', 'the bank until the day after', () => { const one = takeCash('voucher', 'none'); reverseEntry(one.id, addDays(one.date, 1)); }, unexplained],
    ['sales', 'the bank by a receipt without a method', () => { const one = receipt(); one.method = ''; takeBy(one); }, unexplained],
    ['accountant', 'the bank by a receipt below zero', () => { const one = receipt(); one.amount = -10; for (const line of entryBy(one).lines) Object.assign(line, { dr: -line.dr, cr: -line.cr }); }, [422, expect.stringMatching(/^This figure can't be negative/)]],
    ['accountant', 'the bank by a receipt into an expense', () => { const one = receipt(9); delete one.ct; takeBy(Object.assign(one, { method: '5202', counterAcc: '1102' })); }, [422, 'Choose a cash or bank account']],
    ['accountant', 'the bank by a bill', () => { const bill = approveBill(billDraft()); for (const { lines } of [bill, entryBy(bill)]) Object.assign(lines[0] as object, { acc: '1102' }); }, [422, expect.stringMatching(/that this field does not offer$/)]],
    ['store', 'the bank by an adjustment without lines', () => { const one = postStockDoc({ kind: 'adj', date, wh: 'WH-01', lines: [{ item: 'PIPE', qty: 5, cost: 2 }] }); one.lines = []; takeBy(one); }, unexplained],
    ['hr', 'an employee whose accounts are a number', set((d) => d.employees.push({ id: 'E1', code: 'E1', ar: 'x', en: 'x', accs: -1 } as never)), invalid],
    ['sales', 'the price on an issued invoice', set((d) => Object.assign(issuedIn(d).lines[0] as object, { price: 1 })), lasting],
    ['admin', 'an issued invoice back to a draft', set((d) => Object.assign(issuedIn(d), { status: 'draft', je: '' })), lasting],
    ['sales', 'the end of a draft without the right to cancel', set((d) => d.sales.splice(d.sales.findIndex((one) => !one.je), 1)), noRight],
    ['sales', 'the accounts', set((d) => Object.assign(d.accounts.at(-1) as object, { active: false })), noRight],
    ['cfo', 'an asset that was deleted before it was sent', () => deleteAsset(addAsset({ ar: 'x', en: 'x', cat: 'EQP', date: '2026-01-10', cost: 9, life: 9, funding: 'cash', method: '1102' }).id), [200]],
    ['sales', 'what stands on printed forms', set((d) => Object.assign(d.settings, { brand: { foot: 'IBAN' } })), noRight],
    ['admin', 'the invoices into a text', set((d) => Object.assign(d, { sales: 'x' })), invalid],
    ['admin', 'an invoice that has no lines', set((d) => d.sales.push({ id: 'x' } as Sale)), invalid],
    ['admin', 'what every object inherits', set((d) => Object.assign(d, { constructor: 1 })), invalid],
    ['cfo', 'the lines of a posted entry', set((d) => Object.assign(entryOf(d).lines[0] as object, { dr: 9 })), frozen],
    ['cfo', 'the end of a posted entry', set((d) => d.entries.splice(d.entries.indexOf(entryOf(d)), 1)), frozen],
    ['admin', 'an entry that does not balance', set((d) => { const one = postDraft(journalDraft()); Object.assign(one.lines[0] as object, { dr: 9 }); return d; }), [422, expect.stringMatching(/^Entry JV-\d+ is not balanced$/)]],
    ['admin', 'an invoice that names no entry', () => { issueSale(saleDraft()).je = ''; S.entries.pop(); }, [422, expect.stringMatching(/^Document INV-\d+ has no entry$/)]],
  ])('%s changes %s', async (who, _, work, expected) => {
    // The rows run in the order of the table, and several need what an earlier one has stored: the
    // pallets need the client's receipt, the withheld tax needs the approved bill, and the rows on
    // the file and on the scan first add it, then fail to remove it as somebody else, and at last
    // remove it as its owner.
    const page = await open(who);
    // Taken before the work and through another page, so that it shows the server's state. It also
    // proves that the row before has left sound books behind.
    const before = await held();
    page.work(work);
    expect(await page.send()).toEqual(expected);
    // A refusal brings the page what holds.
    if (expected[0] !== 200) expect([page.books, await held()]).toEqual([before, before]);
  });
});

test('only the operator switches the add-ons of a subscriber who may not', async () => {
  const operator = await server.as('operator');
  const subscriber = newTenant('Tfixed01', 'Cfixed01', { ar: 'مشترك', en: 'Subscriber' }, 'fixed');
  // This subscriber is made with the setting under which he may not switch add-ons himself. He is
  // a tenant of his own, so the company used by the other tests keeps its add-ons.
  await operator.call('POST /api/owner/tenants', subscriber);
  const admin = server.visitor();
  await admin.firstSignIn(subscriber.admin);
  const { me } = await admin.call('GET /api/bootstrap');
  // The admin goes first. Were the operator first, the add-on would be on already, and the admin's
  // attempt would no longer be a change that can be refused.
  for (const [somebody, status] of [
    [admin, 403],
    [operator, 200],
  ] as const) {
    const page = await new Page(somebody, me as User, 'Cfixed01').load();
    page.work(() => applyAddon(S, 'club'));
    expect((await page.send())[0]).toBe(status);
  }
  // A backup that has both add-ons switched on, of which the subscriber has just the one that the
  // operator gave him.
  const { company } = newTenant('', '', { ar: 'نسخة', en: 'Backup' }, 'x');
  applyAddon(company, 'club');
  applyAddon(company, 'wms');
  const page = await new Page(admin, me as User, 'Cfixed01').load();
  // Restoring is allowed, but it is no way around the rule above: club stays because the books had
  // it, and wms from the backup is left out. The rest of the upload is accepted, so the page has
  // to read the add-ons from the answer.
  expect(await page.send({ version: page.version, data: company })).toEqual([200]);
  expect(page.books.settings.addons).toEqual(['club']);
});

test('two cashiers without the right to post open their tills at once and sell', async () => {
  const stocked = await open('admin');
  stocked.work(receive);
  // The goods must be on the server before the tills open, since the tills load their copies from
  // there.
  expect((await stocked.send())[0]).toBe(200);
  const line = { item: 'PIPE', desc: 'Pipe', qty: 1, price: 10, disc: 0, tax: 'S', acc: '4101' };
  const tills = await Promise.all([open('sales'), open('sales')]);
  // No customer is given, so each till enters a walk-in customer in its own copy, and both number
  // their sale from the same point. These are the two things that collide when the uploads arrive
  // together.
  for (const till of tills) till.work(() => posSell({ cart: [line], ct: '', pay: 'cash', disc: 0 }));
  expect(await Promise.all(tills.map(async (till) => [(await till.send())[0], till.refused]))).toEqual([
    [200, []],
    [200, []],
  ]);
  const books = await held();
  // Two tills, two sales with different numbers, but one walk-in customer for both. Nothing was
  // refused on the way, so the second till's sale must have been stored together with the customer
  // of the first.
  expect(books.contacts.filter(({ walkin }) => walkin)).toHaveLength(1);
  expect(new Set(books.sales.filter(({ pos }) => pos).map(({ no }) => no)).size).toBe(2);
});

/** Leaves accountants only the rights for which the filter holds, until it is called again. */
async function withRights(filter: (right: string) => boolean): Promise<void> {
  // Changes the roles through the same route that an administrator's page uses. That route takes
  // the whole store, so it is read first and sent back with one role exchanged.
  const [admin] = people.get('admin') as ConstructorParameters<typeof Page>;
  const { store } = await admin.call('GET /api/tenants/:id/store', undefined, TENANT);
  // Starts from the default rights and not from the present ones. A filter that lets everything
  // through therefore gives accountants their full rights back, whatever an earlier call has taken
  // away.
  const perms =
    defaultRoles()
      .find(({ id }) => id === 'accountant')
      ?.perms.filter(filter) ?? [];
  const roles = store.roles.map((role) => (role.id === 'accountant' ? { ...role, perms } : role));
  await admin.call('PUT /api/tenants/:id/store', { ...store, roles }, TENANT);
}

test('who keeps the ledger gives each asset its own accounts, and changes nothing else on it', async () => {
  const admin = await open('admin');
  admin.work(() => {
    // A copy of an existing category is given two accounts of its own, 1277 and 1278, and perAsset
    // is off, so the asset below shares the accounts of its category. That is the state which the
    // conversion then changes.
    const [cat] = S.assetCats as [AssetCategory];
    const account = { parent: '12', type: 'asset', ar: 'x', en: 'x', postable: true, active: true, role: null } as const;
    S.accounts.push({ ...account, code: '1277' }, { ...account, code: '1278' });
    S.assetCats.push({ ...cat, id: 'OLD', code: 'OLD', assetAcc: '1277', accAcc: '1278', perAsset: false });
    addAsset({ ar: 'x', en: 'x', cat: 'OLD', date, cost: 9, life: 9, funding: 'cash', method: '1102' });
  });
  expect([await admin.send(), admin.refused]).toEqual([[200], []]);
  // Takes away the rights on assets and on purchases. What the accountant still manages to change
  // on an asset is then due to the rights on the ledger alone.
  await withRights((right) => !right.startsWith('assets.') && !right.startsWith('purch.'));
  const page = await open('accountant');
  page.work(() => faConvertCat('OLD', date));
  expect([await page.send(), page.refused]).toEqual([[200], []]);
  // The counterpart to the conversion: the same page, person and asset, but a change to its life,
  // which has nothing to do with accounts. It has to be refused, or the conversion would open the
  // whole record to whoever keeps the ledger.
  page.work(() => Object.assign(S.assets.at(-1) as object, { life: 90 }));
  expect((await page.send())[0]).toBe(403);
  // The rights live on the server and would otherwise stay cut for the tests that follow, which
  // use accountants for ordinary work.
  await withRights(() => true);
});

test('who may create but not post pays nobody and writes nothing off', async () => {
  // Drops the rights whose name ends in .post and keeps those to create. A draft then still goes
  // through, while the receipt, the payment and the write-off are refused because they post at
  // once.
  await withRights((right) => !right.endsWith('.post'));
  for (const [work, status] of [
    [saleDraft, 200],
    [receipt, 403],
    [() => postVoucher({ kind: 'pay', date, method: '1102', ct: 'sup', amount: 10 }), 403],
    [() => postStockDoc({ kind: 'adj', date, wh: 'WH-01', lines: [{ item: 'PIPE', qty: -1 }] }), 403],
  ] as const) {
    // A new page for each row, so that the rest of a refused upload cannot spoil the next one, and
    // opened after the rights were cut.
    const page = await open('accountant');
    page.work<unknown>(work);
    expect((await page.send())[0]).toBe(status);
  }
  await withRights(() => true);
});

test('what is not in the books is taken back by who may write it', async () => {
  const order = { kind: 'qt' as const, ct: 'cust', date, valid: '', proj: '', ref: '', notes: '' };
  const lines = [{ item: '', desc: 'x', qty: 1, price: 10, disc: 0, tax: 'S' }];
  const terms = { code: 'LS-1', desc: 'x', ct: 'sup', start: date, months: 12, pay: 100, rate: 5, idc: 0, prepaid: 0 };
  const lease = { ...terms, cash: '1102', expAcc: '', cc: '', proj: '', timing: 'begin', freq: 'm', exempt: 'short' } as const;
  const contacted = { co: 'x', name: '', phone: '', email: '', src: 'web', stage: 'new' } as const;
  const lead = { ...contacted, value: 1, prob: '', nextAct: '', nextDate: '', lostWhy: '' } as const;
  const bill = { ct: 'sup', date, lines: [{ desc: 'x', qty: 1, price: 50, tax: 'S', acc: '5202' }] };
  // Each row makes a record, sends it, then takes it back in a second upload, whose status stands
  // in the last column. The two bills differ just in aiDoc: with it the accountant may delete the
  // bill, without it he gets a 403. The last lease claims to have a month posted, and may not go
  // even when the cfo removes it.
  const table: [who: Role, make: () => { id: string }, takeBack: (id: string) => void, status: number][] = [
    ['sales', () => saveOrder({ ...order, lines }), (id) => moveOrder(id, 'cancelled'), 200],
    ['sales', () => saveLead(lead), deleteLead, 200],
    ['accountant', () => saveLease(lease), deleteLease, 200],
    ['accountant', () => saveBill({ ...bill, aiDoc: 'read' }), deleteBill, 200],
    ['accountant', () => saveBill(bill), deleteBill, 403],
    ['cfo', () => Object.assign(saveLease(lease), { posted: { '2026-07': 'none' } }), () => S.leases.pop(), 422],
  ];
  for (const [who, make, takeBack, status] of table) {
    const page = await open(who);
    const { id } = page.work(make);
    // The making must succeed on its own. Otherwise the second upload would take back something
    // that the server never had, and its status would say nothing.
    expect([await page.send(), page.refused]).toEqual([[200], []]);
    page.work(() => takeBack(id));
    expect((await page.send())[0]).toBe(status);
  }
  // An order is cancelled and stays in the books with its number, while a lead disappears. Of the
  // two leases, the one left is that of the last row, whose deletion was refused.
  expect(await held()).toMatchObject({
    orders: [{ no: 'QT-00001', status: 'cancelled' }],
    leads: [],
    leases: [{ code: 'LS-1' }],
  });
});

describe('a module enters what is its own', () => {
  beforeAll(() => {
    // Registers a collection that exists just for these tests. It names the two fields that hold
    // entry ids, and entryLines states what the entry in each field has to look like. The list is
    // shared by the process, so the collection stays registered for the tests after this block.
    COLLECTIONS.push({
      name: 'made' as 'sales',
      key: 'id',
      modules: ['inv'],
      posts: ['made'],
      entries: ['cost', 'rounding'],
      // Gives one expected posting for each field, also if the record leaves that field empty. The
      // constant used for the lines is declared further down, which works because this function
      // runs after the whole block has been read.
      entryLines: ({ cost, rounding }: Record<string, string>) => [cost, rounding].map((je) => ({ je, date, lines: making })),
    });
    // Lets a sale go by the right to sell instead of the usual gate, but just if its reference is
    // TILL. For anything else it returns undefined, and the usual check applies.
    UNGATED.push((list, id, _, books) => (list === 'sales' && books.find('sales', id)?.ref === 'TILL' ? 'sales' : undefined));
  });
  const making = [
    { acc: '1108', dr: 5 },
    { acc: '5104', cr: 5 },
  ];
  /** Something made of materials: a record of the module, with as many entries as it has fields for them. */
  const make = (id: string, ...named: string[]) => {
    // Both entries are posted in any case; the names passed in decide which of them the record
    // mentions. With cost alone, the rounding entry claims the record as its source but is not
    // named by it, which is why M2 is refused and M1 is not.
    const entries = ['cost', 'rounding'].map((field) => [field, postEntry({ date, src: { t: 'made', id }, lines: making }).id]);
    const record = { id, ...Object.fromEntries(entries.filter(([field = '']) => named.includes(field))) };
    // The array is replaced by a longer copy and created at first use, as the books do not start
    // with this member.
    Object.assign(S, { made: [...((S as unknown as { made?: object[] }).made ?? []), record] });
  };
  const till = (ref: string) => () => {
    const id = saleDraft();
    Object.assign(S.sales.find((one) => one.id === id) as Sale, { ref });
    return issueSale(id);
  };
  // Both rows write the same text, so the key alone decides: sales may set the prefix for qt but
  // not the one for invoices.
  const prefix = (key: string) => () => Object.assign(S.settings.prefixes, { [key]: 'QT-' });

  test.each<[who: Role, what: string, work: () => unknown, status: number]>([
    ['store', 'entries that a record names', () => make('M1', 'cost', 'rounding'), 200],
    ['store', 'an entry that no record names', () => make('M2', 'cost'), 422],
    ['sales', 'a sale past the gate where the module says so', till('TILL'), 200],
    ['sales', 'any other sale past the gate', till('x'), 403],
    ['sales', 'the prefix of numbers that are new', prefix('qt'), 200],
    ['sales', 'the prefix of invoices', prefix('inv'), 403],
  ])('%s uploads %s', async (who, _, work, status) => {
    const page = await open(who);
    page.work(work);
    expect((await page.send())[0]).toBe(status);
    // Run after refusals as well: whatever the answer was, the server's books have to be sound.
    await held();
  });
});

describe('what an upload may do whoever sends it', () => {
  test('sign in: what the page brought up to date by itself is taken from who may change it', async () => {
    const opened = async (role: Role, did: () => void = () => {}) => {
      const page = await open(role);
      page.work(() => {
        // Imitates a page that fills in a field on all items by itself when it opens. The user has
        // done nothing, so somebody without rights on items must not be turned away for it.
        for (const one of S.items) Object.assign(one, { cat: 'GEN' });
        audit('login', 'session');
        did();
      });
      const [status] = await page.send();
      // Reads the page after the answer, so an undefined category means that the server did not
      // take the change and that the page was set back to what holds.
      return [status, page.books.items[0]?.cat, page.books.audit.filter((one) => one.act === 'login').length];
    };
    // The upload is accepted although the auditor may not change items: the category is dropped
    // and the sign-in record is kept. The last number counts sign-ins over all uploads so far, so
    // it rises by one with each call.
    expect(await opened('auditor')).toEqual([200, undefined, 1]);
    // An invoice does not suffer from it either.
    expect(await opened('sales', saleDraft)).toEqual([200, undefined, 2]);
    // Whoever may change items has the same change stored.
    expect(await opened('store')).toEqual([200, 'GEN', 3]);
  });

  // The auditor is chosen because he is refused when he changes a customer, so his success here
  // cannot come from a general right to write.
  test('hide the first steps of a new company, whatever their rights', async () => {
    const page = await open('auditor');
    page.work(() => Object.assign(S.settings, { onboardDone: true }));
    expect(await page.send()).toEqual([200]);
    expect((await open('admin')).books.settings.onboardDone).toBe(true);
  });

  test('keep a member that the books hold and no release knows', async () => {
    await execute(
      server.storage,
      `INSERT INTO record (company, member, key, place, version, text) VALUES ('${COMPANY}', 'notes', '', -256, 1, '"old"')`,
    );
    // The row was written past the server. The restart makes it read the books anew, with the
    // member in them.
    await server.restart();
    const page = await open('accountant');
    page.work(receipt);
    expect(await page.send()).toEqual([200]);
    // An unrelated receipt was uploaded in between. The member has to survive both in the server's
    // books and in the copy that the page worked on.
    expect([page.books, await held()]).toEqual(Array(2).fill(expect.objectContaining({ notes: 'old' })));
  });

  test('leave an old fault as it is', async () => {
    const page = await open('admin');
    // Kept before anything is altered, since its text is needed twice: once with the fault put in,
    // and once unchanged to repair the books for the tests that follow.
    const entry = page.books.entries.find((one) => one.id === posted);
    // Written past the checks, as an older edition may have left it.
    const store = async (text: string): Promise<void> => {
      const db = await openDatabase(server.storage.data, server.storage.database);
      await db.run`UPDATE record SET text = ${text} WHERE member = 'entries' AND key = ${posted}`;
      await db.close();
      await server.restart();
    };
    // Replaces the first match alone, so one debit becomes 6 while the credit stays 5, and the
    // entry is out of balance by 1.
    await store(JSON.stringify(entry).replace('"dr":5', '"dr":6'));
    // Opened directly and not through held, which would fail on the fault. The accountant's
    // receipt does not touch the faulty entry, so the one fault that was there before must not
    // block it.
    const accountant = await open('accountant');
    expect(checkBooks(accountant.books)).toHaveLength(1);
    accountant.work(receipt);
    expect(await accountant.send()).toEqual([200]);
    await store(JSON.stringify(entry));
    await held();
  });
});

describe('an upload whose answer is lost', () => {
  test('is not taken twice, though its numbers were changed and the server started again', async () => {
    const [one, other] = [await open('admin'), await open('cfo')];
    for (const page of [one, other]) page.work(() => issueSale(saleDraft()));
    await one.send();
    // Made once and sent twice, so the server gets exactly the same upload both times. Made again,
    // it would be new work.
    const lost = other.upload();
    const somebody = other.somebody;
    // Goes past the page, which therefore never hears the answer and still holds its old version.
    // The invoice had to be renumbered, as the first page had taken its number.
    const { renum } = await somebody.call('PUT /api/companies/:id', lost, COMPANY);
    const after = await held();
    // After a restart the server can know the upload solely from what it has stored, not from
    // memory.
    await server.restart();
    expect(await other.send(lost)).toEqual([200]);
    // The second answer repeats the renumbering of the first and brings the page up to date, and
    // the books are the same as before the repetition.
    expect([other.renum, other.books, await held()]).toEqual([renum, after, after]);
  });

  test('leaves the old state or the new one, wherever the server stops', async () => {
    // The failures are provoked, so their messages are kept off the console and counted instead.
    const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
    // Stops the writing at a different table each time, so that the break comes at different
    // points within one upload.
    for (const table of ['record', 'history', 'total', 'upload', 'company']) {
      const page = await open('admin');
      const before = await held();
      // Touches both a collection and the settings, so that a half-written upload would be visible
      // in more than one place.
      page.work(() => {
        issueSale(saleDraft());
        S.settings.paymentTerms++;
      });
      const upload = page.upload();
      // The write stops in the middle: what came before it in the same upload must go as well.
      const resumeWrites = await stopWrites(server.storage, table);
      expect((await page.somebody.ask('PUT', `/api/companies/${COMPANY}`, upload)).status).toBe(500);
      // Checked twice, before and after the restart: first what the running server believes, then
      // what really is in the database. If it had kept the failed change in memory, the first
      // check would fail.
      expect(await held()).toEqual(before);
      await resumeWrites();
      await server.restart();
      expect(await held()).toEqual(before);
      // The very same upload must go through now. If the failed attempt had been noted as done,
      // the invoice would be lost, and the next line would not find one more sale than before.
      expect(await page.send(upload)).toEqual([200]);
      expect((await held()).sales).toHaveLength(before.sales.length + 1);
    }
    // One logged error for each of the five tables.
    expect(logged).toHaveBeenCalledTimes(5);
    logged.mockRestore();
  });
});

describe('the audit trail and the counters', () => {
  const record = (more: Partial<AuditRecord>): AuditRecord => ({
    at: nowISO(),
    user: 'sales',
    act: 'edit',
    what: 'customer',
    ref: '',
    ...more,
  });

  test.each<[what: string, who: Role, records: AuditRecord[], status: number]>([
    ['an own record', 'sales', [record({})], 200],
    ['a record in the name of somebody else', 'sales', [record({ user: 'cfo' })], 422],
    ['many records without work behind them', 'sales', Array.from({ length: 300 }, (_, n) => record({ ref: `C-${n}` })), 422],
    ['a letter that an auditor has printed', 'auditor', [record({ user: 'auditor', act: 'issue', what: 'letter' })], 200],
    ['a change that an auditor can not have made', 'auditor', [record({ user: 'auditor' })], 422],
  ])('%s', async (_, who, records, status) => {
    const page = await open(who);
    const before = page.books.audit.length;
    // Written straight into the trail without audit(), so that a row can claim any user, act or
    // number of records.
    page.books.audit.push(...records);
    expect((await page.send())[0]).toBe(status);
    // After a refusal the page must have lost the records it had added, so its trail is as long as
    // before.
    expect(page.books.audit).toHaveLength(before + (status === 200 ? records.length : 0));
  });

  test('work from a device with a wrong clock is stored, and the trail has the time of the server', async () => {
    const page = await open('accountant');
    const present = now;
    // Sets the clock back by 20 times 365 days for the time in which the receipt is made. It still
    // counts up, so records made under it keep their order.
    setClock(() => now++ - 20 * 365 * 86_400_000);
    const { id } = page.work(() => receipt());
    // Put right before sending, so that the upload arrives at the present time while the records
    // in it carry the old one.
    setClock(() => now++);
    expect(await page.send()).toEqual([200]);
    const { vouchers, audit: trail } = await held();
    expect(vouchers.map((voucher) => voucher.id)).toContain(id);
    expect(page.books.audit).toEqual(trail);
    // The last record has a time no earlier than the start of the test, so the time from the
    // device was replaced. The page's own trail has been brought into line as well, as the
    // comparison above shows.
    expect(Date.parse(trail.at(-1)?.at ?? '')).toBeGreaterThanOrEqual(present);
  });

  test('counters follow the numbers of the uploaded records, not what the page says', async () => {
    const page = await open('accountant');
    const { seq: before } = await held();
    // The first two are equal and larger than a JavaScript number can hold exactly; the third is
    // far out of the usual range but exact.
    const numbers = ['INV-99999999999999999999', 'INV-99999999999999999999', 'INV-99999999999'];
    page.work(() => {
      receipt();
      for (const no of numbers) Object.assign(issueSale(saleDraft()), { no, icv: 900_000 });
    });
    // Forges the counters themselves, too: two far too high and one that does not exist.
    Object.assign(page.books.seq, { inv: 1e12, icv: 1e12, invented: 5 });
    expect(await page.send()).toEqual([200]);
    const { seq, sales } = await held();
    const [jv, rv, icv] = [before['jv'] ?? 0, before['rv'] ?? 0, before['icv'] ?? 0];
    // Four entries, one for the receipt and three for the invoices, move jv by 4; one receipt
    // moves rv by 1; three invoices move icv by 3. The invoice counter keeps its value despite the
    // huge numbers, and the invented counter is gone.
    expect(seq).toEqual({ ...before, jv: jv + 4, rv: rv + 1, icv: icv + 3 });
    // The 900,000 that the page had put on all three invoices is replaced by the next three
    // counts, without a gap.
    expect(sales.slice(-3).map((sale) => sale.icv)).toEqual([icv + 1, icv + 2, icv + 3]);
  });

  test.each([
    ['the same member twice', ['budgets', 'budgets']],
    ['the audit trail', ['audit']],
    ['an invented member', ['invented']],
  ])('an upload that names %s as a whole is refused', async (_, names) => {
    const page = await open('admin');
    const upload = page.upload() as Extract<CompanyUpload, { patch: unknown }>;
    // The rest of the patch stays as the page made it, so the refusal is due to the names alone.
    expect((await page.send({ ...upload, patch: { ...upload.patch, keys: names.map((k) => ({ k })) } }))[0]).toBe(422);
  });
});

describe('a whole document', () => {
  // Sends all of the books in place of a patch, as when a backup is restored.
  const whole = (page: Page) => page.send({ version: page.version, data: page.books, tenant: TENANT });
  const fresh = newTenant('', '', { ar: 'جديد', en: 'New' }, 'x').company;

  test('is only taken from those who may restore a backup', async () => {
    const before = await held();
    for (const role of ['sales', 'accountant'] as const) {
      const page = await open(role);
      Object.assign(page.books, fresh);
      expect(await whole(page)).toEqual([403, expect.any(String)]);
    }
    expect(await held()).toEqual(before);
  });

  test('lets nobody approve the own requests who may not manage users', async () => {
    // The cfo may restore a backup, but that must not be a way to switch on what he may not switch
    // on directly. The upload is accepted and this one setting comes back as false.
    const page = await open('cfo');
    Object.assign(page.books.settings, { allowAdminSelf: true });
    expect(await whole(page)).toEqual([200]);
    expect(page.books.settings.allowAdminSelf).toBe(false);
  });

  test('takes the place of the books, also when somebody has just posted; work on the former ones is refused', async () => {
    // All three open the same version. One posts and sends before the books are replaced, and one
    // has work that it sends too late.
    const [late, page, busy] = [await open('sales'), await open('cfo'), await open('accountant')];
    busy.work(receipt);
    await busy.send();
    late.work(receipt);
    const trail = busy.books.audit;
    page.books = fresh;
    // The page's version is outdated by the receipt just sent. For a patch on the same data that
    // could be a conflict, but a replacement does not build on the former books and is accepted.
    expect(await whole(page)).toEqual([200]);
    // The trail goes on, and says who has replaced the books.
    const replaced = { act: 'reset', what: 'books', ref: '', user: page.user.username, at: expect.any(String) };
    // The new books arrive without the old trail, yet the server puts them behind it: all former
    // records, then one more that names the act and the user.
    const books = { ...fresh, audit: [...trail, replaced] };
    expect([page.books, await held()]).toEqual([books, books]);
    expect(await late.send()).toEqual([409, expect.stringMatching(/former books/)]);
    expect([late.books, await held()]).toEqual([books, books]);
    // The list of companies is kept apart from the books, so it is checked separately that the new
    // names have reached it. Another person asks, as the change must not be visible to the sender
    // alone.
    const [somebody] = people.get('store') as ConstructorParameters<typeof Page>;
    const { data } = await somebody.call('GET /api/platform');
    expect(data.tenants[0]?.companies[0]).toMatchObject({ id: COMPANY, ar: 'جديد', en: 'New' });
  });

  // The second column is what the uploaded trail claims, the third what must be stored. The
  // pattern in the last row accepts a year that begins with 20 but is not 2020, so the time from
  // the file must not survive.
  test.each<[what: string, record: Partial<AuditRecord>, stored: Partial<AuditRecord>]>([
    ['the file of a restored backup', { user: 'admin' }, { act: 'restore', ref: 'july.json' }],
    ['nobody else as the one who has restored it', { user: 'cfo' }, { act: 'restore', user: 'admin' }],
    ['no other time', { user: 'admin', at: '2020-01-01T00:00:00Z' }, { at: expect.stringMatching(/^20(?!20)/) }],
  ])('names %s', async (_, record, stored) => {
    const page = await open('admin');
    const { audit } = page.books;
    const restored = { at: nowISO(), user: 'x', act: 'restore', what: 'backup', ref: 'july.json', ...record };
    page.books = { ...fresh, created: nowISO(), audit: [restored] };
    expect(await whole(page)).toEqual([200]);
    // The former trail stays and the restore record is added behind it. User and time come from
    // the server; the name of the file is taken from the upload.
    expect((await held()).audit).toEqual([...audit, { ...restored, user: 'admin', at: expect.any(String), ...stored }]);
  });

  test('holds documents of the year 2206 as earlier releases took them; they can still be undone', async () => {
    const page = await open('admin');
    // A deep copy, because the work below changes the books in place and the same fresh company
    // serves other tests.
    page.books = { ...structuredClone(fresh), created: nowISO() };
    page.books.contacts.push(
      { id: 'cust', kind: 'customer', code: 'C-1', ar: 'عميل', en: '' },
      { id: 'sup', kind: 'supplier', code: 'S-1', ar: 'مورد', en: '' },
    );
    page.books.items.push({ id: 'PIPE', code: 'PIPE', ar: 'أنبوب', en: '', type: 'stock', active: true });
    // Made with an ordinary date first, as the last step of this test shows that a draft dated
    // 2206 is refused.
    const made = page.work(() => ({
      invoice: issueSale(saleDraft()).id,
      bill: approveBill(billDraft()).id,
      voucher: receipt().id,
      goods: postStockDoc({ kind: 'grn', date, wh: 'WH-01', ct: 'sup', lines: [{ item: 'PIPE', qty: 2, cost: 5 }] }).id,
      entry: postEntry({ date, lines: [journalLine('1102', 5, 0), journalLine('1101', 0, 5)] }).id,
    }));
    // Moves the finished documents to 2206 in one stroke, in the text of the books. The quotes are
    // part of the search, so it changes values that are exactly this date and leaves times alone
    // that merely begin with it.
    page.books = JSON.parse(JSON.stringify(page.books).replaceAll(`"${date}"`, '"2206-07-01"'));
    expect(await whole(page)).toEqual([200]);

    // The voucher is corrected before it is cancelled, and both steps use the same id. Each step
    // goes up by itself, so each is judged against old documents that the server already holds.
    const undo = [
      () => editVoucher(made.voucher, { kind: 'rcpt', date, method: '1102', ct: 'cust', amount: 10 }),
      () => cancelVoucher(made.voucher),
      () => issueSale(saveSale(newCreditNoteFrom(made.invoice)).id),
      () => voidBill(made.bill),
      () => cancelStockDoc(made.goods),
      () => reverseEntry(made.entry),
    ];
    for (const work of undo) {
      page.work(work);
      // The source of the step stands on both sides of the comparison, so that a failure shows
      // which one it was.
      expect([String(work), await page.send()]).toEqual([String(work), [200]]);
    }
    // Old documents of that year are tolerated, a new one is not.
    page.work(() => saleDraft(1, '2206-07-01'));
    expect(await page.send()).toEqual([422, expect.stringMatching(/^Enter a Gregorian date/)]);
  });

  test('drops the oldest records of whoever has most of a long audit trail, and so does all work on it', async () => {
    const [admin, user] = people.get('admin') as ConstructorParameters<typeof Page>;
    const page = new Page(admin, user, 'Clong001');
    // The helper for the main company cannot be used, as this test has a company of its own, so
    // that the very long trail does not burden the others.
    const heldThere = async (): Promise<AuditRecord[]> => (await new Page(admin, user, 'Clong001').load()).books.audit;
    // Five records more than the trail may hold. The three oldest belong to y and all others to x.
    const old = Array.from({ length: AUDIT_LONGEST + 5 }, (_, n) => ({
      at: nowISO(),
      user: n < 3 ? 'y' : 'x',
      act: 'edit',
      what: 'x',
      ref: `${n}`,
    }));
    page.books = { ...fresh, audit: old };
    expect(await whole(page)).toEqual([200]);
    // The five that have to go are taken from x, who has by far the most: numbers 3 to 7. Dropping
    // simply the oldest would have cost y all three of his.
    expect(await heldThere()).toEqual([...old.slice(0, 3), ...old.slice(8)]);
    // The trail is full now, so each new record pushes an old one out. Page and server must drop
    // the same ones, for one record as well as for many, or their copies would drift apart.
    for (const count of [3, 1, 150]) {
      page.work(() => Array.from({ length: count }, () => audit('edit', 'x')));
      expect(await page.send()).toEqual([200]);
      expect(await heldThere()).toEqual(page.books.audit);
    }
    expect(page.books.audit.filter(({ user }) => user === 'y')).toEqual(old.slice(0, 3));
  });
});
