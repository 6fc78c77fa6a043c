/*
 * Tests withholding on the ledger side: the entry of an approved bill, the payable account and the
 * rows of the report. Only the account hook is installed, not the editor's wrapper of saveBill, so
 * a bill keeps the category and rate that draft gives it. Each test starts with a newly opened
 * company.
 */
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { approveBill, billBalance, saveBill, voidBill, whtAcc } from '../../ledger/documents/bills.ts';
import { acc } from '../../ledger/lookups.ts';
import type { Account, Bill } from '../../ledger/records.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { ledgerOf, openCompany, refusal, TODAY } from '../../ledger/testing/testing.ts';
import { payableAccount } from './withholding.rules.ts';
import { withheldTaxes } from './withholding-report.ts';

beforeAll(() => {
  // Once is enough, because the hook isn't part of the company that is opened for each test.
  whtAcc.wrap('withholding', () => payableAccount);
});
beforeEach(() => {
  openCompany();
});

/**
 * The tax fields are spread last. No default is taken from the supplier here.
 */
const draft = (price: number, tax: Partial<Bill>, date = TODAY): Bill =>
  saveBill({ ct: 'sup', date, lines: [{ desc: 'x', qty: 1, price, tax: 'S', acc: '5202' }], ...tax });
const approved = (...fields: Parameters<typeof draft>): Bill => approveBill(draft(...fields).id);
const tech = { whtCat: 'tech', whtRate: 5 };

test('a bill keeps the tax back on an account that the first one opens', () => {
  const other = acc('2101') as Account;
  // Takes the codes 2110 and 2111 without the role, so the payable account has to be opened under
  // the next free one, 2112.
  S.accounts.push({ ...other, code: '2110', role: null }, { ...other, code: '2111', role: null });
  const bill = approved(1000, tech);
  expect(acc('2112')).toMatchObject({ parent: '21', type: 'liability', role: 'wht_pay' });
  expect(ledgerOf(bill.je).slice(-2)).toEqual(['Cr Withholding tax payable 50.00', 'Cr Accounts payable 1,100.00 · sup']);
  // 1,000 and 150 VAT make 1,150; less 5% of 1,000, the supplier is owed 1,100.
  expect([bill.wht, billBalance(bill)]).toEqual([50, 1100]);
  approved(10, tech);
  // The second bill finds the account by its role, although its code isn't 2110.
  expect(S.accounts.filter(({ role }) => role === 'wht_pay')).toHaveLength(1);
  expect(checkBooks(S)).toEqual([]);
});

test('the report lists what was withheld in the period, also under a category that the country no longer has', () => {
  approved(200, tech, '2026-07-10');
  approved(100, { whtCat: 'gone', whtRate: 10 }, '2026-07-05');
  // A category with a rate of 0 withholds nothing, so the bill gets no row. The next one is dated
  // a day too early, and the last is cancelled within the period.
  approved(100, { whtCat: 'tech', whtRate: 0 });
  approved(100, tech, '2026-06-30');
  voidBill(approved(100, tech).id);
  const rows = withheldTaxes({ from: '2026-07-01', to: TODAY });
  // By date, not by order of approval: 5 July comes before 10 July.
  expect(rows.map(({ type, net, rate, amount }) => [type, net, rate, amount])).toEqual([
    ['gone', 100, 10, 10],
    ['Technical and consulting services', 200, 5, 10],
  ]);
});

test('a bill that is cancelled in a later period stays in the report of its own, and is taken back in the later one', () => {
  voidBill(approved(200, tech, '2026-05-10').id, '2026-07-02');
  const amounts = (from: string, to: string) => withheldTaxes({ from, to }).map(({ date, amount }) => [date, amount]);
  expect(amounts('2026-05-01', '2026-05-31')).toEqual([['2026-05-10', 10]]);
  expect(amounts('2026-07-01', '2026-07-31')).toEqual([['2026-07-02', -10]]);
  // The bill and its cancellation both fall into this period and offset each other, so no row is
  // left.
  expect(amounts('2026-05-01', '2026-07-31')).toEqual([]);
});

test('a payable account that is switched off stops the approval', () => {
  approved(100, tech);
  // No other account has taken 2110 in this company, so the first approval opened it there.
  Object.assign(acc('2110') ?? {}, { active: false });
  const { id } = draft(100, tech);
  expect(refusal(() => approveBill(id))).toBe('Account is inactive: 2110 · Withholding tax payable');
});
