/*
 * Checks imports of accounts, contacts, goods, open invoices and opening balances through the
 * preview that asks about whatever a file leaves open. A file is put into the input of its kind,
 * the preview dialog shows it, questions are answered there, and the import button closes it.
 * Later imports lean on earlier ones: open invoices find customers and suppliers that came before,
 * and opening balances are compared with what the invoices have already brought. The first test
 * takes its files from disk, the others build small ones in memory.
 */
import { expect, type Locator, test } from '@playwright/test';
import { ctyApply } from '../src/ledger/countries.ts';
import type { CompanyData } from '../src/ledger/records.ts';
import { openBooks } from './books.ts';
import { button, typeText } from './steps.ts';

/** The files that a food importer in Cairo brings from another program. */
const FILES = 'src/output/import/takeover';

/** The choice list with this label. */
const choice = (dialog: Locator, label: string): Locator =>
  dialog
    .locator('label')
    .filter({ has: dialog.page().getByText(label, { exact: true }) })
    .getByRole('combobox');

test('a company moves in from another program, and is asked once what its accounts are', async ({ page }) => {
  await openBooks(page, 'import', { lang: 'ar', change: (d) => ctyApply(d, 'EG', { currency: true }) });
  const preview = page.getByRole('dialog');
  // Waits for the file's own name, so that later steps don't act on an earlier preview.
  const upload = async (kind: string, name: string): Promise<void> => {
    await page.locator(`input[data-on="impin:${kind}"]`).setInputFiles(`${FILES}/${name}.csv`);
    await expect(preview).toContainText(name);
  };
  // The pattern takes any number of records but nothing after it. Waiting for the dialog to go
  // keeps the next upload apart from this one.
  const accept = async (): Promise<void> => {
    await preview.getByRole('button', { name: /^استيراد \d+$/ }).click();
    await expect(preview).toBeHidden();
  };

  await upload('coa', 'trial-balance');
  // It has one cash box, and two banks.
  const bank = choice(preview, 'البنك - الحساب الجاري');
  await bank.selectOption('1402 · بنك الدلتا - جاري');
  // A question that has its answer leaves the list.
  await expect(bank).toBeHidden();
  // Neither is another account of customers, suppliers or goods.
  await choice(preview, '1206 · تأمينات لدى الغير').selectOption('مال أو بضاعة أخرى للشركة، أو مبلغ آخر لها عند غيرها');
  await choice(preview, '2106 · قرض بنكي قصير الأجل').selectOption('دين آخر على الشركة');
  await button(page, 'خذ المقترح للبقية').click();
  await accept();
  for (const [kind, name] of [
    ['customers', 'customers'],
    ['suppliers', 'suppliers'],
    ['items', 'stock'],
    ['openinv', 'open-invoices'],
    ['openinv', 'open-bills'],
    ['assets', 'assets'],
  ] as const) {
    await upload(kind, name);
    // The company has customers abroad.
    if (kind === 'openinv') await preview.getByRole('combobox', { name: /بأي عملة/ }).selectOption('EGP');
    await accept();
  }
  // The same file as at the start, now read for its balances. It comes last, when the open
  // invoices have already brought 1,537,928.20 to receivables, so the row shows that figure twice
  // and a difference of 0.00.
  await upload('ob', 'trial-balance');
  // Texts of neighbouring cells run together, hence the figures without spaces.
  await expect(preview.getByRole('row', { name: '1103 · العملاء (الذمم المدينة)' }).first()).toContainText(
    '1,537,928.201,537,928.200.00✓',
  );
  await expect(preview).toContainText('يبقى على حساب الأرصدة الافتتاحية: 0.00');
  await expect(preview).toContainText('إجمالي الأصول21,663,003.37ربح السنة2,245,511.64');
  await accept();

  await page.goto('/local.html#reports');
  await page.getByText('قائمة المركز المالي', { exact: true }).first().click();
  // The balance sheet has to repeat the total that the preview gave.
  await expect(page.getByRole('row', { name: 'إجمالي الأصول 21,663,003.37' })).toBeVisible();
  // The VAT has come without the amounts that the return needs.
  await page.goto('/local.html#vat');
  await page.getByRole('row', { name: 'يونيو 2026' }).click();
  await expect(preview).toContainText('أضف مبالغها من برنامجك السابق عند تعبئة الإقرار');
});

// Receivables get 300 from an imported invoice and 320 from a typed entry, so the preview has a
// difference of 20.00 to show.
test('typed opening balances are reviewed beside what has come before, and stay in their editor until then', async ({ page }) => {
  const change = (d: CompanyData): void => {
    d.contacts.push({ id: 'c1', kind: 'customer', code: 'C-1', ar: 'فندق', en: 'Hotel' });
  };
  await openBooks(page, 'import', { change });
  const dialog = page.getByRole('dialog');
  const invoices = 'Customer,Invoice number,Date,Open amount\nC-1,7,2025-11-01,300';
  await page
    .locator('input[data-on="impin:openinv"]')
    .setInputFiles({ name: 'invoices.csv', mimeType: '', buffer: Buffer.from(invoices) });
  await button(page, 'Import 1').click();
  await expect(dialog).toBeHidden();

  await button(page, 'Enter by hand').click();
  await dialog.getByRole('button', { name: 'Account, line 1' }).click();
  await typeText(page, '1103');
  await page.keyboard.press('Enter');
  await page.locator('#l_0_dr').fill('320');
  await page.locator('#l_1_cr').fill('320');
  await button(page, 'Post').click();
  await expect(dialog.getByRole('row', { name: 'Accounts receivable' }).first()).toContainText('320.00300.0020.00');
  await button(page, 'Cancel').click();
  // Cancelling the preview leads back to the editor with the typed figures, which are then posted
  // unchanged.
  await expect(page.locator('#l_0_dr')).toHaveValue('320');
  await button(page, 'Post').click();
  await button(page, 'Import 1').click();
  await expect(dialog).toBeHidden();
  await page.goto('/local.html#journal');
  await expect(page.getByRole('row', { name: 'Opening balances' })).toHaveCount(1);
});

test('what a file leaves open is asked before anything can be imported', async ({ page }) => {
  await openBooks(page, 'import');
  const preview = page.getByRole('dialog');
  // Both pairs of columns balance: 5 = 2 + 3 and 130 = 30 + 100. The 30.00 at the end shows that
  // the second pair was taken, although just the debit column is chosen.
  const rows = ['Account,Debit,Credit,Debit,Credit', 'Cash on hand,5,,130,', 'Sundries,,2,,30', 'Share capital,,3,,100'];
  await page
    .locator('input[data-on="impin:ob"]')
    .setInputFiles({ name: 'trial.csv', mimeType: '', buffer: Buffer.from(rows.join('\n')) });
  await expect(preview).toContainText('Several columns of the file could be: Debit, Credit');
  await choice(preview, 'Debit').selectOption({ index: 4 });

  for (const account of [
    'Bank - current account',
    'Accounts receivable',
    'Accounts payable',
    'VAT input',
    'VAT output',
    'Inventory',
  ])
    await choice(preview, account).selectOption('Not in the file');
  // The two hints come in turn: first the date, then the account that still has no answer.
  await expect(preview.getByText('Enter the date first')).toBeVisible();
  await preview.getByLabel('Opening entry date').fill('2025-12-31');
  await expect(preview.getByText('Choose for each account first')).toBeVisible();
  await choice(preview, 'Sundries').selectOption('Income, or a deduction from it');
  await button(page, 'Import 3').click();
  await expect(preview).toBeHidden();
  await page.goto('/local.html#accounts');
  await expect(page.getByRole('row', { name: 'Sundries' })).toContainText('30.00');
});

test('an invoice of somebody who is both a customer and a supplier is asked about beside the name', async ({ page }) => {
  await openBooks(page, 'import');
  const preview = page.getByRole('dialog');
  const upload = (kind: string, text: string): Promise<void> =>
    page.locator(`input[data-on="impin:${kind}"]`).setInputFiles({ name: 'list.csv', mimeType: '', buffer: Buffer.from(text) });
  for (const kind of ['customers', 'suppliers']) {
    await upload(kind, 'Code,Name\n7,Delta');
    await button(page, 'Import 1').click();
    await expect(preview).toBeHidden();
  }
  // Delta is a customer and a supplier with the same code, so the name alone can't tell who owes
  // the 100.
  await upload('openinv', 'Name,Number,Date,Open amount\nDelta,71,2026-05-16,100');
  const side = preview.getByRole('row', { name: 'Delta' }).getByRole('combobox');
  await side.focus();
  await side.selectOption('A supplier is owed it');
  await expect(preview).toContainText('Suppliers are owed100.00');
  await button(page, 'Import 1').click();
  await expect(preview).toBeHidden();
});
