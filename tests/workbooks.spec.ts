import { readFileSync } from 'node:fs';
import { type Download, expect, type Page, test } from '@playwright/test';
import { readWorkbook } from '../src/output/workbooks/workbook-reader.ts';
import { openBooks } from './books.ts';

/** Exported and imported workbooks. */

const rowsOf = async (file: Download): Promise<unknown[][]> =>
  readWorkbook(new Uint8Array(readFileSync(await file.path())))[0]?.rows ?? [];

async function downloaded(page: Page, press: () => Promise<void>): Promise<Download> {
  const download = page.waitForEvent('download');
  await press();
  return download;
}

test("a list's workbook holds every row that matches the search, also those not drawn yet", async ({ page }) => {
  await openBooks(page, 'customers', {
    lang: 'ar',
    change: (d) => {
      for (let i = 1; i <= 300; i++)
        d.contacts.push({ id: `c${i}`, kind: 'customer', code: `C-${i}`, ar: i % 2 ? `فندق ${i}` : `مدرسة ${i}`, en: '' });
    },
  });
  await page.getByRole('searchbox').fill('فندق');
  const file = await downloaded(page, () => page.getByRole('button', { name: 'Excel' }).click());
  expect(file.suggestedFilename()).toMatch(/^Tarqel - العملاء - \d{8}-\d{4}\.xlsx$/);
  const rows = await rowsOf(file);
  expect(rows.filter(([code]) => /^C-\d+$/.test(String(code)))).toHaveLength(150);
  expect(rows.flat().join(' ')).toContain('البحث: فندق');
});

test('a template is filled in, checked and imported', async ({ page }) => {
  await openBooks(page, 'import');
  const card = page.locator('.tile').filter({ hasText: 'Customers' });
  const template = await downloaded(page, () => card.getByRole('button', { name: 'Template' }).click());
  expect(template.suggestedFilename()).toBe('Tarqel - Customers.xlsx');
  const upload = async (name: string, content: Buffer): Promise<void> => {
    const chooser = page.waitForEvent('filechooser');
    await card.getByRole('button', { name: 'Upload' }).click();
    await (await chooser).setFiles({ name, mimeType: '', buffer: content });
  };

  // A title that isn't recognised is chosen by hand.
  await upload('phones.csv', Buffer.from('الجوال,Who\n0550001201,Sara'));
  await expect(page.getByRole('alert')).toContainText('Missing columns: Name (Arabic).');
  await page.getByLabel('Name (Arabic)').selectOption('Who');
  await expect(page.getByRole('row', { name: 'Sara' })).toContainText('✓');
  await page.getByRole('button', { name: 'Cancel' }).click();

  await upload('customers.xlsx', readFileSync(await template.path()));
  const dialog = page.getByRole('dialog', { name: 'Import: Customers · customers.xlsx' });
  await expect(dialog.getByRole('row', { name: 'C-101' })).toContainText('✓');
  await dialog.getByRole('button', { name: 'Import 1' }).click();
  await expect(page.getByRole('status')).toHaveText('Imported 1 rows');
  await page.goto('/local.html#customers');
  await expect(page.getByRole('row', { name: 'C-101' })).toBeVisible();
});
