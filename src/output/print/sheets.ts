import { type Html, html } from '../../kernel/html.ts';
import { elementOf } from '../../kernel/morph.ts';
import { P } from '../../kernel/state.ts';
import { L, withoutMarks } from '../../kernel/texts.ts';
import forms from '../forms/forms.css?inline';
import { dataAddress } from '../pictures.ts';
import statements from '../statements/statements.css?inline';
import { FONT_FACES } from './font-faces.ts';
import { paginate, WIDTH } from './paginate.ts';
import { PAGE, type PdfPage, writePDF } from './pdf.ts';
import { printFrame } from './print-frame.ts';

export { fsBuild } from '../statements/statements.ts';

/** Lays out forms as pages, then prints them or writes them to a PDF. Both show the same pages. Loaded on first use. */

async function embedded(url: string): Promise<string> {
  const answer = await fetch(url);
  if (!answer.ok) throw new Error(`${url}: ${answer.status}`);
  return dataAddress(await answer.blob());
}

const LOOK = forms + statements;

let style: Promise<string> | undefined;

/** The form styles with embedded fonts, because an SVG image can't load files. */
async function styleSheet(): Promise<string> {
  const faces = FONT_FACES.replace(/,\s*url\([^)]+\)\s*format\(["']?woff["']?\)/g, '');
  const urls = [...faces.matchAll(/url\(["']?([^)"']+)["']?\)/g)].map(([, url]) => url as string);
  const data = await Promise.all(urls.map(embedded));
  return urls.reduce((css, url, i) => css.replace(url, data[i] as string), faces) + LOOK;
}

/** Lays out forms off screen, isolated from the page's styles, and passes their pages to `use`. */
export async function withSheets<R>(markup: Html, use: (sheets: HTMLElement[], css: string) => Promise<R>): Promise<R> {
  style ??= styleSheet();
  const css = await style.catch((error) => {
    style = undefined;
    throw error;
  });
  const host = elementOf(html`<div inert data-own style="position:fixed;top:0;left:-10000px;width:${WIDTH}px"></div>`);
  const place = host.attachShadow({ mode: 'open' });
  const look = document.createElement('style');
  look.textContent = LOOK;
  place.append(look, elementOf(html`<div>${markup}</div>`));
  document.body.append(host);
  try {
    host.getBoundingClientRect(); // starts loading the fonts
    await document.fonts.ready;
    await Promise.all([...place.querySelectorAll('img')].map((image) => image.decode().catch(() => {})));
    for (const sheet of place.querySelectorAll<HTMLElement>('.pf')) paginate(sheet);
    return await use([...place.querySelectorAll<HTMLElement>('.pf')], css);
  } finally {
    host.remove();
  }
}

/** Pixels of the PDF image per pixel of the page. */
const SCALE = 2;

const XHTML = 'http://www.w3.org/1999/xhtml';

/** A section of a page as SVG. */
const sectionOf = (body: string, css: string, top: number, height: number): Html => html`
  <svg xmlns="http://www.w3.org/2000/svg" width="${WIDTH}" height="${Math.ceil(height)}">
    <foreignObject width="${WIDTH}" height="${Math.ceil(height)}">
      <style xmlns="${XHTML}">${css}</style>
      <div xmlns="${XHTML}" style="width:${WIDTH}px;height:${height}px;overflow:hidden">
        <div style="margin-top:${-top}px">${html.trusted(body)}</div>
      </div>
    </foreignObject>
  </svg>
`;

/** Renders a page as image. A page that is too tall, because a part of it can't be split, continues on the next. */
async function render(sheet: HTMLElement, css: string): Promise<PdfPage[]> {
  const page = (WIDTH * PAGE.height) / PAGE.width;
  const total = sheet.getBoundingClientRect().height;
  const body = new XMLSerializer().serializeToString(sheet);
  const pages: PdfPage[] = [];
  // Pages are a fraction of a pixel taller than A4; that must not add an empty page.
  for (let top = 0; top === 0 || total - top > 4; top += page) {
    const height = Math.min(page, total - top);
    const image = new Image(WIDTH, Math.ceil(height));
    image.alt = '';
    image.style.cssText = 'position:fixed;left:-10000px;top:0';
    image.src = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(sectionOf(body, css, top, height).text)}`;
    document.body.append(image);
    try {
      await image.decode();
      // Embedded fonts of the SVG are available one task after it has loaded.
      await new Promise((done) => setTimeout(done, 30));
      const canvas = document.createElement('canvas');
      canvas.width = WIDTH * SCALE;
      canvas.height = Math.round(height * SCALE);
      const pen = canvas.getContext('2d') as CanvasRenderingContext2D;
      pen.fillStyle = '#fff';
      pen.fillRect(0, 0, canvas.width, canvas.height);
      pen.drawImage(image, 0, 0, canvas.width, image.height * SCALE);
      const jpeg = await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/jpeg', 0.92));
      if (!jpeg) throw new Error('the page could not be drawn');
      pages.push({ jpeg: new Uint8Array(await jpeg.arrayBuffer()), width: canvas.width, height: canvas.height });
    } finally {
      image.remove();
    }
  }
  return pages;
}

/** Renders pages into a PDF. */
export async function pdfOf(sheets: readonly HTMLElement[], css: string, title: string, numbered = false): Promise<Blob> {
  const pages: PdfPage[] = [];
  for (const sheet of sheets) pages.push(...(await render(sheet, css)));
  return writePDF(pages, title, numbered);
}

/** Opens the print dialog for pages. */
export const printSheets = (sheets: readonly HTMLElement[], css: string, title: string): Promise<void> =>
  printFrame(html`<!doctype html>`, (page) => {
    const look = page.createElement('style');
    look.textContent = `${css}@page { size: A4; margin: 0; } body { margin: 0; }`;
    page.title = withoutMarks(title); // the name of the file when it is printed to a PDF
    page.documentElement.lang = P.lang;
    page.documentElement.dir = L('rtl', 'ltr');
    page.head.append(look);
    page.body.append(...sheets.map((sheet) => page.importNode(sheet, true)));
  });
