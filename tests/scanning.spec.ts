/*
 * Feeds keystrokes to the app at the speed of a scanner or of a person and checks where they end
 * up: in document lines, in the focused field or in a search. The first and last tests share the
 * items from `books`; the one in between needs only accounts. The last test closes the circle by
 * rendering the printed labels as a picture and decoding their barcodes with ZXing.
 */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { expect, test } from '@playwright/test';
import { prepareZXingModule, readBarcodes } from 'zxing-wasm/reader';
import type { CompanyData } from '../src/ledger/records.ts';
import { openBooks } from './books.ts';
import { button, pressAt, scan } from './steps.ts';

/** Scanners, which type like very fast keyboards, and the labels that they read. */

prepareZXingModule({
  overrides: { wasmBinary: readFileSync(createRequire(import.meta.url).resolve('zxing-wasm/reader/zxing_reader.wasm')).buffer },
});

/**
 * The first item can be found by its code, its barcode or the code of a box of 12; the second only
 * by its own code.
 */
function books(d: CompanyData): void {
  const stock = { type: 'stock', cat: 'GEN', price: 5, active: true } as const;
  d.items.push(
    {
      id: 'i1',
      code: 'CUP-8',
      ar: 'أكواب',
      en: 'Cups',
      barcode: '2000000000015',
      packs: [{ code: 'BOX-12', qty: 12 }],
      ...stock,
    },
    { id: 'i2', code: 'LID-8', ar: 'أغطية', en: 'Lids', ...stock },
  );
  d.contacts.push(
    { id: 's1', kind: 'supplier', code: 'S-001', ar: 'مورد أول', en: 'First supplier' },
    { id: 's2', kind: 'supplier', code: 'S-002', ar: 'مورد ثانٍ', en: 'Second supplier' },
  );
}

test('scans fill the lines of a receipt and leave the focused field alone', async ({ page }) => {
  await openBooks(page, 'grn', { change: books });
  await page.locator('[data-a="newsd"]').first().click();
  const supplier = page.getByLabel('Supplier');
  await supplier.selectOption({ label: 'S-001 · First supplier' });
  // A focused select reacts to typed characters, so a scan that reached it could change the
  // choice.
  await supplier.focus();
  await scan(page, '2000000000015');
  await expect(supplier.locator('option:checked')).toHaveText('S-001 · First supplier');
  const quantity = page.locator('#l_0_qty');
  await expect(quantity).toHaveValue('1');

  await quantity.fill('3');
  await scan(page, 'BOX-12');
  // A box counts as its contents: the 3 entered by hand and 12 from the box make 15.
  await expect(quantity).toHaveValue('15');
  await page.getByLabel('Memo').focus();
  // Quick typing by a person must stay in the memo, while the scan right after it must not add to
  // it. The scan is in lower case and still finds LID-8.
  await pressAt(page, [...'the'], [0, 30, 45]);
  await scan(page, 'lid-8');
  await expect(page.getByLabel('Memo')).toHaveValue('the');
  await expect(page.locator('#l_1_qty')).toHaveValue('1');
  await expect(quantity).toHaveValue('15');
});

test('what is typed on a list of accounts arrives in its search in order', async ({ page }) => {
  await openBooks(page, 'journal');
  await button(page, 'New journal').click();
  for (const [line, gaps] of [[80], [45], [10, 80]].entries()) {
    const account = page.locator('#lines .pick').nth(line % 2);
    await account.focus();
    await pressAt(page, [...'5202'], gaps);
    await expect(page.locator('.ap input')).toHaveValue('5202');
    await pressAt(page, ['Enter']);
    await expect(account).toContainText('5202');
  }
});

test('an unknown code is linked to an item, whose printed labels can be read', async ({ page }) => {
  await openBooks(page, 'scan', { change: books });
  await scan(page, 'NEW-77');
  await page.getByLabel('Link it to an item').selectOption({ label: 'LID-8 · Lids' });
  await button(page, 'Link').click();
  await button(page, 'Labels').last().click();
  await page.getByLabel('Copies').fill('2');
  await page.evaluate(() => {
    // The browser's own getter is kept, because the new one below needs it to reach the real
    // window.
    const get = Object.getOwnPropertyDescriptor(HTMLIFrameElement.prototype, 'contentWindow')?.get as () => Window;
    Object.defineProperty(HTMLIFrameElement.prototype, 'contentWindow', {
      get(this: HTMLIFrameElement) {
        const frame = get.call(this);
        // Replaced whenever the app asks for the frame's window, so its call of `print` opens no
        // dialog. `document` is the outer page's here, whose title the test can wait for.
        frame.print = () => {
          document.title = 'printed';
        };
        return frame;
      },
    });
  });
  await button(page, /^Print/).click();
  await expect(page).toHaveTitle('printed');
  const paper = await page.context().newPage();
  await paper.setContent(await page.evaluate(() => globalThis.__lastLabels ?? ''));
  const picture = await paper.screenshot({ scale: 'css' });
  const found = await readBarcodes(new Blob([new Uint8Array(picture)]), { formats: ['Code128'] });
  // Two copies give two barcodes, and they carry the newly linked code instead of the item's own
  // LID-8.
  expect(found.map(({ text }) => text)).toEqual(['NEW-77', 'NEW-77']);
});
