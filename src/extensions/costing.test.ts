/*
 * Tests who may change the costing method, and how first in, first out values pipes when freight
 * is added or taken back, a rack is produced, a count misses units or goods are issued. Each test
 * opens its own company in beforeEach, signed in as the admin. The helpers post documents for one
 * item in one warehouse on one date, so that only the order of the calls decides which units leave
 * first. The value tests end by comparing the stock in the general ledger, the books and the
 * reconciliation with what must be left.
 */
import { beforeEach, expect, test } from 'vitest';
import { S, setCURU } from '../kernel/state.ts';
import { invGL } from '../ledger/balances/balances.ts';
import { r2, sum } from '../ledger/money.ts';
import { checkBooks } from '../ledger/rules/check-books.ts';
import { itemQty, itemValue, postStockDoc } from '../ledger/stock/stock.ts';
import { reconcile } from '../ledger/testing/reconcile.ts';
import { openCompany, refusal, TODAY } from '../ledger/testing/testing.ts';
import { saveBom } from '../management/production/bill-of-materials.ts';
import { cancelProduction, produce } from '../management/production/production.ts';
import { defaultRoles } from '../tenancy/roles.rules.ts';
import { cancelLandedCosts, ldClr, postLandedCosts } from '../trading/landed-costs/landed-costs.ts';
import { addScan, createCount, finishCount, postCount } from '../warehouse/counts/counts.ts';
import { setCosting } from './costing-settings.ts';

const date = '2026-07-01';

function receive(qty: number, cost: number): string {
  return postStockDoc({ kind: 'grn', date, wh: 'WH-01', ct: 'sup', lines: [{ item: 'PIPE', qty, cost }] }).id;
}
function issue(qty: number): void {
  postStockDoc({ kind: 'dn', date, wh: 'WH-01', ct: 'cust', lines: [{ item: 'PIPE', qty }] });
}
/**
 * Takes the quantity found, not the difference: with 8 pipes on hand, count(7) takes one off.
 */
function count(qty: number): void {
  const { id } = createCount({ wh: 'WH-01', cat: '', note: '', blind: false, zero: false, byBin: false });
  addScan(id, { item: 'PIPE', qty });
  finishCount(id);
  postCount(id);
}

beforeEach(() => {
  openCompany((d) => {
    d.items.push({ id: 'RACK', code: 'RACK', ar: 'رف', en: 'Rack', type: 'stock' });
    // The order matters: users[0] is the admin who may change settings, users[1] the store keeper
    // who is refused.
    const users = ['admin', 'store'].map((role) => ({ id: role, username: role, role }));
    Object.assign(d, { users, roles: defaultRoles(), approvalRules: [] });
  });
  setCURU(S.users[0] ?? null);
});

test('who manages the settings chooses the method; each change is recorded', () => {
  // Each method is set twice in a row. The second time is no change, so four calls leave two audit
  // entries.
  for (const method of ['fifo', 'fifo', 'avg', 'avg'] as const) setCosting(method);
  expect(S.audit.map(({ ref }) => ref)).toEqual(['costing fifo', 'costing avg']);
  setCURU(S.users[1] ?? null);
  expect(refusal(() => setCosting('fifo'))).toBe('You cannot change settings');
});

test('first in, first out with landed costs, production and counts: issues and stock are worth what was paid', () => {
  setCosting('fifo');
  saveBom('', { code: 'B', item: 'RACK', out: 1, labour: 3, ovh: 0, lines: [{ item: 'PIPE', qty: 12 }] });
  const bom = S.boms[0]?.id ?? '';
  // Filled by one step and read by a later one, so the steps work only in their listed order.
  let receipt = '';
  let order = '';
  // What each step pays for the pipes or takes from their value, and what is then on hand.
  const steps: [what: string, run: () => unknown, change: number, qty: number, value: number][] = [
    ['receive 10 at 5.00', () => receive(10, 5), 50, 10, 50],
    ['receive 10 at 7.00', () => (receipt = receive(10, 7)), 70, 20, 120],
    [
      'freight of 6.00',
      () => postLandedCosts({ date, grns: [receipt], basis: 'value', costs: [{ d: 'Freight', acc: ldClr(), amt: 6 }] }),
      6,
      20,
      126,
    ],
    ['produce a rack: 10 × 5.00 + 2 × 7.60', () => (order = produce('', { bom, qty: 1, wh: 'WH-01', date }).id), -65.2, 8, 60.8],
    ['the count misses one at 7.60', () => count(7), -7.6, 7, 53.2],
    ['issue 4 at 7.60', () => issue(4), -30.4, 3, 22.8],
    ['receive 2 at 8.00', () => receive(2, 8), 16, 5, 38.8],
    ['take the rack apart: 12 pipes come back', () => cancelProduction(order), 65.2, 17, 104],
    ['issue 6 of those that came back, at 5.00', () => issue(6), -30, 11, 74],
    ['issue the rest', () => issue(11), -74, 0, 0],
  ];
  // Runs each step on the state the last one left, and measures the change as the value after it
  // less the value before.
  const found = steps.map(([what, run]) => {
    const before = itemValue('PIPE');
    run();
    return [what, r2(itemValue('PIPE') - before), itemQty('PIPE'), itemValue('PIPE')];
  });
  expect(found).toEqual(steps.map(([what, , ...figures]) => [what, ...figures]));
  // No pipe is left at the end, so all that was paid for them must have gone out again.
  expect(sum(steps, ([, , change]) => change)).toBe(0);
  expect([invGL(), checkBooks(S), reconcile(TODAY)]).toEqual([0, [], {}]);
});

test('landed costs go out with the units of their receipt; when these are issued, they are cost of sales', () => {
  setCosting('fifo');
  const [first = '', second = ''] = [receive(10, 5), receive(10, 7)];
  const allocate = (receipt: string) =>
    postLandedCosts({ date, grns: [receipt], basis: 'qty', costs: [{ d: 'Freight', acc: ldClr(), amt: 10 }] }).id;
  // Of two allocations to the second receipt, one is cancelled. The other adds 10 / 10 = 1.00 a
  // pipe, so these cost 8.00.
  const cancelled = allocate(second);
  allocate(second);
  cancelLandedCosts(cancelled);
  issue(4);
  expect(itemValue('PIPE')).toBe(6 * 5 + 10 * 8);
  allocate(first);
  issue(6);
  expect(itemValue('PIPE')).toBe(10 * 8);
  // The first receipt has no units left by now, so this freight must not raise the value of the
  // remaining pipes.
  allocate(first);
  issue(5);
  expect(itemValue('PIPE')).toBe(5 * 8);
  expect([invGL(), checkBooks(S), reconcile(TODAY)]).toEqual([40, [], {}]);
});

test('landed costs that are taken back after a part was issued leave the other units at what they cost before', () => {
  setCosting('fifo');
  // Each call also receives 10 new pipes at 5.00, which carry the freight.
  const allocate = (amt: number) =>
    postLandedCosts({ date, grns: [receive(10, 5)], basis: 'qty', costs: [{ d: 'Freight', acc: ldClr(), amt }] }).id;
  const small = allocate(10);
  issue(5);
  cancelLandedCosts(small);
  issue(4);
  expect(itemValue('PIPE')).toBe(5);
  issue(1);
  // The freight makes each pipe cost 5 + 100 / 10 = 15.00. Eight leave at that cost; once the
  // freight is cancelled, the two that remain must be worth 5.00 each again.
  const large = allocate(100);
  issue(8);
  cancelLandedCosts(large);
  issue(1);
  expect(itemValue('PIPE')).toBe(5);
  expect([invGL(), checkBooks(S), reconcile(TODAY)]).toEqual([5, [], {}]);
});
