/*
 * Plays the operator's work in the console, from creating the owner's account to deleting a
 * subscriber. One long scenario, `firstDay`, runs against both editions and differs only where
 * their forms do; the server edition gets an empty server of its own, because the first-run form
 * has to appear. Further tests cover the order of the recovery code and two-step verification, and
 * two tabs that work on the same browser storage.
 */
import { expect, type Page, test } from '@playwright/test';
import { openBooks } from './books.ts';
import { ownServer } from './own-server.ts';
import { button, signIn } from './steps.ts';

/** The operator's console in both editions, from the first run on. */

async function firstRun(page: Page, address: string): Promise<void> {
  await page.goto(address);
  await page.getByLabel('الاسم', { exact: true }).fill('سلمان الراشد');
  await page.getByLabel('اسم المستخدم').fill('salman');
  await page.getByLabel('البريد الإلكتروني').fill('salman@tarqel.example');
  await page.getByLabel('كلمة المرور', { exact: true }).fill('salman-2026');
  await page.getByLabel('تأكيد كلمة المرور').fill('salman-2026');
  await button(page, 'إنشاء حساب المالك').click();
}

/**
 * Expects an edition without any account. It leaves the page at the sign-in form, with the
 * subscriber deleted and the owner still able to sign in as `salman` with `salman-2026`; the
 * server test goes on from there.
 */
async function firstDay(page: Page, address: string): Promise<void> {
  test.slow();
  const message = page.locator('#toast');
  // A locator searches the page anew at each use, so this one serves for the whole scenario,
  // across reloads and for the count after the double press.
  const subscriber = page.getByRole('row', { name: 'مسقط للتجارة' });
  await firstRun(page, address);
  await button(page, 'حفظته، متابعة').click();

  const subscribers = button(page, 'المشتركون');
  await subscribers.click();
  await button(page, 'مشترك جديد').click();
  await page.getByLabel('اسم الشركة').fill('مسقط للتجارة');
  await page.getByLabel('الدولة').selectOption('OM');
  await page.getByLabel('الاسم *', { exact: true }).fill('هند الشهري');
  await page.getByLabel('البريد الإلكتروني').fill('hind@muscat.example');
  // The owner is already called `salman`. The refusal shows that names are compared without regard
  // to case, and across the operator and the subscribers' users.
  await page.getByLabel('اسم المستخدم').fill('Salman');
  await button(page, 'إنشاء المشترك').click();
  await expect(page.getByRole('alert')).toHaveText('اسم المستخدم مستخدم من قبل على المنصة');
  await page.getByLabel('اسم المستخدم').fill('Hind');
  // A double press creates only one subscriber.
  await button(page, 'إنشاء المشترك').dblclick();
  await button(page, 'نسخ البيانات').click();
  await expect(message).toHaveText('تم النسخ');
  const details = await page.evaluate(() => navigator.clipboard.readText());
  // The temporary password is taken from the copied text: the pattern captures what follows its
  // label up to the next white space. The next line shows that `Hind` has become `hind`.
  const password = /كلمة المرور المؤقتة: (\S+)/.exec(details)?.[1] ?? '';
  expect(details).toContain('اسم المستخدم: hind\n');
  await button(page, 'تم').click();
  await expect(subscriber).toHaveCount(1);
  await expect(subscriber).toContainText('SUB-0001');

  // The subscriber's administrator sets a password and gets the books for the country.
  await button(page, 'خروج').click();
  await signIn(page, 'hind', password);
  const isLocal = address.endsWith('.html');
  if (isLocal) await page.getByLabel('كلمة المرور الحالية').fill(password);
  await page.getByLabel('كلمة المرور الجديدة').fill('hind-2026');
  await page.getByLabel('تأكيد').fill('hind-2026');
  await button(page, 'حفظ').click();
  await expect(message).toHaveText('تم تغيير كلمة المرور');
  await button(page, 'حفظته، متابعة').click();
  await page.evaluate(() => {
    location.hash = 'setup';
  });
  // The country chosen by the operator, `OM`, has to arrive in the subscriber's own company
  // settings.
  await expect(page.getByLabel('الدولة')).toHaveValue('OM');
  await button(page, 'تسجيل الخروج').click();

  // Support mode survives a reload and can be left.
  await signIn(page, 'salman', 'salman-2026');
  await subscribers.click();
  await subscriber.click();
  await button(page, 'دخول كدعم فني').click();
  await expect(page.getByTitle('تبديل الشركة')).toContainText('مسقط للتجارة');
  await page.reload();
  await button(page, 'عودة للمنصة').click();
  await subscribers.click();

  await subscriber.click();
  await button(page, 'تعديل الاشتراك').click();
  // Arabic digits are accepted: `٤٥٠` is shown as 450 below. The label and the amount stand
  // together there without a space, since the text of neighbouring elements is joined.
  await page.getByLabel('الاشتراك الشهري').fill('٤٥٠');
  await button(page, 'حفظ').click();
  await expect(message).toHaveText('تم حفظ الاشتراك');
  await subscriber.click();
  await expect(page.getByRole('dialog')).toContainText('الاشتراك الشهري450');

  await button(page, 'حذف المشترك').click();
  // Types without choosing a field, so the dialog has to put the focus into its confirmation field
  // by itself. The lower-case number is refused, and only the exact `SUB-0001` deletes.
  await page.keyboard.type('sub-0001');
  await page.keyboard.press('Enter');
  await expect(page.getByRole('alert')).toHaveText('رقم الاشتراك غير مطابق');
  await page.locator('#ts_del').fill('SUB-0001');
  await page.keyboard.press('Enter');
  await expect(message).toHaveText('تم حذف المشترك');
  await button(page, 'السجل').click();
  // The log keeps the number and name of a subscriber that no longer exists.
  await expect(page.getByRole('row', { name: 'delete subscriber' })).toContainText('SUB-0001 · مسقط للتجارة');
  // The log names the operator, not the subscriber's user.
  await expect(page.getByRole('row', { name: 'support-exit' })).toContainText('salman');
  // After a reload the list can't come from the page's memory, so the deletion must have been
  // stored.
  await page.reload();
  await subscribers.click();
  await expect(page.getByRole('main')).toContainText('لا يوجد مشتركون بعد');
  await button(page, 'خروج').click();
  await signIn(page, 'hind', 'hind-2026');
  await expect(page.getByRole('alert')).toHaveText('اسم المستخدم أو كلمة المرور غير صحيحة');
  // Deleting has to clear the browser's storage as well: no key that contains `tenant` or
  // `company` may be left. This matters most in the local edition, but is checked in both.
  expect(await page.evaluate(() => Object.keys(localStorage).filter((key) => /tenant|company/.test(key)))).toEqual([]);
}

// Applies to the whole file. `firstDay` needs both rights, as the page writes the new user's
// details to the clipboard and the test reads them back.
test.use({ permissions: ['clipboard-read', 'clipboard-write'] });

test('the operator adds, supports and deletes the first subscriber in the local edition', ({ page }) =>
  firstDay(page, '/local.html'));

test('the operator adds, supports and deletes the first subscriber in the server edition', async ({ page }) => {
  test.skip(!!process.env['BASE_URL'], 'needs the server that the tests have built');
  // Without `people` the server starts empty and offers the first-run form.
  const server = await ownServer({ people: false });
  try {
    await firstDay(page, server.url);
    // Operators change their password and recovery code like other users.
    await signIn(page, 'salman', 'salman-2026');
    await button(page, 'الإعدادات').click();
    await button(page, 'تغيير كلمة المرور').click();
    await page.getByLabel('كلمة المرور الحالية').fill('salman-2026');
    await page.getByLabel('كلمة المرور الجديدة').fill('salman-2027');
    await page.getByLabel('التأكيد').fill('salman-2027');
    await page.keyboard.press('Enter');
    await expect(page.locator('#toast')).toHaveText('تم تغيير كلمة المرور');
    await button(page, 'حفظته، متابعة').click();
    await button(page, 'تغيير كلمة المرور').click();
    await button(page, 'رمز استرداد جديد').click();
    const confirmation = page.getByRole('dialog', { name: 'أدخل كلمة المرور للمتابعة' });
    // The old password is tried first and must be refused, then the new one accepted. This shows
    // that the change has taken effect and that a new recovery code needs the current password.
    await confirmation.getByLabel('كلمة المرور').fill('salman-2026');
    await page.keyboard.press('Enter');
    await expect(confirmation.getByRole('alert')).toHaveText('كلمة المرور الحالية غير صحيحة');
    await confirmation.getByLabel('كلمة المرور').fill('salman-2027');
    await page.keyboard.press('Enter');
    await expect(page.locator('#reccode')).toBeVisible();
    // Escape doesn't close the dialog.
    await page.keyboard.press('Escape');
    await expect(page.getByRole('alert')).toContainText('لن يظهر هذا مرة أخرى');
    await button(page, 'حفظته، متابعة').click();
    await button(page, 'خروج').click();
    await signIn(page, 'salman', 'salman-2027');
    await expect(button(page, 'خروج')).toBeVisible();
  } finally {
    await server.end();
  }
});

test('two-step verification is set up only after the first recovery code has been confirmed', async ({ page }) => {
  test.skip(!!process.env['BASE_URL'], 'needs the server that the tests have built');
  const server = await ownServer({ people: false, twoStep: 'required' });
  try {
    await firstRun(page, server.url);
    await expect(page.locator('#reccode')).toBeVisible();
    // The dialog would open by itself shortly after sign-in.
    await page.waitForTimeout(600);
    // Playwright clicks only a button that can receive the click, so the recovery code must not be
    // covered by then. `#gate` is expected only after this confirmation.
    await button(page, 'حفظته، متابعة').click();
    await expect(page.locator('#gate')).toBeVisible();
  } finally {
    await server.end();
  }
});

test('a subscriber created in another tab survives when an open company saves', async ({ page, context }) => {
  await openBooks(page, 'customers', { lang: 'ar' });
  const operator = await context.newPage();
  // Tabs of one context share `localStorage` but not `sessionStorage`. This makes the second tab
  // the operator's without touching the session of the first, and it runs again on the reload
  // below.
  await operator.addInitScript(() => sessionStorage.setItem('tarqel.session2', '{"k":"owner","id":"O1"}'));
  await operator.goto('/local.html');
  await button(operator, 'المشتركون').click();
  await button(operator, 'مشترك جديد').click();
  await operator.getByLabel('اسم الشركة').fill('مسقط للتجارة');
  await operator.getByLabel('الاسم *', { exact: true }).fill('هند الشهري');
  await operator.getByLabel('اسم المستخدم').fill('hind');
  await operator.getByLabel('البريد الإلكتروني').fill('hind@muscat.example');
  await button(operator, 'إنشاء المشترك').click();
  await button(operator, 'تم').click();
  // The first tab was opened before the subscriber existed, so writing back an old state would
  // lose it. The reload then makes the operator's tab read again what is stored.
  await button(page, 'تسجيل الخروج').click();
  await operator.reload();
  await button(operator, 'المشتركون').click();
  await expect(operator.getByRole('row', { name: 'مسقط للتجارة' })).toHaveCount(1);
});
