/*
 * Tests how columns are found by arithmetic: short CSV texts without titles go through `bCSV` and
 * `contentsOf` to `relatedColumns`, and the resulting map of keys to positions must match exactly.
 */
import { expect, test } from 'vitest';
import { bCSV } from '../../workbooks/table-file.ts';
import { contentsOf } from './column-contents.ts';
import { relatedColumns } from './column-relations.ts';
import type { Relation } from './import-columns.ts';

/**
 * A row without a quantity or cost, such as the total of 29, counts neither for nor against.
 */
const PRODUCT: Relation = { keys: ['qty', 'cost', 'value'], fits: ([q = 0, c = 0, v = 0]) => (q && c ? q * c === v : undefined) };
/**
 * Paid and open can swap, as 30 - 10 = 20 and 30 - 20 = 10, so the figures alone only settle the
 * total.
 */
const REST: Relation = { keys: ['total', 'paid', 'open'], fits: ([t = 0, p = 0, o = 0]) => (p ? t - p === o : undefined) };
const RUNNING: Relation = {
  keys: ['in', 'out', 'balance'],
  // The oldest row has zeros for `before` and tells nothing; then 100 - 30 = 70 and 70 + 5 = 75.
  fits: ([paidIn = 0, out = 0, balance = 0], [, , before = 0]) => (before ? before + paidIn - out === balance : undefined),
};

test.each<[what: string, relation: Relation, known: Record<string, number>, rows: string, found: object]>([
  [
    'a quantity and a value beside a known cost and a year',
    PRODUCT,
    { cost: 2 },
    'Pen,2024,5,3,15\nInk,2025,7,2,14\nPad,2025,1,0,0\nTotal,,,,29',
    { cost: 2, qty: 3, value: 4 },
  ],
  ['figures that could change places', REST, {}, '30,10,20\n50,10,40\n7,,7', { total: 0 }],
  ['a running balance', RUNNING, {}, 'a,,100,100\nb,30,,70\nc,,5,75', { in: 2, out: 1, balance: 3 }],
  ['one with the latest row first', RUNNING, {}, 'c,,5,75\nb,30,,70\na,,100,100', { in: 2, out: 1, balance: 3 }],
  ['no relation', PRODUCT, {}, '1,2,3\n4,5,6\n7,8,9', {}],
])('columns are told by %s', (_, relation, known, rows, found) => {
  expect(relatedColumns(contentsOf(bCSV(rows)), [relation], known)).toEqual(found);
});

test('where figures could change places, the titles decide', () => {
  // One point for `open` at position 1 breaks the tie, which leaves `paid` at 2.
  const likeness = (key: string, at: number): number => Number(key === 'open' && at === 1);
  expect(relatedColumns(contentsOf(bCSV('30,20,10\n50,40,10')), [REST], {}, likeness)).toEqual({
    total: 0,
    open: 1,
    paid: 2,
  });
});
