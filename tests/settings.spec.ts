/*
 * Drives the setup page of the books in a browser and checks that changes made there reach the
 * form, the other pages and the stored data. Each test begins with openBooks on the setup route;
 * the backup test also passes a callback that alters the data it starts from. Results are read
 * from what the page shows, by role, label or selector, and in the backup test also from the JSON
 * in localStorage. The steps of a test build on each other: the backup exported early is the input
 * of the later restores.
 */
import { readFileSync } from 'node:fs';
import { gzipSync } from 'node:zlib';
import { expect, test } from '@playwright/test';
import { openBooks } from './books.ts';
import { pressNext, typeText } from './steps.ts';

test('changing the country changes currency, decimals, taxes and social insurance', async ({ page }) => {
  await openBooks(page, 'setup');
  await page.getByLabel('Country').selectOption({ label: 'Sultanate of Oman' });
  await page.getByRole('button', { name: 'Apply country defaults' }).click();
  await expect(page.getByRole('dialog')).toContainText('Social Protection Fund contributions');
  // Playwright matches a name as a substring by default, so without exact this would also fit
  // “Apply country defaults”.
  await page.getByRole('button', { name: 'Apply', exact: true }).click();
  await expect(page.getByRole('status')).toHaveText('Applied defaults for Sultanate of Oman');
  await expect(page.getByLabel('Currency')).toHaveValue('OMR');
  await page.getByRole('button', { name: 'Taxes' }).click();
  await expect(page.locator('#t_rate_S')).toHaveValue('5');
  await page.getByRole('button', { name: 'Payroll & social insurance' }).click();
  await expect(page.getByText('Expat savings scheme')).toBeVisible();
  await page.goto('/local.html#accounts');
  // The new currency reaches the accounts page too: the rial has three decimals, so a zero balance
  // reads 0.000 and not 0.00.
  await expect(page.locator('tr[data-id="1101"] .n')).toHaveText('0.000');
});

test('the company goes on with monthly VAT returns, from the return that it chooses', async ({ page }) => {
  // The date lies in the quarter October to December 2026. That quarter keeps its return, so the
  // monthly periods can begin with January 2027, which is due at the end of February. The clock is
  // set before the page opens, so that the page starts with this date.
  await page.clock.setFixedTime('2026-11-10T08:00:00Z');
  await openBooks(page, 'setup');
  await page.getByRole('button', { name: 'Taxes' }).click();
  await page.getByRole('button', { name: 'Change period' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.locator('#vc_cycle').selectOption({ label: 'Monthly (supplies over SAR 40m)' });
  await dialog.getByRole('button', { name: 'Save' }).click();
  // The first Save is refused because no first return is chosen yet. The dialog stays open with
  // the monthly cycle selected, and the second Save completes the same change.
  await expect(page.getByRole('alert')).toHaveText('Choose the first return for the new periods');
  await page.getByLabel('First return').selectOption({ label: 'Jan 2027, due by 2027-02-28' });
  await dialog.getByRole('button', { name: 'Save' }).click();
  await expect(page.getByRole('main')).toContainText('Quarterly; from 2027-01-01: Monthly');
  await page.goto('/local.html#vat');
  await expect(page.locator('#view tbody tr')).toContainText(['Oct – Dec 2026']);
});

test('a backup restores its books; starting over and demo data leave users and roles unchanged', async ({ page }) => {
  // Doesn't wait for an outcome, since a restore can end in an error, a success message or a
  // question. The caller checks which one it gets.
  const restore = async (file: string | { name: string; mimeType: string; buffer: Buffer }) => {
    await page.getByLabel('Backup file').setInputFiles(file);
    await page.getByRole('button', { name: 'Restore' }).click();
  };
  await openBooks(page, 'setup', {
    change: (d) => {
      d.contacts.push({ id: 'c1', kind: 'customer', code: 'C-001', ar: '', en: 'First customer' });
      d.sales.push({ id: 's1', kind: 'inv', no: '', date: '2026-12-01', ct: 'c1', lines: [], status: 'draft' } as never);
      d.settings.permVEdit = 1;
      // Taking the right out of all roles leaves a mark on them: as long as the cfo role lacks
      // sales.edit, the roles are still the ones prepared here.
      for (const role of d.roles) role.perms = role.perms.filter((right) => right !== 'sales.edit');
    },
  });
  await page.getByRole('button', { name: 'Data & backup' }).click();
  // The wait starts before the click and is awaited after it; otherwise a quick download could be
  // over before anyone listens.
  const saved = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Export backup' }).click();
  const file = await (await saved).path();
  // One character precedes the JSON in the exported file, and JSON.parse gets the text without it.
  expect(JSON.parse(readFileSync(file, 'utf8').slice(1)).contacts).toHaveLength(1);

  // Uses the keyboard to check the focus order: after Enter on this button, a single Tab has to
  // reach the confirmation.
  await page.getByRole('button', { name: 'Start new company' }).press('Enter');
  const yes = page.getByRole('button', { name: 'Yes, continue' });
  await page.keyboard.press('Tab');
  await expect(yes).toBeFocused();
  await pressNext(yes);
  await expect(page.getByRole('status')).toContainText('New company created');
  // The function runs in the page and can't see variables of the test, so the key is handed over
  // as an argument.
  const stored = (key: string) => page.evaluate((name) => JSON.parse(localStorage.getItem(name) ?? ''), key);
  expect((await stored('tarqel.company.C1')).contacts).toEqual([]);
  // Users and roles are stored under the tenant's key, apart from the company's books, and have to
  // outlast the new company.
  const { roles, users } = await stored('tarqel.tenant.T1');
  expect(users).toHaveLength(7);
  expect(roles.find((role: { id: string }) => role.id === 'cfo').perms).not.toContain('sales.edit');

  await page.getByRole('button', { name: 'Data & backup' }).click();
  // Valid JSON that isn't a backup has to be refused as well.
  await restore('package.json');
  await expect(page.getByRole('alert')).toHaveText('Not a valid Tarqel backup file');
  const packed = { name: 'backup.json.gz', mimeType: 'application/gzip', buffer: gzipSync(readFileSync(file)) };
  // Without its last 100 bytes the gzip stream is incomplete. It has to be refused as a whole, not
  // restored as far as it can be read.
  await restore({ ...packed, buffer: packed.buffer.subarray(0, -100) });
  await expect(page.getByRole('alert')).toHaveText('Not a valid Tarqel backup file');
  await restore(packed);
  await expect(page.getByRole('status')).toHaveText('Restored into the current company');
  expect((await stored('tarqel.company.C1')).contacts).toHaveLength(1);

  // The invoice was entered after an older backup.
  const older = { ...JSON.parse(readFileSync(file, 'utf8').slice(1)), sales: [] };
  // Plain JSON without the leading character is accepted too. The current books hold one draft
  // invoice that this backup lacks, and a draft has no journal entry: hence 1 document and 0
  // entries.
  await restore({ name: 'older.json', mimeType: 'application/json', buffer: Buffer.from(JSON.stringify(older)) });
  await expect(page.getByText('What was entered since will be discarded: 1 document and 0 entries.')).toBeVisible();
  // Until the question is answered, the stored books keep the invoice.
  expect((await stored('tarqel.company.C1')).sales).toHaveLength(1);
  await yes.click();
  // The books are replaced some time after the click, so the stored value is read repeatedly until
  // the sales are gone.
  await expect.poll(async () => (await stored('tarqel.company.C1')).sales).toEqual([]);

  await page.getByRole('button', { name: 'Reload demo data' }).click();
  await page.getByRole('button', { name: 'Yes, continue' }).click();
  await expect(page.getByRole('status')).toHaveText('Demo data loaded');
  // Restoring another company's backup asks first.
  await page.getByRole('button', { name: 'Data & backup' }).click();
  await restore(file);
  await expect(page.getByRole('main')).toContainText('This is a backup of “Riwaq Gulf”');
  // Leaves without answering the question. The demo invoice is still listed afterwards, so asking
  // alone has replaced nothing.
  await page.goto('/local.html#sales');
  await expect(page.getByRole('cell', { name: 'INV-00021' })).toBeVisible();
  expect((await stored('tarqel.tenant.T1')).users).toHaveLength(7);
});

test('the button of one field leaves the others as they were typed, and Save takes them all', async ({ page }) => {
  await openBooks(page, 'setup');
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  // Spaces and hyphens are dropped on saving: 3104 5782-1000003 becomes the 15 digits
  // 310457821000003.
  await page.getByLabel('VAT number').fill('3104 5782-1000003');
  await button('Save').click();
  await expect(page.getByLabel('VAT number')).toHaveValue('310457821000003');

  await button('Fiscal year & locking').click();
  const terms = page.getByLabel('Default payment terms (days)');
  const lockDate = page.getByLabel('Locked through');
  // Typed but not saved. Apply lock has to store its own date and leave this 45 in the field.
  await terms.fill('45');
  // The question about today goes with the date that it was asked for.
  await lockDate.fill('2199-12-31');
  await button('Apply lock').click();
  await expect(button('This includes today: no sale can be posted. Lock?')).toBeVisible();
  await lockDate.fill('2025-11-30');
  // One click is enough here, because the new date is in the past and the button has its first
  // label back.
  await button('Apply lock').click();
  await expect(page.getByRole('main')).toContainText('locked through 2025-11-30');
  await expect(terms).toHaveValue('45');
  await lockDate.fill('2025-12-31');
  // Save takes the date along with the terms, so the lock moves to December without Apply lock.
  await button('Save').click();
  await expect(page.getByRole('main')).toContainText('locked through 2025-12-31');
  await expect(terms).toHaveValue('45');

  // The page gets an empty text as long as the year is missing.
  await lockDate.fill('');
  await lockDate.focus();
  // Fills month and day and leaves the year open. Save has to report the date instead of taking
  // the empty value for a removed lock, which is why the old date is back after the changes are
  // dropped.
  await typeText(page, '0131');
  await button('Save').click();
  await expect(page.getByRole('alert')).toContainText('date');
  await button('Taxes').click();
  await button('Continue without saving').click();
  await button('Fiscal year & locking').click();
  await expect(lockDate).toHaveValue('2025-12-31');
});
