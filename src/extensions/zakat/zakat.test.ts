/*
 * Tests the zakat computation and its posting against books small enough to check by hand. The
 * setup posts the year 2024, trade adds 2025, and most cases then change one thing and compare the
 * result of zakatCalc. With both in place the base is 1,000,000 and the zakat due is 25,777,
 * figures on which several tests build.
 */
import { beforeEach, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { ledgerOf, openCompany, post, refusal, refusedAfter } from '../../ledger/testing/testing.ts';
import { zakatItemKey } from './zakat.rules.ts';
import {
  accountOfPaid,
  addZakatItem,
  lastYearEnd,
  paidAsCharge,
  postZakat,
  removeZakatItem,
  setOwnership,
  zakatCalc,
} from './zakat.ts';

const YEAR = '2025-12-31';

beforeEach(() => {
  openCompany((d) => {
    // A long-term loan under 22, which the tests expect among the non-current liabilities.
    const loan = { code: '2202', parent: '22', type: 'liability', ar: '', en: 'Loan', postable: true, active: true, role: null };
    d.accounts.push(loan as (typeof d.accounts)[number]);
  });
  // Capital of 800,000 and the profit of 2024, 100,000 less 30,000 for the provision, make the
  // opening equity of 870,000.
  post('2024-01-01', '1101', '3101', 800_000);
  post('2024-06-30', '1101', '4101', 100_000);
  post('2024-12-31', '5210', '2201', 30_000);
});

/** The year: profit 200,000, a loan, equipment, and 10,000 of the provision used. */
function trade(): void {
  post('2025-03-01', '1101', '4101', 260_000);
  post('2025-05-01', '5210', '1101', 60_000);
  post('2025-06-01', '1101', '2202', 50_000);
  post('2025-07-01', '1201', '1101', 140_000);
  // Leaves 20,000 of the opening provision of 30,000, and only that enters the base.
  post('2025-08-01', '2201', '1101', 10_000);
}

test.each([0, 260_000])(
  'the base is equity, provisions, long-term loans and profit, less fixed assets (closed: %d)',
  (closed) => {
    trade();
    // A year-end closing entry, marked by closes, moves the income to 3103. The result must be the
    // same as in the open year, or the profit would vanish from the base.
    if (closed) post(YEAR, '4101', '3103', closed).closes = YEAR;
    // 870,000 + 20,000 + 50,000 + 200,000 - 140,000 = 1,000,000. At 2.5777% that is 25,777.
    expect(zakatCalc(lastYearEnd())).toMatchObject({
      from: '2025-01-01',
      to: YEAR,
      eqOpen: 870_000,
      prov: 20_000,
      ncl: 50_000,
      adj: 200_000,
      nfa: 140_000,
      base: 1_000_000,
      floor: false,
      rate: 2.5777,
      due: 25_777,
      diff: 25_777,
    });
    setOwnership(YEAR, 60);
    expect(zakatCalc(YEAR).due).toBe(15_466.2);
    // A share of 0 is a value of its own and must not be taken for a missing one, which means 100.
    setOwnership(YEAR, 0);
    expect(zakatCalc(YEAR)).toMatchObject({ own: 0, due: 0 });
  },
);

test.each([
  [9000, '2105'],
  [0, '3103'],
])("last year's zakat that is paid on the account of the charge is named until it is moved (owed: %d)", (owed, place) => {
  // Zakat still owed from 2024 makes 2105 the place for the payment. Without such a debt it is
  // 3103.
  if (owed) post('2024-12-31', '5206', '2105', owed);
  trade();
  const { diff } = zakatCalc(YEAR);
  post('2025-04-20', '5206', '1101', 9000);
  expect([paidAsCharge(zakatCalc(YEAR)), diff - zakatCalc(YEAR).diff > 8000]).toEqual([9000, true]);
  postZakat(YEAR);
  expect(accountOfPaid(zakatCalc(YEAR), 9000)).toBe(place);
  post('2025-04-20', place, '5206', 9000).closes = false;
  expect(paidAsCharge(zakatCalc(YEAR))).toBe(0);
  // The first posting was too low by the 9,000 paid. Once the payment has been moved, this one
  // posts the rest, and 2105 holds the full zakat of the year.
  postZakat(YEAR);
  expect(bal('2105')).toBe(zakatCalc(YEAR).due);
});

// 181 days run from 1 January to 30 June, and 2024 is a leap year: 2.5 × 366 / 354 gives 2.5847.
test.each([
  ['2025-06-30', 181, 1.2782],
  ['2024-12-31', 366, 2.5847],
])('the rate of the year to %s counts %d days', (to, days, rate) => {
  expect(zakatCalc(to)).toMatchObject({ days, rate });
});

test('the base is never below the adjusted profit, nor below zero', () => {
  trade();
  // Brings the computed base down to 100,000, so the adjusted profit of 200,000 takes its place.
  addZakatItem(YEAR, 'deds', 'Investments', 900_000);
  expect(zakatCalc(YEAR)).toMatchObject({ base: 200_000, floor: true });
  removeZakatItem(YEAR, 'deds', S.zakat?.[YEAR]?.deds[0]?.id ?? '');
  // Turns the profit into a loss of 1,800,000. The computed base is then -1,000,000, and 0 is the
  // limit.
  post('2025-12-31', '5210', '1101', 2_000_000);
  expect(zakatCalc(YEAR)).toMatchObject({ adj: -1_800_000, base: 0, due: 0 });
});

test('an item that was stored without an id can be removed', () => {
  const [land, shares] = [
    { desc: 'Land', amt: 100 },
    { desc: 'Shares', amt: 200 },
  ];
  // Stored directly, because the items must lack an id. Their key is then the description and the
  // amount, here 'Shares 200'.
  S.zakat = { [YEAR]: { adds: [], deds: [land, shares] } };
  removeZakatItem(YEAR, 'deds', zakatItemKey(shares));
  expect(S.zakat[YEAR]?.deds).toEqual([land]);
});

test('the difference is posted, and what is booked leaves the base as it is', () => {
  trade();
  // Already charged by hand, so only 25,000 of the 25,777 is left to post.
  post('2025-12-31', '5206', '2105', 777);
  const posted = postZakat(YEAR);
  expect([posted.date, posted.ref, ...ledgerOf(posted)]).toEqual([
    YEAR,
    'ZAKAT-2025',
    'Dr Zakat 25,000.00',
    'Cr Zakat payable 25,000.00',
  ]);
  expect(zakatCalc(YEAR)).toMatchObject({ base: 1_000_000, diff: 0, z: { je: posted.id, base: 1_000_000, due: 25_777 } });
  expect(refusal(() => postZakat(YEAR))).toBe('Nothing to post');
  setOwnership(YEAR, 50);
  // Half the share makes 12,888.50 due against 25,777 booked, so the entry runs the other way and
  // takes back the excess.
  expect(ledgerOf(postZakat(YEAR))).toEqual(['Dr Zakat payable 12,888.50', 'Cr Zakat 12,888.50']);
  expect(checkBooks(S)).toEqual([]);
});

test('a locked year refuses the entry, and two people post it once', () => {
  trade();
  expect(
    refusedAfter(
      () => postZakat(YEAR),
      () => postZakat(YEAR),
    ),
  ).toEqual(['once']);
  // The entry is dated on the last day of the year, and a lock up to that same day already refuses
  // it.
  S.settings.lockDate = YEAR;
  expect(refusal(() => postZakat(YEAR))).toContain('The period is locked');
});

test('manual items need a description and a positive amount', () => {
  expect(refusal(() => addZakatItem(YEAR, 'adds', '', 5))).toBe('Enter a description');
  expect(refusal(() => addZakatItem(YEAR, 'adds', 'Reserve', -5))).toBe('Enter a positive amount');
  addZakatItem(YEAR, 'adds', 'Reserve', 5.005);
  // Amounts are rounded to two decimals, with the half going up.
  expect(zakatCalc(YEAR).mAdd).toBe(5.01);
});
