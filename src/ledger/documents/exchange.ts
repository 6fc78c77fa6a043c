import { atomic, keep } from '../../kernel/atomic.ts';
import { operation } from '../../kernel/operation.ts';
import { S } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { audit } from '../audit.ts';
import { AFTER_ALL, billBalAsOf, saleBalAsOf, settledAsOf } from '../balances/past-balances.ts';
import { addSum, type Books, joined, withSettings } from '../books.ts';
import { addDays, daysBetween } from '../dates.ts';
import { acc, bill, openBooks, role, sale } from '../lookups.ts';
import { halfUnit, r2, r4, roundTo, smallestUnit, sum } from '../money.ts';
import { type CountedLine, docTotals } from '../posting/lines.ts';
import { checkDate, postEntry, reverseEntry } from '../posting/posting.ts';
import type { Bill, DocCurrency, JournalEntry, JournalLine, LineInput, Offset, Sale, VoucherAlloc } from '../records.ts';
import { openAccount } from '../role-account.ts';
import { mostCents } from './credited-lines.ts';
import { appliedTo, paymentsOf } from './settled.ts';

/**
 * Documents in another currency than the books. They are booked at their own rate; settling them at the
 * day's rate, or revaluing what is open at a month's end, leaves an exchange difference.
 */

/** A currency as the settings keep it; the rate is in company money for one unit. */
export interface Currency {
  code: string;
  ar: string;
  en: string;
  rate: number;
  on: boolean;
  /** Earlier rates, each with a day on which it was saved. */
  past?: { date: string; rate: number }[];
}

declare module '../records.ts' {
  interface CompanySettings {
    fx?: { list: Currency[]; at: string };
  }
}

type WithCurrency = { fc?: DocCurrency | null };

const isOwn = (code: string): boolean => code === (S.settings.currency || 'SAR');

export const isFx = (document: WithCurrency | null | undefined): document is { fc: DocCurrency } =>
  !!document?.fc && !isOwn(document.fc.cur);

/** The currencies that are switched on. */
export const fxList = (): Currency[] =>
  (S.settings.fx?.list ?? []).filter((currency) => currency.on !== false && !isOwn(currency.code));

/** The rate of a currency, now or as it was saved nearest to a date; 0 when the currency is switched off. */
export function fxRate(code: string, date = ''): number {
  if (isOwn(code)) return 1;
  const { rate = 0, past = [] } = fxList().find((currency) => currency.code === code) ?? {};
  if (!date) return rate;
  const latest = { date: S.settings.fx?.at || date, rate };
  const distance = (saved: { date: string }): number => Math.abs(daysBetween(saved.date, date));
  return past.reduce((nearest, saved) => (distance(saved) < distance(nearest) ? saved : nearest), latest).rate;
}

/** Rates that were saved more days before or after a date don't tell that of the date. */
const NEAR = 31;

/** Whether the rate of a currency was saved near a date. */
export function isRateKnown(code: string, date: string): boolean {
  const { past = [] } = fxList().find((currency) => currency.code === code) ?? {};
  const days = [S.settings.fx?.at, ...past.map((saved) => saved.date)];
  return days.some((day) => !!day && Math.abs(daysBetween(day, date)) <= NEAR);
}

/**
 * Converts a price from a document's currency to that of the books, and back. Eight decimals keep the total of many cheap
 * goods: a dollar is 0.3 dinars.
 */
export const bookedPrice = (price: number, rate: number): number => roundTo(price * rate, 1e8);
export const foreignPrice = (price: number, rate: number): number => r4(price / rate);

/** Rounds and formats with the decimals of a document's currency. */
export const inCurrency = <R>(code: string | undefined, run: () => R): R =>
  code ? withSettings({ ...S.settings, currency: code }, run) : run();

/** Converts a total or a balance from a document's currency to that of the books. */
export const bookedAmount = (amount: number, rate: number): number => r2(amount * rate);

/**
 * What is open of a document in its currency: its total there, less what was settled in it. Its balance in the books was rounded
 * line by line, so it has no exact value there. Money of the books and credit notes settle their share of the total.
 */
export function foreignBalance(document: (Sale | Bill) & { fc: DocCurrency }, balance: number, asOf = AFTER_ALL): number {
  const { cur, rate, lines } = document.fc;
  if (balance <= halfUnit()) return 0;
  const booked = docTotals(document).total;
  const total = inCurrency(cur, () => docTotals({ lines: lines as CountedLine[] }).total) || booked / rate;
  // An amount that isn't worth what it has settled, but for rounding, says nothing about the rest.
  const most = mostCents(document.lines) * Math.max(1, rate) + halfUnit();
  const paid = paymentsOf(document.id).filter(({ date, fc, alloc: [part, ...others] = [] }) => {
    const isOwn = date <= asOf && fc?.cur === cur && !!part && !others.length;
    return isOwn && Math.abs(fc.amount * rate - part.amt) <= most;
  });
  const others = r2(booked - balance - sum(paid, (voucher) => appliedTo(document.id, voucher)));
  const settled = paid.reduce((amount, { fc }) => amount + (fc?.amount ?? 0), 0);
  // What is open in the books can always be settled.
  return inCurrency(cur, () => Math.max(smallestUnit(), r2(total - settled - r2((others / booked) * total))));
}

/** The code of the account for exchange differences. Opens the account if it is missing. */
export function fxEnsureAcc(): string {
  if (S.accounts.some((account) => account.role === 'fx')) return role('fx');
  const parent = acc('52') ?? S.accounts.find((account) => account.type === 'expense' && !account.postable);
  return openAccount(5212, {
    parent: parent?.code ?? null,
    type: 'expense',
    ar: 'أرباح وخسائر فروق العملة',
    en: 'Exchange gains and losses',
    role: 'fx',
  });
}

/** An open document that is collected or paid in its own currency. */
export interface OpenForeign {
  /** The open balance in the books. */
  balance: number;
  /** The same in the currency of the document. */
  foreign: number;
  /** Its currency; the books' own when missing. */
  cur?: string;
  /** The rate at which it was booked. */
  rate: number;
  /** Whether money is received; otherwise it is paid. */
  receipt: boolean;
}

export interface Settlement {
  /** The settled part of the document's balance, at the document's rate. */
  cleared: number;
  /** The amount on the bank account, at the day's rate. */
  cash: number;
  /** Cleared less cash; 0 when it is too small to be posted. */
  difference: number;
  gain: boolean;
}

/** The amounts to post when an amount in the document's currency is settled at the day's rate. */
export function settlementOf(open: OpenForeign, amount: number, dayRate: number): Settlement {
  const { balance, foreign, rate, receipt } = open;
  // Paying the whole open amount settles the document completely. After a part, there are cents left for the rest.
  const unit = smallestUnit();
  const rest = Math.max(unit, Math.min(bookedAmount(foreign - amount, rate), 5 * unit));
  const part = Math.min(bookedAmount(amount, rate), Math.max(unit, r2(balance - rest)));
  const cleared = amount === foreign ? balance : part;
  const cash = bookedAmount(amount, dayRate);
  const exact = r2(cleared - cash);
  const difference = Math.abs(exact) > halfUnit() ? exact : 0;
  return { cleared, cash, difference, gain: receipt ? difference < 0 : difference > 0 };
}

/** Refuses an amount that is not positive, or larger than the open balance. */
export function checkSettlement(open: OpenForeign, amount: number, dayRate: number): void {
  if (!(amount > 0) || !(dayRate > 0)) fail('أدخل المبلغ وسعر الصرف', 'Enter the amount and the rate');
  if (amount > open.foreign + inCurrency(open.cur, halfUnit))
    fail('المبلغ أكبر من المتبقي على المستند', 'The amount is more than the outstanding balance');
}

/** What a part of a document's balance is worth at the rate of a date. */
export const worthOf = (part: number, document: WithCurrency, date: string): number =>
  isFx(document) ? bookedAmount(part / document.fc.rate, fxRate(document.fc.cur, date) || document.fc.rate) : part;

/** Rates of banks, and saved ones that are some days old, are up to one percent off. */
export const MARGIN = 0.01;

/** Whether money settles what it has cleared in full: it is worth that at the rate of the document, of its day, or of one between. */
const isWhole = (money: number, cleared: number, worth: number, rounding = 0): boolean =>
  money >= Math.min(cleared, worth) * (1 - MARGIN) - rounding && money <= Math.max(cleared, worth) * (1 + MARGIN) + rounding;

/** Whether the saved rates explain the exchange difference of an amount on account. */
export function isExplained({ kind, from, doc, amt, fxAdj = 0 }: Readonly<Offset>, books: Books): boolean {
  if (!fxAdj) return true;
  const { date = '' } = books.find('vouchers', from) ?? books.find('entries', from) ?? {};
  const document = books.find(kind === 'rcpt' ? 'sales' : 'bills', doc);
  if (!isFx(document) || !isRateKnown(document.fc.cur, date)) return false;
  return isWhole(r2(amt - fxAdj), amt, worthOf(amt, document, date), smallestUnit());
}

/**
 * The exchange difference of a voucher in the currency of the books: what it takes off the balances of foreign documents,
 * less the money for them.
 */
export function realisedOn(amount: number, alloc: readonly VoucherAlloc[], date: string): number {
  let [money, cleared, worth] = [amount, 0, 0];
  for (const { doc, amt } of alloc) {
    const document = sale(doc) ?? bill(doc);
    if (isFx(document)) {
      cleared += amt;
      worth += worthOf(amt, document, date);
    } else money -= amt;
  }
  if (isWhole(money, cleared, worth)) return r2(cleared - money);
  // What is left over stays on the account of the party.
  return money > worth ? r2(cleared - worth) : 0;
}

/** An open document whose value at the closing rate differs from the books. */
export interface Revalued {
  document: (Sale | Bill) & { fc: DocCurrency };
  /** Whether it is an invoice; otherwise it is a bill. */
  receivable: boolean;
  /** The open balance in the document's currency. */
  foreign: number;
  /** The open balance in the books, including an earlier revaluation on the same date. */
  book: number;
  closing: number;
  diff: number;
  /** The exchange gain; negative for a loss. */
  effect: number;
}

/** The amounts that earlier revaluations on the date have debited, by party and document number. */
function revaluedOn(date: string): Map<string, number> {
  const debits = new Map<string, number>();
  for (const entry of S.entries) {
    if (entry.date !== date || entry.reversalOf || !revalues(entry, openBooks)) continue;
    for (const { ct, note, dr, cr } of entry.lines) {
      const key = joined(ct, notedIn(note).no);
      debits.set(key, (debits.get(key) ?? 0) + dr - cr);
    }
  }
  return debits;
}

/**
 * The documents that the closing rates revalue: invoices, then bills. A document that has been settled since it was
 * revalued on the date gives back what it gained or lost.
 */
export function fxRevalRows(date: string, rates: Readonly<Record<string, number>>): Revalued[] {
  const rows: Revalued[] = [];
  const settled = settledAsOf(date);
  const revalued = revaluedOn(date);
  const add = (document: Sale | Bill, receivable: boolean, balanceOf: () => number): void => {
    if (!isFx(document) || document.date > date) return;
    const rate = rates[document.fc.cur] ?? 0;
    const found = balanceOf();
    const balance = found > halfUnit() ? found : 0;
    if (balance && !rate) return;
    const added = revalued.get(joined(document.ct, document.no)) ?? 0;
    const book = r2(balance + (receivable ? added : -added));
    const closing = r2((balance / document.fc.rate) * rate);
    const diff = r2(closing - book);
    if (Math.abs(diff) <= halfUnit()) return;
    const foreign = foreignBalance(document, balance, date);
    rows.push({ document, receivable, foreign, book, closing, diff, effect: receivable ? diff : -diff });
  };
  for (const sale of S.sales) add(sale, true, () => saleBalAsOf(sale, date, settled));
  for (const bill of S.bills) add(bill, false, () => billBalAsOf(bill, date, settled));
  return rows;
}

const revaluationOf = (date: string): string => `FX-${date}`;

/** The note of a revalued document: its number, its currency and the closing rate. */
const noteOn = ({ no, fc: { cur } }: Revalued['document'], rate: number | undefined): string =>
  `${no} · ${cur}${rate ? ` @ ${rate}` : ''}`;

function notedIn(note: string): { no: string; cur: string; rate: number } {
  const [no = '', closing = ''] = note.split(' · ');
  const [cur = '', rate = 0] = closing.split(' @ ');
  return { no, cur, rate: Number(rate) };
}

/** What the revaluations of a day debit a document with, less what they credit it with. */
addSum('revalued', {
  *entries({ status, ref, date, reversalOf, lines }) {
    if (status === 'posted' && ref === revaluationOf(date) && !reversalOf)
      for (const { acc, ct, note, dr, cr } of lines) if (ct) yield [joined(date, acc, ct, notedIn(note).no), dr - cr];
  },
});

const originalOf = (entry: Readonly<JournalEntry>, books: Books): Readonly<JournalEntry> =>
  books.find('entries', entry.reversalOf ?? '') ?? entry;

/** Whether an entry has the form of a revaluation, or reverses one. Together, they cancel out. */
function revalues(entry: Readonly<JournalEntry>, books: Books): boolean {
  const { ref, date, lines, reversedBy } = originalOf(entry, books);
  const accounts = ['ar', 'ap', 'fx'].map((name) => books.role(name));
  return (
    ref === revaluationOf(date) &&
    lines.every(({ acc, proj, cc }) => accounts.includes(acc) && !proj && !cc) &&
    books.find('entries', reversedBy ?? '')?.date === addDays(date, 1)
  );
}

/** A closing rate that is further than this from all known ones is a typing error, or has to be saved first. */
const FAR = 0.1;

/**
 * Whether the revaluations of a day change a document by no more than the closing rate does, nor by more than it was worth. The
 * saved rates and its own tell whether that rate can be right.
 */
function followsFromRate(date: string, { acc, ct, note }: JournalLine, books: Books): boolean {
  const { no, cur, rate } = notedIn(note);
  const kind = acc === books.role('ar') ? 'sales' : 'bills';
  const booked = books.sum('foreign documents', joined(kind, ct, no));
  const own = books.sum('foreign documents', joined(kind, ct, no, cur)) / booked;
  const closing = rate || own;
  const known = [own, fxRate(cur, date), fxRate(cur)].filter((saved) => saved !== 0);
  const isKnown = closing >= Math.min(...known) * (1 - FAR) && closing <= Math.max(...known) * (1 + FAR);
  const gained = books.sum('revalued', joined(date, acc, ct, no)) * (kind === 'sales' ? 1 : -1);
  const most = booked * Math.min(1, closing / own - 1);
  const margin = booked * MARGIN + smallestUnit();
  return isKnown && gained >= Math.min(0, most) - margin && gained <= Math.max(0, most) + margin;
}

/**
 * Whether an entry revalues open balances at a known rate, or reverses such an entry: the right to create entries is enough
 * for them.
 */
export function isRevaluation(entry: Readonly<JournalEntry>, books: Books): boolean {
  const { date, lines } = originalOf(entry, books);
  return revalues(entry, books) && lines.every((line) => line.acc === books.role('fx') || followsFromRate(date, line, books));
}

/** Posts the differences at the closing date and reverses them the next day, as later settlements use the document's rate. */
export const revalueBalances = operation(
  'revalueBalances',
  (date: string, rates: Readonly<Record<string, number>>): JournalEntry =>
    atomic(() => {
      checkDate(date);
      const rows = fxRevalRows(date, rates);
      if (!rows.length) fail('لا توجد فروق على الفواتير المفتوحة', 'No differences on open invoices and bills');

      const exchange = fxEnsureAcc();
      const lines = rows.flatMap(({ document, receivable, diff, effect }): LineInput[] => {
        const amount = Math.abs(diff);
        const note = noteOn(document, rates[document.fc.cur]);
        const party = { acc: role(receivable ? 'ar' : 'ap'), ct: document.ct, note };
        return effect > 0
          ? [
              { ...party, dr: amount },
              { acc: exchange, cr: amount, note },
            ]
          : [
              { acc: exchange, dr: amount, note },
              { ...party, cr: amount },
            ];
      });
      const ref = revaluationOf(date);
      const marks = new Set(S.entries.map(({ once }) => once));
      let nth = 0;
      while (marks.has(`${ref} ${nth}`)) nth++;
      const posted = postEntry({
        date,
        memo: `${L('إعادة تقييم الأرصدة بالعملات الأجنبية', 'Foreign-currency revaluation')} ${date}`,
        ref,
        src: { t: 'manual' },
        lines,
      });
      // Identifies the revaluation, so that two users who revalue at the same time don't post it twice.
      keep(posted).once = `${ref} ${nth}`;
      reverseEntry(posted.id, addDays(date, 1), `${L('عكس إعادة التقييم', 'Reversal of revaluation')} ${date}`);
      audit('post', 'fx revaluation', date);
      return posted;
    }),
);
