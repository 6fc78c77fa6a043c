/*
 * Checks that extra costs allocated to received goods end up right in the stored books when two
 * people work at once, when a page sends other amounts than it should, and when goods are billed
 * at a price that differs from the receipt. Work changes a page's own copy of the books; an
 * exchange sends it and brings in what others have stored, and refused work lands in the page's
 * lost list with its reason. Two pages, the server and its stock are shared by the tests, so
 * pieces add up from one to the next and their order matters.
 */
import { beforeAll, expect, test } from 'vitest';
import { uid } from '../../src/kernel/random.ts';
import { S, type User } from '../../src/kernel/state.ts';
import { approveBill, saveBill } from '../../src/ledger/documents/bills.ts';
import { role } from '../../src/ledger/lookups.ts';
import type { JournalEntry, JournalLine, StockMove } from '../../src/ledger/records.ts';
import { checkBooks } from '../../src/ledger/rules/check-books.ts';
import { itemQty, postStockDoc } from '../../src/ledger/stock/stock.ts';
import type { LandedCost } from '../../src/trading/landed-costs/landed-costs.rules.ts';
import { allocateBilled, cancelLandedCosts, ldClr, postLandedCosts } from '../../src/trading/landed-costs/landed-costs.ts';
import { setTarget } from '../../src/trading/reps/sales-targets.ts';
import { notYours } from '../refusals.ts';
import { SyncedPage } from '../testing/synced-page.ts';
import { demo } from '../testing/testing.ts';

const server = await demo();
const date = '2026-07-01';

const open = async (role: string): Promise<SyncedPage> =>
  new SyncedPage(await server.as(role), { id: role, username: server.signIn(role).username } as User).load();
let mine: SyncedPage;
let theirs: SyncedPage;

/**
 * Ten pieces at 10 each, so every receipt adds goods worth 100.
 */
const receive = (): string =>
  postStockDoc({ kind: 'grn', date, ct: 'sup', wh: 'WH-01', lines: [{ item: 'CABLE', qty: 10, cost: 10 }] }).id;
/**
 * Adds 50 of freight to a receipt worth 100. While all of its goods are still there, they are
 * worth 150 afterwards.
 */
const allocate = (receipt: string): string =>
  postLandedCosts({ date, grns: [receipt], basis: 'value', costs: [{ d: 'Freight', acc: ldClr(), amt: 50 }] }).id;

beforeAll(async () => {
  [mine, theirs] = [await open('admin'), await open('store')];
  mine.work(() => {
    S.items.push({ id: 'CABLE', code: 'CABLE', ar: 'كابل', en: 'Cable', type: 'stock' });
    S.contacts.push(
      { id: 'sup', kind: 'supplier', code: 'S-001', ar: 'مورد', en: 'Supplier' },
      { id: 'cust', kind: 'customer', code: 'C-001', ar: 'عميل', en: 'Customer' },
    );
    // Called for its effect, as the result isn't used: both pages then start from books in which
    // this has already happened.
    ldClr();
  });
  await mine.exchange();
});

/** What is there before, and what both people do then. */
test.each<[what: string, prepare: () => string, first: (id: string) => unknown, second: (id: string) => unknown]>([
  ['allocate the same costs', receive, allocate, allocate],
  ['cancel the same allocation', () => allocate(receive()), cancelLandedCosts, cancelLandedCosts],
])('when two people %s at once, the second is refused', async (_, prepare, first, second) => {
  // One page prepares, then both exchange, so the two people start from the same books and know
  // the same id.
  const id = mine.work(prepare);
  await mine.exchange();
  await theirs.exchange();
  mine.work(() => first(id));
  theirs.work(() => second(id));
  // The first page sends first and wins. The second sends work based on books that are out of date
  // by then, and the third exchange shows the first page the outcome.
  for (const page of [mine, theirs, mine]) await page.exchange();
  // Splice empties the list as it is read, so the expected refusal doesn't turn up in the next
  // test.
  expect([mine.lost, theirs.lost.splice(0).length > 0]).toEqual([[], true]);
  expect([checkBooks(mine.books), theirs.books.landed]).toEqual([[], mine.books.landed]);
});

test('costs are divided anew when somebody delivers the goods at the same moment', async () => {
  // With those of the tests before, 30 pieces are there.
  const receipt = mine.work(receive);
  await mine.exchange();
  await theirs.exchange();
  // Delivers all pieces but four: 26 of the 30.
  const deliver = () =>
    postStockDoc({ kind: 'dn', date, ct: 'cust', wh: 'WH-01', lines: [{ item: 'CABLE', qty: itemQty('CABLE') - 4 }] });
  mine.work(deliver);
  // This page hasn't heard of the delivery, so by its books all 30 pieces are still there and
  // nothing of the 50 belongs to sold goods.
  theirs.work(() => allocate(receipt));
  for (const page of [mine, theirs, mine]) await page.exchange();
  expect([mine.lost, theirs.lost, checkBooks(mine.books)]).toEqual([[], [], []]);
  // The server has divided the costs by what is left: 4 of 30 pieces are there, so 50 × 4 / 30 =
  // 6.67 stays in stock, and the other 43.33 belongs to goods that are sold.
  expect(mine.books.landed.at(-1)?.lines).toMatchObject([{ stock: 6.67, sold: 43.33 }]);
  // The page that allocated has taken over the new division, too.
  expect(theirs.books).toEqual(mine.books);
});

test('what a page says about costs counts for nothing: import costs go where the goods are, and a receipt has them once', async () => {
  const page = await open('store');
  await page.exchange();
  page.work(() => {
    allocate(receive());
    // The allocation has just added these three, so each is the last of its list. The lines below
    // change them to say that all the goods are sold.
    const [record, entry, move] = [S.landed.at(-1), S.entries.at(-1), S.moves.at(-1)] as [LandedCost, JournalEntry, StockMove];
    Object.assign(record.lines[0] as object, { stock: 0, sold: 50 });
    Object.assign(move, { value: 0, sold: 5000 });
    const [charged] = entry.lines as [JournalLine];
    charged.acc = role('cogs');
  });
  await page.exchange();
  const stored = page.books.moves.at(-1);
  // Nothing is refused: the amounts are worked out again instead. None of the goods have left
  // since this receipt, so the whole 50 goes to stock and nothing to sold goods.
  expect([page.lost, stored?.value, stored?.sold, page.books.landed.at(-1)?.lines[0]?.stock]).toEqual([[], 50, 0, 50]);
  expect(checkBooks(page.books)).toEqual([]);

  page.work(() => {
    allocate(S.stockDocs.at(-1)?.id ?? '');
    const record = S.landed.at(-1) as LandedCost;
    // Names the same receipt 300 times in one allocation. This isn't put right but refused, as a
    // single loss.
    Object.assign(record, { grns: Array(300).fill(record.grns[0]), nth: Array(300).fill(1) });
  });
  await page.exchange();
  expect(page.lost.splice(0)).toHaveLength(1);
});

test('what goods have cost that are sold follows from the allocations alone', async () => {
  const page = await open('store');
  const receipt = page.work(receive);
  const costs = page.work(() => allocate(receipt));
  await page.exchange();
  // Adds a copy of an allocation's stock move under a new id, with a huge cost of sold goods that
  // no allocation accounts for.
  const surplus = (): void => {
    const move = S.moves.findLast(({ sold }) => sold !== undefined) as StockMove;
    S.moves.push({ ...move, id: uid(), value: 0, sold: 1_000_000 });
  };
  // The additional move must be refused alone, beside a new allocation and beside a cancellation.
  // As the cancellation is lost with it, the allocation can still be cancelled below.
  for (const work of [() => {}, () => allocate(receipt), () => cancelLandedCosts(costs)]) {
    page.work(work);
    page.work(surplus);
    await page.exchange();
    expect(page.lost.splice(0).length).toBeGreaterThan(0);
  }
  page.work(() => {
    cancelLandedCosts(costs);
    // Here the wrong amount is in the last move after a cancellation, not in an additional one, so
    // it is replaced with the right amount, 0, and nothing is lost.
    Object.assign(S.moves.at(-1) as StockMove, { sold: -1_000_000 });
  });
  await page.exchange();
  expect([page.lost, page.books.moves.at(-1)?.sold]).toEqual([[], 0]);
});

/** Ten pieces that came in at 10.00 are billed at another price, and the difference is allocated, or that of a third price. */
function billAt(price: number, allocated = price): LandedCost {
  const line = { desc: 'Cable', item: 'CABLE', acc: role('grni'), qty: 10, price, tax: 'Z' };
  const bill = approveBill(saveBill({ ct: 'sup', date, grn: receive(), lines: [line] }).id);
  // The stored bill keeps its price; only the copy given to the allocation has the other one.
  // Billed at 12 the goods cost 20 more than at receipt, but allocated at 5 they would cost 50
  // less.
  allocateBilled({ ...bill, lines: [{ ...line, price: allocated }] });
  return S.landed.at(-1) as LandedCost;
}

// Rows without a third column must be accepted. A price of 7 gives a difference of 70 − 100 = −30,
// which is allowed with a bill; once the allocation no longer names its bill, the same amount is
// refused as negative.
test.each<[what: string, work: () => unknown, refused?: string]>([
  ['at a higher price', () => billAt(12)],
  ['at a lower price, and cancelled', () => cancelLandedCosts(billAt(7).id)],
  ['at another price than was allocated', () => billAt(12, 5), 'does not match the bill and its goods receipt'],
  ['by no bill at all', () => void delete billAt(7).bill, "can't be negative"],
])('goods are billed %s', async (_, work, refused = '') => {
  const page = await open('accountant');
  page.work(work);
  await page.exchange();
  const reasons = page.lost.splice(0).map(({ reason }) => reason?.en);
  expect(reasons.join()).toContain(refused);
  expect([reasons.length > 0, checkBooks(page.books)]).toEqual([!!refused, []]);
});

test.each<[role: string, what: string, refused: string[]]>([
  ['store', 'allocates costs and cancels the allocation', []],
  ['sales', 'cannot allocate costs', [notYours().en]],
])('the role "%s" %s', async (role, _, refused) => {
  // The admin receives the goods, so the role under test does nothing but allocate and cancel.
  const receipt = mine.work(receive);
  await mine.exchange();
  const page = await open(role);
  page.work(() => cancelLandedCosts(allocate(receipt)));
  await page.exchange();
  // One upload can lose several records for the same reason, so each reason is counted once.
  expect([...new Set(page.lost.map(({ reason }) => reason?.en))]).toEqual(refused);
});

test('two people set the targets of different months', async () => {
  const other = await open('cfo');
  mine.work(() => setTarget('R1', '2026-01', 10));
  other.work(() => setTarget('R1', '2026-02', 20));
  for (const page of [mine, other, mine]) await page.exchange();
  // Both months are kept under the same key R1, so the second upload adds to the first and doesn't
  // replace it.
  expect(mine.books.repTargets).toEqual({ R1: { '2026-01': 10, '2026-02': 20 } });
});
