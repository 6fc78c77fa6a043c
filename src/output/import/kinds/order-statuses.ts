import { bNorm } from '../file/written-values.rules.ts';

/** Tells by what a store says about an order whether it is a sale. What isn't certain is asked. */

const NO_SALE =
  /cancel|\bvoid|refund|return|fail|declin|reject|expired|abandon|ملغ|الغاء|مسترجع|استرجاع|مسترد|استرداد|مرتجع|ارجاع|فشل|مرفوض/;
const UNPAID = /unpaid|not paid|(?:pending|awaiting).*pay|payment.*(?:pending|due)|غير مدفوع|لم يتم الدفع|(?:انتظار|معلق).*دفع/;
const PARTLY = /partial|partly|جزئ/;
/** Texts that say nothing about the payment. */
const EARLY = /^(?:new|open|un(?:fulfilled|shipped)|not shipped|جديد|لم يشحن|لم يتم الشحن|غير مشحون)$/;
/** As a whole: an order can also be "not completed" or "awaiting shipment". */
const SALE = new Set(
  (
    'paid,delivered,completed,complete,fulfilled,shipped,processing,confirmed,captured,' +
    'مدفوع,تم الدفع,تم التوصيل,تم التسليم,تم الشحن,تم التنفيذ,مكتمل,مكتملة,منفذ,قيد التنفيذ,جاري التجهيز'
  )
    .split(',')
    .map(bNorm),
);

type Meaning = 'sale' | 'none' | 'unpaid' | 'early' | 'unknown';

function meaningOf(text: string, isPayment: boolean): Meaning {
  const words = bNorm(text);
  if (SALE.has(words)) return 'sale';
  if (NO_SALE.test(words)) return PARTLY.test(words) ? 'sale' : 'none';
  if (UNPAID.test(words) || (isPayment && /^(?:pending|معلق)$/.test(words))) return 'unpaid';
  return EARLY.test(words) ? 'early' : 'unknown';
}

export const isRefundedInPart = (texts: readonly string[]): boolean =>
  texts.map(bNorm).some((words) => NO_SALE.test(words) && PARTLY.test(words));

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
