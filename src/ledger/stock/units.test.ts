/*
 * Posts receipts, issues, transfers and cancellations of one item against a fresh company and
 * checks what each issue costs, mostly first in, first out. The tests share the global state `S`:
 * posting and cancelling change it, and later valuations read it, so the order of calls inside a
 * test matters. The last test passes a list of moves straight to `costOfReturn` and needs no
 * posted documents.
 */
import { beforeEach, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { invGL } from '../balances/balances.ts';
import { sum } from '../money.ts';
import type { StockDoc } from '../records.ts';
import { checkBooks } from '../rules/check-books.ts';
import { reconcile } from '../testing/reconcile.ts';
import { openCompany, TODAY } from '../testing/testing.ts';
import { addMove, cancelStockDoc, expectedLines, itemQty, itemValue, outValue, postStockDoc, type StockInput } from './stock.ts';
import { costOfReturn } from './units.ts';

beforeEach(() => {
  openCompany();
  S.settings.costing = 'fifo';
});

/**
 * Any kind other than `grn` gets the customer, transfers included. `more` is spread last, so it
 * can override the warehouse.
 */
const doc = (kind: StockInput['kind'], qty: number, cost?: number, more: Partial<StockInput> = {}): StockDoc =>
  postStockDoc({
    kind,
    date: '2026-07-01',
    wh: 'WH-01',
    ct: kind === 'grn' ? 'sup' : 'cust',
    lines: [{ item: 'PIPE', qty, cost }],
    ...more,
  });

// The order of arrival holds for the item as a whole, not for each warehouse: the unit moved at
// 7.00 later leaves the branch at 3.33. `cancelled` is read only when a step runs, so each
// cancelling step must follow the one that sets it.
test('issues take the oldest receipts, whatever is cancelled or moved between: all purchases end as issues or stock', () => {
  let cancelled: StockDoc | undefined;
  const steps: [what: string, run: () => StockDoc | undefined, value: number, qty: number, stock: number][] = [
    ['receive 10 at 5.00', () => doc('grn', 10, 5), 50, 10, 50],
    ['receive 10 at 7.00', () => doc('grn', 10, 7), 70, 20, 120],
    ['issue 15: 10 × 5.00 + 5 × 7.00', () => doc('dn', 15), 85, 5, 35],
    ['issue 3 at 7.00', () => (cancelled = doc('dn', 3)), 21, 2, 14],
    ['move 1 to the branch at 7.00', () => doc('trn', 1, undefined, { wh2: 'WH-02' }), 7, 2, 14],
    ['receive 3 at 3.33', () => doc('grn', 3, 3.33), 9.99, 5, 23.99],
    ['take back the 3 issued', () => void cancelStockDoc(cancelled?.id ?? ''), 0, 8, 44.99],
    ['issue 4 of the 5 left at 7.00', () => doc('dn', 4), 28, 4, 16.99],
    ['receive 100 by mistake', () => (cancelled = doc('grn', 100, 1)), 100, 104, 116.99],
    ['take the mistake back', () => void cancelStockDoc(cancelled?.id ?? ''), 0, 4, 16.99],
    ['issue 2: 1 × 7.00 + 1 × 3.33', () => doc('dn', 2), 10.33, 2, 6.66],
    ['issue the unit of the branch', () => doc('dn', 1, undefined, { wh: 'WH-02' }), 3.33, 1, 3.33],
    ['issue the last one', () => doc('dn', 1), 3.33, 0, 0],
  ];
  // Each step runs before quantity and value are read, as array elements are evaluated from left
  // to right. Cancelling steps return undefined and so count as 0.
  const found = steps.map(([what, run]) => [what, run()?.lines[0]?.value ?? 0, itemQty('PIPE'), itemValue('PIPE')]);
  expect(found).toEqual(steps.map(([what, , value, qty, stock]) => [what, value, qty, stock]));

  const total = (kind: StockDoc['kind']): number =>
    sum(
      S.stockDocs.filter((document) => document.kind === kind && document.status === 'posted'),
      (document) => document.total,
    );
  // Cancelled documents don't count: 50 + 70 + 9.99 came in, and 85 + 28 + 10.33 + 3.33 + 3.33
  // went out.
  expect([total('grn'), total('dn')]).toEqual([129.99, 129.99]);
  expect([invGL(), checkBooks(S), reconcile(TODAY)]).toEqual([0, [], {}]);
});

test('a cancelled receipt is no longer the oldest, and the setting alone decides on the method', () => {
  const first = doc('grn', 10, 5);
  doc('grn', 10, 7);
  expect(outValue('PIPE', 15)).toBe(85);
  // At average cost, 20 units worth 120 cost 6.00 each, so 15 cost 90.
  S.settings.costing = 'avg';
  expect(outValue('PIPE', 15)).toBe(90);
  S.settings.costing = 'fifo';
  cancelStockDoc(first.id);
  expect(outValue('PIPE', 4)).toBe(28);
});

test('after a change from the average, no issue takes more than the stock is worth', () => {
  S.settings.costing = 'avg';
  doc('grn', 10, 1);
  doc('grn', 10, 9);
  doc('dn', 10);
  S.settings.costing = 'fifo';
  // Ten units are left at 5.00, but their receipt cost 9.00.
  expect(doc('dn', 9).total).toBe(45);
  // The issue is held to 9 × 5.00 = 45. At 9.00 each it would take 81 from stock worth 50.
  expect([itemQty('PIPE'), itemValue('PIPE'), checkBooks(S)]).toEqual([1, 5, []]);
});

test('what was never received is valued at the average cost', () => {
  doc('grn', 2, 5);
  // This adds value without quantity, so the average rises to 12 / 2 = 6.00 while the received
  // units stay at 5.00: 2 × 5.00 + 1 × 6.00 = 16.
  addMove('landed', '2026-07-02', 'PIPE', 'WH-01', 0, 2);
  expect(outValue('PIPE', 3)).toBe(16);
});

test('an approval is asked for what each line takes after those before it', () => {
  doc('grn', 1, 5);
  doc('grn', 10, 7);
  const line = { item: 'PIPE', qty: 1 };
  const note: StockInput = { kind: 'dn', date: '2026-07-01', wh: 'WH-01', lines: [line, line] };
  // Valued independently, both lines would cost 5.
  expect(expectedLines(note).map(({ value }) => value)).toEqual([5, 7]);
});

test('goods whose bill charges nothing come back at no cost', () => {
  const move = { date: TODAY, item: 'PIPE', wh: 'WH-01' };
  const moves = [
    { ...move, id: '1', doc: 'grn', qty: 7, value: 23.31 },
    { ...move, id: '2', doc: 'dn', qty: -3, value: -9.99 },
    { ...move, id: '3', doc: 'bill', qty: 0, value: -13.32, sold: -9.99, receipt: 'grn' },
  ];
  // The bill takes 13.32 + 9.99 = 23.31 off 7 units, 3.33 each, which is all that the issued ones
  // had cost.
  expect(costOfReturn(moves, 'avg', 'dn', 1)).toBe(0);
});
