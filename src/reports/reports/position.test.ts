/*
 * Checks the balance sheet against small sets of postings: an empty company, open and closed
 * years, payments in advance, and contacts on the unusual control account. The reports are
 * installed once at the top, and each test opens a company of its own. The text lines come from
 * shown(), the bare figures from financialPosition and finSnap. Several tests compare these with
 * the aging report, the profit statement and the trial balance, which must agree on the same
 * postings.
 */
import { expect, test } from 'vitest';
import { ccActuals, NO_CENTRE } from '../../ledger/balances/centre-actuals.ts';
import { issueSale, saveSale } from '../../ledger/documents/sales.ts';
import { postVoucher } from '../../ledger/documents/vouchers.ts';
import { postEntry, reverseEntry } from '../../ledger/posting/posting.ts';
import { openCompany, post } from '../../ledger/testing/testing.ts';
import { REP, repDates } from '../catalogue.ts';
import { finSnap } from '../snapshot.ts';
import { shown } from '../testing.ts';
import { install as aging } from './aging.ts';
import { financialPosition, install } from './position.ts';
import { profitStatement } from './profit.ts';
import { trialBalance } from './trial-balance.ts';

install();
aging();

/**
 * Accounts without a balance have no line, but the standard groups keep their heading and total.
 * The groups for other accounts are absent when they are empty.
 */
const EMPTY = [
  'Line | Amount',
  'Current assets',
  'Total Current assets | 0.00',
  'Non-current assets',
  'Total Non-current assets | 0.00',
  'Total assets | 0.00',
  'Current liabilities',
  'Total Current liabilities | 0.00',
  'Non-current liabilities',
  'Total Non-current liabilities | 0.00',
  'Total liabilities | 0.00',
  'Equity',
  'Unclosed prior-year results | 0.00',
  'Current year profit | 0.00',
  'Total equity | 0.00',
  'Total liabilities and equity | 0.00',
  '✓ Balanced: assets = liabilities + equity',
];

test('balance sheet of a new company, after two years, and after closing the first', () => {
  openCompany();
  expect(shown('bs')).toEqual(EMPTY);
  // The second argument is debited and the third credited, so this is revenue of 700 received in
  // the bank.
  post('2025-12-31', '1102', '4101', 700);
  post('2026-01-01', '1102', '4101', 20);
  // Takes the five lines before the closing check line. Once 3103 has a line of its own, the
  // heading 'Equity' falls out of this window, which is why the second expectation starts with the
  // account.
  const equity = (to: string): string[] => shown('bs', { to }).slice(-6, -1);
  expect(equity('2026-03-31')).toEqual([
    'Equity',
    'Unclosed prior-year results | 700.00',
    'Current year profit | 20.00',
    'Total equity | 720.00',
    'Total liabilities and equity | 720.00',
  ]);
  // Closes the first year with an ordinary entry: 700 moves from revenue to retained earnings, so
  // the unclosed result drops to 0 and total equity stays 720.
  post('2025-12-31', '4101', '3103', 700);
  expect(equity('2026-03-31')).toEqual([
    '3103 Retained earnings | 700.00',
    'Unclosed prior-year results | 0.00',
    'Current year profit | 20.00',
    'Total equity | 720.00',
    'Total liabilities and equity | 720.00',
  ]);
});

test('payments in advance stand on their own side, beside what the ledger has', () => {
  // The new customer has no invoice, so the whole receipt of 250 is a payment in advance.
  openCompany((d) => d.contacts.push({ id: 'new', kind: 'customer', code: 'C-9', ar: 'جديد', en: 'New', active: true }));
  issueSale(saveSale({ ct: 'cust', date: '2026-01-05', lines: [{ desc: 'x', qty: 1, price: 900, tax: 'Z', acc: '4101' }] }).id);
  postVoucher({ kind: 'rcpt', ct: 'new', date: '2026-01-10', method: '1102', amount: 250 });
  postVoucher({ kind: 'pay', ct: 'sup', date: '2026-01-10', method: '1102', amount: 40 });
  // The bank has 250 - 40 = 210. Receivables show the full 900 instead of the 650 in the ledger,
  // and the 250 appears among the liabilities. Assets are 210 + 900 + 40 = 1150.
  expect(shown('bs', { to: '2026-01-31' }).slice(1, 16)).toEqual([
    'Current assets',
    '1102 Bank - current account | 210.00',
    '1103 Accounts receivable | 900.00',
    'The ledger has 650.00 after payments in advance',
    'Payments in advance to suppliers | 40.00',
    'Total Current assets | 1,150.00',
    'Non-current assets',
    'Total Non-current assets | 0.00',
    'Total assets | 1,150.00',
    'Current liabilities',
    'Advances from customers | 250.00',
    'Total Current liabilities | 250.00',
    'Non-current liabilities',
    'Total Non-current liabilities | 0.00',
    'Total liabilities | 250.00',
  ]);
  expect(finSnap('2026-01-01', '2026-01-31').c).toMatchObject({ ta: 1150, ca: 1150, tl: 250, cl: 250, ar: 900, ap: 0, prep: 40 });
  // The first row, the bank, is skipped. Advances and results follow the accounts and have no
  // code.
  expect(REP['bs']?.(repDates({ to: '2026-01-31' })).csv?.rows.slice(1)).toEqual([
    ['1103', 'Accounts receivable', 900],
    ['', 'Payments in advance to suppliers', 40],
    ['', 'Advances from customers', 250],
    ['', 'Current year profit', 900],
    ['', 'Prior years', 0],
  ]);
  // The aging total nets the advance, 900 - 250 = 650; adding the advance back leads to the 900 of
  // the balance sheet.
  expect(shown('aging', { to: '2026-01-31' }).slice(-5)).toEqual([
    'Total | 0.00 | 900.00 | 0.00 | 0.00 | 0.00 | (250.00) | 650.00',
    'From the total to the balance sheet | Amount',
    'Total above | 650.00',
    'Advances from customers, among the liabilities | 250.00',
    'Receivables in the balance sheet | 900.00',
  ]);
});

test('a customer on payables and a supplier on receivables stay there, and no advance comes of it', () => {
  openCompany();
  // Posts one amount between two accounts. The contact goes on the receivables or payables line
  // only, not on the rent or revenue line.
  const owe = (dr: string, cr: string, amount: number, ct: string) =>
    postEntry({
      date: '2026-01-10',
      lines: [
        { acc: dr, dr: amount, ...(dr !== '5202' && { ct }) },
        { acc: cr, cr: amount, ...(cr !== '4101' && { ct }) },
      ],
    });
  owe('1103', '4101', 1000, 'cust');
  owe('5202', '2101', 8000, 'cust');
  owe('1103', '4101', 70, 'sup');
  owe('5202', '2101', 20, 'sup');
  const { ta, tl, ar, ap } = finSnap('2026-01-01', '2026-01-31').c;
  // Balances are added per account and not netted per contact: 1000 + 70 on receivables, 8000 + 20
  // on payables. The customer's 8000 on payables doesn't lower what he owes.
  expect({ ta, tl, ar, ap }).toEqual({ ta: 1070, tl: 8020, ar: 1070, ap: 8020 });
});

// The numbers are the credit on 3103 in the trial balance of 2025, then the profit and the
// unclosed results at the end of 2025. An entry dated on the next day leaves the 700 as profit on
// the last day.
test.each([
  ['on the last day of the year', '2025-12-31', 700, 0, 0],
  ['on the first of the next', '2026-01-01', 0, 700, 0],
])('a year that is closed %s keeps its profit in the statements of its period', (_, date, atClose, profit, unclosed) => {
  openCompany();
  post('2025-06-01', '1102', '4101', 1000);
  post('2025-06-01', '5202', '1102', 300);
  post('2026-02-01', '1102', '4101', 20);
  const { id } = postEntry({
    date,
    closes: '2025-12-31',
    lines: [
      { acc: '4101', dr: 1000 },
      { acc: '5202', cr: 300 },
      { acc: '3103', cr: 700 },
    ],
  });
  // Without liabilities, assets must equal equity, which is checked at every date asked for.
  const at = (to: string) => {
    const position = financialPosition(to);
    expect(position.totalAssets).toBe(position.totalEquity);
    return [position.profit, position.unclosed];
  };
  expect(at('2025-12-31')).toEqual([profit, unclosed]);
  expect(at('2026-03-31')).toEqual([20, 0]);
  const [year, next] = [
    { from: '2025-01-01', to: '2025-12-31' },
    { from: '2026-01-01', to: '2026-12-31' },
  ];
  // The closing entry empties 4101 and 5202, yet the profit of 2025 remains 1000 - 300 = 700, and
  // 2026 has only its own 20.
  expect(profitStatement(next, year).profit).toEqual({ now: 20, before: 700 });
  expect(finSnap(year.from, year.to).net).toBe(700);
  // The centre figures skip the closing entry as well: revenue is 1000 + 20 and cost 300.
  expect(ccActuals({}).get(NO_CENTRE)).toEqual({ rev: 1020, cost: 300 });
  // The ledger and the trial balance show the entry.
  expect(trialBalance(year).find(({ id }) => id === '3103')?.closeCr).toBe(atClose);
  // Reversing the entry opens the old year again. Its 700 returns as an unclosed result and not as
  // profit of 2026, although the reversal is dated there.
  reverseEntry(id, '2026-03-31');
  expect(at('2026-03-31')).toEqual([20, 700]);
});

test('what is posted into a closed year is of that year; a correction of it counts in the year of its date', () => {
  openCompany();
  post('2025-06-01', '1102', '4101', 500);
  postEntry({
    date: '2026-01-20',
    closes: '2025-12-31',
    lines: [
      { acc: '4101', dr: 500 },
      { acc: '3103', cr: 500 },
    ],
  });
  post('2026-02-01', '1102', '4101', 300);
  // A late expense dated in the closed year isn't covered by the closing entry, so its 50 stays as
  // an unclosed loss beside the 300 of 2026.
  post('2025-12-30', '5202', '1102', 50);
  expect(financialPosition('2026-03-31')).toMatchObject({ profit: 300, unclosed: -50 });
  // The correction is dated in 2026 and doesn't close anything, so it raises the profit of that
  // year to 350 and leaves the -50 alone.
  post('2026-03-01', '3103', '5202', 50);
  expect(financialPosition('2026-03-31')).toMatchObject({ profit: 350, unclosed: -50 });
});
