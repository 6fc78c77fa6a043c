/*
 * Runs sales through posSell and the cart functions, then checks what they leave in the invoices,
 * deliveries, receipts, stock and ledger. Each test starts with a newly opened company that has
 * received ten pipes and ten bolts. POS is shared state that opening a company does not set here,
 * so tests that use the cart fill it themselves. The expected amounts include VAT of 15%, which
 * makes a piece at the default price of 50 cost 57.50. An empty list from checkBooks means that
 * the books agree.
 */
import { beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { keep } from '../../kernel/atomic.ts';
import { setClock } from '../../kernel/clock.ts';
import { CO_ID, S } from '../../kernel/state.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { issueSale, newCreditNoteFrom, saveSale } from '../../ledger/documents/sales.ts';
import { cancelVoucher, postVoucher } from '../../ledger/documents/vouchers.ts';
import { role, stockDoc } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import { consumerPrice, docTotals, lineCalc, pieceWithVat } from '../../ledger/posting/lines.ts';
import type { Item, Sale } from '../../ledger/records.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { undelivered } from '../../ledger/stock/awaited-goods.ts';
import { itemQty, itemValue, postStockDoc } from '../../ledger/stock/stock.ts';
import { openCompany, refusal, refusedAfter, TODAY } from '../../ledger/testing/testing.ts';
import { cntRows } from '../../warehouse/counts/count-rows.ts';
import { addScan, createCount, finishCount } from '../../warehouse/counts/counts.ts';
import { install } from '../../warehouse/tracking/tracking.ts';
import { savePriceList } from '../prices/price-lists.ts';
import { type CartLine, paymentOf, readyAmounts, soldLines } from './till.rules.ts';
import { posSell, type TillSale } from './till.ts';
import { addToCart, addUnit, nextCustomer, POS, setQuantity, takeBackSale, tillSale } from './till-cart.ts';
import { dayReport } from './till-report.ts';

beforeAll(install);

/**
 * The currency is a parameter because the number of decimals changes the rounding. CUT is a
 * service: it has no stock, so its sales need no delivery.
 */
const open = (currency = 'SAR'): void => {
  openCompany((d) => {
    d.settings.currency = currency;
    d.items.push({ id: 'CUT', code: 'CUT', ar: 'قص', en: 'Cutting', type: 'service', price: 10 });
  });
  // Ten of each at a cost of 4 is the stock on which the quantities below depend, such as the
  // refusal of 11 pipes.
  const lines = ['PIPE', 'BOLT'].map((item) => ({ item, qty: 10, cost: 4 }));
  postStockDoc({ kind: 'grn', date: TODAY, wh: 'WH-01', ct: 'sup', lines });
};
beforeEach(() => open());

/**
 * The price is without VAT.
 */
const line = (item: string, qty = 1, price = 50): CartLine => ({ item, desc: item, qty, price, disc: 0, tax: 'S', acc: '' });
/**
 * Goes straight to posSell without the shared cart. The default is one pipe for cash to an unnamed
 * customer, 57.50 in all.
 */
const sell = (fields: Partial<TillSale> = {}): Sale => posSell({ cart: [line('PIPE')], ct: '', pay: 'cash', disc: 0, ...fields });

describe('a sale', () => {
  test('delivers, invoices and receives, for one walk-in customer', () => {
    // Two pipes at 57.50 and one cut at 11.50 make 126.50. Less 10% that is 113.85, so 130 in cash
    // gives 16.15 back.
    const invoice = sell({ cart: [line('PIPE', 2), line('CUT', 1, 10)], cash: 130, disc: 10 });
    expect(invoice).toMatchObject({ no: 'INV-00001', status: 'issued', ref: 'POS', lines: [{ disc: 10 }, { disc: 10 }] });
    expect(invoice.posPay).toEqual({ cash: 113.85, card: 0, recv: 130, change: 16.15, by: '' });
    // The delivery leaves out the service, and a sale of services alone has no delivery at all.
    expect(stockDoc(invoice.dn)).toMatchObject({ invoiced: invoice.id, lines: [{ item: 'PIPE', qty: 2 }] });
    expect(sell({ cart: [line('CUT')] }).dn).toBe('');
    // Both sales were without a name, yet there is one walk-in contact: the second sale finds the
    // one created by the first.
    expect(S.contacts.filter(({ walkin }) => walkin).map(({ code }) => code)).toEqual(['C-002']);
    expect(S.vouchers.map(({ pos, amount, alloc }) => [pos, amount, alloc?.length])).toEqual([
      ['cash', 113.85, 1],
      ['cash', 57.5, 1],
    ]);
    expect(checkBooks(S)).toEqual([]);
  });

  // Each row changes one thing in a sale of 57.50 that would otherwise pass. NaN counts as too
  // little cash because isShort negates a comparison that is false for NaN. Cash of 57.50 in a
  // split leaves nothing for the card, so it is refused like a split without cash.
  test.each<[string, Partial<TillSale>, string]>([
    ['nothing in the cart', { cart: [] }, 'The cart is empty'],
    ['too little cash', { cash: 50 }, 'Cash received is less than the total'],
    ['no number', { cash: Number.NaN }, 'Cash received is less than the total'],
    ['split without cash', { pay: 'split' }, 'Enter the cash part; the rest goes on card'],
    ['split without card', { pay: 'split', cash: 57.5 }, 'Enter the cash part; the rest goes on card'],
    ['too little stock', { cart: [line('PIPE', 11)] }, 'Not enough stock: Pipe (available 10)'],
    ['all for free', { disc: 100 }, 'Document total must be greater than zero'],
  ])('with %s is refused', (_, fields, reason) => {
    expect(refusal(() => sell(fields))).toBe(reason);
  });

  test('leaves nothing behind when a late step is refused', () => {
    // The revenue account exists, so posAccs returns it instead of falling back to the bank. The
    // payment has to be a split: the card part of 37.50 is what brings this account into use.
    keep(S.settings).pos = { card: role('sales_rev') };
    expect(refusal(() => sell({ pay: 'split', cash: 20 }))).toBe('Choose a cash or bank account');
    (S.items[0] as Item).track = 'serial';
    expect(refusal(() => sell())).toMatch('serial');
  });

  test('of goods with lots takes those that have not expired', () => {
    (S.items[0] as Item).track = 'lot';
    // The pipes received at the start have no lot. They are removed, so that the two lots below
    // are all there is.
    keep(S.moves).splice(0);
    const lines = [
      { item: 'PIPE', qty: 5, cost: 4, lot: 'OLD', exp: '2020-01-01' },
      { item: 'PIPE', qty: 4, cost: 4, lot: 'NEW', exp: '2099-01-01' },
    ];
    postStockDoc({ kind: 'grn', date: TODAY, wh: 'WH-01', ct: 'sup', lines });
    // Nine are on hand but five have expired, so four can be sold. Permission to sell more than
    // the stock does not change this: the fifth pipe is refused either way.
    for (const neg of [false, true]) {
      keep(S.settings).pos = { neg };
      expect(refusal(() => sell({ cart: [line('PIPE', 5)] }))).toBe('Not enough stock: Pipe (available 4, expired 5)');
    }
    expect(stockDoc(sell({ cart: [line('PIPE', 4)] }).dn)?.lines).toMatchObject([{ lot: 'NEW', qty: 4 }]);
  });

  test('after an item was counted leaves the stock once, and what is missing is still missing', () => {
    // Nine are counted where the books have ten. Two are sold afterwards, so the books say 8 and
    // the count, moved by -2, stands for 7. The difference remains -1: the sale is not mistaken
    // for a loss, nor does it hide the missing pipe.
    const count = createCount({ wh: 'WH-01', cat: '', note: '', blind: true, zero: false, byBin: false });
    addScan(count.id, { item: 'PIPE', qty: 9 });
    finishCount(count.id);
    // Moves the clock on, so that the sale comes after the count.
    setClock(() => Date.parse(`${TODAY}T13:00:00Z`));
    sell({ cart: [line('PIPE', 2)] });
    expect(cntRows(count)).toMatchObject([{ cnt: 9, moved: -2, book: 8, diff: -1 }]);
  });

  test('of more than is in stock delivers what there is, and the invoice awaits the rest', () => {
    keep(S.settings).pos = { neg: true };
    // The order matters: the sale of 12 takes all ten pipes and awaits 2, so the sale of 3 finds
    // none, gets no delivery and awaits all 3.
    const [some, none] = [12, 3].map((qty) => sell({ cart: [line('PIPE', qty)] })) as [Sale, Sale];
    expect([stockDoc(some.dn)?.lines[0]?.qty, none.dn, itemQty('PIPE')]).toEqual([10, '', 0]);
    expect([some, none].map(undelivered)).toEqual([[{ item: 'PIPE', qty: 2 }], [{ item: 'PIPE', qty: 3 }]]);
    expect(checkBooks(S)).toEqual([]);
  });

  test('of goods with serial numbers takes the units that were scanned or typed', () => {
    const pipe = S.items[0] as Item;
    Object.assign(pipe, { track: 'serial', price: 50 });
    const sns = ['S1', 'S2', 'S3'];
    postStockDoc({ kind: 'grn', date: TODAY, wh: 'WH-01', ct: 'sup', lines: [{ item: 'PIPE', qty: 3, cost: 4, sns }] });
    // The cart may still hold lines from another test, so it is emptied and tied to the open
    // company.
    Object.assign(POS, { co: CO_ID, cart: [] });
    addToCart(pipe, 1);
    // The line begins with one piece and no serial number. The first scan names that piece, the
    // second adds one, and the repeated S3 is ignored, so the quantity is 2 and not 4.
    for (const sn of ['S3', 'S1', 'S3']) addUnit(pipe, sn);
    expect(POS.cart).toMatchObject([{ qty: 2, sns: ['S3', 'S1'] }]);
    const invoice = sell({ cart: POS.cart });
    expect(stockDoc(invoice.dn)?.lines).toMatchObject([{ qty: 2, sns: ['S3', 'S1'] }]);
    // The units are named on the delivery, so the invoice line does not carry them as well.
    expect(invoice.lines[0]).not.toHaveProperty('sns');
  });

  test('at the prices of the chosen customer', () => {
    const pipe = S.items[0] as Item;
    pipe.price = 50;
    // Gives 40 from one piece and 36 from five, against the item's own price of 50.
    const rows = [1, 5].map((min) => ({ item: 'PIPE', min, price: 41 - min }));
    savePriceList({ code: 'PL', ar: 'جملة', en: 'Trade', adj: 0, from: '', to: '', active: true, rows }, ['cust']);
    Object.assign(POS, { co: CO_ID, cart: [], disc: 0, ct: '' });
    addToCart(pipe, 1);
    const charged = (ct: string, qty: number): number | undefined => {
      POS.ct = ct;
      setQuantity(0, qty);
      return tillSale().cart[0]?.price;
    };
    // The last case returns to no customer with five pieces and gets 50 again. Prices therefore
    // follow the current customer and quantity, and nothing of the earlier price list stays in the
    // cart.
    expect([charged('', 1), charged('cust', 1), charged('cust', 5), charged('', 5)]).toEqual([50, 40, 36, 50]);
  });

  test('of the last piece at two tills: one of them is refused', () => {
    // Either sale of 6 would fit the stock of 10, but both together would not.
    const run = () => sell({ cart: [line('PIPE', 6)] });
    expect(refusedAfter(run, run)).toContain('on hand');
  });
});

// The shelf price is rounded for each piece: 117.77 with VAT is 135.4355, shown as 135.44. Eight
// pieces must come to 1083.52; adding VAT to the sum of the net prices would give 1083.48.
test.each([
  ['a price without VAT', 117.77, 135.44],
  ['a price that was agreed with VAT', 10048.6957, 11556],
])('%s: customers pay what the shelf says for each piece, and get it back', (_, price, shelf) => {
  expect(consumerPrice({ price, tax: 'S' })).toBe(shelf);
  const invoice = sell({ cart: [line('CUT', 8, price)] });
  expect(docTotals(invoice).total).toBe(8 * shelf);
  // A quarter off eight pieces costs as much as six.
  expect(docTotals(sell({ cart: [line('CUT', 8, price)], disc: 25 })).total).toBe(6 * shelf);
  cancelVoucher(S.vouchers[0]?.id ?? '');
  // The pieces come back in two credit notes, one and then seven, which together must return
  // exactly what was invoiced, with no cent left over from rounding.
  const returned = [1, 7].map((qty) => {
    const note = newCreditNoteFrom(invoice.id);
    return docTotals(issueSale(saveSale({ ...note, lines: note.lines.map((sold) => ({ ...sold, qty })) }).id)).total;
  });
  expect(returned).toEqual([shelf, r2(7 * shelf)]);
  expect(checkBooks(S)).toEqual([]);
});

test.each([
  ['a discount keeps the price and VAT that is its share', 117.77, 1, 10, [135.44, 106, 15.9, 121.9]],
  ['half a kilo costs half, and half a halala is rounded up', 1.64, 0.5, 0, [1.89, 0.83, 0.12, 0.95]],
  ['a discount on almost nothing leaves no VAT below zero', 0.1, 0.05, 33, [0.12, 0, 0, 0]],
])('%s', (_, price, qty, disc, amounts) => {
  // A cart discount of 0 leaves the discount of the line in force.
  const [sold = line('CUT')] = soldLines([{ ...line('CUT', qty, price), disc }], 0);
  const { net, vat, total } = lineCalc(sold);
  expect([pieceWithVat(sold), net, vat, total]).toEqual(amounts);
});

test.each([
  ['comes back', [], 'PIPE'],
  ['does not mix with the next one', [line('CUT')], 'CUT'],
])('the cart of a sale that the server refuses %s', (_, begun, shown) => {
  Object.assign(POS, { co: CO_ID, cart: [line('PIPE')], last: '' });
  // Stands for a finished sale: the till moves on, and the cart is then either left empty or begun
  // for the next customer.
  nextCustomer(sell().id);
  POS.cart = begun;
  // As long as the invoice is among the sales, there is nothing to take back.
  expect(takeBackSale()).toBe(false);
  // Removing the invoice has the effect of a refusal by the server. The cart then comes back once;
  // the second call finds nothing more to restore.
  keep(S.sales).pop();
  expect([takeBackSale(), takeBackSale()]).toEqual([true, false]);
  // A cart that has been begun stays as it is, without the lines of the refused sale. The last
  // receipt is cleared in both cases, since its sale no longer exists.
  expect([POS.cart.map(({ item }) => item), POS.last]).toEqual([[shown], '']);
});

// With nothing typed, cash counts as the exact total. A split never gives change, and a card
// payment ignores what is in the cash field.
test.each([
  [57.5, 'cash', undefined, { cash: 57.5, card: 0, recv: 57.5, change: 0 }],
  [57.5, 'cash', 60, { cash: 57.5, card: 0, recv: 60, change: 2.5 }],
  [57.5, 'split', 20, { cash: 20, card: 37.5, recv: 20, change: 0 }],
  [57.5, 'card', 20, { cash: 0, card: 57.5, recv: 0, change: 0 }],
] as const)('%d by %s with %s typed', (total, mode, typed, expected) => {
  expect(paymentOf(total, mode, typed)).toEqual(expected);
});

test('ready amounts follow the banknotes', () => {
  // Of 50, the notes of 10 and 50 give the total itself, which is left out because it needs no
  // change; 100 and 500 remain. A total of 0 has no ready amounts.
  expect([603.06, 50, 0].map(readyAmounts)).toEqual([[610, 650, 700, 1000], [100, 500], []]);
  // A currency with three decimals switches to the smaller notes of 1, 5, 10 and 20.
  keep(S.settings).currency = 'KWD';
  expect(readyAmounts(3.25)).toEqual([4, 5, 10, 20]);
});

// Prices that don't divide evenly bring out rounding differences, with two and with three
// decimals.
describe.each([
  ['SAR', 3.33],
  ['KWD', 3.337],
])('a day in %s', (currency, price) => {
  test('ties with cash, VAT, revenue and stock, with returns and a cancelled receipt', () => {
    open(currency);
    sell({ cart: [line('PIPE', 3, price)], disc: 7 });
    sell({ cart: [line('BOLT', 2, price), line('CUT', 1, price)], pay: 'split', cash: 5 });
    const returned = sell({ cart: [line('BOLT', 3, price)] });
    // The newest voucher is the receipt of the sale just made. Cancelling it leaves that invoice
    // unpaid.
    const receipt = S.vouchers.at(-1);
    cancelVoucher(receipt?.id ?? '');
    // One of three pieces comes back; the customer pays the rest.
    const note = newCreditNoteFrom(returned.id);
    issueSale(saveSale({ ...note, lines: note.lines.map((credited) => ({ ...credited, qty: 1 })) }).id);
    const rest = dayReport(TODAY);
    // The other two sales are paid in full, so what the day still lacks is the third invoice less
    // its credit note. In SAR that is two pieces at 3.83, or 7.66.
    const open3 = rest.net + rest.vat - rest.ret - rest.cash - rest.card;
    postVoucher({
      kind: 'rcpt',
      ct: returned.ct,
      date: TODAY,
      method: role('cash'),
      amount: open3,
      alloc: [{ doc: returned.id, amt: open3 }],
    });

    const report = dayReport(TODAY);
    const credit = S.sales.at(-1) as Sale;
    const balance = (name: string) => bal(role(name));
    // Three sales are counted; the credit note is not one of them, but shows in the amount of
    // returns.
    expect(report.n).toBe(3);
    expect(report.cash).toBeCloseTo(balance('cash'), 6);
    expect(report.card).toBeCloseTo(balance('bank'), 6);
    expect(report.cash + report.card).toBeCloseTo(report.net + report.vat - report.ret, 6);
    expect(balance('ar')).toBeCloseTo(0, 6);
    expect(credit.kind).toBe('cn');
    expect(balance('vat_out') + balance('sales_rev')).toBeCloseTo(report.net + report.vat - report.ret, 6);
    // Ten bolts less 2 and 3 leave 5: the credit note gives money back but does not return the
    // bolt to stock.
    expect([itemQty('PIPE'), itemQty('BOLT')]).toEqual([7, 5]);
    expect(itemValue('PIPE') + itemValue('BOLT')).toBeCloseTo(balance('inventory'), 6);
    expect(checkBooks(S)).toEqual([]);
    // A report for one cashier leaves out the sales of others, here those recorded without a
    // username.
    expect(dayReport(TODAY, 'somebody').n).toBe(0);
  });
});

test('the cash of each day is that of the ledger, with refunds for sales of earlier days', () => {
  const onDay = (date: string): void => setClock(() => Date.parse(`${date}T12:00:00Z`));
  const refund = (invoice: Sale, date: string): void => {
    // Takes back every receipt of the invoice, then credits all of it, both on the given day and
    // not on the day of the sale.
    for (const { id } of S.vouchers.filter(({ alloc = [] }) => alloc[0]?.doc === invoice.id)) cancelVoucher(id, date);
    issueSale(saveSale({ ...newCreditNoteFrom(invoice.id), date }).id);
  };
  const days = ['2026-07-15', '2026-07-16', '2026-07-17', '2026-07-18'];
  const [first = '', second = '', third = '', last = ''] = days;
  // Sold before the clock is set, so the first of the days has to be the one on which the company
  // opens.
  const [early, split] = [sell(), sell({ cart: [line('BOLT')], pay: 'split', cash: 20 })];
  onDay(second);
  refund(early, second);
  refund(sell({ cart: [line('CUT')] }), second);
  sell({ cart: [line('CUT', 2)], pay: 'card' });
  onDay(third);
  sell();
  refund(split, third);
  onDay(last);
  refund(sell({ cart: [line('CUT')] }), last);

  const reports = days.map((day) => dayReport(day));
  // On the second day 57.50 is refunded for the day before, another sale comes and goes, and 115
  // is paid by card. Cash is therefore below zero. On the third, a new sale of 57.50 less the
  // refunded 20 leaves 37.50, and the card part of 37.50 goes back.
  expect(reports.map(({ cash, card, ret }) => [cash, card, ret])).toEqual([
    [77.5, 37.5, 0],
    [-57.5, 115, 115],
    [37.5, -37.5, 57.5],
    [0, 0, 57.5],
  ]);
  // Each day must agree with the ledger's movements of that day alone, even when the refunded sale
  // belongs to an earlier one.
  for (const [i, { cash, card, net, vat, ret }] of reports.entries()) {
    const range = { from: days[i] ?? first, to: days[i] ?? first };
    expect([cash, card]).toEqual([bal(role('cash'), range), bal(role('bank'), range)]);
    expect(r2(cash + card)).toBe(r2(net + vat - ret));
  }
});
