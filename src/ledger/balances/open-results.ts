import { readOnce } from '../../kernel/read-once.ts';
import { S } from '../../kernel/state.ts';
import { addDays, fyEndFor, fyStartFor, isDay } from '../dates.ts';
import { openBooks } from '../lookups.ts';
import { r2, sum } from '../money.ts';
import { canClose, isAnswered, isResult, takenFromResults } from '../posting/closings.ts';
import { isManual } from '../posting/collections.ts';
import type { Account, JournalEntry, LineInput } from '../records.ts';
import { type BalanceMap, balMaps, profitFor } from './balances.ts';
import { closings } from './journal.ts';
import { reversedOn } from './past-balances.ts';

/** Results that are not closed to equity yet, and the entries that close them. */

const earlier = (one: string, other: string): string => (one < other ? one : other);

/** What an entry adds to a results account: revenue, or costs as a negative amount. */
interface Posting {
  entry: Readonly<JournalEntry>;
  amount: number;
  /** A closing takes the results up to its own date; one that comes late, those up to the end of its year. */
  upTo: string;
}

/** The lines on each results account, in the order in which they were posted. */
function resultPostings(): Posting[][] {
  const years = closings();
  const postings = new Map<string, Posting[]>(S.accounts.filter(isResult).map(({ code }) => [code, []]));
  const posted = S.entries.filter(({ status }) => status === 'posted');
  for (const entry of posted.sort((one, other) => (one.at < other.at ? -1 : one.at > other.at ? 1 : 0))) {
    const upTo = earlier(entry.date, years.get(entry) ?? '~');
    for (const { acc, dr, cr } of entry.lines) postings.get(acc)?.push({ entry, amount: cr - dr, upTo });
  }
  return [...postings.values()];
}

/**
 * What is left on the results accounts at the end of a day: the profit of its year without what closings took of it, and the
 * rest, which is of former years.
 */
export function openResults(to: string): { profit: number; former: number } {
  const years = closings();
  const start = fyStartFor(to);
  const closed = new Map(
    [...years].filter(
      ([{ id, date, reversalOf }, day]) => day >= start && date <= to && !reversalOf && (reversedOn(id) ?? '~') > to,
    ),
  );
  // The company may have changed its fiscal year since. A year that was closed still begins where it did.
  const begins = [...closed.values()].map((day) => fyStartFor(day, addDays(day, 1).slice(5)));
  const lastEnd = addDays([start, ...begins].sort()[0] as string, -1);
  const [all, left] = balMaps([{ to }, { to: lastEnd, closing: ({ date }, day) => date <= to && day <= lastEnd }]).map(
    (map) => profitFor(map).net,
  ) as [number, number];
  if (!left || !closed.size) return { profit: r2(all - left), former: left };

  // A closing that left nothing on an account has also taken what former years had there. Only what was posted later is open.
  const isOfFormer = (entry: Readonly<JournalEntry>): boolean => entry.date <= to && (years.get(entry) ?? entry.date) <= lastEnd;
  const former = sum(resultPostings(), (postings) => {
    const emptied = postings.findLastIndex(
      ({ entry, upTo }, at) =>
        closed.has(entry) && !sum(postings.slice(0, at + 1), (before) => before.upTo <= upTo && before.amount),
    );
    return sum(postings.slice(emptied + 1), ({ entry, amount }) => isOfFormer(entry) && amount);
  });
  return { profit: r2(all - former), former };
}

/** The years that an entry may close: the one that ends on its date, else the last one and the present one. */
export function closableYears(date: string): string[] {
  const end = fyEndFor(date);
  return end === date ? [end] : [addDays(fyStartFor(date), -1), end];
}

/** The results of a year up to a day: what was posted, and what closings have left of it. */
const resultsUpTo = readOnce((to = '') => {
  const [from, end] = [fyStartFor(to), fyEndFor(to)];
  return balMaps([
    { from, to },
    { from, to, closing: ({ date }, closed) => closed === end && (to === end || date <= to) },
  ]);
});

type Asked = { date: string; lines: readonly LineInput[]; status?: JournalEntry['status'] };

/**
 * Whether an entry leaves nothing but halalas of a year's revenue, or of its costs; in the course of the year, of both. An
 * income summary has no results of its own, and may hold those of other accounts.
 */
function emptiesYear({ date, lines, status }: Asked, end: string): boolean {
  const to = earlier(date, end);
  const [posted, open] = resultsUpTo(to);
  // Once a year is closed, nothing is left beside any of its entries.
  const left = status === 'posted' ? posted : open;
  const change = (code: string): number => sum(lines, ({ acc, dr = 0, cr = 0 }) => (acc === code ? dr - cr : 0));
  const before = (map: BalanceMap, code: string): number =>
    r2((map.get(code)?.dr ?? 0) - (map.get(code)?.cr ?? 0) - (status === 'posted' && date === to ? change(code) : 0));
  const isEmptied = ({ code }: Account): boolean => Math.abs(before(left, code) + change(code)) < 1;
  const emptied = (['revenue', 'expense'] as const).filter((type) => {
    const accounts = S.accounts.filter((account) => account.postable && account.type === type);
    return (
      accounts.some((account) => change(account.code) && isEmptied(account)) &&
      accounts.every((account) => isEmptied(account) || !before(posted, account.code))
    );
  });
  return emptied.length > (date < end ? 1 : 0);
}

/**
 * Whether somebody has to say if an entry closes a year: it takes revenue or costs to equity, or adds to them on the last day
 * of a year or against retained earnings. Entries to the account of a partner look like deferred revenue or prepaid costs,
 * unless they empty a year.
 */
export function mayCloseYear(asked: Asked): boolean {
  const { date, lines } = asked;
  if (!isDay(date)) return false;
  const accounts = lines.flatMap(({ acc }) => openBooks.find('accounts', acc) ?? []);
  const taken = takenFromResults(lines, openBooks);
  if (!accounts.some(({ type }) => type === 'equity'))
    return canClose(lines, openBooks) && closableYears(date).some((end) => emptiesYear(asked, end));
  if (taken > 0) return true;
  return canClose(lines, openBooks) && (fyEndFor(date) === date || accounts.some(({ role }) => role === 'retained'));
}

/** The posted entries of which nobody has said yet whether they close a year. */
export const unansweredClosings = (to: string): Readonly<JournalEntry>[] =>
  S.entries.filter(
    (entry) =>
      entry.status === 'posted' &&
      entry.date <= to &&
      !isAnswered(entry.closes) &&
      !entry.reversalOf &&
      !entry.opening &&
      isManual(entry) &&
      mayCloseYear(entry),
  );
