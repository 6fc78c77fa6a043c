import { type Html, html } from '../../kernel/html.ts';
import { elementOf } from '../../kernel/morph.ts';
import { P } from '../../kernel/state.ts';
import { L, withoutMarks } from '../../kernel/texts.ts';
import forms from '../forms/forms.css?inline';
import { dataAddress } from '../pictures.ts';
import statements from '../statements/statements.css?inline';
import { newCanvas, startEncoders } from './encoders.ts';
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

/** Places content off screen with the look of forms, isolated from the page's styles. */
function placeOffScreen(content: HTMLElement): HTMLElement {
  const host = elementOf(html`<div inert data-own style="position:fixed;top:0;left:-10000px;width:${WIDTH}px"></div>`);
  const look = document.createElement('style');
  look.textContent = LOOK;
  host.attachShadow({ mode: 'open' }).append(look, content);
  document.body.append(host);
  return host;
}

/** Loads the usual fonts first: a long report would be laid out again when they arrive. */
const loadFonts = (): Promise<unknown> =>
  Promise.all(
    [400, 600].map((weight) =>
      document.fonts.load(`${weight} 1em "Forms Arabic", "IBM Plex Sans Arabic", Sora`, 'ترقل Tarqel').catch(console.error),
    ),
  );

/** Lays out forms off screen, isolated from the page's styles, and passes their pages to `use`. */
export async function withSheets<R>(markup: Html, use: (sheets: HTMLElement[], css: string) => Promise<R>): Promise<R> {
  style ??= styleSheet();
  const css = await style.catch((error) => {
    style = undefined;
    throw error;
  });
  await loadFonts();
  const content = elementOf(html`<div>${markup}</div>`);
  const host = placeOffScreen(content);
  try {
    host.getBoundingClientRect(); // starts loading the fonts
    await document.fonts.ready;
    await Promise.all([...content.querySelectorAll('img')].map((image) => image.decode().catch(() => {})));
    for (const sheet of content.querySelectorAll<HTMLElement>('.pf')) paginate(sheet);
    // Hundreds of pages would be laid out again.
    content.remove();
    return await use([...content.querySelectorAll<HTMLElement>('.pf')], css);
  } finally {
    host.remove();
  }
}

/** Pixels of the PDF image per pixel of the page. */
const SCALE = 2;

const XHTML = 'http://www.w3.org/1999/xhtml';

/** A page of the PDF: a part of a sheet, or all of it. */
interface Section {
  body: string;
  top: number;
  height: number;
}

function heightOf(sheet: HTMLElement): number {
  const host = placeOffScreen(sheet);
  const { height } = sheet.getBoundingClientRect();
  host.remove();
  return height;
}

/** The sections of a sheet. One that is too tall, because a part of it can't be split, continues on the next page. */
function* sectionsOf(sheet: HTMLElement): Generator<Section> {
  const page = (WIDTH * PAGE.height) / PAGE.width;
  const total = heightOf(sheet);
  const body = new XMLSerializer().serializeToString(sheet);
  // Pages are a fraction of a pixel taller than A4; that must not add an empty page.
  for (let top = 0; top === 0 || total - top > 4; top += page) yield { body, top, height: Math.min(page, total - top) };
}

/** The number of pages drawn from one image, as each image reads the fonts anew. */
const TOGETHER = 4;

function* groupsOf(sheets: readonly HTMLElement[]): Generator<Section[]> {
  let group: Section[] = [];
  for (const sheet of sheets)
    for (const section of sectionsOf(sheet)) {
      group.push(section);
      if (group.length < TOGETHER) continue;
      yield group;
      group = [];
    }
  if (group.length) yield group;
}

/** Pixels from one page to the next in an image of several pages. */
const STEP = Math.ceil((WIDTH * PAGE.height) / PAGE.width);

/** Pages one below the other as SVG. */
const drawingOf = (sections: readonly Section[], css: string): Html => html`
  <svg xmlns="http://www.w3.org/2000/svg" width="${WIDTH}" height="${STEP * sections.length}">
    <foreignObject width="${WIDTH}" height="${STEP * sections.length}">
      <style xmlns="${XHTML}">${css}</style>
      ${sections.map(
        ({ body, top, height }) => html`
          <div xmlns="${XHTML}" style="width:${WIDTH}px;height:${STEP}px;overflow:hidden">
            <div style="height:${height}px;overflow:hidden">
              <div style="margin-top:${-top}px">${html.trusted(body)}</div>
            </div>
          </div>
        `,
      )}
    </foreignObject>
  </svg>
`;

/** Draws pages. */
async function draw(sections: readonly Section[], css: string): Promise<ImageBitmap[]> {
  const image = new Image(WIDTH, STEP * sections.length);
  image.alt = '';
  image.style.cssText = 'position:fixed;left:-10000px;top:0';
  image.src = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(drawingOf(sections, css).text)}`;
  document.body.append(image);
  try {
    await image.decode();
    // Embedded fonts of the SVG are available one task after it has loaded.
    await new Promise((done) => setTimeout(done, 30));
    const pictures: ImageBitmap[] = [];
    for (const [i, { height }] of sections.entries()) {
      const canvas = newCanvas(WIDTH * SCALE, Math.round(height * SCALE));
      const pen = canvas.getContext('2d') as CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;
      pen.fillStyle = '#fff';
      pen.fillRect(0, 0, canvas.width, canvas.height);
      pen.drawImage(image, 0, -STEP * i * SCALE, canvas.width, image.height * SCALE);
      pictures.push('transferToImageBitmap' in canvas ? canvas.transferToImageBitmap() : await createImageBitmap(canvas));
      // Let the page answer between two pages.
      await new Promise((done) => setTimeout(done));
    }
    return pictures;
  } finally {
    image.remove();
  }
}

/** Renders pages into a PDF. */
export async function pdfOf(sheets: readonly HTMLElement[], css: string, title: string, numbered = false): Promise<Blob> {
  const encoders = startEncoders(sheets.length);
  const encode = async (picture: ImageBitmap): Promise<PdfPage> => {
    const { width, height } = picture;
    return { jpeg: await encoders.encode(picture), width, height };
  };
  try {
    const pages: PdfPage[] = [];
    let encoding: Promise<PdfPage[]> | undefined;
    for (const group of groupsOf(sheets)) {
      const pictures = await draw(group, css);
      // Drawing goes on while the pages before are encoded, but not further: each takes 14 MB until then.
      if (encoding) pages.push(...(await encoding));
      encoding = Promise.all(pictures.map(encode));
    }
    if (encoding) pages.push(...(await encoding));
    return writePDF(pages, title, numbered);
  } finally {
    encoders.close();
  }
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
