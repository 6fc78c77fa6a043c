import { beforeEach, expect, test } from 'vitest';
import { openCompany } from '../testing/testing.ts';
import { entryTotals, inboundValue } from './line-totals.ts';

beforeEach(() => {
  openCompany();
});

test('an entry balances to the cent, whatever fractions lose', () => {
  const lines = [{ dr: 0.1, cr: 0 }, { dr: 0.2 }, { dr: '' as const, cr: 0.3 }];
  expect(entryTotals(lines)).toEqual({ dr: 0.3, cr: 0.3, difference: 0 });
  expect(entryTotals([{ dr: 5 }, { cr: 7 }]).difference).toBe(-2);
});

test('only what comes in has a value at the cost entered, rounded line by line', () => {
  const lines = [
    { qty: 3, cost: 0.335 },
    { qty: 3, cost: 0.335 },
    { qty: -2, cost: 50 },
    { qty: '' as const, cost: 9 },
  ];
  expect(inboundValue(lines)).toBe(2.02);
});
