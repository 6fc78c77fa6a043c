/*
 * Takes a photo from the upload through a failed and a repeated reading to an approved bill. Each
 * test gets a model and a server of its own, and isBroken decides whether the model fails or
 * returns INVOICE. Two users work on the same server, so the later approval of the same photo has
 * to end in a conflict and not in a second bill.
 */
import { expect, type Page, test } from '@playwright/test';
import { says, startStandIn } from '../server/testing/stand-in-model.ts';
import { ownServer } from './own-server.ts';
import { button, signIn } from './steps.ts';

/** The document reader with a server and a model. */

test.skip(!!process.env['BASE_URL'], 'needs the server that the tests have built');

/**
 * The amounts agree, 4 × 50 = 200 and 30 of tax make 230, so the check of the lines passes. The
 * tags in the description have to come out as plain text.
 */
const INVOICE = {
  direction: 'purchase',
  seller_name: 'Rukn Tools',
  seller_vat: '311904562800003',
  invoice_no: 'RT-4471',
  date: new Date().toISOString().slice(0, 10),
  subtotal: 200,
  vat_amount: 30,
  total: 230,
  lines: [{ desc: '<b>Gas valve</b>', qty: 4, unit_price: 50 }],
  confidence: 0.9,
};

let model: Awaited<ReturnType<typeof startStandIn>>;
let server: Awaited<ReturnType<typeof ownServer>>;
let isBroken = true;
test.beforeEach(async () => {
  isBroken = true;
  // The flag is read at each request, so the test can repair the model while the server runs. The
  // model starts first because the server needs its address.
  model = await startStandIn(() => (isBroken ? [500, 'down'] : says(INVOICE)));
  server = await ownServer({ ai: model.url });
});
test.afterEach(async () => {
  await server.end();
  model.close();
});

async function enter(page: Page, username: string): Promise<void> {
  await page.goto(`${server.url}/#aidocs`);
  await signIn(page, username, 'tarqel2026');
  await page.getByRole('button', { name: 'EN' }).click();
}

const row = (page: Page) => page.getByRole('row', { name: 'valve.png' });

test('a photo that is read at the second try becomes one bill, though two people make it', async ({ page, browser }) => {
  test.slow();
  await enter(page, 'admin');
  await page.locator('#ai_files').setInputFiles({ name: 'valve.png', mimeType: 'image/png', buffer: Buffer.from('photo') });
  await expect(row(page)).toContainText('The server is busy');
  // A failed reading mustn't disturb the saving of the photo.
  await expect(page.locator('#sync')).toHaveClass('sync ok');
  isBroken = false;
  await row(page).click();
  await button(page, 'Read with AI').click();
  const review = page.getByRole('dialog', { name: 'valve.png' });
  await expect(review.getByLabel('Description')).toHaveValue('<b>Gas valve</b>');
  await expect(review.getByLabel('Checks')).toContainText('Lines match the document total');
  await expect(page.locator('#sync')).toHaveClass('sync ok');

  const colleague = await (await browser.newContext()).newPage();
  await enter(colleague, 'cfo');
  // The colleague opens the photo before the bill exists, so this page doesn't know of it when it
  // approves.
  await row(colleague).click();
  await button(page, 'Create & approve bill').click();
  await expect(page.getByRole('dialog')).toContainText('RT-4471');
  await expect(page.getByRole('dialog')).toContainText('valve.png');
  // The first bill has to be stored before the colleague tries, or either of them could win.
  await expect(page.locator('#sync')).toHaveClass('sync ok');
  await button(colleague, 'Create & approve bill').click();
  const conflict = colleague.getByRole('dialog', { name: 'Save conflict' });
  await expect(conflict).toContainText('Rukn Tools · 230.00');
  await conflict.getByRole('button', { name: 'OK' }).click();
  await colleague.keyboard.press('Escape');
  await colleague.getByRole('button', { name: 'Created' }).click();
  await expect(row(colleague)).toContainText('BIL-');
  await colleague.goto(`${server.url}/#bills`);
  await expect(colleague.getByRole('row', { name: 'Rukn Tools' })).toHaveCount(1);
});
