/*
 * Imports bank statements as CSV files and follows their lines to the reconciliation. The books
 * are prepared so that the sums work out by hand: what the entries and the statement have in
 * common must end in a difference of zero. The first two tests approve and match lines; the last
 * two give statements that leave questions open, and then import a second file to show that the
 * answers are remembered. Lines that were imported before are recognised in later files.
 */
import { expect, test } from '@playwright/test';
import type { CompanyData, JournalEntry } from '../src/ledger/records.ts';
import { openBooks } from './books.ts';
import { button } from './steps.ts';

/**
 * A posted entry that balances: the amount goes into 1102, the account being reconciled, against
 * 4101. The id also gives the number, so id 1 becomes JV-1.
 */
const received = (id: string, date: string, amount: number): JournalEntry => {
  const side = { proj: '', cc: '', ct: '', note: '' };
  const lines = [
    { acc: '1102', dr: amount, cr: 0, ...side },
    { acc: '4101', dr: 0, cr: amount, ...side },
  ];
  return { id, no: `JV-${id}`, date, memo: 'Cash sales', ref: '', src: { t: 'manual' }, status: 'posted', lines, at: '' };
};

const books = (d: CompanyData): void => {
  // The 1,000 from September lies before the statement and explains its opening balance: 1,500
  // after a deposit of 500.
  d.entries.push(received('1', '2026-09-15', 1000), received('2', '2026-10-01', 500));
};

/**
 * Five rows, of which three count. The pending one has no balance and the total is no transaction.
 * Amounts with a comma are quoted, or they would be split into two columns.
 */
const statement = `Date,Details,Debit,Credit,Balance,Status
2026-10-02,CASH DEPOSIT,,500.00,"1,500.00",Posted
2026-10-03,TRF FEE,5.75,,"1,494.25",Posted
2026-10-04,ATM WDL 0442,100.00,,"1,394.25",Posted
2026-10-05,FUEL,60.00,,,Pending
Total,,105.75,500.00,,`;

test('a bank statement is imported, approved and reconciled', async ({ page }) => {
  await openBooks(page, 'bankrec', { change: books });
  const choose = async (): Promise<void> => {
    await button(page, 'Import statement').click();
    await page
      .locator('.dlg input[type=file]')
      .setInputFiles({ name: 'october.csv', mimeType: 'text/csv', buffer: Buffer.from(statement) });
  };
  await choose();
  await expect(page.getByText('Pending, failed, declined and cancelled lines are left out (1)')).toBeVisible();
  await button(page, 'Import 3 lines').click();
  await expect(page.getByText('Imported 3 lines; recognised 2')).toBeVisible();
  // An amount is found as it is written in the list.
  await page.getByRole('searchbox').fill('500.00');
  await expect(page.getByRole('row', { name: 'CASH DEPOSIT' })).toBeVisible();
  // Cleared again so that the other lines are back in the list for the steps below.
  await page.getByRole('searchbox').fill('');
  // The two are the deposit, which fits the entry of 500, and the fee. The withdrawal remains for
  // the user.
  await button(page, 'Approve confident lines (2)').click();

  // Cash from a machine is a transfer to the cash box, from now on.
  const line = page.getByRole('row', { name: 'ATM WDL 0442' });
  await line.getByRole('button', { name: 'Edit' }).click();
  // The force option skips the checks for whether the field can be seen and operated.
  await page.locator('#be_acc').selectOption('1101', { force: true });
  await page.getByLabel('Save a rule').check();
  await button(page, 'Save & post').click();
  await expect(page.getByText('Nothing to review')).toBeVisible();

  await page.getByRole('tab', { name: 'Reconciliation' }).click();
  // 1,000 + 500 − 5.75 − 100 = 1,394.25. Label and sum join without a space in the text of the
  // page.
  await expect(page.locator('.recon')).toContainText(/Adjusted balance1,394.25.*Reconciled0.00/);
  await page.getByRole('tab', { name: 'Rules (1)' }).click();
  // The rule keeps the words without the number 0442, so it can fit later withdrawals.
  await expect(page.getByRole('row', { name: 'atm wdl' })).toContainText('Transfer between my accounts · 1101');

  await choose();
  // The same file again: all three lines are known and there is nothing left to import.
  await expect(page.getByRole('dialog')).toContainText('Already imported:3');
  await expect(page.getByRole('button', { name: /^Import \d/ })).toHaveCount(0);
});

test('a payment of the bank for several entries, less its fee, and a payment that it shows in parts', async ({ page }) => {
  const change = (d: CompanyData): void => {
    const salaries = received('3', '2026-10-01', 900);
    // Turns receipts into a payment. Both values are read before either is assigned, so the swap
    // needs no helper variable.
    for (const line of salaries.lines) Object.assign(line, { dr: line.cr, cr: line.dr });
    d.entries.push(received('1', '2026-10-01', 1000), received('2', '2026-10-01', 500), salaries);
  };
  await openBooks(page, 'bankrec', { change });
  await button(page, 'Import statement').click();
  // The bank pays 1,470 for the entries of 1,000 and 500, so 30 is its fee. The 900 of the
  // salaries leaves in two parts, 600 and 300.
  const lines = ['2026-10-02,SETTLEMENT 77,,1470,1470', '2026-10-03,SALEM,600,,870', '2026-10-04,OMAR,300,,570'];
  const buffer = Buffer.from(['Date,Details,Debit,Credit,Balance', ...lines].join('\n'));
  await page.locator('.dlg input[type=file]').setInputFiles({ name: 'october.csv', mimeType: 'text/csv', buffer });
  await button(page, 'Import 3 lines').click();
  await expect(page.getByRole('row', { name: 'SETTLEMENT 77' })).toContainText('JV-1, JV-2');

  // The order matters for the salaries: the first part leaves 300 of the entry open, which the
  // second then settles.
  for (const name of ['SETTLEMENT 77', 'SALEM', 'OMAR']) {
    await page.getByRole('row', { name }).getByRole('button', { name: 'Edit' }).click();
    await page.getByRole('dialog').getByRole('button', { name: 'Existing entry' }).click();
    await button(page, 'Save & post').click();
  }
  await expect(page.getByText('Nothing to review')).toBeVisible();
  await page.getByRole('tab', { name: 'Reconciliation' }).click();
  // 1,500 − 30 − 900 = 570, the last balance of the statement.
  await expect(page.locator('.recon')).toContainText(/Adjusted balance570.00.*Reconciled0.00/);
});

test('what a statement without a balance leaves open is asked once for each bank account', async ({ page }) => {
  await openBooks(page, 'bankrec');
  const choose = async (...lines: string[]): Promise<void> => {
    await button(page, 'Import statement').click();
    const buffer = Buffer.from(['Day,About,Gone,Came', ...lines].join('\n'));
    await page.locator('.dlg input[type=file]').setInputFiles({ name: 'week.csv', mimeType: 'text/csv', buffer });
  };
  // Neither the headings nor the dates are clear: in both dates, day and month could be exchanged.
  // Without balances there is nothing to check a guess against.
  await choose('11/02/2026,TRF FEE,5.75,', '11/04/2026,CASH DEPOSIT,,500.00');
  await expect(page.getByText('Choose the columns with money out and money in')).toBeVisible();
  await page.locator('#bi_debit').selectOption({ label: 'Gone' }, { force: true });
  await page.locator('#bi_credit').selectOption({ label: 'Came' }, { force: true });
  await expect(page.getByText('11/02/2026 can be read in two ways')).toBeVisible();
  await page.locator('#bi_order').selectOption('mdy', { force: true });
  await button(page, 'Import 2 lines').click();
  // Month first turns 11/04/2026 into the fourth of November.
  await expect(page.getByRole('row', { name: '2026-11-04 CASH DEPOSIT' })).toBeVisible();

  await choose('11/04/2026,CASH DEPOSIT,,500.00', '11/08/2026,TRF FEE,5.75,');
  // The deposit was in the first file, so one line is new. No question comes up before the import,
  // as columns and date order are known by now.
  await button(page, 'Import 1 line').click();
  await expect(page.getByRole('row', { name: '2026-11-08 TRF FEE' })).toBeVisible();
});

test('kinds of transactions beside amounts without signs are asked about once', async ({ page }) => {
  await openBooks(page, 'bankrec');
  const choose = async (...lines: string[]): Promise<void> => {
    await button(page, 'Import statement').click();
    const buffer = Buffer.from(['Date,Transaction Type,Details,Amount', ...lines].join('\n'));
    await page.locator('.dlg input[type=file]').setInputFiles({ name: 'week.csv', mimeType: 'text/csv', buffer });
  };
  await choose('2026-11-02,Purchase,Fuel,50', '2026-11-03,Transfer,Alnoor,900', '2026-11-04,Refund,Fuel,20');
  const kinds = page.getByRole('group', { name: 'Which of these went out of the account?' }).getByRole('checkbox');
  // Reads the boxes at once without waiting, hence the check for three of them beforehand.
  const ticked = (): Promise<boolean[]> => kinds.evaluateAll((boxes) => boxes.map((box) => (box as HTMLInputElement).checked));
  const sums = page.locator('.dlg .sums');
  await expect(kinds).toHaveCount(3);
  // Purchases are ticked as a suggestion; the transfer and the refund are left to the user.
  expect(await ticked()).toEqual([true, false, false]);
  await kinds.nth(1).focus();
  await page.keyboard.press('Space');
  // The focus has to stay on the box after the change, or the keyboard user would lose the place.
  await expect(kinds.nth(1)).toBeFocused();
  expect(await ticked()).toEqual([true, true, false]);
  await expect(sums).toHaveCount(0);
  await button(page, 'Continue').last().click();
  // Out are 50 + 900, in is the refund of 20. No sums are shown before the answers are confirmed.
  await expect(sums).toContainText('In20.00Out950.00');
  // The answers can still be corrected.
  await kinds.nth(1).uncheck();
  // The transfer changes sides: 900 + 20 come in and 50 goes out.
  await expect(sums).toContainText('In920.00Out50.00');
  await button(page, 'Import 3 lines').click();
  await expect(page.getByRole('row', { name: '2026-11-03 Transfer Alnoor' })).toBeVisible();

  await choose('2026-11-09,Transfer,Danah,70', '2026-11-10,Purchase,Fuel,30');
  // The corrected answer is the one that was kept: the transfer counts as money in, without a new
  // question.
  await expect(sums).toContainText('In70.00Out30.00');
});
