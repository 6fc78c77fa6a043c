/*
 * Checks that a delivery can be invoiced in parts without any piece being charged twice, also when
 * credit notes, returns, cancellations or a second user come in between. A new company receives
 * 100 pipes and delivers 5 of them before each test, so the counts start from 95 in stock and 5 to
 * invoice. The helpers post real documents, and their order sets the numbers that the expected
 * messages name. What is open is then read with `left`, while `checkBooks` has to find no broken
 * rule.
 */
import { beforeEach, expect, test } from 'vitest';
import { atTime, nowMs } from '../../kernel/clock.ts';
import { S } from '../../kernel/state.ts';
import { issueSale, newCreditNoteFrom, saveSale } from '../documents/sales.ts';
import { sale, stockDoc } from '../lookups.ts';
import { sumQty } from '../money.ts';
import type { Sale, StockDoc } from '../records.ts';
import { checkBooks } from '../rules/check-books.ts';
import { openCompany, refusal, refusedAfter, TODAY } from '../testing/testing.ts';
import { closeDelivery, ownersOf, undelivered } from './awaited-goods.ts';
import { returnable, uninvoicedLines } from './returned-goods.ts';
import { cancelStockDoc, itemQty, postStockDoc, unbilledDocs } from './stock.ts';

const date = '2026-07-01';
const line = (qty: number, item = 'PIPE') => ({ item, desc: item, qty, price: 50, tax: 'Z', acc: '' });
/**
 * With `invoiced`, the goods follow an invoice that exists already; without it, they leave first
 * and await theirs.
 */
const deliver = (qty: number, invoiced?: string): string =>
  postStockDoc({ kind: 'dn', date, wh: 'WH-01', ct: 'cust', lines: [{ item: 'PIPE', qty }], ...(invoiced && { invoiced }) }).id;
/**
 * When `lines` is given, `qty` has no effect, as it only serves the default line.
 */
const invoice = (qty: number, dn?: string, lines = [line(qty)]): Sale =>
  issueSale(saveSale({ ct: 'cust', date, lines, ...(dn && { dn }) }).id);
const credit = (id: string, lines?: ReturnType<typeof line>[]): Sale => {
  const note = newCreditNoteFrom(id);
  return issueSale(saveSale({ ...note, lines: lines ?? note.lines }).id);
};
const bringBack = (note: Sale): unknown =>
  postStockDoc({ kind: 'adj', date: TODAY, wh: 'WH-01', creditNote: note.id, lines: returnable(note) });
const left = (delivery: string): number => sumQty(uninvoicedLines(stockDoc(delivery) as StockDoc));

let dn: string;
beforeEach(() => {
  openCompany();
  postStockDoc({ kind: 'grn', date, wh: 'WH-01', ct: 'sup', lines: [{ item: 'PIPE', qty: 100, cost: 16 }] });
  dn = deliver(5);
});

test('what an invoice leaves of a delivery stays to be invoiced, and no piece is invoiced twice', () => {
  const first = invoice(3, dn);
  expect([left(dn), unbilledDocs('dn').length, undelivered(first), ownersOf(stockDoc(dn) as StockDoc)]).toEqual([2, 1, [], []]);
  const draft = (qty: number): string => saveSale({ ct: 'cust', date, dn, lines: [line(qty)] }).id;
  // Both are saved while 2 pieces are open, even the one for 3: the quantity is checked when a
  // draft is issued.
  const [tooMany, late] = [draft(3), draft(1)];
  expect(refusal(() => issueSale(tooMany))).toBe(
    'Delivery DN-00001 has 2 of Pipe left to invoice. Put the others on an invoice without a delivery note',
  );
  expect(refusal(() => cancelStockDoc(dn))).toContain('First issue a credit note for the whole of invoice INV-00001');
  invoice(2, dn);
  // 3 + 2 use up all 5, so the draft that still had room when it was saved is refused now.
  expect([left(dn), unbilledDocs('dn'), refusal(() => issueSale(late))]).toEqual([
    0,
    [],
    'Delivery DN-00001 is already invoiced or cancelled',
  ]);
  credit(first.id);
  // The credit note frees the 3 pieces of its own invoice; the other 2 stay charged.
  expect([left(dn), checkBooks(S)]).toEqual([3, []]);
  invoice(3, dn);
  expect([left(dn), checkBooks(S)]).toEqual([0, []]);
});

test('two people can invoice a part each at the same moment, but not the same pieces', () => {
  const part = (qty: number) => () => invoice(qty, dn);
  // Of 5 pieces, only 3 + 2 fits. The next three pairs would charge 6, 8 and 8, and the last two
  // set an invoice against the cancellation of its delivery.
  expect([
    refusedAfter(part(3), part(2)),
    refusedAfter(part(3), part(3)),
    refusedAfter(part(3), part(5)),
    refusedAfter(part(5), part(3)),
    refusedAfter(part(3), () => cancelStockDoc(dn)),
    refusedAfter(() => cancelStockDoc(dn), part(3)),
  ]).toEqual([[], ...Array.from({ length: 4 }, () => ['invoiced parts']), ['billing', 'invoiced parts']]);
});

test('nobody invoices a part of a delivery that an invoice takes in full at the same moment, beside a part of another one', () => {
  const other = deliver(5);
  const both = [
    { ...line(5), from: dn },
    { ...line(4), from: other },
  ];
  // The first invoice takes all 5 of one delivery and 4 of the other, so even a single piece more
  // of the first is too many, in either order.
  const parts = [() => invoice(0, undefined, both), () => invoice(1, dn)] as const;
  expect([refusedAfter(...parts), refusedAfter(parts[1], parts[0])]).toEqual([['invoiced parts'], ['invoiced parts']]);
});

test('goods come back with the credit note of their part, and the rest is still invoiced', () => {
  const first = invoice(3, dn);
  const note = credit(first.id, [line(1)]);
  bringBack(note);
  // The returned piece is one of the 3 charged, so the 2 that were never invoiced stay 2. Stock is
  // 95 + 1.
  expect([left(dn), itemQty('PIPE'), returnable(note)]).toEqual([2, 96, []]);
  const last = credit(first.id, [line(2)]);
  // Of three pieces one is back; the customer has kept two, and two more that were never invoiced.
  expect(left(dn)).toBe(4);
  bringBack(last);
  // 4 - 2 leaves the 2 that were never invoiced, and stock is 95 + 3.
  expect([left(dn), itemQty('PIPE'), checkBooks(S)]).toEqual([2, 98, []]);
});

test('the rest of a delivery can be given away, until its invoice is credited', () => {
  const first = invoice(3, dn);
  closeDelivery(dn);
  expect([unbilledDocs('dn'), checkBooks(S)]).toEqual([[], []]);
  credit(first.id);
  // The credit note opens its own 3 pieces and also the 2 that were given away.
  expect([left(dn), checkBooks(S)]).toEqual([5, []]);
  // Also when it isn't the last one.
  const again = invoice(2, dn);
  invoice(2, dn);
  closeDelivery(dn);
  credit(again.id);
  // Two invoices of 2 left 1 to give away. Crediting one of them opens 2 + 1 = 3.
  expect([left(dn), checkBooks(S)]).toEqual([3, []]);
});

test('an invoice without the items of its delivery charges all of it', () => {
  const lump = { desc: 'Pipes as agreed', qty: 1, price: 900, tax: 'Z', acc: '' } as ReturnType<typeof line>;
  // Its line names no item, so there is no quantity to compare and chargesPart doesn't take it for
  // a partial invoice.
  invoice(0, dn, [lump]);
  expect(unbilledDocs('dn')).toEqual([]);
});

test('an invoice that was credited in full, by whatever lines, awaits no goods', () => {
  const { id } = invoice(4);
  // The amount decides: 1 × 200 is as much as 4 × 50, though no pipe is named.
  credit(id, [{ ...line(1, ''), desc: 'All of it', price: 200 }]);
  expect(undelivered(sale(id) as Sale)).toEqual([]);
});

test('goods that were credited before the others left never come back', () => {
  const { id } = invoice(10);
  const note = credit(id, [line(4)]);
  // The clock must move on, as leftBefore also accepts goods that left at the very instant of the
  // credit note. 10 - 4 leaves 6 to deliver.
  atTime(nowMs() + 60_000, () => deliver(6, id));
  expect([returnable(note), undelivered(sale(id) as Sale)]).toEqual([[], []]);
  const late = atTime(nowMs() + 120_000, () => credit(id, [line(1)]));
  // This credit note is later than the delivery, so its piece can come back.
  expect(returnable(late)).toMatchObject([{ qty: 1 }]);
});
