/*
 * Runs a card collection through two browser contexts: a desk that enters the gateway key, makes
 * the links and posts the money, and a phone-sized customer who pays. The gateway starts first,
 * because the server is given its address. The portal link made at the desk carries the phone to
 * the statement. After the payment the desk posts it, and the reloaded statement has to show the
 * invoice as settled.
 */
import { expect, test } from '@playwright/test';
import { startGateway } from '../server/testing/stand-in-gateway.ts';
import { ownServer } from './own-server.ts';
import { button, signIn } from './steps.ts';

// The test starts its own server, so it is skipped when a run points at another one through
// BASE_URL. An unset or empty variable lets it run.
test.skip(!!process.env['BASE_URL'], 'needs the server that the tests have built');

const PAYMENT_PAGES = 'https://pay.example';

test('a customer pays an invoice from the statement page, and the payment is posted', async ({ browser }) => {
  test.slow();
  const gateway = await startGateway({ pages: PAYMENT_PAGES });
  const server = await ownServer({ gateway: gateway.url });
  try {
    const desk = await (await browser.newContext()).newPage();
    await desk.goto(`${server.url}/#setup`);
    await signIn(desk, 'admin', 'tarqel2026');
    await button(desk, 'EN').click();
    await button(desk, 'Payments & messages').click();
    // A wrong key is named before anybody has typed a password.
    await desk.getByLabel('Secret key').fill('sk_test');
    await button(desk, 'Save').click();
    await expect(desk.getByRole('alert')).toContainText('The secret key is not valid');
    await desk.getByLabel('Secret key').fill('sk_test_0123456789abcdef');
    await button(desk, 'Save').click();
    await desk.getByLabel('Password', { exact: true }).fill('tarqel2026');
    await button(desk, 'Continue').click();
    await expect(desk.getByText('test mode')).toBeVisible();

    await desk.evaluate(() => {
      location.hash = 'sales';
    });
    await desk.locator('tr', { hasText: 'INV-00016' }).click();
    await button(desk, 'Payment link').click();
    await expect(desk.getByLabel('Link', { exact: true })).toHaveValue(/^https:\/\/pay\.example/);
    await desk.keyboard.press('Escape');
    await desk.evaluate(() => {
      location.hash = 'customers';
    });
    await desk.locator('tr', { hasText: 'C-001' }).click();
    await button(desk, 'Customer portal').click();
    // The server that the test has started on a free port knows itself by port 0.
    const { pathname, hash } = new URL(await desk.getByLabel('Link', { exact: true }).inputValue());
    await desk.keyboard.press('Escape');

    const phone = await browser.newContext({ viewport: { width: 390, height: 844 } });
    // Requests for the payment host are fetched from the local gateway under the same path, while
    // the browser keeps the public address. The route sits on the context, so it also covers the
    // page that the payment link opens.
    await phone.route(`${PAYMENT_PAGES}/**`, async (route) => {
      const url = route.request().url().replace(PAYMENT_PAGES, gateway.url);
      await route.fulfill({ response: await route.fetch({ url }) });
    });
    const statement = await phone.newPage();
    await statement.goto(server.url + pathname + hash);
    await button(statement, 'EN').click();
    await expect(statement.getByRole('row', { name: 'INV-00016' })).toContainText('21,750.00');
    // Waiting starts before the click; a page opened earlier than the listener would be missed.
    const opened = phone.waitForEvent('page');
    await statement.getByRole('link', { name: 'Pay now' }).click();
    const payment = await opened;
    await payment.getByRole('button', { name: 'Pay' }).click();
    await expect(payment.getByText('paid')).toBeVisible();

    await desk.evaluate(() => {
      location.hash = 'sales';
    });
    await button(desk, 'Check payments').click();
    await expect(desk.getByRole('dialog')).toContainText('21,750.00');
    await button(desk, /^Post collections/).click();
    await expect(desk.getByText('Posted 1')).toBeVisible();
    // The save is awaited so that the phone does not reload ahead of it.
    await expect(desk.getByText('Saved to cloud')).toBeVisible();

    await statement.reload();
    // Matched in Arabic, as the EN choice is not expected to outlast the reload.
    await expect(statement.getByText('لا توجد مبالغ مستحقة. شكراً لكم.')).toBeVisible();
    await expect(statement.getByRole('row', { name: 'INV-00016' })).toContainText('مسددة');
  } finally {
    await server.end();
    gateway.close();
  }
});
