/*
 * Imports the order list of a store twice and checks the invoices that come of it. The October
 * file raises two questions, which the test answers. The November file has the same unknown status
 * again and repeats one order, and must get through without an answer. The sales list at the end
 * covers both files.
 */
import { expect, test } from '@playwright/test';
import { openBooks } from './books.ts';
import { button } from './steps.ts';

/** The orders of a store as it exports them, one row a product. */
const TITLES = 'رقم الطلب,تاريخ الطلب,حالة الطلب,حالة الدفع,اسم العميل,رقم الجوال,المنتج,الإجمالي,الضريبة,المبلغ المسترجع';
/**
 * Order 501 has two rows but becomes one invoice, and 502, new and unpaid, becomes none: four
 * orders give 3 invoices.
 */
const OCTOBER = [
  '501,2026-10-05 18:20,تم التوصيل,مدفوع,سارة المالكي,0550003401,عباية,1000.00,130.43,0',
  '501,2026-10-05 18:20,تم التوصيل,مدفوع,سارة المالكي,0550003401,وشاح,1000.00,130.43,0',
  '502,2026-10-07 09:01,جديد,غير مدفوع,خالد حسن,0550003402,عطر,230.00,30.00,0',
  '503,2026-10-09 11:45,بيد المندوب,مدفوع,ريم حسن,0550003403,عطر,115.00,0.00,0',
  '504,2026-10-30 20:10,تم التوصيل,مدفوع,خالد حسن,966550003402,عطر,230.00,30.00,0',
];
/**
 * Order 504 comes back cancelled, with its 230.00 refunded. 505 is new: 345.00 less 115.00 leaves
 * 230.00.
 */
const NOVEMBER = [
  '504,2026-10-30 20:10,ملغي,مسترجع,خالد حسن,966550003402,عطر,230.00,30.00,230.00',
  '505,2026-11-02 08:00,بيد المندوب,مدفوع,ريم حسن,0550003403,عطر,345.00,45.00,115.00',
];

test('two months of a store become invoices, and its unknown status is asked once', async ({ page }) => {
  await openBooks(page, 'import', { lang: 'ar' });
  const preview = page.getByRole('dialog');
  const upload = (rows: readonly string[]): Promise<void> =>
    page
      .locator('input[data-on="impin:orders"]')
      .setInputFiles({ name: 'orders.csv', mimeType: '', buffer: Buffer.from([TITLES, ...rows].join('\n')) });

  await upload(OCTOBER);
  // The import button stays away while a question is open.
  await expect(preview.getByRole('button', { name: /^استيراد/ })).toBeHidden();
  await preview.getByRole('row', { name: 'بيد المندوب · مدفوع' }).first().getByRole('combobox').selectOption('فاتورة');
  // Both products of order 501 have 1,000.00 beside them, the total of the order.
  await preview.getByRole('combobox', { name: 'كم بلغ ثمن الطلب كله؟' }).selectOption('1,000.00');
  await button(page, 'استيراد 3').click();
  await expect(preview).toBeHidden();

  await upload(NOVEMBER);
  await expect(preview.getByRole('row', { name: 'INV-00003' }).first()).toContainText('230.00');
  await button(page, 'استيراد 1').click();
  await expect(preview).toBeHidden();

  await page.goto('/local.html#sales');
  // entries() counts from 0, so at + 1 gives INV-00001 to INV-00004.
  for (const [at, total] of ['1,000.00', '115.00', '230.00', '230.00'].entries())
    await expect(page.getByRole('row', { name: `INV-0000${at + 1}` })).toContainText(total);
});
