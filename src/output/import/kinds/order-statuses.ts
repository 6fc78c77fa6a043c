import { textOf } from '../file/column-contents.ts';
import { wordsOf } from '../file/import-columns.ts';
import type { FileRow } from '../file/import-rows.ts';

/** Tells by what a store says about an order whether it is a sale. A text counts when all of it is understood; others are asked. */

const MEANINGS = {
  sale: /^(?:sale|paid|delivered|completed?|fulfilled|shipped|processing|confirmed|captured|تم (?:دفع|توصيل|تسليم|شحن|تنفيذ)|مدفوع|مكتمله?|منفذ|بيع|قيد تنفيذ|جاري تجهيز)$/,
  none: /^(?:cancell?ed|void(?:ed)?|refund(?:ed)?|returned|(?:payment )?(?:failed|declined)|rejected|expired|abandoned|ملغ[يا]ه?|(?:تم )?(?:(?:ال)?غاء|استرجاع|ارجاع|استرداد)|مسترجع|مسترد|مرتجع|فشل(?: دفع)?|مرفوض)$/,
  unpaid: /^(?:unpaid|not paid|(?:pending|awaiting) payment|payment pending|غير مدفوع|لم يتم دفع|(?:في |ب)?انتظار دفع)$/,
  // Says nothing about the payment.
  early: /^(?:new|open|unfulfilled|unshipped|not shipped|جديد|لم يشحن|لم يتم شحن|غير مشحون)$/,
};
/** `part` is a sale that was refunded in part. */
type Meaning = keyof typeof MEANINGS | 'part' | 'unknown';

const PARTLY = /(?:^| )(?:partial(?:ly)?|partly|part|جزئيا?|جزء)(?= |$)/;
/** Words that change nothing. */
const FILLERS = /(?:^| )(?:order|fully|طلب|بالكامل)(?= |$)/g;

function meaningOf(text: string, isPayment = false): Meaning {
  const words = wordsOf(text).replace(FILLERS, '').trim();
  if (PARTLY.test(words)) return meaningOf(words.replace(PARTLY, '')) === 'none' ? 'part' : 'unknown';
  if (isPayment && /^(?:pending|معلق)$/.test(words)) return 'unpaid';
  return (Object.keys(MEANINGS) as (keyof typeof MEANINGS)[]).find((meaning) => MEANINGS[meaning].test(words)) ?? 'unknown';
}

/** Whether a text is known to be the status of an order. */
export const isStatus = (text: string): boolean => meaningOf(text) !== 'unknown';

/** What the statuses of an order say. `payment` is that of its payment. */
export const meaningsOf = (texts: readonly string[], payment: string): ReadonlySet<Meaning> =>
  new Set(texts.map((text) => meaningOf(text, text === payment)));

/** Whether an order of which this is said is a sale. Nothing when only the user knows. */
export function isSale(meanings: ReadonlySet<Meaning>): boolean | undefined {
  if (!meanings.size) return true;
  if (meanings.has('none')) return false;
  if (meanings.has('unknown')) return undefined;
  const isPaid = meanings.has('sale') || meanings.has('part');
  // Paid on delivery, perhaps.
  if (meanings.has('unpaid')) return isPaid ? undefined : false;
  return isPaid || undefined;
}

/** The customer may have paid in another way since. */
const FAILED = /\b(?:failed|declined|rejected|expired)\b|فشل|مرفوض/;

/**
 * The rows of an order, except for cancelled or returned articles and failed payments. A refund with a minus stays. So does a row that
 * only its status tells from a sold one, unless the file has a row for each article: it may say what became of the whole order.
 * `answers` has what the user says of a status.
 */
export function soldRows(
  rows: readonly FileRow[],
  answers: ReadonlyMap<string, boolean>,
  areArticles: boolean,
): readonly FileRow[] {
  if (rows.length < 2) return rows;
  // Some stores write what holds for the whole order only once.
  const textIn = (row: FileRow, key: string): string => row.text(key) || (rows.find((line) => line.text(key))?.text(key) ?? '');
  const lines = rows.map((row) => {
    const payment = textIn(row, 'payment');
    const texts = [textIn(row, 'status'), payment, textIn(row, 'delivery')].filter(Boolean);
    return { row, texts, isSold: answers.get(texts.join(' · ')) ?? !meaningsOf(texts, payment).has('none') };
  });
  const articleIn = ({ row, texts }: (typeof lines)[number]): string =>
    row.cells.filter((cell) => !texts.includes(textOf(cell))).join('\n');
  const sold = lines.filter(({ isSold }) => isSold);
  if (!sold.length || sold.length === rows.length) return rows;
  const articles = new Set(sold.map(articleIn));
  const isLeft = (line: (typeof lines)[number]): boolean =>
    line.isSold ||
    (!areArticles && articles.has(articleIn(line)) && !FAILED.test(wordsOf(line.texts.join(' ')))) ||
    (line.row.amount('total') ?? line.row.amount('net') ?? 0) < 0;
  return lines.filter(isLeft).map(({ row }) => row);
}
