/*
 * Runs loansWithoutInterest on books opened afresh for each test, with one loan of 47,000 received
 * in April and equal repayments after it. The amounts, the days between them and a cost entered on
 * the loan decide whether a finding comes back.
 */
import { beforeEach, expect, test } from 'vitest';
import { openCompany, post } from '../../ledger/testing/testing.ts';
import { loansWithoutInterest } from './loan-interest.ts';

const [BANK, LOAN, CHARGES] = ['1102', '2209', '5210'];

beforeEach(() => {
  openCompany((d) => {
    d.accounts.push({
      code: LOAN,
      parent: '22',
      type: 'liability',
      ar: 'قرض',
      en: 'Loan',
      postable: true,
      active: true,
      role: null,
    });
  });
});

test.each<[what: string, instalment: number, split: boolean, isFound: boolean]>([
  ['more than its part of the loan', 2161.25, false, true],
  ['its part of the loan', 1958.33, false, false],
  ['a round amount, with a smaller last one', 3000, false, false],
  ['interest entered apart', 2161.25, true, false],
])('equal instalments of a loan: %s', (_, instalment, split, isFound) => {
  post('2026-04-10', BANK, LOAN, 47_000);
  for (const date of ['2026-05-10', '2026-06-10']) post(date, LOAN, BANK, instalment);
  if (split) post('2026-06-30', CHARGES, LOAN, 400);
  expect(loansWithoutInterest({ end: '2026-06-30' }).length).toBe(isFound ? 1 : 0);
  // Until the end of May there is one instalment, and a finding needs two.
  expect(loansWithoutInterest({ end: '2026-05-31' })).toEqual([]);
});

test('deposits that are given back on one day are no instalments', () => {
  post('2026-04-10', BANK, LOAN, 47_000);
  // 1375 neither divides 47,000 nor is a multiple of 10, so only the gap of zero days keeps the
  // result empty.
  for (const _ of [1, 2]) post('2026-06-10', LOAN, BANK, 1375);
  expect(loansWithoutInterest({ end: '2026-06-30' })).toEqual([]);
});
