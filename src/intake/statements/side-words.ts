import { wordsOf } from '../../output/import/file/import-columns.ts';
import type { CellContent } from '../../output/workbooks/file-sheet.ts';

/**
 * What words in a statement say of the side of an amount. `isPaidOut` knows those that decide it, such as "Dr". The user is asked about
 * others, such as "POS Purchase", for which `seemsPaid` proposes the answer. `countsDebt` tells cards on which purchases are positive.
 */

/** Words beside amounts that were paid out, and that came in, whatever the account. */
const OUT =
  /^(?:d|dr|db|dbit|-|withdrawal|withdrawn|(?:money |amount )?out|outgoing|(?:debit|debited|مدين|خصم)(?: (?:advice|note|entry))?|(?:اشعار|قيد) (?:مدين|خصم)|م|سحب|منه|عليه|صادره?)$/;
const IN =
  /^(?:c|cr|crdt|\+|deposit|deposited|(?:money |amount )?in|incoming|(?:credit|credited|دائن)(?: (?:advice|note|entry))?|(?:اشعار|قيد) (?:دائن|اضافه)|د|ايداع|له|اضافه|وارده?)$/;

/** The halves of a text in two languages: "Debit / مدين", "سحب Withdrawal". */
const halvesOf = (words: string): string[] =>
  words
    .replace(/([\u0621-\u064A]) (?=[a-z])|([a-z]) (?=[\u0621-\u064A])/g, '$1$2/')
    .split(/ ?[/()] ?/)
    .filter(Boolean);

/** Whether a cell beside an amount says that it was paid out; undefined when it says neither. */
export function isPaidOut(cell: CellContent | undefined): boolean | undefined {
  const text = String(cell ?? '').trim();
  const words = /^[-+]$/.test(text) ? [text] : halvesOf(wordsOf(text));
  if (!words.length) return undefined;
  return words.every((word) => OUT.test(word)) || (words.every((word) => IN.test(word)) ? false : undefined);
}

/** What the words beside the figure of an amount say: "900.00 CR". The letters of "K D" and "د.ك" belong to a currency. */
export const sideOf = (amount: string): boolean | undefined =>
  (amount.match(/\p{L}{2}[\p{L}.]*|\p{L}\.\p{L}|[a-z](?: [a-z]\b)*/giu) ?? [])
    .map(isPaidOut)
    .find((isPaid) => isPaid !== undefined);

/**
 * Transactions that usually go out of an account, and those that usually come in. A payment without further words may be one to a card
 * or a shop.
 */
const SPENT =
  /purchase|direct debit|debit transfer|cash advance|fee|charge|commission|withdraw|outgoing|outward|\b(?:out|sent|issued|made|spent|vat|tax|atm|wps|bill)\b|payout|payroll|salar|expense|instal|\S payment\b|شراء|مشتريات|مدفوعات|رسوم|رسم|عمول|سحب|مسحوب|صادر|سداد |دفع |فاتوره|فواتير|رواتب|راتب|ضريب|ارسال|قسط|اقساط/;
const RECEIVED =
  /refund|revers|return|cashback|incoming|inward|\bin\b|receiv|deposit|top up|settlement|استرداد|استرجاع|مسترد|مرتجع|عكس|وارد|استلام|ايداع|شحن|تسويه/;
const MOVED = /transfer|payment|remittance|\bcheque\b|interest|\bsale|تحويل|حواله|شيك|دفع|سداد|مبيعات/;

/** Whether a text names a kind of transaction. */
export const isKind = (text: string): boolean => [SPENT, RECEIVED, MOVED].some((words) => words.test(wordsOf(text)));

/** Whether a kind of transaction goes either way, as "Transfer" does. */
export function isEither(text: string): boolean {
  const words = wordsOf(text);
  return MOVED.test(words) && !SPENT.test(words) && !RECEIVED.test(words);
}

/** The kind of a transaction. Where it goes either way, the first word of its narrative may tell them apart: "Transfer to", "Transfer from". */
export function kindOf(word: string, desc: string): string {
  const narrative = desc.startsWith(word) ? desc.slice(word.length).trim() : desc;
  const way = isEither(word) && /^(?:to|from|[إا]لى|من)(?= )/i.exec(narrative);
  return way ? `${word} ${way[0]}` : word;
}

/** Whether a text names a transaction that usually goes out. Only proposed to the user. */
export function seemsPaid(text: string): boolean {
  const words = wordsOf(text);
  return (SPENT.test(words) || / (?:to|الي)$/.test(words)) && !RECEIVED.test(words);
}

const NAMED_OUT = /\b(?:outgoing|outward|withdrawal)\b|(?:^|\P{L})(?:سحب|صادره?)(?!\p{L})/u;
const NAMED_IN = /\b(?:incoming|inward|deposit|received)\b|(?:^|\P{L})(?:ايداع|وارده?)(?!\p{L})/u;

/**
 * Whether a text itself says that money went out, or that it came in; undefined when it says neither. A purchase or a fee may also be
 * what a customer has paid.
 */
export function saysPaid(text: string): boolean | undefined {
  const words = wordsOf(text);
  return NAMED_OUT.test(words) || (NAMED_IN.test(words) ? false : undefined);
}

const PURCHASE =
  /^(?:(?:online|pos|card|retail) )?purchase(?! (?:order|of)\b)|^finance charge|^(?:شراء(?! بضا)|مشتريات|رسوم تمويل)/;
const PAYMENT = /^(?:re)?payment|^سداد/;
/** A payment that an account has made to others. */
const SENT = /^(?:re)?payment (?:to|for|of)\b|^سداد (?:ل|الي |فاتوره|فواتير|مستحقات)/;
const THANKS = /^payment\P{L}+(?:received|thank)|^thank you\P{L}.*payment|^(?:سداد|دفعه)(?: بطاقه)?\P{L}+(?:مستلم|شكرا)|^شكرا/u;
const REVERSED = /refund|revers|return|استرداد|استرجاع|مسترد|مرتجع|عكس/;

/** Whether a text says that an amount was given back. */
export const isReversed = (text: string): boolean => REVERSED.test(wordsOf(text));

const REFUND = /^(?:refund(?:s|ed)?|revers(?:al|ed)|returned|استرداد|استرجاع|مسترده?|مرتجع(?:ات)?)$/;

/** The word by which a narrative says it. "Return" may belong to a name. */
export const refundIn = (desc: string): string | undefined =>
  isReversed(desc) ? desc.match(/\p{L}+/gu)?.find((word) => REFUND.test(wordsOf(word))) : undefined;

const SOLD = /\bsales?\b|^(?:order|capture)s?$|مبيعات|^(?:عمليه )?بيع/;
const PAID = /^payments?$|^دفع$/;

/** Whether amounts with these texts are what customers have paid: then money goes out where it is given back. */
export function areSales(texts: readonly string[]): boolean {
  const kinds = [...new Set(texts)].map(wordsOf);
  if (kinds.some((words) => PURCHASE.test(words) || THANKS.test(words))) return false;
  return kinds.some((words) => SOLD.test(words)) || kinds.every((words) => PAID.test(words) || REVERSED.test(words));
}

/** Whether a line on the statement of a card or a loan says that a payment was received. */
export function saysThanks(text: string): boolean {
  const words = wordsOf(text);
  return THANKS.test(words) && !REVERSED.test(words);
}

/** Whether a text on such a statement may name what came in. */
export const mayBeReceived = (text: string): boolean => [PAYMENT, REVERSED].some((words) => words.test(wordsOf(text)));

/** Whether texts without a sign beside them are mostly what a card was used for, and no payments to it or refunds. */
export const arePurchases = (texts: readonly string[]): boolean =>
  2 * texts.map(wordsOf).filter((words) => MOVED.test(words) || RECEIVED.test(words)).length < texts.length;

/**
 * Whether signed amounts count what is owed, as on some cards: purchases are positive, and payments to the card negative; undefined when
 * nothing tells it. Customers of a bank account may purchase as well, but no payment that was received is negative there, and fees and
 * payments to others are. Where a heading names a card (`isCard`), a negative fee is one that was waived.
 */
export function countsDebt(lines: readonly { desc: string; amt: number }[], isCard = false): boolean | undefined {
  let [isThanked, isPaid, isBought, isSpent] = [false, false, false, false];
  for (const { desc, amt } of lines) {
    const words = wordsOf(desc);
    if (REVERSED.test(words)) continue;
    if (THANKS.test(words)) {
      if (amt > 0) return false;
      isThanked = true;
    } else if (PURCHASE.test(words) && !RECEIVED.test(words)) {
      if (amt < 0) return false;
      isBought = true;
    } else if (amt < 0 && PAYMENT.test(words) && (isCard || !SENT.test(words))) isPaid = true;
    else isSpent ||= !isCard && amt < 0 && (SENT.test(words) || seemsPaid(desc));
  }
  return isThanked || (isPaid && isBought && !isSpent) || undefined;
}
