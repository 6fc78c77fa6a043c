/*
 * Checks the automatic and chosen categories of accounts and the full text of the profit
 * statement. Each test starts with a fresh company, to which `open` adds accounts and `cash` adds
 * postings against the bank. The statement tests compare every line in order, so a change in
 * layout, subtotal or wording shows up here.
 */
import { beforeEach, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { acc } from '../../ledger/lookups.ts';
import type { Account, AccountType } from '../../ledger/records.ts';
import { openCompany, post } from '../../ledger/testing/testing.ts';
import { shown } from '../testing.ts';
import { install } from './profit.ts';
import { cat18 } from './profit-category.ts';

install();
beforeEach(() => {
  openCompany();
});

/**
 * Adds an active posting account to the chart and returns the same object. By default it lies
 * under 42 or 52, which puts an operating account among other income or operating expenses; `more`
 * can override any of it.
 */
const open = (code: string, type: AccountType, en: string, more: Partial<Account> = {}): Account => {
  const made: Account = {
    code,
    parent: type === 'revenue' ? '42' : '52',
    type,
    ar: '',
    en,
    postable: true,
    active: true,
    role: null,
    ...more,
  };
  S.accounts.push(made);
  return made;
};

/** Posts cash received against the account; paid when negative. */
const cash = (code: string, amount: number, date = '2026-03-15'): unknown => post(date, '1102', code, amount);

// The cases cover the order of the rules: bank charges against financing words, a role against the
// name, and a stored choice against both. The Arabic name is searched as well as the English one.
test.each<[AccountType, string, Partial<Account>, string]>([
  ['expense', 'Rent', {}, 'op'],
  ['expense', 'Loan Interest', {}, 'fin'],
  ['expense', '', { ar: 'مرابحة البنك' }, 'fin'],
  ['expense', 'Bank charges on financing', {}, 'op'],
  ['expense', 'Income tax, foreign branch', {}, 'tax'],
  ['expense', 'Interest', { role: 'misc_exp' }, 'op'],
  ['expense', 'Any name', { role: 'itax_exp' }, 'tax'],
  ['revenue', 'Deposit returns', {}, 'inv'],
  ['revenue', '', { ar: 'توزيعات أرباح' }, 'inv'],
  ['revenue', 'Interest', { cat18: 'op' }, 'op'],
])('the category of %s "%s" %o is %s', (type, en, more, category) => {
  expect(cat18(open('900', type, en, more))).toBe(category);
  // Looking the account up by its code must give the same answer as passing the object.
  expect(cat18('900')).toBe(category);
});

test('the category of a header account applies to the accounts below it', () => {
  const header = acc('52') as Account;
  open('5299', 'expense', 'Loan interest', { cat18: 'disc' });
  // 5206 is tax by the automatic rule, 5299 has its own choice, and an unknown code falls back to
  // operating.
  expect([cat18('5206'), cat18('5299'), cat18('nowhere')]).toEqual(['tax', 'disc', 'op']);
  // A choice on the header now overrides the automatic tax category of 5206, while the nearer
  // choice on 5299 stays in force.
  header.cat18 = 'op';
  expect([cat18('5206'), cat18('5299')]).toEqual(['op', 'disc']);
});

test('statement of a month with the prior period and the note by nature', () => {
  open('5213', 'expense', 'Loan interest');
  open('4106', 'revenue', 'Deposit returns');
  open('5214', 'expense', 'Closed branch', { cat18: 'disc' });
  // The name fits two natures, depreciation and employee benefits. Its 100 therefore counts in
  // both rows of the note, and benefits become 2000 + 100 = 2100. Its parent 51 makes it cost of
  // revenue.
  open('5107', 'expense', 'Depreciation of salaries software', { parent: '51' });
  cash('4101', 10_000);
  // This is other income, so the base of the percentages stays at 10,000.
  cash('4103', 500);
  cash('5102', -4000);
  cash('5107', -100);
  cash('5201', -2000);
  cash('5213', -300);
  cash('4106', 60);
  cash('5206', -80);
  // The month before is February, although March is longer.
  cash('4101', 7000, '2026-01-31');
  cash('4101', 2000, '2026-02-01');
  // An amount in the prior period alone is enough to show the account, the discontinued block and
  // the subtotal of continuing operations.
  cash('5214', -50, '2026-02-28');
  // The subtotals run on from one another: 10,000 - 4,100 = 5,900, then -2,000 + 500 = 4,400, + 60
  // = 4,460, - 300 = 4,160 and - 80 = 4,080.
  expect(shown('is', { from: '2026-03-01', to: '2026-03-31', cmp: '1' })).toEqual([
    'Line | Current | Prior · 2026-02-01 → 2026-02-28 | % of revenue',
    'Operating category',
    'Revenue',
    '4101 Consulting revenue | 10,000.00 | 2,000.00 | 100.0%',
    'Total Revenue | 10,000.00 | 2,000.00 | 100.0%',
    'Cost of revenue',
    '5102 Subcontractors | (4,000.00) | 0.00 | -40.0%',
    '5107 Depreciation of salaries software | (100.00) | 0.00 | -1.0%',
    'Total Cost of revenue | (4,100.00) | 0.00 | -41.0%',
    'Gross profit | 5,900.00 | 2,000.00 | 59.0%',
    'Operating expenses',
    '5201 Administrative salaries | (2,000.00) | 0.00 | -20.0%',
    'Total Operating expenses | (2,000.00) | 0.00 | -20.0%',
    'Other operating income and expenses',
    '4103 Miscellaneous income | 500.00 | 0.00 | 5.0%',
    'Total Other operating income and expenses | 500.00 | 0.00 | 5.0%',
    'Operating profit | 4,400.00 | 2,000.00 | 44.0%',
    'Investing category',
    '4106 Deposit returns | 60.00 | 0.00 | 0.6%',
    'Profit before financing and income taxes | 4,460.00 | 2,000.00 | 44.6%',
    'Financing category',
    '5213 Loan interest | (300.00) | 0.00 | -3.0%',
    'Profit before zakat and income tax | 4,160.00 | 2,000.00 | 41.6%',
    'Zakat and income tax',
    '5206 Zakat | (80.00) | 0.00 | -0.8%',
    'Profit from continuing operations | 4,080.00 | 2,000.00 | 40.8%',
    'Discontinued operations',
    '5214 Closed branch | 0.00 | (50.00) | 0.0%',
    'Profit for the period | 4,080.00 | 1,950.00 | 40.8%',
    'Nature | Current | Prior · 2026-02-01 → 2026-02-28 | Included in',
    'Employee benefits | 2,100.00 | 0.00 | Operating expenses, Cost of revenue',
    'Depreciation | 100.00 | 0.00 | Cost of revenue',
    'Amortisation | 0.00 | 0.00 | —',
    'Inventory write-downs | 0.00 | 0.00 | —',
    'Impairment losses | 0.00 | 0.00 | —',
  ]);
});

test('without revenue there are no percentages; a negative result is called a loss', () => {
  cash('5202', -10);
  // Section totals are filtered out to keep the list short. Revenue is zero, so the percentage
  // cells are empty. The empty investing and financing categories explain themselves in a remark,
  // the tax category has just its heading, and nothing is shown for discontinued operations.
  expect(shown('is', { from: '2026-01-01', to: '2026-12-31' }).filter((line) => !line.includes('Total'))).toEqual([
    'Line | Current | % of revenue',
    'Operating category',
    'Gross profit | 0.00',
    'Operating expenses',
    '5202 Rent | (10.00)',
    'Operating profit | (10.00)',
    'Investing category',
    'No investing income or expenses in the period',
    'Profit before financing and income taxes | (10.00)',
    'Financing category',
    'No financing expenses in the period',
    'Profit before zakat and income tax | (10.00)',
    'Zakat and income tax',
    'Loss for the period | (10.00)',
    'Nature | Current | Included in',
    'Employee benefits | 0.00 | —',
    'Depreciation | 0.00 | —',
    'Amortisation | 0.00 | —',
    'Inventory write-downs | 0.00 | —',
    'Impairment losses | 0.00 | —',
  ]);
});
