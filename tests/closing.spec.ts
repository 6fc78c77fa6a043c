/*
 * Takes a year-end closing entry through the screens in Arabic: an accountant enters it, the cfo
 * approves it, and the reports are read with the entry in force and again after its reversal. The
 * postings it closes are written into the books before the page opens. Each step builds on the one
 * before, since the approval needs the sent entry and the reversal needs the approved one.
 */
import { expect, test } from '@playwright/test';
import { setS } from '../src/kernel/state.ts';
import { post } from '../src/ledger/testing/testing.ts';
import { openBooks } from './books.ts';
import { button, takeOver, typeText } from './steps.ts';

test('an accountant closes a year, which is approved, and its profit stays in the reports', async ({ page }) => {
  await openBooks(page, 'journal', {
    lang: 'ar',
    role: 'accountant',
    change(d) {
      setS(d);
      // The year 2025 ends with 1,000 − 300 = 700 of profit, and 20 belongs to 2026, so the two
      // years can be told apart in the reports.
      post('2025-06-01', '1102', '4101', 1000);
      post('2025-06-01', '5202', '1102', 300);
      post('2026-02-01', '1102', '4101', 20);
    },
  });
  // The date stands between the invisible characters U+2066 and U+2069. Typed again without them,
  // the text no longer matches.
  const closes = 'يُقفل السنة المنتهية في ⁦2025-12-31⁩: تبقى نتائجها في قائمة الدخل كما كانت قبل القيد';
  await button(page, 'قيد يومية').click();
  await page.getByLabel('التاريخ').fill('2025-12-31');
  await page.getByLabel('البيان *').fill('إقفال السنة');
  await button(page, 'إضافة سطر').click();
  // Clears both balances into 3103: 1,000 debit against 300 + 700 credit. Lines count from 1 in
  // the labels but from 0 in `nth`.
  for (const [line, account, side, amount] of [
    [1, '4101', 'مدين', '1000'],
    [2, '5202', 'دائن', '300'],
    [3, '3103', 'دائن', '700'],
  ] as const) {
    await page
      .locator('.lines .pick')
      .nth(line - 1)
      .click();
    await typeText(page, account);
    await page.keyboard.press('Enter');
    await page.getByLabel(`${side}، سطر ${line}`).fill(amount);
  }
  await page.keyboard.press('Tab');
  await button(page, 'ترحيل').click();
  await expect(page.getByRole('alert')).toContainText('أجب عن السؤال أسفل السطور');
  const answer = page.getByLabel('هل يُقفل هذا القيد سنة مالية؟');
  await expect(answer).toHaveAttribute('aria-invalid', 'true');
  await answer.selectOption({ label: 'نعم، السنة المنتهية في ⁦2025-12-31⁩' });
  await button(page, 'ترحيل').click();

  await takeOver(page, 'cfo', 'approvals');
  await page.getByRole('row', { name: 'APR-00001' }).press('Enter');
  await expect(page.getByRole('dialog')).toContainText(closes);
  await button(page, 'اعتماد وترحيل').click();
  await expect(page.getByRole('status')).toHaveText('تم الاعتماد والترحيل');

  const openReport = async (name: string) => {
    await page.goto('/local.html#reports');
    // A `goto` that changes nothing but the hash keeps the document, so the reload makes the
    // application start again from the stored books.
    await page.reload();
    await page.getByRole('button', { name }).click();
  };
  const row = (name: string) => page.getByRole('row', { name });
  await openReport('قائمة الربح أو الخسارة');
  await page.getByLabel('من', { exact: true }).fill('2025-01-01');
  await page.getByLabel('إلى', { exact: true }).fill('2025-12-31');
  await expect(row('ربح الفترة')).toContainText('700.00');
  await openReport('قائمة المركز المالي');
  await expect(row('أرباح سنوات سابقة غير مُقفلة')).toContainText('0.00');
  await expect(row('صافي ربح السنة الحالية')).toContainText('20.00');

  await page.goto('/local.html#journal');
  await row('إقفال السنة').click();
  await button(page, 'عكس القيد').click();
  await button(page, 'ترحيل العكس').click();
  await openReport('قائمة المركز المالي');
  await expect(row('أرباح سنوات سابقة غير مُقفلة')).toContainText('700.00');
});
