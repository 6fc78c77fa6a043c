/*
 * Checks the questions asked before a stock document is posted. A test fills the shared state S
 * with books, then passes an input that isn't posted yet to a question function and compares the
 * text, where an empty string means that nothing is asked. The answers depend on what was posted
 * earlier in the same test, so the order of the steps matters. Small helpers build an ordinary
 * input, and a case overrides the one or two fields it is about. Where documents are told apart by
 * their time of entry, the clock is moved between postings.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { setClock } from '../../kernel/clock.ts';
import { S } from '../../kernel/state.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { saveBill } from '../../ledger/documents/bills.ts';
import { saveSale } from '../../ledger/documents/sales.ts';
import { role } from '../../ledger/lookups.ts';
import type { Item } from '../../ledger/records.ts';
import { cancelStockDoc, itemQty, postStockDoc, type StockInput } from '../../ledger/stock/stock.ts';
import { openCompany, post, TODAY } from '../../ledger/testing/testing.ts';
import { costQuestion, foundQuestion, openingQuestion, repeatedQuestion } from './stock-questions.ts';

test('only the cost of a carton, or none, is asked about', () => {
  openCompany();
  const receive = (qty: number, cost: number) =>
    postStockDoc({ kind: 'grn', date: TODAY, wh: 'WH-01', ct: 'sup', lines: [{ item: 'PIPE', qty, cost }] });
  const asked = (cost: number, more: Partial<StockInput> = {}): string =>
    costQuestion({ kind: 'grn', date: TODAY, wh: 'WH-01', lines: [{ item: 'PIPE', qty: 1, cost }], ...more });
  // With neither an earlier cost nor a price there is nothing to compare 240 with, so even a
  // carton's cost passes. A cost of 0 is asked about regardless.
  expect([asked(240), asked(0)]).toEqual(['', 'No cost is entered for Pipe. Post anyway?']);
  // Until it was bought, its price tells what a unit may cost.
  const pipe = S.items.find(({ id }) => id === 'PIPE') as Item;
  pipe.price = 30;
  const first = 'A unit of Pipe costs 45.00 here and sells for 30.00. Is this the cost of a unit, not of a carton?';
  // The limit is strict while only the price is known: 30 against a price of 30 passes, 45
  // doesn't.
  expect([asked(30), asked(45)]).toEqual(['', first]);
  receive(10, 20);
  // From here on the usual cost of 20 replaces the price, and the limit is 5 × 20 = 100. So 99.99
  // passes although it is far above the price of 30, and a cost that is too low is never a carton.
  expect([asked(99.99), asked(0.5)]).toEqual(['', '']);
  const carton = 'A unit of Pipe costs 240.00 here; until now it cost 20.00. Is this the cost of a unit, not of a carton?';
  expect([asked(240), asked(240, { kind: 'adj' })]).toEqual([carton, carton]);
  // A delivery brings nothing in, and a credit note ends the check before any cost is looked at.
  expect([asked(240, { kind: 'dn' }), asked(240, { kind: 'adj', creditNote: 'x' })]).toEqual(['', '']);
  // Free units lower the average, and no price rises.
  receive(190, 0);
  // 200 units now hold a value of 10 × 20 = 200, an average of 1.00. Measured by that average,
  // even the ordinary 20 would look like a carton, so the usual cost has to stay 20.
  expect([asked(20), asked(240)]).toEqual(['', carton]);
  postStockDoc({ kind: 'dn', date: TODAY, wh: 'WH-01', ct: 'cust', lines: [{ item: 'PIPE', qty: 200 }] });
  // The usual cost must outlast the stock: all 200 units are gone, and the answers are the same.
  expect([asked(20), asked(240)]).toEqual(['', carton]);
});

test('units that were received in cartons have their cost already', () => {
  openCompany();
  postStockDoc({ kind: 'grn', date: TODAY, wh: 'WH-01', ct: 'sup', lines: [{ item: 'PIPE', qty: 10, cost: 160 }] });
  const asked = (qty: number, cost = 160, countId = ''): string =>
    costQuestion({ kind: 'adj', date: TODAY, wh: 'WH-01', countId, lines: [{ item: 'PIPE', qty, cost }] });
  const question = 'Goods receipts have only brought in 10 of Pipe. If those were cartons, their cost includes these units: ';
  const here = `${question}enter 0 as unit cost here.`;
  const anew = `${question}first take out all that the books have, then bring in what is there at the cost of one unit, in stock adjustments against 5106 · Inventory adjustments.`;
  // 1990 is at least 5 × 10 received, 49 is not. The advice to enter 0 works because the ten units
  // in the books still carry the whole 1,600. A count gets the longer advice, and a line that
  // already has cost 0 follows the short one, so it isn't asked about again.
  expect([asked(1990), asked(1990, 160, 'count'), asked(1990, 0), asked(49)]).toEqual([here, anew, '', '']);
  // Their cost would leave with the first ten units.
  S.settings.costing = 'fifo';
  expect(asked(1990)).toBe(anew);
  S.settings.costing = 'avg';
  // Empties the stock, while the receipt still counts as 10 brought in: that sum takes incoming
  // moves only.
  postStockDoc({ kind: 'adj', date: TODAY, wh: 'WH-01', lines: [{ item: 'PIPE', qty: -10 }] });
  // With no stock left, the limit for a unit's cost is 160 / 5 = 32. 160 is above it; 0.8, which
  // is 1,600 spread over 2,000 units, is below and passes.
  expect([asked(1990), asked(1990, 0.8)]).toEqual([anew, '']);
  Object.assign(S.items.find(({ id }) => id === 'PIPE') as Item, { price: 200 });
  // A usual cost of 160 below the price of 200 means that the goods were received by the piece, so
  // finding many more of them proves no cartons.
  expect(asked(1990)).toBe('');
});

describe('goods that never came in', () => {
  const line = { item: 'PIPE', qty: 23, cost: 20 };
  const asked = (more: Partial<StockInput> = {}): string =>
    openingQuestion({ kind: 'adj', date: TODAY, wh: 'WH-01', adjAcc: role('inv_adj'), lines: [line], ...more });
  // Opens books whose first ordinary entry has the given date. The opening entry of January must
  // not count as their beginning, or the 60 days would be over in each of these tests.
  const begin = (date: string): void => {
    openCompany();
    post('2026-01-01', role('inventory'), role('opening'), 900);
    post(date, role('cash'), '4101', 100);
  };

  test('may have been there before the books began: the question names their offset account', () => {
    begin('2026-05-20');
    const question = '23 of Pipe never came into stock and will count as a gain. If you had them before the books began, first ';
    const choose = `${question}choose the offset account 3102 · Opening balance equity. Post it?`;
    // An empty offset account is asked about like one for gains and losses, since the goods would
    // count as a gain either way.
    expect([asked(), asked({ countId: 'count', adjAcc: '' })]).toEqual([choose, choose]);
    const repacked = [line, { item: 'BOLT', qty: -1 }];
    // A negative line means repacking only in an adjustment by hand. In a count it is just another
    // difference, so the question stays.
    expect(asked({ countId: 'count', lines: repacked })).toBe(choose);
    // More is missing than found: the count offers no offset account.
    const short = [line, { item: 'BOLT', qty: -1, cost: 500 }];
    // 23 × 20 = 460 is found and 500 is missing, so the text can't tell the user to choose an
    // account here and sends him to a separate adjustment.
    expect(asked({ countId: 'count', lines: short })).toMatch(`${question}enter them in a stock adjustment against 3102`);
    const others: Partial<StockInput>[] = [
      { adjAcc: role('opening') },
      { lines: repacked },
      { lines: [{ ...line, qty: -2 }] },
      { kind: 'grn' },
      { creditNote: 'note' },
    ];
    // In turn: the offset is already the opening account, goods are taken out of others, goods
    // only leave, the document is no adjustment, and it belongs to a credit note.
    expect(others.map(asked)).toEqual(others.map(() => ''));
  });

  test('are what the first count of a category in a warehouse finds, but a few units, unless opening stock was entered there', () => {
    begin('2026-07-01');
    const enter = (more: Partial<StockInput>) =>
      postStockDoc({ kind: 'adj', date: TODAY, wh: 'WH-01', lines: [{ ...line, qty: 90 }], ...more });
    const count = { countId: 'count' };
    enter({ kind: 'grn', ct: 'sup' });
    // By hand, 23 is compared with all 90 that came in and passes. A first count allows only a
    // tenth of what came to the warehouse, 9 units, so the same 23 are asked about.
    expect([asked(), asked(count)]).toEqual(['', expect.stringContaining('23 of Pipe')]);
    // Exactly a tenth still passes: 9 is not more than 0.1 × 90.
    expect(asked({ ...count, lines: [{ ...line, qty: 9 }] })).toBe('');
    enter({ adjAcc: role('opening') });
    // Opening stock in WH-01 ends the first count there, but says nothing about WH-02.
    expect([asked(count), asked({ ...count, wh: 'WH-02' })]).toEqual(['', expect.stringContaining('23 of Pipe')]);
    enter({ wh: 'WH-02', countId: 'earlier' });
    expect(asked({ ...count, wh: 'WH-02' })).toBe('');
    // Another category is counted later.
    const bolts = [{ ...line, item: 'BOLT', qty: 90 }];
    enter({ kind: 'grn', ct: 'sup', lines: bolts });
    // The change of category comes after the postings on purpose: categories are read from the
    // items as they are now, so the opening stock and the counts of Pipe no longer cover Bolt.
    Object.assign(S.items.find(({ id }) => id === 'BOLT') as Item, { cat: 'BOLTS' });
    expect(asked({ ...count, lines: [{ ...line, item: 'BOLT' }] })).toContain('23 of Bolt');
  });

  test('are known once they came in, but not when a customer brings back what he had bought before', () => {
    begin('2026-07-01');
    const adjustment: StockInput = { kind: 'adj', date: TODAY, wh: 'WH-01', lines: [line] };
    // The mark is set on the posted document itself, because the sum of what came in looks up the
    // document behind each move.
    Object.assign(postStockDoc(adjustment), { creditNote: 'note' });
    expect(asked()).toMatch('never came into stock');
    postStockDoc({ ...adjustment, wh: 'WH-02' });
    // What came into another warehouse counts too: 23 are found and 23 have come in, which is not
    // more.
    expect(asked()).toBe('');
    // A few were bought since, beside many that had been there.
    postStockDoc({ kind: 'trn', date: TODAY, wh: 'WH-02', wh2: 'WH-01', lines: [{ item: 'PIPE', qty: 10 }] });
    // The two lines add up to 30 against 23 that came in. If the transfer of 10 counted as well,
    // it would make 33 and hide the question.
    expect(asked({ lines: [line, { ...line, qty: 7 }] })).toMatch('30 of Pipe never came into stock');
  });

  test('are new ones two months after the books began', () => {
    begin('2026-05-10');
    // Sixty days before the adjustment the books had already begun, so what is found now is taken
    // for an ordinary gain.
    expect(asked()).toBe('');
  });
});

describe('goods without a cost', () => {
  const adjustment = { kind: 'adj', date: TODAY, wh: 'WH-01', adjAcc: '3102' } as const;
  // Makes one line for each cost, all with the same quantity, so that paid and free pieces can
  // stand in one document.
  const lines = (qty: number, ...costs: number[]) => costs.map((cost) => ({ item: 'PIPE', qty, cost }));
  const asked = (more: Partial<StockInput> = {}): string => costQuestion({ ...adjustment, lines: lines(5, 0), ...more });
  const enter = (more: Partial<StockInput>) => postStockDoc({ ...adjustment, lines: lines(5, 0), ...more });
  // void drops the result, since vitest would run a function returned from beforeEach as a
  // cleanup.
  beforeEach(() => void openCompany());

  test('are worth nothing once they are counted', () => {
    expect(asked()).toBe(
      'No cost is entered for Pipe: in stock it will be worth nothing, and its sale will be all profit. Enter the cost first, unless it was free. Post anyway?',
    );
    expect(asked({ countId: 'count' })).toMatch('Enter the standard cost in the item first');
    // Goods that leave need no cost, and those of a credit note are not checked.
    expect([asked({ lines: lines(-5, 0) }), asked({ creditNote: 'note' })]).toEqual(['', '']);
  });

  test('may be samples, which are asked about once, or free pieces beside paid ones', () => {
    expect(asked({ kind: 'grn', lines: lines(5, 20, 0) })).toBe('');
    const sample = enter({ kind: 'grn', ct: 'sup' });
    // Once all that came in was free, neither an adjustment nor a receipt without a supplier is
    // asked about.
    expect([asked(), asked({ kind: 'grn' })]).toEqual(['', '']);
    // A cancelled receipt no longer counts as having come in, so the item loses its standing as a
    // free one.
    cancelStockDoc(sample.id);
    expect(asked()).not.toBe('');
  });

  test('come from a supplier on commission', () => {
    enter({ kind: 'grn', ct: 'sup' });
    const other: Partial<StockInput> = { kind: 'grn', ct: 'sup', lines: [{ item: 'BOLT', qty: 5, cost: 0 }] };
    // Bolt has no history of its own here; the supplier, whose receipts so far had no cost, is
    // what silences the question.
    expect(asked(other)).toBe('');
    enter({ kind: 'grn', ct: 'sup', lines: lines(5, 20) });
    // One paid receipt is enough to end that. The text for a receipt is short because its bill can
    // still bring the cost.
    expect(asked(other)).toBe('No cost is entered for Bolt. Post anyway?');
  });

  test('are no samples when others had a cost, though all of these are sold', () => {
    enter({ lines: lines(5, 20) });
    enter({ kind: 'dn', ct: 'cust' });
    // The history of moves decides, not the stock: the incoming move with a value remains after
    // the five units have left.
    expect(asked()).not.toBe('');
  });
});

test('a receipt is asked about when a count has found its goods in the week before', () => {
  openCompany();
  const adjust = (qty: number, more: Partial<StockInput>) =>
    postStockDoc({ kind: 'adj', date: '2026-07-08', wh: 'WH-01', lines: [{ item: 'PIPE', qty, cost: 4 }], ...more });
  adjust(500, { countId: 'first', adjAcc: role('opening') });
  adjust(40, {});
  const asked = (qty: number, more: Partial<StockInput> = {}): string =>
    foundQuestion({ kind: 'grn', date: TODAY, wh: 'WH-01', lines: [{ item: 'PIPE', qty }], ...more });
  // Neither a first count nor an adjustment by hand has found them.
  expect([asked(500), asked(40)]).toEqual(['', '']);
  adjust(19, { countId: 'second' });
  // 20 received against 19 found is a ratio of 1.05, within the accepted range of 1/2 to 2, so
  // they are taken for the same goods. The smaller number, 19, limits what to take out.
  expect(asked(20)).toBe(
    'The count of 2026-07-08 found more than the books had. What had come by then counts twice: after posting, take it out of Main warehouse, up to 19 of Pipe, with a stock adjustment dated 2026-07-08 against 5106 · Inventory adjustments. Post it?',
  );
  adjust(6, { countId: 'third', date: '2026-07-09', lines: [{ item: 'BOLT', qty: 6, cost: 1 }] });
  const both = ['PIPE', 'PIPE', 'BOLT'].map((item) => ({ item, qty: 10 }));
  // The two lines of Pipe are added up before they are compared, and 10 of Bolt against 6 found is
  // still within twice. Goods are grouped by the date of the count and the account, which gives
  // two sentences here.
  expect(asked(0, { lines: both })).toMatch(/of 2026-07-08 .* 19 of Pipe, .* of 2026-07-09 .* 6 of Bolt, /);
  const others = [
    { date: '2026-07-16' },
    { wh: 'WH-02' },
    { kind: 'adj' },
    { date: '2026-07-08', lines: [{ item: 'BOLT', qty: 0 }] },
  ] as const;
  // 60 is more than three times the 19 found, so it is another delivery. The others are eight days
  // after the count, in a warehouse without a count, an adjustment, and a line without a quantity.
  expect([asked(60), ...others.map((more) => asked(20, more as Partial<StockInput>))]).toEqual(['', '', '', '', '']);
  // The next delivery is another one.
  setClock(() => Date.parse(`${TODAY}T13:00:00Z`));
  postStockDoc({ kind: 'grn', date: TODAY, wh: 'WH-01', ct: 'sup', lines: [{ item: 'PIPE', qty: 20, cost: 4 }] });
  // The posted receipt of 20 uses up the 19 that were found. It has to be created later than the
  // count to explain it, hence the change of the clock.
  expect(asked(20)).toBe('');
});

describe('papers from before a count', () => {
  const COUNTED = '2026-07-12';
  const line = { item: 'PIPE', qty: 0, cost: 4 };
  const found = (qty: number, more: Partial<StockInput> = {}) =>
    postStockDoc({ kind: 'adj', date: COUNTED, wh: 'WH-01', countId: 'count', lines: [{ ...line, qty }], ...more });
  // Builds a document dated two days before the count, with the party or second warehouse that its
  // kind needs.
  const paper = (kind: StockInput['kind'], qty: number, more: Partial<StockInput> = {}): StockInput => {
    const parties = { grn: { ct: 'sup' }, dn: { ct: 'cust' }, trn: { wh2: 'WH-02' }, adj: {} };
    return { kind, date: '2026-07-10', wh: 'WH-01', ...parties[kind], lines: [{ ...line, qty }], ...more };
  };
  const at = (time: string): void => setClock(() => Date.parse(`${time}:00Z`));
  /** Opens books that have 100 pieces in each warehouse, or none. */
  const begin = (hasStock: boolean): void => {
    openCompany();
    if (hasStock) for (const wh of ['WH-01', 'WH-02']) postStockDoc(paper('grn', 100, { date: '2026-06-01', wh }));
    // Counts are entered at 13:00 and papers at 14:00, because only documents created after a
    // count are set against its difference.
    at(`${TODAY}T13:00`);
  };

  test('goods that a count has missed had left with a delivery or a transfer', () => {
    begin(true);
    found(-6);
    at(`${TODAY}T14:00`);
    const asked = [paper('dn', 2), paper('trn', 6)].map(foundQuestion);
    expect(asked).toEqual([expect.stringMatching('found less .* 2 of Pipe'), expect.stringMatching('found less .* 6 of Pipe')]);
    // What leaves after a count is another sale, and what comes in explains nothing.
    const others = [
      paper('dn', 6, { date: COUNTED }),
      paper('dn', 13),
      paper('grn', 6),
      paper('trn', 6, { wh: 'WH-02', wh2: 'WH-01' }),
    ];
    // In turn: the delivery bears the day of the count, 13 is more than twice the 6 missing, and
    // the last two bring goods into WH-01, opposite to what the count missed.
    expect(others.map(foundQuestion)).toEqual(['', '', '', '']);
  });

  test('goods that a count has found had come with a transfer', () => {
    begin(true);
    found(6, { wh: 'WH-02' });
    at(`${TODAY}T14:00`);
    expect(foundQuestion(paper('trn', 6))).toMatch(/found more .* out of Branch, up to 6 of Pipe/);
  });

  test('each is asked about until they explain the difference', () => {
    begin(true);
    found(-6);
    at(`${TODAY}T14:00`);
    postStockDoc(paper('dn', 4));
    // Of the 6 missing, 4 are explained and 2 are left, so a delivery of 3 is asked about for 2.
    expect(foundQuestion(paper('dn', 3))).toMatch('up to 2 of Pipe');
    postStockDoc(paper('dn', 2));
    // Nothing is left to explain. Dividing by that zero gives an infinite ratio, which lies
    // outside the accepted range.
    expect(foundQuestion(paper('dn', 2))).toBe('');
    // The next count has a difference of its own.
    at(`${COUNTED}T15:00`);
    found(-3, { date: '2026-07-14', countId: 'next' });
    // The clock was set back, so both earlier deliveries count as created after this count. Only
    // their date, before the previous count, keeps them from explaining its 3.
    expect(foundQuestion(paper('dn', 3, { date: '2026-07-13' }))).toMatch('up to 3 of Pipe');
  });

  test('a first count has found what had come by the day of the paper, and nothing of what had left', () => {
    begin(false);
    found(150);
    at(`${TODAY}T14:00`);
    const bill = saveBill({
      ct: 'sup',
      date: '2026-07-01',
      lines: [{ desc: 'Pipe', acc: role('grni'), qty: 5, price: 4, tax: 'Z' }],
    }).id;
    const invoice = saveSale({
      kind: 'inv',
      ct: 'cust',
      date: COUNTED,
      lines: [{ desc: 'Pipe', acc: '', qty: 5, price: 9, tax: 'Z' }],
    }).id;
    const today = { date: TODAY };
    const papers = [
      paper('grn', 5, { ...today, billed: bill }),
      paper('dn', 5, { ...today, invoiced: invoice }),
      paper('grn', 5, today),
      paper('dn', 5, today),
      paper('grn', 5, { lines: [{ ...line, qty: 1, sns: ['A1'] }] }),
    ];
    // The first two are entered today, but their bill and invoice date from no later than the
    // count. Without such a paper, 5 received against 150 found is too small a share, and a
    // delivery after the count is a new sale. Units with serial numbers are left out.
    expect(papers.map((input) => !!foundQuestion(input))).toEqual([true, true, false, false, false]);
    // What a later count has found explains it first.
    found(5, { date: '2026-07-14', countId: 'later' });
    // The bill of 2026-07-01 is older than both counts, and the 5 found later match the 5
    // received. The delivery goes by its own date, not its invoice's, when later counts are
    // searched, so it falls back to the first count.
    expect(papers.slice(0, 2).map(foundQuestion)).toEqual([
      expect.stringMatching('^The count of 2026-07-14'),
      expect.stringMatching('^The count of 2026-07-12'),
    ]);
    // The date of the adjustment has to be open.
    S.settings.lockDate = COUNTED;
    expect(foundQuestion(papers[1] as StockInput)).toMatch('with a stock adjustment dated 2026-07-13 against');
    // What comes on the same day is entered at once.
    at(`${COUNTED}T14:00`);
    // The quantity is 20 so that the later count, which found 5, can't claim it either.
    expect(foundQuestion(paper('grn', 20, { date: COUNTED }))).toBe('');
    // Where the books had the goods, one more is an error.
    begin(true);
    found(1);
    // One more than the 100 in the books is within the tenth allowed for errors, so this isn't a
    // first count, and 20 is far more than the 1 found.
    expect(foundQuestion(paper('grn', 20))).toBe('');
  });

  // The last column is the balance left when the advice was followed. For a first count, 150 found
  // less 14 bought plus 6 sold leaves 142 pieces at a cost of 4. For the others, the papers
  // explain the whole difference, and nothing remains.
  test.each([
    ['the first one, against the opening balances', false, 150, '3102', [14, -6], 142 * 4],
    ['the first one, as a gain', false, 150, '5106', [14, -6], -142 * 4],
    ['a later one that has found goods', true, 14, '5106', [10, 4], 0],
    ['a later one that has missed goods', true, -6, '5106', [-4, -2], 0],
  ])('who obeys has the right books: %s', (_, hasStock, difference, adjAcc, papers, balance) => {
    begin(hasStock);
    found(difference, { adjAcc });
    at(`${TODAY}T14:00`);
    const counted = itemQty('PIPE', 'WH-01');
    for (const qty of papers) {
      const input = paper(qty > 0 ? 'grn' : 'dn', Math.abs(qty));
      const advice = /(take it out|bring it back) .* up to (\d+) .* against (\d+)/.exec(foundQuestion(input));
      const [, way, pieces, account] = advice ?? [];
      postStockDoc(input);
      postStockDoc(paper('adj', way === 'take it out' ? -Number(pieces) : Number(pieces), { adjAcc: account }));
      // A paper and the adjustment it advises must cancel out, so the counted quantity holds after
      // each pair, not just at the end.
      expect(itemQty('PIPE', 'WH-01')).toBe(counted);
    }
    // What was neither bought nor sold since.
    expect(bal(adjAcc)).toBe(balance);
  });
});

describe('a receipt that is entered twice', () => {
  const receipt = (date: string, more: Partial<StockInput> = {}): StockInput => ({
    kind: 'grn',
    date,
    wh: 'WH-01',
    ct: 'sup',
    lines: [
      { item: 'PIPE', qty: 20, cost: 4 },
      { item: 'BOLT', qty: 5, cost: 1 },
    ],
    ...more,
  });
  beforeEach(() => {
    openCompany((d) => d.contacts.push({ id: 'sup2', kind: 'supplier', code: 'S-002', ar: 'آخر', en: 'Other' }));
    postStockDoc(receipt('2026-07-10'));
  });

  test('is named, unless it may be another one', () => {
    const question =
      'GRN-00001 of 2026-07-10 has brought in the same goods from this supplier. Post this receipt only if they came again, or if you then cancel GRN-00001.';
    // The second date is matched through the day on which the first receipt was entered, as either
    // its date or that day may be within three days.
    expect([repeatedQuestion(receipt('2026-07-12')), repeatedQuestion(receipt(TODAY))]).toEqual([question, question]);
    // Costs are not compared, since whoever enters the receipt again may leave them out.
    expect(repeatedQuestion(receipt('2026-07-10', { lines: receipt('').lines.map((line) => ({ ...line, cost: 0 })) }))).toBe(
      question,
    );
    const others: StockInput[] = [
      receipt('2026-07-19'),
      receipt('2026-07-10', { wh: 'WH-02' }),
      receipt('2026-07-10', { ct: 'sup2' }),
      receipt('2026-07-10', { billed: 'awaits these goods' }),
      receipt('2026-07-10', { lines: [{ item: 'PIPE', qty: 20, cost: 4 }] }),
    ];
    // In turn: too many days apart, another warehouse, another supplier, a receipt that a bill
    // awaits, and one that lacks the Bolt of the first.
    expect(others.map(repeatedQuestion)).toEqual(others.map(() => ''));
    const inLots = (...lots: string[]) =>
      receipt('2026-07-10', { lines: receipt('').lines.map((line, n) => ({ ...line, lot: lots[n] })) });
    Object.assign(S.stockDocs.at(-1) ?? {}, { lines: inLots('L-1', 'L-2').lines });
    // One common lot is enough, and capitals don't matter: l-2 is L-2.
    expect([inLots('L-3', 'l-2'), inLots('L-3', 'L-4')].map(repeatedQuestion)).toEqual([question, '']);
    postStockDoc({ kind: 'dn', date: TODAY, wh: 'WH-01', ct: 'cust', lines: [{ item: 'PIPE', qty: 11 }] });
    // 9 of 20 are left, less than half. Goods that were mostly sold already are more likely to
    // have come again.
    expect(repeatedQuestion(receipt('2026-07-12'))).toBe('');
  });

  test.each([
    ['several times a day', '2026-07-01', 'BOLT', [1, 3]],
    ['every few days', '2026-07-08', 'PIPE', [20]],
  ] as const)('may be another one from a supplier who comes %s', (_, date, item, deliveries) => {
    // These receipts differ from the first in goods and quantity, so they can't be the repeated
    // one themselves. They only show a rhythm: Bolt twice on one day, or Pipe two days before the
    // receipt of 2026-07-10.
    for (const qty of deliveries) postStockDoc(receipt(date, { lines: [{ item, qty, cost: 1 }] }));
    expect(repeatedQuestion(receipt('2026-07-10'))).toBe('');
  });
});
