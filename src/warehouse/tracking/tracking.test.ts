/*
 * Posts and cancels stock documents in a small company and compares the resulting lines, balances
 * and refusal messages. The tracking is installed once, while the company is opened anew before
 * each test, because tests change its items and bins. Short helpers fill in what a document needs,
 * so that a test states just the quantities, lots, bins and serial numbers that matter to it.
 * Receipts are dated 2026-03-01 and deliveries 2026-04-30, and the expiry dates are chosen around
 * these days.
 */
import { beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { returnOf } from '../../documents/stock/stock-editor.ts';
import { keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { issueSale, newCreditNoteFrom, saveSale } from '../../ledger/documents/sales.ts';
import { item } from '../../ledger/lookups.ts';
import type { Item, StockDocLine } from '../../ledger/records.ts';
import { cancelStockDoc, itemQty, postStockDoc, type StockInput } from '../../ledger/stock/stock.ts';
import { openCompany, refusal, refusedAfter } from '../../ledger/testing/testing.ts';
import { binContents, lotExp, slotBal, snWhere } from './slots.ts';
import { install } from './tracking.ts';
import { trkTxt } from './tracking-notes.ts';

/** PIPE has lots, PUMP serial numbers, BOLT neither. WH-01 has bins, of which OFF is inactive; WH-02 has one. */
beforeAll(install);
// The first item of the opened company is given lots and the serial item is added. A-2 stands
// beside A-10 because sorting them as plain text would put A-10 first.
beforeEach(() => {
  openCompany((d) => {
    Object.assign(d.items[0] as Item, { track: 'lot' });
    d.items.push({ id: 'PUMP', code: 'PUMP', ar: 'مضخة', en: 'Pump', type: 'stock', track: 'serial' });
    d.bins = ['A-2', 'A-10', 'B-1', 'OFF'].map((code) => ({ id: code, wh: 'WH-01', code, active: code !== 'OFF' }));
    d.bins.push({ id: 'Z', wh: 'WH-02', code: 'Z-1', active: true });
  });
});

type Line = Partial<StockDocLine> & { item: string };
/**
 * What a document of each kind needs besides its lines: a supplier, a customer, a destination
 * warehouse, or nothing.
 */
const PARTY = { grn: { ct: 'sup' }, dn: { ct: 'cust' }, trn: { wh2: 'WH-02' }, adj: {} };
/**
 * The line is spread last, so its own quantity and cost win over the default of 1.
 */
const move = (kind: StockInput['kind'], date: string, ...lines: Line[]) =>
  postStockDoc({ kind, date, wh: 'WH-01', ...PARTY[kind], lines: lines.map((line) => ({ qty: 1, cost: 1, ...line })) });
const receive = (...lines: Line[]) => move('grn', '2026-03-01', ...lines);
const deliver = (...lines: Line[]) => move('dn', '2026-04-30', ...lines);

/** "4 L1 A-2": what a line takes from where. */
const text = ({ qty, lot, bin, sns }: StockDocLine): string => [qty, lot, bin, sns?.join('+')].filter(Boolean).join(' ');
/**
 * Parts that a line lacks are left out, so goods without lot and bin read as "2".
 */
const taken = (posted: { lines: StockDocLine[] }): string[] => posted.lines.map(text);

// Of 4 L1 and 3 L2, the delivery of 6 takes 4 L1 and 2 L2. The goods come back in two steps.
test('returned goods have the lots with which they left, and units their serial numbers', () => {
  receive({ item: 'PIPE', qty: 4, lot: 'L1' }, { item: 'PIPE', qty: 3, lot: 'L2' }, { item: 'PUMP', qty: 2, sns: ['S1', 'S2'] });
  const { id: dn } = deliver({ item: 'PIPE', qty: 6 }, { item: 'PUMP', qty: 2, sns: ['S1', 'S2'] });
  const lines = ['PIPE', 'PUMP'].map((item) => ({
    item,
    desc: item,
    qty: item === 'PIPE' ? 6 : 2,
    price: 5,
    tax: 'Z',
    acc: '4101',
  }));
  const sold = issueSale(saveSale({ ct: 'cust', date: '2026-04-30', dn, lines }).id);
  const note = issueSale(saveSale(newCreditNoteFrom(sold.id)).id);
  // The default lines are worked out at the time of the call, so the second call sees what the
  // first has already brought back.
  const back = (lines = returnOf(note).lines as StockDocLine[]): string[] =>
    taken(postStockDoc({ kind: 'adj', date: '2026-05-01', wh: 'WH-01', creditNote: note.id, lines }));
  expect(back([{ item: 'PIPE', qty: 1, cost: 0, lot: 'L2' }])).toEqual(['1 L2']);
  // One of the two L2 is back by now, which leaves 4 L1, 1 L2 and both pumps.
  expect(back()).toEqual(['4 L1', '1 L2', '2 S1+S2']);
  // 7 - 6 + 1 + 5 = 7 pipes, and 2 - 2 + 2 = 2 pumps.
  expect([itemQty('PIPE'), itemQty('PUMP')]).toEqual([7, 2]);
});

describe('lots', () => {
  const PIPE = { item: 'PIPE' };
  const threeLots = () =>
    receive(
      { ...PIPE, qty: 4, lot: 'L1', exp: '2026-05-01', bin: 'A-10' },
      { ...PIPE, qty: 3, lot: 'L2', exp: '2026-05-01', bin: 'A-2' },
      { ...PIPE, qty: 10, lot: 'L3' },
    );

  test('the expiry of a receipt: typed, else that of the lot, else by the shelf life', () => {
    // Each call posts a receipt, so the later calls depend on the lots that the earlier ones left.
    const expiry = (lot: string, exp = '') => receive({ ...PIPE, lot, exp }).lines[0]?.exp;
    expect(expiry('L1')).toBeUndefined();
    Object.assign(item('PIPE') as Item, { shelf: 180 });
    // 180 days after 2026-03-01 is 2026-08-28. The spaces around L2 are trimmed, so all three
    // receipts are of one lot, and the date typed on the second does not carry over to the third.
    expect([expiry(' L2 '), expiry('L2', '2027-01-01'), expiry('L2')]).toEqual(['2026-08-28', '2027-01-01', '2026-08-28']);
    expect(lotExp('PIPE', 'L2')).toBe('2026-08-28');
  });

  // Both expected dates lie before the delivery of 2026-04-30: the typed one, and 2026-03-01 plus
  // a shelf life of 40 days, which is 2026-04-10.
  test.each([
    ['typed', '2026-03-10', '2026-03-10'],
    ['left empty', '', '2026-04-10'],
  ])('a wrong expiry date is gone once its receipt is cancelled and entered again, with the right one %s', (_, exp, expected) => {
    Object.assign(item('PIPE') as Item, { shelf: 40 });
    cancelStockDoc(receive({ ...PIPE, qty: 10, lot: 'L1', exp: '2026-12-31' }).id);
    receive({ ...PIPE, qty: 10, lot: 'L1', exp, bin: 'A-2' });
    // Were the date of the cancelled receipt still in force, the lot would be good until December
    // and this delivery would pass.
    expect(refusal(() => deliver(PIPE))).toMatch('10 expired units');
    // Beside these, others don't change the date.
    receive({ ...PIPE, lot: 'L1', exp: '2026-12-31', bin: 'A-2' });
    const places = [...slotBal('PIPE'), ...binContents({ wh: 'WH-01', code: 'A-2' })];
    // The lot, its balance and the contents of the bin must agree on one date.
    expect([lotExp('PIPE', 'L1'), ...places.map((place) => place.exp)]).toEqual([expected, expected, expected]);
  });

  // Without a shelf life, the date comes from the last move of the lot that has one, even though
  // that receipt was cancelled.
  test('a receipt that is entered again without a date keeps that of the cancelled one if the item has no shelf life', () => {
    cancelStockDoc(receive({ ...PIPE, qty: 10, lot: 'L1', exp: '2026-12-31' }).id);
    expect(receive({ ...PIPE, qty: 8, lot: 'L1' }).lines[0]?.exp).toBe('2026-12-31');
  });

  test('a wrong expiry date is gone, too, when the receipt is entered again before the wrong one is cancelled', () => {
    const wrong = receive({ ...PIPE, qty: 10, lot: 'L1', exp: '2026-12-31', bin: 'A-2' });
    deliver({ ...PIPE, qty: 3 });
    receive({ ...PIPE, qty: 10, lot: 'L1', exp: '2026-03-10', bin: 'A-2' });
    // The lot holds 10 - 3 + 10 = 17 here, so taking back 10 leaves 7 and is allowed.
    cancelStockDoc(wrong.id);
    expect(slotBal('PIPE')).toMatchObject([{ qty: 7, exp: '2026-03-10' }]);
    expect(refusal(() => deliver(PIPE))).toMatch('7 expired units');
  });

  // L1 and L2 expire on the same day, and L1 goes first although its bin comes later; L3 has no
  // date and goes last. Goods can still leave on the day of expiry itself. A day later they are
  // passed over, unless the line names the lot or the document is an adjustment.
  test.each([
    ['dn', '2026-04-30', { qty: 9 }, ['4 L1 A-10', '3 L2 A-2', '2 L3']],
    ['dn', '2026-05-01', { qty: 1 }, ['1 L1 A-10']],
    ['dn', '2026-05-02', { qty: 9 }, ['9 L3']],
    ['dn', '2026-05-02', { qty: 4, lot: 'L1' }, ['4 L1 A-10']],
    ['adj', '2026-05-02', { qty: -5 }, ['-4 L1 A-10', '-1 L2 A-2']],
    ['trn', '2026-04-30', { qty: 5, bin2: 'Z-1' }, ['4 L1 A-10', '1 L2 A-2']],
  ] as const)('%s on %s of %o takes %o', (kind, date, line, expected) => {
    threeLots();
    expect(taken(move(kind, date, { ...PIPE, ...line }))).toEqual(expected);
  });

  // Rounding to two places would misstate such a small quantity.
  test('expired quantities are named to the thousandth', () => {
    receive({ ...PIPE, qty: 0.125, lot: 'L1', exp: '2026-04-01' });
    expect(refusal(() => deliver(PIPE))).toMatch('0.125 expired units');
  });

  // There are 17 pipes in all, but on 2026-05-02 the 10 of L3 are the ones not expired, so 12
  // fails for expiry and not for a lack of stock. Bin A-10 holds expired goods alone, which is why
  // even 1 is too many there. The inactive bin OFF is refused as if it did not exist.
  test.each([
    [
      { qty: 12 },
      'Not enough unexpired stock of Pipe. 7 expired units are not picked automatically; choose the lot explicitly to move them',
    ],
    [{ qty: 5, lot: 'L1' }, 'The quantity of Pipe is more than the balance of lot L1'],
    [{ qty: 1, bin: 'A-10' }, 'The quantity of Pipe is more than the balance of bin A-10'],
    [{ qty: 5, lot: 'L1', bin: 'A-10' }, 'The quantity of Pipe is more than the balance of lot L1 · bin A-10'],
    [{ qty: 1, bin: 'OFF' }, 'Bin OFF does not exist in Main warehouse'],
    [{ qty: 1, exp: '1/5/2026' }, 'Invalid expiry date for Pipe'],
  ])('an issue of %o is refused', (line, reason) => {
    threeLots();
    expect(refusal(() => move('dn', '2026-05-02', { ...PIPE, ...line }))).toBe(reason);
  });

  test('the lines of a document share the stock; the ledger refuses what is missing', () => {
    threeLots();
    // The first line leaves 2 of L2, and the second starts with these before it turns to L3.
    expect(taken(deliver({ ...PIPE, qty: 5 }, { ...PIPE, qty: 3 }))).toEqual(['4 L1 A-10', '1 L2 A-2', '2 L2 A-2', '1 L3']);
    // 17 - 8 = 9 are left, one fewer than asked for.
    expect(refusal(() => deliver({ ...PIPE, qty: 10 }))).toMatch('Insufficient stock for Pipe');
    expect(refusal(() => receive(PIPE))).toBe('Enter the lot number of Pipe');
  });

  test('a transfer keeps lot and expiry and puts the goods into the destination bin', () => {
    threeLots();
    move('trn', '2026-04-30', { ...PIPE, qty: 1, bin2: 'Z-1' });
    // The line named no lot: L1 and its date were picked in WH-01 and went along.
    expect(slotBal('PIPE', 'WH-02')).toEqual([{ wh: 'WH-02', bin: 'Z-1', lot: 'L1', exp: '2026-05-01', qty: 1 }]);
  });

  // After the delivery 9 pipes are left, so the stock of the item alone would allow taking back 5.
  // Lot L1 has 4 of them.
  test('a receipt whose lot has been delivered cannot be cancelled, however much of the item is there', () => {
    const first = receive({ ...PIPE, qty: 5, lot: 'L1' });
    receive({ ...PIPE, qty: 5, lot: 'L2' });
    const delivery = deliver({ ...PIPE, lot: 'L1' });
    expect(refusal(() => cancelStockDoc(first.id))).toMatch('Insufficient stock of lot L1 of Pipe in Main warehouse: short by 1');
    cancelStockDoc(delivery.id);
    // With the delivery cancelled, L1 is back at 5 and its receipt can go. The lot stays listed
    // with a balance of 0.
    cancelStockDoc(first.id);
    expect(slotBal('PIPE').map(({ lot, qty }) => `${lot} ${qty}`)).toEqual(['L1 0', 'L2 5']);
  });
});

// Goods were received into A-10 first, so the result shows the order of the bin codes and not that
// of the receipts.
test('without lots, stock outside any bin goes first, then bin by bin as people count', () => {
  receive(...['A-10', 'A-2', ''].map((bin) => ({ item: 'BOLT', qty: 2, bin })));
  expect(taken(deliver({ item: 'BOLT', qty: 5 }))).toEqual(['2', '2 A-2', '1 A-10']);
  // A warehouse without bins needs none of this.
  S.bins = [];
  // The last bolt was received into A-10, yet with no bins left the line is posted as it was
  // given.
  expect(taken(deliver({ item: 'BOLT' }))).toEqual(['1']);
});

describe('serial numbers', () => {
  // Serial numbers may also be given as one text, as they are typed or scanned.
  const units = (qty: number, sns: string[] | string, more: Partial<StockDocLine> = {}): Line => ({
    item: 'PUMP',
    qty,
    sns: sns as string[],
    ...more,
  });

  test('units are taken from where they are, one line for each bin', () => {
    // Line breaks, commas and semicolons separate the numbers and the repeated S1 counts once, so
    // the quantity of 2 matches.
    receive(units(2, 'S1\n S2 ,S1;', { bin: 'B-1' }), units(1, ['S3']));
    // S1 and S2 share a line although S3 was typed between them.
    expect(taken(deliver(units(3, ['S1', 'S3', 'S2'])))).toEqual(['2 B-1 S1+S2', '1 S3']);
    expect([snWhere('S1'), itemQty('PUMP')]).toEqual([undefined, 0]);
    receive(units(1, ['S1'], { bin: 'A-2' }));
    expect(snWhere('S1')).toMatchObject({ item: 'PUMP', wh: 'WH-01', bin: 'A-2', n: 1 });
  });

  // S1 lies in B-1 before each case. The cases cover missing, surplus and repeated numbers, a unit
  // that is already there, one that is not, and one sought in the wrong bin.
  test.each([
    ['dn', [units(1, [])], 'Enter the serial numbers of Pump'],
    ['adj', [units(-2, ['S1', 'S2', 'S3'])], 'The number of serials (3) does not match the quantity (2) of Pump'],
    ['dn', [units(1, ['S1']), units(1, ['S1'])], 'Serial S1 is repeated in the document'],
    ['grn', [units(1, ['S1'])], 'Serial S1 is already in stock'],
    ['dn', [units(1, ['S9'])], 'Serial S9 is not in Main warehouse'],
    ['dn', [units(1, ['S1'], { bin: 'A-2' })], 'Serial S1 is not in bin A-2'],
  ] as const)('%s of %o is refused', (kind, lines, reason) => {
    receive(units(1, ['S1'], { bin: 'B-1' }));
    expect(refusal(() => move(kind, '2026-04-30', ...lines))).toBe(reason);
  });

  test('a delivery cannot be cancelled once the unit has come back, nor a receipt once it has left', () => {
    const receipt = receive(units(2, ['S1', 'S2']));
    const delivery = deliver(units(1, ['S1']));
    receive(units(2, ['S1', 'S3']));
    // S1 was received again, so undoing its delivery would count it twice.
    expect(refusal(() => cancelStockDoc(delivery.id))).toBe('Serial S1 is already in stock');
    deliver(units(1, ['S2']));
    // S1 is there again and would not stand in the way; S2 has left.
    expect(refusal(() => cancelStockDoc(receipt.id))).toBe('Serial S2 is not in Main warehouse');
  });
});

test('two people at once: what is gone is gone', () => {
  const [s1, s2, s5] = ['S1', 'S2', 'S5'].map((sn) => ({ item: 'PUMP', sns: [sn] })) as [Line, Line, Line];
  const [l1, l2] = ['L1', 'L2'].map((lot) => ({ item: 'PIPE', lot })) as [Line, Line];
  receive(s1, s2, l1, l2);
  // Unless told otherwise, both people post the same line. The result lists the names of the book
  // rules that refuse.
  const both = (run: (line: Line) => unknown, mine: Line, theirs = mine) =>
    refusedAfter(
      () => run(mine),
      () => run(theirs),
    );
  // One unit cannot leave twice, nor a new one arrive twice. Two different units don't disturb
  // each other.
  expect([both(deliver, s1), both(receive, s5), both(deliver, s1, s2)]).toEqual([['unit'], ['unit'], []]);
  // Without a named lot both pick the single pipe of L1, and the rule refuses although L2 could
  // have served one of them. With a lot each, both pass.
  expect([both(deliver, { item: 'PIPE' }), both(deliver, l1, l2)]).toEqual([['lot'], []]);
  const track = () => {
    keep(item('BOLT') as Item).track = 'serial';
  };
  // One bolt arrives without a serial number while the item starts to require them.
  expect(refusedAfter(() => receive({ item: 'BOLT' }), track)).toEqual(['tracking']);
  receive({ item: 'BOLT', qty: 5, bin: 'A-2' }, { item: 'BOLT', qty: 5 });
  // 3 + 3 is more than the 5 in A-2, while the item as a whole has enough.
  expect(both(deliver, { item: 'BOLT', qty: 3, bin: 'A-2' })).toEqual(['bin stock']);
});

test('the note of a line names the first six serial numbers', () => {
  const sns = Array.from({ length: 8 }, (_, n) => `S${n}`);
  // The markup is removed so that the words alone are compared. Of 8 numbers 6 are shown, which
  // leaves "+2".
  const shown = String(trkTxt({ item: 'PUMP', qty: 8, bin: 'A-2', sns })).replace(/<[^>]*>/g, '');
  expect(shown).toBe('Bin A-2 · S/N: S0, S1, S2, S3, S4, S5 …+2');
  expect(trkTxt({ item: 'PUMP', qty: 8 })).toBeUndefined();
});
