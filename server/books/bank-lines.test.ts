import { expect, test } from 'vitest';
import { addStatement, newLines } from '../../src/intake/bank/bank-import.ts';
import { install } from '../../src/intake/bank/bank-posting.ts';
import type { User } from '../../src/kernel/state.ts';
import { S } from '../../src/kernel/state.ts';
import { postVoucher } from '../../src/ledger/documents/vouchers.ts';
import { ensureCollections } from '../../src/ledger/posting/collections.ts';
import { checkBooks } from '../../src/ledger/rules/check-books.ts';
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
  for (const one of [admin, cfo]) expect(await one.exchange()).toBe(true);

  const pay = () => {
    const [line] = S.bankLines;
    postVoucher({ kind: 'pay', date: draft.date, method: '1102', amount: 5.75, counterAcc: '5208', bankLine: line?.id ?? '' });
  };
  admin.work(pay);
  cfo.work(pay);
  for (const one of [admin, cfo, admin]) await one.exchange();

  for (const { books } of [admin, cfo]) {
    const [line] = books.bankLines;
    expect(books.vouchers).toMatchObject([{ no: 'PV-00001', bankLine: line?.id }]);
    expect(line).toMatchObject({ status: 'done', how: { id: books.vouchers[0]?.id } });
    expect(checkBooks(books)).toEqual([]);
  }
  expect([admin.lost.length, cfo.lost.length]).toEqual([0, 1]);
});
