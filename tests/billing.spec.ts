/*
 * Plays two operators, each signed in from a browser context of its own, against one private
 * server, and lets them collide over the same records. Twice both open a form before either saves
 * a different field, and both changes must survive; twice both press the same button together, and
 * exactly one of them must be stopped for a second decision. The later steps build on the earlier
 * ones: the sales total, the list of invoices and the name of the PDF follow from the two invoices
 * issued first.
 */
import { expect, type Page, test } from '@playwright/test';
import { ownServer } from './own-server.ts';
import { button, signIn } from './steps.ts';

/** The operator bills its subscribers, and its own books follow. */

const PASSWORD = 'tarqel2026';
const message = (page: Page) => page.locator('#toast');

/**
 * Stops before the form is sent, so that both operators can hold a filled form for the same term
 * before either issues it.
 */
async function fillInvoice(page: Page, price: string): Promise<void> {
  await button(page, 'المشتركون').click();
  await page.getByRole('row', { name: 'SUB-0001' }).click();
  await button(page, 'فوترة / تجديد').click();
  await page.getByLabel('السعر الشهري').fill(price);
  await page.getByLabel('تم استلام المبلغ الآن').check();
}

test('two operators bill at the same moment; the term is billed once, and the books have them once', async ({
  page,
  browser,
}) => {
  test.skip(!!process.env['BASE_URL'], 'needs the server that the tests have built');
  test.slow();
  const server = await ownServer();
  try {
    const other = await browser.newPage();
    await page.goto(server.url);
    await signIn(page, 'operator', PASSWORD);
    await button(page, 'إنشاء حسابات شركتي').click();
    await expect(message(page)).toContainText('أُنشئت حسابات شركتك');
    await other.goto(server.url);
    await signIn(other, 'operator', PASSWORD);

    // Each of them changes another field of the seller, on the panel as it was before.
    const panels = [page, other];
    // Both panels are opened before the first save, so the second operator saves from values that
    // lack the new billing e-mail.
    for (const one of panels) await button(one, 'الفوترة والدفاتر').click();
    await page.getByLabel('بريد الفواتير').fill('billing@tarqel.example');
    await other.getByLabel('العنوان', { exact: true }).fill('طريق الملك فهد');
    for (const one of panels) {
      await button(one, 'حفظ').click();
      await expect(message(one)).toHaveText('تم الحفظ');
    }
    await expect(other.getByLabel('بريد الفواتير')).toHaveValue('billing@tarqel.example');

    await fillInvoice(page, '100');
    await fillInvoice(other, '200');
    await Promise.all([page, other].map((one) => button(one, 'إصدار الفاتورة').click()));
    // The second invoice for the same term is refused. Its operator makes it one for extra services.
    const isRefused = (one: Page) => one.getByText('تغطي الاشتراك').isVisible();
    // isVisible answers at once without waiting, so the poll repeats the question until exactly
    // one page shows the refusal. Which one it is depends on whose request wins.
    await expect.poll(async () => (await Promise.all([page, other].map(isRefused))).filter(Boolean)).toHaveLength(1);
    const refused = (await isRefused(page)) ? page : other;
    await refused.getByLabel('نوع الفاتورة').selectOption('extra');
    await button(refused, 'إصدار الفاتورة').click();
    const views = [page, other].map((one) => one.getByRole('dialog', { name: 'فاتورة ضريبية' }));
    for (const view of views) await expect(view).toContainText('مُرحّلة');
    // A view without a number gives undefined and fails the comparison. Sorting is needed because
    // either operator may hold the first number.
    const numbers = await Promise.all(views.map(async (view) => /TINV-\d+/.exec((await view.textContent()) ?? '')?.[0]));
    expect(numbers.sort()).toEqual(['TINV-00001', 'TINV-00002']);

    // Both record the same payment. The second is asked whether it is a different one.
    for (const one of [page, other]) {
      await one.keyboard.press('Escape');
      await button(one, 'المشتركون').click();
      await one.getByRole('row', { name: 'SUB-0001' }).click();
      await button(one, 'تسجيل تحصيل').click();
      await one.getByLabel('المبلغ شامل الضريبة').fill('50');
    }
    await Promise.all([page, other].map((one) => button(one, 'تسجيل').click()));
    const isAsked = (one: Page) => one.getByText('سُجّل تحصيل آخر').isVisible();
    await expect.poll(async () => (await Promise.all([page, other].map(isAsked))).filter(Boolean)).toHaveLength(1);
    const asked = (await isAsked(page)) ? page : other;
    // The same button, pressed again after the question, records the payment as a separate one.
    await button(asked, 'تسجيل').click();
    await expect(message(asked)).toContainText('تم تسجيل التحصيل');

    // Each of them changes another field of the subscriber, on the form as it was before.
    const editSubscriber = async (one: Page): Promise<void> => {
      await button(one, 'المشتركون').click();
      await one.getByRole('row', { name: 'SUB-0001' }).click();
      await button(one, 'تعديل الاشتراك').click();
    };
    for (const one of [page, other]) await editSubscriber(one);
    await page.getByLabel('الاشتراك الشهري').fill('450');
    await other.getByLabel('ملاحظات داخلية').fill('عميل قديم');
    await Promise.all([page, other].map((one) => button(one, 'حفظ').click()));
    for (const one of [page, other]) await expect(message(one)).toHaveText('تم حفظ الاشتراك');
    // The reload drops what the form held, so the two values checked next are the saved ones.
    await page.reload();
    await editSubscriber(page);
    await expect(page.getByLabel('الاشتراك الشهري')).toHaveValue('450');
    await expect(page.getByLabel('ملاحظات داخلية')).toHaveValue('عميل قديم');

    await page.reload();
    // 3,600 is 12 × (100 + 200), so the sum is the same whichever of the two invoices became the
    // one for extra services.
    await expect(page.getByRole('main')).toContainText('المبيعات منذ بداية السنة3,600');
    await button(page, 'حسابات شركتي').click();
    await expect(button(page, 'لوحة المنصة')).toBeVisible();
    await page.evaluate(() => {
      location.hash = 'sales';
    });
    await expect(page.locator('#view tbody tr')).toHaveCount(2);
    await expect(page.locator('#view tbody')).toContainText('مسددة');

    const admin = await browser.newPage();
    await admin.goto(`${server.url}/#setup`);
    await signIn(admin, 'admin', PASSWORD);
    await button(admin, 'فواتير الاشتراك').click();
    await expect(admin.getByRole('dialog').locator('tbody tr')).toHaveCount(2);
    // Listening starts before the press, or the event could be missed; awaiting it on this line
    // would block the press.
    const download = admin.waitForEvent('download');
    await button(admin, 'PDF').first().click();
    expect((await download).suggestedFilename()).toBe('Tarqel TINV-00002.pdf');
  } finally {
    await server.end();
  }
});
