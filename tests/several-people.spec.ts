import { type BrowserContext, expect, type Page, test } from '@playwright/test';
import { dupNumbers } from '../src/cloud/numbers.rules.ts';
import { checkBooks } from '../src/ledger/check-books.ts';
import type { CompanyData } from '../src/ledger/records.ts';
import { ownServer } from './own-server.ts';
import { button } from './steps.ts';

test.skip(!!process.env['BASE_URL'], 'needs the server that the tests have built');

async function signIn(page: Page, url: string, username: string): Promise<void> {
  await page.addInitScript(() => localStorage.setItem('tarqel.v2.prefs', JSON.stringify({ lang: 'en' })));
  await page.goto(`${url}/#sales`);
  await page.getByLabel('Username or email').fill(username);
  await page.getByLabel('Password', { exact: true }).fill('tarqel2026');
  await page.keyboard.press('Enter');
  await expect(page.getByTitle('Switch company')).toBeVisible();
}

/** Issues an invoice that can be told from all others by its text. */
async function invoice(page: Page, text: string): Promise<void> {
  await page.evaluate(() => {
    location.hash = 'sales';
  });
  await button(page, 'New invoice').click();
  await page.locator('#s_ct').selectOption({ index: 1 });
  await page.locator('#l_0_desc').fill(text);
  await page.locator('#l_0_price').fill('100');
  await button(page, 'Save & issue').click();
  await expect(page.locator('#ov')).toContainText(/INV-\d+/);
  await page.keyboard.press('Escape');
}

async function receipt(page: Page, text: string): Promise<void> {
  await page.evaluate(() => {
    location.hash = 'receipts';
  });
  await button(page, 'New receipt').click();
  await page.locator('#v_ct').selectOption({ index: 1 });
  await page.locator('#v_amt').fill('10');
  await page.locator('#v_memo').fill(text);
  await button(page, 'Post voucher').click();
  await expect(page.locator('#v_amt')).toHaveCount(0);
  await page.keyboard.press('Escape');
}

/** What a page shows of the books: every entry there is. */
async function shown(page: Page): Promise<string> {
  await page.evaluate(() => {
    location.hash = 'journal';
  });
  return page.locator('#view .t').first().innerText();
}

test('three people, a broken network and a killed server end with the same sound books', async ({ browser }) => {
  test.setTimeout(120_000);
  const server = await ownServer();
  const people: { context: BrowserContext; page: Page }[] = [];
  try {
    for (const username of ['admin', 'cfo', 'accountant']) {
      const context = await browser.newContext();
      const page = await context.newPage();
      page.on('pageerror', (error) => console.log(username, error));
      await signIn(page, server.url, username);
      people.push({ context, page });
    }
    const made: string[] = [];
    const round = (n: number) =>
      Promise.all(
        people.map(async ({ page }, who) => {
          const text = `${who}-${n}`;
          await invoice(page, `invoice ${text}`);
          await receipt(page, `receipt ${text}`);
          made.push(`invoice ${text}`, `receipt ${text}`);
        }),
      );
    const [first, second, third] = people as [(typeof people)[0], (typeof people)[0], (typeof people)[0]];
    await round(1);
    // One is cut off; of another the server takes what is sent, but the answers get lost.
    await third.context.setOffline(true);
    await second.page.route('**/api/companies/*', async (route) => {
      await route.fetch().catch(() => {});
      await route.abort();
    });
    await round(2);
    await server.kill();
    await round(3);
    await server.start();
    await round(4);
    await third.context.setOffline(false);
    await second.page.unrouteAll({ behavior: 'wait' });
    await round(5);
    for (const { page } of people) await expect(page.locator('.sync')).toHaveClass('sync ok', { timeout: 20_000 });
    // What a page does by itself every few seconds brings the others' last documents.
    for (const { page } of people) await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
    await expect(async () => {
      const entries = await shown(first.page);
      expect(entries.match(/Sales invoice/g)).toHaveLength(made.length / 2);
      for (const { page } of [second, third]) expect(await shown(page)).toBe(entries);
    }).toPass({ timeout: 20_000 });
    const answer = await first.context.request.get(`${server.url}/api/companies/Cdemo01`);
    const { data } = (await answer.json()) as { data: CompanyData };
    expect([checkBooks(data), dupNumbers(data)]).toEqual([[], null]);
    const texts = [...data.sales.flatMap((one) => one.lines.map((line) => line.desc)), ...data.vouchers.map((one) => one.memo)];
    expect(made.filter((text) => texts.filter((one) => one === text).length !== 1)).toEqual([]);
    for (const { page } of people) await expect(page.locator('#notice')).toHaveCount(0);
  } finally {
    await server.end();
  }
});
