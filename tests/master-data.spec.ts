/*
 * Drives the forms of two record lists through a browser. The first test takes one customer
 * through creation, two refusals, a reload and deletion; the focus that one step leaves often
 * decides where the next one types, so the steps can't be reordered. The second opens a record as
 * an auditor, for whom the form's buttons are disabled.
 */
import { expect, test } from '@playwright/test';
import { openBooks } from './books.ts';
import { pressNext, typeText } from './steps.ts';

test('a customer is created by keyboard alone, corrected after a refusal and found again', async ({ page }) => {
  await openBooks(page, 'customers', { lang: 'ar' });
  const { keyboard } = page;
  /** Types from field to field, as the form orders them; an empty text leaves a field as it is. */
  const fill = async (...texts: string[]) => {
    for (const text of texts) {
      if (text) await typeText(page, text);
      await keyboard.press('Tab');
    }
  };
  await page.getByRole('button', { name: 'عميل جديد' }).press('Enter');
  const dialog = page.getByRole('dialog', { name: 'إضافة عميل' });
  await expect(dialog.getByLabel('الرمز *', { exact: true })).toBeFocused();
  // Starts in the focused code field, and the next call goes on where the last Tab ended. The
  // required Arabic name is left empty and the tax number isn't valid either, so saving is refused
  // twice, for one reason at a time.
  await fill('C-100', '', 'Waha Hospital', '', '123', '', '', '', '45', 'SAR 1,500');
  await fill('', '', '', '٧٢١٤', 'التخصصي', 'المعذر', 'الرياض', '12711', '3308', '', 'rrrd 2929');
  await keyboard.press('Control+Enter');
  await expect(dialog.getByRole('alert')).toHaveText('الحقل مطلوب: الاسم بالعربية');
  await expect(dialog.getByLabel('الاسم بالعربية')).toBeFocused();
  await fill('مستشفى الواحة');
  await dialog.getByRole('button', { name: 'حفظ' }).press('Enter');
  await expect(dialog.getByRole('alert')).toContainText('الرقم الضريبي السعودي');
  await dialog.getByLabel('الرقم الضريبي').fill('310118245600003');
  await dialog.getByRole('button', { name: 'حفظ' }).press('Enter');
  await expect(page.getByRole('status')).toHaveText('تم الحفظ');

  await page.reload();
  const row = page.getByRole('row', { name: 'مستشفى الواحة' });
  await row.press('Enter');
  const card = page.getByRole('dialog', { name: 'مستشفى الواحة' });
  // What was typed as `rrrd 2929` and `SAR 1,500` is shown in a uniform way: capitals without the
  // space, and an amount with two decimals.
  await expect(card.locator('.facts')).toContainText('RRRD2929');
  await expect(card.locator('.facts')).toContainText('1,500.00');
  await pressNext(card.getByRole('button', { name: 'تعديل البيانات' }));
  await pressNext(page.getByRole('button', { name: 'حذف' }));
  const yes = page.getByRole('button', { name: 'نعم، تأكيد' });
  await page.keyboard.press('Tab');
  await expect(yes).toBeFocused();
  await pressNext(yes);
  await expect(page.getByRole('status')).toHaveText('تم الحذف');
  await expect(row).toHaveCount(0);
});

test("users without the right to edit open a record's form without its buttons", async ({ page }) => {
  await openBooks(page, 'item-cats', { role: 'auditor' });
  await page.getByRole('row', { name: 'General' }).click();
  // Both buttons stay in the form. Playwright waits for a disabled button to become enabled, so
  // the click below needs `force`.
  await expect(page.getByRole('button', { name: 'Save' })).toBeDisabled();
  await expect(page.getByRole('button', { name: 'Delete' })).toBeDisabled();
  // Phones show no tooltips: a press says whom to ask.
  await page.getByRole('button', { name: 'Save' }).click({ force: true });
  await expect(page.getByRole('alert')).toContainText('Ask your administrator');
});
