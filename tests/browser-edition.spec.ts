/*
 * Drives the app with localStorage and sessionStorage as its stores: the pages of one test share
 * the first, and each tab has the second to itself. firstRun creates the owner and hands back the
 * recovery code, which the recovery test then uses up; the test before it also puts older data in
 * place for the migration. The last two tests start from broken data instead, a few bad records in
 * one and a store that can't be parsed in the other, and check what can still be used or erased.
 */
import { expect, type Page, test } from '@playwright/test';
import { emptyCompany } from '../src/ledger/company.ts';
import type { CompanyData } from '../src/ledger/records.ts';
import { newPassword } from '../src/local/credentials.ts';
import { openBooks } from './books.ts';
import { button, signIn } from './steps.ts';

/** The edition that keeps everything in the browser: from the first run to the last sign-out, in Arabic. */

const PASSWORD = 'layan-2026';

/** Data of an older version: one company with its user, migrated to the first subscriber. */
async function olderData(): Promise<string> {
  const user = {
    id: 'u1',
    username: 'layan',
    ar: 'ليان الحربي',
    en: 'Layan Alharbi',
    email: 'layan@riwaq.example',
    role: 'admin',
  };
  const d = emptyCompany();
  d.settings.company.ar = 'شركة رواق الخليج';
  return JSON.stringify({ ...d, users: [{ ...user, recHash: '-', ...(await newPassword(PASSWORD)) }] });
}

async function firstRun(page: Page): Promise<string> {
  await page.goto('/local.html');
  await page.getByLabel('الاسم', { exact: true }).fill('سلمان الراشد');
  await page.getByLabel('اسم المستخدم').fill('Salman');
  await page.getByLabel('البريد الإلكتروني').fill('salman@tarqel.example');
  await page.getByLabel('كلمة المرور', { exact: true }).fill('salman-2026');
  await page.getByLabel('تأكيد كلمة المرور').fill('salman-2026');
  // A double press creates only one account.
  await button(page, 'إنشاء حساب المالك').dblclick();
  const code = (await page.locator('#reccode').textContent()) ?? '';
  await button(page, 'حفظته، متابعة').click();
  await expect(page.locator('#ov')).toHaveCount(0);
  const owners = await page.evaluate(() => JSON.parse(localStorage.getItem('tarqel.platform.v1') ?? '').owners);
  // toMatchObject also compares the length of the array, so a second owner from the double press
  // would fail here. The name was typed as Salman and is stored in lower case.
  expect(owners).toMatchObject([{ username: 'salman' }]);
  return code;
}

test('first run, sign-in, creating a company, switching to it and signing out', async ({ page, context }) => {
  // The script runs at each page load in each tab. The check for the platform store keeps it from
  // putting the old data back once that store exists.
  await context.addInitScript(
    (data) => localStorage.getItem('tarqel.platform.v1') || localStorage.setItem('tarqel.v21.data', data),
    await olderData(),
  );
  await firstRun(page);

  // Sessions are per tab: a new tab asks to sign in.
  const tab = await context.newPage();
  await tab.goto('/local.html#companies');
  await signIn(tab, 'layan', 'guess');
  await expect(tab.getByRole('alert')).toHaveText('اسم المستخدم أو كلمة المرور غير صحيحة');
  await signIn(tab, 'Layan@Riwaq.example', PASSWORD);

  await button(tab, 'شركة جديدة').click();
  await tab.getByLabel('اسم الشركة بالعربية').fill('رواق عُمان');
  await tab.getByLabel('الدولة').selectOption('OM');
  await tab.getByLabel('الرقم الضريبي').fill('123');
  await button(tab, 'إنشاء الشركة').click();
  await expect(tab.getByRole('alert')).toContainText('OM');
  await tab.getByLabel('الرقم الضريبي').fill('OM1100012345');
  await button(tab, 'إنشاء الشركة').click();
  await expect(tab.getByRole('row', { name: 'رواق عُمان' })).toContainText('OM1100012345');

  await tab.getByTitle('تبديل الشركة').click();
  await tab.getByRole('dialog').getByRole('button', { name: 'رواق عُمان' }).click();
  await expect(tab.getByRole('status')).toContainText('رواق عُمان');
  await expect(tab.getByTitle('تبديل الشركة')).toContainText('رواق عُمان');
  // The choice of company must outlast the reload and, further down, signing out and in again.
  await tab.reload();
  await expect(tab.getByTitle('تبديل الشركة')).toContainText('رواق عُمان');

  await button(tab, 'تسجيل الخروج').click();
  await signIn(tab, 'layan', PASSWORD);
  await expect(tab.getByTitle('تبديل الشركة')).toContainText('رواق عُمان');
});

test('a recovery code sets a new password once', async ({ page, context }) => {
  const code = await firstRun(page);
  const tab = await context.newPage();
  await tab.goto('/local.html');
  // Has to start on the sign-in screen, so whoever is signed in must sign out before the next
  // call.
  const reset = async (typed: string, password: string) => {
    await button(tab, 'نسيت كلمة المرور؟').click();
    await tab.getByLabel('البريد الإلكتروني أو اسم المستخدم').fill('salman');
    await tab.keyboard.press('Enter');
    await tab.getByLabel('رمز الاسترداد').fill(typed);
    await tab.getByLabel('كلمة المرور الجديدة').fill(password);
    await tab.getByLabel('تأكيد كلمة المرور').fill(password);
    await tab.keyboard.press('Enter');
  };
  // The code must be accepted in lower case and with spaces for its hyphens.
  await reset(code.toLowerCase().replaceAll('-', ' '), 'another-2026');
  await expect(tab.locator('#reccode')).not.toHaveText(code);
  await button(tab, 'حفظته، متابعة').click();
  await button(tab, 'خروج').click();
  // This time the code is typed exactly as it was issued, so the refusal can't come from its
  // spelling: the first use has replaced it.
  await reset(code, 'a-third-2026');
  await expect(tab.getByRole('alert')).toHaveText('رمز الاسترداد غير صحيح');
});

test('a company with damaged records opens, lists them and lets an administrator delete them', async ({ page }) => {
  // The casts let in records that the types forbid: a sale whose lines are a number and an
  // employee that is null. The contact is sound and must stay usable beside them.
  const change = (d: CompanyData) => {
    d.sales.push({ id: 's1', no: 'INV-00009', kind: 'inv', status: 'issued', date: '2026-01-01', lines: -1 } as never);
    d.employees.push(null as never);
    d.contacts.push({ id: 'c1', kind: 'customer', code: 'C-001', ar: 'رواق', en: 'Riwaq' });
  };
  await openBooks(page, 'sales', { change });
  const damaged = page.getByRole('button', { name: 'Damaged record' });
  await expect(damaged).toContainText('Employees');
  await page.goto('/local.html#customers');
  await expect(page.locator('#view')).toContainText('C-001');
  await damaged.click();
  await button(page, 'Delete').first().click();
  await button(page, 'Yes, delete').click();
  await expect(damaged).toContainText('INV-00009');
  await damaged.click();
  await button(page, 'Delete').click();
  await button(page, 'Yes, delete').click();
  await expect(damaged).toHaveCount(0);
  // openBooks writes its stores only while the tab has no session, so this reload shows the saved
  // deletions and doesn't bring the damaged records back.
  await page.reload();
  await expect(page.locator('#view')).toContainText('C-001');
  await expect(damaged).toHaveCount(0);
});

test("unreadable data can only be erased and doesn't lead to the first run", async ({ page }) => {
  await page.goto('/local.html');
  await page.evaluate(() => {
    // The JSON is cut off in the middle, so parsing it throws. The second key is foreign to the
    // app, and erasing must leave it alone.
    localStorage.setItem('tarqel.platform.v1', '{"owners":[');
    localStorage.setItem('elsewhere', 'x');
  });
  await page.reload();
  await expect(page.getByRole('alert')).toContainText('تعذرت قراءتها');
  await expect(page.locator('form')).toHaveCount(0);
  await button(page, 'مسح بيانات المنصة من هذا الجهاز والبدء من جديد').click();
  // The keys go to whatever has the focus, which must be the field for the confirming word. This
  // is the wrong word, so Enter must leave the field open and focused.
  await page.keyboard.type('نعم');
  await page.keyboard.press('Enter');
  await expect(page.locator('#fresh_w')).toBeFocused();
  await page.locator('#fresh_w').fill('حذف');
  await page.keyboard.press('Enter');
  await expect(page.getByRole('status')).toHaveText('تم البدء من جديد');
  await expect(button(page, 'إنشاء حساب المالك')).toBeVisible();
  expect(await page.evaluate(() => Object.keys(localStorage).sort())).toEqual(['elsewhere', 'tarqel.platform.v1']);
});
