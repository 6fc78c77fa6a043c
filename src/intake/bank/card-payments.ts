import { S } from '../../kernel/state.ts';
import { listed } from '../../kernel/texts.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { addDays } from '../../ledger/dates.ts';
import { acc, openBooks, voucher } from '../../ledger/lookups.ts';
import { fmt, halfUnit, r2, sum } from '../../ledger/money.ts';
import type { BankLine, BankSuggestion } from './bank.rules.ts';
import type { BankBookItem } from './bank-book.ts';
import { CARD_ROLE } from './card-sales.rules.ts';
import {
  areWhole,
  cardItems,
  cardPayments,
  customerOf,
  MOST_KEPT,
  type Paid,
  paidDays,
  payerOf,
  salesByDay,
} from './card-sales.ts';
import { UNSURE } from './entry-matches.ts';

/** Suggestions for bank lines that pay card sales from their own account. */

/** The card sales on their way to the bank. */
export interface CardsOnTheWay {
  account: string;
  /** What the bank has still to pay, without what other lines take. */
  left: number;
  /** What no line stands for alone: single sales, and below zero what customers got back. */
  items: BankBookItem[];
}

/** What these lines may take; nothing as long as card sales have no account of their own. */
export function cardsOnTheWay(lines: readonly Readonly<BankLine>[]): CardsOnTheWay | undefined {
  const account = openBooks.role(CARD_ROLE);
  if (!account || !lines.length) return undefined;
  const renewed = new Set(lines.map(({ id }) => id));
  const others = S.bankLines.filter(({ id, sug }) => sug?.acc === account && !renewed.has(id));
  const waiting = others.filter(({ status }) => status === 'open' || status === 'pending');
  const taken = new Set(others.map(({ sug }) => sug?.je));
  return {
    account,
    left: r2(bal(account) - sum(waiting, ({ amt }) => amt)),
    items: cardItems(account).filter(({ entry }) => !taken.has(entry.id)),
  };
}

/** The payments of the bank by their ids, with what was entered for their day. */
export function paymentsFor({ items }: CardsOnTheWay, unnamed: readonly Readonly<BankLine>[]): Map<string, Paid | undefined> {
  const renewed = new Set(unnamed.map(({ id }) => id));
  const [first = ''] = unnamed.map(({ date }) => date).sort();
  const since = addDays(first, -31);
  const earlier = S.bankLines.filter(({ id, date, sug }) => date >= since && !sug?.ct && !sug?.je && !renewed.has(id));
  const payments = cardPayments([...earlier, ...unnamed.map((line) => ({ ...line, sug: null }))]);
  const days = paidDays(payments, salesByDay(payments, items));
  // Earlier payments were for sales on the bank account.
  const isKnown = areWhole(days.filter(({ sold }) => sold > 0));
  const byDate = new Map(days.map((day) => [day.date, isKnown ? day : { ...day, isWhole: false, kept: 0 }]));
  return new Map(payments.map(({ id, date }) => [id, byDate.get(date)]));
}

/** Finds what a customer has paid for card sales that were entered as its own, as for companies that let people pay in instalments. */
export function payoutsOf(
  ct: string,
  lines: readonly Readonly<BankLine>[],
  { account, items }: CardsOnTheWay,
): Map<string, BankSuggestion> {
  const own = items.filter((item) => customerOf(item) === ct);
  if (!own.length) return new Map();
  const suggestion: BankSuggestion = {
    kind: 'transfer',
    acc: account,
    ct,
    src: 'pattern',
    conf: UNSURE,
    why: 'يدفع مبيعات البطاقات المسجلة باسمه في نقطة البيع',
    whyEn: 'Pays card sales that the till has entered in its name',
  };
  const renewed = new Set(lines.map(({ id }) => id));
  const earlier = S.bankLines.filter((line) => payerOf(line) === ct && !renewed.has(line.id));
  const payments = [...earlier, ...lines.map((line) => ({ ...line, sug: suggestion }))];
  const whole = new Set(paidDays(payments, salesByDay(payments, own)).flatMap(({ date, isWhole }) => (isWhole ? [date] : [])));
  return new Map(lines.flatMap(({ id, date }) => (whole.has(date) ? [[id, suggestion]] : [])));
}

/** The receipts for invoices that customers have paid by card, if they explain what a payment has above the card sales. */
function invoicesIn({ to, sold, amount }: Paid, waiting: readonly BankBookItem[]): BankBookItem[] {
  const near = waiting.filter(({ entry: { date, src }, amt, of }) => {
    const receipt = src?.t === 'voucher' ? voucher(src.id) : undefined;
    return amt > 0 && !of && date <= to && date >= addDays(to, -3) && !!receipt?.ct && !receipt.pos;
  });
  return (
    [...near.map((item) => [item]), near].find((some) => {
      const kept = r2(sold + sum(some, ({ amt }) => amt) - amount);
      return kept > -halfUnit() && kept <= (amount + kept) * MOST_KEPT;
    }) ?? []
  );
}

const FOR_SALES = {
  why: 'البنك يدفع مبيعات البطاقات التي سجلتها نقطة البيع',
  whyEn: 'The bank pays card sales that the till has entered',
};

/**
 * Takes a payment of the bank from the account of the card sales, as far as they were entered. `waiting` has what the books hold on
 * the account of the line and no line stands for yet.
 */
export function takePayment(
  { amt }: Readonly<BankLine>,
  day: Paid | undefined,
  cards: CardsOnTheWay,
  waiting: () => readonly BankBookItem[],
): BankSuggestion | undefined {
  const entered = day?.isWhole ? amt : Math.min(cards.left, r2(amt + Math.min(0, day?.kept ?? 0)));
  const above = r2(amt - entered);
  const isAbove = above > halfUnit();
  // What earlier payments have left may be the bank's commission.
  if (isAbove && entered <= amt * MOST_KEPT) return undefined;
  const invoices = isAbove && day?.amount === amt ? invoicesIn(day, waiting()) : [];
  cards.left = r2(cards.left - (invoices.length ? amt - sum(invoices, (item) => item.amt) : entered));
  const suggestion = { kind: 'transfer', acc: cards.account, src: 'pattern' };
  if (!isAbove) return { ...suggestion, ...FOR_SALES, conf: 0.9 };
  const numbers = listed(invoices.map((item) => voucher(item.entry.src?.id)?.no ?? ''));
  const account = acc(cards.account);
  return {
    ...suggestion,
    conf: 0.7,
    ...(invoices.length
      ? {
          parts: invoices.map((item) => ({ je: item.entry.id, amt: item.amt })),
          why: `${FOR_SALES.why}، ومعها فواتير دُفعت بالبطاقة: ${numbers}`,
          whyEn: `${FOR_SALES.whyEn}, and invoices that were paid by card: ${numbers}`,
        }
      : {
          why: `يزيد على مبيعات البطاقات المسجلة بمبلغ ${fmt(above)}. إذا دفع عميل فاتورته بالبطاقة فاختر في سند قبضه حساب «${account?.ar}»`,
          whyEn: `${fmt(above)} more than the card sales that were entered. If a customer has paid an invoice by card, choose “${account?.en}” in that receipt`,
        }),
  };
}
