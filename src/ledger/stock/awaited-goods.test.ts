/*
 * Runs the real posting functions on a test company to check how goods receipts and deliveries are
 * tied to bills and invoices, whichever of the two was entered first. Short helpers post a
 * document and return its id, and the tests pass these ids on as `billed`, `invoiced`, `grn`, `dn`
 * or `from`. The company lives in the shared state `S`, so it is opened anew before a test, and
 * expected numbers such as GRN-00001 depend on the order in which a test posts its documents.
 * Expected amounts come from the default quantities and prices of the helpers. Many tests end with
 * a check of the whole books, since a wrong link can leave the tested figures right and others
 * wrong.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { bal, invGL, typeTotal } from '../balances/balances.ts';
import { approveBill, saveBill, voidBill } from '../documents/bills.ts';
import { issueSale, newCreditNoteFrom, saveSale } from '../documents/sales.ts';
import { acc, bill, sale, stockDoc } from '../lookups.ts';
import { r2, sum, sumQty } from '../money.ts';
import type { Account, Item, ItemCategory, SaleLine, StockDoc } from '../records.ts';
import { checkBooks } from '../rules/check-books.ts';
import { reconcile } from '../testing/reconcile.ts';
import { openCompany, refusal, refusedAfter, TODAY } from '../testing/testing.ts';
import {
  assignGoods,
  inTransit,
  movedBefore,
  ownersOf,
  priceDifferences,
  undelivered,
  unreceived,
  unreceivedBills,
} from './awaited-goods.ts';
import { uninvoicedLines } from './returned-goods.ts';
import { cancelStockDoc, postStockDoc, type StockInput, stockMap, unbilledDocs } from './stock.ts';

beforeEach(() => {
  openCompany();
});

const date = '2026-07-01';
/**
 * The net amount is 10 × 30 = 300 by default. The price equals the unit cost in `move`, so a full
 * receipt uses up the bill without a difference.
 */
const buy = (acc: string, price = 30): string =>
  approveBill(saveBill({ ct: 'sup', date, lines: [{ desc: 'Pipes', qty: 10, price, tax: 'S', acc }] }).id).id;
/**
 * `more` is spread last and replaces whole fields. A caller that passes its own `lines` makes
 * `qty` meaningless, which is why some calls give 0 for it.
 */
const move = (kind: 'grn' | 'dn', qty: number, more: Partial<StockInput> = {}): string =>
  postStockDoc({
    kind,
    date,
    wh: 'WH-01',
    ct: kind === 'grn' ? 'sup' : 'cust',
    lines: [{ item: 'PIPE', qty, cost: 30 }],
    ...more,
  }).id;
/**
 * A price of 50 against a cost of 30 keeps revenue and cost apart in the expected profit: 5 pieces
 * bring 250 and cost 150.
 */
const sell = (qty: number): string =>
  issueSale(saveSale({ ct: 'cust', date, lines: [{ item: 'PIPE', desc: 'Pipe', qty, price: 50, tax: 'S', acc: '' }] }).id).id;
/**
 * Gives one quantity for each line with goods to deliver, so an empty list means that nothing is
 * awaited.
 */
const awaited = (invoice: string): number[] => undelivered(sale(invoice) as never).map(({ qty }) => qty);
const profit = (): number => r2(typeTotal('revenue') - typeTotal('expense'));

/** What the goods are worth, in stock and on the account. */
const worth = (): [stock: number, account: number] => [sum([...stockMap().values()], ({ value }) => value), invGL()];
/**
 * An empty object and an empty list mean that neither check has found a difference. Comparing both
 * at once shows the two results together when a test fails.
 */
const expectSound = (): void => expect([reconcile(TODAY), checkBooks(S)]).toEqual([{}, []]);

describe('goods that are billed before they come in', () => {
  // The account decides when the goods reach the inventory account: with the bill on 1108, with
  // the receipt on 2107. The expectations are written so that they hold for both.
  test.each(['1108', '2107'])('on account %s belong to their bill once they are received', (account) => {
    const billed = buy(account);
    // 4 of 10 pieces take 120 of the 300 on the bill, which leaves 180 to come.
    const first = move('grn', 4, { billed });
    expect(unreceived(S.bills[0] as never)).toBe(180);
    // On 1108 the bill has charged the inventory account before the goods are in stock, so the
    // account runs ahead of the stock by what is in transit.
    expect(worth()).toEqual([120, 120 + inTransit(TODAY)]);
    move('grn', 6, { billed });
    expect([worth(), bal('2107'), unbilledDocs('grn')]).toEqual([[300, 300], 0, []]);
    expectSound();
    expect(refusal(() => move('grn', 1, { billed }))).toBe(
      'The goods of bill BIL-00001 have already come in, or the bill is cancelled',
    );
    // The cancelled receipt gives its 4 × 30 = 120 back to the bill, while the 6 pieces of the
    // other stay received.
    cancelStockDoc(first);
    expect(unreceived(S.bills[0] as never)).toBe(120);
  });

  test('a bill can be cancelled as long as the value of the stock does not rest on it', () => {
    const [onInventory, onReceipts] = [buy('1108'), buy('2107')];
    const receipt = move('grn', 10, { billed: onInventory });
    move('grn', 10, { billed: onReceipts });
    move('dn', 15);
    // The value of this receipt rests on the bill, which charged the inventory account itself. The
    // bill on 2107 can go, because its receipt then simply counts as not yet billed.
    expect(refusal(() => voidBill(onInventory))).toBe(
      'The goods of this bill are in stock with receipt GRN-00001. Cancel the receipt first; if some have been issued, receive them again without a bill before that',
    );
    voidBill(onReceipts);
    // After 20 in and 15 out, 5 pieces are left. Cancelling a receipt of 10 would bring the stock
    // to -5, so 10 more have to come in first.
    move('grn', 10);
    cancelStockDoc(receipt);
    voidBill(onInventory);
    // Two receipts of 300 are left without a bill: that of the cancelled bill and the one just
    // added. Together they make the 600 on 2107.
    expect([unbilledDocs('grn').length, bal('2107')]).toEqual([2, 600]);
    // 30 pieces came in, 15 went out and 10 were cancelled, so 5 × 30 = 150 remains.
    expect(worth()).toEqual([150, 150]);
    expectSound();
  });

  test('come in at the value that the bill has for them', () => {
    const billed = buy('1108');
    const receive = (qty: number, cost: number): string => move('grn', qty, { billed, lines: [{ item: 'PIPE', qty, cost }] });
    // 10 × 31 = 310 is more than the 300 of the bill.
    expect(refusal(() => receive(10, 31))).toBe(
      'The goods cost more than bill BIL-00001 has left (300.00). First enter the quantity that has come now, then its unit cost as billed',
    );
    expect(refusal(() => move('grn', 10, { billed, date: '2026-06-30' }))).toContain('dated before bill BIL-00001 (2026-07-01)');
    // Rounded to four places, the unit cost gives 299.99.
    receive(700, 0.4286);
    // The receipt takes over the 300.00 of the bill instead of quantity times rounded unit cost,
    // so no cents stay in transit. The rule for stock lines accepts this, as `roundingIn` allows
    // 700 × 0.00005 = 0.035 and a little more.
    expect([worth(), inTransit(TODAY), unreceived(S.bills[0] as never)]).toEqual([[300, 300], 0, 0]);
    expectSound();
  });

  test('come in part by part to the last cent, also when the bill is cancelled later', () => {
    const billed = buy('2107', 1.125);
    // Rounded up one by one, the receipts would be worth 1.13 + 10.13 = 11.26, a cent more than
    // the bill. The one that completes the bill has to take what is left of it.
    for (const qty of [1, 9]) move('grn', qty, { billed, lines: [{ item: 'PIPE', qty, cost: 1.125 }] });
    expect([worth(), bal('2107')]).toEqual([[11.25, 11.25], 0]);
    expectSound();
    // The receipts keep the values they took from the bill, so the books must still accept a value
    // that is a cent off its quantity times unit cost.
    voidBill(billed);
    expectSound();
  });

  test('on two inventory accounts stay on both', () => {
    // The copy gives up the role, so that it doesn't share it with 1108.
    S.accounts.push({ ...(acc('1108') as Account), code: '1110', role: '' });
    S.itemCats.push({ ...(S.itemCats[0] as ItemCategory), id: 'TOOL', code: 'TOOL', invAcc: '1110' });
    // The account of an item comes from its category. Moving one of the two items to the new
    // category splits the receipt below between the accounts.
    Object.assign(S.items[1] as Item, { cat: 'TOOL' });
    const lines = ['1108', '1110'].map((acc) => ({ desc: 'Goods', qty: 10, price: 30, tax: 'S', acc }));
    const billed = approveBill(saveBill({ ct: 'sup', date, lines }).id).id;
    move('grn', 20, { billed, lines: ['PIPE', 'BOLT'].map((item) => ({ item, qty: 10, cost: 30 })) });
    // The bill and the receipt each have 300 for either account. A link that worked with the total
    // alone could gather all 600 on one of them.
    expect(['1108', '1110'].map((code) => bal(code))).toEqual([300, 300]);
    expectSound();
  });

  test('receipts of cancelled bills can be billed again, and earlier balances stay', () => {
    const bills = [buy('2107'), buy('2107')];
    const receipts = bills.map((billed) => move('grn', 10, { billed }));
    // This bill has no receipt, so its 300 are in transit until it is cancelled.
    const onTheWay = buy('1108');
    for (const id of [...bills, onTheWay]) voidBill(id);
    // On the date of the bills the third one still stood, so 300 were in transit then. Its
    // cancellation counts from a later date and must not change the earlier balance.
    expect([unbilledDocs('grn').length, inTransit(date), inTransit(TODAY)]).toEqual([2, 300, 0]);
    // 10 × 60 = 600 is enough for both receipts of 300.
    const again = buy('2107', 60);
    for (const receipt of receipts) assignGoods(receipt, again);
    expect([unbilledDocs('grn'), bal('2107')]).toEqual([[], 0]);
    expectSound();
  });

  test('received goods are not put on the inventory account again by their bill, also beside others', () => {
    const grn = move('grn', 10);
    const draft = (accounts: string[], receipt?: string): string => {
      // The ten pieces are shared out among the accounts, so a draft comes to 300 with one account
      // or two.
      const lines = accounts.map((acc) => ({ desc: 'Pipes', qty: 10 / accounts.length, price: 30, tax: 'S', acc }));
      return saveBill({ ct: 'sup', date, grn: receipt, lines }).id;
    };
    // The first two drafts name the receipt and touch 1108, in full or by half. The third names no
    // receipt and is refused for its two accounts alone, which gives it another message.
    const wrong = [draft(['1108'], grn), draft(['2107', '1108'], grn), draft(['2107', '1108'])];
    const again =
      'The goods of GRN-00001 are on the inventory account already. Choose 2107 · Goods received not invoiced for them, and 1118 · Import costs to be allocated for freight and customs';
    expect(wrong.map((id) => refusal(() => approveBill(id)))).toEqual([
      again,
      again,
      'The goods on this bill are on two accounts, 1108 · Inventory and 2107 · Goods received not invoiced. Choose 2107 · Goods received not invoiced for all of them, and 1118 · Import costs to be allocated for freight and customs',
    ]);
    // The bill now clears the 300 that the receipt left on 2107, and the stock keeps its value.
    approveBill(draft(['2107'], grn));
    expect([worth(), bal('2107')]).toEqual([[300, 300], 0]);
  });

  // `rest` holds the number of bills with goods to come and the total price difference. Of 10 × 30
  // = 300, a receipt of 9 × 30 leaves a piece to come, while 10 × 28 = 280 leaves a difference of
  // 20. Units may differ: 12.3 for 12.5 at 40 counts as complete with 8 over, but 6 for 12.5 does
  // not.
  test.each<
    [what: string, line: [desc: string, qty: number, price: number], received: [qty: number, cost: number], rest: number[]]
  >([
    ['a piece of ten is still to come', ['Pipe', 10, 30], [9, 30], [1, 0]],
    ['all have come at a lower price', ['Pipe', 10, 30], [10, 28], [0, 20]],
    ['a bill for boxes', ['Pipe', 2, 150], [10, 28], [0, 20]],
    ['weighed again at the shop', ['Pipe', 12.5, 40], [12.3, 40], [0, 8]],
    ['half of the weight', ['Pipe', 12.5, 40], [6, 40], [1, 0]],
    ['half of a bill in one sum', ['Goods', 1, 300], [5, 30], [1, 0]],
    ['a bill in one sum with its delivery', ['Goods', 1, 320], [10, 30], [0, 20]],
  ])('what is left of a bill is still to come, or a difference in price: %s', (_, [desc, qty, price], [came, cost], rest) => {
    const billed = approveBill(saveBill({ ct: 'sup', date, lines: [{ desc, qty, price, tax: 'S', acc: '2107' }] }).id).id;
    move('grn', came, { billed, lines: [{ item: 'PIPE', qty: came, cost }] });
    expect([unreceivedBills().length, priceDifferences(TODAY)]).toEqual(rest);
  });

  test('a receipt that was entered by itself can be assigned to the bill', () => {
    const [receipt, billed] = [move('grn', 10), buy('2107')];
    expect(ownersOf(stockDoc(receipt) as never).map(({ id }) => id)).toEqual([billed]);
    assignGoods(receipt, billed);
    expect([unbilledDocs('grn'), bal('2107')]).toEqual([[], 0]);
    // The receipt has its bill by now, so a second assignment, as from a page that was opened
    // earlier, must fail instead of being posted twice.
    expect(refusal(() => assignGoods(receipt, billed))).toBe('The document has changed. Open it again');
    expectSound();
  });
});

describe('goods that are invoiced before they leave', () => {
  // Runs after the outer hook has opened the company. Without these 10 pieces, worth 300, the
  // deliveries would take the stock below zero.
  beforeEach(() => {
    move('grn', 10);
  });

  test('cost reaches the profit with the delivery, which is never invoiced again', () => {
    const invoiced = sell(5);
    // The revenue of 5 × 50 = 250 stands without any cost, because nothing has left the warehouse.
    expect([awaited(invoiced), profit()]).toEqual([[5], 250]);
    const delivery = move('dn', 2, { invoiced });
    // Two pieces bring a cost of 60 to the profit: 250 - 60 = 190. The delivery doesn't wait for
    // an invoice, as it was made for one.
    expect([awaited(invoiced), profit(), unbilledDocs('dn')]).toEqual([[3], 190, []]);
    expect(refusal(() => move('dn', 4, { invoiced }))).toBe('Invoice INV-00001 has 3 of Pipe left to deliver');
    move('dn', 3, { invoiced });
    expect([awaited(invoiced), profit(), worth()]).toEqual([[], 100, [150, 150]]);
    cancelStockDoc(delivery);
    expect(awaited(invoiced)).toEqual([2]);
    expectSound();
  });

  test('an earlier delivery can be assigned to the invoice; a full credit frees it', () => {
    // Two lines of the same item have to be added up: 3 fits an invoice of 5, but 3 + 3 = 6 does
    // not, so that delivery finds no invoice.
    const lots = [3, 3].map((qty) => ({ item: 'PIPE', qty }));
    const [tooMany, delivery, invoiced] = [move('dn', 6, { lines: lots }), move('dn', 3), sell(5)];
    expect([tooMany, delivery].map((id) => ownersOf(stockDoc(id) as never).length)).toEqual([0, 1]);
    assignGoods(delivery, invoiced);
    expect(awaited(invoiced)).toEqual([2]);
    issueSale(saveSale(newCreditNoteFrom(invoiced)).id);
    // The credit note ends the wait for the last 2 pieces and also releases the assigned delivery,
    // which can be invoiced again.
    expect([awaited(invoiced), unbilledDocs('dn')]).toEqual([[], [tooMany, delivery].map(stockDoc)]);
    cancelStockDoc(delivery);
    // Only the delivery of 6 still counts: 10 - 6 = 4 pieces at 30.
    expect(worth()).toEqual([120, 120]);
    expectSound();
  });

  test('goods that got cheaper are still to be delivered, returned ones are not', () => {
    const invoiced = sell(5);
    const credit = (qty: number, price: number): unknown => {
      const note = newCreditNoteFrom(invoiced);
      return issueSale(saveSale({ ...note, lines: note.lines.map((line) => ({ ...line, qty, price })) }).id);
    };
    // Five pieces at 10 are less than the price of 50, so this is a discount and the goods are
    // still owed. Two pieces at the full 50 are a return and bring 5 down to 3.
    credit(5, 10);
    expect(awaited(invoiced)).toEqual([5]);
    credit(2, 50);
    expect(awaited(invoiced)).toEqual([3]);
  });

  test('two people cannot deliver the same invoice, nor receive the same bill', () => {
    const [invoiced, billed] = [sell(5), buy('1108')];
    const twice = (run: () => unknown): string[] => refusedAfter(run, run);
    expect(twice(() => move('dn', 5, { invoiced }))).toEqual(['delivered']);
    expect(twice(() => move('grn', 10, { billed }))).toEqual(['receipt of a bill']);
    // Cancelling a bill and receiving its goods exclude each other, as do a full credit and a
    // delivery below. These pairs are refused under another name than two equal operations.
    expect(
      refusedAfter(
        () => voidBill(billed),
        () => move('grn', 10, { billed }),
      ),
    ).toEqual(['goods']);
    expect(
      refusedAfter(
        () => issueSale(saveSale(newCreditNoteFrom(invoiced)).id),
        () => move('dn', 5, { invoiced }),
      ),
    ).toEqual(['goods']);
  });
});

describe('goods that had moved before their invoice or bill', () => {
  // Writes a group of documents as its numbers, so '1+2' is one offer of two documents and '1',
  // '2' are two offers. The id may be that of a sale or a bill.
  const offered = (id: string): string[] =>
    movedBefore((sale(id) ?? bill(id)) as never).map((documents) => documents.map(({ no }) => Number(no.slice(-5))).join('+'));

  // The order of the offers is tested too. For an invoice of 10, deliveries of 4 and 6 make one
  // offer. Of 3, 10 and 4, the exact one comes first. Of 12 and 3, the one that fits comes before
  // the one that is too large.
  test.each<[what: string, deliveries: [qty: number, more?: Partial<StockInput>][], invoiced: number, offered: string[]]>([
    ['together they hold them', [[4], [6]], 10, ['1+2']],
    ['the next month has begun', [[4], [6], [5, { date: TODAY }]], 10, ['1+2']],
    ['one of an earlier month was never invoiced', [[4, { date: '2026-06-30' }], [4], [6]], 10, ['2+3']],
    ['one of several holds them', [[3], [10], [4]], 10, ['2', '1', '3']],
    ['one has more than them', [[12], [3]], 10, ['2', '1']],
    [
      'another item, another customer, cancelled',
      [[4, { lines: [{ item: 'BOLT', qty: 4 }] }], [5, { ct: 'other' }], [0]],
      10,
      [],
    ],
  ])('deliveries are offered to their invoice: %s', (_, deliveries, qty, numbers) => {
    S.contacts.push({ id: 'other', kind: 'customer', code: 'C-002', ar: 'آخر', en: 'Other' });
    move('grn', 90, { lines: ['PIPE', 'BOLT'].map((item) => ({ item, qty: 90, cost: 30 })) });
    // A count of 0 stands for a delivery of 10 that is cancelled at once, which must not be
    // offered.
    for (const [count, more] of deliveries) count ? move('dn', count, more) : cancelStockDoc(move('dn', 10));
    expect(offered(sell(qty))).toEqual(numbers);
  });

  // `billed` is a function because the table is built before the company is opened, and the bill
  // must follow its receipts. Quantities decide, not prices: 4 + 6 fill a bill of 10 at 25 too, 4
  // + 7 are offered one by one, and 12 exceeds it.
  test.each<[what: string, receipts: number[], billed: () => string, offered: string[]]>([
    ['at another price', [4, 6], () => buy('2107', 25), ['1+2']],
    ['some of them', [4, 7], () => buy('2107'), ['1', '2']],
    ['more than them', [12], () => buy('2107'), []],
    ['on the inventory account', [10], () => buy('1108'), []],
  ])('receipts are offered to their bill: %s', (_, receipts, billed, numbers) => {
    for (const qty of receipts) move('grn', qty);
    expect(offered(billed())).toEqual(numbers);
  });

  test('an invoice takes a part of a delivery until it has a credit note', () => {
    move('grn', 20);
    const [dn, six, four, credited] = [move('dn', 10), sell(6), sell(4), sell(3)];
    const { lines, ...note } = newCreditNoteFrom(credited);
    // Credits one piece of three. Even this partial credit note bars the invoice from taking goods
    // of the delivery.
    issueSale(saveSale({ ...note, lines: lines.map((line) => ({ ...line, qty: 1 })) }).id);
    expect(refusal(() => assignGoods(dn, credited))).toBe('The document has changed. Open it again');
    // 6 + 4 use up the delivery of 10, so two invoices can share one delivery.
    for (const invoiced of [six, four]) assignGoods(dn, invoiced);
    expect([awaited(six), awaited(four), unbilledDocs('dn')]).toEqual([[], [], []]);
    expectSound();
  });
});

describe('goods that are charged by the document into which they were loaded', () => {
  /** The goods receipts or deliveries, and a draft with lines of [quantity, place of the one from which it was loaded, item]. */
  type Loaded = [qty: number, from: number, item?: string][];
  const load = (kind: 'grn' | 'dn', moved: number[], lines: Loaded, price = 30): [from: string[], draft: string] => {
    const from = moved.map((qty) => move(kind, qty));
    // A place beyond the end of `from`, such as 9, gives undefined and so makes a line that was
    // typed instead of loaded.
    const loaded = lines.map(([qty, at, item = 'PIPE']) => ({ item, desc: item, qty, price, tax: 'Z', from: from[at] }));
    if (kind === 'dn') return [from, saveSale({ ct: 'cust', date, lines: loaded.map((line) => ({ ...line, acc: '' })) }).id];
    return [from, saveBill({ ct: 'sup', date, lines: loaded.map((line) => ({ ...line, acc: '2107' })) }).id];
  };
  const left = (id: string): number => sumQty(uninvoicedLines(stockDoc(id) as StockDoc));

  // `left` is what remains to invoice of each delivery, `awaited` what the invoice has still to
  // deliver. Lines of 4 and 8 cover two deliveries of 6, as quantities are pooled among the
  // deliveries named. One line of 12 names the first alone, so 6 stay uninvoiced and 6 are
  // awaited. Bolts don't pay for pipes.
  test.each<[what: string, delivered: number[], lines: Loaded, left: number[], awaited: number[]]>([
    [
      'in full',
      [6, 6],
      [
        [6, 0],
        [6, 1],
      ],
      [0, 0],
      [],
    ],
    [
      'a piece fewer',
      [6, 6],
      [
        [6, 0],
        [5, 1],
      ],
      [0, 1],
      [],
    ],
    [
      'a piece fewer of the first',
      [6, 6, 3],
      [
        [5, 0],
        [6, 1],
        [3, 2],
      ],
      [1, 0, 0],
      [],
    ],
    [
      'in other lines',
      [6, 6],
      [
        [4, 0],
        [8, 1],
      ],
      [0, 0],
      [],
    ],
    ['in one line', [6, 6], [[12, 0]], [0, 6], [6]],
    ['without the first', [6, 6], [[6, 1]], [6, 0], []],
    [
      'and others that are still here',
      [6, 6],
      [
        [6, 0],
        [6, 1],
        [2, 9],
      ],
      [0, 0],
      [2],
    ],
    [
      'and another item in their place',
      [6, 6],
      [
        [6, 0],
        [6, 1, 'BOLT'],
      ],
      [0, 6],
      [6],
    ],
  ])('deliveries %s', (_, delivered, lines, rest, open) => {
    move('grn', 50);
    const [from, draft] = load('dn', delivered, lines);
    issueSale(draft);
    expect([from.map(left), awaited(draft)]).toEqual([rest, open]);
    expectSound();
    issueSale(saveSale(newCreditNoteFrom(draft)).id);
    // A full credit note undoes the charge: the deliveries are open again in full and the invoice
    // awaits nothing.
    expect([from.map(left), awaited(draft)]).toEqual([delivered, []]);
    expectSound();
  });

  describe('an invoice takes a part of one delivery only', () => {
    const PART = 'An invoice can take a part of one delivery only.';
    const refused = (no: string): string =>
      `${PART} Put all goods of ${no} on it, free ones at price 0, or give them their own invoice`;
    const goods = { item: 'PIPE', desc: 'Pipe', price: 30, tax: 'Z', acc: '' };
    let from: string[] = [];
    const save = (...lines: Partial<SaleLine>[]): string =>
      saveSale({ ct: 'cust', date, lines: lines.map((line) => ({ ...goods, qty: 1, ...line })) }).id;
    // The places are swapped: the first quantity charges the second delivery. Lines thus come in
    // another order than the deliveries, and the messages must not depend on that order.
    const charge = (...quantities: number[]): string => save(...quantities.map((qty, at) => ({ qty, from: from[1 - at] })));
    const chargePart = (dn: string | undefined, qty: number) =>
      issueSale(saveSale({ ct: 'cust', date, dn, lines: [{ ...goods, qty }] }).id);

    beforeEach(() => {
      move('grn', 50);
      from = [move('dn', 6), move('dn', 6)];
    });

    test('and names one that can be put on it in full', () => {
      const short = charge(5, 5);
      expect(refusal(() => issueSale(short))).toBe(refused('DN-00001'));
      // Others can charge a part of it first.
      chargePart(from[0], 4);
      // The first delivery has 2 of 6 left after the other invoice. Taking them still counts as a
      // part, so the second must be charged in full: 5 is refused, 6 is accepted.
      const rest = charge(5, 2);
      expect(refusal(() => issueSale(rest))).toBe(refused('DN-00002'));
      issueSale(charge(6, 2));
      expect(from.map(left)).toEqual([0, 0]);
      expectSound();
    });

    test('and names all of more than two, whose free pieces can be added in one line', () => {
      from.push(move('dn', 6));
      const loaded = from.map((id) => ({ qty: 5, from: id }));
      const short = save(...loaded);
      expect(refusal(() => issueSale(short))).toBe(refused('DN-00001, DN-00002, DN-00003'));
      // Three times 5 leaves 3 of 18 pieces. A single free line without a source makes up for all
      // of them.
      issueSale(save(...loaded, { qty: 3, price: 0 }));
      expect(from.map(left)).toEqual([0, 0, 0]);
      expectSound();
    });

    test('and what is typed completes the other', () => {
      // The typed line has one piece, the default, which brings the charge to 11 of 12. It
      // completes the second delivery, so just the first is charged in part.
      issueSale(save({ qty: 5, from: from[0] }, { qty: 5, from: from[1] }, { price: 0 }));
      expect(from.map(left)).toEqual([1, 0]);
      expectSound();
    });

    test('and not more than the delivery holds, without its other goods', () => {
      move('grn', 1, { lines: [{ item: 'BOLT', qty: 1, cost: 1 }] });
      const lines = ['PIPE', 'BOLT'].map((item) => ({ item, qty: 1 }));
      // The mixed delivery has two pieces but one pipe. Its bolt must not make room for the second
      // pipe.
      const invoice = save({ qty: 2, from: move('dn', 1, { lines }) }, { qty: 6, from: from[0] });
      expect(refusal(() => issueSale(invoice))).toContain('Delivery DN-00003 has 1 of Pipe left to invoice');
    });

    test('also when it has all that others have left', () => {
      for (const dn of from) chargePart(dn, 4);
      // Nothing would be left over, yet both deliveries are shared with other invoices, so this
      // one would hold a part of two.
      const rests = charge(2, 2);
      expect(refusal(() => issueSale(rests))).toBe(`${PART} Give the goods of DN-00001 their own invoice`);
    });
  });

  // `billed` tells for each receipt whether the bill took it. Unlike a delivery, a receipt is
  // taken as a whole: 11 of 12 pieces at a lower price still take both.
  test.each<[what: string, lines: Loaded, price: number, billed: boolean[]]>([
    [
      'at a higher price',
      [
        [6, 0],
        [6, 1],
      ],
      40,
      [true, true],
    ],
    [
      'at a lower price, a piece fewer',
      [
        [5, 0],
        [6, 1],
      ],
      10,
      [true, true],
    ],
    ['without the first', [[6, 1]], 30, [false, true]],
    [
      'and another item in their place',
      [
        [6, 0],
        [6, 1, 'BOLT'],
      ],
      30,
      [true, false],
    ],
  ])('receipts %s', (_, lines, price, billed) => {
    const [from, draft] = load('grn', [6, 6], lines, price);
    approveBill(draft);
    expect(from.map((id) => stockDoc(id)?.billed === draft)).toEqual(billed);
    expectSound();
    voidBill(draft);
    expect(unbilledDocs('grn')).toHaveLength(2);
    expectSound();
  });

  test('a receipt of which the bill leaves out an item is offered to it', () => {
    const both = ['PIPE', 'BOLT'].map((item) => ({ item, qty: 5, cost: 30 }));
    const [full, mixed] = [move('grn', 6), move('grn', 0, { lines: both })];
    const pipes = { item: 'PIPE', desc: 'Pipe', price: 30, tax: 'Z', acc: '2107' };
    const lines = [
      { ...pipes, qty: 6, from: full },
      { ...pipes, qty: 5, from: mixed },
    ];
    const { id } = approveBill(saveBill({ ct: 'sup', date, lines }).id);
    // The bill has the 5 pipes of this receipt but not its bolts, so approval leaves it out and it
    // waits for a decision by hand.
    expect(movedBefore(bill(id) as never)).toEqual([[stockDoc(mixed)]]);
    assignGoods(mixed, id);
    expect([movedBefore(bill(id) as never), unbilledDocs('grn')]).toEqual([[], []]);
    expectSound();
  });

  test('a bill whose pieces have all come in takes no later receipt, though it charged more for them', () => {
    const [, draft] = load(
      'grn',
      [6, 6],
      [
        [6, 0],
        [6, 1],
      ],
      40,
    );
    approveBill(draft);
    // The bill has 480 and the receipts took 360. The 120 left over is a price difference, since
    // all 12 pieces are in.
    expect(ownersOf(stockDoc(move('grn', 2)) as StockDoc)).toEqual([]);
    // It may have charged boxes.
    const [, boxes] = load('grn', [6], [[1, 0]], 400);
    approveBill(boxes);
    // One unit was billed at 400 and six pieces came for 180. Here the count can't show that all
    // is in, and the 220 left is enough for another 180.
    expect(ownersOf(stockDoc(move('grn', 6)) as StockDoc)).toMatchObject([{ id: boxes }]);
  });

  test('nobody charges what another document has charged meanwhile, nor what was cancelled', () => {
    const [receipts, bill] = load(
      'grn',
      [6, 6],
      [
        [6, 0],
        [6, 1],
      ],
    );
    const [deliveries, invoice] = load(
      'dn',
      [5, 5],
      [
        [5, 0],
        [5, 1],
      ],
    );
    const other = { ct: 'sup', date, grn: receipts[1], lines: [{ desc: 'Pipe', qty: 6, price: 30, tax: 'Z', acc: '2107' }] };
    const billed = approveBill(saveBill(other).id).id;
    cancelStockDoc(deliveries[1] as string);
    // Both drafts were loaded while their sources were free. The sources are checked again on
    // approval and issue, where one has been billed and one cancelled.
    expect([refusal(() => approveBill(bill)), refusal(() => issueSale(invoice))]).toEqual([
      'Goods receipt GRN-00002 is already billed or cancelled',
      'Delivery DN-00002 is already invoiced or cancelled',
    ]);
    voidBill(billed);
    // The same draft passes once the other bill is cancelled, so the refusal has left it intact.
    approveBill(bill);
    expect(unbilledDocs('grn')).toEqual([]);
  });
});
