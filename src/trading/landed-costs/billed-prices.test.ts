/*
 * Checks that received goods take on the price that their bill charges, and lose it again when the
 * bill is cancelled. The tests start from the same receipt, of which some pipes are sold, then
 * approve and void bills through the installed wrappers and compare stock values, cost of sales
 * and the rest on the account for receipts without a bill. The variable receipt names the goods
 * that bill() charges for, and a test may point it elsewhere. Who is signed in matters: without
 * the right to post stock, a difference is not allocated.
 */
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { VIEW_PANELS } from '../../documents/places.ts';
import { S, setCURU } from '../../kernel/state.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { approveBill, saveBill, voidBill } from '../../ledger/documents/bills.ts';
import { openBooks, role, stockDoc } from '../../ledger/lookups.ts';
import type { Bill, BillLine } from '../../ledger/records.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { inTransit, priceDifferences, unreceivedBills } from '../../ledger/stock/awaited-goods.ts';
import { lastCost } from '../../ledger/stock/last-cost.ts';
import { cancelStockDoc, itemValue, postStockDoc } from '../../ledger/stock/stock.ts';
import { reconcile } from '../../ledger/testing/reconcile.ts';
import { openCompany, TODAY } from '../../ledger/testing/testing.ts';
import { REQUEST_NOTES } from '../../tenancy/approvals/approvals-screen.ts';
import { ruleFor } from '../../tenancy/approvals/needed-approval.rules.ts';
import type { ApprovalRequest } from '../../tenancy/approvals/requests.rules.ts';
import { defaultRoles } from '../../tenancy/roles.rules.ts';
import { install } from './billed-prices.ts';

/** 50 pipes and 10 bolts came in at 2.00 each. 20 of the pipes are sold. */
let receipt = '';

const date = '2026-07-01';

beforeAll(install);

beforeEach(() => {
  openCompany((d) => {
    const users = ['accountant', 'buyer'].map((id) => ({ id, username: id, role: id }));
    // Can approve and cancel bills but lacks inv.post, so the wrappers leave stock untouched for
    // this user.
    const buyer = { id: 'buyer', ar: '', en: '', perms: ['purch.create', 'purch.post', 'purch.cancel'] as const };
    Object.assign(d, { users, roles: [...defaultRoles(), buyer] });
  });
  signIn('accountant');
  receipt = postStockDoc({
    kind: 'grn',
    date: '2026-07-02',
    wh: 'WH-01',
    ct: 'sup',
    lines: [
      { item: 'PIPE', qty: 50, cost: 2 },
      { item: 'BOLT', qty: 10, cost: 2 },
    ],
  }).id;
  // Moves 40 to the cost of sales. Pipes worth 60 and bolts worth 20 remain.
  postStockDoc({ kind: 'dn', date: '2026-07-03', wh: 'WH-01', ct: 'cust', lines: [{ item: 'PIPE', qty: 20 }] });
});

/**
 * Looks the user up in the open company, so it has to follow openCompany. An unknown id signs
 * nobody in.
 */
const signIn = (id: string): void => setCURU(S.users.find((user) => user.id === id) ?? null);

/**
 * Goods are billed to the account that their receipt used, so the two cancel out there. Charges
 * such as freight replace the account.
 */
const line = (item: string, qty: number, price: number): BillLine => ({
  ...{ desc: item, item, qty, price, tax: 'Z' },
  acc: role('grni'),
});

const bill = (...lines: BillLine[]): string => approveBill(saveBill({ ct: 'sup', date, grn: receipt, lines }).id).id;

/** The value of pipes and bolts, the cost of sales, and what is left on the account for receipts without a bill. */
function figures(): number[] {
  // Reading the figures also asserts that the books hold, that stock agrees with the ledger and
  // that nothing is in transit.
  expect([checkBooks(S), reconcile(TODAY), inTransit(TODAY)]).toEqual([[], {}, 0]);
  return [itemValue('PIPE'), itemValue('BOLT'), bal('5104'), priceDifferences(TODAY)];
}

// At 10 a pipe costs 8 more: the 30 in stock rise by 240 to 300, the 20 sold by 160 to 200. Equal
// changes of -10 and +10 still move each item, though their total is zero. Ten unbilled pipes
// leave -20 waiting, and 60 unnamed pieces at 3 leave 180 - 120 = 60.
test.each<[what: string, lines: () => BillLine[], billed: number[]]>([
  ['higher and lower prices', () => [line('BOLT', 10, 1.5), line('PIPE', 50, 10)], [300, 15, 200, 0]],
  ['a delivery charge', () => [line('PIPE', 50, 2), line('BOLT', 10, 2), { ...line('', 1, 9), acc: '5203' }], [60, 20, 40, 0]],
  ['equal changes', () => [line('PIPE', 50, 1.8), line('BOLT', 10, 3)], [54, 30, 36, 0]],
  ['fewer pieces, of which more may be billed later', () => [line('PIPE', 40, 2), line('BOLT', 10, 3)], [60, 30, 40, -20]],
  ['a line that names no item', () => [{ ...line('', 60, 3) }], [60, 20, 40, 60]],
  ['a line without an item for each of the receipt', () => [line('', 50, 10), line('', 10, 2)], [300, 20, 200, 0]],
])('a bill with %s', (_, lines, billed) => {
  const before = figures();
  const id = bill(...lines());
  expect(figures()).toEqual(billed);
  voidBill(id);
  expect(figures()).toEqual(before);
  // The allocation stays on record as cancelled. This also holds where none was made.
  expect(S.landed.every(({ status }) => status === 'cancelled')).toBe(true);
});

test('a bill that is cancelled later leaves no difference on the days before', () => {
  for (const price of [1.5, 10]) {
    voidBill(bill(line('PIPE', 50, price), line('BOLT', 10, 2)));
    // A bill and its allocation have to be undone as of the same day. Otherwise one would stand
    // without the other on a day in between.
    expect(priceDifferences('2026-07-10')).toBe(0);
  }
  bill(line('PIPE', 50, 7), line('BOLT', 10, 2));
  expect(priceDifferences('2026-07-10')).toBe(0);
});

test('goods that came in at no cost are not missing when their bill comes', () => {
  const free = postStockDoc({ kind: 'grn', date, wh: 'WH-01', ct: 'sup', lines: [{ item: 'PIPE', qty: 5, cost: 0 }] });
  // A cost of zero does not replace the last known cost of 2.
  expect([figures()[3], lastCost('PIPE')]).toEqual([0, 2]);
  receipt = free.id;
  signIn('buyer');
  bill(line('PIPE', 5, 8));
  // The buyer's bill of 5 × 8 cannot be allocated, so its 40 stays on the account.
  expect([unreceivedBills(), figures()[3]]).toEqual([[], 40]);
  voidBill(S.bills.at(-1)?.id ?? '');
  signIn('accountant');
  bill(line('PIPE', 5, 8));
  expect([figures()[3], lastCost('PIPE')]).toEqual([0, 8]);
});

test('the price of a carton on a bill is not that of a piece', () => {
  // Five cartons at 20 charge 100, the same as 50 pipes at 2, so the last cost of a pipe stays 2
  // and not 20.
  bill(line('PIPE', 5, 20), line('BOLT', 10, 3));
  expect(['PIPE', 'BOLT'].map(lastCost)).toEqual([2, 3]);
  voidBill(S.bills[0]?.id ?? '');
  // Some were broken, and others were free.
  bill(line('PIPE', 48, 3), line('BOLT', 9, 4));
  expect(['PIPE', 'BOLT'].map(lastCost)).toEqual([3, 4]);
});

test('without the right to post stock, the difference waits, also that of a bill that is cancelled', () => {
  signIn('buyer');
  voidBill(bill(line('PIPE', 50, 10), line('BOLT', 10, 2)));
  expect([S.landed, stockDoc(receipt)?.billed]).toEqual([[], undefined]);
  signIn('accountant');
  const wrong = bill(line('PIPE', 50, 10), line('BOLT', 10, 2));
  signIn('buyer');
  voidBill(wrong);
  // The bill is gone but its allocation of 50 × 8 is not, so stock keeps the price of 10 and the
  // account shows -400.
  expect(figures()).toEqual([300, 20, 200, -400]);
  // Another bill adds only what its price differs from that.
  signIn('accountant');
  // Compared with the 10 already allocated, a price of 9 takes off 50: 30 from stock and 20 from
  // the cost of sales.
  const id = bill(line('PIPE', 50, 9), line('BOLT', 10, 2));
  expect(figures()).toEqual([270, 20, 180, 0]);
  expect(S.landed.map(({ total }) => total)).toEqual([400, -50]);
  voidBill(id);
});

test.each<[what: string, lines: () => BillLine[], isCovered: boolean]>([
  ['all goods at a lower price', () => [line('PIPE', 50, 1), line('BOLT', 10, 2)], true],
  ['some pieces at a lower price', () => [line('PIPE', 49, 1), line('BOLT', 10, 2)], false],
  [
    'one of the items at a lower price, with its freight',
    () => [line('PIPE', 50, 1), { ...line('', 1, 30), acc: '5203' }],
    false,
  ],
])('a rule from what the receipt cost and a bill for %s', (_, lines, isCovered) => {
  // The first bill charges only 70, yet its goods cost 120 on receipt, so the rule applies. With
  // 49 pipes they cost 118. Pipes that cost 100 do not become 130 by adding the freight.
  const rules = [{ type: 'bill' as const, enabled: true, min: 120, roles: [] }];
  // Lines from several receipts name them.
  for (const grn of [receipt, '']) {
    const draft = saveBill({ ct: 'sup', date, grn, lines: lines().map((loaded) => ({ ...loaded, from: receipt })) });
    expect(!!ruleFor('bills', draft, openBooks, rules)).toBe(isCovered);
  }
});

test('a bill and its request say that it lowers the cost of its goods, before and after its approval', () => {
  const lines = [line('PIPE', 50, 1), line('BOLT', 10, 3)];
  const { id } = saveBill({ ct: 'sup', date, grn: receipt, lines });
  const notes = (): string[] => {
    const request = { type: 'bill', ref: id } as ApprovalRequest;
    return [VIEW_PANELS('bill', S.bills.at(-1) as Bill), REQUEST_NOTES(request)].map(String);
  };
  // Pipes fall by 50 and bolts rise by 10, a net 40. The draft's figure comes from its lines, the
  // approved bill's from its allocation. The s flag lets the pattern run across line breaks in the
  // markup.
  const said = expect.stringMatching(/lowers the cost of its received goods by .*40\.00/s);
  expect(notes()).toEqual([said, said]);
  approveBill(id);
  expect(notes()).toEqual([said, said]);
  voidBill(id);
  expect(notes()).toEqual(['', '']);
});

test('the price of a bill leaves with its receipt', () => {
  postStockDoc({ kind: 'grn', date, wh: 'WH-01', ct: 'sup', lines: [{ item: 'PIPE', qty: 50, cost: 4 }] });
  voidBill(bill(line('PIPE', 50, 10), line('BOLT', 10, 2)));
  cancelStockDoc(receipt);
  // Only the second receipt is left: 30 pipes in stock and 20 sold, at 4 each. Neither the first
  // cost nor the cancelled price of 10 remains in them.
  expect(figures()).toEqual([120, 0, 80, 0]);
});
