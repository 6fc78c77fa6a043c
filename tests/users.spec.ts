/*
 * Works through the screens for users, roles and approval rules as an administrator does, and
 * reads the outcome from alerts, table rows and the menu. Each test opens its own books, so none
 * depends on another. Refused input is tried first and corrected afterwards in the same form or
 * after a reload, which also shows that the refusal stored nothing.
 */
import { expect, type Page, test } from '@playwright/test';
import { openBooks } from './books.ts';
import { button, signIn } from './steps.ts';

/**
 * A locator is looked up anew at each check, so it finds the alert that is on the page at that
 * moment.
 */
const alert = (page: Page) => page.getByRole('alert');

test('a new role and a new user, who signs in and sees what the role allows', async ({ page }) => {
  await openBooks(page, 'users', { lang: 'ar' });
  await page.getByRole('tab', { name: 'الأدوار' }).click();
  await button(page, 'دور جديد').click();
  await page.getByLabel('اسم الدور بالعربية').fill('أمين الصندوق');
  await page.getByLabel('المبيعات والعملاء: إنشاء وتعديل').check();
  await button(page, 'حفظ').click();
  // The right to create includes the right to view.
  await expect(page.getByRole('row', { name: 'أمين الصندوق' })).toContainText('3 / 32');

  await page.getByRole('tab', { name: 'المستخدمون' }).click();
  await button(page, 'مستخدم جديد').click();
  await page.getByLabel('الاسم بالعربية').fill('هند الشهري');
  await page.getByLabel('اسم المستخدم').fill('Hind');
  // The address is refused as belonging to another user, and the dialog keeps the other fields:
  // only the address is filled in again before the next save.
  await page.getByLabel('البريد الإلكتروني').fill('ADMIN@riwaq.example');
  await page.getByLabel('الدور').selectOption('أمين الصندوق');
  await page.getByLabel('كلمة المرور *').fill('hind-2026');
  await button(page, 'حفظ').click();
  await expect(alert(page)).toHaveText('البريد الإلكتروني مرتبط بمستخدم آخر');
  await page.getByLabel('البريد الإلكتروني').fill('hind@riwaq.example');
  // A double press creates only one user.
  await button(page, 'حفظ').dblclick();
  const details = page.getByRole('dialog', { name: 'بيانات دخول المستخدم' });
  // The name was typed as “Hind” but is expected in small letters, since the pattern minds the
  // case. After the password comes a code of three groups of four, such as ABCD-2345-WXYZ. The s
  // flag lets the dots run across line breaks.
  await expect(details).toContainText(/hind.*hind-2026.*[A-Z2-9]{4}(-[A-Z2-9]{4}){2}/s);
  await button(page, 'تم').click();
  await expect(page.getByRole('row', { name: 'هند الشهري' })).toHaveCount(1);

  await button(page, 'تسجيل الخروج').click();
  await signIn(page, 'hind', 'hind-2026');
  await expect(page.locator('#nav')).toContainText('المبيعات');
  // The role was given rights for sales, so purchases must be missing from the menu.
  await expect(page.locator('#nav')).not.toContainText('المشتريات');
});

test("users can't change their own role, and a role in use can't be deleted", async ({ page }) => {
  await openBooks(page, 'users');
  await page.getByRole('row', { name: 'System administrator' }).click();
  await page.getByLabel('Role').selectOption('Accountant');
  await button(page, 'Save').click();
  await expect(alert(page)).toHaveText('You cannot deactivate yourself or change your own role');
  // Closes the refused form, which would otherwise cover the tabs.
  await page.keyboard.press('Escape');

  await page.getByRole('tab', { name: 'Roles' }).click();
  await page.getByRole('row', { name: 'Storekeeper' }).click();
  await button(page, 'Delete role').click();
  await expect(alert(page)).toHaveText('This role is assigned to users. Change their role first');
});

test('approval rules are saved all together or not at all', async ({ page }) => {
  await openBooks(page, 'approvals');
  await button(page, 'Approval rules').click();
  const rule = page.getByRole('row', { name: 'Sales invoice' });
  // 250,000 in Arabic digits with the Arabic thousands separator. It has to be read as a number:
  // after saving, the field shows 250000.
  await rule.getByRole('textbox').fill('٢٥٠٬٠٠٠');
  await rule.getByLabel('System administrator').uncheck();
  // Now the rule has no approver from these two roles, and the whole save is refused. The reload
  // then shows the old limit of 100000, so the valid amount wasn't stored on its own.
  await rule.getByLabel('Finance manager').uncheck();
  await button(page, 'Save rules').click();
  await expect(alert(page)).toHaveText('Choose at least one approver role for each enabled rule');
  await page.reload();
  await page.getByRole('tab', { name: 'Approval rules' }).click();
  await expect(rule.getByRole('textbox')).toHaveValue('100000');
  await rule.getByRole('textbox').fill('٢٥٠٬٠٠٠');
  await rule.getByLabel('Accountant').check();
  await button(page, 'Save rules').click();
  await expect(page.getByRole('status')).toHaveText('Approval rules saved');
  await expect(rule.getByRole('textbox')).toHaveValue('250000');
});
