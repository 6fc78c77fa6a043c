import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { PDFiumLibrary, type PDFiumPage } from '@hyzyla/pdfium';
import { answer } from '../own-process.ts';
import type { PdfAnswer, PdfPage, PdfWork } from './pdf.ts';
import { grayPng } from './png.ts';

/** Draws pages of a PDF file in a process of its own, see `pagesOf`. */

/** Pixels per point: 150 dpi, enough for small print. */
const SCALE = 150 / 72;
/** A page in A4 has 2.2 million pixels. Without this limit, a page of several metres would take gigabytes. */
const MOST_PIXELS = 3e6;
const LONGEST_TEXT = 20_000;
/**
 * A page with a picture of 600 dpi takes 150 MB. The library asks for the memory of a decoded picture before it decodes
 * it, and leaves out the picture when it gets none. That also holds for pictures within forms and patterns.
 */
const MOST_MEMORY = 256 * 2 ** 20;
let isTooLarge = false;

/** Starts the library with a limit to its memory. */
function startLibrary(): Promise<PDFiumLibrary> {
  const file = createRequire(import.meta.url).resolve('@hyzyla/pdfium/pdfium.wasm');
  return PDFiumLibrary.init({
    instantiateWasm(imports, done) {
      const env = imports['env'] as { emscripten_resize_heap(bytes: number): number };
      const grow = env.emscripten_resize_heap;
      env.emscripten_resize_heap = (bytes) => {
        // The number arrives with a sign.
        if (bytes >>> 0 <= MOST_MEMORY) return grow(bytes);
        isTooLarge = true;
        return 0;
      };
      const instance = new WebAssembly.Instance(new WebAssembly.Module(readFileSync(file)), imports);
      done(instance);
      return instance.exports;
    },
  });
}

async function drawn(page: PDFiumPage): Promise<PdfPage> {
  const text = page.getText().slice(0, LONGEST_TEXT);
  const { originalWidth, originalHeight } = page.getOriginalSize();
  const scale = Math.min(SCALE, Math.sqrt(MOST_PIXELS / (originalWidth * originalHeight)));
  const { width, height, data } = await page.render({ scale, colorSpace: 'Gray', renderFormFields: true });
  return { text, picture: grayPng(width, height, data) };
}

async function drawAll({ bytes, from, to }: PdfWork): Promise<PdfAnswer> {
  const file = await (await startLibrary()).loadDocument(bytes);
  const count = file.getPageCount();
  const pages: PdfPage[] = [];
  for (let at = from; at < Math.min(to, count) && !isTooLarge; at++) pages.push(await drawn(file.getPage(at)));
  return isTooLarge ? 'too large' : { count, pages };
}

answer((work: PdfWork) =>
  drawAll(work).catch((error): PdfAnswer => {
    if (isTooLarge) return 'too large';
    throw error;
  }),
);
