import { expect, type Page, test } from '@playwright/test';
import type { CompanyData } from '../src/ledger/records.ts';
import { openBooks } from './books.ts';
import { button, typeText } from './steps.ts';

/** What people type is what is stored: accountants look at the paper, not at the screen. */

function goods(d: CompanyData): void {
  const stock = { type: 'stock', cat: 'GEN', active: true, cost: 10, price: 50 } as const;
  d.items.push(
    { id: 'CUP', code: 'CUP-8', ar: 'أكواب', en: 'Cups', barcode: '2000000000015', ...stock },
    { id: 'LID', code: 'LID-8', ar: 'أغطية', en: 'Lids', barcode: '2000000000022', ...stock },
  );
  for (const item of ['CUP', 'LID'])
    d.moves.push({ id: item, doc: 'open', date: '2026-01-01', item, wh: 'WH-01', qty: 100, value: 1000 });
}

/** The open company as it is stored. */
const stored = (page: Page): Promise<CompanyData> =>
  page.evaluate(() => JSON.parse(localStorage.getItem('tarqel.company.C1') ?? ''));

/** A scanner types its code at once and ends with Enter. The last key that somebody has pressed is no part of it. */
async function scan(page: Page, code: string): Promise<void> {
  await page.waitForTimeout(200);
  await page.keyboard.type(code);
  await page.keyboard.press('Enter');
}

test('at the till, F9 and the next scan take the quantity that is being typed', async ({ page }) => {
  await openBooks(page, 'pos', { change: goods });
  const errors: Error[] = [];
  page.on('pageerror', (error) => errors.push(error));
  await scan(page, '2000000000015');
  await page.locator('#posqty_CUP').focus();
  await typeText(page, '5');
  await scan(page, '2000000000022');
  await expect(page.locator('#posqty_CUP')).toHaveValue('5');
  await page.locator('#poscash').focus();
  await typeText(page, '1000');
  await page.locator('#posqty_LID').focus();
  await typeText(page, '3');
  await page.keyboard.press('F9');
  // 8 × 50 and 15 % VAT.
  await expect(page.getByRole('dialog')).toContainText('540.00');
  const { sales } = await stored(page);
  expect(sales[0]?.lines.map(({ item, qty }) => [item, qty])).toEqual([
    ['CUP', 5],
    ['LID', 3],
  ]);
  expect(errors).toEqual([]);
});

test('in a stock count that asks for quantities, the next scan records the one that was typed', async ({ page }) => {
  await openBooks(page, 'counts', { change: goods });
  await button(page, 'New count').click();
  await button(page, 'Start counting').click();
  await page.getByLabel('Ask for quantity').check();
  const pending = page.getByRole('region', { name: 'Record the quantity' });
  await scan(page, 'CUP-8');
  await typeText(page, '8');
  await scan(page, 'LID-8');
  await expect(pending).toContainText('Lids');
  // Without a quantity, the next code has to wait.
  await scan(page, 'CUP-8');
  await expect(page.getByRole('alert').filter({ hasText: 'Enter the quantity: Lids' })).toBeVisible();
  await expect(pending).toContainText('Lids');
  await typeText(page, '9');
  await button(page, 'Finish & review').click();
  await expect(button(page, 'Post adjustment')).toBeVisible();
  const { countScans } = await stored(page);
  expect(countScans.map(({ item, qty }) => [item, qty])).toEqual([
    ['CUP', 8],
    ['LID', 9],
  ]);
});
