/*
 * Checks the price a customer gets from a price list, and what saving a list stores. Each test
 * starts from a fresh company in which the items cost 10, saves a list linked to the customer
 * 'cust', and asks plPrice for the item 'PIPE'. The remaining tests read the links and stored rows
 * back, or expect the message with which savePriceList refuses its input.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { contact } from '../../ledger/lookups.ts';
import { openCompany, refusal } from '../../ledger/testing/testing.ts';
import type { PriceList, PriceListRow } from './price-lists.rules.ts';
import { plPrice, savePriceList } from './price-lists.ts';

beforeEach(() => {
  openCompany((d) => {
    // The same own price for the items keeps the adjusted results easy to check: -5 gives 9.5 and
    // 12.5 gives 11.25.
    for (const item of d.items) item.price = 10;
    d.contacts.push({ id: 'old', kind: 'customer', code: 'C-002', ar: 'قديم', en: 'Old', active: false });
  });
});

const row = (item: string, min: number, price: number): PriceListRow => ({ item, min, price });

/**
 * Without an id each call adds a new list; passing the id of an earlier one updates it.
 */
const saveList = (fields: Partial<PriceList> = {}, customers = ['cust'], id = ''): PriceList =>
  savePriceList(
    { code: 'PL-001', ar: 'جملة', en: 'Wholesale', adj: 0, from: '', to: '', active: true, rows: [], ...fields },
    customers,
    id,
  );

describe('the list price', () => {
  // An undefined price means that the list has nothing to say. A reached break wins over the
  // adjustment, so a free item stays at 0 despite an adjustment of 10.
  test.each<[what: string, list: Partial<PriceList>, qty: number, price: number | undefined]>([
    ['the highest break reached', { rows: [row('PIPE', 100, 8), row('PIPE', 1, 10)] }, 100, 8],
    ['the break below', { rows: [row('PIPE', 100, 8), row('PIPE', 1, 9)] }, 99, 9],
    ['no break reached, no adjustment', { rows: [row('PIPE', 100, 8)] }, 20, undefined],
    ['no break reached, adjusted own price', { rows: [row('PIPE', 100, 8)], adj: -5 }, 20, 9.5],
    ['an empty quantity counts as one', { rows: [row('PIPE', 1, 7)] }, 0, 7],
    ['half a kilo at the price from one', { rows: [row('PIPE', 100, 8), row('PIPE', 1, 9)], adj: 5 }, 0.5, 9],
    ['half a kilo without a price from one', { rows: [row('PIPE', 2, 8)] }, 0.5, undefined],
    ['less than the lowest break, which is below one', { rows: [row('PIPE', 0.25, 8)], adj: 5 }, 0.1, 10.5],
    ['a price below a cent', { rows: [row('PIPE', 1, 0.004)] }, 1, 0.004],
    ['a free item', { rows: [row('PIPE', 1, 0)], adj: 10 }, 1, 0],
    ['another item', { rows: [row('BOLT', 1, 7)] }, 1, undefined],
    ['an inactive list', { adj: 10, active: false }, 1, undefined],
  ])('%s', (_what, list, qty, price) => {
    saveList(list);
    expect(plPrice('cust', 'PIPE', qty)).toBe(price);
  });

  test('an adjusted price has the decimals of the own one', () => {
    saveList({ adj: -5 });
    // The list is saved once and the own price changes afterwards, so the adjustment is worked out
    // at lookup: 0.125 less 5 % is 0.11875, which gives 0.119 with three decimals.
    const adjusted = (price: number) => {
      for (const item of S.items) item.price = price;
      return plPrice('cust', 'PIPE', 1);
    };
    expect([9.99, 0.125, 0.004].map(adjusted)).toEqual([9.49, 0.119, 0.004]);
  });

  test('the first and the last day count', () => {
    saveList({ adj: 12.5, from: '2026-07-01', to: '2026-07-31' });
    const days = ['2026-06-30', '2026-07-01', '2026-07-31', '2026-08-01'];
    expect(days.map((day) => plPrice('cust', 'PIPE', 1, day))).toEqual([undefined, 11.25, 11.25, undefined]);
  });
});

test('saving links exactly the given customers, and replaces the rows', () => {
  // One row of four survives: no item, a negative price and NaN are dropped, and a minimum of 0
  // becomes 1.
  const first = saveList({ rows: [row('', 1, 5), row('PIPE', 0, 4), row('BOLT', 1, -1), row('BOLT', 1, Number.NaN)] }, ['old']);
  expect(first.rows).toEqual([row('PIPE', 1, 4)]);
  const second = saveList({ code: 'PL-002' }, ['old', 'cust']);
  expect([contact('old')?.pl, contact('cust')?.pl]).toEqual([second.id, second.id]);
  // Saving under the id of the second list unlinks 'old' and adds no third list.
  saveList({ code: 'PL-002' }, ['cust'], second.id);
  expect([contact('old')?.pl, contact('cust')?.pl, S.priceLists.length]).toEqual(['', second.id, 2]);
});

test.each<[list: Partial<PriceList>, reason: string]>([
  [{ ar: '' }, 'Enter the list name'],
  [{ from: '2026-02-01', to: '2026-01-31' }, 'End date is before the start'],
  [{ rows: [row('PIPE', 1, 9), row('PIPE', 100, 8), row('PIPE', 100, 7)] }, 'Item repeated at the same quantity: Pipe'],
])('refuses %j', (list, reason) => {
  expect(refusal(() => saveList(list))).toBe(reason);
});
