/*
 * Walks through the life of a new company in one browser page, on a server of its own: the sign-up
 * form, the recovery code, the greeting, then a key for the API that is made, used and revoked.
 * The steps build on each other, as the password, the user name and the key come from earlier
 * ones.
 */
import { expect, test } from '@playwright/test';
import { ownServer } from './own-server.ts';
import { button } from './steps.ts';

test.skip(!!process.env['BASE_URL'], 'needs the server that the tests have built');

test('a company signs itself up, and gives a key to its web store', async ({ page }) => {
  // The greeting of a new company needs a model, which isn't asked here.
  const server = await ownServer({ ai: 'http://127.0.0.1:9' });
  try {
    await page.goto(`${server.url}/?from=site&signup`);
    await expect(page.getByLabel('اسمك')).toBeFocused();
    // The parameters that opened the form are gone from the address.
    expect(new URL(page.url()).search).toBe('');
    await page.getByLabel('اسمك').fill('سلمى');
    await page.getByLabel('اسم الشركة').fill('نسيم البحر');
    await page.getByLabel('الجوال').fill('050-123 4567');
    // The capital letter and the space at the end are there on purpose: the user name shown later
    // is plain salma.
    await page.getByLabel('البريد الإلكتروني').fill('Salma@naseem.example ');
    // Labels match by a part of their text, and the first label is also contained in the second.
    // Without exact it would find both fields.
    for (const name of ['كلمة المرور *', 'تأكيد كلمة المرور *']) await page.getByLabel(name, { exact: true }).fill('naseem2026');
    await button(page, 'أنشئ شركتي وابدأ').click();
    await expect(page.getByRole('alert')).toHaveText('وافق على اتفاقية الاشتراك والشروط والسياسات للمتابعة');
    await page.getByRole('checkbox').check();
    // The server takes a form that is filled within a second for a program's.
    await page.waitForTimeout(1000);
    await button(page, 'أنشئ شركتي وابدأ').click();
    // Three groups of four characters, without the digits 0 and 1.
    await expect(page.locator('#reccode')).toHaveText(/^[A-Z2-9]{4}(-[A-Z2-9]{4}){2}$/);
    await expect(page.locator('#main')).toContainText('صافي الربح');
    await button(page, 'حفظته، متابعة').click();
    await expect(page.getByText('أهلاً بك! اسم المستخدم: salma')).toBeVisible();
    const greeting = page.getByRole('dialog', { name: 'محادثة زرك' });
    await expect(greeting).toContainText('شركتك جاهزة');
    await greeting.getByRole('button', { name: 'إغلاق' }).click();

    await page.goto(`${server.url}/#setup`);
    await button(page, 'الربط البرمجي (API)').click();
    await button(page, 'مفتاح').click();
    await page.getByLabel('كلمة المرور', { exact: true }).fill('naseem2026');
    await page.keyboard.press('Enter');
    const key = await page.locator('#ak_secret').inputValue();
    await button(page, 'تم').click();
    const headers = { Authorization: `Bearer ${key}` };
    const company = await page.request.get(`${server.url}/api/v1/company`, { headers });
    expect(await company.json()).toMatchObject({ ar: 'نسيم البحر' });

    // Revoking takes two clicks.
    await button(page, 'إلغاء').click();
    await button(page, 'تأكيد').click();
    await expect(page.getByRole('row', { name: 'API' })).toContainText('ملغى');
    // The same request as before, with the same key. It also carries the cookies of the page, so
    // being signed in doesn't replace a valid key.
    expect((await page.request.get(`${server.url}/api/v1/company`, { headers })).status()).toBe(401);
  } finally {
    await server.end();
  }
});
