/*
 * Tests that closeFindings names a supplier's bill for card commission that was already kept from
 * the payouts. Fees are entered as payments from the clearing account, and bills charge the same
 * cost account. Each test opens a new company, so the first bill is BIL-00001.
 */
import { beforeEach, expect, test } from 'vitest';
import { CARD_ROLE } from '../../intake/bank/card-sales.rules.ts';
import { S } from '../../kernel/state.ts';
import { approveBill, saveBill } from '../../ledger/documents/bills.ts';
import { cancelVoucher, postVoucher } from '../../ledger/documents/vouchers.ts';
import { role } from '../../ledger/lookups.ts';
import { postEntry } from '../../ledger/posting/posting.ts';
import { openCompany } from '../../ledger/testing/testing.ts';
import { addClearingAccount } from '../../trading/collecting/payment-links.ts';
import { closeFindings } from './close-checks.ts';

let cards = '';

beforeEach(() => {
  openCompany();
  cards = addClearingAccount(CARD_ROLE);
});

/**
 * Has no contact, because isKeptFee passes over payments that name one.
 */
const keep = (date: string, amount: number) =>
  postVoucher({ kind: 'pay', date, method: cards, amount, counterAcc: role('bank_chg') });
const bill = (date: string, ...prices: number[]) => {
  const lines = prices.map((price) => ({ desc: '', qty: 1, price, tax: 'S', acc: role('bank_chg') }));
  return approveBill(saveBill({ ct: 'sup', date, lines }).id);
};
/** As the finding advises. */
const correct = (amount: number) =>
  postEntry({
    date: '2026-06-30',
    lines: [
      { acc: role('ap'), ct: 'sup', dr: amount },
      { acc: role('bank_chg'), cr: amount },
    ],
  });
/**
 * Reduces the findings to their id and the amount before SAR. Those about bills entered twice are
 * let through too, so an unexpected one would fail the test.
 */
const named = (month = '2026-06'): string[] =>
  closeFindings(month).flatMap(({ id, d }) => (/^(?:fees|twice)/.test(id) ? `${id} ${d.match(/[\d.,]+(?= SAR)/)?.[0]}` : []));

/** A month of weekly statements. The last one reaches into July. */
const keepWeekly = () => {
  // For June this makes 428.57: four full weeks of 100, and 2 of the 7 days up to 5 July. The 80
  // belongs to May.
  keep('2026-05-31', 80);
  for (const day of ['06-07', '06-14', '06-21', '06-28', '07-05']) keep(`2026-${day}`, 100);
};

test('a bill for what was kept in its month or the one before is named once, until an entry takes it off', () => {
  keepWeekly();
  // With 15% VAT this is 425.50, well within the tolerance around 428.57.
  bill('2026-06-30', 370);
  expect(named()).toEqual(['fees-BIL-00001 425.50']);
  bill('2026-07-02', 365);
  correct(419.75);
  // The entry over 419.75 settles only the bill from July, as the amounts must be equal.
  expect([named(), named('2026-07')]).toEqual([['fees-BIL-00001 425.50'], []]);
  correct(425.5);
  expect(named()).toEqual([]);
});

test.each<[what: string, enter: () => unknown, expected: string[]]>([
  ['the rent of a terminal', () => bill('2026-06-30', 100), []],
  ['a rent that is as high as the commission', () => ['2026-05-31', '2026-06-30'].map((day) => bill(day, 370)), []],
  ['the rent and the commission', () => bill('2026-06-30', 100, 370), ['fees-BIL-00001 425.50']],
  ['a single payout', () => bill('2026-06-29', 86.96), ['fees-BIL-00001 100.00']],
  [
    'the commission, after its payments were cancelled',
    () => {
      // Only posted payments count as kept fees, so nothing is left to compare the bill with.
      for (const { id, date } of S.vouchers) cancelVoucher(id, date);
      bill('2026-06-30', 370);
    },
    [],
  ],
])('a bill for %s', (_, enter, expected) => {
  keepWeekly();
  enter();
  expect(named()).toEqual(expected);
});
