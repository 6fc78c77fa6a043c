import { expect, type Page, test } from '@playwright/test';
import { callsTools, type StandInReply, says, startStandIn } from '../server/testing/stand-in-model.ts';
import type { PageNames } from '../src/widget/page.ts';
import { ownServer } from './own-server.ts';
import { button, signIn } from './steps.ts';

/** The assistant in the application, with a server and a model that follows a script. */

test.skip(!!process.env['BASE_URL'], 'needs the server that the tests have built');

let script: StandInReply[] = [];
let model: Awaited<ReturnType<typeof startStandIn>>;
let server: Awaited<ReturnType<typeof ownServer>>;
test.beforeAll(async () => {
  // The stars are there to be shown as bold text. The model starts before the server because the
  // server needs its address.
  model = await startStandIn(() => script.shift() ?? says('Done, **really**.'));
  server = await ownServer({ ai: model.url });
});
test.afterAll(async () => {
  await server.end();
  model.close();
});

const panel = (page: Page) => page.getByRole('dialog', { name: 'Zerik chat' });
const seal = (page: Page) => button(page, 'Chat with Zerik, the Tarqel assistant');

async function ask(page: Page, text: string): Promise<void> {
  await panel(page).getByLabel('Your message').fill(text);
  await page.keyboard.press('Enter');
}

test('a change is approved, another one is cancelled by a reload, and the next user sees nothing of it', async ({ page }) => {
  // The screen with the company's details is opened on purpose: the approved change has to appear
  // in its Phone field.
  await page.goto(`${server.url}/#setup`);
  await button(page, 'EN').click();
  await page.getByLabel('Username or email').fill('admin');
  await page.getByLabel('Password', { exact: true }).fill('tarqel2026');
  await page.keyboard.press('Enter');
  await expect(page.locator('#view')).toBeVisible();
  await seal(page).click();

  // Only the call of the tool is scripted. After the approval the model is asked again, finds the
  // list empty and closes with the fixed sentence.
  script = [callsTools(['update_company_info', { field: 'phone', value: '0112223334' }])];
  await ask(page, 'Our phone is 0112223334');
  await expect(panel(page)).toContainText('Zerik asks you to approve:');
  await button(page, 'Yes, do it').click();
  await expect(panel(page).locator('b', { hasText: 'really' })).toBeVisible();
  await expect(page.getByLabel('Phone')).toHaveValue('0112223334');
  await expect(page.locator('#sync')).toHaveClass('sync ok');

  // The second click of a double click falls on the next card, which nobody has read yet.
  script = [callsTools(['update_company_info', { field: 'city', value: 'أبها' }], ['set_lock_date', { date: '2026-01-31' }])];
  await ask(page, 'We are in Abha now');
  await button(page, 'Yes, do it').dblclick();
  await expect(panel(page)).toContainText('Lock periods up to');
  // The lock date is still waiting for an answer here, so the second click has not approved it.
  await button(page, 'No').click();
  await expect(panel(page)).toContainText('Cancelled:');
  // One closing sentence for the phone and one for the city with its refused lock date.
  await expect(panel(page).getByText('Done, really.')).toHaveCount(2);

  script = [callsTools(['set_lock_date', { date: '2026-01-31' }])];
  await ask(page, 'Lock January');
  // The card must be on the screen before the reload, or there would be no open question to
  // cancel.
  await expect(button(page, 'Yes, do it')).toBeVisible();
  await page.reload();
  await seal(page).click();
  await expect(panel(page)).toContainText('Cancelled:');
  await ask(page, 'Never mind');
  // The two earlier answers have survived the reload, and the third belongs to "Never mind". The
  // cancelled question has brought none of its own.
  await expect(panel(page).getByText('Done, really.')).toHaveCount(3);

  await button(page, 'Close').click();
  await button(page, 'Sign out').click();
  await page.getByLabel('Username or email').fill('sales');
  await page.getByLabel('Password', { exact: true }).fill('tarqel2026');
  await page.keyboard.press('Enter');
  await expect(page.locator('#view')).toBeVisible();
  await seal(page).click();
  await expect(panel(page)).toContainText('How do I issue a sales invoice?');
  // The line before waits until the panel has its content; an empty panel would pass this check
  // too early.
  await expect(panel(page)).not.toContainText('January');
});

test('the button rests where it is dragged to, and a double click puts it back', async ({ page }) => {
  await page.goto(server.url);
  const arabic = button(page, 'تحدث مع زرك، مساعد ترقل');
  // It helps with signing in, too.
  await expect(arabic).toBeVisible();
  await signIn(page, 'accountant', 'tarqel2026');
  const before = await arabic.boundingBox();
  await arabic.hover();
  await page.mouse.down();
  // The move is made in steps so that the page sees a drag and not a single jump.
  await page.mouse.move(1000, 200, { steps: 5 });
  await page.mouse.up();
  // Letting go after a drag must not count as a click, which would open the chat.
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await page.reload();
  // The pointer held the button by its middle and let go at 1000, which would leave its left edge
  // below 1000. A greater value shows that it has moved on towards the side, and that the place is
  // kept over a reload.
  await expect.poll(async () => (await arabic.boundingBox())?.x).toBeGreaterThan(1000);
  await arabic.click();
  const chat = page.getByRole('dialog', { name: 'محادثة زرك' });
  expect((await chat.boundingBox())?.y).toBeGreaterThan(200);
  await expect(chat.getByLabel('رسالتك')).toBeFocused();
  await page.keyboard.press('Escape');
  await expect(chat).toBeHidden();
  await arabic.dblclick();
  expect(await arabic.boundingBox()).toEqual(before);
});

test('a greeting goes away with its screen, unless somebody has answered it', async ({ page }) => {
  await page.goto(server.url);
  await signIn(page, 'accountant', 'tarqel2026');
  await button(page, 'EN').click();
  await expect(seal(page)).toBeVisible();
  // The function runs in the page and can't see variables of the test, so the text is handed over
  // as an argument. Without the chat the call does nothing, and the check that follows fails.
  const greet = (text: string) => page.evaluate((greeting) => (globalThis as PageNames).TQ_CHAT?.greet(greeting), text);
  await greet('Your company is ready');
  await expect(panel(page)).toContainText('Your company is ready');
  // Only the part after the # changes, so the application switches screens without loading anew.
  await page.goto(`${server.url}/#import`);
  await expect(panel(page)).toBeHidden();

  await greet('Shall we begin?');
  await ask(page, 'Yes');
  await page.goto(`${server.url}/#customers`);
  await expect(panel(page)).toContainText('Done, really.');
  // The panel looks every 0.8 seconds whether it has to make room.
  await page.waitForTimeout(1000);
  await expect(panel(page)).toBeVisible();
});

test('the model explains a figure, at the second try, and says what to do first before closing', async ({ page }) => {
  await page.goto(server.url);
  await signIn(page, 'cfo', 'tarqel2026');
  await button(page, 'EN').click();
  const dialog = page.getByRole('dialog', { name: 'Why did Net profit change?' });
  await page.locator('.hero').getByRole('button', { name: 'Why?' }).click();
  // The first request fails with status 500, the second gets the answer. The same button has to
  // work again after the error.
  script = [[500, ''], says({ headline: 'Projects earned less', reasons: [], next: 'Call the customers' })];
  await dialog.getByRole('button', { name: 'Explain' }).click();
  await expect(dialog.getByRole('alert')).toHaveText('The server is busy. Try again in a minute');
  await dialog.getByRole('button', { name: 'Explain' }).click();
  await expect(dialog).toContainText('Projects earned less');
  await page.keyboard.press('Escape');

  await page.goto(`${server.url}/#closecheck`);
  // The reply holds only an id and words. The application itself must know that this id leads to
  // the bills, with the drafts selected.
  script = [says({ summary: 'Drafts first.', priorities: [{ id: 'dr-b', why: 'Costs are missing', action: 'Approve it' }] })];
  await button(page, 'Prioritise').click();
  await page.getByRole('listitem').filter({ hasText: 'Costs are missing' }).getByRole('button').click();
  await expect(page.getByRole('heading', { name: 'Supplier bills' })).toBeVisible();
  await expect(button(page, 'Drafts')).toHaveAttribute('aria-pressed', 'true');
});
