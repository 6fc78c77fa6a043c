/*
 * Tests allocating and cancelling landed costs on a company that is opened anew for each test,
 * with one receipt of two items already posted. Small helpers receive, deliver and allocate
 * through the ledger's own functions, and `expectTied` then compares stock and ledger. The order
 * of steps within a test matters, because the goods that have left before an allocation decide how
 * much of it goes to cost of sales. Besides worked examples there are tests for refusals, for two
 * people acting at once and for a long random sequence.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { invGL } from '../../ledger/balances/balances.ts';
import { approveBill, saveBill } from '../../ledger/documents/bills.ts';
import { entry } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { inTransit } from '../../ledger/stock/awaited-goods.ts';
import { cancelStockDoc, itemQty, itemValue, postStockDoc, stockMap } from '../../ledger/stock/stock.ts';
import { reconcile } from '../../ledger/testing/reconcile.ts';
import { ledgerOf, openCompany, refusal, refusedAfter, TODAY } from '../../ledger/testing/testing.ts';
import { stockCard } from '../../shell/master-data/stock-card.ts';
import { cancelLandedCosts, type LandedInput, ldAlloc, ldClr, postLandedCosts } from './landed-costs.ts';

/**
 * The worked example: 100 pipes at 30.00 and 50 bolts at 20.00 were received, 60 pipes were delivered since. Costs of
 * 1,000.00 by value: 750.00 for the pipes, of which 40 in 100 are on hand, and 250.00 for the bolts.
 */
let receipt = '';

/**
 * Returns the id, which the tests pass on in `grns`. The default date is that of the first
 * receipt, before the deliveries of 10 July.
 */
const receive = (item: string, qty: number, cost: number, date = '2026-07-01'): string =>
  postStockDoc({ kind: 'grn', date, wh: 'WH-01', ct: 'sup', lines: [{ item, qty, cost }] }).id;
const deliver = (item: string, qty: number): unknown =>
  postStockDoc({ kind: 'dn', date: '2026-07-10', wh: 'WH-01', ct: 'cust', lines: [{ item, qty }] });

// This hook runs before the one inside `describe`, so the receipt is there when 60 pipes are
// delivered. The company is opened first because the receipt is posted into it.
beforeEach(() => {
  openCompany();
  receipt = postStockDoc({
    kind: 'grn',
    date: '2026-07-01',
    wh: 'WH-01',
    ct: 'sup',
    lines: [
      { item: 'PIPE', qty: 100, cost: 30 },
      { item: 'BOLT', qty: 50, cost: 20 },
    ],
  }).id;
});

/**
 * `fields` comes last and replaces whole properties, so `amount` has no effect when a test gives
 * its own `costs`. `ldClr` is called even then, because the default costs are built first.
 */
const allocate = (fields: Partial<LandedInput> = {}, amount = 1000) =>
  postLandedCosts({
    date: '2026-07-12',
    grns: [receipt],
    basis: 'value',
    costs: [{ d: 'Freight', acc: ldClr(), amt: amount }],
    ...fields,
  });

/** The value of the stock and of goods on their way equals the inventory account on every day, and no rule is broken. */
function expectTied(): void {
  // The days lie before the receipt, between the steps, on the day of the allocation and after it,
  // so a value posted on a wrong date shows up. The day is compared along with the sum to name it
  // when the test fails.
  for (const day of ['2026-06-30', '2026-07-05', '2026-07-11', '2026-07-12', TODAY, '2026-12-31'])
    expect([day, sum([...stockMap(day).values()], ({ value }) => value) + inTransit(day)]).toEqual([day, invGL({ to: day })]);
  expect(reconcile(TODAY)).toEqual({});
  expect(checkBooks(S)).toEqual([]);
}

test('freight that was billed on the inventory account is part of the goods, not on its way', () => {
  const freight = { desc: 'Freight', qty: 1, price: 1000, tax: 'S', acc: '1108' };
  approveBill(saveBill({ ct: 'sup', date: '2026-07-05', lines: [freight] }).id);
  // Nothing has been sold, so the 1,000.00 are credited to the inventory account and debited to it
  // again. Its balance stays the same, while the amount passes from goods on their way to the
  // stock value.
  const { id } = allocate({ costs: [{ d: 'Freight', acc: '1108', amt: 1000 }] });
  expectTied();
  expect([inTransit('2026-07-11'), inTransit(TODAY)]).toEqual([1000, 0]);
  cancelLandedCosts(id);
  expectTied();
});

describe('part of the goods is sold', () => {
  beforeEach(() => deliver('PIPE', 60));

  test('the goods on hand take their part, cost of sales the rest', () => {
    const record = allocate();
    expect(record.lines).toEqual([
      { item: 'PIPE', wh: 'WH-01', share: 750, stock: 300, sold: 450 },
      { item: 'BOLT', wh: 'WH-01', share: 250, stock: 250, sold: 0 },
    ]);
    // Inventory takes 300.00 for the pipes and 250.00 for the bolts.
    expect(ledgerOf(record.je)).toEqual([
      'Dr Inventory 550.00',
      'Dr Cost of goods sold 450.00',
      'Cr Import costs to be allocated 1,000.00',
    ]);
    // The 40 pipes left were worth 1,200.00 and gain 300.00; the 50 bolts were worth 1,000.00 and
    // gain 250.00.
    expect([itemValue('PIPE'), itemValue('BOLT')]).toEqual([1500, 1250]);
    expectTied();
  });

  test('cancelling takes the same values back on the day of the reversed entry', () => {
    const record = allocate();
    // With July locked, the reversal falls on 1 August. The two stock moves must carry the date of
    // the reversing entry, or stock and inventory account would differ on the days between.
    S.settings.lockDate = '2026-07-31';
    cancelLandedCosts(record.id);
    const days = S.moves.filter(({ doc }) => doc === `${record.id}:x`).map(({ date }) => date);
    expect([...days, entry(entry(record.je)?.reversedBy)?.date]).toEqual(['2026-08-01', '2026-08-01', '2026-08-01']);
    expect([itemValue('PIPE'), itemValue('BOLT')]).toEqual([1200, 1000]);
    expectTied();
    expect(refusal(() => cancelLandedCosts(record.id))).toBe('This allocation has already been cancelled');
  });

  test('value is not taken from goods that are gone', () => {
    const record = allocate();
    // The last 40 pipes take the added 300.00 with them to cost of sales. Cancelling can't take
    // that amount from an empty stock, so the last entry gives it back to inventory and credits
    // cost of sales.
    deliver('PIPE', 40);
    cancelLandedCosts(record.id);
    expect([itemQty('PIPE'), itemValue('PIPE'), itemValue('BOLT')]).toEqual([0, 0, 1000]);
    expect(ledgerOf(S.entries.at(-1))).toEqual(['Cr Cost of goods sold 300.00', 'Dr Inventory 300.00']);
    expectTied();
  });

  test('an allocation dated before the delivery, and one after the receipt is cancelled', () => {
    // Posted after the delivery but dated five days before it, so the books must also tie on the
    // days between the two dates.
    const record = allocate({ date: '2026-07-05' });
    expectTied();
    const other = receive('PIPE', 10, 30);
    allocate({ grns: [other] });
    cancelStockDoc(other);
    expectTied();
    cancelLandedCosts(record.id);
    expectTied();
  });
});

test('goods that were moved to another warehouse are still on hand', () => {
  // Only 40 pipes stay in the first warehouse, yet the full 750.00 goes to stock, since the share
  // left of a receipt is counted wherever the goods are.
  postStockDoc({ kind: 'trn', date: '2026-07-10', wh: 'WH-01', wh2: 'WH-02', lines: [{ item: 'PIPE', qty: 60 }] });
  expect(allocate().lines.map(({ stock, sold }) => [stock, sold])).toEqual([
    [750, 0],
    [250, 0],
  ]);
  expectTied();
});

test('several receipts of an item: at average cost, the goods on hand are those of all receipts alike', () => {
  deliver('PIPE', 60);
  const later = receive('PIPE', 50, 60);
  deliver('PIPE', 30);
  // By quantity, 2,000.00 over 50, 100 and 50 units gives 500.00, 1,000.00 and 500.00. Of the
  // first receipt 40 pipes were left; with 50 more there were 90, of which 60 remain after the
  // second delivery. So two thirds of the later receipt are on hand, 333.33, and of the first 40%
  // times two thirds, 266.67.
  const { lines } = allocate({ grns: [later, receipt], basis: 'qty' }, 2000);
  expect(lines.map(({ stock, sold }) => [stock, sold])).toEqual([
    [333.33, 166.67],
    [266.67, 733.33],
    [500, 0],
  ]);
  expectTied();
});

test('all goods sold: everything is cost of sales, and the stock has no value', () => {
  deliver('PIPE', 100);
  deliver('BOLT', 50);
  const record = allocate();
  expect(ledgerOf(record.je)).toEqual(['Dr Cost of goods sold 1,000.00', 'Cr Import costs to be allocated 1,000.00']);
  // The card shows two lines, the receipt and the delivery. An allocation that adds no value to
  // the stock adds no line.
  expect([itemValue('PIPE'), itemValue('BOLT'), stockCard('PIPE').length]).toEqual([0, 0, 2]);
  cancelLandedCosts(record.id);
  expectTied();
});

describe('shares', () => {
  const sharesOf = (grns: string[], amount: number, basis: LandedInput['basis']): number[] =>
    ldAlloc(grns, [{ d: '', acc: '', amt: amount }], basis).lines.map(({ share }) => share);

  test('by quantity, equally, and with a rest on the last line', () => {
    const [ten, thirty] = [receive('PIPE', 10, 7), receive('BOLT', 30, 1)];
    expect(sharesOf([ten, thirty], 400, 'qty')).toEqual([100, 300]);
    // The first receipt has two lines and the other has one, so 100.00 is divided by three and the
    // last line takes the odd cent.
    expect(sharesOf([receipt, ten], 100, 'eq')).toEqual([33.33, 33.33, 33.34]);
    // Goods received for nothing give no values to divide by, so the whole amount ends up on the
    // last line.
    const free = [receive('PIPE', 1, 0), receive('BOLT', 1, 0)];
    expect(sharesOf(free, 100, 'value')).toEqual([0, 100]);
  });

  test('a few cents over many lines never make a share negative', () => {
    // An equal share would be half a cent. Rounded up on ten lines it would come to 0.10, so the
    // shares stop once the 0.05 is used up.
    const many = Array.from({ length: 10 }, () => receive('PIPE', 1, 1));
    expect(sharesOf(many, 0.05, 'eq')).toEqual([0.01, 0.01, 0.01, 0.01, 0.01, 0, 0, 0, 0, 0]);
  });
});

test('costs on one account are one credit, and amounts below a cent are left out', () => {
  const acc = ldClr();
  // Only 600 and 400 count. Zero, the negative amount and 0.004 are dropped before posting, which
  // leaves two costs and a total of 1,000.00.
  const costs = [600, 400, 0, -5, 0.004].map((amt) => ({ d: '', acc, amt }));
  const record = allocate({ costs });
  expect(ledgerOf(record.je)).toEqual(['Dr Inventory 1,000.00', 'Cr Import costs to be allocated 1,000.00']);
  expect([record.no, record.total, record.costs.length]).toEqual(['LC-00001', 1000, 2]);
});

test.each<[fields: Partial<LandedInput>, reason: string]>([
  [{ grns: [] }, 'Choose at least one goods receipt'],
  [{ grns: ['gone'] }, 'The goods receipt is not posted'],
  [{ costs: [{ d: '', acc: '2101', amt: 0 }] }, 'Enter at least one cost'],
  [{ date: '2026-01-31' }, 'The period is locked through 2026-01-31. Cannot post on 2026-01-31'],
  [{ costs: [{ d: '', acc: '21', amt: 5 }] }, 'Cannot post to a header account: 21 · Current liabilities'],
])('refuses %j without a trace', (fields, reason) => {
  // `allocate` asks for the clearing account in each case, so it is opened beforehand and doesn't
  // count as a change made by the refused attempt.
  ldClr();
  S.settings.lockDate = '2026-01-31';
  expect(refusal(() => allocate(fields))).toBe(reason);
});

test('two people: the same costs are posted once and cancelled once', () => {
  ldClr();
  // Both attempts count the same number of earlier allocations for the receipt, so they claim the
  // same unique key and the second is refused.
  expect(
    refusedAfter(
      () => allocate(),
      () => allocate(),
    ),
  ).toContain('landed costs of a receipt');
  const { id } = allocate();
  expect(
    refusedAfter(
      () => cancelLandedCosts(id),
      () => cancelLandedCosts(id),
    ),
  ).toEqual(expect.arrayContaining(['reversal', 'stock']));
});

test('two people: costs are not added to goods that somebody else delivers meanwhile', () => {
  ldClr();
  // The allocation was worked out with 100 pipes on hand and would add 750.00 to their value.
  // After the other person's delivery no units are left to carry it.
  expect(
    refusedAfter(
      () => deliver('PIPE', 100),
      () => allocate(),
    ),
  ).toContain('stock value');
});

test('the books tie after anything that may happen to the goods', () => {
  let seed = 7;
  // The fixed seed gives the same sequence on each run, so a failure can be repeated. With no
  // allocations yet, `random(0)` is NaN, which finds no record, and the attempt goes on with an
  // empty id.
  const random = (below: number): number => {
    seed = (seed * 48271) % 2147483647;
    return seed % below;
  };
  const bases = ['value', 'qty', 'eq'] as const;
  const attempts = [
    () => receive('PIPE', 1 + random(9), random(50) / 7),
    () => deliver(random(2) ? 'PIPE' : 'BOLT', 1 + random(60)),
    () => {
      // Takes the last one to three posted receipts, so that several receipts of one item are
      // often allocated together.
      const grns = S.stockDocs.filter(({ kind, status }) => kind === 'grn' && status === 'posted').slice(-1 - random(3));
      allocate({ grns: grns.map(({ id }) => id), basis: bases[random(3)] ?? 'eq' }, random(100000) / 100);
    },
    () => cancelLandedCosts(S.landed[random(S.landed.length)]?.id ?? ''),
    () => cancelStockDoc(S.stockDocs[random(S.stockDocs.length)]?.id ?? ''),
  ];
  for (let step = 0; step < 400; step++) {
    const attempt = attempts[random(attempts.length)] as () => unknown;
    // An attempt may well be refused, for example a delivery of more than is in stock. Only a
    // message that contains `changed` fails the test.
    expect(refusal(attempt)).not.toContain('changed');
  }
  // Makes sure that the sequence really got as far as cancelling, since a run of mere refusals
  // would leave the books tied as well.
  expect(S.landed.filter(({ status }) => status === 'cancelled').length).toBeGreaterThan(5);
  expectTied();
});
