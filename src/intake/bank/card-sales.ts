import { S } from '../../kernel/state.ts';
import { joined } from '../../ledger/books.ts';
import { addDays } from '../../ledger/dates.ts';
import { acc as accountOf, entry, openBooks } from '../../ledger/lookups.ts';
import { halfUnit, r2, sum } from '../../ledger/money.ts';
import { bNorm } from '../../output/import/file/written-values.rules.ts';
import { amountKey, type BankLine, takenBy } from './bank.rules.ts';
import { type BankBookItem, inDateOrder } from './bank-book.ts';
import { CARD_ROLE } from './card-sales.rules.ts';
import { CASH, PURCHASE, REFUND } from './matching/bank-patterns.ts';
import { addTo } from './matching/line-names.ts';
import { enteredCards, movedCards, receiptsOn } from './moved-cards.ts';

/** What the bank pays for card sales of the till: some days of them in one amount, often less its commission. */

/** Unlike `anyOf`, without an article or preposition: payers have names such as «الصراف» or «الوطنية للشراء الموحد». */
const words = (...patterns: string[]): RegExp => new RegExp(`(?:^|\\P{L})(?:${patterns.join('|')})(?!\\p{L})`, 'u');

/** Letters and digits as `bNorm` gives them. */
const CARDS = words(
  'e?pos|point of sales?|terminal \\d+|mada|k[- ]?net|benefit ?(?:pay)?|naps|oman ?net|merchant|visa|master ?card|amex|cards?',
  '(?:ال)?مدي|(?:ال)?كي[- ]?نت|بنفت|فيزا|نقاط (?:ال)?بيع|نقطه (?:ال)?بيع|(?:ال)?بطاقات|(?:مبيعات|عمليات|مدفوعات|ايداع|تسويه) (?:ال)?شبكه',
);
export const REFUNDS = words(REFUND, 'returned|مرتجع');
/** The company's own purchases, and cash that was paid in. */
const NO_SALES = words(PURCHASE, CASH, 'atm|صراف');
const TO_CREDIT_CARD = words('credit card(?! (?:sales|settlement))|payment received|thank you', 'ائتمان|ائتمانيه');

const namesOthers = (text: string): boolean => REFUNDS.test(text) || NO_SALES.test(text);

/** Whether a text from `bNorm` is about payments for card sales. */
export const namesCards = (text: string): boolean => CARDS.test(text) && !namesOthers(text) && !TO_CREDIT_CARD.test(text);

/** Whether an account is called a credit card. Others have what customers pay by such cards, or are with a bank of this name. */
export const isCreditCard = (code: string): boolean => {
  const account = accountOf(code);
  const name = `${account?.en} ${account?.ar}`;
  return /credit card|بطاق.*ائتمان/i.test(name) && !/sales|settlement|clearing|receivable|مبيعات|تسوي|تحصيل/i.test(name);
};

/** Whether the bank seems to pay card sales with a line. */
export const isCardPayment = ({ amt, desc, acc }: Readonly<BankLine>, text = bNorm(desc)): boolean =>
  amt > 0 && namesCards(text) && !isCreditCard(acc);

/** Whether a customer may have paid a single sale with a line. */
export const mayPaySale = ({ amt, acc }: Readonly<BankLine>, text: string): boolean =>
  amt > 0 && !namesOthers(text) && !isCreditCard(acc);

/** Whether a customer may have got a single sale back with a line. */
export const isRefund = ({ amt }: Readonly<BankLine>, text: string): boolean =>
  amt < 0 && REFUNDS.test(text) && !NO_SALES.test(text);

/** The most that banks keep of card payments. */
export const MOST_KEPT = 0.04;
/** The days from the last sale to its payment, the usual one first. */
const DELAYS = [1, 0, 2, 3];
const LONGEST_BREAK = 7;
/** For how many days payments are remembered: shops close in summer. */
export const REMEMBERED = 92;

export interface Paid {
  date: string;
  amount: number;
  /** The first and the last day whose sales are paid. */
  from: string;
  to: string;
  sold: number;
  /** What the sales of these days had above the payment. */
  kept: number;
  isWhole: boolean;
}

/**
 * What customers have paid by card, and below zero what they got back. For the account of the card sales, without those that are
 * still on a bank account.
 */
export function cardItems(account = ''): BankBookItem[] {
  const moved = new Set(account ? movedCards() : []);
  return [...enteredCards(), ...receiptsOn(openBooks.role(CARD_ROLE))].flatMap(({ je, method, amount }) => {
    const paid = entry(je);
    const back = entry(paid?.reversedBy);
    if (!paid || (account && !back && method !== account && !moved.has(amountKey(method, je, amount)))) return [];
    return [{ entry: paid, amt: amount }, ...(back ? [{ entry: back, amt: -amount }] : [])];
  });
}

export const customerOf = ({ entry }: BankBookItem): string => entry.lines.find(({ ct }) => ct)?.ct ?? '';

/** The company that pays with a line for card sales entered in its name. The bank doesn't pay these. */
const payoutCompanyOf = ({ sug }: Readonly<BankLine>): string | undefined => (sug?.kind === 'transfer' ? sug.ct : undefined);

export function byDay(items: readonly BankBookItem[]): Map<string, number> {
  const days = new Map<string, number>();
  for (const { entry, amt } of items) days.set(entry.date, r2((days.get(entry.date) ?? 0) + amt));
  return days;
}

/** The card sales by day, less refunds, with the invoices that these lines also pay. What other lines stand for is left out. */
export function salesByDay(lines: readonly Readonly<BankLine>[], items = cardItems()): Map<string, number> {
  const payments = new Set(lines.map(({ id }) => id));
  const alone = new Set(
    S.bankLines.flatMap((line) => (payments.has(line.id) ? [] : [line.sug?.je, ...takenBy(line).map(({ je }) => je)])),
  );
  const payers = new Set(S.bankLines.map(payoutCompanyOf));
  const sales = items.filter((item) => !alone.has(item.entry.id) && !payers.has(customerOf(item)));
  const invoices = lines.flatMap(({ sug }) => sug?.parts ?? []).map(({ je, amt }) => ({ entry: entry(je), amt }));
  return byDay([...sales, ...invoices.filter((item): item is BankBookItem => !!item.entry)]);
}

/**
 * The days that the bank has paid with these lines. It is assumed to pay after the same delay each time: the one with which the most
 * payments equal the sales of whole days, less a commission.
 */
export function paidDays(
  lines: readonly Readonly<BankLine>[],
  sales: ReadonlyMap<string, number> = salesByDay(lines),
  mostKept = MOST_KEPT,
): Paid[] {
  const payments = new Map<string, number>();
  for (const { date, amt } of [...lines].sort(inDateOrder)) payments.set(date, r2((payments.get(date) ?? 0) + amt));
  const paidWith = (delay: number): Paid[] => {
    let last = '';
    return [...payments].map(([date, amount]) => {
      const to = addDays(date, -delay);
      let from = to;
      let sold = sales.get(to) ?? 0;
      for (let back = 1; back < LONGEST_BREAK; back++) {
        const earlier = addDays(to, -back);
        const more = r2(sold + (sales.get(earlier) ?? 0));
        const isEnough = sold > amount - halfUnit() && (!last || r2(more - amount) > more * mostKept);
        // The payment before has paid what is older.
        if (isEnough || earlier <= last) break;
        from = earlier;
        sold = more;
      }
      last = to;
      const kept = r2(sold - amount);
      const isEnough = kept > -halfUnit();
      return { date, amount, from: isEnough ? from : to, to, sold, kept, isWhole: isEnough && kept <= sold * mostKept };
    });
  };
  const whole = (paid: readonly Paid[]): number => paid.filter(({ isWhole }) => isWhole).length;
  // Some days come to a payment by chance.
  const byChance = payments.size / 4;
  return DELAYS.map(paidWith).reduce((best, other) => (whole(other) > whole(best) + byChance ? other : best));
}

/** The fewest payments that show whether they are for card sales, and how many of them have to equal whole days. */
const FEWEST = 3;
export const MOST_OF_THEM = 0.7;

/** Whether payments are for whole days of card sales, so that these are known to be theirs. */
export function areWhole(paid: readonly Paid[]): boolean {
  const whole = paid.filter(({ isWhole }) => isWhole).length;
  return whole >= FEWEST && whole >= paid.length * MOST_OF_THEM;
}

/** The fewest payments that are compared in total, and how much of it may be on its way or kept. */
const MANY = 10;
const MOST_OPEN = 0.1;

/**
 * Whether payments are for the card sales of their time. Where the bank pays some cards later than others, no single day agrees, but
 * there are payments on most days, and they come to the sales in total.
 */
export function areForSales(paid: readonly Paid[], sales: ReadonlyMap<string, number>): boolean {
  if (areWhole(paid)) return true;
  const [first, ...others] = paid;
  const last = others.at(-1);
  if (!first || !last || paid.length < MANY) return false;
  const sold = [...sales].flatMap(([date, amount]) => (date > first.to && date <= last.to ? [amount] : []));
  const total = sum(sold, (amount) => amount);
  const isClose = Math.abs(total - sum(others, ({ amount }) => amount)) <= total * MOST_OPEN;
  return isClose && others.length > sold.length / 2;
}

/** The text of a line without its numbers: the same each time somebody pays. */
export const withoutNumbers = (text: string): string =>
  text
    .replace(/[\p{L}\d]*\d[\p{L}\d]*/gu, '')
    .replace(/[^\p{L}]+/gu, ' ')
    .trim();

/** Tells who has sent a payment: the same each time, known or not. */
export const senderOf = ({ acc, desc }: Readonly<BankLine>): string => joined(acc, withoutNumbers(bNorm(desc)));

function soldBetween(sales: ReadonlyMap<string, number>, from: string, to: string): number {
  let sold = 0;
  for (const [date, amount] of sales) if (date > from && date < to) sold += amount;
  return sold;
}

/** Whether the payments of one payer are for card sales. */
function isPaymentCompany(own: readonly Readonly<BankLine>[], sales: ReadonlyMap<string, number>): boolean {
  const dates = own.map(({ date }) => date).sort();
  // Most payers have nothing to do with card sales, and the comparison by day takes long.
  const least = soldBetween(sales, dates[0] ?? '', dates.at(-1) ?? '') / 4;
  if (own.length < FEWEST || sum(own, ({ amt }) => amt) < least) return false;
  const paid = paidDays(own, sales);
  const isNext = ({ from }: Paid, at: number): boolean => soldBetween(sales, paid[at - 1]?.to ?? from, from) < halfUnit();
  return areForSales(
    paid.map((day, at) => ({ ...day, isWhole: day.isWhole && isNext(day, at) })),
    sales,
  );
}

/**
 * The payments for card sales among lines that name no customer: the text says so, or they come from a payment company, whatever
 * its name.
 */
export function cardPayments(lines: readonly Readonly<BankLine>[]): Readonly<BankLine>[] {
  const byText = lines.filter((line) => isCardPayment(line));
  const sales = salesByDay(lines);
  if (!sales.size || areForSales(paidDays(byText, sales), sales)) return byText;
  const byPayer = new Map<string, Readonly<BankLine>[]>();
  for (const line of lines) if (mayPaySale(line, bNorm(line.desc))) addTo(byPayer, senderOf(line), line);
  const companies = [...byPayer.values()].filter((own) => isPaymentCompany(own, sales));
  return [...new Set([...byText, ...companies.flat()])];
}
