/*
 * Checks which goods a credit note can bring back, from which delivery they are taken, at what
 * cost, and what can be invoiced afterwards. The usual path is a delivery, its invoice, a credit
 * note, and an adjustment whose lines come from `returnable`; tests vary the order, the quantities
 * or the stored fields on the way. Each starts with 100 pipes at 16, so a stock of 100 at the end
 * means that all have come back. `expectTied` compares stock with ledger, and `refusedAfter` tries
 * two actions as if they were done at the same moment.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { keep } from '../../kernel/atomic.ts';
import { atTime, nowMs } from '../../kernel/clock.ts';
import { S, setS } from '../../kernel/state.ts';
import { bal, invGL } from '../balances/balances.ts';
import { issueSale, newCreditNoteFrom, saveSale } from '../documents/sales.ts';
import { role, sale, stockDoc } from '../lookups.ts';
import { sum } from '../money.ts';
import type { ItemCategory, Sale, StockDoc, StockDocLine } from '../records.ts';
import { checkBooks } from '../rules/check-books.ts';
import { reconcile } from '../testing/reconcile.ts';
import { ledgerOf, openCompany, refusal, refusedAfter, TODAY } from '../testing/testing.ts';
import { undelivered } from './awaited-goods.ts';
import { keptLines, returnable, stillOutWith, uninvoicedLines } from './returned-goods.ts';
import { cancelStockDoc, checkStockInput, itemQty, itemValue, postStockDoc, stockMap, unbilledDocs } from './stock.ts';

const date = '2026-07-01';
const move = (kind: 'grn' | 'dn', lines: StockDocLine[], invoiced?: string): string =>
  postStockDoc({ kind, date, wh: 'WH-01', ct: kind === 'grn' ? 'sup' : 'cust', lines, ...(invoiced && { invoiced }) }).id;
const deliver = (qty: number, invoiced?: string): string => move('dn', [{ item: 'PIPE', qty }], invoiced);
const soldLine = (item: string, qty: number) => ({ item, desc: item, qty, price: 50, tax: 'Z', acc: '' });
const invoice = (qty: number, dn?: string): string =>
  issueSale(saveSale({ ct: 'cust', date, lines: [soldLine('PIPE', qty)], ...(dn && { dn }) }).id).id;
/**
 * Sets one quantity on all lines, so it suits invoices of a single item.
 */
const credit = (id: string, qty: number): Sale => {
  const note = newCreditNoteFrom(id);
  return issueSale(saveSale({ ...note, lines: note.lines.map((line) => ({ ...line, qty })) }).id);
};
/**
 * The default lines are worked out at the call, so they leave out what the same credit note has
 * brought back before.
 */
const bringBack = (note: Readonly<Sale>, lines = returnable(note)): string =>
  postStockDoc({ kind: 'adj', date: TODAY, wh: 'WH-01', creditNote: note.id, lines }).id;
/**
 * Counts what the customer still has of a delivery, whether it is invoiced or not.
 */
const kept = (delivery: string): number => sum(keptLines(stockDoc(delivery) as never), ({ qty }) => qty);

/**
 * Counts what can still come back with a credit note, which may be less than it credits.
 */
const open = (note: Readonly<Sale>): number => sum(returnable(note), ({ qty }) => qty);

/** The value of the stock is that of its accounts, and no rule is broken. */
function expectTied(): void {
  expect(sum([...stockMap().values()], ({ value }) => value)).toBe(invGL());
  // Both list what is wrong, so empty results mean that nothing is.
  expect([reconcile(TODAY), checkBooks(S)]).toEqual([{}, []]);
}

beforeEach(() => {
  openCompany();
  move('grn', [{ item: 'PIPE', qty: 100, cost: 16 }]);
});

// The link between goods and invoice is made from either side here, and deliveriesOf has to find
// the 3 pieces both ways.
test.each([
  ['the delivery is invoiced', () => invoice(3, deliver(3))],
  [
    'the invoice is delivered, in two parts',
    () => {
      const id = invoice(3);
      deliver(1, id);
      deliver(2, id);
      return id;
    },
  ],
])('each credit note brings its own goods back once, also the last one (%s)', (_, sell) => {
  const id = sell();
  deliver(20);
  // Together they credit the invoice in full, so keptWith now reads the uninvoiced lines of its
  // deliveries instead of the kept ones. Both notes draw on the same 3 pieces, and neither may
  // take the share of the other.
  const [first, last] = [credit(id, 1), credit(id, 2)];
  const returned = bringBack(last);
  // 100 - 3 - 20 = 77, and the 2 pieces of the last credit note make 79.
  expect([itemQty('PIPE'), open(first)]).toEqual([79, 1]);
  bringBack(first);
  expect([itemQty('PIPE'), returnable(first), returnable(last)]).toEqual([80, [], []]);
  // The other 20 pieces still wait for their invoice.
  expect(unbilledDocs('dn').map(({ total }) => total)).toEqual([320]);
  expectTied();
  cancelStockDoc(returned);
  // 80 - 2 = 78. Only posted adjustments count as returns, so the 2 pieces can come back again.
  expect([itemQty('PIPE'), open(last)]).toEqual([78, 2]);
  expectTied();
});

test('goods come back at the cost at which they left, on the accounts of their categories', () => {
  const bolts = { id: 'BOLTS', code: 'B', ar: 'براغي', en: 'Bolts', cogsAcc: '5103' } as ItemCategory;
  // With a cost account of their own, the bolts make the return split its posting.
  S.itemCats.push(bolts);
  for (const found of S.items.filter(({ id }) => id === 'BOLT')) found.cat = 'BOLTS';
  move('grn', [{ item: 'BOLT', qty: 10, cost: 50 }]);
  const dn = move('dn', [
    { item: 'PIPE', qty: 25 },
    { item: 'BOLT', qty: 10 },
  ]);
  const lines = [soldLine('PIPE', 25), soldLine('BOLT', 10)];
  const sold = issueSale(saveSale({ ct: 'cust', date, dn, lines }).id);
  // This raises the average cost of a pipe from 16 to about 63, so a return at the present cost
  // would show in the amounts below.
  move('grn', [{ item: 'PIPE', qty: 100, cost: 99 }]);
  const note = newCreditNoteFrom(sold.id);
  const back = bringBack(
    issueSale(
      saveSale({ ...note, lines: [soldLine('PIPE', 24), soldLine('BOLT', 8)].map((line) => ({ ...line, acc: '4101' })) }).id,
    ),
  );
  // 24 × 16 = 384 for the pipes and 8 × 50 = 400 for the bolts, together 784.
  expect(ledgerOf(stockDoc(back)?.je)).toEqual([
    'Dr Inventory 784.00',
    'Cr Cost of goods sold 384.00',
    'Cr Project materials 400.00',
  ]);
  expectTied();
});

test('after a full credit, the delivery is invoiced again for what the customer has kept', () => {
  const dn = deliver(3);
  const former = invoice(3, dn);
  const [first, last] = [credit(former, 1), credit(former, 2)];
  const returned = bringBack(first);
  // One of the 3 pieces is back, so the delivery is open again for the other 2.
  expect([kept(dn), unbilledDocs('dn').length]).toEqual([2, 1]);
  expect(refusal(() => cancelStockDoc(dn))).toBe(
    'Goods of this delivery came back into stock with ADJ-00001. Cancel that adjustment first',
  );
  // One of them is still to be delivered.
  const again = invoice(3, dn);
  // The new invoice uses up the 2 open pieces, so it takes the delivery as a whole although it
  // charges 3. That leaves 3 - 2 = 1 to deliver.
  expect(undelivered(sale(again) as never)).toEqual([{ item: 'PIPE', qty: 1 }]);
  const add = (): string => deliver(1, again);
  // A single piece is missing: one more delivery is accepted, a second one at the same moment is
  // not.
  expect([refusedAfter(() => {}, add), refusedAfter(add, add)]).toEqual([[], ['delivered']]);
  const added = add();
  expect(undelivered(sale(again) as never)).toEqual([]);
  expectTied();
  // The new invoice charges the 2 pieces of the last credit note, so they can't come back with
  // that one any more.
  expect([returnable(last), unbilledDocs('dn')]).toEqual([[], []]);
  expect(refusal(() => cancelStockDoc(returned))).toBe(
    'Invoice INV-00002 was issued for what the customer kept. First issue a credit note for the whole of it',
  );
  bringBack(credit(again, 3));
  // 100 - 3 + 1 - 1 + 3 = 100. The last credit note draws on both deliveries, 2 pieces from the
  // first and 1 from the added one.
  expect([kept(dn), kept(added), itemQty('PIPE'), unbilledDocs('dn')]).toEqual([0, 0, 100, []]);
  expectTied();
});

test('no more comes back than the customer has', () => {
  const dn = deliver(3);
  const note = credit(invoice(3, dn), 3);
  const lines = [{ item: 'PIPE', qty: 4, cost: 16 }];
  const back = (qty: number) => () => bringBack(note, [{ item: 'PIPE', qty, cost: 16 }]);
  // Nobody is asked to approve it.
  for (const refused of [back(4), () => checkStockInput({ kind: 'adj', date: TODAY, wh: 'WH-01', creditNote: note.id, lines })])
    expect(refusal(refused)).toBe('Credit note CN-00001 has 3 of Pipe left to come back');
  // The day before the delivery is refused. Dates are compared as text, which works as they are
  // written year first.
  expect(
    refusal(() => postStockDoc({ kind: 'adj', date: '2026-06-30', wh: 'WH-01', creditNote: note.id, lines: returnable(note) })),
  ).toBe('These goods left on 2026-07-01. Choose that date or a later one for their return');
  // Cancelling and returning would each put the same 3 pieces back into stock, so the second of
  // them is refused in either order.
  expect(refusedAfter(() => cancelStockDoc(dn), back(3))).toEqual(['returned']);
  expect(refusedAfter(back(3), () => cancelStockDoc(dn))).toEqual(['returned']);
  cancelStockDoc(dn);
  // The cancellation has put the goods back itself, and deliveriesOf skips deliveries that aren't
  // posted, so nothing is left to return.
  expect([itemQty('PIPE'), returnable(note)]).toEqual([100, []]);
});

test("the goods of a credit note come back in parts, and two people can't bring back the same ones", () => {
  const note = credit(invoice(5, deliver(5)), 4);
  const back = (qty: number) => () => bringBack(note, [{ item: 'PIPE', qty, cost: 16 }]);
  back(1)();
  // 1 + 1 would fit into the 3 that are open, yet two returns with one credit note at the same
  // moment are refused.
  expect([open(note), refusedAfter(back(1), back(1))]).toEqual([3, ['goods of a credit note']]);
  back(2)();
  // 95 + 1 + 2 = 98 and 3 - 2 = 1: the attempts above have left nothing in the books.
  expect([open(note), itemQty('PIPE')]).toEqual([1, 98]);
  expectTied();
});

test('goods come back that a device whose clock is fast has delivered; broken ones are written off beside them', () => {
  const dn = deliver(3);
  // By its time, this delivery left long after the credit note. leftBefore accepts it all the
  // same, because the invoice names it.
  Object.assign(stockDoc(dn) as object, { created: '2099-01-01T00:00:00.000Z' });
  const note = credit(invoice(3, dn), 2);
  const [row] = returnable(note) as [StockDocLine];
  // The second row copies the delivery of the first, but fromDeliveries removes it from rows below
  // zero, as what is written off doesn't come from the customer.
  const { lines } = stockDoc(bringBack(note, [row, { ...row, qty: -1 }])) as StockDoc;
  expect(lines.map((line) => [line.qty, line.dn])).toEqual([
    [2, dn],
    [-1, undefined],
  ]);
  expectTied();
});

test('rows that name their delivery take from it, also when others are lowered or added', () => {
  const sold = invoice(4);
  const deliveries = [2, 2].map((qty) => deliver(qty, sold));
  const note = credit(sold, 4);
  const rows = returnable(note);
  const delivered = (id: string): (string | undefined)[] | undefined => stockDoc(id)?.lines.map(({ dn }) => dn);
  // Without the first row, the goods must still come from the second delivery and not from the
  // first one that holds pipes.
  expect(delivered(bringBack(note, rows.slice(1)))).toEqual([deliveries[1]]);
  const [first] = returnable(note);
  const added = { item: 'PIPE', qty: 1, cost: 16 };
  // The row without a delivery stands first but is served last. The named one takes 1 of the 2
  // pieces left in the first delivery, and the other gets what remains there.
  expect(delivered(bringBack(note, [added, { ...(first as StockDocLine), qty: 1 }]))).toEqual([deliveries[0], deliveries[0]]);
  expect([returnable(note), itemQty('PIPE')]).toEqual([[], 100]);
});

test('only units and lots that had left with the credited goods come back', () => {
  // Pipes are followed by lot and bolts by serial number, with a quantity equal to the count of
  // serials.
  const goods = (lot: string, ...sns: string[]): StockDocLine[] => [
    { item: 'PIPE', qty: 2, cost: 16, lot },
    { item: 'BOLT', qty: sns.length, cost: 5, sns },
  ];
  move('grn', [...goods('A', 'S1', 'S2'), ...goods('B', 'S3')]);
  // Delivers, invoices and credits the same goods in full, so that all of them are still with the
  // customer.
  const sell = (lines: StockDocLine[]): Sale => {
    const dn = move('dn', lines);
    const charged = [soldLine('PIPE', 2), soldLine('BOLT', (lines[1] as StockDocLine).qty)];
    return issueSale(saveSale(newCreditNoteFrom(issueSale(saveSale({ ct: 'cust', date, dn, lines: charged }).id).id)).id);
  };
  // The order matters: the messages below expect CN-00001 for the first of them.
  const [mine, other] = [sell(goods('A', 'S1', 'S2')), sell(goods('B', 'S3'))];
  // S3 has left as well, but with the delivery of the other credit note.
  expect(refusal(() => bringBack(mine, goods('A', 'S1', 'S3')))).toBe(
    'Serial S3 of Bolt did not leave with the goods of credit note CN-00001',
  );
  expect(refusal(() => bringBack(mine, goods('B', 'S1')))).toBe(
    'Less of lot B of Pipe left with the goods of credit note CN-00001',
  );
  bringBack(mine, goods('A', 'S2'));
  // Both pipes of lot A and S2 are back, so S1 alone is still out.
  expect(returnable(mine)).toMatchObject([{ item: 'BOLT', qty: 1, sns: ['S1'] }]);
  bringBack(other);
  // S2 and S3 are in stock again, while S1 stays with the customer.
  expect([returnable(other), itemQty('BOLT')]).toEqual([[], 2]);
});

test('goods of earlier releases come back with the deliveries that followed their invoice, once', () => {
  const sold = invoice(3);
  const delivery = deliver(3, sold);
  // Sold to the same customer without an invoice so far, but more than was credited.
  deliver(4);
  const note = credit(sold, 3);
  // Without this field, formerDeliveries has to find the delivery by its time and quantity: not
  // before the invoice, and no more than the 3 pieces charged. The one of 4 is thereby ruled out.
  delete (stockDoc(delivery) as { credited?: string }).credited;
  // The field was deleted in place; the copy gives the lookups new arrays and documents to start
  // from.
  setS(structuredClone(S));
  expect(returnable(note)).toMatchObject([{ qty: 3, dn: delivery }]);
  const adjust = (memo: string, qty: number): unknown =>
    postStockDoc({ kind: 'adj', date: TODAY, wh: 'WH-01', memo, lines: [{ item: 'PIPE', qty, cost: 16 }] });
  // The memo names the credit note but doesn't begin with one of the titles in RETURNED_WITH, so
  // it isn't counted as a return.
  adjust(`Broken ones of ${note.no}`, -1);
  expect(open(note)).toBe(3);
  // Here the number follows the title, which links the adjustment to the credit note without a
  // `creditNote` field: 3 - 2 = 1.
  adjust(`Goods returned with ${note.no}`, 2);
  expect(open(note)).toBe(1);
});

test('goods that got cheaper still await their delivery when others of the credit note came back', () => {
  const sold = issueSale(saveSale({ ct: 'cust', date, lines: [soldLine('PIPE', 2), soldLine('BOLT', 5)] }).id).id;
  deliver(2, sold);
  const { lines, ...note } = newCreditNoteFrom(sold);
  // The bolts are credited at 1 of the 50 charged for each, which lowers their price but doesn't
  // take them off the invoice.
  const cheaper = lines.map((line) => (line.item === 'BOLT' ? { ...line, price: 1 } : line));
  bringBack(issueSale(saveSale({ ...note, lines: cheaper }).id));
  // Only pipes had left, so only they came back, and all 5 bolts are still owed.
  expect(undelivered(sale(sold) as never)).toEqual([{ item: 'BOLT', qty: 5 }]);
});

test('no other delivery takes the place of goods that came back', () => {
  const dn = deliver(3);
  const first = invoice(3, dn);
  const other = deliver(1);
  const assignTo = (id: string) => (): unknown => Object.assign(keep(stockDoc(other) as object), { invoiced: id });
  bringBack(credit(first, 1));
  // The invoice has 3 - 1 = 2 pieces left and the customer holds 2, so a further delivery has no
  // place on it.
  expect(refusedAfter(() => {}, assignTo(first))).toEqual(['delivered']);
  // Now the first invoice is credited in full. The next one charges the 2 kept pieces and is
  // issued before the attempt, as it is part of the argument.
  credit(first, 2);
  // The customer has kept two.
  expect(refusedAfter(() => {}, assignTo(invoice(2, dn)))).toEqual(['delivered']);
});

test('what earlier releases brought back counts, on the account that they have chosen', () => {
  const dn = deliver(3);
  const id = invoice(3, dn);
  const [first, last] = [credit(id, 1), credit(id, 2)];
  const old = stockDoc(bringBack(first)) as { lines: StockDocLine[] };
  // Lines without a delivery make originOf look for it through the invoice of their credit note.
  for (const line of old.lines) delete line.dn;
  delete (stockDoc(dn) as { credited?: string }).credited;
  setS(structuredClone(S));
  // 3 - 1 = 2: the piece that came back still counts against the delivery, though neither document
  // names the link.
  expect([kept(dn), open(last)]).toEqual([2, 2]);
  bringBack(last);
  expect([unbilledDocs('dn'), itemQty('PIPE'), sale(id)?.no]).toEqual([[], 100, 'INV-00001']);
  expectTied();
});

test('what earlier releases brought back is not taken from later deliveries', () => {
  const dn = deliver(3);
  const former = invoice(3, dn);
  const note = credit(former, 3);
  const old = stockDoc(bringBack(note, [{ ...(returnable(note)[0] as StockDocLine), qty: 1 }])) as { lines: StockDocLine[] };
  for (const line of old.lines) delete line.dn;
  // With this gone too, the former invoice no longer leads to its delivery by name.
  delete (sale(former) as Partial<Sale>).dn;
  invoice(2, dn);
  // originOf accepts deliveries up to the time of the return, the same instant included. A minute
  // later, this one can't be taken for the source of the piece that came back.
  const later = atTime(nowMs() + 60_000, () => deliver(2));
  setS(structuredClone(S));
  expect(uninvoicedLines(stockDoc(later) as StockDoc)).toMatchObject([{ qty: 2 }]);
});

test('goods of an invoice from another system come back at their present cost, no more than its credit note has', () => {
  // An opening invoice has an amount but no items, so its credit note starts without lines and the
  // test writes them.
  const owed = { ct: 'cust', date: '2026-06-01', opening: true, lines: [{ ...soldLine('', 1), price: 600, acc: '3102' }] };
  const { id } = issueSale(saveSale(owed).id);
  const note = newCreditNoteFrom(id);
  expect(note.lines).toEqual([]);
  const lines = [2, 1].map((qty) => ({ ...soldLine('PIPE', qty), price: 33.33, tax: 'S' }));
  const issued = issueSale(saveSale({ ...note, lines }).id);
  // 3 × 33.33 = 99.99, with 15.00 of tax 114.99.
  expect(ledgerOf(issued.je)).toEqual(['Cr Accounts receivable 114.99 · cust', 'Dr Sales of goods 99.99', 'Dr VAT output 15.00']);
  // 600 - 114.99 = 485.01 is left to credit, so 490 is too much.
  expect(refusal(() => issueSale(saveSale({ ...note, lines: [{ ...soldLine('', 1), price: 490 }] }).id))).toMatch(
    /exceeds .*485.01/,
  );
  expect(refusal(() => bringBack(issued, [{ item: 'PIPE', qty: 4 }]))).toMatch(/has 3 of/);
  // The given cost of 999 must not count; the average would rise to about 25.73 with it.
  bringBack(issued, [{ item: 'PIPE', qty: 1, cost: 999 }]);
  const returned = bringBack(issued);
  // The 2 remaining pieces are worth 32, so the cost has stayed at 16. Stock grows to 103, as
  // these goods had never left it.
  expect([itemQty('PIPE'), stockDoc(returned)?.total, returnable(issued)]).toEqual([103, 32, []]);
  expectTied();
  cancelStockDoc(returned);
  expect(open(issued)).toBe(2);
});

test('an invoice that is written anew for another customer names the credit note whose goods are still out', () => {
  const wrong = invoice(3, deliver(3));
  // Each call issues one more invoice for 3 pieces without a delivery, then looks for a credit
  // note with exactly the goods that it lacks.
  const anew = () => stillOutWith(undelivered(sale(invoice(3)) as Sale))?.id;
  expect(anew()).toBeUndefined();
  const note = credit(wrong, 3);
  // The credited 3 pieces match the 3 of the new invoice. A search for 2 finds nothing, since
  // quantities have to be equal.
  expect([anew(), stillOutWith([{ item: 'PIPE', qty: 2 }])]).toEqual([note.id, undefined]);
  bringBack(note);
  expect(anew()).toBeUndefined();
});

describe('goods of a paid invoice, credited on another one', () => {
  /** What is in stock, its value, and the cost of what was sold. */
  const figures = () => [itemQty('PIPE'), itemValue('PIPE'), bal(role('cogs'))];
  const creditOn = (id: string, qty: number): Sale =>
    issueSale(saveSale({ ...newCreditNoteFrom(id), lines: [soldLine('PIPE', qty)] }).id);
  // The bolts cost nothing, so the figures move with the pipes alone. The price of 900 leaves room
  // to credit up to 3 pipes at 50.
  const other = (item: string, qty: number): string => {
    move('grn', [{ item: 'BOLT', qty: 9, cost: 0 }]);
    const dn = move('dn', [{ item, qty }]);
    return issueSale(saveSale({ ct: 'cust', date, dn, lines: [{ ...soldLine(item, qty), price: 900 }] }).id).id;
  };

  // Each row gives the figures before and after the return, and how many returned lines name a
  // delivery. With 3 sold, 97 × 16 = 1552 is in stock and 3 × 16 = 48 is the cost. In the second
  // row, the invoice has a single pipe, so 1 of the 3 credited comes back, from its delivery. In
  // the third, stock is empty and the cost comes from the last issue: 1600 / 100 = 16.
  test.each<[what: string, sold: number, run: () => Sale, before: number[], after: number[], dns: number]>([
    ['that lacks them', 3, () => creditOn(other('BOLT', 9), 2), [97, 1552, 48], [99, 1584, 16], 0],
    ['that has fewer of them', 3, () => creditOn(other('PIPE', 1), 3), [96, 1536, 64], [97, 1552, 48], 1],
    ['when all are sold', 100, () => creditOn(other('BOLT', 9), 2), [0, 0, 1600], [2, 32, 1568], 0],
  ])('%s', (_, sold, run, before, after, dns) => {
    invoice(sold, deliver(sold));
    const note = run();
    expect(figures()).toEqual(before);
    const returned = bringBack(note);
    expect([figures(), open(note)]).toEqual([after, 0]);
    expect(stockDoc(returned)?.lines.filter(({ dn }) => dn)).toHaveLength(dns);
    expectTied();
    cancelStockDoc(returned);
    expect(figures()).toEqual(before);
    // The cancelled return has opened the quantity again, but not for 4 pieces.
    expect(refusal(() => bringBack(note, [{ item: 'PIPE', qty: 4 }]))).toMatch(/left to come back/);
    bringBack(note);
    expect(figures()).toEqual(after);
    expectTied();
  });

  test('a credit note takes back no more than it says', () => {
    const note = creditOn(other('BOLT', 9), 2);
    const back = (nth: number) => () => void Object.assign(keep(stockDoc(bringBack(note)) as StockDoc), { nth });
    // Each attempt brings back both credited pieces, so together they would return 4 for 2.
    expect(refusedAfter(back(1), back(2))).toEqual(['returned']);
  });
});
