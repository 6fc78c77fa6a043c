/*
 * These tests drive a warehouse stock count from opening to posting and check the stock documents,
 * stock on hand and ledger that come out of it. Before each test a fresh company is opened and a
 * receipt puts known goods on the shelves, so the expected differences can be worked out by hand.
 * Scans enter through the screen's scan functions or straight through addScan; both end in
 * S.countScans, from which cntRows works out the differences that postCount adjusts. The order is
 * open, scan, finish, post, and several tests break it on purpose. Current user, clock, UI and S
 * are shared state, so the order of steps within a test matters.
 */
import { beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { append } from '../../kernel/atomic.ts';
import { setClock } from '../../kernel/clock.ts';
import { uid } from '../../kernel/random.ts';
import { S, UI } from '../../kernel/state.ts';
import { invGL } from '../../ledger/balances/balances.ts';
import { role } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import type { Item, StockDocLine } from '../../ledger/records.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { cancelStockDoc, itemQty, postStockDoc, type StockInput } from '../../ledger/stock/stock.ts';
import { as, ledgerOf, newUser, openCompany, refusal, refusedAfter, TODAY } from '../../ledger/testing/testing.ts';
import { approveRequest, rejectRequest, withdrawRequest } from '../../tenancy/approvals/approvals.ts';
import { defaultRoles } from '../../tenancy/roles.rules.ts';
import { slotBal } from '../tracking/slots.ts';
import { install as tracking } from '../tracking/tracking.ts';
import { cntRows, unscanned } from './count-rows.ts';
import { takeCode, takePending } from './count-scanning.ts';
import type { CountScan, StockCount } from './counts.rules.ts';
import {
  addScan,
  cancelCount,
  createCount,
  finishCount,
  hidesBook,
  install,
  type NewCount,
  postCount,
  reopenCount,
  undoScan,
  waitingFor,
} from './counts.ts';

/** In WH-01: 5 bolts in A-1, lot L1 of pipes in A-1, pumps S1 in A-1 and S2 in A-2. */

beforeAll(() => {
  tracking();
  install();
});
beforeEach(() => {
  openCompany((d) => {
    // The first item is PIPE. Its lot tracking makes scans ask for a lot, and its barcode is the
    // one inside the long code that is scanned in the lot test.
    Object.assign(d.items[0] as Item, { track: 'lot', barcode: '2000000000015' });
    // The second item is BOLT. A scan of BOX stands for 12 bolts, not for one box.
    Object.assign(d.items[1] as Item, { packs: [{ code: 'BOX', qty: 12 }] });
    d.items.push(
      { id: 'PUMP', code: 'PUMP', ar: 'مضخة', en: 'Pump', type: 'stock', track: 'serial' },
      { id: 'VISIT', code: 'VISIT', ar: 'زيارة', en: 'Visit', type: 'service' },
    );
    // No item is put in this copied category, so a count limited to TOOLS has to turn BOLT away.
    d.itemCats.push({ ...(d.itemCats[0] as (typeof d.itemCats)[0]), id: 'TOOLS', code: 'TOOLS' });
    d.bins = ['A-1', 'A-2', 'OFF'].map((code) => ({ id: code, wh: 'WH-01', code, active: code !== 'OFF' }));
    // This bin exists and is active, so a count in WH-01 can refuse it just for its warehouse.
    d.bins.push({ id: 'Z', wh: 'WH-02', code: 'Z-1', active: true });
    d.roles = defaultRoles();
    // Without approval rules, what the admin posts goes through at once. The approval test gets
    // its waiting request from a role that lacks the right to post.
    d.approvalRules = [];
    d.users = [...d.roles.map(({ id }) => newUser(id)), newUser('admin2', 'admin')];
  });
  as('admin');
  const lines: StockDocLine[] = [
    { item: 'BOLT', qty: 5, bin: 'A-1' },
    { item: 'PIPE', qty: 4, bin: 'A-1', lot: 'L1', exp: '2027-01-31' },
    { item: 'PUMP', qty: 1, bin: 'A-1', sns: ['S1'] },
    { item: 'PUMP', qty: 1, bin: 'A-2', sns: ['S2'] },
  ];
  // One cost of 10 for all goods keeps values easy to check: 5 bolts are worth 50, the 4 pipes of
  // lot L1 40, each pump 10. This receipt is also S.stockDocs[0], which a later test cancels.
  postStockDoc({ kind: 'grn', date: TODAY, wh: 'WH-01', ct: 'sup', lines: lines.map((line) => ({ ...line, cost: 10 })) });
});

/** Opens a count on the screen. */
function start(more: Partial<NewCount> = {}): StockCount {
  // A warehouse takes one open count, so a test that needs a second one uses WH-02 or finishes the
  // first before it calls this again.
  const count = createCount({ wh: 'WH-01', cat: '', note: '', blind: true, zero: false, byBin: false, ...more });
  // takeCode gets no count id; it works on the count the UI points to. The pending item, current
  // bin and quantity prompt are reset so that nothing carries over from an earlier count.
  Object.assign(UI, { cnt: count.id, cntPend: undefined, cntBin: '', cntAsk: false });
  return count;
}

/**
 * Turns rows into short text such as "PUMP 1/2 diff -1 -S2": counted 1, 2 in the books, one short,
 * unit S2 missing. A plus sign marks surplus units. Empty fields and zero differences are falsy
 * and drop out, so a row without "diff" agrees with the books.
 */
const rows = (count: StockCount): string[] =>
  cntRows(count).map(({ item, bin, lot, cnt, book, diff, miss, extra }) =>
    [item, bin, lot, `${cnt}/${book}`, diff && `diff ${diff}`, miss.length && `-${miss}`, extra.length && `+${extra}`]
      .filter(Boolean)
      .join(' '),
  );

describe('scanning', () => {
  test.each([
    ['wh-02/z-1', 'The bin belongs to another warehouse'],
    ['wh-01/off', 'The bin is inactive'],
    ['VISIT', 'The item is a service'],
    ['PUMP', 'Scan the unit serial number'],
    ['BOLT', 'Scan the bin label first'],
    ['bol', 'Scan the bin label first'],
  ])('%s: %s', (code, reason) => {
    // No bin has been scanned yet, which is why even a valid item such as BOLT is refused in the
    // last two cases.
    start({ byBin: true });
    expect(refusal(() => takeCode(code))).toBe(reason);
    // A refused bin label must not become the current bin, or the next items would be recorded
    // there.
    expect(UI.cntBin).toBe('');
  });

  test('a pack counts its units, a unit counts once, and only people with the right count', () => {
    const count = start();
    // The three outcomes differ: a known code returns the text to show, an unknown one returns
    // undefined instead of throwing. The invisible characters around the number isolate its
    // direction, so the sign stays in place within Arabic text.
    expect([takeCode('BOX'), takeCode('S1'), takeCode('unknown')]).toEqual([
      'Bolt \u2066+12\u2069',
      'Pump \u2066+1\u2069',
      undefined,
    ]);
    expect(refusal(() => takeCode('S1'))).toBe('This unit is already counted');
    // Part of a code is not counted straight away. It finds the item but leaves it pending with an
    // empty quantity for the user to fill in.
    expect([takeCode('bol'), UI.cntPend]).toEqual(['', { item: 'BOLT', qty: '', lot: '', exp: '' }]);
    // PIPE has no row because it was not scanned and the count was opened with zero off. S2 is
    // missing because its item was scanned.
    expect(rows(count)).toEqual(['BOLT 12/5 diff 7', 'PUMP 1/2 diff -1 -S2']);
    as('auditor');
    expect(refusal(() => takeCode('BOLT'))).toContain('You do not have permission for this action');
    as('admin');
    // WH-01 still has its open count, so this one has to be in another warehouse.
    start({ wh: 'WH-02', cat: 'TOOLS' });
    expect(refusal(() => takeCode('BOLT'))).toBe('The item is outside this count');
  });

  test('a lot is asked for unless the code carries it; its expiry date is known', () => {
    const count = start();
    takeCode('PIPE');
    // The quantity is already 1; the scan waits just for the lot.
    expect(UI.cntPend).toEqual({ item: 'PIPE', qty: 1, lot: '', exp: '' });
    expect(refusal(() => takePending({ qty: 3, lot: '', exp: '' }))).toBe('Enter the lot number');
    takePending({ qty: 3, lot: 'L1', exp: '' });
    expect(UI.cntPend).toBeUndefined();
    // The expiry date was left empty when the lot was entered. It comes from the receipt, which
    // brought L1 in with this date.
    expect(S.countScans[0]).toMatchObject({ lot: 'L1', exp: '2027-01-31' });
    // This code contains the barcode of PIPE with a zero in front and ends in the lot, so the scan
    // is recorded without a question. The books have no L2, hence 1/0 in the next check.
    takeCode('01020000000000151727033110L2');
    expect(rows(count)).toEqual(['PIPE L1 3/4 diff -1', 'PIPE L2 1/0 diff 1']);
  });

  test('on request, the quantity of every scan is typed', () => {
    start();
    UI.cntAsk = true;
    takeCode('BOX');
    // The pack's 12 is not filled in, so a habitual confirmation can't record a quantity nobody
    // typed.
    expect(UI.cntPend?.qty).toBe('');
    expect(refusal(() => takePending({ qty: 0, lot: '', exp: '' }))).toBe('Enter the quantity: Bolt');
    // The typed quantity is taken as it is, not multiplied by the 12 of the pack. BOLT is not
    // tracked by lot, so the lot "x" is dropped.
    takePending({ qty: 2.5, lot: 'x', exp: '' });
    expect(S.countScans[0]).toMatchObject({ qty: 2.5, lot: '' });
  });

  test('people undo their own scans while the count is open', () => {
    const count = start();
    takeCode('BOLT');
    const id = S.countScans[0]?.id ?? '';
    as('store');
    // undoScan does nothing, without an error, when the scan belongs to someone else or the count
    // is not open. That is why the tests look at the number of scans and not for a refusal.
    undoScan(id);
    expect(S.countScans.length).toBe(1);
    as('admin');
    finishCount(count.id);
    undoScan(id);
    expect(S.countScans.length).toBe(1);
    reopenCount(count.id);
    undoScan(id);
    // The refusal proves that the undo after reopening worked: the count's one scan is gone, and
    // an empty count can't be finished.
    expect(refusal(() => finishCount(count.id))).toBe('Nothing has been scanned yet');
  });
});

// S1 lies in A-1 by the books but is scanned in A-2. Its rows read 0/1 and 2/1, yet neither has a
// difference, because the unit is still in the warehouse.
test('by bin: what nobody scanned is missing, a unit in another bin is not', () => {
  const count = start({ byBin: true, zero: true });
  for (const code of ['WH-01/A-2', 'S1', 'S2', 'BOLT']) takeCode(code);
  expect(rows(count)).toEqual([
    'BOLT A-1 0/5 diff -5',
    'BOLT A-2 1/0 diff 1',
    'PIPE A-1 L1 0/4 diff -4',
    'PUMP A-1 0/1',
    'PUMP A-2 2/1',
  ]);
  // Differences times the cost of 10: -5 bolts give -50, 1 bolt 10, -4 pipes -40. The displaced
  // pump is worth nothing either way.
  expect(cntRows(count).map(({ val }) => val)).toEqual([-50, 10, -40, 0, 0]);
  // BOLT is not listed although A-1 shows 0/5, since a bolt was scanned in A-2. Just the pipes
  // went wholly unscanned: 4 × 10 = 40.
  expect(unscanned(cntRows(count))).toEqual({ items: 1, value: 40 });
});

describe('posting', () => {
  test('the differences are one adjustment; then the books hold what was counted', () => {
    const count = start({ zero: true });
    for (const code of ['BOX', 'S1', 'S2']) takeCode(code);
    // The count is still open here; postCount accepts a count in review and nothing else.
    expect(refusal(() => postCount(count.id))).toBe('Finish counting first');
    finishCount(count.id);
    postCount(count.id);
    const posted = S.stockDocs.find(({ id }) => id === count.adj);
    // 12 bolts against 5 give +7, worth 70; the 4 unscanned pipes give -40. The total is 30, and
    // the pumps agree and get no line.
    expect(posted).toMatchObject({ kind: 'adj', memo: 'Stock count adjustment SC-00001', total: 30 });
    expect(posted?.lines).toMatchObject([
      { item: 'BOLT', qty: 7, value: 70 },
      { item: 'PIPE', qty: -4, lot: 'L1', bin: 'A-1' },
    ]);
    expect(count.status).toBe('posted');
  });

  test.each(['avg', 'fifo'] as const)('what a posted count shows is what it has posted (%s)', (costing) => {
    S.settings.costing = costing;
    const receive = (qty: number, cost: number) =>
      postStockDoc({ kind: 'grn', date: TODAY, wh: 'WH-01', ct: 'sup', lines: [{ item: 'BOLT', qty, cost, bin: 'A-1' }] });
    // Now there are 5 bolts at 10 and 5 at 30, so average and FIFO costing value a shortage
    // differently.
    receive(5, 30);
    const count = start({ zero: true, byBin: true });
    for (const code of ['WH-01/A-2', 'S1', 'S2', 'BOLT', 'BOLT', 'WH-01/A-1', 'BOLT']) takeCode(code);
    finishCount(count.id);
    postCount(count.id);
    const then = rows(count);
    expect(then).toEqual([
      'BOLT A-1 1/10 diff -9',
      'BOLT A-2 2/0 diff 2',
      'PIPE A-1 L1 0/4 diff -4',
      'PUMP A-1 0/1',
      'PUMP A-2 2/1',
    ]);
    const posted = S.stockDocs.find(({ id }) => id === count.adj);
    // The posted count must show the value that was really booked, whichever costing is set, and
    // not one worked out anew from today's stock.
    expect(sum(cntRows(count), ({ val }) => val)).toBe(posted?.total);

    // A large, cheap receipt changes both the quantity and the cost of BOLT. The rows of the
    // posted count must stay as they were.
    receive(100, 1);
    expect(rows(count)).toEqual(then);
    // checkBooks finds nothing to report, and the inventory accounts equal the sum of the stock
    // moves.
    expect([checkBooks(S), invGL()]).toEqual([[], sum(S.moves, ({ value }) => value)]);
  });

  test('goods that lie on another shelf are worth what they were', () => {
    S.settings.costing = 'fifo';
    const lines = [{ item: 'BOLT', qty: 5, cost: 30, bin: 'A-1' }];
    postStockDoc({ kind: 'grn', date: TODAY, wh: 'WH-01', ct: 'sup', lines });
    const count = start({ byBin: true });
    // 7 bolts in A-1 and 3 in A-2 make the 10 that the books have in A-1. Goods have moved, none
    // were gained or lost.
    for (const code of ['WH-01/A-1', ...Array(7).fill('BOLT'), 'WH-01/A-2', ...Array(3).fill('BOLT')]) takeCode(code);
    finishCount(count.id);
    postCount(count.id);
    // The 3 bolts must leave A-1 and enter A-2 at the same value. Pricing the two lines apart
    // could show a gain or loss, as the FIFO layers cost 10 and 30.
    expect(S.stockDocs.find(({ id }) => id === count.adj)).toMatchObject({ total: 0, lines: [{ qty: -3 }, { qty: 3 }] });
  });

  test('a count by bin puts right what a cancelled receipt has left below zero', () => {
    const line = { item: 'BOLT', cost: 10 };
    const post = (kind: 'grn' | 'dn', qty: number, bin: string) =>
      postStockDoc({ kind, date: TODAY, wh: 'WH-01', ct: kind === 'grn' ? 'sup' : 'cust', lines: [{ ...line, qty, bin }] });
    const receipt = post('grn', 8, 'A-2');
    post('grn', 10, 'A-1');
    post('dn', 8, 'A-2');
    // A-2 received 8 and delivered 8, so taking the receipt back leaves it at -8. A-1 has 5 + 10 =
    // 15, and the warehouse 7 in total.
    cancelStockDoc(receipt.id);
    expect(slotBal('BOLT').map(({ bin, qty }) => [bin, qty])).toEqual([
      ['A-1', 15],
      ['A-2', -8],
    ]);
    const count = start({ byBin: true });
    takeCode('WH-01/A-2');
    for (let bolts = 0; bolts < 7; bolts++) takeCode('BOLT');
    finishCount(count.id);
    postCount(count.id);
    // A-1 was never scanned, yet it is emptied: once an item is scanned, its other bins count as
    // 0. The lines are -15 and +15, which keeps the total at 7 and the value at 0.
    expect(slotBal('BOLT').map(({ qty }) => qty)).toEqual([0, 7]);
    expect(S.stockDocs.at(-1)?.total).toBe(0);
  });

  test('goods that are found once all are sold cost what the last ones did', () => {
    // With no bolts left, the stock itself gives no cost, so the one found later has to take the
    // 10 of the last ones.
    postStockDoc({ kind: 'dn', date: TODAY, wh: 'WH-01', ct: 'cust', lines: [{ item: 'BOLT', qty: 5, bin: 'A-1' }] });
    const count = start();
    takeCode('BOLT');
    expect(cntRows(count).map(({ cost }) => cost)).toEqual([10]);
  });

  test('without differences nothing is posted', () => {
    const count = start();
    addScan(count.id, { item: 'BOLT', qty: 5 });
    finishCount(count.id);
    postCount(count.id);
    // The one stock document is the opening receipt. The count is posted even so, which also
    // blocks a second posting.
    expect([count.status, count.adj, S.stockDocs.length]).toEqual(['posted', undefined, 1]);
    expect(refusal(() => postCount(count.id))).toBe('Finish counting first');
  });

  test('only a count without scans is cancelled before it is finished', () => {
    const [empty, begun] = [start(), start({ wh: 'WH-02' })];
    addScan(begun.id, { item: 'BOLT', qty: 5 });
    cancelCount(empty.id);
    // A count with scans has to pass through review before it can be cancelled, so that counted
    // work isn't thrown away by one click.
    expect([empty.status, refusal(() => cancelCount(begun.id))]).toEqual(['cancelled', 'Finish counting first']);
  });

  test('a refusal leaves the count in review', () => {
    const count = start({ wh: 'WH-02' });
    takeCode('S1');
    finishCount(count.id);
    // S1 is in stock in WH-01. Scanning it in WH-02 is accepted, and the conflict shows when the
    // adjustment is posted. postCount is atomic, so the refusal undoes its changes, and the
    // cancelling below finds the count still in review.
    expect(refusal(() => postCount(count.id))).toBe('Serial S1 is already in stock');
    cancelCount(count.id);
    expect(count.status).toBe('cancelled');
  });

  test('an adjustment that waits for approval comes back to review or is posted', () => {
    const roles = S.roles.find(({ id }) => id === 'store');
    // Without the right to post, this user's adjustment becomes a request for approval.
    if (roles) roles.perms = ['inv.view', 'inv.create'];
    as('store');
    const count = start();
    takeCode('BOLT');
    finishCount(count.id);
    const request = () => S.requests.at(-1)?.id ?? '';
    postCount(count.id);
    expect([count.status, refusal(() => reopenCount(count.id))]).toEqual(['pending', 'Finish counting first']);
    // Counting may go on after the review, so a counter doesn't learn there what the books say.
    expect(hidesBook(count)).toBe(true);
    // A second count may be opened because the first is pending, not open.
    const second = start();
    takeCode('BOLT');
    finishCount(second.id);
    // Both adjustments would correct the same bolts, so letting the second through would book the
    // difference twice.
    expect(refusal(() => postCount(second.id))).toBe(
      'Another count adjustment of Bolt in this warehouse is waiting for approval',
    );
    withdrawRequest(request());
    expect(count.status).toBe('review');
    postCount(count.id);
    as('admin');
    rejectRequest(request(), 'Count again');
    expect(count).toMatchObject({ status: 'review' });
    as('store');
    postCount(count.id);
    as('admin');
    // Approval runs the stored adjustment through postStockDoc. Its countId leads the wrapper from
    // install back to this count, which is marked posted and linked to the document.
    approveRequest(request());
    expect(count).toMatchObject({ status: 'posted', adj: S.stockDocs.at(-1)?.id });
    as('store');
    expect(hidesBook(count)).toBe(false);
  });
});

describe('goods that move between scan and posting', () => {
  const later = (): void => setClock(() => Date.parse(`${TODAY}T13:00:00Z`));

  // A move booked after the scan may or may not have happened on the shelf before it. The expected
  // stock fits the reading with the smaller difference: 8 scanned, with 5 in the books before a
  // receipt of 4 and 9 after it, is 1 short of 9, not 3 over 5, which leaves 8.
  test.each([
    ['left after it', 5, 'dn', 2, 3],
    ['had left before it', 3, 'dn', 2, 3],
    ['came after it', 5, 'grn', 4, 9],
    ['had come before it', 9, 'grn', 4, 9],
    ['came when one was missing', 4, 'grn', 4, 8],
    ['had come before it, and one was missing', 8, 'grn', 4, 8],
  ] as const)('%s', (_, scanned, kind, qty, right) => {
    const count = start();
    addScan(count.id, { item: 'BOLT', qty: scanned });
    finishCount(count.id);
    later();
    const lines = [{ item: 'BOLT', qty, cost: 10, bin: 'A-1' }];
    postStockDoc({ kind, date: TODAY, wh: 'WH-01', ct: kind === 'grn' ? 'sup' : 'cust', lines });
    postCount(count.id);
    expect(itemQty('BOLT', 'WH-01')).toBe(right);
  });

  // The same holds for a delivery between two scans: 3 + 3 = 6 is 1 over the 5 before it and 3
  // over the 3 after it. So one bolt was found, and 3 + 1 = 4 remain.
  test.each([
    ['had been scanned', [3, 2], 3],
    ['had been scanned, and one more was found', [3, 3], 4],
    ['had not been scanned, and one was missing', [1, 1], 2],
  ] as const)('between the scans of two places, goods left that %s', (_, [first, second], right) => {
    const count = start();
    addScan(count.id, { item: 'BOLT', qty: first });
    later();
    postStockDoc({ kind: 'dn', date: TODAY, wh: 'WH-01', ct: 'cust', lines: [{ item: 'BOLT', qty: 2, bin: 'A-1' }] });
    setClock(() => Date.parse(`${TODAY}T14:00:00Z`));
    addScan(count.id, { item: 'BOLT', qty: second });
    finishCount(count.id);
    postCount(count.id);
    expect(itemQty('BOLT', 'WH-01')).toBe(right);
  });

  test('units that left since are not put back, those that came are not missing', () => {
    const count = start();
    for (const code of ['S1', 'S2']) takeCode(code);
    finishCount(count.id);
    later();
    postStockDoc({ kind: 'dn', date: TODAY, wh: 'WH-01', ct: 'cust', lines: [{ item: 'PUMP', qty: 1, sns: ['S1'] }] });
    postStockDoc({ kind: 'grn', date: TODAY, wh: 'WH-01', ct: 'sup', lines: [{ item: 'PUMP', qty: 1, cost: 10, sns: ['S3'] }] });
    // The books now hold S2 and S3, the scans S1 and S2. S1 was sold after its scan and S3 came
    // later, so neither is listed as a difference.
    expect(rows(count)).toEqual(['PUMP 2/2']);
  });
});

test('a lot that nobody has scanned is named before it is written off', () => {
  const count = start({ zero: true });
  addScan(count.id, { item: 'PIPE', qty: 1, lot: 'L2' });
  for (const code of ['BOLT', 'S1']) takeCode(code);
  // PIPE itself was scanned, but its lot L1 was not, so the warning goes by lot: 4 × 10 = 40. The
  // missing pump S2 is not part of it.
  expect(unscanned(cntRows(count))).toEqual({ items: 1, value: 40 });
});

test('the result is posted on the day of the count', () => {
  const count = start();
  takeCode('BOLT');
  finishCount(count.id);
  postCount(count.id, '2025-12-31');
  expect(S.stockDocs.at(-1)).toMatchObject({ kind: 'adj', date: '2025-12-31' });
});

test.each([
  ['finds goods that were there when the books began', 7, 'opening'],
  ['misses goods that were sold or lost since', 2, undefined],
] as const)('a first count %s', (_, found, account) => {
  // The usual receipt is taken back so that the 5 bolts come from the opening entry alone.
  cancelStockDoc(S.stockDocs[0]?.id ?? '');
  const lines = [{ item: 'BOLT', qty: 5, cost: 10, bin: 'A-1' }];
  postStockDoc({ kind: 'adj', date: TODAY, wh: 'WH-01', adjAcc: role('opening'), opening: true, lines });
  const count = start();
  addScan(count.id, { item: 'BOLT', qty: found });
  finishCount(count.id);
  postCount(count.id);
  // 7 found gives +2, booked against the opening account; 2 found gives -3, and no account is set,
  // because the offset applies just when goods are found.
  expect(S.stockDocs.at(-1)).toMatchObject({ adjAcc: account && role(account), lines: [{ qty: found - 5 }] });
});

test.each([
  ['', 'Inventory adjustments'],
  ['3102', 'Opening balance equity'],
])('the chosen offset account "%s" takes what a count has found', (offset, account) => {
  const count = start();
  addScan(count.id, { item: 'PIPE', qty: 2, lot: 'L1' });
  addScan(count.id, { item: 'BOLT', qty: 8 });
  finishCount(count.id);
  postCount(count.id, TODAY, offset);
  // 2 pipes short is -20 and 3 bolts over is +30, so the offset account is credited with the net
  // 10.
  expect(ledgerOf(S.stockDocs.at(-1)?.je)).toContain(`Cr ${account} 10.00`);
});

test('an adjustment by hand that awaits approval would bring in the goods of a count again', () => {
  const adjustment = (item: string, wh = 'WH-01'): StockInput => ({ kind: 'adj', date: TODAY, wh, lines: [{ item, qty: 2 }] });
  // The request is pushed directly, with just the fields that waitingFor reads. It has no countId,
  // which is what marks it as entered by hand.
  S.requests.push({ type: 'adj', no: 'APR-1', status: 'pending', payload: adjustment('BOLT') } as never);
  // Item and warehouse must both match: PUMP is another item, and the last case is another
  // warehouse.
  const found = [adjustment('BOLT'), adjustment('PUMP'), adjustment('BOLT', 'WH-02')].map((each) => waitingFor(each)?.no);
  expect(found).toEqual(['APR-1', undefined, undefined]);
});

test('one open count a warehouse, though a reopened one may stand beside it', () => {
  const first = start();
  expect(refusal(start)).toBe('A count is already open for this warehouse');
  takeCode('BOLT');
  finishCount(first.id);
  start();
  // Reopening doesn't look for another open count, unlike createCount, so work in review can go on
  // while the next count runs.
  reopenCount(first.id);
  expect(S.counts.map(({ no, status }) => `${no} ${status}`)).toEqual(['SC-00001 open', 'SC-00002 open']);
});

test('several people at once: every scan survives, one count is opened and posted', () => {
  expect(refusedAfter(start, start)).toEqual(['open count']);
  const count = start();
  const bolt = () => addScan(count.id, { item: 'BOLT', qty: 1 });
  const unit = () => addScan(count.id, { item: 'PUMP', qty: 1, sn: 'S1' });
  expect([refusedAfter(bolt, bolt), refusedAfter(unit, unit)]).toEqual([[], []]);
  // The scans tried through refusedAfter left no trace here, as the missing BOLT row shows. S1 is
  // therefore recorded twice now, and the rows still count the unit once.
  unit();
  unit();
  expect(rows(count)).toEqual(['PUMP 1/2 diff -1 -S2']);

  finishCount(count.id);
  const post = () => postCount(count.id);
  // From a page that was offline when counting was finished.
  const late = () => append(S.countScans, { ...(S.countScans[0] as CountScan), id: uid() });
  expect(refusedAfter(post, post)).toEqual(['bin stock', 'count adjustment', 'unit']);
  // The late scan is appended without addScan, so the check for an open count doesn't run. It must
  // be refused in either order, or a posted count would hold a scan its adjustment doesn't cover.
  expect([refusedAfter(post, late), refusedAfter(late, post)]).toEqual([['late scan'], ['late scan']]);
});
