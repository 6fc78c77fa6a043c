import { type Html, html } from '../../kernel/html.ts';
import { elementOf } from '../../kernel/morph.ts';
import { P } from '../../kernel/state.ts';
import { L, withoutMarks } from '../../kernel/texts.ts';
import { inSlices, pause } from '../../shell/slices.ts';
import type { PrintedForm } from '../forms/form.ts';
import forms from '../forms/forms.css?inline';
import { drawPdf, WIDTH } from '../pdf/drawing.ts';
import { type FindFonts, loadFonts } from '../pdf/font-files.ts';
import statements from '../statements/statements.css?inline';
import { FONT_FACES } from './font-faces.ts';
import { paginate } from './paginate.ts';
import { printFrame } from './print-frame.ts';

export { fsBuild } from '../statements/statements.ts';

/** Lays out forms as pages, then prints them or writes them to a PDF. Both show the same pages. Loaded on first use. */

const LOOK = forms + statements;

/** An empty place off screen with the look of forms, isolated from the page's styles. */
function offScreen(): { host: HTMLElement; desk: HTMLElement } {
  const style = `position:fixed;top:0;left:-10000px;width:${WIDTH}px;visibility:hidden`; // hidden, it isn't painted
  const host = elementOf(html`<div inert data-own style="${style}"></div>`);
  const look = document.createElement('style');
  look.textContent = LOOK;
  const desk = document.createElement('div');
  host.attachShadow({ mode: 'open' }).append(look, desk);
  document.body.append(host);
  return { host, desk };
}

/** Loads the fonts of a text first: it would be laid out again when they arrive. */
const loadFaces = (text: string): Promise<unknown> =>
  Promise.all(
    [400, 600].map((weight) =>
      document.fonts
        .load(`${weight} 1em "Forms Arabic", "IBM Plex Sans Arabic", Sora`, [...new Set(text)].join(''))
        .catch(console.error),
    ),
  );

/** Lays out forms off screen, isolated from the page's styles, and passes their pages to `use`. */
export async function withSheets<R>(
  markup: Html,
  use: (sheets: HTMLElement[]) => Promise<R>,
  complete?: PrintedForm['complete'],
): Promise<R> {
  // The markup of thousands of lines has taken a while, and so do its elements and their layout.
  await pause();
  const content = elementOf(html`<div>${markup}</div>`);
  await pause();
  if (complete) await inSlices(complete(content));
  await loadFaces(content.textContent);
  await Promise.all([...content.querySelectorAll('img')].map((image) => image.decode().catch(() => {})));
  const { host, desk } = offScreen();
  try {
    desk.append(content);
    for (const sheet of content.querySelectorAll<HTMLElement>('.pf')) await inSlices(paginate(sheet));
    // Hundreds of pages would be laid out again.
    content.remove();
    await pause();
    return await use([...content.querySelectorAll<HTMLElement>('.pf')]);
  } finally {
    host.remove();
  }
}

/** Handles pages one by one. The work can be interrupted in between. */
function* eachOf(sheets: readonly HTMLElement[], handle: (sheet: HTMLElement) => unknown): Generator<void> {
  for (const sheet of sheets) {
    handle(sheet);
    yield;
  }
}

let fonts: Promise<FindFonts> | undefined;

/** The fonts as files, to be written into PDFs. */
function fontFiles(): Promise<FindFonts> {
  fonts ??= loadFonts(FONT_FACES).catch((error) => {
    fonts = undefined;
    throw error;
  });
  return fonts;
}

/** Writes pages to a PDF. */
export async function pdfOf(sheets: readonly HTMLElement[], title: string): Promise<Blob> {
  const { host, desk } = offScreen();
  try {
    const drawing = drawPdf(await fontFiles(), title);
    const draw = (sheet: HTMLElement): void => {
      desk.replaceChildren(sheet);
      drawing.add(sheet);
    };
    await inSlices(eachOf(sheets, draw));
    return await drawing.end();
  } finally {
    host.remove();
  }
}

/** Opens the print dialog for pages. */
export const printSheets = (sheets: readonly HTMLElement[], title: string): Promise<void> =>
  printFrame(html`<!doctype html>`, async (page) => {
    const look = page.createElement('style');
    look.textContent = `${FONT_FACES}${LOOK}@page { size: A4; margin: 0; } body { margin: 0; }`;
    page.title = withoutMarks(title); // the name of the file when it is printed to a PDF
    page.documentElement.lang = P.lang;
    page.documentElement.dir = L('rtl', 'ltr');
    page.head.append(look);
    await Promise.allSettled(Array.from(page.fonts, (face) => face.load()));
    const layOut = (sheet: HTMLElement): void => {
      page.body.append(sheet);
      sheet.getBoundingClientRect();
    };
    await inSlices(eachOf(sheets, layOut));
  });
