import { S } from '../../kernel/state.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { addDays } from '../../ledger/dates.ts';
import { acc as accountOf, entry, openBooks } from '../../ledger/lookups.ts';
import { halfUnit, r2, sum } from '../../ledger/money.ts';
import { bNorm } from '../../output/import/file/written-values.rules.ts';
import { amountKey, type BankLine, type BankSuggestion, takenBy } from './bank.rules.ts';
import type { BankBookItem } from './bank-book.ts';
import { CARD_ROLE } from './card-sales.rules.ts';
import { cardReceipts, enteredCards, movedCards } from './moved-cards.ts';

/** What the bank pays for card sales of the till: some days of them in one amount, often less its commission. */

const words = (...patterns: string[]): RegExp => new RegExp(`(?:^|\\P{L})(?:${patterns.join('|')})(?!\\p{L})`, 'u');

/** Letters and digits as `bNorm` gives them. */
const CARDS = words(
  'e?pos|point of sales?|terminal \\d+|mada|k[- ]?net|benefit ?(?:pay)?|naps|oman ?net|merchant|visa|master ?card|amex|cards?',
  '(?:ال)?مدي|(?:ال)?كي[- ]?نت|بنفت|فيزا|نقاط (?:ال)?بيع|نقطه (?:ال)?بيع|(?:ال)?بطاقات|(?:مبيعات|عمليات|مدفوعات|ايداع|تسويه) (?:ال)?شبكه',
);
/** Refunds, and cash that was paid in. */
const NO_SALES = words(
  'refund|reversal|reversed|returned|purchase|cash|atm|cdm',
  'استرداد|مسترد|مسترده|استرجاع|عكس|مرتجع|شراء|مشتريات|نقدي|نقدا|صراف',
);
const TO_CREDIT_CARD = words('credit card(?! (?:sales|settlement))|payment received|thank you', 'ائتمان|ائتمانيه');

/** Whether a text from `bNorm` is about payments for card sales. */
export const namesCards = (text: string): boolean => CARDS.test(text) && !NO_SALES.test(text) && !TO_CREDIT_CARD.test(text);

/** Whether an account is called a credit card. */
export const isCreditCard = (code: string): boolean => {
  const account = accountOf(code);
  return /credit card|ائتمان/i.test(`${account?.en} ${account?.ar}`);
};

/** Whether the bank seems to pay card sales with a line. */
export const isCardPayment = ({ amt, desc, acc }: Readonly<BankLine>, text = bNorm(desc)): boolean =>
  amt > 0 && namesCards(text) && !isCreditCard(acc);

/** Whether a customer may have paid a single sale with a line. */
export const mayPaySale = ({ amt, acc }: Readonly<BankLine>, text: string): boolean =>
  amt > 0 && !NO_SALES.test(text) && !isCreditCard(acc);

/** The most that banks keep of card payments. */
const MOST_KEPT = 0.03;
/** The days from the last sale to its payment, the usual one first. */
const DELAYS = [1, 0, 2, 3];
const LONGEST_BREAK = 7;

interface Paid {
  date: string;
  /** The first and the last day whose sales are paid. */
  from: string;
  to: string;
  /** What the sales of these days had above the payment. */
  kept: number;
  isWhole: boolean;
}

/** The card sales by day, without those that other lines than these have paid alone. */
function salesByDay(lines: readonly Readonly<BankLine>[]): Map<string, number> {
  const payments = new Set(lines);
  const alone = new Set(
    S.bankLines.flatMap((line) => (payments.has(line) ? [] : [line.sug?.je, ...takenBy(line).map(({ je }) => je)])),
  );
  const days = new Map<string, number>();
  const add = (date: string, amount: number): unknown => days.set(date, r2((days.get(date) ?? 0) + amount));
  for (const { je, date, amount } of enteredCards()) {
    if (alone.has(je)) continue;
    add(date, amount);
    // The bank takes what customers got back off the payment of that day.
    const back = entry(entry(je)?.reversedBy);
    if (back) add(back.date, -amount);
  }
  return days;
}

/**
 * The days that the bank has paid with these lines. It is assumed to pay after the same delay each time: the one with which the most
 * payments equal the sales of whole days, less a commission.
 */
export function paidDays(lines: readonly Readonly<BankLine>[]): Paid[] {
  const payments = new Map<string, number>();
  for (const { date, amt } of lines) payments.set(date, r2((payments.get(date) ?? 0) + amt));
  const sales = salesByDay(lines);
  const paidWith = (delay: number): Paid[] =>
    [...payments].map(([date, amount]) => {
      const to = addDays(date, -delay);
      let from = to;
      let sold = sales.get(to) ?? 0;
      for (let back = 1; back < LONGEST_BREAK && sold < amount - halfUnit(); back++) {
        from = addDays(to, -back);
        sold = r2(sold + (sales.get(from) ?? 0));
      }
      const kept = r2(sold - amount);
      const isEnough = kept > -halfUnit();
      return { date, from: isEnough ? from : to, to, kept, isWhole: isEnough && kept <= sold * MOST_KEPT };
    });
  const whole = (paid: readonly Paid[]): number => paid.filter(({ isWhole }) => isWhole).length;
  // Some days come to a payment by chance.
  const byChance = payments.size / 4;
  return DELAYS.map(paidWith).reduce((best, other) => (whole(other) > whole(best) + byChance ? other : best));
}

/** The card payments on their way to the bank. */
export interface CardsOnTheWay {
  account: string;
  /** What the bank has still to pay, without what other lines take. */
  left: number;
  /** The single sales by their amounts. */
  sales: Map<number, BankBookItem[]>;
}

/** What these lines may take; nothing as long as card sales have no account of their own. */
export function cardsOnTheWay(lines: readonly Readonly<BankLine>[]): CardsOnTheWay | undefined {
  const account = openBooks.role(CARD_ROLE);
  if (!account || !lines.some(({ amt }) => amt > 0)) return undefined;
  const renewed = new Set(lines.map(({ id }) => id));
  const others = S.bankLines.filter(({ id, sug }) => sug?.acc === account && !renewed.has(id));
  const waiting = others.filter(({ status }) => status === 'open' || status === 'pending');
  const moved = new Set(movedCards());
  const taken = new Set(others.map(({ sug }) => sug?.je));
  const sales: CardsOnTheWay['sales'] = new Map();
  for (const { je, method, amount } of cardReceipts()) {
    const sold = entry(je);
    if (!sold || taken.has(je) || (method !== account && !moved.has(amountKey(method, je, amount)))) continue;
    sales.set(amount, [...(sales.get(amount) ?? []), { entry: sold, amt: amount }]);
  }
  return { account, left: r2(bal(account) - sum(waiting, ({ amt }) => amt)), sales };
}

/** Takes a payment of the bank from the account of the card sales, while its balance covers it. */
export function takePayment({ amt }: Readonly<BankLine>, cards: CardsOnTheWay): BankSuggestion | undefined {
  if (amt > cards.left + halfUnit()) return undefined;
  cards.left = r2(cards.left - amt);
  return {
    kind: 'transfer',
    acc: cards.account,
    src: 'pattern',
    conf: 0.9,
    why: 'البنك يدفع مبيعات البطاقات التي سجلتها نقطة البيع',
    whyEn: 'The bank pays card sales that the till has entered',
  };
}
