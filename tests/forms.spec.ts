/*
 * Checks printed invoices and reports by comparing two outputs of the same open document: the file
 * downloaded through the PDF button and the markup that the page hands to the browser's print
 * call. Each test fills the books, opens a document and then collects its output. savedPdf parses
 * the download with PDFium, printed replaces the print call with a measurement of the sheets, and
 * paperOf turns the markup into a normal page that can be photographed or exported. Both print
 * helpers press the print button themselves, after putting their hooks in place, so a document
 * must be open before they are called.
 */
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

/**
 * Builds an issued invoice whose lines cost 100 each before tax. Two lines make 200, and the first
 * test expects 30.00 of tax on them and 230.00 in total. The lines are numbered from 1 so that a
 * test can tell from the text whether one is lost, repeated or out of order. With 0 lines it is a
 * base whose lines the caller replaces by spreading.
 */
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

/**
 * Adds one customer, to whom both invoices refer by the id c1, a short invoice that fits on one
 * page and a long one of 60 lines that has to break.
 */
function books(d: CompanyData): void {
  d.settings.company.vat = '310245678900003';
  d.contacts.push({ id: 'c1', kind: 'customer', code: 'C-001', ar: 'فندق خور اللبان', en: 'Luban Creek Hotel' });
  d.sales.push(invoice('s1', 'INV-00001', 2), invoice('s2', 'INV-00002', 60));
}

/**
 * One page of the saved file. The text is extracted at once, while the picture is rendered only
 * when a test calls draw.
 */
interface PdfPage {
  text: string;
  /** The page drawn by another program, as wide as on screen. */
  draw(): Promise<{ data: Uint8Array; width: number; height: number }>;
}

/** Saves the open document as PDF and reads the file. */
async function savedPdf(page: Page): Promise<{ name: string; size: number; pages: PdfPage[] }> {
  // The wait starts before the click, because a download that began earlier would be missed. It is
  // awaited only after the click, which is what causes the download.
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: 'PDF', exact: true }).click();
  const file = await download;
  const bytes = readFileSync(await file.path());
  const pages = [...(await (await PDFiumLibrary.init()).loadDocument(bytes)).pages()];
  return {
    name: file.suggestedFilename(),
    size: bytes.length,
    pages: pages.map((page) => ({
      text: page.getText(),
      // The size equals the viewport that the comparison test gives to the printed page, so pixels
      // of both pictures correspond one to one without scaling.
      draw: () => page.render({ width: 794, height: 1123, render: 'bitmap' }),
    })),
  };
}

/**
 * The name matches as a part of the row's accessible name, so the number alone finds the row. It
 * has to be distinct among the rows shown.
 */
const open = (page: Page, no: string): Promise<void> => page.getByRole('row', { name: no }).click();

test('an invoice becomes a small PDF with text in order, and its tax code can be read', async ({ page }) => {
  const names = { ar: 'مؤسسة محمّد (فرع 2) 北京', en: 'Söhne & Co' };
  await openBooks(page, 'sales', {
    lang: 'ar',
    change(d) {
      books(d);
      // Renames the customer that books has just added. This relies on books running first and on
      // that customer being the first contact.
      Object.assign(d.contacts[0] as object, names);
    },
  });
  await open(page, 'INV-00001');
  const { name, size, pages } = await savedPdf(page);
  expect(name).toBe('Tarqel - INV-00001.pdf');
  expect(size).toBeLessThan(150_000);
  expect(pages).toHaveLength(1);
  const [sheet] = pages as [PdfPage];
  for (const words of [
    'محمّد',
    '(فرع 2)',
    '北京',
    names.en,
    'تاريخ الاستحقاق',
    '12 أكتوبر 2026',
    'الإجمالي غير شامل الضريبة',
    '230.00',
  ])
    expect(sheet.text).toContain(words);
  const { data, width, height } = await sheet.draw();
  const picture = { data: new Uint8ClampedArray(data), width, height, colorSpace: 'srgb' } as ImageData;
  const [code] = await readBarcodes(picture, { formats: ['QRCode'] });
  const values = Buffer.from(code?.text ?? '', 'base64');
  const fields: string[] = [];
  // The decoded bytes are a chain of fields: a tag byte, a length byte, then the value. The length
  // counts bytes and not letters, so the buffer is sliced before it is turned into text. The first
  // value has 10 Arabic letters of two bytes and a space, 21 bytes, so the second field starts at
  // 0 + 2 + 21 = 23, and the third at 23 + 2 + 15 = 40. The tags themselves are skipped.
  for (let at = 0; at < values.length; at += 2 + (values[at + 1] ?? 0))
    fields.push(values.toString('utf8', at + 2, at + 2 + (values[at + 1] ?? 0)));
  expect(fields).toEqual(['رواق الخليج', '310245678900003', '2026-10-12T12:00:00Z', '230.00', '30.00']);
});

/**
 * Measurements of one printed sheet, taken inside the print frame. They travel as JSON, so the
 * type may hold plain values only.
 */
interface Sheet {
  fits: boolean;
  /** Expects that nothing overflows the page. */
  whole: boolean;
  /**
   * Offset of the sheet's first child from the top in pixels, which shows the room left for a
   * letterhead.
   */
  free: number;
  rows: number;
  heads: number;
  notes: number;
  /**
   * Number of totals, signature and footer blocks on the sheet, 3 when it has one of each.
   */
  ends: number;
}

/** The pages that the open document sends to the printer. */
async function printed(page: Page): Promise<Sheet[]> {
  // The title carries the result out of the page. It is emptied first because a test may print
  // several documents in turn, and the wait below would otherwise accept the previous result.
  await page.evaluate(() => {
    document.title = '';
    const get = Object.getOwnPropertyDescriptor(HTMLIFrameElement.prototype, 'contentWindow')?.get as () => Window;
    // Reading contentWindow now replaces print on the window it returns, so the page's own code
    // calls the measurement and no print dialog opens. Only the getter is redefined and the
    // property stays configurable, so a later call can wrap it again; the outermost getter assigns
    // print last and wins.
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
  // Waits until print has been called. Without any sheet the title would be "[]", which doesn't
  // contain this word, so the wait fails instead of returning an empty list that would satisfy
  // every check made with `every`.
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
  await open(page, 'INV-00002');
  const { pages } = await savedPdf(page);
  const sheets = await printed(page);
  expect(sheets).toHaveLength(pages.length);
  // Collects the line labels across all pages in reading order. The exact comparison with 1 to 60
  // fails on a line that is lost at a page break, drawn twice or moved.
  const lines = pages.flatMap(({ text }) => text.match(/بند \d+/g) ?? []);
  expect(lines).toEqual(Array.from({ length: 60 }, (_, i) => `بند ${i + 1}`));
  expect(sheets.every((sheet) => sheet.fits && sheet.heads === 1 && sheet.rows >= 2)).toBe(true);
  expect(sheets.every((sheet) => sheet.free >= 150)).toBe(true); // each of these papers has a letterhead
  // Four sheets, with the totals, signatures and footer together on the last one.
  expect(sheets.map((sheet) => sheet.ends)).toEqual([0, 0, 0, 3]);
  expect(sheets.reduce((rows, sheet) => rows + sheet.rows, 0)).toBe(60);
});

/** What the open document sends to the printer, as a page of its own. */
async function paperOf(page: Page): Promise<Page> {
  // Not awaited here, since the promise resolves only when the page prints, and that needs the
  // click below. Awaiting it at this point would wait forever.
  const markup = page.evaluate(
    () =>
      new Promise<string>((done) => {
        const watch = new MutationObserver(() => {
          const frame = document.querySelector<HTMLIFrameElement>('body > iframe');
          if (!frame) return;
          watch.disconnect();
          // The frame's print is replaced once its document has loaded, and the replacement hands
          // over the markup as it stands at the moment of printing.
          frame.addEventListener('load', () => {
            const paper = frame.contentWindow as Window;
            paper.print = () => done(paper.document.documentElement.outerHTML);
          });
        });
        watch.observe(document.body, { childList: true });
      }),
  );
  await page.getByRole('button', { name: /طباعة|Print/ }).click();
  const paper = await page.context().newPage();
  await paper.goto('/manifest.webmanifest'); // fonts have addresses of the server
  // The outer markup of the root element has no doctype. Without the added one the browser would
  // lay the page out in quirks mode, and the sizes could differ from the printed ones.
  await paper.setContent(`<!doctype html>${await markup}`);
  // Text drawn before its fonts have loaded would have other shapes and widths in the screenshot
  // or the exported file.
  await paper.evaluate(() => document.fonts.ready);
  return paper;
}

test('text copied from a printed invoice has its letters in order', async ({ page }) => {
  const name = 'شركة الأمل للشراء';
  await openBooks(page, 'sales', {
    lang: 'ar',
    change(d) {
      books(d);
      Object.assign(d.contacts[0] as object, { ar: name });
    },
  });
  await open(page, 'INV-00001');
  const library = await PDFiumLibrary.init();
  // Here the browser itself makes the PDF from the printed markup, unlike savedPdf, which reads
  // the file offered by the PDF button.
  const text = (await library.loadDocument(await (await paperOf(page)).pdf())).getPage(0).getText();
  for (const words of [name, 'تاريخ الإصدار', 'الإجمالي غير شامل الضريبة']) expect(text).toContain(words);
});

/** How much the means of squares of 12 pixels differ between two pictures of a page, at most, from 0 to 255. */
const differenceOf = (page: Page, bitmap: Awaited<ReturnType<PdfPage['draw']>>, png: Buffer): Promise<number> =>
  page.evaluate(
    async ([pixels, width, height, png]) => {
      const shown = new Image();
      shown.src = `data:image/png;base64,${png}`;
      await shown.decode();
      const pen = new OffscreenCanvas(width, height).getContext('2d') as OffscreenCanvasRenderingContext2D;
      pen.drawImage(shown, 0, 0);
      const { data } = pen.getImageData(0, 0, width, height);
      const drawn = atob(pixels);
      // One sum for each of the four channels of each square. A width of 794 gives 67 columns, the
      // last only 2 pixels wide, and a height of 1123 gives 94 rows.
      const differences = new Float64Array(Math.ceil(width / 12) * Math.ceil(height / 12) * 4);
      for (let i = 0; i < data.length; i++) {
        const [x, y] = [Math.floor(i / 4) % width, Math.floor(i / 4 / width)];
        const square = Math.floor(y / 12) * Math.ceil(width / 12) + Math.floor(x / 12);
        // Differences keep their sign, so a letter shifted slightly within its square nearly
        // cancels out, while a missing or recoloured area remains. For x = 30 and y = 25 the
        // square is 2 * 67 + 2 = 136, and its channels are at 544 to 547. Cut squares at the edges
        // are also divided by 144 and so weigh less.
        (differences[4 * square + (i % 4)] as number) += (drawn.charCodeAt(i) - (data[i] as number)) / 144;
      }
      return Math.max(...differences.map(Math.abs));
    },
    [Buffer.from(bitmap.data).toString('base64'), bitmap.width, bitmap.height, png.toString('base64')] as const,
  );

for (const lang of ['ar', 'en'] as const)
  test(`a PDF file looks like the printed page (${lang})`, async ({ page }) => {
    const logo = `data:image/png;base64,${readFileSync('public/icons/icon-192.png', 'base64')}`;
    await openBooks(page, 'sales', {
      lang,
      change(d) {
        books(d);
        d.settings.brand = { color: '#0f4f55', accent: '#c2410c', logo, ftrMode: 'image', ftrImg: logo, footer: 'الرياض 12345' };
        const price = 123_456_789_012.34; // scales the table down
        const lines = [{ desc: 'بند (أ) - Item 5%', qty: 1234.567, price, disc: 5, tax: 'S', acc: '4104' }];
        // The overrides stand after the spread, or the issued status and the empty lines of the
        // base would win.
        d.sales.push({ ...invoice('d', 'INV-00003', 0), status: 'draft', lines });
      },
    });
    // The draft is found by its status, as the other two invoices are issued.
    await page.getByRole('row', { name: /مسودة|Draft/ }).click();
    const { pages } = await savedPdf(page);
    const paper = await paperOf(page);
    // The screenshot is drawn at its own size from the top left corner, so it must cover exactly
    // the page that was rendered from the PDF.
    await paper.setViewportSize({ width: 794, height: 1123 });
    expect(pages).toHaveLength(1);
    const bitmap = await (pages[0] as PdfPage).draw();
    expect(await differenceOf(paper, bitmap, await paper.screenshot())).toBeLessThan(30);
  });

test('a long report has each of its rows once, in order', async ({ page }) => {
  const count = 1000;
  await openBooks(page, 'reports', {
    change(d) {
      for (let n = 1; n <= count; n++) {
        d.contacts.push({ id: `c${n}`, kind: 'customer', code: `C-${n}`, ar: `عميل ${n}`, en: `Customer ${n}` });
        // Amounts fall as the numbers rise, from 1000 before tax for customer 1 to 1 for customer
        // 1000. The expected order from 1 to 1000 is thus also that of falling balances.
        const lines = [{ desc: 'x', qty: 1, price: count + 1 - n, tax: 'S', acc: '4101' }];
        const sale = { ...invoice(`s${n}`, `INV-${n}`, 0), ct: `c${n}`, lines };
        d.sales.push(sale);
        const line = { acc: '1103', dr: 1.15 * (count + 1 - n), cr: 0, proj: '', cc: '', ct: `c${n}`, note: '' };
        const entry = {
          id: `e${n}`,
          no: `JV-${n}`,
          date: sale.date,
          memo: '',
          ref: '',
          status: 'posted' as const,
          at: sale.date,
        };
        // Debits the customer's account and credits the same amount without a contact, so each
        // entry balances: 1150 on both sides for the first customer.
        d.entries.push({ ...entry, lines: [line, { ...line, acc: '4101', dr: 0, cr: line.dr, ct: '' }] });
      }
    },
  });
  await page.getByRole('button', { name: 'Aging report' }).click();
  const { pages } = await savedPdf(page);
  const rows = pages.flatMap(({ text }) => text.match(/Customer \d+/g) ?? []);
  expect(rows).toEqual(Array.from({ length: count }, (_, i) => `Customer ${i + 1}`));
  const sheets = await printed(page);
  expect(sheets).toHaveLength(pages.length);
  expect(sheets.every((sheet) => sheet.fits && sheet.whole)).toBe(true);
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
  // Scaling must not cost any rows: the 30 identical lines are counted over all sheets.
  expect(sheets.reduce((rows, sheet) => rows + sheet.rows, 0)).toBe(30);
});

test('long notes continue on the next page, and signatures never stand alone on a page', async ({ page }) => {
  // Neighbouring lengths move the end of the notes down in small steps, so that the closing blocks
  // meet the page end in different positions. The 90 makes the notes run much longer.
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
    // Each line of the notes is printed as one paragraph, so an equal sum means that none was
    // dropped or repeated at a break.
    expect(sheets.reduce((notes, sheet) => notes + sheet.notes, 0)).toBe(length);
    const last = sheets.at(-1) as Sheet;
    expect(last.ends).toBeGreaterThanOrEqual(2);
    // The last sheet must hold at least one table row or note beside its closing blocks.
    expect(last.rows + last.notes).toBeGreaterThan(0);
    // Closes the document so that the next row can be clicked.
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
  // The image header is refused while no image has been uploaded for it, so the test returns to
  // the automatic header before the preview.
  await expect(dialog.getByRole('alert')).toContainText('Upload the header image');
  await dialog.getByLabel('Top of the page').selectOption('auto');
  await dialog.getByRole('button', { name: 'Preview on a document' }).click();
  const sheet = page.getByRole('dialog', { name: 'Print preview' }).locator('.pf');
  await expect(sheet).toContainText('INV-00002');
  // The same colour as entered above, since 0f, 4f and 55 are 15, 79 and 85.
  await expect(sheet.locator('h1')).toHaveCSS('color', 'rgb(15, 79, 85)');
  // The chosen file is an icon of 512 pixels, and the form holds it reduced to 256.
  expect(await sheet.locator('.pf-co img').evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(256);
});
