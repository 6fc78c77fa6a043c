/*
 * Walks a nearly empty company, with one customer, through its dashboard steps, the help dialog,
 * the explanation of a figure and the month-end lock. The same page is kept throughout, so hiding
 * the steps can be checked across a reload.
 */
import { expect, test } from '@playwright/test';
import { openBooks } from './books.ts';
import { button } from './steps.ts';

test('a new company takes its first steps, reads the help and reviews its month', async ({ page }) => {
  await openBooks(page, 'dash', {
    change: (d) => d.contacts.push({ id: 'c1', kind: 'customer', code: 'C-001', ar: 'عميل', en: 'Customer' }),
  });
  const steps = page.locator('.firststeps');
  await expect(steps).toContainText('2 of 6 steps');
  await steps.getByRole('listitem').filter({ hasText: 'First invoice' }).getByRole('button', { name: 'Open' }).click();
  await expect(page.getByRole('heading', { name: 'Sales invoices' })).toBeVisible();

  await button(page, 'Help for this screen').click();
  await expect(page.getByRole('dialog').getByRole('listitem')).toHaveCount(4);
  await button(page, 'Done').click();

  await page.goto('/local.html#dash');
  await page.locator('.hero').getByRole('button', { name: 'Why?' }).click();
  await expect(page.getByRole('dialog')).toContainText('No activity in either period');
  await page.getByRole('dialog').locator('footer').getByRole('button', { name: 'Close' }).click();
  await steps.getByRole('button', { name: 'Hide' }).click();
  await expect(steps).toBeHidden();
  await page.reload();
  // The hero is awaited first: a hidden check also passes on a page that has not drawn anything
  // yet, and would then prove nothing about the steps.
  await expect(page.locator('.hero')).toBeVisible();
  await expect(steps).toBeHidden();

  await page.goto('/local.html#closecheck');
  await expect(page.locator('#view')).toContainText('Ready to close');
  await button(page, 'Lock the period').click();
  await expect(page.getByRole('heading', { name: 'Settings' })).toBeVisible();
  await button(page, 'Apply lock').click();
  // The lock falls on a month's end, and the pattern takes 28 to 31 so that the test holds in
  // whichever month it runs.
  await expect(page.locator('#view')).toContainText(/locked through \d{4}-\d\d-(28|29|30|31)/);
});
