/*
 * Signs browsers in to a server of the test's own and disturbs the link between them: cookies
 * vanish, requests fail or are held back, the server stops or gets older data. Most checks follow
 * one path: a change is made on the page, the `#sync` indicator tells whether it has reached the
 * server, and a reload, a second browser or a direct request shows what was really stored. Polls
 * are triggered by hand with `look` where a test can't wait for the next one. The tests share only
 * the helpers below, since each one starts and ends its own server.
 */
import { cpSync, existsSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type Page, test } from '@playwright/test';
import { codeAt } from '../server/sign-in/two-step.ts';
import type { User } from '../src/kernel/state.ts';
import { ownServer } from './own-server.ts';
import { button, signIn, typeText } from './steps.ts';

/** Sessions with the server: expiry, two-step verification, failed uploads and conflicts. */

test.skip(!!process.env['BASE_URL'], 'needs the server that the tests have built');

/**
 * Replaced before each test, as tests stop the server, change its data and even swap its data
 * folder.
 */
let server: Awaited<ReturnType<typeof ownServer>>;
test.beforeEach(async () => {
  server = await ownServer();
});
test.afterEach(() => server.end());

const PASSWORD = 'tarqel2026';
/**
 * A string must match the whole class attribute, so `sync saving` doesn't pass. Called right after
 * a change, this waits for the upload to end.
 */
const saved = (page: Page) => expect(page.locator('#sync')).toHaveClass('sync ok');
/** Triggers the poll for changes that the page also runs every few seconds. */
const look = (page: Page) => page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));

async function enter(page: Page, username: string, route: string): Promise<void> {
  await page.goto(`${server.url}/#${route}`);
  await signIn(page, username, PASSWORD);
  await expect(page.locator('#view')).toBeVisible();
}

/**
 * Exists only while the editor is open, so `edit` also uses its absence as the sign that the
 * editor has closed.
 */
const english = (page: Page) => page.getByLabel('الاسم بالإنجليزية');

/** Changes the English name of a customer in the list. */
async function edit(page: Page, place: number, name: string): Promise<void> {
  // `place` counts from 0: place 0 is C-001 and place 2 is C-003. The helper returns once the
  // editor is closed, which says nothing about the upload, so callers add `saved` when they need
  // it.
  await page.locator('#view tbody tr').nth(place).click();
  await button(page, 'تعديل البيانات').click();
  await english(page).fill(name);
  await button(page, 'حفظ').click();
  await expect(english(page)).toHaveCount(0);
}

test('after a session expires, the open editor stays and only the same account can continue', async ({ page, context }) => {
  await enter(page, 'accountant', 'customers');
  await saved(page);
  await page.locator('#view tbody tr').first().click();
  await button(page, 'تعديل البيانات').click();
  await english(page).fill('First');
  // Another account, with a second step.
  const post = async (path: string, data: object) =>
    (await page.request.post(`${server.url}/api/auth/${path}`, { data, headers: { 'X-Tarqel': '1' } })).json();
  // `page.request` shares its cookies with the page, so this also replaces the accountant's
  // session. That does no harm, because the cookies are cleared before the page is used again.
  await post('login', { login: 'cfo', password: PASSWORD });
  const { secret } = await post('mfa/setup', { password: PASSWORD });
  await post('mfa/enable', { code: codeAt(secret, Date.now()) });
  // Without its cookie the page's next request is refused just as after an expiry.
  await context.clearCookies();
  await look(page);
  const question = page.getByRole('dialog', { name: 'انتهت الجلسة' });
  const answer = async (username: string, password: string) => {
    await question.getByLabel('اسم المستخدم').fill(username);
    await question.getByLabel('كلمة المرور').fill(password);
    await page.keyboard.press('Enter');
  };
  await expect(question.getByLabel('اسم المستخدم')).toHaveValue('accountant');
  await answer('cfo', PASSWORD);
  // The code for the present moment was used up when the second step was enabled, so this takes
  // the one from 30 seconds ahead.
  await page
    .getByRole('dialog', { name: 'التحقق بخطوتين' })
    .getByLabel('الرمز')
    .fill(codeAt(secret, Date.now() + 30_000));
  await page.keyboard.press('Enter');
  // Password and code were both right; the refusal is about the account, as the open editor
  // belongs to the accountant.
  await expect(question.getByRole('alert')).toContainText('بالحساب نفسه');

  // Closed without an answer, the question returns with the next change, which is kept.
  await page.keyboard.press('Escape');
  await button(page, 'حفظ').click();
  await answer('accountant', 'guess');
  await expect(question.getByRole('alert')).toHaveText('اسم المستخدم أو كلمة المرور غير صحيحة');
  // While the change is unsaved, the question returns by itself.
  await page.keyboard.press('Escape');
  await expect(question).toHaveCount(0);
  await expect(page.locator('#sync')).toContainText('تعذر الحفظ: انتهت الجلسة');
  await look(page);
  await answer('accountant', PASSWORD);
  await saved(page);
  // After a reload the name can only come from what was uploaded.
  await page.reload();
  await expect(page.locator('#view')).toContainText('First');
});

test('changes that the server refuses are kept, reported and retried', async ({ page }) => {
  await enter(page, 'cfo', 'customers');
  await saved(page);
  const uploads = '**/api/companies/*';
  const fault = { code: 'internal', error: { ar: 'القرص ممتلئ', en: 'Disk full' } };
  // Only uploads fail. Reading goes on as usual, so polls could still bring in the changes of
  // others.
  await page.route(uploads, (route) =>
    route.request().method() === 'PUT' ? route.fulfill({ status: 500, json: fault }) : route.continue(),
  );
  await edit(page, 1, 'Second');
  await expect(page.locator('#toast')).toHaveText('تعذر الحفظ: القرص ممتلئ');
  await expect(page.locator('#sync')).toHaveText('تعذر الحفظ: القرص ممتلئ');
  // The wait starts before the page is closed, or the question could come and go unnoticed.
  // Dismissing it keeps the page open for the rest of the test.
  const asked = page.waitForEvent('dialog');
  await page.close({ runBeforeUnload: true });
  expect((await asked).type()).toBe('beforeunload');
  await (await asked).dismiss();
  // Changes of other users don't overwrite it.
  const address = `${server.url}/api/companies/Cdemo01`;
  // Requests made this way don't pass through the page's routes, so this upload succeeds while the
  // page's own fail. It changes the first contact, the page the second, so both can survive the
  // merge.
  const { data, version } = await (await page.request.get(address)).json();
  data.contacts[0].en = 'Theirs';
  await page.request.put(address, { data: { data, version, tenant: 'Tdemo01' }, headers: { 'X-Tarqel': '1' } });
  await look(page);
  // Long enough for the page to fetch changes.
  await page.waitForTimeout(600);
  await expect(page.locator('#view')).toContainText('Second');
  await expect(page.locator('#sync')).toHaveText('تعذر الحفظ: القرص ممتلئ');
  await page.unroute(uploads);
  // A poll does nothing while an upload is under way.
  await expect(async () => {
    await look(page);
    // The short limit lets `toPass` trigger another poll soon, in case the last one came during an
    // upload.
    await expect(page.locator('#sync')).toHaveClass('sync ok', { timeout: 1000 });
  }).toPass();
  await page.reload();
  await expect(page.locator('#view')).toContainText('Second');
  await expect(page.locator('#view')).toContainText('Theirs');
});

test('a file that is still being uploaded counts as unsaved', async ({ page }) => {
  await enter(page, 'accountant', 'bills');
  await saved(page);
  // The promise's function runs at once, so `release` is the real one before any request can be
  // held.
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  await page.route('**/api/files/*', async (route) => {
    // Holds the file back for as long as the test needs to see the page in its saving state.
    await released;
    await route.continue();
  });
  await page.locator('#view tbody tr').nth(1).click();
  const file = { name: 'receipt.pdf', mimeType: 'application/pdf', buffer: Buffer.from('%PDF-1.4') };
  await page.locator('[data-attin]').first().setInputFiles(file);
  await expect(page.locator('#sync')).toHaveClass('sync saving');
  const asked = page.waitForEvent('dialog');
  await page.close({ runBeforeUnload: true });
  expect((await asked).type()).toBe('beforeunload');
  await (await asked).dismiss();
  release();
  await saved(page);
});

test('when two users change the same record, the second is told; their other changes are saved', async ({ page, browser }) => {
  test.slow();
  // A page from `browser` has its own cookies, so two users can be signed in at once, and taking
  // it offline doesn't touch the first page.
  const other = await browser.newPage();
  for (const [one, username] of [
    [page, 'cfo'],
    [other, 'accountant'],
  ] as const) {
    await enter(one, username, 'customers');
    await saved(one);
  }
  const notice = other.getByRole('dialog', { name: 'تعارض في الحفظ' });
  const list = other.locator('#view');

  // Without a network, one change after the other.
  await other.context().setOffline(true);
  // Row 2 is changed on both sides and row 3 only here. The first page uploads earlier, so its
  // version of row 2 stands and only row 3 is kept from this one.
  await edit(other, 2, 'Mine');
  await expect(other.locator('#sync')).toContainText('غير متصل');
  await edit(other, 3, 'Kept');
  await edit(page, 2, 'Theirs');
  await saved(page);
  // A statement is left open to show that the notice appears above it and that closing the notice
  // doesn't close it too.
  await other.locator('#view tbody tr').first().click();
  await other.context().setOffline(false);
  await expect(notice).toBeVisible();
  await button(other, 'حسناً').click();
  await expect(other.locator('#ov')).toContainText('كشف الحساب');
  await other.keyboard.press('Escape');
  await expect(list).toContainText('Theirs');
  await expect(list).toContainText('Kept');
  await saved(other);

  // Several steps while an upload is under way.
  let answer = () => {};
  const held = new Promise<void>((go) => {
    answer = go;
  });
  await other.route('**/api/companies/*', async (route) => {
    // Once released, the promise stays resolved, so later requests pass without delay.
    await held;
    await route.continue();
  });
  // Listens before the edit, as the upload may start before `edit` returns.
  const upload = other.waitForRequest((request) => request.method() === 'PUT');
  await edit(other, 1, 'Sent');
  // The upload has left with only `Sent` in it. The three edits that follow must wait for the next
  // one.
  await upload;
  await edit(other, 0, 'Lost');
  await edit(other, 2, 'Lost');
  await edit(other, 3, 'Kept as well');
  await edit(page, 0, 'Theirs too');
  await edit(page, 2, 'Theirs again');
  // The other user's changes must be on the server before the held upload goes on, otherwise there
  // would be no conflict.
  await saved(page);
  answer();
  // An array demands exactly these entries in this order: rows 0 and 2 were changed by both, rows
  // 1 and 3 by one user only.
  await expect(notice.getByRole('listitem')).toHaveText([/C-001/, /C-003/]);
  await button(other, 'حسناً').click();
  await expect(list).toContainText('Sent');
  await expect(list).toContainText('Kept as well');
  await expect(list).toContainText('Theirs again');
  await expect(list).not.toContainText('Lost');
});

test("saving an editor doesn't overwrite another user's change made while it was open", async ({ page, browser }) => {
  await enter(page, 'cfo', 'customers');
  const other = await browser.newPage();
  await enter(other, 'accountant', 'customers');
  await saved(page);
  await page.context().setOffline(true);
  // This waiting change makes the page upload as soon as it is back online, so `saved` further
  // down means that it has also met the other user's newer version.
  await edit(page, 0, 'Waits');
  await page.locator('#view tbody tr').nth(1).click();
  // The editor opens offline and therefore shows the record as it was before the other user's
  // change.
  await button(page, 'تعديل البيانات').click();
  await edit(other, 1, 'Theirs');
  await saved(other);
  await page.context().setOffline(false);
  await saved(page);
  await english(page).fill('Unseen');
  await button(page, 'حفظ').click();
  await expect(page.getByRole('alert')).toContainText('عُدّل هذا السجل من جهاز آخر');
  await page.keyboard.press('Escape');
  await expect(page.locator('#view')).toContainText('Theirs');
  // An editor opened afresh starts from the other user's version, so the same change is now
  // accepted.
  await edit(page, 1, 'Mine');
  await expect(page.locator('#view')).toContainText('Mine');
});

test('a screen that is opened without a network waits for it, like the work on the page', async ({ browser }) => {
  // A service worker could answer requests itself, and they would then escape the routes set on
  // the page.
  const context = await browser.newContext({ serviceWorkers: 'block' });
  const page = await context.newPage();
  await enter(page, 'cfo', 'customers');
  await saved(page);
  // The browser believes that it is online, as on a Wi-Fi without internet.
  await page.route('**', (route) => route.abort());
  await edit(page, 0, 'Waits');
  await page.evaluate(() => {
    // The code of this screen hasn't been loaded yet, so opening it needs the network.
    location.hash = 'feasibility';
  });
  await expect(page.locator('#view')).toContainText('وستظهر الشاشة عند عودة الاتصال');
  // Nothing is clicked from here on: the screen and the waiting change must both go on by
  // themselves.
  await page.unroute('**');
  await expect(page.locator('#view')).toContainText('قيّم أي استثمار');
  await saved(page);
});

test('a change is uploaded as its own user after another one has signed in on a second tab', async ({ page, context }) => {
  await enter(page, 'accountant', 'customers');
  await saved(page);
  // On a slow machine the page would ask for the password before the change.
  await page.route('**/api/versions', (route) => route.abort());
  // Tabs of one context share their cookies, so signing in here also changes the session that the
  // first tab sends.
  const other = await context.newPage();
  await other.goto(server.url);
  await button(other, 'تسجيل الخروج').click();
  await signIn(other, 'cfo', PASSWORD);
  await saved(other);
  await edit(page, 0, 'Mine');
  // Only the password is entered; the question already holds the name of the tab's own user.
  await page.getByRole('dialog', { name: 'انتهت الجلسة' }).getByLabel('كلمة المرور').fill(PASSWORD);
  await page.keyboard.press('Enter');
  await saved(page);
  const { data } = await (await context.request.get(`${server.url}/api/companies/Cdemo01`)).json();
  // The last entry of the trail shows under whose name the change was stored, which must not be
  // the user of the second tab.
  expect(data.audit.at(-1)).toMatchObject({ user: 'accountant', act: 'edit' });
});

test('after the server is restored from an older backup, users are told which work is lost', async ({ page }) => {
  await enter(page, 'cfo', 'customers');
  await saved(page);
  const backup = `${server.data}-backup`;
  // The server is stopped while its folder is copied, so that no file changes halfway.
  await server.kill();
  cpSync(server.data, backup, { recursive: true });
  await server.start();
  // This change reaches the server but not the copy, so it is exactly what the restore loses.
  await edit(page, 0, 'Gone');
  await saved(page);
  await server.kill();
  rmSync(server.data, { recursive: true });
  renameSync(backup, server.data);
  await server.start();
  // The page stayed open all along and still knows the later state, which lets it name the lost
  // record.
  await look(page);
  await expect(page.getByRole('dialog', { name: 'استُعيدت نسخة أقدم' }).getByRole('listitem')).toHaveText(/C-001/);
  await expect(page.locator('#view')).not.toContainText('Gone');
});

test('changes of two users are merged when whole documents are uploaded', async ({ page, browser }) => {
  // Changes the edition in the reply to the sign-in, so it has to be in place before `enter`. The
  // second browser keeps the server's own reply.
  await page.route('**/api/auth/login', async (route) => {
    const response = await route.fetch();
    const reply = await response.json();
    await route.fulfill({ response, json: { ...reply, boot: { ...reply.boot, edition: 'plain' } } });
  });
  // Collects the field names of each upload, in order, to tell a whole document from another form
  // of upload.
  const sent: string[] = [];
  page.on('request', (request) => {
    if (request.method() === 'PUT' && request.url().includes('/api/companies/'))
      sent.push(Object.keys(request.postDataJSON()).join());
  });
  await enter(page, 'cfo', 'customers');
  await saved(page);
  const other = await browser.newPage();
  await enter(other, 'accountant', 'customers');
  await edit(other, 0, 'Theirs');
  await saved(other);
  // This page hasn't asked for news, so its upload starts from a version that the other user has
  // already replaced.
  await edit(page, 1, 'Mine');
  await expect(page.locator('#view')).toContainText('Theirs');
  await saved(page);
  // The set folds repeated uploads into one, so this holds however many there were, provided that
  // all have the same fields.
  expect(new Set(sent)).toEqual(new Set(['version,upload,tenant,books,data']));
  await look(other);
  await expect(other.locator('#view')).toContainText('Mine');
});

test('changes by another operator are shown once the open dialog is closed', async ({ page, browser }) => {
  const other = await browser.newPage();
  for (const one of [page, other]) {
    await one.goto(server.url);
    await signIn(one, 'operator', PASSWORD);
    await button(one, 'المشتركون').click();
    await one.getByRole('row', { name: 'SUB-0001' }).click();
  }
  await button(other, 'تعديل الاشتراك').click();
  await other.getByLabel('اسم الشركة').fill('واحة الخليج');
  await button(other, 'حفظ').click();
  await saved(other);
  // Set up before the poll, and awaited after it, so that a fast answer isn't missed. Only when
  // the news has arrived is the dialog closed, which is what should bring it to the list.
  const news = page.waitForResponse(/\/api\/platform/);
  await look(page);
  await news;
  await page.keyboard.press('Escape');
  await expect(page.getByRole('row', { name: 'واحة الخليج' })).toBeVisible();
});

test('a restored backup replaces the books on the server', async ({ page }) => {
  await enter(page, 'admin', 'customers');
  await saved(page);
  // Serves as the backup: the company's data as stored before the edit below.
  const { data } = await (await page.request.get(`${server.url}/api/companies/Cdemo01`)).json();
  await edit(page, 0, 'After the backup');
  await saved(page);
  await page.evaluate(() => {
    location.hash = 'setup';
  });
  await button(page, 'البيانات والنسخ الاحتياطي').click();
  const file = { name: 'backup.json', mimeType: 'application/json', buffer: Buffer.from(JSON.stringify(data)) };
  await page.getByLabel('ملف النسخة الاحتياطية').setInputFiles(file);
  await button(page, 'استعادة').click();
  await button(page, 'نعم، تابع').click();
  await expect(page.locator('#toast')).toHaveText('تمت الاستعادة إلى الشركة الحالية');
  // The indicator still says `ok` from the edit before, so the upload has to be seen starting
  // before `saved` can prove anything.
  await expect(page.locator('#sync')).toHaveClass('sync saving');
  await saved(page);
  const now = (await (await page.request.get(`${server.url}/api/companies/Cdemo01`)).json()).data;
  expect(now.contacts).toEqual(data.contacts);
  // The trail goes on: it still has the change that the backup lacks.
  const [edited, restored] = ['edit', 'restore'].map((act) => expect.objectContaining({ act }));
  // The books go back but the trail grows: the old entries, then the edit made after the backup,
  // then the restore itself.
  expect(now.audit).toEqual([...data.audit, edited, restored]);
});

test('required two-step verification is set up before anything else', async ({ page, browser }) => {
  test.slow();
  await enter(page, 'admin', 'dash');
  await button(page, 'أمان الحساب').click();
  await page.getByLabel('إلزام كل مستخدمي الشركة').check();
  await expect(page.locator('#toast')).toContainText('إلزامي');

  const gated = await browser.newPage();
  await gated.goto(server.url);
  await signIn(gated, 'hr.officer', PASSWORD);
  const gate = gated.getByRole('dialog', { name: 'فعّل التحقق بخطوتين' });
  // Escape must not get the user past this dialog, which the next step goes on using.
  await gated.keyboard.press('Escape');
  await gate.getByRole('button', { name: 'تفعيل التحقق بخطوتين' }).click();
  await gated.getByLabel('كلمة المرور', { exact: true }).fill(PASSWORD);
  await gated.keyboard.press('Enter');
  // The key is displayed in groups, and `codeAt` needs it without the spaces.
  const key = (await gate.locator('code').innerText()).replaceAll(' ', '');
  await gate.getByLabel('الرمز').fill('000000');
  await gated.keyboard.press('Enter');
  await expect(gate.getByRole('alert')).toHaveText('الرمز غير صحيح');
  // The next code replaces the wrong one.
  await typeText(gated, codeAt(key, Date.now()));
  await gated.keyboard.press('Enter');
  await expect(gate).toHaveCount(0);
  await expect(gated.locator('#view')).toBeVisible();
  await button(gated, 'أمان الحساب').click();
  await expect(gated.locator('#mfabox')).toContainText('ومينفعش يتوقف');
  await gated.keyboard.press('Escape');
  await button(gated, 'تسجيل الخروج').click();
  await signIn(gated, 'hr.officer', PASSWORD);
  // A code is valid only once; the phone's clock may be ahead.
  await gated.getByLabel('الرمز').fill(codeAt(key, Date.now() + 30_000));
  await gated.keyboard.press('Enter');
  await expect(gated.locator('#view')).toBeVisible();
  // The rule also applies to the administrator who set it.
  await look(page);
  await page.locator('#gate').getByRole('button', { name: 'تسجيل الخروج' }).click();
  await expect(page.locator('#lform')).toBeVisible();
});

test('the page opens offline and says so', async ({ page }) => {
  await page.goto(server.url);
  // Until the service worker controls the page, nothing could answer for the stopped server.
  await page.waitForFunction(() => navigator.serviceWorker.controller);
  await server.kill();
  // The added query makes this a new address. With a change of hash alone the browser wouldn't
  // load the page again.
  await page.goto(`${server.url}/?again#sales`);
  await expect(page.getByRole('alert')).toHaveText('تعذر الاتصال بالخادم. تحقق من الإنترنت');
  await server.start();
  await button(page, 'إعادة المحاولة').click();
  await expect(page.locator('#lform')).toBeVisible();
});

test('administrators change their own address with their password, and get a new recovery code', async ({ page }) => {
  await enter(page, 'admin', 'users');
  await saved(page);
  await page.getByRole('row', { name: 'admin@example.com' }).click();
  await page.getByLabel('البريد الإلكتروني').fill('boss@example.com');
  await button(page, 'حفظ').click();
  const confirmation = page.getByRole('dialog', { name: 'أدخل كلمة المرور للمتابعة' });
  await confirmation.getByLabel('كلمة المرور').fill('a-guess-2026');
  await page.keyboard.press('Enter');
  await expect(confirmation.getByRole('alert')).toHaveText('كلمة المرور الحالية غير صحيحة');
  // What was typed is still there after Cancel.
  await confirmation.getByRole('button', { name: 'إلغاء' }).click();
  await expect(page.getByLabel('البريد الإلكتروني')).toHaveValue('boss@example.com');
  await button(page, 'حفظ').click();
  await confirmation.getByLabel('كلمة المرور').fill(PASSWORD);
  await page.keyboard.press('Enter');
  // Three groups of four characters joined by hyphens, in which the digits 0 and 1 don't occur.
  await expect(page.locator('#reccode')).toHaveText(/^[A-Z2-9]{4}(-[A-Z2-9]{4}){2}$/);
  await button(page, 'حفظته، متابعة').click();
  await saved(page);
  // Shows that the new address was stored and that the session still works after the change.
  await page.reload();
  await expect(page.getByRole('row', { name: 'boss@example.com' })).toHaveCount(1);
});

test('a new user chooses a password and gets a recovery code; a forgotten password is reset by code or mailed link', async ({
  page,
  browser,
}) => {
  test.slow();
  await enter(page, 'admin', 'users');
  await saved(page);
  await button(page, 'مستخدم جديد').click();
  await page.getByLabel('الاسم بالعربية').fill('هند الشهري');
  await page.getByLabel('اسم المستخدم').fill('hind');
  // The address belongs to the operator in lower case, so the comparison must ignore case.
  await page.getByLabel('البريد الإلكتروني').fill('OPERATOR@example.com');
  await page.getByLabel('كلمة المرور *').fill('hind-2026');
  await page.getByLabel('الدور').selectOption('محاسب');
  await button(page, 'حفظ').click();
  // Only the server knows the operator's accounts.
  await expect(page.getByRole('alert')).toHaveText('البريد الإلكتروني مرتبط بمستخدم آخر');
  await page.getByLabel('البريد الإلكتروني').fill('hind@example.com');
  await button(page, 'حفظ').click();
  // Only the user gets the recovery code.
  await expect(page.locator('#credbox')).toContainText('hind-2026');
  await expect(page.locator('#credbox .key')).toHaveCount(0);
  await button(page, 'تم').click();
  await expect(page.getByRole('row', { name: 'هند الشهري' })).toHaveCount(1);

  // Changes that aren't uploaded yet aren't shown as saved.
  await page.context().setOffline(true);
  await page.getByRole('row', { name: 'هند الشهري' }).click();
  await page.getByLabel('الدور').selectOption('موظف مبيعات');
  await button(page, 'حفظ').click();
  await expect(page.locator('#sync')).toContainText('غير متصل');
  // Reads the messages once instead of waiting, as the test is about one that must not be there at
  // this moment.
  expect(await page.locator('#toast').allTextContents()).not.toContain('تم حفظ المستخدم');
  // A concurrent change by another administrator to another user is kept.
  const address = `${server.url}/api/tenants/Tdemo01/store`;
  const roles = async () => {
    const { store, version } = await (await page.request.get(address)).json();
    // `of` returns the user inside `store`, not a copy, so a role set on it is part of the store
    // that is sent back.
    return { store, version, of: (name: string) => store.users.find((one: User) => one.username === name) as User };
  };
  const { store, version, of } = await roles();
  of('store').role = 'auditor';
  // Being offline concerns only the browser's page; this request goes out and raises the version
  // before the page can upload.
  await page.request.put(address, { data: { ...store, version }, headers: { 'X-Tarqel': '1' } });
  await page.context().setOffline(false);
  await saved(page);
  const now = await roles();
  // Both changes were made to the same list of users, and each must survive the other.
  expect(['hind', 'store'].map((name) => now.of(name).role)).toEqual(['sales', 'auditor']);

  const hind = await browser.newPage();
  await hind.goto(server.url);
  await signIn(hind, 'hind', 'hind-2026');
  // `way` is the name of the button that continues, either with a recovery code or with a mailed
  // link.
  const forgotten = async (way: string) => {
    await button(hind, 'نسيت كلمة المرور؟').click();
    await hind.getByLabel('البريد الإلكتروني أو اسم المستخدم').fill('hind');
    await button(hind, way).click();
  };
  const choose = async (password: string) => {
    await hind.getByLabel('كلمة المرور الجديدة').fill(password);
    await hind.getByLabel('تأكيد كلمة المرور').fill(password);
    await hind.keyboard.press('Enter');
  };
  // The temporary password, which was just entered, isn't asked for again.
  await choose('first-2026');
  const code = await hind.locator('#reccode').innerText();
  await button(hind, 'حفظته، متابعة').click();
  await button(hind, 'تسجيل الخروج').click();

  await forgotten('لدي رمز استرداد');
  await hind.getByLabel('رمز الاسترداد').fill(code);
  await choose('second-2026');
  // The code just used has been replaced, so the user has to keep the new one.
  await expect(hind.locator('#reccode')).not.toHaveText(code);
  await button(hind, 'حفظته، متابعة').click();
  await expect(hind.getByLabel('اسم المستخدم أو البريد الإلكتروني')).toHaveValue('hind');

  await forgotten('إرسال الرابط');
  await expect(hind.locator('#f_note')).toBeVisible();
  const outbox = join(server.data, 'outbox');
  // The server answers before it has written the mail, and makes the folder for the first one.
  const mailed = () => {
    const mails = (existsSync(outbox) ? readdirSync(outbox) : []).map((name) => readFileSync(join(outbox, name), 'utf8'));
    return /#reset=([\w-]{43})/.exec(mails.join())?.[1];
  };
  await expect.poll(mailed).toBeTruthy();
  await hind.goto(`${server.url}/#reset=${mailed()}`);
  await choose('third-2026');
  await expect(hind.locator('#toast')).toHaveText('تم تعيين كلمة المرور. سجّل الدخول');
  await expect(hind.getByRole('main').getByRole('status')).toContainText('انتهت صلاحية الجلسات المفتوحة ورمز الاسترداد السابق.');
  await expect(hind.locator('#reccode')).toHaveText(/^[A-Z2-9]{4}(-[A-Z2-9]{4}){2}$/);
  // The key must be gone from the address once it has been used.
  expect(hind.url()).toBe(`${server.url}/`);
  await hind.getByLabel('كلمة المرور', { exact: true }).fill('third-2026');
  await hind.keyboard.press('Enter');
  await expect(hind.locator('#nav')).toContainText('المبيعات');
  // The menu follows the role changed earlier, from accountant to sales, so purchases must be
  // missing.
  await expect(hind.locator('#nav')).not.toContainText('المشتريات');

  // A link is valid once; an old one offers to send a new one.
  await hind.goto(`${server.url}/#reset=${mailed()}`);
  await choose('fourth-2026');
  await expect(hind.getByRole('alert')).toContainText('اطلب رابطاً جديداً');
  await button(hind, /العودة لتسجيل الدخول/).click();
  await expect(button(hind, 'نسيت كلمة المرور؟')).toBeVisible();
  expect(hind.url()).toBe(`${server.url}/`);
});
