/*
 * Loses a subscriber and gets it back from a backup, all through the operator's console of a
 * server started for this test. The order carries the proof: the backup is downloaded while
 * SUB-0001 exists, the row has to be gone after the deletion, and only the restored file can bring
 * it back.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from '@playwright/test';
import { ownServer } from './own-server.ts';
import { button, signIn } from './steps.ts';

/** What the operator does to keep the service running. */

test('a downloaded backup takes back the loss of a subscriber', async ({ page }) => {
  test.slow();
  test.skip(!!process.env['BASE_URL'], 'needs the server that the tests have built');
  const server = await ownServer();
  const tab = (name: string) => page.getByRole('navigation').getByRole('button', { name }).click();
  const subscriber = page.getByRole('row', { name: 'SUB-0001' });
  try {
    await page.goto(server.url);
    await signIn(page, 'operator', 'tarqel2026');
    await tab('الإعدادات');
    await button(page, 'انسخ الآن').click();
    await expect(page.locator('#toast')).toHaveText('أُنشئت نسخة. الشركات فيها: 1');
    // Waiting starts before the click, as an event that fires earlier would be missed. The file
    // chooser below is handled in the same way.
    const download = page.waitForEvent('download');
    await page.getByRole('link', { name: 'تنزيل' }).click();
    const file = await (await download).path();

    await tab('المشتركون');
    await subscriber.click();
    await button(page, 'حذف المشترك').click();
    await page.locator('#ts_del').fill('SUB-0001');
    await button(page, 'حذف نهائي').click();
    await expect(subscriber).toHaveCount(0);

    await tab('الإعدادات');
    const chooser = page.waitForEvent('filechooser');
    await button(page, 'استعادة نسخة كاملة').click();
    // Passing the content instead of the path lets the test give the upload its own file name and
    // type.
    await (await chooser).setFiles({ name: 'backup.json.gz', mimeType: 'application/gzip', buffer: readFileSync(file) });
    const restore = page.getByRole('dialog').getByRole('button', { name: 'استعادة', exact: true });
    await page.getByLabel('اكتب RESTORE للتأكيد').fill('restore');
    await restore.click();
    await expect(page.getByRole('alert')).toHaveText('اكتب RESTORE بالأحرف الكبيرة');
    await page.getByLabel('اكتب RESTORE للتأكيد').fill('RESTORE');
    await restore.click();

    // Restoring ends at the sign-in form, so the operator signs in again before looking for the
    // subscriber.
    await signIn(page, 'operator', 'tarqel2026');
    await tab('المشتركون');
    await expect(subscriber).toHaveCount(1);
    await tab('زيارات الموقع');
    await expect(page.getByText('مشاهدات الصفحات')).toBeVisible();
  } finally {
    // Runs after a failed expectation too; otherwise the server's process and its data folder
    // would be left behind.
    await server.end();
  }
});
