/*
 * Overrides properties of navigator before the page's scripts run, so that Chromium takes the
 * paths meant for other browsers. One test has months chosen from two lists; the other sends an
 * export to a fake share function that notes the file names and refuses the first call. Both
 * register their overrides before openBooks loads the page.
 */
import { expect, test } from '@playwright/test';
import type { Contact } from '../src/ledger/records.ts';
import { openBooks } from './books.ts';
import { button } from './steps.ts';

/** What the page does in place of features that some browsers lack. Here Chromium pretends to be one of them. */

test('where the browser has no field for months, a month is chosen from two lists', async ({ page }) => {
  await page.addInitScript(() => Object.defineProperty(navigator, 'vendor', { value: 'Apple Computer, Inc.' }));
  const employee = { id: 'e1', code: 'E-001', ar: 'سالم', en: 'Salem', hire: '2024-01-01', basic: 5000 };
  await openBooks(page, 'attendance', { change: (d) => d.employees.push(employee) });
  const [month, year] = [page.getByLabel('Month'), page.getByLabel('Year')];
  await month.selectOption('Mar');
  await year.selectOption('2025');
  // March has 31 days and February 2025 has 28, so this column shows whether the table follows the
  // lists.
  const lastDay = page.getByRole('columnheader', { name: '31', exact: true });
  await expect(lastDay).toHaveCount(1);
  await month.selectOption('Feb');
  await expect(lastDay).toHaveCount(0);
  // The lists belong to their screen, and a dialog has its own.
  await page.evaluate(() => Object.assign(location, { hash: '#prepaid' }));
  await expect(month).toHaveCount(0);
  await button(page, 'New schedule').click();
  await page.getByLabel('First month').selectOption('Aug');
  // Aug is kept as 08. The year isn't chosen here, so the pattern accepts any.
  await expect(page.locator('#pp_s')).toHaveValue(/^\d{4}-08$/);
});

test('an app on the home screen of an iPhone hands files to the share sheet', async ({ page }) => {
  await page.addInitScript(() => {
    const shared: string[] = [];
    // push returns the new length: 1 on the first call, which is refused, and 2 on the second,
    // which succeeds. Without a recent press the name isn't even noted, so two names at the end
    // mean that both calls came in time.
    const share = async ({ files: [file] }: { files: File[] }): Promise<void> => {
      // The sheet opens only right after a press.
      if (!navigator.userActivation.isActive || shared.push(file?.name ?? '') === 1)
        throw Object.assign(new Error('refused'), { name: 'NotAllowedError' });
    };
    const iPhone = { platform: 'MacIntel', maxTouchPoints: 5, standalone: true, canShare: () => true, share };
    for (const [name, value] of Object.entries(iPhone)) Object.defineProperty(navigator, name, { value });
    Object.assign(window, { shared });
  });
  const customer = { id: 'c1', code: 'C-001', kind: 'customer', ar: 'عميل', en: 'Customer' } as Contact;
  await openBooks(page, 'customers', { change: (d) => d.contacts.push(customer) });
  await button(page, 'Excel').click();
  await page.getByRole('dialog', { name: 'The file is ready' }).getByRole('button', { name: 'Save or send' }).click();
  await expect(page.getByRole('status')).toHaveText('File saved or sent');
  expect(await page.evaluate(() => (window as unknown as { shared: string[] }).shared)).toEqual([
    expect.stringMatching(/\.xlsx$/),
    expect.stringMatching(/\.xlsx$/),
  ]);
});
