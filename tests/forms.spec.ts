import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { PDFiumLibrary } from '@hyzyla/pdfium';
import { expect, type Page, test } from '@playwright/test';
import { prepareZXingModule, readBarcodes } from 'zxing-wasm/reader';
import type { CompanyData } from '../src/ledger/records.ts';
import { openBooks } from './books.ts';

/** Printed forms: the PDF and the pages sent to the printer. */

prepareZXingModule({
  overrides: { wasmBinary: readFileSync(createRequire(import.meta.url).resolve('zxing-wasm/reader/zxing_reader.wasm')).buffer },
});

const invoice = (id: string, no: string, lines: number) => ({
  id,
  no,
  kind: 'inv' as const,
  status: 'issued' as const,
  created: '',
  ct: 'c1',
  date: '2026-10-12',
  due: '2026-11-11',
  notes: 'التوريد خلال 14 يوماً',
  lines: Array.from({ length: lines }, (_, i) => ({ desc: `بند ${i + 1}`, qty: 1, price: 100, tax: 'S', acc: '4104' })),
});

function books(d: CompanyData): void {
  d.settings.company.vat = '310245678900003';
  d.contacts.push({ id: 'c1', kind: 'customer', code: 'C-001', ar: 'فندق خور اللبان', en: 'Luban Creek Hotel' });
  d.sales.push(invoice('s1', 'INV-00001', 2), invoice('s2', 'INV-00002', 60));
}

async function pdfOf(page: Page, no: string): Promise<{ name: string; pages: Buffer[] }> {
  await page.getByRole('row', { name: no }).click();
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: 'PDF' }).click();
  const file = await download;
  const text = readFileSync(await file.path(), 'latin1');
  expect(text.match(/\/Count (\d+)/)?.[1]).toBe(String(text.match(/\/DCTDecode/g)?.length));
  const pages = [...text.matchAll(/DCTDecode\/Length (\d+)>>\nstream\n/g)].map((found) =>
    Buffer.from(text.slice(found.index + found[0].length).slice(0, Number(found[1])), 'latin1'),
  );
  return { name: file.suggestedFilename(), pages };
}

// Safari has canvases outside of the page since 16.4.
for (const [browser, isOld] of [
  ['a new browser', false],
  ['an old browser', true],
] as const)
  test(`${browser} makes a PDF of one page from an invoice, and its tax code can be read from it`, async ({ page }) => {
    if (isOld) await page.addInitScript(() => Reflect.deleteProperty(globalThis, 'OffscreenCanvas'));
    await openBooks(page, 'sales', { lang: 'ar', change: books });
    const { name, pages } = await pdfOf(page, 'INV-00001');
    expect(name).toBe('Tarqel - INV-00001.pdf');
    expect(pages).toHaveLength(1);
    const [code] = await readBarcodes(pages[0] as Buffer<ArrayBuffer>, { formats: ['QRCode'] });
    const data = Buffer.from(code?.text ?? '', 'base64');
    const fields: string[] = [];
    for (let at = 0; at < data.length; at += 2 + (data[at + 1] ?? 0))
      fields.push(data.toString('utf8', at + 2, at + 2 + (data[at + 1] ?? 0)));
    expect(fields).toEqual(['رواق الخليج', '310245678900003', '2026-10-12T12:00:00Z', '230.00', '30.00']);
  });

interface Sheet {
  fits: boolean;
  /** Expects that nothing overflows the page. */
  whole: boolean;
  free: number;
  rows: number;
  heads: number;
  notes: number;
  ends: number;
}

/** The pages that the open document sends to the printer. */
async function printed(page: Page): Promise<Sheet[]> {
  await page.evaluate(() => {
    document.title = '';
    const get = Object.getOwnPropertyDescriptor(HTMLIFrameElement.prototype, 'contentWindow')?.get as () => Window;
    Object.defineProperty(HTMLIFrameElement.prototype, 'contentWindow', {
      get(this: HTMLIFrameElement) {
        const frame = get.call(this);
        frame.print = () => {
          const sheets = [...frame.document.querySelectorAll<HTMLElement>('.pf')];
          document.title = JSON.stringify(
            sheets.map((sheet) => ({
              fits: sheet.offsetHeight <= 1123,
              whole: sheet.scrollWidth <= sheet.clientWidth,
              free: (sheet.firstElementChild as HTMLElement).offsetTop,
              rows: sheet.querySelectorAll('tbody tr').length,
              heads: sheet.querySelectorAll('thead').length,
              notes: sheet.querySelectorAll('.pf-note > p').length,
              ends: sheet.querySelectorAll('.pf-tot, .pf-sign, .pf-foot').length,
            })),
          );
        };
        return frame;
      },
    });
  });
  await page.getByRole('button', { name: 'Print' }).click();
  await expect(page).toHaveTitle(/rows/);
  return JSON.parse(await page.title());
}

test('a long invoice breaks into the same pages in print and PDF', async ({ page }) => {
  await openBooks(page, 'sales', {
    change(d) {
      books(d);
      d.settings.brand = { hdrMode: 'blank', hdrH: 150 };
    },
  });
  const { pages } = await pdfOf(page, 'INV-00002');
  const sheets = await printed(page);
  expect(sheets).toHaveLength(pages.length);
  expect(sheets.every((sheet) => sheet.fits && sheet.heads === 1 && sheet.rows >= 2)).toBe(true);
  expect(sheets.every((sheet) => sheet.free >= 150)).toBe(true); // each of these papers has a letterhead
  expect(sheets.map((sheet) => sheet.ends)).toEqual([0, 0, 0, 3]);
  expect(sheets.reduce((rows, sheet) => rows + sheet.rows, 0)).toBe(60);
});

test('text copied from a printed invoice has its letters in order', async ({ page, context }) => {
  const name = 'شركة الأمل للشراء';
  await openBooks(page, 'sales', {
    lang: 'ar',
    change(d) {
      books(d);
      Object.assign(d.contacts[0] as object, { ar: name });
    },
  });
  await page.getByRole('row', { name: 'INV-00001' }).click();
  const markup = page.evaluate(
    () =>
      new Promise<string>((done) => {
        const watch = new MutationObserver(() => {
          const frame = document.querySelector<HTMLIFrameElement>('body > iframe');
          if (!frame) return;
          watch.disconnect();
          frame.addEventListener('load', () => {
            const paper = frame.contentWindow as Window;
            paper.print = () => done(paper.document.documentElement.outerHTML);
          });
        });
        watch.observe(document.body, { childList: true });
      }),
  );
  await page.getByRole('button', { name: 'طباعة' }).click();
  const paper = await context.newPage();
  await paper.setContent(`<!doctype html>${await markup}`);
  await paper.evaluate(() => document.fonts.ready);
  const library = await PDFiumLibrary.init();
  const text = (await library.loadDocument(await paper.pdf())).getPage(0).getText();
  for (const words of [name, 'تاريخ الإصدار', 'الإجمالي غير شامل الضريبة']) expect(text).toContain(words);
});

test('a table wider than the page is scaled down, no figure is cut off', async ({ page }) => {
  await openBooks(page, 'sales', {
    change(d) {
      const line = { desc: 'بند', qty: 1234.567, price: 123_456_789_012.34, disc: 5, tax: 'S', acc: '4104' };
      d.sales.push({ ...invoice('w', 'INV-00003', 0), lines: Array(30).fill(line) });
    },
  });
  await page.getByRole('row', { name: 'INV-00003' }).click();
  const sheets = await printed(page);
  expect(sheets.every((sheet) => sheet.fits && sheet.whole)).toBe(true);
  expect(sheets.reduce((rows, sheet) => rows + sheet.rows, 0)).toBe(30);
});

test('long notes continue on the next page, and signatures never stand alone on a page', async ({ page }) => {
  const lengths = [24, 26, 28, 30, 32, 90];
  await openBooks(page, 'sales', {
    change(d) {
      const notes = (n: number) => Array.from({ length: n }, (_, i) => `${i + 1}. السداد خلال 30 يوماً`).join('\n');
      d.sales.push(...lengths.map((n) => ({ ...invoice(`n${n}`, `INV-${n}`, 1), notes: notes(n) })));
      d.settings.brand = { footer: 'Riyadh' };
    },
  });
  for (const length of lengths) {
    await page.getByRole('row', { name: `INV-${length}` }).click();
    const sheets = await printed(page);
    expect(sheets.every((sheet) => sheet.fits)).toBe(true);
    expect(sheets.reduce((notes, sheet) => notes + sheet.notes, 0)).toBe(length);
    const last = sheets.at(-1) as Sheet;
    expect(last.ends).toBeGreaterThanOrEqual(2);
    expect(last.rows + last.notes).toBeGreaterThan(0);
    await page.keyboard.press('Escape');
  }
});

test('branding settings are shown on a sample document and applied to printed forms', async ({ page }) => {
  await openBooks(page, 'setup', { change: books });
  await page.getByRole('button', { name: 'Print branding' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByLabel('Main colour').fill('#0f4f55');
  await dialog.getByLabel('Company logo').setInputFiles('public/icons/icon-512.png');
  await dialog.getByLabel('Top of the page').selectOption('image');
  await dialog.getByRole('button', { name: 'Save' }).click();
  await expect(dialog.getByRole('alert')).toContainText('Upload the header image');
  await dialog.getByLabel('Top of the page').selectOption('auto');
  await dialog.getByRole('button', { name: 'Preview on a document' }).click();
  const sheet = page.getByRole('dialog', { name: 'Print preview' }).locator('.pf');
  await expect(sheet).toContainText('INV-00002');
  await expect(sheet.locator('h1')).toHaveCSS('color', 'rgb(15, 79, 85)');
  expect(await sheet.locator('.pf-co img').evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(256);
});
