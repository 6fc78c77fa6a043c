import { createQueue } from '../base/queue.ts';
import { resultOf } from '../own-process.ts';
import { busy, Refusal } from '../refusals.ts';

/** Pages of PDF files as pictures, so that any model that sees pictures can read them. */

export interface PdfPage {
  /** The text of the page. The picture may lack letters whose font isn't embedded in the file. */
  text: string;
  /** A PNG file. */
  picture: Uint8Array<ArrayBuffer>;
}

interface PdfPages {
  /** The number of pages in the whole file. */
  count: number;
  pages: PdfPage[];
}

/** The answer of the process. */
export type PdfAnswer = PdfPages | 'too large';

export interface PdfWork {
  bytes: Uint8Array<ArrayBuffer>;
  /** The first page, from 0, and the one after the last. */
  from: number;
  to: number;
}

const LONGEST_MS = 60_000;
/** Drawing takes a processor core and much memory. Lanes are companies. */
const drawingTurn = createQueue({ atOnce: 2, perLane: 1, waiting: 50 });

const unreadable = (): Refusal =>
  new Refusal(
    422,
    'تعذر فتح ملف PDF. قد يكون تالفاً أو محمياً بكلمة مرور',
    'The PDF file could not be opened. It may be damaged or protected by a password',
  );

const tooLarge = (): Refusal =>
  new Refusal(
    422,
    'في ملف PDF صورة كبيرة جداً. امسح المستند بدقة 300 نقطة في البوصة',
    'The PDF file has a picture that is too large. Scan the document with 300 dpi',
  );

async function draw(work: PdfWork): Promise<PdfPages> {
  const answer = await resultOf<PdfAnswer>('ai/pdf-process', work, { longest: LONGEST_MS }).catch((error) => {
    if (error.name === 'TimeoutError') throw busy();
    console.error('PDF:', error.message);
    throw unreadable();
  });
  if (answer === 'too large') throw tooLarge();
  return answer;
}

export const pagesOf = (work: PdfWork, company: string): Promise<PdfPages> => drawingTurn(company, () => draw(work));
