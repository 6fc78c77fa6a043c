/*
 * Lets two users change the same books at the same time and checks what the server keeps. Work is
 * done on each page first and meets the other's in `exchange`, so the order of the exchanges
 * decides who comes first. Work that came too late ends up in `lost` of its page. The tests share
 * one server and its books, so later ones pick out their own lines by description or position.
 */
import { expect, test } from 'vitest';
import type { BankLine } from '../../src/intake/bank/bank.rules.ts';
import { addStatement, newLines } from '../../src/intake/bank/bank-import.ts';
import { bPost, install } from '../../src/intake/bank/bank-posting.ts';
import { importAgain } from '../../src/intake/bank/import-again.ts';
import { keep } from '../../src/kernel/atomic.ts';
import type { User } from '../../src/kernel/state.ts';
import { S } from '../../src/kernel/state.ts';
import { postVoucher } from '../../src/ledger/documents/vouchers.ts';
import { ensureCollections } from '../../src/ledger/posting/collections.ts';
import { checkBooks } from '../../src/ledger/rules/check-books.ts';
import { approveRequest } from '../../src/tenancy/approvals/approvals.ts';
import { Page } from '../testing/page.ts';
import { TENANT } from '../testing/seed.ts';
import { SyncedPage } from '../testing/synced-page.ts';
import { demo } from '../testing/testing.ts';

const server = await demo();
install();

const page = async (role: string): Promise<SyncedPage> => {
  const opened = await new SyncedPage(await server.as(role), { id: role, username: role } as User).load();
  ensureCollections(opened.books);
  return opened;
};

test('of two users who post the same bank line at once, one is told, and the line has one voucher', async () => {
  const [admin, cfo] = [await page('admin'), await page('cfo')];
  const draft = { date: '2026-03-01', desc: 'TRF FEE', ref: '', amt: -5.75 };
  admin.work(() => addStatement(newLines('1102', [draft]), { name: 'statement.csv' }));
  // `admin` goes first, so that `cfo` receives the imported line and both can post it.
  for (const one of [admin, cfo]) expect(await one.exchange()).toBe(true);

  const pay = () => {
    const [line] = S.bankLines;
    postVoucher({ kind: 'pay', date: draft.date, method: '1102', amount: 5.75, counterAcc: '5208', bankLine: line?.id ?? '' });
  };
  admin.work(pay);
  cfo.work(pay);
  // The voucher of `admin` arrives first, so that of `cfo` is the one to be lost. The third
  // exchange shows `admin` what the server holds after the turn of `cfo`.
  for (const one of [admin, cfo, admin]) await one.exchange();

  for (const { books } of [admin, cfo]) {
    const [line] = books.bankLines;
    // The array has to match in length too, so this also proves that there is no second voucher.
    // It needs books without earlier vouchers, so this test has to stay the first to post one.
    expect(books.vouchers).toMatchObject([{ no: 'PV-00001', bankLine: line?.id }]);
    expect(line).toMatchObject({ status: 'done', how: { id: books.vouchers[0]?.id } });
    expect(checkBooks(books)).toEqual([]);
  }
  expect([admin.lost.length, cfo.lost.length]).toEqual([0, 1]);
});

test('two users who match lines with one payment at once take no more than it has', async () => {
  const [admin, cfo] = [await page('admin'), await page('cfo')];
  const { je } = admin.work(() => {
    // The amounts sit right at the limit of the payment of 900: 600 and 301 make 901, one too
    // many, while 600 and 300 use it up exactly.
    const drafts = [600, 301, 300].map((paid) => ({ date: '2026-03-02', desc: 'SALARY', ref: '', amt: -paid }));
    addStatement(newLines('1102', drafts), { name: 'salaries.csv' });
    return postVoucher({ kind: 'pay', date: '2026-03-01', method: '1102', amount: 900, counterAcc: '2104' });
  });
  for (const one of [admin, cfo]) await one.exchange();

  const match = (amt: number) => () => {
    const line = S.bankLines.find((found) => found.amt === amt) as BankLine;
    // Each match takes the amount of its line out of the same entry of -900. On its own page
    // either one fits, so the excess shows only when the two meet.
    keep(line).sug = { src: 'user', kind: 'match', je, parts: [{ je, amt, of: -900 }] };
    bPost(line);
  };
  admin.work(match(-600));
  cfo.work(match(-301));
  for (const one of [admin, cfo]) await one.exchange();
  // `splice(0)` also empties the list, so that the last expectation sees just what is lost from
  // here on.
  expect(cfo.lost.splice(0).map(({ reason }) => reason?.en)).toEqual([expect.stringMatching(/is linked to another bank line$/)]);
  cfo.work(match(-300));
  // Now `cfo` goes first, because the result is read from the books of `admin`.
  for (const one of [cfo, admin]) await one.exchange();
  // Filters and maps in one step: a line that yields an empty array disappears. The description
  // leaves out the lines of the other tests.
  const posted = admin.books.bankLines.flatMap(({ desc, status, amt }) => (desc === 'SALARY' && status === 'done' ? amt : []));
  expect([admin.lost, cfo.lost, posted, checkBooks(admin.books)]).toEqual([[], [], [-600, -300], []]);
});

test('of two users who import overlapping statements at once, both get all their lines, each of them once', async () => {
  const [admin, cfo] = [await page('admin'), await page('cfo')];
  const importDays = (...days: number[]) => {
    // The amount equals the day, so the result shows which days arrived: 1 and 2 from one
    // statement, 2 and 3 from the other, with day 2 in both.
    const drafts = days.map((day) => ({ date: `2026-05-0${day}`, desc: 'POS', ref: '', amt: day }));
    return () => addStatement(newLines('1102', drafts), { name: 'may.csv' });
  };
  admin.work(importDays(1, 2));
  cfo.work(importDays(2, 3));
  for (const one of [admin, cfo]) await one.exchange();
  const [lost] = cfo.lost.splice(0);
  // Imports the lost statement again on books that already hold days 1 and 2, so that day 3 is
  // added and day 2 isn't doubled.
  expect(cfo.work(() => lost && importAgain(lost))).toBe(true);
  for (const one of [cfo, admin]) await one.exchange();
  const imported = admin.books.bankLines.filter(({ desc }) => desc === 'POS').map(({ amt }) => amt);
  expect([cfo.lost, imported, checkBooks(admin.books)]).toEqual([[], [1, 2, 3], []]);
});

test('an approver without rights in the ledger closes the bank line of the payment, and no other', async () => {
  const admin = await server.as('admin');
  const { store } = await admin.call('GET /api/tenants/:id/store', undefined, TENANT);
  // With a minimum of 0, payments of any size wait for somebody with the role `store`.
  for (const rule of store.approvalRules) if (rule.type === 'pay') Object.assign(rule, { min: 0, roles: ['store'] });
  await admin.call('PUT /api/tenants/:id/store', store, TENANT);
  const { users, roles, approvalRules } = store;
  /** Works on the books as somebody, and uploads it. */
  const works = async (role: string, work: () => unknown): Promise<Page> => {
    const somebody = await server.as(role);
    const opened = await new Page(somebody, (await somebody.call('GET /api/bootstrap')).me as User).load();
    // Gives the page the changed rules, so that posting in its books asks for the same approval as
    // the server does.
    Object.assign(opened, { shared: { users, roles, approvalRules } });
    opened.work(work);
    // Checks the upload here, so that a refusal fails in the step that caused it and not in a
    // later one.
    expect([await opened.send(), opened.refused]).toEqual([[200], []]);
    return opened;
  };

  await works('accountant', () => {
    const draft = { date: '2026-04-01', desc: 'RENT', ref: '' };
    addStatement(
      newLines(
        '1102',
        [-700, -800].map((amt) => ({ ...draft, amt })),
      ),
      { name: 'april.csv' },
    );
    // The last two lines are those just added, -700 and -800. Posting them leads to requests, as
    // payments now need approval.
    for (const line of S.bankLines.slice(-2)) bPost(Object.assign(line, { sug: { kind: 'account', acc: '5208' } }));
  });
  // Approves the first request alone. The line of -700 is then done, and that of -800 has to stay
  // pending.
  const { books } = await works('store', () => approveRequest(S.requests[0]?.id ?? ''));
  expect(books.bankLines.slice(-2).map(({ status }) => status)).toEqual(['done', 'pending']);
});
