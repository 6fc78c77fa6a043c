import { expect, test } from '@playwright/test';
import { openBooks } from './books.ts';
import { button } from './steps.ts';

test('HR hires somebody, records a leave and cancels it from the file', async ({ page }) => {
  await openBooks(page, 'employees', { role: 'hr' });
  await button(page, 'New employee').first().click();
  await page.getByLabel('Name (Arabic)').fill('هدى علي');
  await page.getByLabel('Name (English)').fill('Huda Ali');
  await page.getByLabel('Basic salary').fill('9000');
  await page.getByLabel('Hire date').fill('2020-01-01');
  await page.getByLabel('Opening balance (days)').fill('12');
  await button(page, 'Save').click();
  await page.getByRole('row', { name: 'Huda Ali' }).click();
  const file = page.getByRole('dialog', { name: 'Huda Ali' });
  await expect(file.locator('.facts')).toContainText('2020-01-01');

  await file.getByRole('button', { name: 'Record leave' }).click();
  const form = page.getByRole('dialog', { name: 'Record leave' });
  await expect(form.getByLabel('Employee')).toHaveText(/Huda Ali/);
  await form.getByLabel('To', { exact: false }).last().fill('2020-01-01');
  await button(page, 'Save leave').click();
  await expect(form.getByRole('alert')).toHaveText('Enter a valid start and end date');
  await form.getByLabel('Leave type').selectOption('sick');
  const today = await form.getByLabel('From').inputValue();
  await form.getByLabel('To', { exact: false }).last().fill(today);
  await expect(form.getByRole('status')).toContainText('30 days full');
  await button(page, 'Save leave').click();
  await expect(page.getByRole('row', { name: 'Huda Ali' })).toContainText('On leave');

  await page.getByRole('row', { name: 'Huda Ali' }).click();
  await file.getByRole('tab', { name: 'Leaves' }).click();
  await file.getByRole('row', { name: 'LV-00001' }).getByRole('button', { name: 'Cancel' }).click();
  await expect(file.getByRole('row', { name: 'LV-00001' })).toContainText('Cancelled');
  await expect(file.locator('.pill').first()).toHaveText('Active');
});
