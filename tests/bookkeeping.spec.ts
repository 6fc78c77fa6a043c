/*
 * Runs a month of bookkeeping with four people at once: an operator, a client and two accountants,
 * each in a browser context of its own against one private server. The operator creates and
 * assigns the accountants, the client sends a document, the first accountant asks about it, and
 * the second processes it after the handover and closes the month. Pages stay open while others
 * act, so the test prompts them to fetch and retries until the change shows. Words typed in one
 * step are what later steps search for.
 */
import { type Browser, expect, type Page, test } from '@playwright/test';
import { ownServer } from './own-server.ts';
import { button } from './steps.ts';

test.skip(!!process.env['BASE_URL'], 'needs the server that the tests have built');

const PASSWORD = 'tarqel2026';

/**
 * A context for each person keeps their sessions apart. The init script runs before the page's own
 * scripts, so the labels are English from the first load. The function returns right after Enter
 * without checking the result; the caller's next locator waits for whatever screen follows.
 */
async function signIn(browser: Browser, url: string, username: string): Promise<Page> {
  const page = await (await browser.newContext()).newPage();
  page.on('pageerror', (error) => console.log(username, error));
  await page.addInitScript(() => localStorage.setItem('tarqel.v2.prefs', JSON.stringify({ lang: 'en' })));
  await page.goto(url);
  await page.getByLabel('Username or email').fill(username);
  await page.getByLabel('Password', { exact: true }).fill(PASSWORD);
  await page.keyboard.press('Enter');
  return page;
}

/** Fetches what others have done at once: by itself the page asks every 15 seconds. */
const catchUp = (page: Page): Promise<unknown> => page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));

/**
 * Matches part of the text and ignores case. A click or a text check needs exactly one such row,
 * so callers pass words that tell the rows apart.
 */
const row = (page: Page, text: string) => page.getByRole('row').filter({ hasText: text });

async function addAccountant(operator: Page, name: string): Promise<void> {
  await button(operator, 'New accountant').click();
  await operator.getByLabel('Full name').fill(name);
  // openClient later signs in with this lower-case form: Noura becomes noura.
  await operator.getByLabel('Username').fill(name.toLowerCase());
  await operator.getByLabel('Email').fill(`${name}@tarqel.example`);
  await operator.getByLabel('Temporary password').fill(PASSWORD);
  await button(operator, 'Create account').click();
  await expect(operator.getByRole('dialog')).toContainText('Accountant sign-in details');
  await button(operator, 'Done').click();
}

async function assign(operator: Page, name: string): Promise<void> {
  await row(operator, 'SUB-0001').click();
  await operator.getByLabel('Assigned accountant').selectOption({ label: name });
  await button(operator, 'Save assignment').click();
  await expect(row(operator, 'SUB-0001')).toContainText(name);
}

/** An accountant's first sign-in, and the client's books. */
async function openClient(browser: Browser, url: string, username: string): Promise<Page> {
  const page = await signIn(browser, url, username);
  // The account still has its temporary password, which this dialog replaces. So the function
  // works once for each accountant: signIn would type the temporary one again.
  const gate = page.getByRole('dialog', { name: 'Choose your own password' });
  await gate.getByLabel('New password').fill(`${PASSWORD}-own`);
  await gate.getByLabel('Confirm password').fill(`${PASSWORD}-own`);
  await page.keyboard.press('Enter');
  await button(page, 'I saved it, continue').click();
  await row(page, 'SUB-0001').click();
  await button(page, 'Open client books').click();
  await expect(page.getByRole('heading', { name: 'Bookkeeping service' })).toBeVisible();
  return page;
}

test('a client and two accountants close a month, while the operator hands the client over', async ({ browser }) => {
  const server = await ownServer();
  try {
    const operator = await signIn(browser, server.url, 'operator');
    await button(operator, 'Subscribers').click();
    await row(operator, 'SUB-0001').click();
    await button(operator, 'Edit subscription').click();
    await operator.getByLabel('Bookkeeping service').selectOption({ label: 'Bookkeeping · Essentials' });
    await button(operator, 'Save').click();
    await button(operator, 'Bookkeeping').click();
    for (const name of ['Noura', 'Sami']) await addAccountant(operator, name);
    await assign(operator, 'Noura');

    const client = await signIn(browser, server.url, 'admin');
    await client.getByRole('link', { name: 'Bookkeeping service' }).click();
    await button(client, 'Send documents').click();
    await client.getByLabel('Description or note').fill('Invoices of our main supplier');
    await button(client, 'Send').click();
    await expect(row(client, 'main supplier')).toContainText('New');

    const noura = await openClient(browser, server.url, 'noura');
    await noura.getByRole('tab', { name: 'Documents' }).click();
    await row(noura, 'main supplier').click();
    await noura.getByLabel('Note or question').fill('Which account was it paid from?');
    await button(noura, 'Ask a question').click();
    await expect(row(noura, 'main supplier')).toContainText('Question from accountant');

    // Each try prompts the page and then waits one second at most, so a prompt that came too early
    // is soon repeated.
    await expect(async () => {
      await catchUp(client);
      await expect(row(client, 'Which account')).toBeVisible({ timeout: 1000 });
    }).toPass();
    await row(client, 'Which account').click();
    // The new text keeps the words "main supplier" and adds "paid in cash", by which Sami finds
    // the row after the handover.
    await client.getByRole('dialog').getByLabel('Description').fill('Invoices of our main supplier, paid in cash');
    await button(client, 'Send reply to accountant').click();

    // Noura is still in the books when the client is given to Sami.
    await assign(operator, 'Sami');
    await expect(async () => {
      await catchUp(noura);
      await expect(noura.getByText('No clients assigned to you yet')).toBeVisible({ timeout: 1000 });
    }).toPass();

    const sami = await openClient(browser, server.url, 'sami');
    await sami.getByRole('tab', { name: 'Documents' }).click();
    await row(sami, 'paid in cash').click();
    await button(sami, 'Mark processed').click();
    await sami.getByRole('tab', { name: 'Monthly close' }).click();
    const steps = sami.locator('.closing').getByRole('button', { name: 'Done' });
    // A step that is done loses its button, so first() then points at the next one. With three
    // steps the expected counts are 2, 1 and 0; waiting for each keeps the next press off a button
    // that is about to go.
    for (let left = await steps.count(); left > 0; left--) {
      await steps.first().click();
      await expect(steps).toHaveCount(left - 1);
    }
    await button(sami, 'Service desk').click();
    await expect(row(sami, 'SUB-0001')).toContainText('100%');

    await expect(async () => {
      await catchUp(client);
      await client.getByRole('tab', { name: 'Monthly close' }).click();
      await expect(client.getByRole('heading', { name: /Close of/ }).locator('..')).toContainText('Closed', { timeout: 1000 });
    }).toPass();
    // Nobody of the operator's people is among the client's users.
    await client.evaluate(() => {
      location.hash = 'users';
    });
    // The check below is a negative one and would pass on a screen that hasn't drawn its users
    // yet, so the heading is awaited first.
    await expect(client.getByRole('heading', { name: 'Users' }).first()).toBeVisible();
    await expect(client.locator('#view')).not.toContainText(/noura|sami/i);
    await operator.reload();
    await button(operator, 'Bookkeeping').click();
    await expect(row(operator, 'SUB-0001')).toContainText('100%');
  } finally {
    await server.end();
  }
});
