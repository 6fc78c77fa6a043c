import { S } from '../../kernel/state.ts';
import { listed } from '../../kernel/texts.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { joined } from '../../ledger/books.ts';
import { addDays } from '../../ledger/dates.ts';
import { acc, openBooks, voucher } from '../../ledger/lookups.ts';
import { fmt, halfUnit, r2, sum } from '../../ledger/money.ts';
import type { BankLine, BankSuggestion } from './bank.rules.ts';
import type { BankBookItem } from './bank-book.ts';
import { CARD_ROLE } from './card-sales.rules.ts';
import {
  areWhole,
  byDay,
  cardItems,
  cardPayments,
  customerOf,
  isCardPayment,
  MOST_KEPT,
  MOST_OF_THEM,
  type Paid,
  paidDays,
  REMEMBERED,
  salesByDay,
  senderOf,
} from './card-sales.ts';
import { suggestionFor, UNSURE } from './matching/entry-matches.ts';
import { addTo } from './matching/line-names.ts';

/** Suggestions for bank lines that pay card sales from their own account. */

/** The card sales on their way to the bank. */
export interface CardsOnTheWay {
  account: string;
  /** What the bank has still to pay, without what other lines take. */
  left: number;
  /** What no line stands for alone: single sales, and below zero what customers got back. */
  items: BankBookItem[];
  /** The day of the first one. The books don't have what was sold before. */
  since: string;
}

/** What these lines may take; nothing as long as card sales have no account of their own. */
export function cardsOnTheWay(lines: readonly Readonly<BankLine>[]): CardsOnTheWay | undefined {
  const account = openBooks.role(CARD_ROLE);
  if (!account || !lines.length) return undefined;
  const renewed = new Set(lines.map(({ id }) => id));
  const others = S.bankLines.filter(({ id, sug }) => sug?.acc === account && !renewed.has(id));
  const waiting = others.filter(({ status }) => status === 'open' || status === 'pending');
  const taken = new Set(others.map(({ sug }) => sug?.je));
  const items = cardItems(account).filter(({ entry }) => !taken.has(entry.id));
  return {
    account,
    left: r2(bal(account) - sum(waiting, ({ amt }) => amt)),
    items,
    since: items.map(({ entry }) => entry.date).sort()[0] ?? '',
  };
}

const saleKey = (date: string, amount: number): string => joined(date, String(amount));

/**
 * Finds payments for a single sale each, as those from a wallet are. One for several sales may equal another sale by chance: most
 * payments with its text have to have the day and the amount of a sale.
 */
export function singlePayments(
  unnamed: readonly Readonly<BankLine>[],
  { account, items }: CardsOnTheWay,
): [id: string, BankSuggestion][] {
  const open = new Map<string, BankBookItem[]>();
  for (const item of items) if (!item.entry.reversedBy) addTo(open, saleKey(item.entry.date, item.amt), item);
  const payments = unnamed.filter((line) => open.has(saleKey(line.date, line.amt)) && isCardPayment(line));
  if (!payments.length) return [];

  const since = addDays(unnamed.map(({ date }) => date).sort()[0] ?? '', -REMEMBERED);
  const sales = new Set(cardItems().map(({ entry, amt }) => saleKey(entry.date, amt)));
  const counts = new Map(payments.map((line) => [senderOf(line), { all: 0, single: 0 }]));
  for (const line of new Map([...S.bankLines, ...unnamed].map((line) => [line.id, line])).values()) {
    const count = line.date >= since ? counts.get(senderOf(line)) : undefined;
    if (!count) continue;
    count.all++;
    if (sales.has(saleKey(line.date, line.amt))) count.single++;
  }
  return payments.flatMap((line) => {
    const { all = 0, single = 0 } = counts.get(senderOf(line)) ?? {};
    const sale = single >= all * MOST_OF_THEM ? open.get(saleKey(line.date, line.amt))?.shift() : undefined;
    return sale ? [[line.id, { ...suggestionFor(sale, 0, true), kind: 'transfer', acc: account, conf: 0.9 }]] : [];
  });
}

/** What the bank pays for card sales. */
interface CardPayments {
  /** What was entered for the day of each payment, by the id of its line. */
  days: Map<string, Paid | undefined>;
  /** The sales by day that the bank has left out, as somebody else pays them. */
  leftOut: Map<string, number>;
}

/** The sales that payments leave out, where these are known to be for whole days. */
function leftOutBy(days: readonly Paid[], sales: ReadonlyMap<string, number>): Map<string, number> {
  const whole = days.filter(({ isWhole }) => isWhole);
  const share = sum(whole, ({ kept }) => kept) / sum(whole, ({ amount }) => amount);
  const [first = '', last = ''] = [days[0]?.from, days.at(-1)?.to];
  const isPaid = (date: string): boolean => days.some(({ from, to }) => date >= from && date <= to);
  return new Map([
    ...[...sales].filter(([date]) => date > first && date < last && !isPaid(date)),
    ...days.flatMap(({ to, amount, kept, isWhole }): [string, number][] =>
      isWhole || kept <= 0 ? [] : [[to, r2(kept - amount * share)]],
    ),
  ]);
}

export function paymentsFor({ items }: CardsOnTheWay, unnamed: readonly Readonly<BankLine>[]): CardPayments {
  const renewed = new Set(unnamed.map(({ id }) => id));
  const [first = ''] = unnamed.map(({ date }) => date).sort();
  const since = addDays(first, -REMEMBERED);
  const earlier = S.bankLines.filter(({ id, date, sug }) => date >= since && !sug?.ct && !sug?.je && !renewed.has(id));
  const payments = cardPayments([...earlier, ...unnamed.map((line) => ({ ...line, sug: null }))]);
  const sales = salesByDay(payments, items);
  const days = paidDays(payments, sales);
  // Earlier payments were for sales on the bank account.
  const isKnown = areWhole(days.filter(({ sold }) => sold > 0));
  const byDate = new Map(days.map((day) => [day.date, isKnown ? day : { ...day, isWhole: false, kept: 0 }]));
  return {
    days: new Map(payments.map(({ id, date }) => [id, byDate.get(date)])),
    leftOut: isKnown ? leftOutBy(days, sales) : new Map(),
  };
}

/** The most that others keep who pay for customers, such as companies that let them pay in instalments. */
const MOST_KEPT_BY_OTHERS = 0.1;

/** Finds which of these lines pay card sales for customers, after earlier payments of the same company. */
function payoutsIn(
  lines: readonly Readonly<BankLine>[],
  earlier: readonly Readonly<BankLine>[],
  sales: ReadonlyMap<string, number>,
  suggestion: BankSuggestion,
  fewest: number,
): [id: string, BankSuggestion][] {
  const days = paidDays([...earlier, ...lines], sales, MOST_KEPT_BY_OTHERS).filter(({ isWhole }) => isWhole);
  if (days.length < fewest) return [];
  const kept = new Map(days.map((day) => [day.date, day.kept]));
  return lines.flatMap(({ id, date }) => (kept.has(date) ? [[id, { ...suggestion, fee: kept.get(date) ?? 0 }]] : []));
}

/** Finds what a company has paid for card sales that were entered in its name. */
export function payoutsOf(
  ct: string,
  lines: readonly Readonly<BankLine>[],
  { account, items }: CardsOnTheWay,
): [id: string, BankSuggestion][] {
  const own = items.filter((item) => customerOf(item) === ct);
  if (!own.length) return [];
  const renewed = new Set(lines.map(({ id }) => id));
  const earlier = S.bankLines.filter(({ id, sug }) => sug?.fee !== undefined && sug.ct === ct && !renewed.has(id));
  const suggestion = {
    kind: 'transfer',
    acc: account,
    ct,
    src: 'pattern',
    conf: UNSURE,
    why: 'يدفع مبيعات البطاقات المسجلة باسمه في نقطة البيع',
    whyEn: 'Pays card sales that the till has entered in its name',
  };
  return payoutsIn(lines, earlier, byDay(own), suggestion, 1);
}

/** Finds what somebody has paid for card sales that the bank has left out. */
export function otherPayouts(
  lines: readonly Readonly<BankLine>[],
  { leftOut }: CardPayments,
  { account }: CardsOnTheWay,
): [id: string, BankSuggestion][] {
  if (!leftOut.size) return [];
  const renewed = new Set(lines.map(({ id }) => id));
  const since = [...leftOut.keys()].sort()[0] ?? '';
  const earlier = S.bankLines.filter(({ id, amt, date }) => amt > 0 && date >= since && !renewed.has(id));
  const before = new Map<string, Readonly<BankLine>[]>();
  for (const line of earlier) addTo(before, senderOf(line), line);
  const byPayer = new Map<string, Readonly<BankLine>[]>();
  for (const line of lines) addTo(byPayer, senderOf(line), line);
  const suggestion = {
    kind: 'transfer',
    acc: account,
    src: 'pattern',
    conf: UNSURE,
    why: 'يدفع مبيعات بطاقات لم يدفعها البنك، مثل البيع بالتقسيط',
    whyEn: 'Pays card sales that the bank has not paid, such as those in instalments',
  };
  // A single payment may come to such sales by chance.
  return [...byPayer].flatMap(([payer, own]) => payoutsIn(own, before.get(payer) ?? [], leftOut, suggestion, 2));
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
  day: Readonly<Paid>,
  cards: CardsOnTheWay,
  waiting: () => readonly BankBookItem[],
): BankSuggestion | undefined {
  if (day.to < cards.since) return undefined;
  const entered = day.isWhole ? amt : Math.min(cards.left, r2(amt + Math.min(0, day.kept)));
  const above = r2(amt - entered);
  const isAbove = above > halfUnit();
  // What earlier payments have left may be the bank's commission.
  if (isAbove && entered <= amt * MOST_KEPT) return undefined;
  const invoices = isAbove && day.amount === amt ? invoicesIn(day, waiting()) : [];
  const parts = invoices.map((item) => ({ je: item.entry.id, amt: item.amt }));
  const numbers = listed(invoices.map((item) => voucher(item.entry.src?.id)?.no ?? ''));
  const forSales = r2(amt - sum(parts, (part) => part.amt));
  if (forSales <= 0)
    return {
      kind: 'match',
      je: parts[0]?.je ?? '',
      parts,
      src: 'book',
      conf: 0.7,
      why: `البنك يدفع فواتير دُفعت بالبطاقة: ${numbers}`,
      whyEn: `The bank pays invoices that were paid by card: ${numbers}`,
    };
  cards.left = r2(cards.left - (parts.length ? forSales : entered));
  const suggestion = { kind: 'transfer', acc: cards.account, src: 'pattern' };
  if (!isAbove) return { ...suggestion, ...FOR_SALES, conf: 0.9 };
  const account = acc(cards.account);
  return {
    ...suggestion,
    conf: 0.7,
    ...(parts.length
      ? {
          parts,
          why: `${FOR_SALES.why}، ومعها فواتير دُفعت بالبطاقة: ${numbers}`,
          whyEn: `${FOR_SALES.whyEn}, and invoices that were paid by card: ${numbers}`,
        }
      : {
          why: `يزيد على مبيعات البطاقات المسجلة بمبلغ ${fmt(above)}. إذا دفع عميل فاتورته بالبطاقة فاختر في سند قبضه حساب «${account?.ar}»`,
          whyEn: `${fmt(above)} more than the card sales that were entered. If a customer has paid an invoice by card, choose “${account?.en}” in that receipt`,
        }),
  };
}
