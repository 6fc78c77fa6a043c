/*
 * Turns label rows into a complete HTML document and prints it through a frame. labelsPrint checks
 * the number of copies, has the QR pictures drawn, builds the pages and wraps them with their
 * styles and page size. Refusals and failures are thrown by fail, so the caller has to catch and
 * show them.
 */
import { type Html, html } from '../../kernel/html.ts';
import { fail, L } from '../../kernel/texts.ts';
import { FONT_FACES } from '../../output/print/font-faces.ts';
import { printFrame } from '../../output/print/print-frame.ts';
import { IN_FRAME } from '../../shell/downloads/host.ts';
import { qrDataURL } from '../../tenancy/two-step.ts';
import { labelCount, labelPages } from './label-sheets.ts';
import { type LabelContent, type LabelRow, labelContent, labelSize } from './labels.ts';
import sticker from './sticker.css?inline';

/** Prints labels. Loaded on first use. */

const MOST = 3000;

declare global {
  /** The last label document that was built, for programs that print it themselves. */
  var __lastLabels: string | undefined;
}

/** The pictures of all QR codes by their values. One that can't be drawn is left out. */
async function qrPictures(rows: readonly LabelRow[]): Promise<Map<string, string>> {
  const pictures = new Map<string, string>();
  // The set makes rows with the same value share one picture, and rows without a QR value are
  // skipped below.
  for (const value of new Set(rows.map((row) => row.qr))) {
    const picture = value && (await qrDataURL(value));
    if (picture) pictures.set(value, picture);
  }
  return pictures;
}

function labelDocument(pages: readonly Html[], pageSize: string): Html {
  // The page takes the size of the label with no margin, so that nothing shifts the label on the
  // paper.
  const look = `${FONT_FACES}\n${sticker}\n@page { size: ${pageSize}; margin: 0; }`;
  return html`
    <!doctype html>
    <html lang="${L('ar', 'en')}" dir="${L('rtl', 'ltr')}" class="labelpages">
      <head>
        <meta charset="utf-8">
        <title>Labels</title>
        <style>${html.trusted(look)}</style>
      </head>
      <body>${pages}</body>
    </html>
  `;
}

/** Prints every row as often as it has copies. */
export async function labelsPrint(rows: readonly LabelRow[], tpl: string, content: LabelContent = labelContent()): Promise<void> {
  const count = labelCount(rows);
  // Both limits are checked before the pictures are drawn, which is the slow part. 3000 labels
  // still pass, 3001 do not.
  if (!count) fail('حدد عدد النسخ', 'Set the number of copies');
  if (count > MOST) fail('الحد الأقصى 3000 ملصق في المرة', 'Up to 3000 labels at a time');
  const size = labelSize(tpl);
  // The pictures must be ready first, since the pages are put together in one go from the finished
  // map.
  const pages = labelPages(rows, tpl, await qrPictures(rows), content);
  // Sheets are printed on A4. Otherwise a page is one label, so a size of 50 by 25 gives "50mm
  // 25mm".
  const page = labelDocument(pages, size.sheet ? 'A4' : `${size.w}mm ${size.h}mm`);
  // This is set before the refusal below, so a program that prints by itself gets the document
  // even inside a frame.
  globalThis.__lastLabels = page.text;
  if (IN_FRAME)
    fail(
      'الطباعة غير متاحة داخل هذه الصفحة. استخدم النسخة المستقلة',
      'Printing is not available inside this page. Use the standalone version',
    );
  // The technical error is logged, and the user gets a short message in its place.
  await printFrame(page).catch((error) => {
    console.error(error);
    fail('تعذرت الطباعة', 'Printing failed');
  });
}
