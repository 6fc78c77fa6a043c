import { S } from '../../kernel/state.ts';
import { L, ltr } from '../../kernel/texts.ts';
import { addSum, type Books, joined } from '../books.ts';
import { fyStartFor, monthsFrom, ymAdd, ymOf } from '../dates.ts';
import { byId } from '../lookups.ts';
import { halfUnit, r2, sum } from '../money.ts';
import type { Account, AccountType, JournalEntry, LineInput } from '../records.ts';
import { isInventory } from './item-accounts.ts';

/** Entries that close a year: they move its results to equity, and reports show the results as they were before. */

export const isResult = ({ type }: Pick<Account, 'type'>): boolean => type === 'revenue' || type === 'expense';

/** What lines take away from revenue and costs; negative when they add to them. */
export const takenFromResults = (lines: readonly LineInput[], books: Books): number =>
  sum(lines, ({ acc, dr = 0, cr = 0 }) => {
    const type = books.find('accounts', acc)?.type;
    return type === 'revenue' ? dr - cr : type === 'expense' ? cr - dr : 0;
  });

/**
 * Whether these accounts can be those of a closing: results and equity, or the account of a partner, who may owe the company.
 * With cash, stock, customers, suppliers or other system accounts in it, the mark would hide revenue or costs from the profit.
 */
export function hasClosingAccounts(lines: readonly LineInput[], books: Books): boolean {
  const types = new Set<AccountType>();
  for (const { acc } of lines) {
    const account = books.find('accounts', acc);
    if (!account) return false;
    const { type, cash, role } = account;
    const isPartner = type === 'asset' || type === 'liability';
    if (isPartner && (cash || role || isInventory(acc, books))) return false;
    types.add(type);
  }
  return types.has('revenue') || types.has('expense');
}

const monthKey = (acc: string, day: string): string => joined(acc, ymOf(day));

/** Credits less debits by account and month, as reports show them: without closings. */
addSum('month balance', {
  *entries({ status, date, closes, lines }) {
    if (status === 'posted' && !closes) for (const { acc, dr, cr } of lines) yield [monthKey(acc, date), cr - dr];
  },
});

/**
 * The same of closings, by the month in which their year ends, and by account. Drafts count as well, as the steps of a closing
 * may be approved in any order.
 */
addSum('closings', {
  *entries({ status, closes, lines }) {
    if (!closes) return;
    for (const { acc, dr, cr } of lines) {
      yield [monthKey(acc, closes), cr - dr];
      if (status === 'posted') yield [acc, cr - dr];
    }
  },
});

const closedKey = (acc: string, amount: number): string => joined(acc, String(r2(amount)));

/** How often closings have moved an amount on an account. */
addSum('closed', {
  *entries({ status, closes, lines }) {
    if (status === 'posted' && closes) for (const { acc, dr, cr } of lines) yield [closedKey(acc, cr - dr), 1];
  },
});

interface Closing {
  /** Missing when the entry isn't stored yet. */
  id?: string | undefined;
  date: string;
  lines: readonly LineInput[];
}

/** Credits less debits by account. */
function amountsOf(lines: readonly LineInput[]): ReadonlyMap<string, number> {
  const amounts = new Map<string, number>();
  for (const { acc, dr = 0, cr = 0 } of lines) amounts.set(acc, r2((amounts.get(acc) ?? 0) + (cr - dr)));
  return amounts;
}

/**
 * What was posted on an account in the twelve months from a given one, and what closings of these months have moved. Without a
 * month, it is what was posted in all years.
 */
export type ReadYear = (code: string, month?: string) => readonly [ordinary: number, closings: number];

const yearReader =
  (books: Books): ReadYear =>
  (code, month) => {
    if (!month) return [books.sum('credit balance', code) - books.sum('closings', code), 0];
    const keys = monthsFrom(month, 12).map((one) => monthKey(code, one));
    return [sum(keys, (key) => books.sum('month balance', key)), sum(keys, (key) => books.sum('closings', key))];
  };

/**
 * Finds what others have posted on an account: in the year of a day, in the year before, and in all years but the next, in which
 * accruals are taken back. Closings count only on accounts that have nothing else, such as an income summary: after the closing of
 * a year, its accruals would look like another.
 */
function balancesBefore({ id = '', date }: Closing, books: Books, readYear: ReadYear): (code: string) => number[] {
  const stored = books.find('entries', id);
  const ownAmounts = amountsOf(stored?.lines ?? []);
  const present = ymOf(fyStartFor(date));
  const reversal = books.find('entries', stored?.reversedBy ?? '');
  // Together with a reversal in the same year, it comes to nothing.
  const isReversed = !!reversal && ymOf(fyStartFor(reversal.date)) === present;
  const isOrdinary = stored?.status === 'posted' && !stored.closes && !isReversed;
  const years = [present, ymAdd(present, -12)].map((month) => {
    const end = ymAdd(month, 12);
    const holds = (day = ''): boolean => ymOf(day) >= month && ymOf(day) < end;
    return { month, isOrdinary: isOrdinary && holds(stored.date), isClosing: holds(stored?.closes || '') };
  });
  return (code) => {
    const own = ownAmounts.get(code) ?? 0;
    const balances = years.map((year) => {
      const [ordinary, closings] = readYear(code, year.month);
      return r2(ordinary - (year.isOrdinary ? own : 0)) || closings - (year.isClosing ? own : 0);
    });
    return [...balances, readYear(code)[0] - readYear(code, ymAdd(present, 12))[0] - (isOrdinary ? own : 0)];
  };
}

/** How much nearer to zero an entry brings the results accounts, less what it takes others away from it. */
function towardsZero(entry: Closing, books: Books, readYear: ReadYear): number {
  const balancesOf = balancesBefore(entry, books, readYear);
  return sum([...amountsOf(entry.lines)], ([code, amount]) => {
    const type = books.find('accounts', code)?.type;
    if (type !== 'revenue' && type !== 'expense') return 0;
    if (type === 'revenue' ? amount <= 0 : amount >= 0) return Math.abs(amount);
    // Such as sales returns, or costs that were refunded.
    return Math.max(...balancesOf(code).map((balance) => Math.abs(balance) - Math.abs(balance + amount)));
  });
}

/** Whether an entry can close a year, or take back a closing. Accruals can't: the mark would hide their costs. */
export const canClose = (entry: Closing, books: Books, readYear = yearReader(books)): boolean =>
  hasClosingAccounts(entry.lines, books) &&
  (towardsZero(entry, books, readYear) > -halfUnit() ||
    entry.lines.every(({ acc, dr = 0, cr = 0 }) => books.sum('closed', closedKey(acc, dr - cr)) > 0));

/** Why an entry can't close a year. */
export const cannotClose = ({ lines }: Pick<Closing, 'lines'>, books: Books): readonly [ar: string, en: string] =>
  hasClosingAccounts(lines, books)
    ? [
        'هذا القيد يزيد الإيرادات أو المصروفات كقيود الاستحقاق، فلا يُقفل سنة. وإذا كان خطوة من إقفال فأدخل خطواته السابقة أولاً',
        'This entry adds to revenue or costs, as accruals do. Only one that empties them can close a year: if it is a step of a closing, enter the steps before it first',
      ]
    : [
        'قيد الإقفال ينقل الإيرادات والمصروفات إلى حقوق الملكية أو جاري الشركاء فقط. سجّل الزكاة والضرائب والنقد والمخزون والعملاء والموردين في قيد مستقل',
        "Only an entry between revenue or costs and equity or a partner's account can close a year. Post zakat, taxes, cash, stock, customers and suppliers in an entry of their own",
      ];

type ClosingMark = JournalEntry['closes'];

/** Whether somebody has said if an entry closes a year. Earlier releases stored an empty text without asking. */
export const isAnswered = (closes: ClosingMark): boolean => !!closes || closes === false;

/** What the mark of an entry says; empty without one. */
export function closesText(closes: ClosingMark): string {
  if (closes === false)
    return L('لا يُقفل سنة: يسجّل إيرادات أو مصروفات أو يصحّحها', 'Closes no year: it records or corrects revenue or costs');
  if (!closes) return '';
  return L(
    `يُقفل السنة المنتهية في ${ltr(closes)}: تبقى نتائجها في قائمة الدخل كما كانت قبل القيد`,
    `Closes the year ending ${closes}: its income statement stays as it was before this entry`,
  );
}

/** The last day of the year that an entry closes, or that it opens again as the reversal of such an entry. */
export const closedYearOf = (entry: Readonly<JournalEntry>, entries: readonly JournalEntry[] = S.entries): string | undefined =>
  (entry.reversalOf ? byId(entries, entry.reversalOf) : entry)?.closes || undefined;

/** What the audit trail calls the mark of a posted entry. */
export const CLOSING_MARK = 'year-end closing';
