/*
 * Posts and cancels documents on a page before it uploads anything, then checks what the server
 * makes of the upload. Small helpers build sales, bills, stock documents and receipts, and the
 * tests combine them inside `page.work`, after which `send` uploads the result. Correct work has
 * to pass in one upload, a wrong cost has to be worked out again, and other wrong or forbidden
 * work has to be refused even though it was cancelled. The tests share one server and its stock of
 * pipes, so their order matters.
 */
import { expect, test } from 'vitest';
import { S, setP, type User } from '../../src/kernel/state.ts';
import { addAsset } from '../../src/ledger/assets/assets.ts';
import { cancelLastDep, runDepreciation } from '../../src/ledger/assets/depreciation.ts';
import { addDays, todayISO } from '../../src/ledger/dates.ts';
import { approveBill, saveBill, voidBill } from '../../src/ledger/documents/bills.ts';
import { issueSale, saveSale } from '../../src/ledger/documents/sales.ts';
import { cancelVoucher, editVoucher, postVoucher } from '../../src/ledger/documents/vouchers.ts';
import { openBooks } from '../../src/ledger/lookups.ts';
import { normLines } from '../../src/ledger/posting/posting.ts';
import { stockLines } from '../../src/ledger/posting/stock-entry.ts';
import type { StockDoc, Voucher } from '../../src/ledger/records.ts';
import { cancelStockDoc, itemValue, postStockDoc } from '../../src/ledger/stock/stock.ts';
import { Page } from '../testing/page.ts';
import { demo } from '../testing/testing.ts';

/** Documents that are cancelled before the page uploads them. */

setP({ lang: 'en', theme: 'auto', view: 'auto' });
const server = await demo();
await server.withoutApprovals();
const date = addDays(todayISO(), -40);

async function open(role: string): Promise<Page> {
  const somebody = await server.as(role);
  return new Page(somebody, (await somebody.call('GET /api/bootstrap')).me as User).load();
}

/**
 * One line of 100, which is also the default amount of `pay`: one receipt settles one sale in
 * full.
 */
const lines = [{ desc: 'x', qty: 1, price: 100, tax: 'Z', acc: '4101' }];
const sell = (): string => issueSale(saveSale({ ct: 'cust', date, lines }).id).id;
/**
 * With the id of a goods receipt, the bill is for those goods; without one, it stands alone.
 */
const buy = (grn = ''): string =>
  approveBill(saveBill({ ct: 'sup', date, grn, lines: [{ ...lines[0], acc: '5202' } as never] }).id).id;
const receive = (cost: number): StockDoc =>
  postStockDoc({ kind: 'grn', date, wh: 'WH-01', ct: 'sup', lines: [{ item: 'PIPE', qty: 10, cost }] });
/**
 * A delivery names no cost, unlike a receipt.
 */
const deliver = (qty = 10): StockDoc =>
  postStockDoc({ kind: 'dn', date, wh: 'WH-01', ct: 'cust', lines: [{ item: 'PIPE', qty }] });
const pay = (doc: string, amount = 100): Voucher =>
  postVoucher({ kind: 'rcpt', date, method: '1102', ct: 'cust', amount, alloc: [{ doc, amt: amount }] });

const admin = await open('admin');
/**
 * Leaves an open invoice and a delivery of 2 on the server, with 10 - 2 = 8 pipes in stock. The
 * contacts and the item come first because the documents refer to them.
 */
const { invoice, issued } = admin.work(() => {
  S.contacts.push(
    { id: 'cust', kind: 'customer', code: 'C-1', ar: 'عميل', en: 'Customer' },
    { id: 'sup', kind: 'supplier', code: 'S-1', ar: 'مورد', en: 'Supplier' },
  );
  S.items.push({ id: 'PIPE', code: 'PIPE', ar: 'أنبوب', en: 'Pipe', type: 'stock' });
  receive(5);
  return { invoice: sell(), issued: deliver(2).id };
});
expect(await admin.send()).toEqual([200]);

test('what was cancelled and entered again is taken in one upload', async () => {
  const page = await open('cfo');
  page.work(() => {
    // One invoice is already on the server and the other is new in this upload. Each gets three
    // receipts of 100, of which only the last counts; together they would exceed its total.
    for (const party of [invoice, sell()]) {
      cancelVoucher(pay(party).id);
      cancelVoucher(pay(party).id);
      pay(party);
    }
    // 8 + 10 = 18 pipes, so each delivery of 18 takes the whole stock, and the second needs the
    // first to be undone.
    const receipt = receive(7);
    cancelStockDoc(deliver(18).id);
    deliver(18);
    // This delivery was uploaded earlier, so here only its cancellation is new.
    cancelStockDoc(issued);
    // Once its bill is void, the same receipt can be billed again.
    voidBill(buy(receipt.id));
    buy(receipt.id);
  });
  expect([await page.send(), page.refused]).toEqual([[200], []]);
});

/** Cancels a delivery that says that a pipe cost 3 million. */
function deliverDear(): void {
  const delivery = deliver(1);
  const [line] = delivery.lines;
  // The line, the total, the stock moves and the entry all get the same cost, so the delivery
  // agrees with itself when it is cancelled.
  Object.assign(line as object, { value: 3e6, cost: 3e6 });
  delivery.total = -3e6;
  for (const move of S.moves) if (move.doc === delivery.id) move.value = -3e6;
  const entry = S.entries.find(({ id }) => id === delivery.je);
  if (entry) entry.lines = normLines(stockLines(delivery, openBooks));
  cancelStockDoc(delivery.id);
}

test('the cost of a cancelled delivery is worked out again', async () => {
  const page = await open('cfo');
  const value = page.work(() => {
    receive(5);
    return itemValue('PIPE');
  });
  page.work(deliverDear);
  expect(await page.send()).toEqual([200]);
  // A newly opened page shows the books as the server has them, not as the sender wrote them. No
  // debit of 3 million may be left there.
  const { books } = await open('cfo');
  const largest = Math.max(...books.entries.flatMap((entry) => entry.lines.map(({ dr }) => dr)));
  expect([largest < 1000, page.work(() => itemValue('PIPE'))]).toEqual([true, value]);
});

/** Cancels a receipt and then says that it has paid more of an invoice than that was for. */
function overpay(): void {
  // The invoice is for 100, so 50 + 5,000 exceeds it by the 4,950 that the refusal names. The
  // allocation is added after the cancellation, as `postVoucher` was given none.
  const receipt = pay(sell(), 50);
  const other = postVoucher({ kind: 'rcpt', date, method: '1102', ct: 'cust', amount: 5000 });
  cancelVoucher(other.id);
  other.alloc = [{ doc: receipt.alloc?.[0]?.doc ?? '', amt: 5000 }];
}

/** Depreciates a machine by its whole cost in a month. */
function depreciateAll(): void {
  // 60,000 over 60 months is 1,000 a month. With a life of 1 during the run, the whole cost falls
  // into January; the life is then put back, so the uploaded asset no longer explains the amount.
  const bought = { ar: 'آلة', en: 'Machine', cat: 'EQP', cost: 60_000, life: 60, funding: 'cash', method: '1102' } as const;
  const machine = addAsset({ ...bought, date: '2026-01-01', depStart: '2026-01' } as never);
  machine.life = 1;
  runDepreciation('2026-01');
  machine.life = 60;
  cancelLastDep();
}

/**
 * The second argument dates the cancellation, so the receipt would count until then.
 */
const cancelLater = (): void => {
  cancelVoucher(pay(sell()).id, '2099-01-01');
};

const correct = (): void => {
  editVoucher(pay(sell()).id, { kind: 'rcpt', date, method: '1102', ct: 'cust', amount: 90 });
};

const NO_RIGHT = 'You do not have permission';

// Each row has the role, words for the title, the work and a part of the expected refusal. The
// work itself must succeed on the page, since the refusal is looked for in the answer to the
// upload.
test.each<[role: string, what: string, work: () => void, refusal: string]>([
  ['cfo', 'a month’s depreciation of 60,000 for a machine that lasts for five years', depreciateAll, 'Run the depreciation'],
  ['cfo', 'a receipt that has paid an invoice 50 times', overpay, 'exceed its total by 4,950.00'],
  ['cfo', 'a receipt that counts until 2099', cancelLater, 'cannot be cancelled on a later day than today'],
  ['accountant', 'a receipt, without the right to cancel it', () => cancelVoucher(pay(sell()).id), NO_RIGHT],
  ['accountant', 'the first amount of a receipt, without the right to correct it', correct, NO_RIGHT],
])('%s posts and cancels %s', async (role, _, work, refusal) => {
  // Each row opens its own page, so refused work isn't sent again with the next.
  const page = await open(role);
  page.work(work);
  expect((await page.send())[1]).toContain(refusal);
});
