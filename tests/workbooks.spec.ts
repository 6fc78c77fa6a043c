/*
 * Checks workbooks in both directions: lists and templates that are downloaded, and files that are
 * uploaded, previewed and imported. Downloads are read back with the program's own reader, while
 * workbookOf builds files the way other software writes them. An import passes through a preview
 * that shows the rows found and is then accepted or cancelled. In the test of the move, the
 * imports build on each other, so their order has to stay.
 */
import { readFileSync } from 'node:fs';
import { Workbook } from '@cj-tech-master/excelts';
import { type Download, expect, type Page, test } from '@playwright/test';
import { completed } from '../src/kernel/steps.ts';
import { readWorkbook } from '../src/output/workbooks/workbook-reader.ts';
import { openBooks } from './books.ts';

/** Exported and imported workbooks. */

const rowsOf = async (file: Download): Promise<unknown[][]> =>
  completed(readWorkbook(new Uint8Array(readFileSync(await file.path()))))[0]?.rows ?? [];

/**
 * Starts waiting before the press; a download that begins at once would be missed if the wait came
 * second.
 */
async function downloaded(page: Page, press: () => Promise<void>): Promise<Download> {
  const download = page.waitForEvent('download');
  await press();
  return download;
}

test("a list's workbook holds every row that matches the search, also those not drawn yet", async ({ page }) => {
  await openBooks(page, 'customers', {
    lang: 'ar',
    change: (d) => {
      // Odd numbers become hotels and even ones schools, so the search for hotels matches 150 of
      // the 300.
      for (let i = 1; i <= 300; i++)
        d.contacts.push({ id: `c${i}`, kind: 'customer', code: `C-${i}`, ar: i % 2 ? `فندق ${i}` : `مدرسة ${i}`, en: '' });
    },
  });
  await page.getByRole('searchbox').fill('فندق');
  const file = await downloaded(page, () => page.getByRole('button', { name: 'Excel' }).click());
  expect(file.suggestedFilename()).toMatch(/^Tarqel - العملاء - \d{8}-\d{4}\.xlsx$/);
  const rows = await rowsOf(file);
  // Counts just the rows with a customer code in the first column, leaving out titles and
  // headings. Fewer than 150 would mean that the export took only the rows drawn so far.
  expect(rows.filter(([code]) => /^C-\d+$/.test(String(code)))).toHaveLength(150);
  expect(rows.flat().join(' ')).toContain('البحث: فندق');
});

/** A workbook as other programs write it: a merged title, and all values as text. */
async function workbookOf(sheets: Record<string, string[][]>): Promise<Buffer> {
  const book = new Workbook();
  for (const [name, rows] of Object.entries(sheets)) {
    const sheet = book.addWorksheet(name);
    sheet.addRow(['Al Noor Trading']);
    sheet.mergeCells('A1:D1');
    for (const row of rows) sheet.addRow(row);
  }
  return Buffer.from(await book.xlsx.writeBuffer());
}

test('a company moves in from the files of its previous software', async ({ page }) => {
  await openBooks(page, 'import');
  const preview = page.getByRole('dialog');
  // The kind selects the file input of one import. Waiting for the file name in the preview makes
  // sure that the file has been read before anything is checked.
  const upload = async (kind: string, name: string, buffer: Buffer): Promise<void> => {
    await page.locator(`input[data-on="impin:${kind}"]`).setInputFiles({ name, mimeType: '', buffer });
    await expect(preview).toContainText(name);
  };
  // The button names the number of rows that will be imported. A total line taken for a record
  // would change that number, and the button wouldn't be found.
  const accept = async (rows: number): Promise<void> => {
    await preview.getByRole('button', { name: `Import ${rows}` }).click();
    await expect(preview).toBeHidden();
  };
  // One file serves three imports: customers, items and open invoices. Its amounts are text with
  // thousands separators, and its total lines carry the word “Total” in different columns. Neither
  // total may count, which leaves two items and one customer.
  const lists = await workbookOf({
    Items: [
      ['Item No.', 'Description', 'Price incl. VAT', 'On hand', 'Cost'],
      ['1', 'Pipe 4" white', '115.00', '1,000', '12.50'],
      ['2', 'Cement', '23.00', '2', '5.00'],
      ['', 'Total', '', '1,002', ''],
    ],
    Customers: [
      ['Customer No.', 'Customer', 'Balance'],
      ['C1', 'Sara', '1,500.50'],
      ['Total', '1', '1,500.50'],
    ],
  });
  await upload('customers', 'lists.xlsx', lists);
  await expect(preview).toContainText('(import it with “Open invoices”, from this same file)');
  await accept(1);
  await upload('items', 'lists.xlsx', lists);
  // With VAT of 15% included, 115.00 is 100.00 before tax; 12.50 is the cost. Once the box is
  // cleared, 115.00 is the price before tax and 132.25 the one with it.
  await expect(preview.getByRole('row', { name: 'Pipe 4" white' })).toContainText('100.00115.0012.50');
  await preview.getByLabel('The prices in the file include VAT').uncheck();
  await expect(preview.getByRole('row', { name: 'Pipe 4" white' })).toContainText('115.00132.25');
  await preview.getByLabel('The prices in the file include VAT').check();
  // No file says of which day its balances are: it is asked once.
  await preview.getByLabel('Opening stock date').fill('2026-11-30');
  await accept(2);
  await upload('openinv', 'lists.xlsx', lists);
  await accept(1);

  // Opening plus movement gives the closing balance: for the bank, 5.00 + 10,984.50 = 10,989.50.
  // Receivables equal the customer's 1,500.50, and inventory equals the stock: 1,000 × 12.50 + 2 ×
  // 5.00 = 12,510.00.
  const trial = [
    ['Account', 'Opening Dr', 'Opening Cr', 'Debit', 'Credit', 'Closing Dr', 'Closing Cr'],
    ['1102 - Bank - current account', '5.00', '', '10,984.50', '', '10,989.50', ''],
    ['1103 - Accounts receivable', '9.00', '', '1,491.50', '', '1,500.50', ''],
    ['1108 - Inventory', '7.00', '', '12,503.00', '', '12,510.00', ''],
    ['3101 - Share capital', '', '21.00', '', '24,979.00', '', '25,000.00'],
    ['Total', '21.00', '21.00', '24,979.00', '24,979.00', '25,000.00', '25,000.00'],
  ];
  // Every cell is quoted, because the amounts contain commas that would otherwise split them into
  // two columns.
  await upload('ob', 'trial.csv', Buffer.from(trial.map((row) => row.map((cell) => `"${cell}"`).join(',')).join('\r\n')));
  await expect(preview.getByRole('columnheader', { name: 'Debit' })).toHaveText('Debit (Closing Dr)');
  await expect(preview).toContainText('Left on opening balance equity: 0.00');
  // Two of the four accounts are imported here, the bank and the capital. Receivables and
  // inventory already have their balances from the open invoices and the stock; the checks below
  // would show them doubled if they were taken again.
  await accept(2);
  await page.goto('/local.html#accounts');
  for (const [account, balance] of [
    ['Bank - current account', '10,989.50'],
    ['Accounts receivable', '1,500.50'],
    ['Inventory', '12,510.00'],
    ['Share capital', '25,000.00'],
  ] as const)
    await expect(page.getByRole('row', { name: account }).first()).toContainText(balance);
});

test('a template is filled in, checked and imported', async ({ page }) => {
  await openBooks(page, 'import');
  const card = page.locator('.tile').filter({ hasText: 'Customers' });
  const template = await downloaded(page, () => card.getByRole('button', { name: 'Template' }).click());
  expect(template.suggestedFilename()).toBe('Tarqel - Customers.xlsx');
  const upload = async (name: string, content: Buffer): Promise<void> => {
    // The button opens the file chooser of the browser, so the wait for it has to begin before the
    // click.
    const chooser = page.waitForEvent('filechooser');
    await card.getByRole('button', { name: 'Upload' }).click();
    await (await chooser).setFiles({ name, mimeType: '', buffer: content });
  };

  // A title that isn't recognised is chosen by hand.
  await upload('phones.csv', Buffer.from('الجوال,Who\n0550001201,Studio54'));
  await expect(page.getByRole('alert')).toContainText('Missing columns: Name (Arabic).');
  await page.getByLabel('Name (Arabic)').selectOption('Who');
  await expect(page.getByRole('row', { name: 'Studio54' })).toContainText('✓');
  // Leaves without importing, so the customer from the phone list doesn't get into the books.
  await page.getByRole('button', { name: 'Cancel' }).click();

  // The template goes back just as it was downloaded. Its sample row, C-101, has to pass the
  // import's own checks and becomes the one imported customer.
  await upload('customers.xlsx', readFileSync(await template.path()));
  const dialog = page.getByRole('dialog', { name: 'Import: Customers · customers.xlsx' });
  await expect(dialog.getByRole('row', { name: 'C-101' })).toContainText('✓');
  await dialog.getByRole('button', { name: 'Import 1' }).click();
  await expect(page.getByRole('status')).toHaveText('Imported 1 row');
  await page.goto('/local.html#customers');
  await expect(page.getByRole('row', { name: 'C-101' })).toBeVisible();
});
