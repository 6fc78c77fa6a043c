/*
 * Lets several people work on the same books, each in a browser context with its own storage,
 * session and offline switch, and checks that all of them end with the same data. Each test starts
 * its own server and ends it in a finally block, so it also stops after a failed assertion. A
 * typical conflict takes one page offline, makes competing changes on both, waits until the online
 * page has saved and then reconnects the other. This order decides whose change reaches the server
 * first; the later one is reported in #notice.
 */
import { type Browser, type BrowserContext, expect, type Page, test } from '@playwright/test';
import { Page as BooksPage } from '../server/testing/page.ts';
import { visitor } from '../server/testing/seed.ts';
import { S, type User } from '../src/kernel/state.ts';
import { todayISO } from '../src/ledger/dates.ts';
import type { CompanyData } from '../src/ledger/records.ts';
import { checkBooks } from '../src/ledger/rules/check-books.ts';
import { postStockDoc } from '../src/ledger/stock/stock.ts';
import { ownServer } from './own-server.ts';
import { button } from './steps.ts';

// With BASE_URL set, the whole file is skipped: these tests start a server of their own, and one
// kills and restarts it.
test.skip(!!process.env['BASE_URL'], 'needs the server that the tests have built');

async function signIn(page: Page, url: string, username: string): Promise<void> {
  // The init script runs before the page's own scripts on each load, so the first screen is
  // already in English, the language of the labels sought below.
  await page.addInitScript(() => localStorage.setItem('tarqel.v2.prefs', JSON.stringify({ lang: 'en' })));
  await page.goto(`${url}/#sales`);
  await page.getByLabel('Username or email').fill(username);
  await page.getByLabel('Password', { exact: true }).fill('tarqel2026');
  await page.keyboard.press('Enter');
  await expect(page.getByTitle('Switch company')).toBeVisible({ timeout: 20_000 });
}

/** Issues an invoice with a unique text. */
async function invoice(page: Page, text: string): Promise<void> {
  // Changing the hash doesn't reload the page, so this also works while the context is offline or
  // the server is down.
  await page.evaluate(() => {
    location.hash = 'sales';
  });
  await button(page, 'New invoice').click();
  await page.locator('#s_ct').selectOption({ index: 1 });
  await page.locator('#l_0_desc').fill(text);
  // With tax, 100 becomes 115.00, the amount that the test with two payments expects in the
  // notice.
  await page.locator('#l_0_price').fill('100');
  await button(page, 'Save & issue').click();
  // The number appears once the invoice is issued. Pressing Escape earlier could close the form
  // before that.
  await expect(page.locator('#ov')).toContainText(/INV-\d+/);
  await page.keyboard.press('Escape');
}

/**
 * Posts a receipt of 10 with the text as its memo. The amount field disappears when the voucher is
 * posted, and the function waits for that before it goes on.
 */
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

/** All journal entries that a page shows. */
async function shown(page: Page): Promise<string> {
  await page.evaluate(() => {
    location.hash = 'journal';
  });
  return page.locator('#view .t').first().innerText();
}

// Five rounds run under changing faults: all online; then the third page offline and the second
// without answers; then the server down as well; then the server back with both page faults
// remaining; finally everything repaired. Each round adds one invoice and one receipt per person,
// so 30 texts are made, 15 of them for invoices.
test('three people, a broken network and a killed server end with the same sound books', async ({ browser }) => {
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
    // The three people work at the same time, but each finishes the invoice before the receipt.
    // The text joins person and round, such as 1-3, so it is unique, and it is noted in made after
    // the page has accepted both documents.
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
    // One page is offline; another one's uploads arrive, but the answers are lost.
    await third.context.setOffline(true);
    await second.page.route('**/api/companies/*', async (route) => {
      // The request does reach the server, and its answer is thrown away. The page sees a failure
      // and has to send again what the server may already have. While the server is down the fetch
      // itself fails; the catch lets the handler go on to abort, so that the request doesn't hang.
      await route.fetch().catch(() => {});
      await route.abort();
    });
    await round(2);
    await server.kill();
    await round(3);
    await server.start();
    await round(4);
    await third.context.setOffline(false);
    // Waits for handlers that are still running, so none of them cuts off a request after the
    // repair.
    await second.page.unrouteAll({ behavior: 'wait' });
    await round(5);
    for (const { page } of people) await expect(page.locator('.sync')).toHaveClass('sync ok', { timeout: 20_000 });
    // Polling brings the last documents of the others.
    for (const { page } of people) await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
    // The pages get the last documents at different times, so the whole comparison is repeated
    // until it holds. Half of made are invoices, and the other two pages must show exactly the
    // same journal text as the first.
    await expect(async () => {
      const entries = await shown(first.page);
      expect(entries.match(/Sales invoice/g)).toHaveLength(made.length / 2);
      for (const { page } of [second, third]) expect(await shown(page)).toBe(entries);
    }).toPass({ timeout: 20_000 });
    // The context's request object shares its cookies, so the server answers as it would to the
    // signed-in page.
    const answer = await first.context.request.get(`${server.url}/api/companies/Cdemo01`);
    const { data } = (await answer.json()) as { data: CompanyData };
    expect(checkBooks(data)).toEqual([]);
    const texts = [...data.sales.flatMap((one) => one.lines.map((line) => line.desc)), ...data.vouchers.map((one) => one.memo)];
    // Keeps the texts that don't occur exactly once: zero means a lost document, two means that a
    // repeated upload was booked twice. Documents that were there before don't matter, because the
    // search starts from made.
    expect(made.filter((text) => texts.filter((one) => one === text).length !== 1)).toEqual([]);
    for (const { page } of people) await expect(page.locator('#notice')).toHaveCount(0);
  } finally {
    await server.end();
  }
});

/**
 * Waits until the sync sign has exactly these classes. Called on one page before the other polls
 * or reconnects, it makes sure that the server already has the first page's change.
 */
const saved = (page: Page) => expect(page.locator('.sync')).toHaveClass('sync ok', { timeout: 20_000 });
/** What a page does by itself every few seconds. */
const poll = (page: Page) => page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
const goTo = (page: Page, route: string) =>
  page.evaluate((hash) => {
    location.hash = hash;
  }, route);

/** Two users of the demo company, each in their own browser. */
async function twoPeople(browser: Browser, url: string): Promise<[admin: Page, cfo: Page]> {
  // Two contexts and not two tabs: tabs of one context would share the session, the stored data
  // and the offline state.
  const pages = [await (await browser.newContext()).newPage(), await (await browser.newContext()).newPage()] as const;
  await Promise.all([signIn(pages[0], url, 'admin'), signIn(pages[1], url, 'cfo')]);
  for (const page of pages) await saved(page);
  // The spread makes a mutable copy, since the readonly tuple from “as const” doesn't fit the
  // return type.
  return [...pages];
}

test('of two payments for one invoice the second is cancelled and reported; other changes are saved', async ({ browser }) => {
  // Triples the time limit for a test that starts a server and works in two browsers.
  test.slow();
  const server = await ownServer();
  try {
    const [admin, cfo] = await twoPeople(browser, server.url);
    await invoice(admin, 'paid twice');
    await saved(admin);
    await poll(cfo);
    // Relies on lists that show the latest document first.
    const newest = (page: Page) => page.locator('#view tbody tr').first();
    const no = (await newest(admin).innerText()).match(/INV-\d+/)?.[0] ?? '';
    await expect(newest(cfo)).toContainText(no);

    // Offline, the second page doesn't know the first payment.
    await cfo.context().setOffline(true);
    // Both pages pay the same invoice in full. The second one can do so because it still shows the
    // invoice as open.
    for (const page of [admin, cfo]) {
      await newest(page).click();
      await button(page, 'Record payment').click();
      await button(page, 'Post voucher').click();
      await expect(page.locator('#v_amt')).toHaveCount(0);
      await page.keyboard.press('Escape');
    }
    await saved(admin);
    // Independent of the payment and made after it in the same offline spell. It has to be saved
    // although the receipt before it is refused.
    await invoice(cfo, 'good');
    // Leaves the receipt open that is about to be cancelled; its window has to be gone after the
    // reconnection.
    await goTo(cfo, 'receipts');
    await newest(cfo).click();
    await expect(cfo.locator('#ov')).toContainText(no);
    await cfo.context().setOffline(false);
    // The locator must match a single list item, so the notice names the receipt and not the good
    // invoice as well. The pattern wants a first part without a dot sign, then the amount 115.00
    // and later the number of the invoice paid twice.
    const notice = cfo.locator('#notice');
    // The number of the second receipt is that of the first one by now.
    await expect(notice.getByRole('listitem')).toHaveText(new RegExp(`^[^·]+ · 115\\.00.+${no}`));
    await expect(cfo.locator('#ov')).toHaveCount(0);
    await button(cfo, 'OK').click();
    await saved(cfo);
    await poll(admin);
    for (const page of [admin, cfo]) {
      await goTo(page, 'sales');
      await expect(page.locator('#view tbody tr', { hasText: no })).toContainText('Paid');
      // The first row is now the invoice made offline, on both pages, so it has reached the server
      // and the other user.
      await expect(newest(page)).not.toContainText(no);
    }
  } finally {
    await server.end();
  }
});

test('of two tills that sell the last goods, the second gets its cart back', async ({ browser }) => {
  test.slow();
  const server = await ownServer();
  try {
    // Prepares the goods without a browser: it signs in to the same server, loads the books and
    // changes them through the program's own modules.
    const somebody = visitor({ request: (path, init) => fetch(server.url + path, init) });
    await somebody.signIn({ username: 'admin', password: 'tarqel2026' });
    const books = await new BooksPage(somebody, { id: 'admin', username: 'admin' } as User).load();
    books.work(() => {
      S.items.push({ id: 'CUP', code: 'CUP', ar: 'أكواب', en: 'Cups', type: 'stock', price: 50, active: true });
      const wh = S.warehouses[0]?.id ?? '';
      const ct = S.contacts.find(({ kind }) => kind === 'supplier')?.id ?? '';
      // Receives exactly one cup, so the first sale uses up the stock.
      postStockDoc({ kind: 'grn', date: todayISO(), wh, ct, memo: '', lines: [{ item: 'CUP', qty: 1, cost: 30 }] });
    });
    // The upload has to be accepted before the two people sign in, because the second till goes
    // offline and must already know the item.
    expect(await books.send()).toEqual([200]);

    const [first, second] = await twoPeople(browser, server.url);
    // The till's code is loaded when it is opened.
    for (const till of [first, second]) {
      await goTo(till, 'pos');
      await expect(till.locator('#posq')).toBeVisible();
    }
    await second.context().setOffline(true);
    // Both sales succeed on the screen: the offline till still counts one cup in stock.
    for (const till of [first, second]) {
      await till.locator('#posq').fill('CUP');
      await till.keyboard.press('Enter');
      await till.keyboard.press('F9');
      await expect(till.locator('#ov')).toContainText('Sale completed');
    }
    // The first sale has to be on the server before the second till reconnects; otherwise it would
    // be open which of the two is refused.
    await saved(first);
    await second.context().setOffline(false);
    await expect(second.locator('#notice')).toContainText('The server rejected the change');
    await expect(second.locator('#notice')).toContainText('Cups × 1');
    await expect(second.locator('#ov')).toHaveCount(0);
    await button(second, 'OK').click();
    // The cashier can go on at once: the refused sale is a cart again, and the cursor is back in
    // the search field.
    await expect(second.locator('#postk li')).toContainText('Cups');
    await expect(second.locator('#posq')).toBeFocused();
    await expect(first.locator('#ov')).toContainText('Sale completed');
  } finally {
    await server.end();
  }
});

test('a company created or started over by another user opens with its current books', async ({ browser }) => {
  test.slow();
  const server = await ownServer();
  try {
    const [admin, cfo] = await twoPeople(browser, server.url);
    await goTo(admin, 'companies');
    await button(admin, 'New company').click();
    await admin.getByLabel('Company name (Arabic)').fill('رواق عُمان');
    await button(admin, 'Create company').click();
    await saved(admin);
    // Ends when the button shows the new name, so that the next steps don't work on the company
    // left behind.
    const switchTo = async (page: Page, name: string) => {
      await page.getByTitle('Switch company').click();
      await page.getByRole('dialog').getByRole('button', { name }).click();
      await expect(page.getByTitle('Switch company')).toContainText(name);
    };
    await switchTo(admin, 'رواق عُمان');
    await goTo(admin, 'projects');
    await button(admin, 'New project').click();
    await admin.getByLabel('Project name (Arabic)').fill('أول مشروع');
    await button(admin, 'Save').click();
    await saved(admin);

    // The second page knows the company only by name. With two companies, the button shows that one can switch.
    await poll(cfo);
    await expect(cfo.getByTitle('Switch company').locator('svg')).toBeVisible();
    await switchTo(cfo, 'رواق عُمان');
    await goTo(cfo, 'projects');
    await expect(cfo.locator('#view')).toContainText('أول مشروع');
    // Nothing may be waiting to be sent here, so that what is lost later comes from the offline
    // steps alone.
    await saved(cfo);

    // Changes to books that were started over in the meantime aren't merged into the new ones.
    await cfo.context().setOffline(true);
    // Leaves two things behind for the reconnection: a project saved offline but not sent, and a
    // second form that is still open. Each has its own notice below, first the closed window and
    // then the lost project.
    await button(cfo, 'New project').click();
    await cfo.getByLabel('Project name (Arabic)').fill('ثاني مشروع');
    await button(cfo, 'Save').click();
    await button(cfo, 'All projects').click();
    await button(cfo, 'New project').click();
    await goTo(admin, 'setup');
    await button(admin, 'Data & backup').click();
    await button(admin, 'Start new company').click();
    await button(admin, 'Yes, continue').click();
    // The new books must be on the server before the second page comes back with its change to the
    // old ones.
    await saved(admin);
    await cfo.context().setOffline(false);
    await expect(cfo.locator('#notice')).toContainText('The open window was closed');
    await button(cfo, 'OK').click();
    await expect(cfo.locator('#notice').getByRole('listitem')).toContainText('ثاني مشروع');
    await button(cfo, 'OK').click();
    // Neither the old project nor the one made offline is left.
    await expect(cfo.locator('#view tbody tr')).toHaveCount(0);
    await saved(cfo);
    await poll(admin);
    await goTo(admin, 'projects');
    await expect(admin.locator('#view')).not.toContainText('أول مشروع');
  } finally {
    await server.end();
  }
});

test('tasks that two people add to one project both stay; of the hours they enter for the same day the first stay', async ({
  browser,
}) => {
  test.slow();
  const server = await ownServer();
  try {
    const people = await twoPeople(browser, server.url);
    const [admin, cfo] = people;
    for (const page of people) {
      await goTo(page, 'projects');
      await page.getByRole('row', { name: /P-002/ }).click();
      await page.getByRole('tab', { name: 'Tasks & schedule' }).click();
    }
    await cfo.context().setOffline(true);
    // The second person adds the task without knowing the other one. Since Piles is saved first,
    // both pages have to show it before Roof; the s flag lets the pattern run across line breaks.
    for (const [page, name] of [[admin, 'Piles'] as const, [cfo, 'Roof'] as const]) {
      await button(page, 'New task').click();
      await page.getByLabel('Task name').fill(name);
      await button(page, 'Save').click();
    }
    await saved(admin);
    await cfo.context().setOffline(false);
    await saved(cfo);
    await poll(admin);
    for (const page of people) await expect(page.locator('.tasks')).toContainText(/Piles.*Roof/s);

    const monday = (page: Page) => page.getByLabel(/^Mon .*P-002/);
    for (const page of people) await goTo(page, 'timesheets');
    // First means first on the server, not first typed: the 4 is entered earlier but offline, the
    // 3 is saved in the meantime, and so both pages end with 3.
    await cfo.context().setOffline(true);
    await monday(cfo).pressSequentially('4');
    // The total shows that the page has taken the 4 before the colleague's entry follows.
    await expect(cfo.locator('tfoot').first()).toContainText('4.0');
    await monday(admin).pressSequentially('3');
    await saved(admin);
    await cfo.context().setOffline(false);
    await expect(cfo.locator('#notice')).toContainText("This employee's hours on the same project");
    await button(cfo, 'OK').click();
    await saved(cfo);
    await poll(admin);
    for (const page of people) await expect(monday(page)).toHaveValue('3');
  } finally {
    await server.end();
  }
});

test('before a payroll is posted, it names the salary that a colleague has changed while the draft was open', async ({
  browser,
}) => {
  test.slow();
  const server = await ownServer();
  try {
    const [admin, cfo] = await twoPeople(browser, server.url);
    await goTo(admin, 'payroll');
    await button(admin, 'Prepare payroll').click();
    // The draft has to exist before the salary changes, or it would be prepared with the new
    // amount.
    await expect(button(admin, 'Approve & post')).toBeVisible();
    await goTo(cfo, 'employees');
    await cfo.locator('#view tbody tr').first().click();
    await button(cfo, 'Edit details').click();
    await cfo.getByLabel('Basic salary').fill('20000');
    await button(cfo, 'Save').click();
    // Posting is tried once the server has the new salary. The draft still holds the old one, so a
    // message naming the employee has to appear.
    await saved(cfo);
    await button(admin, 'Approve & post').click();
    await expect(admin.locator('#ov')).toContainText('has changed since the payroll was prepared: Faisal Alkhunaini');
  } finally {
    await server.end();
  }
});

test('an invoice that was printed offline under a number that a colleague has issued is named with its new number', async ({
  browser,
}) => {
  test.slow();
  const server = await ownServer();
  try {
    const [admin, cfo] = await twoPeople(browser, server.url);
    // Saves the newest invoice as a PDF. The wait for the download begins before the clicks, and
    // Escape closes the invoice for the next step.
    const savePdf = async () => {
      const download = cfo.waitForEvent('download');
      await cfo.locator('#view tbody tr').first().click();
      await button(cfo, 'PDF').click();
      await download;
      await cfo.keyboard.press('Escape');
    };
    // The code that lays out pages is loaded on first use.
    await savePdf();
    await cfo.context().setOffline(true);
    // The offline page can't see the colleague's invoice, so both give out the same next number,
    // and the PDF that follows carries it.
    for (const page of [admin, cfo]) await invoice(page, 'same number');
    await savePdf();
    // The colleague's invoice arrives first and keeps the number. The other is renumbered on
    // reconnection, and the notice gives the old and the new number because a PDF with the old one
    // exists.
    await saved(admin);
    await cfo.context().setOffline(false);
    await expect(cfo.locator('#notice')).toContainText(/INV-\d+ is now INV-\d+/);
  } finally {
    await server.end();
  }
});
