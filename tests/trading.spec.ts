/*
 * Runs the till and the quotations in the browser, from the entry to the documents that come of
 * it. The tests start with the same goods: cups in stock, a service that needs no stock, and one
 * customer. They don't build on each other, since openBooks is called anew in each; the first one
 * relies on there being just 2 cups.
 */
import { expect, test } from '@playwright/test';
import type { CompanyData } from '../src/ledger/records.ts';
import { openBooks } from './books.ts';
import { button } from './steps.ts';

/** A sale at the till, and a quotation that becomes an invoice. */

function books(d: CompanyData): void {
  d.items.push(
    { id: 'CUP', code: 'CUP', ar: 'أكواب', en: 'Cups', type: 'stock', price: 50, active: true, barcode: '2000000000015' },
    { id: 'CUT', code: 'CUT', ar: 'قص', en: 'Cutting', type: 'service', price: 10, active: true },
  );
  // Two cups worth 60 together, so a third can't be sold.
  d.moves.push({ id: 'm1', doc: 'open', date: '2026-01-01', item: 'CUP', wh: 'WH-01', qty: 2, value: 60 });
  d.contacts.push({ id: 'c1', kind: 'customer', code: 'C-001', ar: 'الواحة', en: 'Oasis' });
}

test('the till sells by keyboard; a refusal keeps the cart', async ({ page }) => {
  await openBooks(page, 'pos', { change: books });
  const search = page.locator('#posq');
  await expect(search).toBeFocused();
  // Barcode, code in small letters, code and English name all find their item: one cutting and
  // three cups, which make two lines in the cart.
  for (const text of ['2000000000015', 'cut', 'CUP', 'cups']) {
    await search.fill(text);
    await page.keyboard.press('Enter');
  }
  await page.keyboard.press('F9');
  await expect(page.getByText('Not enough stock: Cups (available 2)')).toBeVisible();
  await expect(page.locator('.tk li')).toHaveCount(2);

  await page.locator('#posqty_CUP').fill('2');
  await page.locator('#posqty_CUP').press('Tab');
  await page.locator('#poscash').fill('150');
  // 2 × 50 + 10 = 110, which is 126.50 with 15 % VAT; 150 less that leaves 23.50.
  await expect(page.getByRole('status').filter({ hasText: 'Change due' })).toContainText('23.50');
  await page.keyboard.press('F9');
  await expect(page.getByRole('dialog')).toContainText('INV-00001');
  await page.keyboard.press('Escape');
  await expect(search).toBeFocused();
  await expect(page.locator('.tk li')).toHaveCount(0);

  await button(page, 'Day report').click();
  await expect(page.locator('#poszfigures')).toContainText('126.50');

  // What is given back later is missing in the drawer of that day.
  const later = new Date(Date.now() + 2 * 86_400_000).toISOString().slice(0, 10);
  // 09:00 UTC falls on the same day in time zones from UTC-9 to UTC+14.
  await page.clock.setFixedTime(`${later}T09:00:00Z`);
  await page.goto('/local.html#receipts');
  // A goto that changes just the part after # loads nothing; the reload starts the page on the
  // later date.
  await page.reload();
  await page.locator('tr', { hasText: 'RV-00001' }).click();
  await button(page, 'Cancel voucher').click();
  await expect(page.getByLabel('Reversal date')).toHaveValue(later);
});

test('a quotation becomes an invoice, which it then names', async ({ page }) => {
  await openBooks(page, 'quotes', { change: books });
  await button(page, 'Quotation').click();
  await page.getByLabel('Customer *').selectOption('c1');
  await page.locator('#l_0_desc').fill('Delivery');
  await page.locator('#l_0_price').fill('40');
  await button(page, 'Save').click();
  await expect(page.getByRole('dialog')).toContainText('QT-00001');
  // The first press on what can't be taken back only asks.
  await button(page, 'Cancel').click();
  await expect(button(page, 'Confirm cancel')).toBeVisible();
  await button(page, 'Convert to invoice').click();
  await button(page, 'Save as draft').click();
  await page.getByRole('button', { name: 'Closed' }).click();
  // The texts of status and invoice run together. The invoice was saved as a draft, so it is named
  // as one and not by a number.
  await expect(page.locator('tr', { hasText: 'QT-00001' })).toContainText('Invoiceddraft invoice');
});

test('the till opens an account for card sales, and keeps the other settings that were typed', async ({ page }) => {
  await openBooks(page, 'pos', { change: books });
  await button(page, 'Settings').click();
  // Typed but not saved: opening the account must carry the footer along.
  await page.getByLabel('Receipt footer').fill('See you soon');
  await button(page, 'Open an account for them').click();
  await expect(page.getByText('Card sales have an account of their own now')).toBeVisible();

  await button(page, 'Settings').click();
  await expect(page.getByLabel('Receipt footer')).toHaveValue('See you soon');
  await expect(button(page, 'Open an account for them')).toHaveCount(0);
});
