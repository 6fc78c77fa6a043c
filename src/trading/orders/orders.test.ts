/*
 * Checks quotations, sales orders and purchase orders from saving to the invoices, goods receipts
 * and bills made from them. The helpers store such a document first and then call linkOrder,
 * because the link is looked up by the id of a stored document. saveOrder returns the very object
 * it puts into S.orders, so an order held in a variable shows later changes of its status and
 * links. Every test starts with a newly opened company, which is why the expected numbers begin at
 * 00001 again.
 */
import { beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { linesOfReceipt } from '../../documents/bills/bill-editor.ts';
import { S } from '../../kernel/state.ts';
import { todayISO } from '../../ledger/dates.ts';
import { approveBill, type BillInput, deleteBill, saveBill, voidBill } from '../../ledger/documents/bills.ts';
import { deleteSale, type SaleInput, saveSale } from '../../ledger/documents/sales.ts';
import { bill, sale, stockDoc } from '../../ledger/lookups.ts';
import type { Bill, Sale, StockDoc } from '../../ledger/records.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { cancelStockDoc, postStockDoc, type StockInput } from '../../ledger/stock/stock.ts';
import { openCompany, refusal, refusedAfter, TODAY } from '../../ledger/testing/testing.ts';
import { billOf, chargedAsOrdered, invoiceOf, receiptOf } from './order-conversions.ts';
import { install } from './order-links.ts';
import { restOf } from './order-rest.ts';
import { type Order, type OrderLine, type OrderStatus, orderFigures, ordState } from './orders.rules.ts';
import {
  checkFollower,
  linkOrder,
  moveOrder,
  type OrderInput,
  order,
  orderQuotation,
  saveOrder,
  setOrderStatus,
  unlinkOrder,
} from './orders.ts';

beforeAll(install);

// The second customer has terms of 30 days, which gives the invoice its due date in one test.
// Elsewhere it is the other party to which an order or a draft is moved.
beforeEach(() => {
  openCompany((d) => {
    d.contacts.push({ id: 'net30', kind: 'customer', code: 'C-002', ar: 'آجل', en: 'On credit', terms: 30 });
  });
});

/**
 * Ten pieces at 5 make 50 before VAT, the amount behind the figures expected below. Fields given
 * by a test replace these, as they are spread last.
 */
const line = (fields: Partial<OrderLine> = {}): OrderLine => ({
  item: 'PIPE',
  desc: 'Pipe',
  qty: 10,
  price: 5,
  disc: 0,
  tax: 'S',
  ...fields,
});

/**
 * The party follows the kind, since saveOrder refuses a purchase order for a customer and a
 * quotation for a supplier. A test that wants the wrong party passes ct itself. Passing an id
 * turns the call into an edit that sends all these fields again.
 */
const save = (fields: Partial<OrderInput> = {}): Order =>
  saveOrder({
    kind: 'qt',
    ct: fields.kind === 'po' ? 'sup' : 'cust',
    date: TODAY,
    valid: '',
    proj: '',
    ref: '',
    notes: '',
    lines: [line()],
    ...fields,
  });

/**
 * The sale is looked up again at the end, so the result is the stored one with its order set.
 * linkOrder reports nothing when it leaves a document unlinked, so the tests have to look at the
 * fields.
 */
const invoice = (source: Order) => {
  const { id } = saveSale(invoiceOf(source) as SaleInput);
  linkOrder(source.id, 'sale', id);
  return sale(id);
};
/**
 * The quantity replaces that of every line, so a test can receive less than was ordered. The
 * supplier is taken from the order because linkOrder ignores a receipt of another party.
 */
const receive = (source: Order, qty = 10) => {
  const seed = receiptOf(source) as StockInput;
  const receipt = postStockDoc({
    kind: 'grn',
    date: TODAY,
    wh: seed.wh ?? 'WH-01',
    ct: source.ct,
    lines: seed.lines.map((received) => ({ ...received, qty })),
  });
  linkOrder(source.id, 'stock', receipt.id);
  return receipt;
};

describe('saving', () => {
  // Each row spoils one thing in an otherwise valid order. A line without description, item and
  // price is dropped before the lines are counted, so it leads to the message about missing lines,
  // whereas the line with quantity 0 keeps its description and reaches the quantity check. The
  // unknown id is found last, after all fields have passed.
  test.each<[Partial<OrderInput>, string]>([
    [{ kind: 'xx' as 'qt' }, 'Unknown type'],
    [{ ct: '' }, 'Choose a customer'],
    [{ ct: 'sup' }, 'Choose a customer'],
    [{ kind: 'po', ct: 'cust' }, 'Choose a supplier'],
    [{ date: '' }, 'Pick the date'],
    [{ valid: '2026-07-14' }, 'The valid-until date is before the document date'],
    [{ lines: [line({ item: '', desc: '', price: 0 })] }, 'Add at least one line'],
    [{ lines: [line({ item: '', qty: 0 })] }, 'Quantity must be above zero'],
    [{ lines: [line({ price: -1 })] }, 'Price cannot be negative'],
    [{ lines: [line({ disc: 101 })] }, 'Discount must be between 0 and 100'],
    [{ id: 'gone' }, 'Not found'],
  ])('%o is refused: %s', (fields, reason) => {
    expect(refusal(() => save(fields))).toBe(reason);
  });

  // The first order has a line without a description, which saveOrder fills with the name of its
  // item. The prefix is written to the settings by the first save of this kind.
  test('numbers have no gaps, prefixes are stored, and items name their lines', () => {
    const numbers = [save({ lines: [line({ desc: '' })] }), save(), save()].map(({ id, no }) => {
      if (no === 'QT-00002') moveOrder(id, 'cancelled');
      return no;
    });
    expect(numbers).toEqual(['QT-00001', 'QT-00002', 'QT-00003']);
    expect(S.settings.prefixes['qt']).toBe('QT-');
    expect(S.orders[0]?.lines[0]?.desc).toBe('Pipe');
  });

  // Number and status survive because the input of an edit has neither, so Object.assign leaves
  // them alone. A sent quotation can still be edited, an accepted one can't.
  test('an edit keeps number and status; after acceptance it is refused', () => {
    const { id } = save();
    moveOrder(id, 'sent');
    expect(save({ id, ref: 'R1' })).toMatchObject({ no: 'QT-00001', status: 'sent', ref: 'R1' });
    moveOrder(id, 'accepted');
    expect(refusal(() => save({ id }))).toBe('A document cannot be edited after it is accepted or converted');
    expect(refusal(() => moveOrder(id, 'cancelled'))).toBe('A converted document cannot be cancelled');
  });
});

describe('what the first document after an order lacks', () => {
  const more = line({ item: 'BOLT', desc: 'Bolt', qty: 1000, price: 1 });
  const service = line({ item: '', desc: 'Fitting', qty: 1, price: 100 });
  // Saves an order for 100 pipes, 1,000 bolts and one fitting, stores a follower with the given
  // lines, links it and returns what restOf says. Before VAT the order comes to 500 + 1,000 + 100
  // = 1,600, the amount that the row with other words uses.
  const restIn = (kind: 'so' | 'po' | 'qt', follower: 'sale' | 'bill' | 'stock', made: Partial<OrderLine>[]): string => {
    const source = save({ kind, lines: [line({ qty: 100 }), more, service] });
    const lines = made.map((fields) => line({ acc: '5101', ...fields }));
    const { id } =
      follower === 'sale'
        ? saveSale({ ...invoiceOf(source), lines: lines.map((own) => ({ ...own, acc: '4101' })) } as SaleInput)
        : follower === 'bill'
          ? saveBill({ ct: 'sup', date: TODAY, lines: lines.map((own) => ({ ...own, asset: false })) } as BillInput)
          : postStockDoc({ kind: 'grn', date: TODAY, wh: 'WH-01', ct: 'sup', lines: lines.map((own) => ({ ...own, cost: 5 })) });
    linkOrder(source.id, follower, id);
    return restOf(source.id, follower);
  };
  const all = [{ qty: 100 }, more, service];

  // Quantities are compared by item and not by line, so 50 and 50 pipes at different prices cover
  // 100. A shortage of exactly 5 % is still silent: 95 of 100 and 950 of 1,000.
  test.each<[string, ...Parameters<typeof restIn>, string]>([
    ['part of an item', 'so', 'sale', [{ qty: 60 }, more, service], '40 of Pipe'],
    ['one piece', 'so', 'sale', [{ qty: 100 }, more], '1 of Fitting'],
    ['two items on a bill', 'po', 'bill', [{ qty: 60 }, service], '40 of Pipe, 1,000 of Bolt'],
    ['a receipt, which has no services', 'po', 'stock', [{ qty: 100 }, { ...more, qty: 500 }], '500 of Bolt'],
    ['everything', 'so', 'sale', all, ''],
    ['an item in two lines', 'so', 'sale', [{ qty: 50 }, { qty: 50, price: 4 }, more, service], ''],
    ['a rest of up to 5 %', 'so', 'sale', [{ qty: 95 }, { ...more, qty: 950 }, service], ''],
    ['more than ordered', 'po', 'stock', [{ qty: 120 }, more], ''],
    ['other words and items for the same amount', 'so', 'sale', [{ item: '', desc: 'As agreed', qty: 1, price: 1600 }], ''],
    ['a part of a quotation', 'qt', 'sale', [{ qty: 60 }], ''],
  ])('%s', (_, kind, follower, made, rest) => {
    const said = restIn(kind, follower, made);
    // Cuts the sentence down to its quantities: "PO-00001: 10 of Pipe aren't on this receipt. …"
    // becomes "10 of Pipe". The g flag is needed because the number in front and the words behind
    // are two separate matches.
    expect(said.replace(/^.O-00001: | (are|is)n't on this .*$/g, '')).toBe(rest);
  });

  test('a bill for received goods says nothing more', () => {
    const source = save({ kind: 'po', lines: [line({ qty: 20 })] });
    receive(source);
    expect(restOf(source.id, 'stock')).toBe(
      "PO-00001: 10 of Pipe aren't on this receipt. Enter a new order if they are still to come.",
    );
    // The bill is proposed from the 10 pieces received, not the 20 ordered, and restOf stays
    // silent about the other 10, which the receipt has already reported.
    const { id } = saveBill(billOf(order(source.id) as Order) as BillInput);
    linkOrder(source.id, 'bill', id);
    expect([order(source.id)?.bill, restOf(source.id, 'bill')]).toEqual([id, '']);
  });
});

describe('conversions', () => {
  test('a quotation becomes a sales order, whose invoice belongs to both', () => {
    const quotation = save({ ct: 'net30', ref: 'PO 7', lines: [line({ proj: 'P1' }), line({ item: '', desc: 'Delivery' })] });
    const sales = orderQuotation(quotation.id);
    expect(sales).toMatchObject({ no: 'SO-00001', status: 'draft', from: quotation.id, ref: 'PO 7', lines: quotation.lines });
    expect(refusal(() => orderQuotation(quotation.id))).toBe('QT-00001 has already been converted or closed');

    // The due date is 30 days after TODAY, from the terms of the customer. linkOrder follows
    // `from` back to the quotation and writes the invoice there too.
    const made = invoice(sales);
    expect(made).toMatchObject({ due: '2026-08-14', ref: 'PO 7', order: sales.id, lines: [{ proj: 'P1' }, { item: '' }] });
    expect([order(sales.id), order(quotation.id)]).toMatchObject([
      { status: 'invoiced', inv: made?.id },
      { status: 'ordered', inv: made?.id, so: sales.id },
    ]);
    // The same draft may be saved again, another one may not.
    checkFollower(sales, 'sale', made?.id);
    expect(refusal(() => checkFollower(sales, 'sale'))).toBe('SO-00001 has already been converted or closed');
  });

  test('another customer takes back the link of a draft, and the order can be invoiced again', () => {
    const quotation = save();
    const sales = orderQuotation(quotation.id);
    const draft = invoice(sales) as Sale;
    draft.ct = 'net30';
    unlinkOrder(draft, 'sale');
    expect([draft.order, order(sales.id), order(quotation.id)]).toEqual([
      undefined,
      expect.not.objectContaining({ inv: draft.id }),
      expect.not.objectContaining({ inv: draft.id }),
    ]);
    checkFollower(sales, 'sale');
    // The draft now belongs to net30 and the order still to cust, so linkOrder returns without
    // changing anything and the order stays a draft.
    linkOrder(sales.id, 'sale', draft.id);
    expect(sales.status).toBe('draft');

    // Moving the sales order to another customer cuts it off from its quotation, which goes back
    // to accepted and can be converted again.
    saveOrder({ ...sales, ct: 'net30' });
    expect([sales.from, quotation.so, quotation.status]).toEqual([undefined, undefined, 'accepted']);
  });

  test('an order is open again after its draft was deleted, or its bill or goods receipt cancelled', () => {
    const quotation = save();
    const sales = orderQuotation(quotation.id);
    // One source is a sales order with a quotation behind it, the other a quotation invoiced
    // directly. They reopen to different statuses, draft and accepted.
    for (const source of [sales, save()]) {
      deleteSale(invoice(source)?.id ?? '');
      expect([source.inv, order(source.from)?.inv, source.status]).toEqual([
        undefined,
        undefined,
        source === sales ? 'draft' : 'accepted',
      ]);
      expect(invoice(source)?.order).toBe(source.id);
    }

    const purchase = save({ kind: 'po' });
    cancelStockDoc(receive(purchase).id);
    // A purchase order without a receipt reopens as sent, whatever its status was before the
    // receipt.
    expect(purchase).toMatchObject({ status: 'sent' });
    const receipt = receive(purchase);
    // Both ways of taking back a bill must leave the receipt linked, so the order returns to
    // received and not to sent.
    for (const takeBack of [deleteBill, (id: string) => voidBill(approveBill(id).id)]) {
      const { id } = saveBill(billOf(purchase) as Bill);
      linkOrder(purchase.id, 'bill', id);
      takeBack(id);
      expect([purchase.status, purchase.grn, purchase.bill]).toEqual(['received', receipt.id, undefined]);
    }
    checkFollower(purchase, 'bill');
    expect(checkBooks(S)).toEqual([]);
  });

  test('the bill of a purchase order has what was received at its cost, with the VAT and the other charges of the order', () => {
    const lines = [line({ tax: 'Z' }), line({ item: '', desc: 'Freight', qty: 1, price: 3 })];
    const purchase = save({ kind: 'po', wh: 'WH-02', lines });
    expect(receiptOf(purchase)).toMatchObject({ wh: 'WH-02', memo: 'PO-00001', lines: [{ item: 'PIPE', qty: 10, cost: 5 }] });
    expect(billOf(purchase).lines?.map(({ desc, acc }) => [desc, !!acc])).toEqual([
      ['Pipe', true],
      ['Freight', false],
    ]);
    const receipt = receive(purchase, 6);
    expect(purchase).toMatchObject({ status: 'received', grn: receipt.id });
    const proposed = billOf(purchase);
    const billed = [
      { desc: 'Pipe (GRN-00001)', item: 'PIPE', qty: 6, price: 5, tax: 'Z' },
      { desc: 'Freight', acc: '', qty: 1, price: 3, tax: 'S' },
    ];
    expect(proposed).toMatchObject({ grn: receipt.id, lines: billed });
    expect(linesOfReceipt(stockDoc(receipt.id) as StockDoc)).toMatchObject(billed);
    // The freight line is proposed without an account, so the test fills one in before saving, as
    // a user would have to.
    const { id } = saveBill({
      ...proposed,
      lines: proposed.lines?.map((line) => ({ ...line, acc: line.acc || '5201' })),
    } as Bill);
    linkOrder(purchase.id, 'bill', id);
    expect([purchase.status, bill(id)?.order]).toEqual(['billed', purchase.id]);
  });

  test('delivered goods are charged as they were ordered, also part by part', () => {
    const lines = [line({ qty: 10, disc: 5, tax: 'Z' }), line({ qty: 2, price: 0 }), line({ item: '', desc: 'Delivery' })];
    const source = save({ kind: 'so', lines });
    // The first argument is the number of pipes delivered earlier, which use up the order lines
    // from the top before the new delivery is priced.
    const charged = (earlier: number, ...delivered: { item: string; qty: number }[]): unknown[] =>
      chargedAsOrdered(delivered, source, [{ item: 'PIPE', qty: earlier }]).map(({ qty, price, disc, tax }) => [
        qty,
        price,
        disc,
        tax,
      ]);
    const [paid, free] = [
      [5, 5, 'Z'],
      [0, 0, 'S'],
    ];
    expect(charged(0, { item: 'PIPE', qty: 12 })).toEqual([
      [10, ...paid],
      [2, ...free],
    ]);
    // Six of the ten paid pipes are gone, so the next seven take the remaining 4, then the 2 free
    // ones. The last piece exceeds the order and is charged like the first line.
    expect(charged(6, { item: 'PIPE', qty: 7 })).toEqual([
      [4, ...paid],
      [2, ...free],
      [1, ...paid],
    ]);
    // An item that isn't in the order keeps its own price.
    expect(chargedAsOrdered([{ item: 'BOLT', qty: 1, price: 3 }], source, [])).toEqual([{ item: 'BOLT', qty: 1, price: 3 }]);
  });

  test('two people at once: an order is converted, received and billed only once', () => {
    const [quotation, sales, purchase] = [save(), save({ kind: 'so' }), save({ kind: 'po' })];
    // Looks the order up by its id at the moment of each run instead of using the object saved
    // above.
    const again = ({ id }: Order) => order(id) as Order;
    const twice = (run: () => unknown) => refusedAfter(run, run);
    expect([
      twice(() => invoice(again(sales))),
      refusedAfter(
        () => orderQuotation(quotation.id),
        () => invoice(again(quotation)),
      ),
      twice(() => receive(again(purchase))),
    ]).toEqual([['order made twice'], ['order made twice'], ['order made twice']]);
    const elsewhere = () => save({ id: sales.id, kind: 'so', ct: 'net30' });
    expect(refusedAfter(elsewhere, () => invoice(again(sales)))).toEqual(['order of another party']);
  });
});

test('figures: expired quotations count as lost and stay open', () => {
  // setOrderStatus skips the check of moveOrder, so a new draft can get any status at once. The
  // early date allows a valid-until date that has passed by TODAY.
  const quotation = (status: OrderStatus, valid = '') => {
    const { id } = save({ date: '2026-07-01', valid });
    setOrderStatus(id, status);
  };
  expect(orderFigures(S.orders, todayISO()).winRate).toBeUndefined();
  quotation('sent', '2026-07-14');
  quotation('draft', TODAY);
  quotation('sent', '2026-07-22');
  quotation('sent', '2026-07-23');
  quotation('accepted');
  quotation('rejected');
  expect(S.orders.map((stored) => ordState(stored, TODAY))[0]).toBe('expired');
  // All but the rejected quotation are open, 5 × 57.50 with VAT = 287.50. One accepted stands
  // against one rejected and one expired, hence a third. Those valid until TODAY and 22 July are
  // expiring; 23 July is too far off.
  expect(orderFigures(S.orders, TODAY)).toMatchObject({ value: 287.5, open: 5, winRate: 1 / 3, expiring: 2 });
});
