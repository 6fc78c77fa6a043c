import { type Html, html } from '../../kernel/html.ts';
import { fail, L } from '../../kernel/texts.ts';
import { FONT_FACES } from '../../output/print/font-faces.ts';
import { printFrame } from '../../output/print/print-frame.ts';
import slip from './slip.css?inline';

/** Prints on the roll of the till. Loaded on first use. */

const MARGIN = 3;
/** Millimetres of a pixel. */
const PIXEL = 25.4 / 96;

/** Gives the page the length of its content: browsers know no pages of any length. */
async function fitPage(page: Document, width: number): Promise<void> {
  await page.fonts.ready;
  const length = Math.ceil(page.body.getBoundingClientRect().height * PIXEL) + 2 * MARGIN + 1;
  const style = page.createElement('style');
  style.textContent = `@page { size: ${width}mm ${Math.max(length, width)}mm; margin: ${MARGIN}mm; }`;
  page.head.append(style);
}

export async function printRoll(content: Html, width: number): Promise<void> {
  const page = html`
    <!doctype html>
    <html lang="${L('ar', 'en')}" dir="${L('rtl', 'ltr')}">
      <head>
        <meta charset="utf-8">
        <title>Tarqel</title>
        <style>${html.trusted(`${FONT_FACES}\n${slip}`)}</style>
      </head>
      <body class="slip${width > 60 ? '' : ' w58'}" style="inline-size:${width - 2 * MARGIN}mm">
        ${content}
      </body>
    </html>
  `;
  await printFrame(page, (page) => fitPage(page, width)).catch((error) => {
    console.error(error);
    fail('تعذرت الطباعة', 'Printing failed');
  });
}
