/*
 * Plays the way of one employee through the portal on two pages: desk is used by human resources,
 * phone by the employee. Desk enables the access and shows a temporary password, with which phone
 * signs in, sets a new one and sends a leave request for desk to approve. The test itself hands
 * over just the password; the request and its approval travel through the server, so neither page
 * can run ahead of the other.
 */
import { expect, type Page, test } from '@playwright/test';
import { button } from './steps.ts';

async function signIn(page: Page, login: string, password: string): Promise<void> {
  // An init script runs before the scripts of the page, so the application finds English at its
  // first start and the labels below match.
  await page.addInitScript(() => localStorage.setItem('tarqel.v2.prefs', JSON.stringify({ lang: 'en' })));
  await page.goto('/');
  await page.getByLabel('Username or email').fill(login);
  await page.getByLabel('Password', { exact: true }).fill(password);
  await page.keyboard.press('Enter');
}

test('human resources opens the portal to an employee, whose request comes back approved', async ({ browser }) => {
  test.slow();
  // Pages made by the browser itself have separate contexts, so the two sign-ins don't share
  // cookies or storage.
  const [desk, phone] = [await browser.newPage(), await browser.newPage({ viewport: { width: 390, height: 844 } })];
  await signIn(desk, 'hr.officer', 'tarqel2026');
  await expect(desk.locator('#nav')).toBeVisible();
  await desk.evaluate(() => {
    location.hash = 'employees';
  });
  await desk.getByRole('row', { name: 'E-001' }).click();
  await desk.getByRole('tab', { name: 'Employee portal' }).click();
  await button(desk, 'Enable employee portal').click();
  await desk.getByLabel('Username').fill('faisal');
  await button(desk, 'Enable').click();
  const details = await desk.locator('#exptxt').inputValue();
  const password = /Temporary password: (\S+)/.exec(details)?.[1] ?? '';
  await button(desk, 'Back to employee file').click();
  await expect(button(desk, 'Deactivate')).toBeVisible();
  await desk.keyboard.press('Escape');

  await signIn(phone, 'faisal', password);
  await expect(phone.getByRole('dialog')).toContainText('You are using a temporary password');
  // Nothing of the portal is open before.
  expect((await phone.request.get('/api/ess')).status()).toBe(403);
  await phone.getByLabel('New password').fill('faisal-2026');
  await phone.getByLabel('Confirm password').fill('faisal-2026');
  await button(phone, 'Save').click();
  await expect(phone.getByRole('dialog')).toHaveCount(0);

  // Back closes the dialog, then returns to the first tab.
  await button(phone, 'My file').click();
  await phone.goBack();
  await expect(button(phone, 'Home')).toHaveAttribute('aria-current', 'page');
  await button(phone, 'Request leave').click();
  await phone.goBack();
  await expect(phone.getByRole('dialog')).toHaveCount(0);

  await button(phone, 'Request leave').click();
  await phone.getByLabel('From').fill('2027-03-07');
  await phone.getByLabel('To', { exact: false }).last().fill('2027-03-09');
  // Both ends count: 7, 8 and 9 March make three days. Label and number follow each other without
  // a blank in the text.
  await expect(phone.locator('#er_box')).toContainText('Days3');
  await button(phone, 'Send request').click();
  const request = phone.getByRole('listitem').filter({ hasText: 'HRQ-' });
  await expect(request).toContainText('Awaiting HR');

  // The page of human resources learns of it by itself.
  await desk.evaluate(() => {
    location.hash = 'hrreqs';
    // Acts like a return to the tab, which must bring the new request without a reload.
    document.dispatchEvent(new Event('visibilitychange'));
  });
  await desk.getByRole('row', { name: 'Faisal' }).click();
  await button(desk, 'Approve').click();
  // The approval has to be stored before phone can learn of it.
  await expect(desk.getByText('Saved to cloud')).toBeAttached();
  // One event may come too early, so the whole block is repeated, with half a second for each
  // attempt.
  await expect(async () => {
    await phone.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
    await expect(request).toContainText('Approved', { timeout: 500 });
  }).toPass();
  await expect(button(phone, 'Cancel request')).toHaveCount(0);

  await button(phone, 'Sign out').click();
  await expect(phone.getByLabel('Username or email')).toBeVisible();
});
