import { wordsOf } from '../file/import-columns.ts';

/** Tells by what a store says about an order whether it is a sale. A text counts when all of it is understood; others are asked. */

type Meaning = 'sale' | 'none' | 'unpaid' | 'early' | 'unknown';

const MEANINGS: readonly (readonly [Meaning, RegExp])[] = [
  [
    'sale',
    /^(?:paid|delivered|completed?|fulfilled|shipped|processing|confirmed|captured|تم (?:دفع|توصيل|تسليم|شحن|تنفيذ)|مدفوع|مكتمله?|منفذ|قيد تنفيذ|جاري تجهيز)$/,
  ],
  [
    'none',
    /^(?:cancell?ed|void(?:ed)?|refund(?:ed)?|returned|(?:payment )?(?:failed|declined)|rejected|expired|abandoned|ملغ[يا]ه?|(?:تم )?(?:(?:ال)?غاء|استرجاع|ارجاع|استرداد)|مسترجع|مسترد|مرتجع|فشل(?: دفع)?|مرفوض)$/,
  ],
  ['unpaid', /^(?:unpaid|not paid|(?:pending|awaiting) payment|payment pending|غير مدفوع|لم يتم دفع|(?:في |ب)?انتظار دفع)$/],
  // Says nothing about the payment.
  ['early', /^(?:new|open|unfulfilled|unshipped|not shipped|جديد|لم يشحن|لم يتم شحن|غير مشحون)$/],
];

const PARTLY = /(?:^| )(?:partial(?:ly)?|partly|part|جزئيا?|جزء)(?= |$)/;
/** Words that change nothing. */
const FILLERS = /(?:^| )(?:order|fully|طلب|بالكامل)(?= |$)/g;

function meaningOf(text: string, isPayment: boolean): Meaning {
  const words = wordsOf(text).replace(FILLERS, '').trim();
  if (PARTLY.test(words)) return meaningOf(words.replace(PARTLY, ''), isPayment) === 'none' ? 'sale' : 'unknown';
  if (isPayment && /^(?:pending|معلق)$/.test(words)) return 'unpaid';
  return MEANINGS.find(([, pattern]) => pattern.test(words))?.[0] ?? 'unknown';
}

/** Whether a text is known to be the status of an order. */
export const isStatus = (text: string): boolean => meaningOf(text, false) !== 'unknown';

export const isRefundedInPart = (texts: readonly string[]): boolean =>
  texts.some((text) => PARTLY.test(wordsOf(text)) && isStatus(text));

/** Whether an order with these statuses is a sale. `payment` is that of its payment. Nothing when only the user knows. */
export function isSale(texts: readonly string[], payment: string): boolean | undefined {
  const meanings = new Set(texts.map((text) => meaningOf(text, text === payment)));
  if (!meanings.size) return true;
  if (meanings.has('none')) return false;
  if (meanings.has('unknown')) return undefined;
  // Paid on delivery, perhaps.
  if (meanings.has('unpaid')) return meanings.has('sale') ? undefined : false;
  return meanings.has('sale') || undefined;
}
