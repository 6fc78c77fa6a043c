/*
 * Checks the statements against a small ledger whose figures can be worked out by hand. Most tests
 * build the whole document and compare the text of one statement's rows, so layout, labels and
 * amounts are covered together. Changes in equity and the number format are tested directly on
 * their functions. Each test starts from the same five postings and may add its own.
 */
import { beforeEach, expect, test } from 'vitest';
import { html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { postVoucher } from '../../ledger/documents/vouchers.ts';
import { openCompany, post } from '../../ledger/testing/testing.ts';
import { plainText } from '../../shell/tables/tables.ts';
import { fsBuild } from './statements.ts';
import { fsEquity } from './statements-equity.ts';
import { fsFmt } from './statements-table.ts';

// The company is opened anew for each test, because several tests post further entries or change
// settings.
beforeEach(() => {
  openCompany();
  // The arguments are date, debit account, credit account and amount. The bank account 1102 thus
  // ends 2025 at 1000 + 300 = 1,300 and 2026 at 1,300 + 70 - 500 - 40 = 830.
  post('2025-01-02', '1102', '3101', 1000);
  post('2025-06-30', '1102', '4101', 300);
  post('2026-02-28', '1102', '4101', 70);
  post('2026-03-01', '5202', '1102', 500);
  post('2026-03-05', '3104', '1102', 40);
});

/** The rows of a statement as text. */
const rows = (key: string, options: Partial<Parameters<typeof fsBuild>[0]> = {}): string[] => {
  const { markup } = fsBuild({ to: '2026-12-31', adate: '', prep: '', appr: '', dp: 0, cmp: true, ...options });
  // Cuts out one statement, from its key to the end of its article.
  const sheet = markup.text.slice(markup.text.indexOf(`data-statement="${key}"`)).split('</article>')[0] ?? '';
  // Cell ends become bars, runs of bars shrink to one and outer bars go. An empty note cell
  // therefore leaves no trace in the expected texts.
  return [...sheet.matchAll(/<p>.*?<\/p>|<tr.*?<\/tr>/gs)].map(([row]) =>
    plainText(html.trusted(row.replace(/<\/t[dh]>/g, '|')))
      .replace(/\|+/g, '|')
      .replace(/^\||\|$/g, ''),
  );
};

test('the statement of financial position balances in both years, with results in retained earnings', () => {
  // The results to the end of 2026 are 300 + 70 - 500 = -130, so equity is 1,000 - 40 - 130 = 830,
  // equal to the assets.
  expect(rows('bs')).toEqual(
    [
      'As at 31 December 2026 · Currency: SAR',
      'Note|31 December 2026|31 December 2025',
      'Assets',
      'Current assets',
      'Bank - current account|830|1,300',
      'Total Current assets|830|1,300',
      'Total assets|830|1,300',
      'Liabilities and equity',
      'Total liabilities|—|—',
      'Capital &amp; reserves',
      'Share capital|1,000|1,000',
      'Partners current account|(40)|—',
      'Retained earnings|(130)|300',
      'Total Capital &amp; reserves|830|1,300',
      'Total equity|830|1,300',
      'Total liabilities and equity|830|1,300',
    ].map((line) => line.replace('&amp;', '&')),
  );
  // Once the retained earnings account has a balance, the results are added to it.
  post('2026-06-01', '3101', '3103', 10);
  // The credit of 10 on 3103 gives the account its own balance: 10 - 130 = -120.
  expect(rows('bs', { cmp: false })).toContain('Retained earnings|(120)');
  // An account without a present balance is listed only for the comparison.
  post('2025-07-01', '1201', '1102', 60);
  // Takes the equipment back to zero in 2026, leaving 60 at the end of 2025 only.
  post('2026-07-01', '1102', '1201', 60);
  expect([true, false].map((cmp) => rows('bs', { cmp }).filter((line) => line.startsWith('Equipment')))).toEqual([
    ['Equipment|—|60'],
    [],
  ]);
});

test('payments in advance are listed on their own side', () => {
  postVoucher({ kind: 'rcpt', ct: 'cust', date: '2025-12-01', method: '1102', amount: 25 });
  postVoucher({ kind: 'pay', ct: 'sup', date: '2026-01-10', method: '1102', amount: 15 });
  // The receipt of 2025 is still open in both years, the payment only in 2026. The bank holds 830
  // + 25 - 15 = 840, and the 15 paid in advance brings the assets to 855.
  expect(rows('bs').filter((line) => /advance|^Total (?:assets|liabilities)/i.test(line))).toEqual([
    'Payments in advance to suppliers|15|—',
    'Total assets|855|1,325',
    'Advances from customers|25|25',
    'Total liabilities|25|25',
    'Total liabilities and equity|855|1,325',
  ]);
});

test('a full year is compared with the full prior year', () => {
  expect(rows('is').slice(0, 2)).toEqual(['For the year ended 31 December 2026 · Currency: SAR', 'Note|2026|2025']);
  // The year's result is 70 - 500 = -430; the 300 belongs to 2025.
  expect(rows('is').at(-1)).toBe('Loss for the year|(430)|300');
  expect(rows('is', { to: '2026-03-31' })).toContain('For the period ended 31 March 2026 · Currency: SAR');
  // Cash falls by 470, as the 40 paid to the partner counts here though not in the result.
  expect(rows('cf').slice(-3)).toEqual([
    'Net change in cash and cash equivalents|(470)|1,300',
    'Cash and cash equivalents at beginning|1,300|—',
    'Cash and cash equivalents at end|830|1,300',
  ]);
  // A month or a year that ends on 28 February is compared with one that ended on the 29th.
  post('2024-02-29', '1102', '4101', 5);
  // The 5 of 29 February 2024 is found only if the comparison runs to the end of that month. The
  // current period has no result, and zero is labelled as profit.
  expect(rows('is', { to: '2025-02-28' }).at(-1)).toBe('Profit for the period|—|5');
  S.settings.fyStart = '03-01';
  // With a fiscal year from 1 March, the same date ends a full year, so the label changes.
  expect(rows('is', { to: '2025-02-28' }).at(-1)).toBe('Profit for the year|—|5');
});

// Runs without and with a closing entry. Moving the 430 to retained earnings must still show as
// profit, not as another movement, so both runs expect the same rows.
test.each([0, 430])('changes in equity from opening to closing balance (closed: %d)', (closed) => {
  if (closed) post('2026-12-31', '3103', '5202', closed).closes = '2026-12-31';
  expect(fsEquity({ from: '2026-01-01', to: '2026-12-31' })).toEqual([
    { name: 'Share capital', open: 1000, profit: 0, other: 0, close: 1000 },
    { name: 'Partners current account', open: 0, profit: 0, other: -40, close: -40 },
    { name: 'Retained earnings', open: 300, profit: -430, other: 0, close: -130 },
  ]);
});

test('formats amounts', () => {
  // Half a unit is the limit: 0.49 becomes a dash, 0.5 rounds up to 1. With two decimals the limit
  // is 0.005.
  expect([0.49, 0.5, -999.4, 0].map((amount) => fsFmt(amount, 0))).toEqual(['—', '1', '(999)', '—']);
  expect([0.004, 0.01, -1234.5].map((amount) => fsFmt(amount, 2))).toEqual(['—', '0.01', '(1,234.50)']);
});
