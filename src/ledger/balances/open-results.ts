import { S } from '../../kernel/state.ts';
import { addDays, fyEndFor, fyStartFor, isDay, monthEnd, ymOf } from '../dates.ts';
import { openBooks } from '../lookups.ts';
import { r2, sum } from '../money.ts';
import { canClose, isAnswered, isResult, takenFromResults } from '../posting/closings.ts';
import { isManual } from '../posting/collections.ts';
import type { Account, JournalEntry, LineInput } from '../records.ts';
import { balMaps, profitFor, signed } from './balances.ts';
import { add, closings } from './journal.ts';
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

type Dated = { date: string; lines: readonly LineInput[] };

/** Whether an entry takes results to equity, or adds to them on the last day of a year or against retained earnings. */
function looksLikeClosing({ date, lines }: Dated): boolean {
  const accounts = lines.flatMap(({ acc }) => openBooks.find('accounts', acc) ?? []);
  if (!accounts.some(({ type }) => type === 'equity')) return false;
  if (takenFromResults(lines, openBooks) > 0) return true;
  return canClose(lines, openBooks) && (fyEndFor(date) === date || accounts.some(({ role }) => role === 'retained'));
}

/**
 * Whether an entry that isn't posted yet leaves nothing but halalas of a year's revenue, or of its costs. On the last day of
 * the year, one account is enough: they may be closed account by account.
 */
function emptiesYear({ date, lines }: Dated, end: string): boolean {
  // In the course of a month few accounts are in use, and a correction may empty them all.
  if (date < end && date !== monthEnd(ymOf(date))) return false;

  const [balances] = balMaps([{ from: fyStartFor(end), to: earlier(date, end), closing: (_, closed) => closed === end }]);
  const isOpen = ({ code }: Account): boolean => Math.abs(signed(code, balances.get(code))) >= 1;
  const open = S.accounts.filter((account) => account.postable && isResult(account) && isOpen(account));
  for (const { acc, dr = 0, cr = 0 } of lines) add(balances, acc, dr, cr);
  const left = open.filter(isOpen);
  // Prepaid costs may be all that an account has.
  const isPrepaid = lines.some(({ acc }) => openBooks.find('accounts', acc)?.type === 'asset');
  return date === end && !isPrepaid
    ? left.length < open.length
    : open.some(({ type }) => !left.some((account) => account.type === type));
}

/**
 * Whether somebody has to say if an entry closes a year, before it is posted. Without an account of equity, closings look like
 * deferred revenue, prepaid costs or corrections, except that they empty accounts.
 */
export const mayCloseYear = (edited: Dated): boolean =>
  isDay(edited.date) &&
  (looksLikeClosing(edited) ||
    (canClose(edited.lines, openBooks) && closableYears(edited.date).some((end) => emptiesYear(edited, end))));

/** The posted entries that look like closings while nobody has said whether they are. */
export const unansweredClosings = (to: string): Readonly<JournalEntry>[] =>
  S.entries.filter(
    (entry) =>
      entry.status === 'posted' &&
      entry.date <= to &&
      !isAnswered(entry.closes) &&
      !entry.reversalOf &&
      !entry.opening &&
      isManual(entry) &&
      looksLikeClosing(entry),
  );
