/*
 * Follows one employee's money through advance, payroll, end-of-service award and final
 * settlement. Each step reads what earlier ones stored in the same books, so the expected amounts
 * depend on the order and on the fixed date. Payroll is only prepared and closed again, which
 * leaves the whole advance to be settled at the end.
 */
import { expect, test } from '@playwright/test';
import type { CompanyData } from '../src/ledger/records.ts';
import { openBooks } from './books.ts';
import { button } from './steps.ts';

/** What an employee is paid: advances, the month's attendance, and the end of service. */

const books = (d: CompanyData): void => {
  // Hired on 2025-01-01, so the fixed date below gives exactly two years of service. The salary of
  // 9,000 makes a day worth 300 when a month counts 30 days.
  d.employees.push({
    id: 'e1',
    code: 'E-001',
    ar: 'سالم',
    en: 'Salem',
    basic: 9000,
    nat: 'IN',
    hire: '2025-01-01',
    active: true,
  });
};

test('an advance is paid out, deducted by payroll, and settled when the employee leaves', async ({ page }) => {
  // Has to come before the books are opened, so that the page never sees the real date.
  await page.clock.setFixedTime('2026-12-31T09:00:00Z');
  await openBooks(page, 'payitems', { lang: 'en', change: books });
  const dialog = page.getByRole('dialog');
  await page.getByRole('tab', { name: 'Instalment advances' }).click();
  await button(page, 'New advance').click();
  await dialog.getByLabel('Employee').selectOption('e1');
  await dialog.getByLabel('Amount').fill('900');
  await dialog.getByLabel('Instalments').fill('3');
  await dialog.getByLabel('First instalment').fill('2026-12');
  await button(page, 'Save').click();
  await button(page, 'Pay out').click();
  await button(page, 'Pay & post').click();
  await expect(page.getByRole('row', { name: 'LN-00001' })).toContainText('Open');

  await page.goto('/local.html#payroll');
  await button(page, 'Prepare payroll').click();
  // 900 in 3 instalments gives 300 a month, and the first is due in the month being prepared.
  await expect(dialog.locator('#prd_e1')).toHaveValue('300');
  await button(page, 'Close').last().click();

  await page.goto('/local.html#eos');
  // A double click doesn't post the next month as well.
  await button(page, 'Calculate & post').dblclick();
  await expect(page.getByRole('row', { name: 'Dec 2026' })).toContainText('9,000.00');
  await expect(page.getByRole('row', { name: 'EOS-' })).toHaveCount(1);
  await page.getByRole('tab', { name: 'Final settlements' }).click();
  await button(page, 'New settlement').click();
  await dialog.getByLabel('Employee').selectOption('e1');
  // The sum is 9,000 for the award, 42 × 300 = 12,600 for leave and 10 × 300 = 3,000 for pay,
  // together 24,600. Less the full advance of 900, this leaves 23,700.
  await dialog.getByLabel('Unpaid salary days').fill('10');
  // The award of two years, 42 days of leave and 10 of pay, less the advance.
  await expect(dialog.locator('.sum').last()).toHaveText('23,700.00');
  await button(page, 'Save as draft').click();
  await page.getByRole('row', { name: 'Salem' }).click();
  await button(page, 'Approve & post').click();
  await button(page, 'Pay out').click();
  // The payment form takes over amount and payee from the settlement; the field holds the plain
  // number, without separators.
  await expect(dialog.getByLabel('Amount').first()).toHaveValue('23700');
  await expect(dialog.getByLabel('Payee')).toHaveValue('Salem');
});
