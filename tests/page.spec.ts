/*
 * Checks how the page starts and what it does when starting goes wrong. The tests watch or hold
 * back network requests and prepare the browser's storage, so listeners, routes and init scripts
 * have to be in place before `goto`; set up later, they would miss the first requests or come
 * after the page's own code.
 */
import { expect, test } from '@playwright/test';
import { button } from './steps.ts';

for (const [lang, dir] of [
  ['ar', 'rtl'],
  ['en', 'ltr'],
]) {
  test(`the page opens in "${lang}" without an error and without asking another server`, async ({ page, baseURL }) => {
    // Four listeners collect into this list, which is compared only once the network is idle. A
    // failure then shows all texts at once.
    const complaints: string[] = [];
    page.on('console', (message) => {
      // The server answers 401 when nobody is signed in.
      const expected = message.location().url.endsWith('/api/bootstrap');
      if (['error', 'warning'].includes(message.type()) && !expected) complaints.push(message.text());
    });
    page.on('pageerror', (error) => complaints.push(error.message));
    page.on('requestfailed', (request) => complaints.push(`failed: ${request.url()}`));
    page.on('request', (request) => {
      const { protocol, origin } = new URL(request.url());
      // Addresses such as `data:` and `blob:` don't reach another server, so only HTTP and HTTPS
      // are compared.
      if (protocol.startsWith('http') && origin !== new URL(baseURL ?? '').origin) complaints.push(`elsewhere: ${request.url()}`);
    });
    await page.addInitScript((chosen) => localStorage.setItem('tarqel.v2.prefs', JSON.stringify({ lang: chosen })), lang);
    await page.goto('/');
    await expect(page.locator('html')).toHaveAttribute('dir', dir as string);
    await page.waitForLoadState('networkidle');
    expect(complaints).toEqual([]);
  });
}

test('the data of the first screen is requested once, while the code is still loading', async ({ page }) => {
  const asked: string[] = [];
  page.on('request', (request) => request.url().endsWith('/api/bootstrap') && asked.push(request.url()));
  const request = page.waitForRequest('**/api/bootstrap');
  // Holds back the start script until the data has been requested. If that script had to make the
  // request itself, both would wait for each other and the test would time out. The count of one
  // shows that the script doesn't ask again.
  await page.route('**/assets/start-*.js', async (route) => {
    await request;
    await route.continue();
  });
  await page.goto('/');
  await expect(button(page, 'دخول')).toBeVisible();
  expect(asked).toHaveLength(1);
});

test('a session whose sign-out has not reached the server is ended before any data is requested', async ({ page }) => {
  const asked: string[] = [];
  page.on('request', (request) => request.url().includes('/api/') && asked.push(new URL(request.url()).pathname));
  await page.addInitScript(() => localStorage.setItem('tarqel.signedout', '1'));
  await page.goto('/');
  await expect(button(page, 'دخول')).toBeVisible();
  // Only the first two requests and their order matter; later ones are left open.
  expect(asked.slice(0, 2)).toEqual(['/api/auth/logout', '/api/bootstrap']);
});

test('errors are reported to the server without the token of a reset link', async ({ page }) => {
  await page.goto('/#reset=SECRET');
  const report = page.waitForRequest('**/api/client-error');
  await page.evaluate(() => {
    // An error thrown directly would only reject `evaluate`. Thrown from a timer, it is an
    // uncaught error of the page, which is what gets reported.
    setTimeout(() => {
      throw new Error(`broken at ${location.href}`);
    });
  });
  const told = (await report).postData();
  expect(told).toContain('#reset=');
  expect(told).not.toContain('SECRET');
});

test('a partly loaded page shows an error instead of the sign-in', async ({ page }) => {
  await page.route('**/replica.worker*', (route) => route.abort());
  await page.goto('/');
  await expect(page.getByRole('alert')).toHaveText('لم تُحمّل الصفحة كاملة. حاول مرة أخرى');
  // With the worker's file available again, the retry button has to be enough to reach the
  // sign-in.
  await page.unroute('**/replica.worker*');
  await button(page, 'إعادة المحاولة').click();
  await expect(button(page, 'دخول')).toBeVisible();
});
