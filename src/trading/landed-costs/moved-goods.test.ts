/*
 * Runs deliveries, credited returns and cancellations around import costs and compares the stock
 * value, the balance of account 5104 and the ledger's own checks with sums worked out by hand. The
 * helpers post real documents dated the same day, so what differs between the cases is the order
 * in which they are posted. Fixed scenarios come first, two of them with fields deleted from the
 * stored moves. Then a seeded random run is done twice, with freight allocated late and at once,
 * and both must end at nearly the same stock value.
 */
import { beforeEach, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { issueSale, newCreditNoteFrom, saveSale } from '../../ledger/documents/sales.ts';
import { stockDoc } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import type { StockDoc } from '../../ledger/records.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { returnable } from '../../ledger/stock/returned-goods.ts';
import { cancelStockDoc, itemQty, itemValue, postStockDoc } from '../../ledger/stock/stock.ts';
import { reconcile } from '../../ledger/testing/reconcile.ts';
import { openCompany, refusal, TODAY } from '../../ledger/testing/testing.ts';
import { cancelLandedCosts, ldClr, postLandedCosts } from './landed-costs.ts';

/** Import costs are the same for each unit of their receipt: in stock, at a customer, and when it comes back. */

const date = '2026-07-01';
const receive = (qty: number, cost: number): string =>
  postStockDoc({ kind: 'grn', date, wh: 'WH-01', ct: 'sup', lines: [{ item: 'PIPE', qty, cost }] }).id;
const deliver = (qty: number): string =>
  postStockDoc({ kind: 'dn', date, wh: 'WH-01', ct: 'cust', lines: [{ item: 'PIPE', qty }] }).id;
/**
 * With the basis 'qty' a receipt's freight is the same for each unit: 50 on ten pieces adds 5 to
 * each.
 */
const allocate = (receipt: string, amt: number): string =>
  postLandedCosts({ date, grns: [receipt], basis: 'qty', costs: [{ d: 'Freight', acc: ldClr(), amt }] }).id;

/** Invoices a delivery. Returns how some of its goods are credited and brought back. */
function invoice(dn: string): (qty: number) => StockDoc {
  // The quantity is read from the stored delivery, so the invoice covers exactly what was
  // delivered.
  const qty = stockDoc(dn)?.lines[0]?.qty ?? 0;
  const line = { item: 'PIPE', desc: 'Pipe', qty, price: 50, tax: 'Z', acc: '' };
  const { id } = issueSale(saveSale({ ct: 'cust', date, dn, lines: [line] }).id);
  return (back) => {
    // Each call makes a credit note of its own, so one delivery can come back in several parts.
    const note = newCreditNoteFrom(id);
    const issued = issueSale(saveSale({ ...note, lines: note.lines.map((credited) => ({ ...credited, qty: back })) }).id);
    // Whatever somebody enters as the cost, it isn't taken.
    const lines = returnable(issued).map((returned) => ({ ...returned, cost: 999 }));
    return postStockDoc({ kind: 'adj', date, wh: 'WH-01', creditNote: issued.id, lines });
  };
}

beforeEach(() => {
  openCompany();
});

test.each(['avg', 'fifo'] as const)('freight bills that come one by one go where the goods went (%s)', (costing) => {
  S.settings.costing = costing;
  const receipts = [receive(100, 10), receive(100, 10)];
  const back = invoice(deliver(100));
  // Half of the 200 pieces are gone, so of 1000 freight 500 stays in stock and 500 joins the 1000
  // cost of the delivery. Average costing splits each freight, FIFO puts the first one wholly on
  // the sold goods, and the totals agree.
  for (const receipt of receipts) allocate(receipt, 500);
  expect([itemValue('PIPE'), bal('5104')]).toEqual([1500, 1500]);
  // The goods bring their freight back. The last ones take what rounding has left.
  expect([back(33).total, back(33).total, back(34).total]).toEqual([495, 495, 510]);
  expect([itemValue('PIPE'), bal('5104'), checkBooks(S), reconcile(TODAY)]).toEqual([3000, 0, [], {}]);
});

test('what is cancelled later leaves the other goods at their cost', () => {
  const receipt = receive(10, 10);
  const [first, second] = [deliver(4), deliver(1)];
  // Five of ten pieces are sold by now, so 25 goes to stock and 25 to the sold goods. Cancelling
  // the delivery of four must bring them back at 15 each, not at 10.
  const freight = allocate(receipt, 50);
  cancelStockDoc(first);
  expect(itemValue('PIPE')).toBe(9 * 15);
  deliver(5);
  cancelLandedCosts(freight);
  expect(itemValue('PIPE')).toBe(4 * 10);
  cancelStockDoc(second);
  expect([itemValue('PIPE'), checkBooks(S), reconcile(TODAY)]).toEqual([5 * 10, [], {}]);
});

test('returns of the former release, whose moves lack their delivery, belong to it', () => {
  const receipt = receive(10, 10);
  const back = invoice(deliver(8));
  back(4);
  // Without this link the allocation has to find out by other means that four of the eight
  // delivered pieces came back.
  for (const move of S.moves) delete move.dn;
  // Six of the ten pieces are there.
  allocate(receipt, 100);
  expect(itemValue('PIPE')).toBe(6 * 20);
  expect([back(4).total, itemValue('PIPE')]).toEqual([80, 200]);
  // The ten older pieces must leave first under FIFO, returned ones included, so that the five at
  // 50 remain.
  S.settings.costing = 'fifo';
  receive(5, 50);
  deliver(10);
  expect(itemValue('PIPE')).toBe(5 * 50);
});

test('allocations of the former release, which only name what they have added to stock, stay with their receipt', () => {
  S.settings.costing = 'fifo';
  const [receipt] = [receive(10, 10), receive(10, 10)];
  const freight = allocate(receipt as string, 50);
  for (const move of S.moves) delete move.sold;
  // FIFO takes the first receipt with its 50 of freight, which leaves the second at its plain 100.
  deliver(10);
  expect(itemValue('PIPE')).toBe(100);
  cancelLandedCosts(freight);
  expect([itemQty('PIPE'), checkBooks(S), reconcile(TODAY)]).toEqual([10, [], {}]);
});

/** Cancels a document, and the freight of a receipt with it. */
function cancel(id: string): void {
  // The document goes first: if that is refused, the error also keeps its freight from being
  // cancelled.
  cancelStockDoc(id);
  const freight = S.landed.find(({ grns, status }) => grns.includes(id) && status === 'posted');
  if (freight) cancelLandedCosts(freight.id);
}

/** Receives, delivers, returns and cancels at random. Each receipt gets its freight at once, or at some time later. */
function work(seed: number, isAtOnce: boolean): number {
  openCompany((d) => void Object.assign(d.settings, { costing: seed % 2 ? 'avg' : 'fifo' }));
  let state = seed;
  const random = (below: number): number => {
    // The product stays below 2^53, so the sequence is exact. The state advances once per call
    // whatever the limit is, which gives both runs of a seed the same draws. A seed of 0 would
    // stay 0.
    state = (state * 48271) % 2147483647;
    return state % below;
  };
  const waiting: (() => unknown)[] = [];
  const returns: ((qty: number) => StockDoc)[] = [];
  const cancellable: string[] = [];
  for (let step = 0; step < 30; step++) {
    // The first two steps are receipts, so there are goods to work with.
    const [what, qty, amount] = [step < 2 ? 0 : random(6), 1 + random(20), 1 + random(300)];
    if (!what) {
      const receipt = receive(20 + qty, 5 + amount / 50);
      const freight = () => allocate(receipt, amount);
      if (isAtOnce) freight();
      else waiting.push(freight);
      cancellable.push(receipt);
    } else if (what === 1) refusal(() => waiting.splice(random(4), 1)[0]?.());
    else if (what === 2) refusal(() => cancellable.push(returns[random(returns.length)]?.(qty).id ?? ''));
    else if (what === 3) refusal(() => cancel(cancellable.splice(random(4), 1)[0] ?? ''));
    else refusal(() => (what === 4 ? returns.push(invoice(deliver(qty))) : cancellable.push(deliver(qty))));
  }
  // A receipt may have been cancelled while its freight was waiting, and then the allocation is
  // refused.
  for (const freight of waiting) refusal(freight);
  expect([checkBooks(S), reconcile(TODAY)]).toEqual([[], {}]);
  return r2(itemValue('PIPE'));
}

test('stock is worth the same, whenever its freight was allocated', () => {
  for (let seed = 1; seed <= 6; seed++) {
    const [later, atOnce] = [work(seed, false), work(seed, true)];
    // Shares are rounded at different moments in the two runs, so small differences are allowed.
    expect(Math.abs(later - atOnce), `${later} and ${atOnce} with seed ${seed}`).toBeLessThan(1);
  }
});
