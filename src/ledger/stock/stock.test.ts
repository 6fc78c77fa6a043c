/*
 * Runs stock documents through real posting and checks quantity, value and ledger balances after
 * each step. Every test starts from a newly opened company, posts through one helper that fills in
 * defaults, then reads stock from the moves and inventory from the ledger, which must agree. Steps
 * within a test build on each other, so the order of postings decides the average and every figure
 * expected later. The groups cover valuation, the entry of each kind of document, the account for
 * a first count, cancelling, changes of the inventory account and refusals.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { keep } from '../../kernel/atomic.ts';
import { setClock } from '../../kernel/clock.ts';
import { S } from '../../kernel/state.ts';
import { bal, invGL } from '../balances/balances.ts';
import { approveBill, saveBill } from '../documents/bills.ts';
import { postVoucher } from '../documents/vouchers.ts';
import { entry, item, role } from '../lookups.ts';
import type { Item, StockDoc } from '../records.ts';
import { checkBooks } from '../rules/check-books.ts';
import { reconcile } from '../testing/reconcile.ts';
import { ledgerOf, openCompany, refusal, TODAY } from '../testing/testing.ts';
import {
  avgCost,
  cancelStockDoc,
  countedAgainst,
  expectedLines,
  itemQty,
  itemValue,
  outValue,
  postStockDoc,
  type StockInput,
  stockMap,
} from './stock.ts';
import { checkItemCategory, checkStockAccount } from './stock-accounts.ts';

beforeEach(() => {
  openCompany();
});

/**
 * Lines are tuples of item, quantity and optional unit cost. `more` is spread last, so it
 * overrides any default. Transfers and adjustments get the customer too, which the head check
 * ignores for them.
 */
const doc = (kind: StockInput['kind'], lines: [item: string, qty: number, cost?: number][], more: Partial<StockInput> = {}) =>
  postStockDoc({
    kind,
    date: '2026-07-01',
    wh: 'WH-01',
    ct: kind === 'grn' ? 'sup' : 'cust',
    lines: lines.map(([item, qty, cost]) => ({ item, qty, cost })),
    ...more,
  });
/**
 * Quantity, value and unit cost of PIPE over all warehouses.
 */
const onHand = () => [itemQty('PIPE'), itemValue('PIPE'), avgCost('PIPE')];

describe('moving average', () => {
  test('issues take the average, the last one all that is left', () => {
    doc('grn', [
      ['PIPE', 10, 5],
      ['PIPE', 10, 6],
    ]);
    expect(onHand()).toEqual([20, 110, 5.5]);
    // 20 units are worth 50 + 60 = 110, so 5 of them take 110 × 5 / 20 = 27.50. The unit cost on
    // the line is derived from that value, not the other way round.
    const first = doc('dn', [['PIPE', 5]]);
    expect(first.lines[0]).toMatchObject({ value: 27.5, cost: 5.5 });
    expect(onHand()).toEqual([15, 82.5, 5.5]);
    expect(doc('dn', [['PIPE', 15]]).total).toBe(82.5);
    expect([...onHand(), invGL()]).toEqual([0, 0, 0, 0]);
  });

  test('three units worth 10.00 leave nothing behind, line by line', () => {
    doc('grn', [
      ['PIPE', 1, 4],
      ['PIPE', 2, 3],
    ]);
    // The moves of a line are stored before the next line is valued. The first takes 10.00 / 3 =
    // 3.33, and the second empties the stock, so it takes the remaining 6.67 instead of a rounded
    // 2 × 3.33 = 6.66.
    const issue = doc('dn', [
      ['PIPE', 1],
      ['PIPE', 2],
    ]);
    expect(issue.lines.map((line) => line.value)).toEqual([3.33, 6.67]);
  });

  test('issuing cheap goods never takes more than their value', () => {
    doc('grn', [['PIPE', 1000, 0.00025]]);
    // The stock is worth 0.25. 999 units come to 0.24975, which rounds to the whole 0.25, so one
    // unit stays with no value. A unit cost rounded to 0.0003 would have taken 0.30.
    doc('dn', [['PIPE', 999]]);
    expect([itemQty('PIPE'), itemValue('PIPE')]).toEqual([1, 0]);
  });

  test('the average and the rest are those of the whole company, whatever the warehouse', () => {
    doc('grn', [['PIPE', 10, 1]]);
    doc('grn', [['PIPE', 10, 2]], { wh: 'WH-02' });
    // Both receipts together are 20 units worth 30, so 10 units cost 15, although those in WH-01
    // came in at 1.
    expect(outValue('PIPE', 10)).toBe(15);
    const moved = doc('trn', [['PIPE', 4]], { wh2: 'WH-02' });
    expect(moved.je).toBeUndefined();
    expect([itemQty('PIPE', 'WH-01'), itemQty('PIPE', 'WH-02'), avgCost('PIPE')]).toEqual([6, 14, 1.5]);
    // WH-02 holds 14 of 20 units, so its share is 30 × 14 / 20 = 21. Its own moves would add up to
    // 20 + 4 × 1.5 = 26.
    const pipes = stockMap().get('PIPE');
    expect([pipes?.qty, pipes?.value, pipes?.at.get('WH-02')]).toEqual([20, 30, { qty: 14, value: 21 }]);
  });

  test('a warehouse is worth its share: nothing when it is empty, and all of them together what the ledger has', () => {
    // Pairs of warehouse and value, in the order in which the warehouses first had a move. With a
    // date, later moves are left out.
    const valuesOn = (date?: string) => [...(stockMap(date).get('PIPE')?.at ?? [])].map(([id, { value }]) => [id, value]);
    doc('grn', [['PIPE', 10, 100]]);
    doc('grn', [['PIPE', 10, 200]], { wh: 'WH-02', date: '2026-07-03' });
    // The average is 3000 / 20 = 150, so this issue costs 1500 although WH-01 received its goods
    // for 1000. Its moves add up to -500, but an empty warehouse must show 0.
    doc('dn', [['PIPE', 10]], { date: '2026-07-04' });
    expect(valuesOn()).toEqual([
      ['WH-01', 0],
      ['WH-02', 1500],
    ]);
    doc('trn', [['PIPE', 5]], { wh: 'WH-02', wh2: 'WH-01', date: '2026-07-04' });
    doc('adj', [['PIPE', 2, 0.01]], { date: '2026-07-04' });
    // 12 units are now worth 1500.02. WH-01 has 7 of them: 1500.02 × 7 / 12 = 875.01. WH-02 gets
    // the rest, 625.01, so rounding can't make the shares differ from the whole.
    expect(valuesOn()).toEqual([
      ['WH-01', 875.01],
      ['WH-02', 625.01],
    ]);
    // Goods that were issued before they had come in.
    doc('dn', [['PIPE', 7]], { date: '2026-06-30' });
    // Valuing and the check of availability count all posted moves, whatever their date, so the 7
    // units cost 875.01 here as well. On 30 June this is the only move, which leaves quantity and
    // value negative, in step with the ledger.
    expect([valuesOn('2026-06-30'), invGL({ to: '2026-06-30' })]).toEqual([[['WH-01', -875.01]], -875.01]);
  });

  test('goods may come at no cost', () => {
    // A cost of zero is accepted; a missing one is refused.
    doc('grn', [['PIPE', 4, 0]]);
    expect(onHand()).toEqual([4, 0, 0]);
  });
});

test('what each kind of document posts', () => {
  expect(
    ledgerOf(
      doc('grn', [
        ['PIPE', 10, 5],
        ['BOLT', 4, 1],
      ]).je,
    ),
  ).toEqual(['Dr Inventory 54.00', 'Cr Goods received not invoiced 54.00 · sup']);
  expect(ledgerOf(doc('dn', [['PIPE', 2]], { proj: 'P1' }).je)).toEqual([
    'Dr Cost of goods sold 10.00 · P1',
    'Cr Inventory 10.00',
  ]);
  // The entry carries the net effect: a loss of 3 × 5 = 15.00 less a find of 2 × 1 = 2.00.
  expect(
    ledgerOf(
      doc('adj', [
        ['PIPE', -3],
        ['BOLT', 2, 1],
      ]).je,
    ),
  ).toEqual(['Dr Inventory adjustments 13.00', 'Cr Inventory 13.00']);
  expect(ledgerOf(doc('adj', [['PIPE', 1, 5]], { adjAcc: '3102' }).je)).toEqual([
    'Dr Inventory 5.00',
    'Cr Opening balance equity 5.00',
  ]);
  // 2 units come in for 10.00 and 2 leave at the average of 5, so nothing is left to post and the
  // document has no entry.
  const even = doc('adj', [
    ['PIPE', 2, 5],
    ['PIPE', -2],
  ]);
  expect([even.je, even.total]).toEqual([undefined, 0]);
});

test('a first count finds opening balances for three days, whatever comes and leaves meanwhile', () => {
  // Buys for 10 without a goods receipt. This takes an account code, while `paid` takes the name
  // of a role.
  const billed = (acc: string, date = TODAY) => {
    const lines = [{ desc: 'x', qty: 1, price: 10, disc: 0, tax: 'O', acc }];
    approveBill(saveBill({ ct: 'sup', date, lines }).id);
  };
  const paid = (acc: string, date = TODAY) =>
    postVoucher({ kind: 'pay', date, method: '1101', amount: 10, counterAcc: role(acc) });
  // Moves today, and with it both the start of the three-day window and the creation time of
  // documents posted afterwards.
  const on = (day: string) => setClock(() => Date.parse(`${day}T12:00:00Z`));
  const opening = role('opening');
  const find = () => doc('adj', [['PIPE', 2, 5]], { adjAcc: opening });
  // Each pair is a step and the account expected after it. The steps share one set of books, so
  // their order matters. On the 19th the window starts on the 16th, which makes the goods of
  // `TODAY` too old; on the 18th it still includes them. The first find, created on the 18th,
  // keeps the count open until the 21st, and the second one doesn't extend it.
  const steps: [step: () => unknown, account: string | undefined][] = [
    [() => doc('grn', [['PIPE', 9, 5]], { date: TODAY }), opening],
    [() => billed(role('inventory')), opening],
    [() => paid('inventory'), opening],
    [() => doc('adj', [['PIPE', -1]], { date: TODAY }), opening],
    [() => doc('dn', [['PIPE', 1]], { date: TODAY }), opening],
    [() => on('2026-07-19'), undefined],
    // Goods of longer ago don't end a count that has begun.
    [() => on('2026-07-18'), opening],
    [find, opening],
    [() => on('2026-07-21'), opening],
    [find, opening],
    // A shop that counts every night has a first count, too.
    [() => on('2026-07-22'), undefined],
    [() => on('2026-07-18'), opening],
    [() => billed(role('rent')), opening],
    [() => billed(role('cogs')), undefined],
  ];
  expect(
    steps.map(([step]) => {
      step();
      return countedAgainst();
    }),
  ).toEqual(steps.map(([, account]) => account));
  // One day before the window that ends on `TODAY` begins. The last case needs no early date,
  // because a purchase booked directly as a cost rules out the opening account on any day.
  const earlier = '2026-07-11';
  for (const buy of [
    () => doc('grn', [['PIPE', 1, 5]], { date: earlier }),
    () => billed(role('inventory'), earlier),
    () => paid('inventory', earlier),
    () => paid('cogs'),
  ]) {
    // The steps above have already bought on the cost of sales, which alone would give undefined,
    // so each case needs its own company.
    openCompany();
    buy();
    expect(countedAgainst()).toBeUndefined();
  }
});

describe('cancelling', () => {
  test('gives stock back at the value it left with, on the first open day', () => {
    doc('grn', [['PIPE', 10, 5]]);
    const issue = doc('dn', [['PIPE', 4]]);
    doc('grn', [['PIPE', 10, 9]]);
    S.settings.lockDate = '2026-07-20';
    // The requested day is locked, so the cancellation moves to the day after the lock. The 4
    // units return at the 20 they left with, not at the present 4 × 7.50 = 30: 120 + 20 = 140.
    cancelStockDoc(issue.id, '2026-07-02');
    expect([itemQty('PIPE'), itemValue('PIPE'), invGL()]).toEqual([20, 140, 140]);
    expect(S.moves.at(-1)).toMatchObject({ doc: `${issue.id}:x`, date: '2026-07-21', qty: 4, value: 20 });
    expect(entry(entry(issue.je)?.reversedBy)?.date).toBe('2026-07-21');
  });

  test('a receipt takes its whole cost with it: that of units that had left comes back from the cost of sales', () => {
    doc('grn', [['PIPE', 10, 1]]);
    const dear = doc('grn', [['PIPE', 10, 19]]);
    // At an average of 10.00.
    doc('dn', [['PIPE', 5]]);
    // Taking out 190 from 15 units worth 150 leaves 5 units at -40. They should be worth 5 × 1, so
    // an adjustment without quantity adds 45 and lowers the cost of sales from 50 to 5.
    cancelStockDoc(dear.id);
    expect([...onHand(), invGL()]).toEqual([5, 5, 1, 5]);
    const adjustment = S.stockDocs.at(-1);
    expect([adjustment?.kind, adjustment?.total, ...ledgerOf(adjustment?.je)]).toEqual([
      'adj',
      45,
      'Cr Cost of goods sold 45.00',
      'Dr Inventory 45.00',
    ]);
    const last = doc('grn', [['PIPE', 5, 30]]);
    doc('dn', [['PIPE', 5]]);
    // No units remain to carry a value: 77.50 - 150 leaves -72.50, and the whole difference goes
    // to the cost of sales.
    cancelStockDoc(last.id);
    expect([itemQty('PIPE'), itemValue('PIPE'), invGL()]).toEqual([0, 0, 0]);
  });

  test.each(['avg', 'fifo'] as const)(
    'a receipt with a mistyped cost leaves no trace when it is entered again (%s)',
    (costing) => {
      S.settings.costing = costing;
      doc('grn', [['PIPE', 2, 10]]);
      const wrong = doc('grn', [['PIPE', 10, 100]]);
      const issue = doc('dn', [['PIPE', 6]]);
      doc('grn', [['PIPE', 10, 10]]);
      cancelStockDoc(wrong.id);
      // The issue first cost 510 at the average, or 420 first in, first out. Both must end at 6 ×
      // 10 = 60, as if the wrong receipt had never been posted.
      expect([itemQty('PIPE'), itemValue('PIPE'), bal('5104'), bal('5106'), bal('2107')]).toEqual([6, 60, 60, 0, 120]);
      // The goods of the delivery come back at what they cost, too.
      cancelStockDoc(issue.id);
      expect([...onHand(), bal('5104'), checkBooks(S)]).toEqual([12, 120, 10, 0, []]);
    },
  );

  test('wrong opening stock leaves its own day, and its cost the sales that came later', () => {
    const wrong = doc('adj', [['PIPE', 10, 100]], { opening: true, adjAcc: '3102', date: '2026-01-01' });
    doc('grn', [['PIPE', 10, 10]]);
    doc('dn', [['PIPE', 5]]);
    cancelStockDoc(wrong.id);
    // The issue cost 1100 × 5 / 20 = 275. The opening stock is gone from its own day, but the
    // correction of -225 is posted on the day of cancelling, so earlier cost of sales stays as
    // reported.
    expect([invGL({ to: '2026-06-30' }), invGL(), bal('5104', { to: '2026-07-14' }), bal('5104')]).toEqual([0, 50, 275, 50]);
  });

  test('is refused once the goods have left or the document is billed', () => {
    const receipt = doc('grn', [['PIPE', 10, 5]]);
    const issue = doc('dn', [['PIPE', 4]]);
    expect(refusal(() => cancelStockDoc(receipt.id))).toBe(
      'Cannot cancel: part of the received quantity of Pipe was already issued',
    );
    // The refusal needs the link in both directions: the delivery names the invoice, and the
    // invoice names the delivery. Clearing `invoiced` below is enough to release it.
    S.sales.push({ id: 'sale', dn: issue.id } as never);
    issue.invoiced = 'sale';
    expect(refusal(() => cancelStockDoc(issue.id))).toMatch(
      /^This delivery is invoiced. First issue a credit note for the whole of invoice/,
    );
    issue.invoiced = '';
    cancelStockDoc(issue.id);
    S.bills.push({ id: 'bill', grn: receipt.id } as never);
    receipt.billed = 'bill';
    expect(refusal(() => cancelStockDoc(receipt.id))).toBe('This receipt is billed. Cancel the bill first');
    receipt.billed = '';
    // Works only now that the cancelled delivery has brought its 4 units back. Before that, 6 on
    // hand could not cover the 10 received.
    cancelStockDoc(receipt.id);
    expect([itemQty('PIPE'), invGL()]).toEqual([0, 0]);
    expect(refusal(() => cancelStockDoc(receipt.id))).toBe('Document is not posted');
  });
});

/** Adds the category SP, whose goods are on the account "Consumables", and OIL with the usual accounts. */
function addCategories(): void {
  const account = { parent: '11', type: 'asset', ar: '', postable: true, active: true, role: null } as const;
  S.accounts.push({ ...account, code: '1109', en: 'Consumables' });
  const [general] = S.itemCats;
  // Both copy the first category, so SP differs from it by its inventory account, while OIL shares
  // that account.
  if (general) S.itemCats.push({ ...general, id: 'SP', code: 'SP', invAcc: '1109' }, { ...general, id: 'OIL', code: 'OIL' });
}

test('after an item has moved to a category with another account, what is cancelled comes back there', () => {
  addCategories();
  const receipt = doc('grn', [
    ['PIPE', 10, 5],
    ['BOLT', 10, 1],
  ]);
  const issue = doc('dn', [
    ['PIPE', 10],
    ['BOLT', 3],
  ]);
  // The item is changed directly, at a moment when it has no stock, which is when
  // `checkItemCategory` would allow it too.
  Object.assign(item('PIPE') as Item, { cat: 'SP' });
  const reversalOf = ({ id, je }: StockDoc) => {
    cancelStockDoc(id);
    return ledgerOf(entry(je)?.reversedBy);
  };
  // Reversals use the item's present account: the pipes' 50 goes to Consumables, the bolts' 3 to
  // Inventory. Returning the pipes to the former account would leave stock there that no item
  // accounts for.
  expect(reversalOf(issue)).toEqual(['Cr Cost of goods sold 53.00', 'Dr Consumables 50.00', 'Dr Inventory 3.00']);
  expect([bal('1108'), bal('1109'), reconcile(TODAY)]).toEqual([10, 50, {}]);
  expect(reversalOf(receipt)).toEqual([
    'Dr Goods received not invoiced 60.00 · sup',
    'Cr Consumables 50.00',
    'Cr Inventory 10.00',
  ]);
  expect([bal('1108'), bal('1109'), reconcile(TODAY)]).toEqual([0, 0, {}]);
});

test('stock stays on its inventory account, and an approval is asked for the value that is posted', () => {
  addCategories();
  const change = (category: string) => refusal(() => checkItemCategory('PIPE', category));
  expect(change('SP')).toBe('not refused');
  doc('grn', [['PIPE', 10, 5]]);
  expect([
    change('OIL'),
    change('SP'),
    refusal(() => checkStockAccount('1108')),
    refusal(() => checkStockAccount('1109')),
  ]).toEqual([
    'not refused',
    'The item has stock on 1108 · Inventory, and the new category uses another account',
    'The account carries stock, so it cannot be deactivated',
    'not refused',
  ]);
  // The cost given on the outgoing line is ignored: 4 units leave at the average of 5, for 20. The
  // incoming line keeps its own cost, 2 × 7 = 14.
  const lines = [
    { item: 'PIPE', qty: -4, cost: 0.01 },
    { item: 'PIPE', qty: 2, cost: 7 },
  ];
  expect(expectedLines({ kind: 'adj', date: '2026-07-01', wh: 'WH-01', lines }).map(({ value }) => value)).toEqual([20, 14]);
});

test('a refused document leaves no trace in the books and takes no number', () => {
  doc('grn', [['PIPE', 10, 5]]);
  // The functions run at the end, after the period is locked, an account closed and a role
  // removed. The missing role would stop every receipt, so the earlier cases also prove that their
  // own checks come first. The delivery of 6 and 5 shows that lines of one item are added up
  // before they are compared with the 10 available.
  const cases: [string, () => unknown][] = [
    ['Choose a warehouse', () => doc('grn', [['PIPE', 1, 1]], { wh: 'X' })],
    ['Choose the destination warehouse', () => doc('trn', [['PIPE', 1]])],
    ['Source and destination are the same', () => doc('trn', [['PIPE', 1]], { wh2: 'WH-01' })],
    ['Choose a supplier', () => doc('grn', [['PIPE', 1, 1]], { ct: '' })],
    ['Add at least one item', () => doc('grn', [])],
    [
      'Choose a stock item on line 2',
      () =>
        doc('grn', [
          ['PIPE', 1, 1],
          ['?', 1, 1],
        ]),
    ],
    ['Quantity cannot be zero', () => doc('adj', [['PIPE', 0.00001, 1]])],
    ['Quantity must be greater than zero on line 1', () => doc('dn', [['PIPE', -1]])],
    ['Enter the unit cost', () => doc('grn', [['PIPE', 1]])],
    [
      'Insufficient stock for Pipe in Main warehouse: available 10',
      () =>
        doc('dn', [
          ['PIPE', 6],
          ['PIPE', 5],
        ]),
    ],
    [
      'The period is locked through 2026-06-30. Cannot post on 2026-06-30',
      () => doc('grn', [['PIPE', 1, 1]], { date: '2026-06-30' }),
    ],
    ['Missing system account: grni', () => doc('grn', [['PIPE', 1, 1]])],
    ['Account is inactive: 5206 · Zakat', () => doc('adj', [['PIPE', 1, 1]], { adjAcc: '5206' })],
  ];
  S.settings.lockDate = '2026-06-30';
  const closed = S.accounts.find((account) => account.code === '5206');
  if (closed) closed.active = false;
  const found = S.accounts.find((account) => account.code === role('grni'));
  if (found) keep(found).role = null;
  expect(cases.map(([, run]) => refusal(run))).toEqual(cases.map(([text]) => text));
});
