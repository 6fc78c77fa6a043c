/*
 * Drives the accounting reports in a browser on books that are seeded through the app's own
 * posting code. The first test posts two entries on either side of a year's start, follows the
 * expense from trial balance to ledger, then changes its category and looks for it in the profit
 * or loss statement. Its steps build on each other: later ones rely on the typed period, the saved
 * account and the posted amounts. The second test leaves a report while a date is empty and
 * collects uncaught page errors.
 */
import { expect, test } from '@playwright/test';
import { setS } from '../src/kernel/state.ts';
import { postEntry } from '../src/ledger/posting/posting.ts';
import { openBooks } from './books.ts';
import { typeText } from './steps.ts';

test('an account is opened from the trial balance, and an expense moves to another category', async ({ page }) => {
  await openBooks(page, 'reports', {
    lang: 'ar',
    change: (d) => {
      // `postEntry` isn't given any books, so these must be made the current state before the
      // first entry is posted.
      setS(d);
      const pay = (date: string, dr: number) =>
        postEntry({
          date,
          memo: 'رسوم',
          lines: [
            { acc: '5204', dr },
            { acc: '1102', cr: dr },
          ],
        });
      // One entry before the period that starts on 2025-01-01 and one inside it: the first must
      // appear as opening balance, the second as movement, which gives 1,000,000 + 250 = 1,000,250
      // in the ledger.
      pay('2024-12-31', 1_000_000);
      pay('2025-03-01', 250);
    },
  });
  const heading = page.locator('.rep-head');
  const row = (name: string) => page.getByRole('row', { name });
  /** Types a date digit by digit: month, day, year. */
  const type = async (label: string, digits: string) => {
    await page.getByLabel(label, { exact: true }).focus();
    await typeText(page, digits);
    // Turns the typed order into the field's value: `01152025` becomes `2025-01-15`.
    await expect(page.getByLabel(label, { exact: true })).toHaveValue(digits.replace(/(..)(..)(....)/, '$3-$1-$2'));
  };
  await page.getByRole('button', { name: 'ميزان المراجعة' }).press('Enter');
  await type('من', '01012025');
  await expect(row('5204')).toContainText('1,000,000.00');
  await expect(page.getByText('✓ الميزان متوازن')).toBeVisible();

  await row('5204').press('Enter');
  await expect(heading).toContainText('دفتر الأستاذ العام · 5204');
  await expect(heading).toContainText('2025-01-01');
  await expect(row('الإجمالي')).toContainText('1,000,250.00');
  await page.getByRole('button', { name: 'الحساب' }).click();
  await typeText(page, '1102');
  await page.keyboard.press('Enter');
  await expect(heading).toContainText('1102');
  await expect(row('الإجمالي')).toContainText('(1,000,250.00)');
  // While a year is typed, it may be half of one: the report keeps its period, and says why once the field is left.
  for (const hijriOrHalf of ['01011447', '01010026']) {
    await type('من', hijriOrHalf);
    await expect(page.locator('#toast')).toHaveCount(0);
    await page.getByLabel('من', { exact: true }).blur();
    await expect(page.locator('#toast')).toHaveText('أدخل تاريخاً ميلادياً بين 1900 و2199');
    await expect(heading).toContainText('2025-01-01');
    // The next pass expects no message while it types, so the one from this pass has to go first.
    await page.locator('#toast').evaluate((toast) => toast.remove());
  }
  // 2199 is still an accepted year, so this date is taken and the period then starts after its
  // end.
  await type('من', '01012199');
  await expect(page.locator('#report')).toContainText('نهاية الفترة قبل بدايتها');

  await page.goto('/local.html#accounts');
  await page.getByRole('searchbox').fill('5204');
  await row('5204').press('Enter');
  const category = page.getByLabel('التصنيف في قائمة الربح أو الخسارة (IFRS 18)');
  await expect(category).toContainText('تلقائي: تشغيلية');
  await category.selectOption('تمويلية');
  await page.getByRole('button', { name: 'حفظ' }).click();
  await expect(page.locator('#toast')).toHaveText('تم حفظ الحساب');

  await page.goto('/local.html#reports');
  // Only the hash differs in the address above, which doesn't load the page again. The reload
  // does, so the category must come from what was saved.
  await page.reload();
  await page.getByRole('button', { name: 'قائمة الربح أو الخسارة' }).click();
  await page.getByLabel('من', { exact: true }).fill('2025-01-01');
  const lines = page.locator('.t').first().locator('tbody tr');
  const at = (text: string) => lines.allTextContents().then((all) => all.findIndex((line) => line.includes(text)));
  // This waits for the new period to be drawn; `at` reads the rows once, without retrying. Only
  // 250 remains, as the entry of 2024 is before the period.
  await expect(row('5204')).toContainText('(250.00)');
  expect(await at('الفئة التمويلية')).toBe((await at('5204')) - 1);

  await page.goto('/local.html#dash');
  await page.getByRole('button', { name: 'مخصص' }).click();
  await type('من', '12312024');
  await type('إلى', '01152025');
  // Month and day are taken while the year is still 2024, so 2024-12-31 becomes 2024-01-01. The
  // half-typed year 0026 is then refused, which leaves the 2024-01-01 expected below.
  await type('من', '01010026');
  await page.getByLabel('من', { exact: true }).blur();
  await expect(page.locator('#view')).toContainText('2024-01-01 ← 2025-01-15');
});

test('a report is left by Back with an empty date', async ({ page }) => {
  const errors: Error[] = [];
  page.on('pageerror', (error) => errors.push(error));
  await openBooks(page, 'dash');
  // Going there by hash adds a history entry within the same page, so that Back returns to the
  // dashboard without a reload.
  await page.evaluate(() => {
    location.hash = '#reports';
  });
  await page
    .getByRole('button', { name: /Trial balance/ })
    .first()
    .click();
  await page.getByLabel('To', { exact: true }).focus();
  // Deleting one part of a date makes the value of the whole field empty.
  await page.keyboard.press('Delete');
  await page.goBack();
  // Waits until the report is gone, so that errors thrown while leaving it are in the list by
  // then.
  await expect(page.locator('#report')).toHaveCount(0);
  expect(errors).toEqual([]);
});
