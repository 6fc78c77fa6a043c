import { S } from '../../kernel/state.ts';
import { L, ltr } from '../../kernel/texts.ts';
import { addSum, type Books, joined } from '../books.ts';
import { monthsFrom, ymAdd, ymOf } from '../dates.ts';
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

/** Whether retained earnings, to which companies close their years, are among the accounts. */
export const isOnRetained = (lines: readonly LineInput[], books: Books): boolean =>
  lines.some(({ acc }) => books.find('accounts', acc)?.role === 'retained');

const monthKey = (acc: string, day: string): string => joined(acc, ymOf(day));

/** Credits less debits by account and month. Closings count in the month in which their year ends, their reversals on their date. */
addSum('month balance', {
  *entries({ status, date, closes, lines }) {
    if (status === 'posted') for (const { acc, dr, cr } of lines) yield [monthKey(acc, closes || date), cr - dr];
  },
});

/** What closings have moved that were reversed since, by account and the month in which their year ends. */
addSum('reversed closings', {
  *entries({ closes, reversedBy, lines }) {
    if (closes && reversedBy) for (const { acc, dr, cr } of lines) yield [monthKey(acc, closes), cr - dr];
  },
});

/** Credits less debits by account. */
function amountsOf(lines: readonly LineInput[]): ReadonlyMap<string, number> {
  const amounts = new Map<string, number>();
  for (const { acc, dr = 0, cr = 0 } of lines) amounts.set(acc, r2((amounts.get(acc) ?? 0) + cr - dr));
  return amounts;
}

/** How often closings have moved an amount on an account. */
addSum('closed', {
  *entries({ status, closes, lines }) {
    if (status === 'posted' && closes) for (const [acc, amount] of amountsOf(lines)) yield [joined(acc, String(amount)), 1];
  },
});

interface Closing {
  /** Missing when the entry isn't stored yet. */
  id?: string | undefined;
  closes?: JournalEntry['closes'];
  lines: readonly LineInput[];
}

/**
 * What is on an account: of the year that ends on a day, of ten years up to that day, and of all years until now. Closings may
 * be reversed after that day, so the years also count without those that were reversed.
 */
function balancesOn(code: string, end: string, books: Books): number[] {
  const ofYears = [1, 10].flatMap((years) => {
    const months = monthsFrom(ymAdd(ymOf(end), 1 - 12 * years), 12 * years);
    const [all, reversed] = ['month balance', 'reversed closings'].map((name) =>
      sum(months, (month) => books.sum(name, joined(code, month))),
    ) as [number, number];
    return [all, all - reversed];
  });
  return [...ofYears, books.sum('credit balance', code)];
}

/** How much nearer to zero an entry brings the results accounts, less what it takes others away from it. */
function towardsZero({ id = '', closes, lines }: Closing, books: Books): number {
  const isCounted = books.find('entries', id)?.status === 'posted';
  return sum([...amountsOf(lines)], ([code, amount]) => {
    const taken = takenFromResults([{ acc: code, cr: amount }], books);
    if (taken >= 0 || !closes) return taken;
    // Such as sales returns, an income summary, or costs that were refunded after their year was closed.
    const before = balancesOn(code, closes, books).map((balance) => balance - (isCounted ? amount : 0));
    return Math.max(...before.map((balance) => Math.abs(balance) - Math.abs(balance + amount)));
  });
}

/**
 * Whether an entry can close a year: against retained earnings, or when it takes results away, or what is left on their accounts,
 * or takes back a closing. Accruals can't, as the mark would hide their costs. Posted entries that get the mark later come without
 * a year. Other entries justify none of them, as the closing after an accrual has taken its cost, too. Nor does a line on retained
 * earnings beside other accounts.
 */
export function canClose(entry: Closing, books: Books): boolean {
  const { lines, closes } = entry;
  if (!hasClosingAccounts(lines, books)) return false;
  const isOwn = (line: LineInput): boolean => isOnRetained([line], books) || !!takenFromResults([line], books);
  if (isOnRetained(lines, books) && (closes || lines.every(isOwn))) return true;
  if (towardsZero(entry, books) > -halfUnit()) return true;
  return !!closes && [...amountsOf(lines)].every(([acc, amount]) => books.sum('closed', joined(acc, String(-amount))) > 0);
}

/** Why an entry can't close a year. A posted one comes without a year. */
export function cannotClose({ lines, closes }: Closing, books: Books): readonly [ar: string, en: string] {
  if (!hasClosingAccounts(lines, books))
    return [
      'قيد الإقفال ينقل الإيرادات والمصروفات إلى حقوق الملكية أو جاري الشركاء فقط. سجّل الزكاة والضرائب والنقد والمخزون والعملاء والموردين في قيد مستقل',
      "Only an entry between revenue or costs and equity or a partner's account can close a year. Post zakat, taxes, cash, stock, customers and suppliers in an entry of their own",
    ];
  if (closes)
    return [
      'هذا القيد يزيد الإيرادات أو المصروفات كقيود الاستحقاق، فلا يُقفل سنة. وإذا كان خطوة من إقفال فرحّل خطواته السابقة أولاً',
      'This entry adds to revenue or costs, as accruals do. Only one that empties them can close a year: if it is a step of a closing, post the steps before it first',
    ];
  return [
    'هذا القيد يزيد الإيرادات أو المصروفات كقيود الاستحقاق. إذا كان يُقفل سنة فاعكسه بتاريخه نفسه وأدخله من جديد',
    'This entry adds to revenue or costs, as accruals do. If it closes a year, reverse it on its own date and enter it again',
  ];
}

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
