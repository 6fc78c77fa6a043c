/*
 * Checks goods movements that several people upload at nearly the same time, and the invoices and
 * bills that belong to them. Two pages of an admin, joined in some tests by a storekeeper, a sales
 * officer or a third admin, work on their own copies of the books and exchange with one server in
 * a stated order. What arrives later is given a new cost, refused with a reason, or repeated after
 * the refusal. Most tests end by asking that the books are consistent and that stock agrees with
 * its accounts. The books are shared: items such as BOLT and NUT, made in one test, are used again
 * in later ones.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import type { Lost } from '../../src/cloud/merging/replica.rules.ts';
import { S, type User } from '../../src/kernel/state.ts';
import { bal } from '../../src/ledger/balances/balances.ts';
import { approveBill, saveBill } from '../../src/ledger/documents/bills.ts';
import { issueSale, newCreditNoteFrom, saveSale } from '../../src/ledger/documents/sales.ts';
import { bill, role, sale, stockDoc } from '../../src/ledger/lookups.ts';
import type { Bill, Contact, Sale, SaleLine, StockDoc, StockDocLine } from '../../src/ledger/records.ts';
import { checkBooks } from '../../src/ledger/rules/check-books.ts';
import { assignGoods, closeDelivery, movedBefore, undelivered } from '../../src/ledger/stock/awaited-goods.ts';
import { itemValue, postStockDoc, type StockInput, unbilledDocs } from '../../src/ledger/stock/stock.ts';
import { reconcile } from '../../src/ledger/testing/reconcile.ts';
import { followAgain } from '../../src/trading/orders/order-again.ts';
import { linkOrder, saveOrder } from '../../src/trading/orders/orders.ts';
import { posSell } from '../../src/trading/till/till.ts';
import { pickAgain } from '../../src/warehouse/tracking/pick-again.ts';
import { slotBal } from '../../src/warehouse/tracking/slots.ts';
import { install } from '../../src/warehouse/tracking/tracking.ts';
import { SyncedPage } from '../testing/synced-page.ts';
import { demo } from '../testing/testing.ts';

install();
const server = await demo();
/**
 * All documents bear one date, so it's the order of the uploads and not the calendar that decides
 * which movement comes first.
 */
const date = '2026-07-01';

/**
 * The user is put together from the role and the name that the server signs in for it, without
 * asking the server for the rest of the profile.
 */
const open = async (role: string): Promise<SyncedPage> =>
  new SyncedPage(await server.as(role), { id: role, username: server.signIn(role).username } as User).load();
const [mine, theirs] = [await open('admin'), await open('admin')];
/**
 * The pages go strictly one after another. The order of the arguments is thus part of each test:
 * the page named first wins, and a page named again at the end fetches what the others uploaded.
 */
const exchange = async (...pages: SyncedPage[]): Promise<void> => {
  for (const page of pages) await page.exchange();
};

mine.work(() => {
  S.contacts.push(
    { id: 'cust', kind: 'customer', code: 'C-900', ar: 'عميل', en: 'Customer' } as Contact,
    { id: 'sup', kind: 'supplier', code: 'S-900', ar: 'مورد', en: 'Supplier' } as Contact,
  );
  // The second warehouse is the target of the transfers that post makes.
  S.warehouses.push({ id: 'WH-02', code: 'WH-02', ar: 'الفرع', en: 'Branch', active: true });
});

/**
 * Moves the newest item of the books, so a test has to add its item last. A transfer names the
 * second warehouse in place of a contact, and a movement without a cost leaves the value to be
 * worked out.
 */
const post = (kind: StockInput['kind'], qty: number, cost?: number): StockDoc =>
  postStockDoc({
    kind,
    date,
    wh: 'WH-01',
    ...(kind === 'trn' ? { wh2: 'WH-02' } : { ct: kind === 'grn' ? 'sup' : 'cust' }),
    lines: [{ item: S.items.at(-1)?.id ?? '', qty, cost }],
  });
const receive = (qty: number, cost: number) => () => post('grn', qty, cost);
const deliver = (qty: number) => () => post('dn', qty);

/** Ten pieces at 5.00 and ten at 7.00 are in stock. */
test.each<[what: string, costing: 'fifo' | 'avg', one: () => StockDoc, other: () => StockDoc, value: number, left: number]>([
  ['deliver the oldest pieces', 'fifo', deliver(10), deliver(8), 56, 14],
  ['deliver all that is left', 'fifo', deliver(12), deliver(8), 56, 0],
  ['deliver all that is left', 'avg', deliver(13), deliver(7), 42, 0],
  ['receive and deliver', 'avg', receive(20, 10), deliver(10), 80, 240],
  ['receive and move to the branch', 'avg', receive(20, 10), () => post('trn', 10), 80, 320],
])('two people %s at the same moment (%s)', async (_, costing, one, other, value, left) => {
  mine.work(() => {
    S.settings.costing = costing;
    // The number of items makes a fresh id for each row, so no row inherits stock or layers of
    // cost from the one before.
    const id = `I${S.items.length}`;
    S.items.push({ id, code: id, ar: id, en: id, type: 'stock', cat: 'GEN' });
    post('grn', 10, 5);
    post('grn', 10, 7);
  });
  await exchange(mine, theirs);
  // Both pages cost their movement from the same 20 pieces worth 120. By FIFO, deliveries of 10
  // and 8 would each start with the pieces at 5. Once the 10 are accepted, the 8 must cost 7 each,
  // which is 56, and 2 × 7 = 14 remain.
  mine.work(one);
  const { id } = theirs.work(other);
  await exchange(mine, theirs, mine);
  // The value is read from the other page after the exchange, so it's the accepted one. On average
  // cost, receiving 20 at 10 makes 320 for 40 pieces: the 10 that leave cost 80, not the 60 their
  // page had worked out. A transfer costs 80 too, but the item keeps its 320.
  const found = mine.work(() => [stockDoc(id)?.lines[0]?.value, itemValue(S.items.at(-1)?.id ?? '')]);
  expect([mine.lost, theirs.lost, found]).toEqual([[], [], [value, left]]);
  expect(mine.work(() => [checkBooks(S), reconcile(date)])).toEqual([[], {}]);
  // The page that uploaded second has to take over the new cost as well, so the two copies are
  // compared in full.
  expect(theirs.books).toEqual(mine.books);
});

test('of two tills that empty one bin, the second takes the rest from the next bin, and its invoice stays', async () => {
  const cart = [{ item: 'BOLT', desc: 'Bolt', qty: 3, price: 1, disc: 0, tax: 'S', acc: '4101' }];
  const sell = () => posSell({ cart, ct: '', pay: 'cash', disc: 0 });
  mine.work(() => {
    S.items.push({ id: 'BOLT', code: 'BOLT', ar: 'برغي', en: 'Bolt', type: 'stock', cat: 'GEN' });
    S.bins = ['A-1', 'A-2'].map((code) => ({ id: code, wh: 'WH-01', code }));
    // Four bolts lie in each of two bins. Either sale of three fits into the first bin, but not
    // both.
    const lines = ['A-1', 'A-2'].map((bin) => ({ item: 'BOLT', qty: 4, cost: 1, bin }));
    postStockDoc({ kind: 'grn', date, wh: 'WH-01', ct: 'sup', lines });
  });
  await exchange(mine, theirs);
  mine.work(sell);
  // The copy is taken before the exchange, while the invoice is as the customer received it.
  const printed = structuredClone(theirs.work(sell));
  await exchange(mine, theirs);
  const [lost] = theirs.lost.splice(0);
  // The first till left one bolt in A-1 and the second wants three from there, so two are short.
  // The delivery is what was lost.
  expect(lost?.reason?.en).toBe('Insufficient stock of Bolt in bin A-1: short by 2');
  const delivery = theirs.work(() => lost && pickAgain(lost));
  // The repeated delivery takes one bolt from A-1 and two from A-2. The invoice may differ from
  // the printed one in nothing but the delivery it points to.
  expect(theirs.books.sales.at(-1)).toEqual({ ...printed, dn: delivery?.id });
  await exchange(theirs, mine);
  expect([mine.lost, theirs.lost, mine.work(() => slotBal('BOLT').map(({ bin, qty }) => [bin, qty]))]).toEqual([
    [],
    [],
    [
      ['A-1', 0],
      ['A-2', 2],
    ],
  ]);
  // Repeating the same loss once more, now on the other page, gives no second delivery.
  expect(mine.work(() => [checkBooks(S), reconcile(date), pickAgain(lost as Lost)])).toEqual([[], {}, undefined]);
});

test.each(['the bill', 'the receipt'])(
  'of a purchase order that is received and billed at once, %s is posted again after the other',
  async (later) => {
    const awaited = () => bal(role('grni'));
    // Earlier tests may have left something on this account, so the test compares with the balance
    // before it instead of zero.
    const before = mine.work(awaited);
    const source = mine.work(() => {
      const lines = [{ item: 'BOLT', desc: 'Bolt', qty: 10, price: 2, disc: 0, tax: 'S', acc: '', proj: '' }];
      return saveOrder({ kind: 'po', ct: 'sup', wh: 'WH-01', date, valid: '', proj: '', ref: '', notes: '', lines }).id;
    });
    await exchange(mine, theirs);
    // The receipt is linked to the order after it is posted, because its id is known only then.
    // The bill below is linked between saving and approving.
    const receive = () => {
      const lines = [{ item: 'BOLT', qty: 10, cost: 2 }];
      linkOrder(source, 'stock', postStockDoc({ kind: 'grn', date, wh: 'WH-01', ct: 'sup', lines }).id);
    };
    const invoice = () => {
      const lines = [{ item: 'BOLT', desc: 'Bolt', qty: 10, price: 2, disc: 0, tax: 'S', acc: role('grni') }];
      const { id } = saveBill({ ct: 'sup', date, supRef: later, lines });
      linkOrder(source, 'bill', id);
      approveBill(id);
    };
    const isBill = later === 'the bill';
    // The page mine uploads first, so it gets the document that is not under test, and theirs gets
    // the one that will be refused.
    mine.work(isBill ? receive : invoice);
    theirs.work(isBill ? invoice : receive);
    await exchange(mine, theirs);
    const [lost] = theirs.lost.splice(0);
    // By now this page has the other document. Repeating the work there lets the second document
    // find the first through their common order.
    theirs.work(() => lost && followAgain(lost));
    await exchange(theirs, mine);
    const { bills, stockDocs } = mine.books;
    // In either order the receipt must end up pointing to the bill, although each was made without
    // knowing of the other.
    expect([mine.lost, theirs.lost, stockDocs.at(-1)?.billed]).toEqual([[], [], bills.at(-1)?.id]);
    // The receipt and the bill both put 10 × 2 = 20 on the account of awaited goods, on opposite
    // sides, so it returns to where it was.
    expect(mine.work(() => [checkBooks(S), reconcile(date), awaited()])).toEqual([[], {}, before]);
  },
);

test('a storekeeper receives what is billed and delivers what is invoiced; of two deliveries at once the second is refused', async () => {
  const store = await open('store');
  const [billed, invoiced] = mine.work(() => {
    S.items.push({ id: 'NUT', code: 'NUT', ar: 'صامولة', en: 'Nut', type: 'stock', cat: 'GEN' });
    const goods = { item: 'NUT', desc: 'Nut', qty: 10, disc: 0, tax: 'S' };
    return [
      approveBill(saveBill({ ct: 'sup', date, lines: [{ ...goods, price: 2, acc: '1108' }] }).id).id,
      issueSale(saveSale({ ct: 'cust', date, lines: [{ ...goods, price: 3, acc: '' }] }).id).id,
    ];
  });
  await exchange(mine, store, theirs);
  // The input is spread last, so a call can replace the warehouse or the lines as well as add the
  // bill or invoice that the goods belong to.
  const move = (input: Pick<StockInput, 'kind' | 'ct'> & Partial<StockInput>) => () =>
    postStockDoc({ date, wh: 'WH-01', lines: [{ item: 'NUT', qty: 10, cost: 2 }], ...input });
  store.work(move({ kind: 'grn', ct: 'sup', billed }));
  // Ten more nuts without a bill. With 20 in stock there is enough for two deliveries, so the
  // second one can be refused only because of the invoice.
  store.work(move({ kind: 'grn', ct: 'sup' }));
  await exchange(store, theirs);
  store.work(move({ kind: 'dn', ct: 'cust', invoiced }));
  theirs.work(move({ kind: 'dn', ct: 'cust', invoiced }));
  await exchange(store, theirs, store, mine);
  expect([store.lost, theirs.lost.splice(0).map(({ reason }) => reason?.en)]).toEqual([
    [],
    [expect.stringMatching(/^The goods of invoice INV-\d+ are already delivered$/)],
  ]);
  // Of the 20 nuts at 2 only one delivery of ten has left, which leaves 20 in value.
  expect(mine.work(() => [itemValue('NUT'), checkBooks(S), reconcile(date)])).toEqual([20, [], {}]);
});

test.each([
  ['an invoice from another system', 'VALVE', { opening: true, ref: 'V-7' }],
  ['a paid invoice, credited on another one', 'TAP', { opening: false }],
])('goods of %s come back at their present cost, as far as the credit note goes', async (_, goods, kind) => {
  await server.withoutApprovals();
  const page = await open('admin');
  const move = (input: Pick<StockInput, 'kind' | 'lines'> & Partial<StockInput>): StockDoc =>
    postStockDoc({ date, wh: 'WH-01', ...input });
  const note = page.work(() => {
    S.items.push({ id: goods, code: goods, ar: 'صمام', en: 'Valve', type: 'stock', cat: 'GEN', track: 'serial' });
    // Two valves at 5 put 10 into stock and set the present cost that returned pieces should get.
    move({ kind: 'grn', ct: 'sup', lines: [{ item: goods, qty: 2, cost: 5, sns: ['V1', 'V2'] }] });
    // The invoice has no item, so it can't tell which goods had left or at what cost. The credit
    // note below replaces its line by two valves, and that is what limits the return.
    const line = { item: '', desc: 'x', qty: 1, price: 100, disc: 0, tax: 'O', acc: kind.opening ? role('opening') : '' };
    const { id } = issueSale(saveSale({ ct: 'cust', date, ...kind, lines: [line] }).id);
    const lines = [{ item: goods, desc: 'Valve', qty: 2, price: 9, disc: 0, tax: 'S', acc: '' }];
    return issueSale(saveSale({ ...newCreditNoteFrom(id), lines }).id);
  });
  await exchange(page);
  const bringBack = (sn: string): StockDoc =>
    move({ kind: 'adj', creditNote: note.id, lines: [{ item: goods, qty: 1, sns: [sn] }] });
  page.work(() => {
    // The returned piece is then changed to 900 in the line, the total, the movement and both
    // sides of the entry, so that the upload agrees with itself.
    const { lines, je, id } = bringBack('V3');
    const dear = { value: 900 };
    Object.assign(lines[0] as object, dear, { cost: 900 });
    Object.assign(S.stockDocs.find((d) => d.id === id) as object, { total: 900 });
    Object.assign(S.moves.at(-1) as object, dear);
    for (const line of S.entries.find((entry) => entry.id === je)?.lines ?? [])
      Object.assign(line, line.dr ? { dr: 900 } : { cr: 900 });
  });
  await exchange(page);
  // 15 is 2 × 5 plus 5 for the returned valve: its value is worked out from the present cost and
  // not taken from the page.
  expect([page.lost, page.work(() => itemValue(goods))]).toEqual([[], 15]);
  // Two people bring the last one back.
  const other = await open('admin');
  page.work(() => bringBack('V4'));
  // V3 and V4 use up the two pieces of the credit note, so V5 is one too many. Giving the document
  // another nth than the one on the first page doesn't get it accepted.
  other.work(() => Object.assign(bringBack('V5'), { nth: 7 }));
  await exchange(page, other);
  expect(other.lost.splice(0).map(({ reason }) => reason?.en)).toEqual([
    expect.stringMatching(/^The goods of credit note CN-\d+ are already back in stock$/),
  ]);
  // Four valves at 5 are in stock: two received and two brought back.
  expect(other.work(() => [itemValue(goods), checkBooks(S)])).toEqual([20, []]);
});

test('only an adjustment brings goods back, and only those that had left with its credit note', async () => {
  await server.withoutApprovals();
  const page = await open('admin');
  // The quantity follows from the serial numbers, so the two can't disagree.
  const lines = (...sns: string[]) => [{ item: 'PUMP', qty: sns.length, cost: 5, sns }];
  const move = (input: Pick<StockInput, 'kind' | 'lines'> & Partial<StockInput>): StockDoc =>
    postStockDoc({ date, wh: 'WH-01', ...input });
  const creditNote = page.work(() => {
    S.items.push({ id: 'PUMP', code: 'PUMP', ar: 'مضخة', en: 'Pump', type: 'stock', cat: 'GEN', track: 'serial' });
    S.contacts.push({ id: 'other', kind: 'customer', code: 'C-901', ar: 'آخر', en: 'Other' } as Contact);
    move({ kind: 'grn', ct: 'sup', lines: lines('S1', 'S2', 'S3') });
    // S3 leaves with another customer's delivery. It is out of stock like S1 and S2, but not
    // through the credit note of this test.
    move({ kind: 'dn', ct: 'other', lines: lines('S3') });
    const { id: dn } = move({ kind: 'dn', ct: 'cust', lines: lines('S1', 'S2') });
    const sold = { item: 'PUMP', desc: 'Pump', qty: 2, price: 9, disc: 0, tax: 'S', acc: '' };
    const invoice = issueSale(saveSale({ ct: 'cust', date, dn, lines: [sold] }).id);
    return issueSale(saveSale(newCreditNoteFrom(invoice.id)).id).id;
  });
  await exchange(page);
  // Posts a proper return of S1 first and then changes the line and its movement alike, so the two
  // still match and the changed field is the one thing wrong.
  const bringBack = (changed: Partial<StockDocLine>) => (): void => {
    const [line] = move({ kind: 'adj', creditNote, lines: lines('S1') }).lines;
    for (const record of [line, S.moves.at(-1)]) Object.assign(record as object, changed);
  };
  // In turn: a piece that left with another delivery, a return that names no delivery, and a
  // transfer that claims the credit note.
  const refused = [
    bringBack({ sns: ['S3'] }),
    bringBack({ dn: '' }),
    () => Object.assign(move({ kind: 'trn', wh2: 'WH-02', lines: [{ item: 'BOLT', qty: 1 }] }), { creditNote }),
  ];
  // Each is exchanged by itself, so that it is judged alone and its loss is taken back before the
  // next one posts S1 again.
  for (const work of refused) {
    page.work(work);
    await exchange(page);
    expect(page.lost.splice(0)).toHaveLength(1);
  }
  // The same return without a change is accepted, which shows that the refusals came from the
  // changes.
  page.work(bringBack({}));
  await exchange(page);
  expect([page.lost, page.work(() => checkBooks(S))]).toEqual([[], []]);
});

test('two people invoice a part of one delivery each at the same moment; a third finds nothing left', async () => {
  await exchange(mine, theirs);
  const last = await open('admin');
  // Five nuts are received and delivered in one go, so the delivery doesn't depend on stock that
  // other tests left.
  const dn = mine.work(() => {
    const lines = [{ item: 'NUT', qty: 5, cost: 1 }];
    postStockDoc({ kind: 'grn', date, wh: 'WH-01', ct: 'sup', lines });
    return postStockDoc({ kind: 'dn', date, wh: 'WH-01', ct: 'cust', lines }).id;
  });
  await exchange(mine, theirs, last);
  const invoice = (qty: number) => (): void => {
    issueSale(
      saveSale({ ct: 'cust', date, dn, lines: [{ item: 'NUT', desc: 'Nut', qty, price: 9, disc: 0, tax: 'S', acc: '' }] }).id,
    );
  };
  // Three and two pieces make up the five delivered. The third invoice wants one more, and its
  // page can't know yet that nothing is left.
  mine.work(invoice(3));
  theirs.work(invoice(2));
  last.work(invoice(1));
  const store = await open('store');
  await exchange(mine, store);
  // At this moment two of the five pieces still have no invoice.
  store.work(() => closeDelivery(dn));
  await exchange(store);
  // Who can't invoice the rest can't give it up.
  expect(store.lost.splice(0)).toHaveLength(1);
  await exchange(theirs, last, mine);
  expect([mine.lost, theirs.lost, last.lost.map(({ reason }) => reason?.en)]).toEqual([
    [],
    [],
    [expect.stringMatching(/^The goods of delivery DN-\d+ are already invoiced/)],
  ]);
  // The two invoices together have used up the delivery, so it's no longer offered for billing.
  expect(mine.work(() => [unbilledDocs('dn').some(({ id }) => id === dn), checkBooks(S)])).toEqual([false, []]);
});

describe('goods that had moved before their invoice or bill', () => {
  const goods = (qty: number, price: number, acc = '') => [{ item: 'CAP', desc: 'Cap', qty, price, disc: 0, tax: 'S', acc }];
  const invoice = (qty: number): string => issueSale(saveSale({ ct: 'cust', date, lines: goods(qty, 9) }).id).id;
  // The reference is made from quantity and price, which keeps bills of different goods apart. The
  // goods go to the account of awaited goods, where the receipts have already put their value.
  const buy = (qty: number, price: number): string =>
    approveBill(saveBill({ ct: 'sup', date, supRef: `${qty} at ${price}`, lines: goods(qty, price, role('grni')) }).id).id;
  const move = (kind: 'dn' | 'grn', qty: number): string => {
    const ct = kind === 'dn' ? 'cust' : 'sup';
    return postStockDoc({ kind, date, wh: 'WH-01', ct, lines: [{ item: 'CAP', qty, cost: 2 }] }).id;
  };
  // Links all the documents to one invoice or bill within a single piece of work, so they are
  // uploaded together.
  const link =
    (owner: string, ...documents: string[]) =>
    (): void => {
      for (const id of documents) assignGoods(id, owner);
    };
  // Empties the list of losses while reading it. A loss without a reason of its own gives
  // undefined, which still counts as a refusal.
  const reasons = (page: SyncedPage): (string | undefined)[] => page.lost.splice(0).map(({ reason }) => reason?.en);
  // Counts the pieces that each invoice still waits for, in the books of the page mine.
  const awaited = (...ids: string[]): number[] =>
    mine.work(() => ids.map((id) => undelivered(sale(id) as Sale).reduce((total, { qty }) => total + qty, 0)));

  // Both pages first catch up with the test before. The item is added just once because the books
  // are shared, but each test gets another 100 caps, so that no delivery fails for want of stock.
  beforeEach(async () => {
    await server.withoutApprovals();
    await exchange(mine, theirs);
    mine.work(() => {
      if (!S.items.some(({ id }) => id === 'CAP'))
        S.items.push({ id: 'CAP', code: 'CAP', ar: 'غطاء', en: 'Cap', type: 'stock', cat: 'GEN' });
      postStockDoc({ kind: 'adj', date, wh: 'WH-01', lines: [{ item: 'CAP', qty: 100, cost: 2 }] });
    });
  });

  test('sales officers link them; one delivery goes to one invoice, and one invoice gets its goods once', async () => {
    const officer = await open('sales');
    const [one, other, first, second] = mine.work(() => [invoice(10), invoice(10), move('dn', 10), move('dn', 10)]);
    await exchange(mine, theirs, officer);
    officer.work(link(one, first));
    theirs.work(link(other, first));
    await exchange(officer, theirs);
    // Somebody else has changed the delivery at the same moment.
    expect([officer.lost, reasons(theirs)]).toEqual([[], [undefined]]);
    // After its refusal this page links the other invoice to the second delivery. The page mine
    // has not exchanged meanwhile, so to it that delivery still looks free for the first invoice.
    theirs.work(link(other, second));
    mine.work(link(one, second));
    await exchange(theirs, mine);
    expect([theirs.lost, reasons(mine), awaited(one, other)]).toEqual([[], [undefined], [0, 0]]);
  });

  test('two invoices take a part each of one delivery, also at the same moment, but not the same pieces', async () => {
    // The parts of 6 and 4 use up the delivery of 10 exactly, which leaves nothing for the invoice
    // over 3.
    const [six, four, three, dn] = mine.work(() => [invoice(6), invoice(4), invoice(3), move('dn', 10)]);
    const [officer, last] = [await open('sales'), await open('admin')];
    await exchange(mine, officer, last);
    mine.work(link(six, dn));
    officer.work(link(four, dn));
    last.work(link(three, dn));
    await exchange(mine, officer, last, mine);
    expect([mine.lost, officer.lost, reasons(last)]).toEqual([
      [],
      [],
      [expect.stringMatching(/^The goods of delivery DN-\d+ are already invoiced/)],
    ]);
    // The refused invoice still waits for its three pieces, while the other two have theirs.
    expect(awaited(six, four, three)).toEqual([0, 0, 3]);
    expect(mine.work(() => [checkBooks(S), reconcile(date)])).toEqual([[], {}]);
  });

  test('a part can not be taken by an invoice that gets a credit note or another delivery at the same moment', async () => {
    // The delivery of 20 has room for both invoices, 6 and 4 pieces, so a lack of goods can't be
    // the reason for either refusal.
    const [credited, delivered, dn, own] = mine.work(() => [invoice(6), invoice(4), move('dn', 20), move('dn', 4)]);
    await exchange(mine, theirs);
    theirs.work(() => {
      const note = newCreditNoteFrom(credited);
      issueSale(saveSale({ ...note, lines: goods(1, 9) }).id);
      assignGoods(own, delivered);
    });
    // Two separate pieces of work, so that each is refused for its own reason: one invoice has a
    // credit note by now, the other has its goods.
    mine.work(link(credited, dn));
    mine.work(link(delivered, dn));
    await exchange(theirs, mine);
    expect([theirs.lost, reasons(mine)]).toEqual([
      [],
      [
        expect.stringMatching(/^Invoice INV-\d+ has a credit note, so it can't be linked to a part of a delivery$/),
        expect.stringMatching(/^The goods of invoice INV-\d+ are already delivered$/),
      ],
    ]);
    expect(mine.work(() => [checkBooks(S), reconcile(date)])).toEqual([[], {}]);
  });

  test('a cheaper bill takes all receipts of its goods in one go', async () => {
    // The bill is 20 × 1.5 = 30, while its receipts of 9, 9, 1 and 1 pieces were booked at 2 each,
    // which makes 40.
    const [billed, receipts] = mine.work(() => [buy(20, 1.5), [9, 9, 1, 1].map((qty) => move('grn', qty))]);
    const found = mine.work(() => movedBefore(bill(billed) as Bill).map((documents) => documents.map(({ id }) => id)));
    // The four receipts are proposed as one group, in the order in which they were made.
    expect(found).toEqual([receipts]);
    mine.work(link(billed, ...receipts));
    await exchange(mine);
    // The difference of 10 between bill and receipts must not stay behind: the stock and its
    // accounts still have to agree.
    expect([mine.lost, mine.work(() => [checkBooks(S), reconcile(date)])]).toEqual([[], [[], {}]]);
  });

  test('credit notes of the former release copy from their invoice where its goods were loaded', async () => {
    // Makes one line per delivery, which names the delivery in from and its own position in of.
    const lines = (qty: number, moved: string[]): SaleLine[] =>
      moved.flatMap((from, of) => goods(qty, 9).map((line) => ({ ...line, of, from })));
    const [moved, invoiced] = mine.work(() => {
      const moved = [move('dn', 6), move('dn', 6)];
      return [moved, issueSale(saveSale({ ct: 'cust', date, lines: lines(6, moved) }).id).id];
    });
    await exchange(mine);
    // The credit note repeats the deliveries that the invoice has already charged. It takes one
    // piece back from each and must not be mistaken for a second charge.
    mine.work(() => issueSale(saveSale({ ...newCreditNoteFrom(invoiced), lines: lines(1, moved) }).id));
    await exchange(mine);
    expect([reasons(mine), mine.work(() => checkBooks(S))]).toEqual([[], []]);
  });

  test('of two people who charge what they have loaded from the same documents, the second is told', async () => {
    const linesFrom = (moved: string[], acc = ''): SaleLine[] =>
      moved.map((from) => ({ desc: 'Cap', item: 'CAP', qty: 6, price: 3, tax: 'S', acc, from }));
    // Three pairs of a delivery and a receipt. Each page will charge two of them, and the middle
    // pair is in both choices.
    const moved = mine.work(() => [1, 2, 3].map(() => ({ dn: move('dn', 6), grn: move('grn', 6) })));
    const charge = (page: SyncedPage, loaded: typeof moved): void => {
      const [deliveries, receipts] = [loaded.map(({ dn }) => dn), loaded.map(({ grn }) => grn)];
      // The invoice and the bill are separate pieces of work, so each can be lost without the
      // other.
      page.work(() => issueSale(saveSale({ ct: 'cust', date, lines: linesFrom(deliveries) }).id));
      page.work(() => approveBill(saveBill({ ct: 'sup', date, lines: linesFrom(receipts, role('grni')) }).id));
    };
    await exchange(mine, theirs);
    charge(mine, moved.slice(0, 2));
    charge(theirs, moved.slice(1));
    await exchange(mine, theirs);
    // Both documents of the second page are refused whole, although only one of the two sources in
    // each had been charged before.
    expect([mine.lost, reasons(theirs)]).toEqual([[], [undefined, undefined]]);
    expect(mine.work(() => [checkBooks(S), reconcile(date)])).toEqual([[], {}]);
  });
});
