import { expect, test } from '@playwright/test';
import { ensureEmpAccounts } from '../src/ledger/chart.ts';
import type { CompanyData, Employee } from '../src/ledger/records.ts';
import { openBooks } from './books.ts';
import { button } from './steps.ts';

function books(d: CompanyData): void {
  const person: Employee = { id: 'e1', code: 'E-001', ar: 'سالم', en: 'Salem' };
  d.employees.push(person);
  ensureEmpAccounts(d, person);
  d.projects.push({ id: 'P1', code: 'P-001', ar: 'برج', en: 'Tower "A" <north>', active: true });
}

test('an expense claim is entered, approved and reimbursed once', async ({ page }) => {
  await openBooks(page, 'claims', { change: books });
  await button(page, 'Expense claim').click();
  const dialog = page.getByRole('dialog');
  await page.locator('#clm_emp').selectOption('e1');
  await button(page, 'Line').click();
  const line = dialog.locator('#clmt tbody tr').nth(2);
  await line.getByRole('button', { name: /^Account/ }).click();
  await page.keyboard.type('5210');
  await page.keyboard.press('Enter');
  await line.getByLabel('Net amount').fill('1,200');
  await line.getByLabel('VAT').fill('180');
  await line.getByLabel('Project').focus();
  await line.getByLabel('Project').selectOption('P-001 · Tower "A" <north>');
  await button(page, 'Submit for approval').click();

  await page.getByRole('row', { name: 'EXP-00001' }).click();
  await button(page, 'Approve and post').click();
  await expect(page.getByRole('status')).toHaveText('Claim approved and posted');
  await button(page, 'Approved').click();
  const pay = async () => {
    await page.getByRole('row', { name: 'EXP-00001' }).click();
    await button(page, 'Pay the employee').click();
    await button(page, 'Post voucher').click();
  };
  await pay();
  await expect(page.getByRole('status')).toHaveText('Voucher posted');
  await expect(page.locator('.kpi', { hasText: 'Owed to staff' })).toContainText('0');
  await pay();
  await expect(dialog.getByRole('alert')).toHaveText('The amount is more than what is still owed (0.00)');
});

test('hours and budgets are typed into their tables', async ({ page }) => {
  await openBooks(page, 'timesheets', { change: books });
  const monday = page.getByLabel(/^Mon .*Tower/);
  await monday.fill('13');
  await expect(page.locator('tfoot .worse')).toHaveText('13.0');
  await button(page, 'Approve week').click();
  await expect(monday).toHaveAttribute('readonly');

  await page.goto('/local.html#budget');
  const field = (heading: string) => page.getByLabel(`${heading}, 5202 · Rent`);
  await field('Year').fill('12,000');
  await expect(field('Dec')).toHaveValue('1000');
  await field('Jan').fill('2,500.50');
  await expect(field('Year')).toHaveValue('13500.5');
  await button(page, 'Save budget').click();
  await expect(page.getByRole('row', { name: '5202 · Rent' })).toContainText('13,500.50');
});
