/*
 * Checks claims, production, timesheets, budgets, payroll by hours and assets when two people
 * change them at the same moment, and which roles may do what. Both people load the same books,
 * work without knowing of each other, and then exchange in a fixed order, so the first to send
 * wins and the other finds the refused work in the lost list. The two pages and the server are
 * shared by all tests, and several tests build on what earlier ones have stored, so they have to
 * run in order.
 */
import { beforeAll, expect, test } from 'vitest';
import { keep } from '../../src/kernel/atomic.ts';
import { S, type User } from '../../src/kernel/state.ts';
import { updateAsset } from '../../src/ledger/assets/assets.ts';
import { runDepreciation } from '../../src/ledger/assets/depreciation.ts';
import { ensureEmpAccounts } from '../../src/ledger/chart.ts';
import { approveBill, saveBill } from '../../src/ledger/documents/bills.ts';
import { postVoucher } from '../../src/ledger/documents/vouchers.ts';
import { employee } from '../../src/ledger/lookups.ts';
import { postPayroll, preparePayroll } from '../../src/ledger/payroll/payroll.ts';
import type { Employee, FixedAsset } from '../../src/ledger/records.ts';
import { checkBooks } from '../../src/ledger/rules/check-books.ts';
import { postStockDoc } from '../../src/ledger/stock/stock.ts';
import { saveBudget } from '../../src/management/budgets/budgets.ts';
import { approveClaim, type ClaimInput, saveClaim } from '../../src/management/claims/claims.ts';
import { saveBom } from '../../src/management/production/bill-of-materials.ts';
import { produceAgain } from '../../src/management/production/produce-again.ts';
import type { ProductionOrder } from '../../src/management/production/production.rules.ts';
import { cancelProduction, produce, saveOrder } from '../../src/management/production/production.ts';
import { spreadPayroll } from '../../src/management/timesheets/payroll-by-hours.ts';
import { decideWeek, enterHours } from '../../src/management/timesheets/timesheets.ts';
import { notYours } from '../refusals.ts';
import { SyncedPage } from '../testing/synced-page.ts';
import { demo } from '../testing/testing.ts';

const server = await demo();
await server.withoutApprovals();
const date = '2026-07-01';
const claim: ClaimInput = {
  emp: 'e1',
  date,
  via: 'cur',
  note: '',
  lines: [{ date, desc: 'Fuel', acc: '5210', amt: 100, vat: 0, proj: '' }],
};
/**
 * A function and not a constant, because the bill of materials is only there once the setup has
 * run.
 */
const order = () => ({ bom: S.boms[0]?.id ?? '', qty: 1, wh: 'WH-01', date });
/**
 * Looked up at each call, since the employee gets these accounts in the setup.
 */
const custody = (): string => employee('e1')?.accs?.cust ?? '';
/**
 * Pays from account 1101; the last parameter adds fields to the voucher, such as the employee
 * whose claims are paid.
 */
const pay = (account: string, amount: number, more = {}): unknown =>
  postVoucher({ kind: 'pay', date, method: '1101', amount, counterAcc: account, ...more });

const open = async (role: string): Promise<SyncedPage> =>
  new SyncedPage(await server.as(role), { id: role, username: server.signIn(role).username } as User).load();
let mine: SyncedPage;
let theirs: SyncedPage;

beforeAll(async () => {
  [mine, theirs] = [await open('admin'), await open('cfo')];
  mine.work(() => {
    const person: Employee = { id: 'e1', code: 'E-001', ar: 'سالم', en: 'Salem', basic: 5000 };
    S.employees.push(person);
    // Creates the employee's accounts, which the payments and claims below look up.
    ensureEmpAccounts(S, person);
    S.contacts.push({ id: 'sup', kind: 'supplier', code: 'S-900', ar: 'مورد', en: 'Supplier' });
    S.projects.push({ id: 'P1', code: 'P1', ar: '', en: 'Project' }, { id: 'P2', code: 'P2', ar: '', en: 'Second' });
    for (const id of ['WOOD', 'TABLE']) S.items.push({ id, code: id, ar: id, en: id, type: 'stock' });
    // Wood costs 5 a piece at first. A table takes four pieces, so its materials cost 20 until
    // dearer wood arrives.
    postStockDoc({ kind: 'adj', date, wh: 'WH-01', lines: [{ item: 'WOOD', qty: 100, cost: 5 }] });
    saveBom('', { code: 'BOM-001', item: 'TABLE', out: 1, labour: 10, ovh: 0, lines: [{ item: 'WOOD', qty: 4 }] });
    // A posted payroll and approved hours of the same month are prepared for the case that spreads
    // this payroll over projects.
    postPayroll(preparePayroll('2026-06').id);
    enterHours('e1', '2026-06-02', 'P1', 8);
    // The week is named by its first day, Monday 2026-06-01; the hours above are on the Tuesday.
    decideWeek('e1', '2026-06-01', true);
    // Puts 100 into the employee's custody, enough for exactly one claim of 100. The case with two
    // such claims depends on this amount.
    pay(custody(), 100);
  });
  await mine.exchange();
});

const draftOrder = (): string => saveOrder('', order()).id;
/**
 * Returns a function, so that a case can name it as its preparation and it runs only inside the
 * work of a page.
 */
const submittedClaim = (via: 'cur' | 'cust') => (): string => saveClaim('', { ...claim, via }, 'sub').id;
const approvedClaim = (): string => approveClaim(submittedClaim('cur')(), claim).id;

/** What is there before, what both people do then, and what must be there only once. */
type Case = [string, prepare: () => string, work: (id: string) => unknown, count: () => number, expected: number];

// The cases build on each other. The order to cancel is the one that the first case has produced.
// The payment is 200 because two claims of 100 are approved by then, one in the case before and
// one in the preparation, so a second payment would exceed what is owed. A count is what a single
// success leaves: one production makes two stock documents, hence the 2.
test.each<Case>([
  [
    'a production order is produced twice',
    draftOrder,
    (id) => produce(id, order()),
    () => S.stockDocs.filter(({ mfg }) => mfg).length,
    2,
  ],
  [
    'a production order is cancelled twice',
    () => S.prodOrders.find(({ status }) => status === 'posted')?.id ?? '',
    cancelProduction,
    () => S.entries.filter(({ memo }) => /Cancel production order|إلغاء أمر الإنتاج/.test(memo)).length,
    1,
  ],
  [
    'a claim is approved twice',
    submittedClaim('cur'),
    (id) => approveClaim(id, claim),
    () => S.entries.filter(({ src }) => src?.t === 'claim').length,
    1,
  ],
  [
    'a claim is paid twice',
    approvedClaim,
    () => pay(employee('e1')?.accs?.cur ?? '', 200, { spentBy: 'e1' }),
    () => S.vouchers.filter(({ spentBy }) => spentBy).length,
    1,
  ],
  [
    'two claims take more than the custody held',
    () => '',
    () => approveClaim(submittedClaim('cust')(), { ...claim, via: 'cust' }),
    () => S.claims.filter(({ via }) => via === 'cust').length,
    1,
  ],
  [
    'the hours of a day are entered twice',
    () => '',
    () => enterHours('e1', '2026-07-06', 'P1', 8),
    () => S.timesheets.filter((entry) => entry.date === '2026-07-06').length,
    1,
  ],
  [
    'a payroll is spread twice',
    () => '',
    () => spreadPayroll('2026-06'),
    () => S.entries.filter(({ payrollMonth }) => payrollMonth).length,
    1,
  ],
])('when two people work at once and %s, the second is refused', async (_, prepare, work, count, expected) => {
  const id = mine.work(prepare);
  await mine.exchange();
  await theirs.exchange();
  // Both people act before either exchanges, so each page accepts the work by its own books and
  // only the server can notice the clash.
  for (const page of [mine, theirs]) page.work(() => work(id));
  for (const page of [mine, theirs, mine]) await page.exchange();
  // Counted on both pages: the refused work must also be gone from the page that did it, not just
  // be missing on the server.
  expect([theirs.work(count), mine.work(count), checkBooks(mine.books)]).toEqual([expected, expected, []]);
  expect([mine.lost, theirs.lost.splice(0).length > 0]).toEqual([[], true]);
});

test('hours that change while the week is approved are not approved unseen', async () => {
  // The day already has 8 hours from a case above. One person changes them to 10 while the other
  // approves the week with the 8.
  theirs.work(() => enterHours('e1', '2026-07-06', 'P1', 10));
  mine.work(() => decideWeek('e1', '2026-07-06', true));
  for (const page of [mine, theirs, mine]) await page.exchange();
  // The approval arrived first, so the hours stay at the 8 that were seen, and the change to 10 is
  // refused.
  expect(mine.books.timesheets.at(-1)).toMatchObject({ hrs: 8, st: 'ok' });
  expect(theirs.lost.splice(0)).toHaveLength(1);
});

test('budgets of different years are both kept, of one year the first', async () => {
  // Gives a function that work can run. The budget has one account with the same amount in each of
  // its twelve months.
  const plan = (fy: string, amount: number) => () => saveBudget(fy, '', new Map([['5210', Array<number>(12).fill(amount)]]));
  mine.work(plan('2026-01-01', 1));
  theirs.work(plan('2027-01-01', 2));
  for (const page of [mine, theirs, mine]) await page.exchange();
  expect(Object.keys(mine.books.budgets ?? {})).toEqual(['2026-01-01', '2027-01-01']);
  // Both now change the budget of a year that is already stored. Replacing the 1 with 3 is
  // accepted, but the 4 was also meant to replace the 1 and comes too late.
  mine.work(plan('2026-01-01', 3));
  theirs.work(plan('2026-01-01', 4));
  for (const page of [mine, theirs, mine]) await page.exchange();
  expect(mine.books.budgets?.['2026-01-01']?.lines['5210']).toEqual(Array(12).fill(3));
  expect(theirs.lost.splice(0)).toHaveLength(1);
});

test('an order is produced again when its materials have changed their cost at the same moment', async () => {
  // Brings this page up to date first, so the receipt below is the one thing it doesn't know when
  // it produces.
  await theirs.exchange();
  mine.work(() => postStockDoc({ kind: 'grn', date, wh: 'WH-01', ct: 'sup', lines: [{ item: 'WOOD', qty: 100, cost: 9 }] }));
  theirs.work(() => produce(draftOrder(), order()));
  // The receipt is stored first, so the production arrives with a cost of materials that no longer
  // holds.
  for (const page of [mine, theirs]) await page.exchange();
  const [lost] = theirs.lost.splice(0);
  expect(lost?.reason?.en).toMatch('have changed their cost at the same moment');
  // The lost work itself is passed on, and the order is made anew from it with the books as they
  // are now.
  const made = theirs.work(() => lost && produceAgain(lost));
  for (const page of [theirs, mine]) await page.exchange();
  expect([theirs.lost, checkBooks(mine.books)]).toEqual([[], []]);
  // Four pieces at the old cost of 5 would make exactly 20, so a higher amount shows that the
  // dearer wood was taken into account.
  expect(mine.books.prodOrders.find(({ id }) => id === made?.id)?.mat).toBeGreaterThan(20);
  // The same lost work can't be used twice; otherwise a second click would produce another table.
  expect(theirs.work(() => lost && produceAgain(lost))).toBeUndefined();
});

test('what was produced stays on the order', async () => {
  const { id } = mine.work(() => produce('', order()));
  await mine.exchange();
  // Changes the quantity of the posted order directly from 1 to 5, without a function of
  // production.
  mine.work(() => Object.assign(keep(S.prodOrders.find((made) => made.id === id) as ProductionOrder), { qty: 5 }));
  await mine.exchange();
  expect(mine.lost.splice(0).map(({ reason }) => reason?.en)).toEqual(['A posted document cannot be changed or deleted']);
});

test('a machine that came with a bill gets its salvage value until the first depreciation', async () => {
  const machine = { desc: 'Drill', qty: 1, price: 5000, tax: 'S', acc: '', asset: true, assetCat: S.assetCats[0]?.id ?? '' };
  const { id } = mine.work(() => approveBill(saveBill({ ct: 'sup', date, lines: [machine] }).id));
  await mine.exchange();
  // Approving the bill has created the asset, which names the bill as its source. It is looked up
  // each time, so the current record is used after an exchange.
  const drill = (): FixedAsset => S.assets.find(({ src }) => src?.id === id) as FixedAsset;
  mine.work(() => updateAsset(drill().id, { en: 'Drill', salvage: 500, depStart: '2026-07' }));
  await mine.exchange();
  expect(mine.lost).toEqual([]);
  // From here on the asset has a depreciation that was computed with the salvage value of 500, so
  // the same field that could be changed above is now fixed.
  mine.work(() => runDepreciation('2026-07'));
  await mine.exchange();
  mine.work(() => Object.assign(keep(drill()), { salvage: 900 }));
  await mine.exchange();
  expect(mine.lost.splice(0).map(({ reason }) => reason?.en)).toEqual(['A posted document cannot be changed or deleted']);
  // The page has also gone back to the stored value and doesn't keep the refused 900.
  expect(mine.work(drill).salvage).toBe(500);
});

const NOT_YOURS = notYours().en;

// The last column lists the expected reasons in full: an empty list means that everything is
// accepted. The order of somebody else is one that an earlier test has left posted.
test.each<[role: string, what: string, work: () => unknown, refused: string[]]>([
  ['accountant', 'cannot approve a claim', () => approveClaim(submittedClaim('cur')(), claim), [NOT_YOURS]],
  ['hr', 'approves a claim', () => approveClaim(submittedClaim('cur')(), claim), []],
  ['store', 'produces an order and cancels it', () => cancelProduction(produce('', order()).id), []],
  [
    'store',
    'cancels an order of somebody else',
    () => cancelProduction(S.prodOrders.findLast(({ status }) => status === 'posted')?.id ?? ''),
    [],
  ],
  ['sales', 'cannot enter hours', () => enterHours('e1', '2026-07-07', 'P2', 1), [NOT_YOURS]],
])('the role "%s" %s', async (role, _, work, refused) => {
  // Each row gets a page of its own, so its lost list holds nothing but the refusals of this role.
  const page = await open(role);
  page.work(work);
  await page.exchange();
  expect(page.lost.map(({ reason }) => reason?.en)).toEqual(refused);
});
