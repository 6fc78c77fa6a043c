import { parentPort, workerData } from 'node:worker_threads';
import { PDFiumLibrary, type PDFiumPage } from '@hyzyla/pdfium';
import type { PdfPage, PdfPages, PdfWork } from './pdf.ts';
import { grayPng } from './png.ts';

/** Draws pages of a PDF file in a thread, see `pagesOf`. */

/** Pixels per point: 150 dpi, enough for small print. */
const SCALE = 150 / 72;
/** A page in A4 has 2.2 million pixels. Without this limit, a page of several metres would take gigabytes. */
const MOST_PIXELS = 3e6;
const LONGEST_TEXT = 20_000;

async function drawn(page: PDFiumPage): Promise<PdfPage> {
  const text = page.getText().slice(0, LONGEST_TEXT);
  const { originalWidth, originalHeight } = page.getOriginalSize();
  const scale = Math.min(SCALE, Math.sqrt(MOST_PIXELS / (originalWidth * originalHeight)));
  const { width, height, data } = await page.render({ scale, colorSpace: 'Gray', renderFormFields: true });
  return { text, picture: grayPng(width, height, data) };
}

const { bytes, from, to } = workerData as PdfWork;
const library = await PDFiumLibrary.init();
const file = await library.loadDocument(bytes);
const count = file.getPageCount();
const pages: PdfPage[] = [];
for (let at = from; at < Math.min(to, count); at++) pages.push(await drawn(file.getPage(at)));
const answer: PdfPages = { count, pages };
parentPort?.postMessage(answer);
