/*
 * Walks a storage client's goods through receipt, dispatch, billing and cancellation in one
 * browser page. A single test does it, because later stages read what earlier ones have stored:
 * the dispatch needs the 100 received, and the invoice needs posted documents. The test itself
 * puts in just the client and the add-on beforehand; the item is made on the way.
 */
import { expect, test } from '@playwright/test';
import { applyAddon } from '../src/industries/ind.rules.ts';
import { openBooks } from './books.ts';
import { button } from './steps.ts';

test("a client's goods come in, go out in part, and are billed", async ({ page }) => {
  await openBooks(page, 'wmsin', {
    change(d) {
      d.contacts.push({ id: 'cust', kind: 'customer', code: 'C-001', ar: 'تمور الخليج', en: 'Gulf Dates', terms: 30 });
      applyAddon(d, 'wms');
    },
  });
  // Locators look up their element at each use, so this one serves every form and document that
  // opens below.
  const dialog = page.getByRole('dialog');
  const month = new Date().toISOString().slice(0, 7);

  // The item is added from within the receipt.
  await button(page, 'New receipt').click();
  await dialog.getByLabel('Client *').selectOption('cust');
  await expect(dialog).toContainText('This client has no items yet');
  await button(page, 'New client item').click();
  await dialog.getByLabel('Client item code').fill('KHL');
  await dialog.getByLabel('Item name').fill('تمر خلاص');
  await dialog.getByLabel('Name (English)').fill('Khalas dates');
  await button(page, 'Save').click();
  // No item is picked on the line: the one just saved has to be there already, or the dispatch
  // below would find no balance.
  await dialog.getByLabel('Qty, line 1').fill('100');
  await expect(dialog.getByLabel('Pallets, line 1')).toHaveValue('3');
  await button(page, 'Save & post').click();
  await expect(dialog).toContainText('Receipt WR-00001');
  await page.keyboard.press('Escape');

  await page.goto('/local.html#wmsout');
  await button(page, 'New dispatch').click();
  await dialog.getByLabel('Client *').selectOption('cust');
  await dialog.getByLabel('From client stock, line 1').selectOption({ index: 1 });
  await dialog.getByLabel('Qty, line 1').fill('120');
  await button(page, 'Save & post').click();
  await expect(dialog).toContainText('Requested Khalas dates exceeds the client balance (100)');
  // Pallets follow the quantity: 15 of the 100 gives 0, 40 gives 1.
  await dialog.getByLabel('Qty, line 1').fill('15');
  await expect(dialog.getByLabel('Pallets, line 1')).toHaveValue('0');
  await dialog.getByLabel('Qty, line 1').fill('40');
  await expect(dialog.getByLabel('Pallets, line 1')).toHaveValue('1');
  await button(page, 'Save & post').click();
  await expect(dialog).toContainText('Dispatch WD-00001');
  await page.keyboard.press('Escape');
  // The refused attempt has left no second draft.
  await expect(page.locator('tbody tr')).toHaveCount(1);

  // A client who leaves is billed first.
  await page.goto('/local.html#customers');
  await page.getByRole('row', { name: /Gulf Dates/ }).click();
  await button(page, 'Edit details').click();
  await dialog.getByLabel('Active').uncheck();
  await button(page, 'Save').click();
  await expect(dialog).toContainText("isn't billed yet, and can't be once this customer is deactivated");
  await expect(button(page, 'Deactivate anyway')).toBeVisible();
  // Leaves without deactivating, so that the client is still there to be billed.
  await page.keyboard.press('Escape');

  await page.goto('/local.html#wmsbill');
  await page.getByLabel('Month').fill(month);
  // The button counts what is due. The name is matched exactly, so a second invoice would fail
  // here.
  await button(page, 'Issue all invoices (1)').click();
  await expect(page.getByText('Issued 1 invoice')).toBeVisible();
  await expect(page.getByRole('row', { name: /Gulf Dates/ })).toContainText('INV-00001');

  // A billed document is cancelled only after its invoice is credited.
  await page.goto('/local.html#wmsin');
  await page.getByRole('row', { name: /WR-00001/ }).click();
  await button(page, 'Cancel document').click();
  await button(page, 'Confirm cancel').click();
  // The confirmation was given, yet the receipt is refused, because INV-00001 has billed it.
  await expect(dialog).toContainText('Credit it first');
});
