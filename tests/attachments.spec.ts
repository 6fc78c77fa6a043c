/*
 * Follows attached files from the editor of a bill or payment into storage, the viewer, the
 * register and an approval. Files go in through the file chooser or a drop, and kept reads back
 * what the browser has really stored: names in the books, contents in a database beside them.
 * Several tests hold back the reading of images to catch the moments at which a document is saved,
 * closed or followed by another one. For that, holdPictures has to run before the page is opened,
 * and letGo releases the images later.
 */
import { expect, type Page, test } from '@playwright/test';
import type { CompanyData } from '../src/ledger/records.ts';
import { openBooks } from './books.ts';
import { button, pressNext, takeOver, typeText } from './steps.ts';

/** Attachments, from the editor of a document to the register of files. */

const panel = (page: Page) => page.locator('#attp');
/**
 * Matches a part of the entry's text, so the name alone is enough although the size stands beside
 * it.
 */
const file = (page: Page, name: string) => panel(page).locator('.file', { hasText: name });

function books(d: CompanyData): void {
  d.contacts.push(
    { id: 's1', kind: 'supplier', code: 'S-001', ar: 'شركة نسمة للتبريد', en: 'Nasma Refrigeration' },
    { id: 'c1', kind: 'customer', code: 'C-001', ar: 'مدارس آفاق', en: 'Afaq Schools' },
  );
}

const text = (name: string, content = 'a,b', mimeType = 'text/csv') => ({ name, mimeType, buffer: Buffer.from(content) });
const PIXEL = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);
/**
 * One small page. Its first characters mark it as a PDF, which matters where it is uploaded under
 * a wrong type.
 */
const PDF =
  '%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj 2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj 3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]>>endobj\ntrailer<</Root 1 0 R>>';
const photo = { name: 'scan.png', mimeType: 'image/png', buffer: PIXEL };

/** Chooses files with the keyboard alone. */
async function attach(page: Page, ...files: (typeof photo)[]): Promise<void> {
  // The wait begins before the key is pressed, since the event could otherwise pass unnoticed. It
  // is awaited only when the files are handed over.
  const chooser = page.waitForEvent('filechooser');
  // Both labels are accepted because the tests run in Arabic and in English.
  await panel(page)
    .getByRole('button', { name: /إرفاق ملفات|Attach files/ })
    .press('Enter');
  await (await chooser).setFiles(files);
}

/** The names of the files in the stored books, and the number of file contents in the browser. */
const kept = (page: Page): Promise<[names: string[], contents: number]> =>
  page.evaluate(async () => {
    // Books that are missing or have no attachments count as an empty list.
    const { attachments = [] } = JSON.parse(localStorage.getItem('tarqel.company.C1') ?? '{}');
    const database = await new Promise<IDBDatabase>((done) => {
      const asked = indexedDB.open('tarqel.files', 1);
      // Runs only if the database doesn't exist yet. Without the store, the transaction below
      // would throw before the first file has been saved.
      asked.onupgradeneeded = () => asked.result.createObjectStore('f');
      asked.onsuccess = () => done(asked.result);
    });
    const contents = await new Promise<number>((done) => {
      const asked = database.transaction('f').objectStore('f').count();
      asked.onsuccess = () => done(asked.result);
    });
    // A connection left open could block the application from upgrading or deleting the database.
    database.close();
    // Names and contents are returned together, so a comparison finds a name without its content
    // as well as a content that no name refers to.
    return [attachments.map((one: { name: string }) => one.name), contents] as [string[], number];
  });

/** Enters a bill as far as it can be saved. */
async function newBill(page: Page): Promise<void> {
  // Needs books in Arabic that hold the supplier s1, as the function books adds it. The editor is
  // left open and unsaved, so files can be attached before the bill is stored.
  await button(page, 'فاتورة جديدة').click();
  await page.locator('#b_ct').selectOption('s1');
  await page.locator('#l_0_desc').fill('ضاغط تبريد');
  // Moves on to the account, which is then chosen by typing its number.
  await page.keyboard.press('Tab');
  await typeText(page, '5202');
  await page.keyboard.press('Enter');
}

/** Delays the reading of images until the test releases it. */
async function holdPictures(page: Page): Promise<void> {
  // Runs in each document before the page's own scripts. A reload therefore holds images back
  // anew, even if they were released before.
  await page.addInitScript(() => {
    const { decode } = HTMLImageElement.prototype;
    // A promise stays fulfilled, so after one release all later images of this document are read
    // without delay.
    const let_ = new Promise<void>((done) => addEventListener('letgo', () => done(), { once: true }));
    // Not an arrow function, because the original needs the image as its this.
    HTMLImageElement.prototype.decode = async function () {
      await let_;
      return decode.call(this);
    };
  });
}
/**
 * Reaches the document that is open now; it has to be sent after the page has loaded, or nobody is
 * listening.
 */
const letGo = (page: Page) => page.evaluate(() => dispatchEvent(new Event('letgo')));

test('files of the first bill stay while its supplier is added, and one that failed is named after saving', async ({ page }) => {
  await openBooks(page, 'bills');
  await button(page, 'Add the first bill').click();
  // The film has 16 MB and exceeds the limit of 15 MB; the two others are accepted.
  await attach(page, photo, text('film.mov', 'x'.repeat(16 * 1024 * 1024)), text('price-list.csv'));
  const failed = page.locator('#toast', { hasText: 'film.mov' });
  await expect(failed).toBeVisible();
  await button(page, 'Add the first supplier').click();
  await page.getByLabel('Country').selectOption('Other country');
  await page.locator('#f_ar').fill('شركة نسمة للتبريد');
  await button(page, 'Save').click();
  // The new supplier has been filled into the bill that was waiting behind its form.
  await expect(page.locator('#b_ct')).not.toHaveValue('');
  // A list of patterns also fixes the number and the order: the film has left no entry.
  await expect(panel(page).getByRole('listitem')).toHaveText([/scan\.png/, /price-list\.csv/]);
  await page.locator('#l_0_desc').fill('Compressor');
  await page.keyboard.press('Tab');
  await typeText(page, '5202');
  await page.keyboard.press('Enter');
  // The first message must be gone, so that the one seen after saving is surely a new one.
  await expect(failed).toHaveCount(0);
  await button(page, 'Save as draft').click();
  await expect(page.getByRole('row', { name: 'نسمة' }).getByTitle('Attachments')).toHaveText('2');
  await expect(failed).toBeVisible();
  // Two names and two contents: nothing of the refused film was stored.
  expect(await kept(page)).toEqual([['scan.png', 'price-list.csv'], 2]);
});

test('files attached to a new bill are saved with it, opened and deleted', async ({ page }) => {
  await openBooks(page, 'bills', { lang: 'ar', change: books });
  await newBill(page);
  await attach(page, photo, text('price-list.csv'), text('عرض السعر.msg'));
  await expect(panel(page)).toContainText('ستُربط المرفقات بالمستند تلقائياً عند الحفظ');
  await panel(page).getByRole('button', { name: 'حذف price-list.csv' }).click();
  await button(page, 'تأكيد الحذف').click();
  await expect(panel(page).getByRole('listitem')).toHaveText([/scan\.png/, /عرض السعر\.msg/]);
  await button(page, 'حفظ كمسودة').click();
  await expect(page.getByRole('row', { name: 'شركة نسمة' }).getByTitle('مرفقات')).toHaveText('2');
  // The content of the deleted price list is gone too, not just its name.
  expect(await kept(page)).toEqual([['scan.png', 'عرض السعر.msg'], 2]);

  await page.getByRole('row', { name: 'شركة نسمة' }).click();
  await file(page, 'scan.png').press('Enter');
  const viewer = page.locator('#attlb');
  await expect(viewer.getByRole('img', { name: 'scan.png' })).toBeVisible();
  // From the first of two files, going back leads round to the last one.
  await pressNext(viewer.getByRole('button', { name: 'السابق' }));
  await expect(viewer).toContainText('2 / 2');
  await expect(viewer).toContainText('لا تتوفر معاينة لهذا النوع');
  await page.keyboard.press('Escape');
  // Escape closes one layer at a time: the viewer goes, the bill behind it stays open.
  await expect(viewer).toHaveCount(0);
  await expect(page.getByRole('dialog')).toContainText('فاتورة مورد');

  await page.goto('/local.html#attachments');
  // The address before changes only after the #, which loads nothing. The reload makes the
  // register show what has been stored.
  await page.reload();
  await page.getByPlaceholder('ابحث باسم الملف').fill('السعر');
  const row = page.locator('#view tbody tr');
  await expect(row).toHaveCount(1);
  const download = page.waitForEvent('download');
  await row.getByTitle('تنزيل').click();
  expect((await download).suggestedFilename()).toBe('عرض السعر.msg');
  // The register leads from a file to its document, where the other file is deleted.
  await button(page, 'فاتورة مورد مسودة').click();
  await panel(page).getByRole('button', { name: 'حذف scan.png' }).click();
  await button(page, 'تأكيد الحذف').press('Enter');
  await expect(page.getByRole('status')).toHaveText('تم حذف المرفق');
  // Asked repeatedly, because the content may disappear a little later than the message appears.
  await expect.poll(() => kept(page)).toEqual([['عرض السعر.msg'], 1]);
});

test('a photo taken while another one is being read is not lost', async ({ page }) => {
  await holdPictures(page);
  await openBooks(page, 'bills', { lang: 'ar', change: books });
  await newBill(page);
  await attach(page, photo);
  await expect(panel(page)).toContainText('جارٍ الإرفاق');
  // The second chooser is opened while the first photo is still being read, as with a camera that
  // stays open.
  const chooser = page.waitForEvent('filechooser');
  await button(page, 'إرفاق ملفات').click();
  const second = await chooser;
  await letGo(page);
  await expect(panel(page)).not.toContainText('جارٍ الإرفاق');
  // The chooser belongs to the field that existed when it was opened. If the panel had replaced
  // that field after the first photo, this choice would get lost.
  await second.setFiles({ ...photo, name: 'second.png' });
  await expect(panel(page)).toContainText('second.png');
});

test('a discarded bill leaves no files, even those read after it was closed', async ({ page }) => {
  const bills = page.getByRole('row', { name: 'شركة نسمة' });
  await holdPictures(page);
  await openBooks(page, 'bills', { lang: 'ar', change: books });
  await newBill(page);
  // The list is read at once, the photo is held back: cancelling meets one finished file and one
  // unfinished.
  await attach(page, text('price-list.csv'));
  await attach(page, photo);
  await expect(panel(page)).toContainText('جارٍ الإرفاق');
  await button(page, 'إلغاء').click();
  await letGo(page);
  // The finished file has to be removed and the late photo must not be stored after all.
  await expect.poll(() => kept(page)).toEqual([[], 0]);

  // Loads the script of holdPictures again, so the next photo is held back as well.
  await page.reload();
  await newBill(page);
  await attach(page, photo);
  // Saving doesn't wait for the photo; the bill is stored and its editor closes first.
  await button(page, 'حفظ كمسودة').click();
  await expect(page.getByRole('dialog')).toHaveCount(0);
  // Another bill has been created in the meantime.
  await newBill(page);
  await button(page, 'حفظ كمسودة').click();
  await expect(bills).toHaveCount(2);
  // The photo is ready only now, with no editor open and two bills stored.
  await letGo(page);
  await expect(page.getByRole('status')).toHaveText('تم إرفاق ملف واحد');
  await expect(bills.first().getByTitle('مرفقات')).toHaveText('1');
});

test('a dropped photo is scaled down; a file that is too large is refused by name', async ({ page }) => {
  await openBooks(page, 'bills', { change: books });
  await button(page, 'New bill').click();
  await page.evaluate(async () => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 3000, height: 1800 });
    const pen = canvas.getContext('2d') as CanvasRenderingContext2D;
    const pixels = pen.createImageData(3000, 1800);
    // Every fourth byte is the opacity and is set to full. The rest is noise, which compresses
    // badly and so makes a large photo.
    for (let i = 0; i < pixels.data.length; i++) pixels.data[i] = i % 4 === 3 ? 255 : Math.random() * 255;
    pen.putImageData(pixels, 0, 0);
    const photo = await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/jpeg', 0.9));
    // Tests both sides of the limit: a file of exactly 15,728,640 bytes is accepted, one byte more
    // is refused.
    const most = 15 * 1024 * 1024;
    const dropped = new DataTransfer();
    dropped.items.add(new File([photo as Blob], 'photo.jpg', { type: 'image/jpeg' }));
    dropped.items.add(new File([new Uint8Array(most + 1)], 'large.zip'));
    dropped.items.add(new File([new Uint8Array(most)], 'fits.zip'));
    // Files can't be dragged in from outside the browser here, so the drop is built in the page
    // and sent to the panel.
    document
      .getElementById('attp')
      ?.dispatchEvent(new DragEvent('drop', { dataTransfer: dropped, bubbles: true, cancelable: true }));
  });
  // Name and size stand in neighbouring elements, so their texts join without a space.
  await expect(panel(page).getByRole('listitem')).toHaveText([/photo\.jpg/, /fits\.zip15\.0 MB/]);
  await expect(page.getByText('File is larger than 15 MB: large.zip')).toBeVisible();
  await file(page, 'photo.jpg').click();
  const shown = page.locator('#attlb img');
  await expect(shown).toHaveAttribute('src', /^data:image\/jpeg/);
  // The longer side is reduced to 2200 and the other in proportion: 1800 × 2200 / 3000 = 1320.
  expect(await shown.evaluate((image: HTMLImageElement) => [image.naturalWidth, image.naturalHeight])).toEqual([2200, 1320]);
});

test("uploaded files can't run scripts on this site", async ({ page }) => {
  // Tries the title of the page that opened or contains the file as well as the file's own, so a
  // run in a frame or a new window leaves a trace.
  const script = '<script>(window.opener ?? parent).document.title = "ran"; document.title = "ran"</script>';
  await openBooks(page, 'bills', { lang: 'ar', change: books });
  await newBill(page);
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9">${script}</svg>`;
  // Names, types and contents disagree on purpose: a web page that calls itself a PDF, and a PDF
  // that is announced as a web page.
  await attach(
    page,
    text('invoice.pdf', `<html>${script}`, 'application/pdf'),
    text('page.html', `<html>${script}`, 'text/html'),
    text('drawing.svg', drawing, 'image/svg+xml'),
    text('real.pdf', PDF, 'text/html'),
  );
  const viewer = page.locator('#attlb');
  for (const name of ['invoice.pdf', 'page.html']) {
    await file(page, name).click();
    await expect(viewer).toContainText('لا تتوفر معاينة لهذا النوع');
    // Neither file may get a frame, including the one with the name and type of a PDF.
    await expect(viewer.locator('iframe')).toHaveCount(0);
    await page.keyboard.press('Escape');
  }
  // A data URL gives the drawing an opaque origin.
  await file(page, 'drawing.svg').click();
  // Within an image element, the browser draws the file without running its scripts.
  await expect(viewer.locator('img')).toHaveAttribute('src', /^data:image\/svg/);
  await page.keyboard.press('Escape');
  await file(page, 'real.pdf').click();
  const frame = await (await viewer.locator('iframe').elementHandle())?.contentFrame();
  // The type follows from the content and not from the upload, which said text/html. It is polled
  // because the frame may still be loading.
  await expect.poll(() => frame?.evaluate(() => document.contentType)).toBe('application/pdf');
  await expect(page).not.toHaveTitle('ran');
});

test('files of a payment that needs an approval wait with the request', async ({ page }) => {
  await openBooks(page, 'payments', { role: 'accountant', change: books });
  await button(page, 'New payment').click();
  await page.getByLabel('Supplier').selectOption('s1');
  // Large enough to need an approval, and so is the corrected 24000 below. The file therefore has
  // to pass through two requests.
  await page.getByLabel('Amount').fill('25000');
  await attach(page, text('contract.csv'));
  await expect(panel(page)).toContainText('contract.csv');
  await button(page, 'Post voucher').click();
  await expect(page.getByRole('status')).toHaveText('Sent for approval as APR-00001');

  await takeOver(page, 'cfo', 'approvals');
  await page.getByRole('row', { name: 'APR-00001' }).click();
  await expect(panel(page)).toContainText('contract.csv');
  await page.getByLabel('Note').fill('Too much');
  await button(page, 'Reject').click();

  // They go on with the corrected payment.
  await takeOver(page, 'accountant', 'approvals');
  await page.getByRole('tab', { name: 'My requests' }).click();
  await page.getByRole('row', { name: 'APR-00001' }).click();
  await button(page, 'Correct & send again').click();
  // Nothing is attached a second time: the file has come along from the rejected request.
  await expect(panel(page)).toContainText('contract.csv');
  await page.getByLabel('Amount').fill('24000');
  await button(page, 'Post voucher').click();
  await expect(page.getByRole('status')).toHaveText('Sent for approval as APR-00002');

  await takeOver(page, 'cfo', 'approvals');
  await page.getByRole('row', { name: 'APR-00002' }).click();
  await expect(panel(page)).toContainText('contract.csv');
  await button(page, 'Approve & post').click();
  await page.goto('/local.html#payments');
  await page.getByRole('row', { name: 'PV-00001' }).click();
  // After posting, the file belongs to the voucher itself.
  await expect(panel(page)).toContainText('contract.csv');
});
