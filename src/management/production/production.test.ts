/*
 * Runs bills of materials and production orders against a real set of books, and checks stock,
 * ledger and the book rules together. Each test starts from a fresh company with one saved bill
 * for `RACK`; the helpers receive materials and build orders for that bill. Most tests produce an
 * order and then cancel it or provoke a refusal. Work in progress returning to zero and
 * `checkBooks` finding nothing are the recurring signs that the books are whole.
 */
import { beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { acc, entry, openBooks } from '../../ledger/lookups.ts';
import type { Item } from '../../ledger/records.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { cancelStockDoc, itemQty, itemValue, postStockDoc, trkPrep } from '../../ledger/stock/stock.ts';
import { ledgerOf, openCompany, refusal } from '../../ledger/testing/testing.ts';
import { serialsAt, slotBal } from '../../warehouse/tracking/slots.ts';
import { install as tracking } from '../../warehouse/tracking/tracking.ts';
import { type BomInput, bom, bomCost, saveBom } from './bill-of-materials.ts';
import { install } from './order-documents.ts';
import { cancelProduction, pord, produce, saveOrder } from './production.ts';

const date = '2026-07-01';
/**
 * One batch gives 10 racks, so an order for 25 takes 2.5 batches: 5 pipes, 1.25 bolts, 250 of
 * labour and 125 of overhead.
 */
const input: BomInput = {
  code: 'BOM-001',
  item: 'RACK',
  out: 10,
  labour: 100,
  ovh: 50,
  lines: [
    { item: 'PIPE', qty: 2 },
    { item: 'BOLT', qty: 0.5 },
  ],
};
const receive = (wh: string): unknown =>
  postStockDoc({
    kind: 'grn',
    ct: 'sup',
    date,
    wh,
    lines: [
      { item: 'PIPE', qty: 100, cost: 12.5 },
      { item: 'BOLT', qty: 100, cost: 3 },
    ],
  });
/**
 * Looks up the bill when it is called, because `beforeEach` saves a new one for each test.
 */
const order = (qty: number, wh = 'WH-01') => ({ bom: S.boms[0]?.id ?? '', qty, wh, date });
const workInProgress = (): number => bal(openBooks.role('wip') ?? '');

// The hooks are installed once, since they wrap shared functions; only the company is opened anew
// for each test.
beforeAll(() => {
  install();
  tracking();
});

beforeEach(() => {
  openCompany((d) => {
    d.items.push({ id: 'RACK', code: 'RACK', ar: 'رف', en: 'Rack', type: 'stock', price: 20 });
  });
  saveBom('', input);
});

describe('a bill of materials', () => {
  test('costs a quantity at the average cost of its materials', () => {
    receive('WH-01');
    const bill = bom(S.boms[0]?.id);
    expect(bill && bomCost(bill, 25)).toEqual({
      units: 25,
      mats: [
        { item: 'PIPE', qty: 5, unit: 12.5, value: 62.5 },
        { item: 'BOLT', qty: 1.25, unit: 3, value: 3.75 },
      ],
      mat: 66.25,
      lab: 250,
      ovh: 125,
      total: 441.25,
    });
  });

  // Each case spoils one part of the valid input, and its title is the expected reason. The two
  // lines of the second case count as no material: one lacks an item, the other a quantity. The
  // last case changes nothing and fails because `beforeEach` has already used the code.
  test.each<[string, Partial<BomInput>]>([
    ['Choose the finished product', { item: '' }],
    [
      'Add at least one material',
      {
        lines: [
          { item: '', qty: 4 },
          { item: 'PIPE', qty: 0 },
        ],
      },
    ],
    ['A product cannot be its own material', { lines: [{ item: 'RACK', qty: 1 }] }],
    ['A bill of materials takes no negative figures', { labour: -1 }],
    ['A bill of materials takes no negative figures', { lines: [{ item: 'PIPE', qty: -1 }] }],
    ['Code already used', {}],
  ])('is refused: %s', (reason, wrong) => {
    expect(refusal(() => saveBom('', { ...input, ...wrong }))).toBe(reason);
  });
});

describe('a production order', () => {
  test('moves materials, labour and overhead into the product, and back when it is cancelled', () => {
    receive('WH-01');
    const made = produce('', order(25));
    expect(made).toMatchObject({ no: 'MO-00001', status: 'posted', item: 'RACK', mat: 66.25, conv: 375, total: 441.25 });
    expect(ledgerOf(made.cj)).toEqual([
      'Dr Work in progress 375.00',
      'Cr Production labour absorbed 250.00',
      'Cr Production overhead absorbed 125.00',
    ]);
    expect(['wip', 'mfg_lab', 'mfg_ovh'].map(openBooks.role)).toEqual(['1109', '5105', '5107']);
    // The product carries 66.25 of materials plus 375 of labour and overhead, 441.25 in all, and
    // 100 - 5 pipes remain.
    expect([itemQty('RACK', 'WH-01'), itemValue('RACK'), itemQty('PIPE'), workInProgress()]).toEqual([25, 441.25, 95, 0]);

    cancelProduction(made.id);
    expect([itemQty('RACK'), itemQty('PIPE'), itemValue('PIPE'), workInProgress()]).toEqual([0, 100, 1250, 0]);
    expect([entry(made.cj)?.reversedBy, pord(made.id)?.status, checkBooks(S)]).toEqual([expect.any(String), 'cancelled', []]);
    expect(refusal(() => cancelProduction(made.id))).toBe('The production order is not produced');
  });

  test('posts what a rounded unit cost leaves over, without labour and overhead nothing else', () => {
    // 80 pipes at 12.5 cost 1,000. Over 3,000 racks that is 0.3333 each after rounding, so the
    // receipt is worth 999.90 and 0.10 stays in work in progress until the rounding entry moves it
    // to inventory.
    saveBom(S.boms[0]?.id ?? '', { ...input, out: 3000, labour: 0, ovh: 0, lines: [{ item: 'PIPE', qty: 80 }] });
    receive('WH-01');
    const made = produce('', order(3000));
    expect([made.cj, ledgerOf(made.rj)]).toEqual([undefined, ['Dr Inventory 0.10', 'Cr Work in progress 0.10']]);
    expect([workInProgress(), checkBooks(S)]).toEqual([0, []]);
  });

  test('keeps its stock documents until it is cancelled', () => {
    receive('WH-01');
    const made = produce('', order(25));
    const reason = 'The document belongs to production order MO-00001. Cancel the production order instead';
    expect(refusal(() => cancelStockDoc(made.rcv ?? ''))).toBe(reason);

    // Older books may have one that was cancelled on its own.
    made.status = 'draft';
    // The guard on stock documents stops only those of posted orders, so the order has to pass for
    // a draft during this call.
    cancelStockDoc(made.rcv ?? '');
    made.status = 'posted';
    // Without the receipt, the full 441.25 is back in work in progress, and the book rule finds
    // one of the two named documents missing.
    expect([workInProgress(), checkBooks(S)]).toEqual([
      441.25,
      [{ code: 'production', ref: made.id, ar: expect.any(String), en: reason }],
    ]);
    // Skips the receipt that is already cancelled. Taking back the issue (66.25) and the labour
    // and overhead entry (375) clears the 441.25.
    cancelProduction(made.id);
    expect([itemQty('PIPE'), workInProgress(), checkBooks(S)]).toEqual([100, 0, []]);
  });

  test('leaves nothing behind when it is refused', () => {
    receive('WH-02');
    // The pipes lie in WH-02 while the order draws on WH-01.
    expect(refusal(() => produce('', order(25)))).toBe('Not enough Pipe: need 5, have 0');
    receive('WH-01');
    expect(refusal(() => produce('', order(0)))).toBe('Enter the quantity to produce');
    expect(refusal(() => produce('', { ...order(1), bom: '' }))).toBe('Choose a bill of materials');
    // The receipt of the product, the last step but one, asks for a lot number.
    const unwrap = trkPrep.wrap('test', () => ({ lines }) => {
      if (lines[0]?.item === 'RACK') throw new Error('Enter the lot number');
    });
    const draft = saveOrder('', order(25));
    const before = JSON.stringify(S);
    expect(() => produce(draft.id, order(30))).toThrow('Enter the lot number');
    unwrap();
    // The draft must still say 25 and not the 30 that was typed, and the work in progress account
    // opened on the way must be gone.
    expect([JSON.stringify(S) === before, acc('1109')]).toEqual([true, undefined]);
  });

  test('whose product was partly sold is not cancelled', () => {
    receive('WH-01');
    const made = produce('', order(25));
    postStockDoc({ kind: 'dn', ct: 'cust', date, wh: 'WH-01', lines: [{ item: 'RACK', qty: 1 }] });
    // The receipt is cancelled before the issue, so a sold rack stops the whole cancellation.
    expect(refusal(() => cancelProduction(made.id))).toMatch('part of the received quantity of Rack was already issued');
  });
});

test('products and materials take the lots and serial numbers that the order names', () => {
  const [pipe, , rack] = S.items as [Item, Item, Item];
  // Tracking is switched on before the goods receipt, so that the pipes come in with their serial
  // numbers.
  Object.assign(pipe, { track: 'serial' });
  Object.assign(rack, { track: 'lot' });
  const sns = ['P1', 'P2', 'P3'];
  const lines = [
    { item: 'PIPE', qty: 3, cost: 12.5, sns },
    { item: 'BOLT', qty: 100, cost: 3 },
  ];
  postStockDoc({ kind: 'grn', ct: 'sup', date, wh: 'WH-01', lines });
  const materials = { item: 'PIPE', sns: ['P1', 'P3'] };
  // Materials are issued before the product is received, so missing serial numbers are reported
  // first and the lot only once they are given.
  expect(refusal(() => produce('', { ...order(10), tracked: [] }))).toBe('Enter the serial numbers of Pipe');
  expect(refusal(() => produce('', { ...order(10), tracked: [materials] }))).toBe('Enter the lot number of Rack');
  // Ten racks are one batch and take two pipes. P1 and P3 are named, so P2 must be the one left.
  const made = produce('', { ...order(10), tracked: [materials, { item: 'RACK', lot: 'L7', exp: '2027-03-31' }] });
  expect(serialsAt('PIPE').map(({ sn }) => sn)).toEqual(['P2']);
  expect(slotBal('RACK')).toMatchObject([{ lot: 'L7', exp: '2027-03-31', qty: 10 }]);
  cancelProduction(made.id);
  expect([serialsAt('PIPE').length, itemQty('RACK'), checkBooks(S)]).toEqual([3, 0, []]);
});
