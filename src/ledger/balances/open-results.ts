import { readOnce } from '../../kernel/read-once.ts';
import { S } from '../../kernel/state.ts';
import { addDays, fyEndFor, fyStartFor, isDay } from '../dates.ts';
import { openBooks } from '../lookups.ts';
import { halfUnit, r2, sum } from '../money.ts';
import {
  canClose,
  closedYearOf,
  hasClosingAccounts,
  isAnswered,
  isOnRetained,
  isResult,
  takenFromResults,
} from '../posting/closings.ts';
import { isManual } from '../posting/collections.ts';
import { oppositeEntries } from '../posting/opposite-entries.ts';
import type { Account, JournalEntry, LineInput } from '../records.ts';
import { balMaps, profitFor } from './balances.ts';
import { closings, journalTotals } from './journal.ts';
import { reversedOn } from './past-balances.ts';
import { amountOn, closingsNow, draftsNow, postedUpTo } from './posted-amounts.ts';

/** Results that are not closed to equity yet, and the entries that close them. */

const earlier = (one: string, other: string): string => (one < other ? one : other);

/** What an entry adds to a results account: revenue, or costs as a negative amount. */
interface Posting {
  entry: Readonly<JournalEntry>;
  amount: number;
  /** A closing takes the results up to its own date; one that comes late, those up to the end of its year. */
  upTo: string;
}

/** The posted entries, in the order in which they were posted or by date. */
const postedBy = (order: 'at' | 'date'): JournalEntry[] =>
  S.entries
    .filter(({ status }) => status === 'posted')
    .sort((one, other) => (one[order] < other[order] ? -1 : one[order] > other[order] ? 1 : 0));

/** The lines on each results account, in the order in which they were posted. */
function resultPostings(): Posting[][] {
  const years = closings();
  const postings = new Map<string, Posting[]>(S.accounts.filter(isResult).map(({ code }) => [code, []]));
  for (const entry of postedBy('at')) {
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

type Dated = Pick<JournalEntry, 'date'> & { id?: string | undefined; lines: readonly LineInput[] };

/** Whether an entry takes results to equity, or moves them in either direction against retained earnings. */
function looksLikeClosing({ lines }: Dated): boolean {
  if (!lines.some(({ acc }) => openBooks.find('accounts', acc)?.type === 'equity')) return false;
  return takenFromResults(lines, openBooks) > 0 || (isOnRetained(lines, openBooks) && hasClosingAccounts(lines, openBooks));
}

const isClosing = (entry: Readonly<JournalEntry>): boolean => !!closedYearOf(entry);

interface YearResult {
  amount: number;
  entries: Readonly<JournalEntry>[];
}

/** What was posted on results accounts, by account and by the first day of its fiscal year. */
type YearResults = ReadonlyMap<string, Map<string, YearResult>>;

const yearResults = (accounts: readonly Account[]): YearResults =>
  new Map(accounts.filter(isResult).map(({ code }) => [code, new Map()]));

function addTo(results: YearResults, entry: Readonly<JournalEntry>): void {
  for (const { acc, dr, cr } of entry.lines) {
    const years = results.get(acc);
    if (!years) continue;
    const start = fyStartFor(closedYearOf(entry) ?? entry.date);
    const year = years.get(start) ?? { amount: 0, entries: [] };
    if (!year.entries.length) years.set(start, year);
    year.amount += cr - dr;
    year.entries.push(entry);
  }
}

/** The entries on those results accounts on which another one leaves nothing but halalas, of a year or of all years. */
const emptiedBy = (lines: readonly LineInput[], start: string, results: YearResults): Readonly<JournalEntry>[] =>
  [...new Set(lines.map(({ acc }) => acc))].flatMap((code) => {
    const own = sum(lines, ({ acc, dr = 0, cr = 0 }) => acc === code && cr - dr);
    const years = [...(results.get(code) ?? [])].filter(([year]) => year <= start);
    const emptied = [years.filter(([year]) => year === start), years].find((counted) => {
      const balance = sum(counted, ([, { amount }]) => amount);
      return Math.abs(balance) >= 1 && Math.abs(balance + own) < 1;
    });
    return emptied?.flatMap(([, { entries }]) => entries) ?? [];
  });

/**
 * Whether an entry empties results accounts, as closings do. Corrections may do so as well where a single entry has posted. So
 * these accounts count only for the last day of a year, for the year before, and on days on which another entry closes a year.
 */
function emptiesAccounts({ id, date, lines }: Dated, results: YearResults, years = closableYears(date)): boolean {
  const opposite = oppositeEntries(lines);
  // A closing that is taken back by hand.
  if (opposite.some(isClosing)) return true;
  return years.some((end) => {
    const others = [...new Set(emptiedBy(lines, fyStartFor(end), results))];
    if (!others.length) return false;
    const isClosingDay = (): boolean => S.entries.some((entry) => entry.date === date && entry.id !== id && isClosing(entry));
    if (date === end || others.some(isClosing) || isClosingDay()) return true;
    // Accruals are reversed in the next month or year.
    return (others.length > 1 || date > end) && !opposite.length;
  });
}

/** Whether an entry leaves nothing on a results account, of a year or of all years. Most entries don't, and are asked no more. */
function mayEmpty({ id, date, lines }: Dated): boolean {
  const isEmptied = (code: string): boolean => {
    const own = sum(lines, ({ acc, dr = 0, cr = 0 }) => acc === code && cr - dr);
    const upTo = (day: string): number[] => {
      const counts = (entry: Readonly<JournalEntry>): boolean => {
        const closed = closedYearOf(entry) ?? entry.date;
        return entry.id !== id && closed <= day && earlier(entry.date, closed) <= date;
      };
      const posted = postedUpTo(code, earlier(day, date)) + amountOn(code, closingsNow(), counts);
      return [posted, posted + amountOn(code, draftsNow(), counts)];
    };
    return closableYears(date).some((end) => {
      const before = upTo(addDays(fyStartFor(end), -1));
      return upTo(end).some((all, n) => [all, all - (before[n] ?? 0)].some((balance) => Math.abs(balance + own) < 1));
    });
  };
  return lines.some(({ acc }) => {
    const account = openBooks.find('accounts', acc);
    return !!account && isResult(account) && isEmptied(acc);
  });
}

/**
 * Whether somebody has to say if an entry closes a year, before it is posted. Without an account of equity, closings look like
 * deferred revenue, prepaid costs or corrections, except that they empty accounts.
 */
export function mayCloseYear(edited: Dated): boolean {
  const { id, date, lines } = edited;
  if (!isDay(date)) return false;
  if (looksLikeClosing(edited)) return true;
  if (!hasClosingAccounts(lines, openBooks) || !(mayEmpty(edited) || oppositeEntries(lines).some(isClosing))) return false;
  const results = yearResults(lines.flatMap(({ acc }) => openBooks.find('accounts', acc) ?? []));
  const drafts: JournalEntry[] = [];
  for (const entry of S.entries) {
    // Closings and their reversals count for the end of their year, also when they are posted later.
    if (earlier(entry.date, closedYearOf(entry) ?? '~') > date || entry.id === id) continue;
    if (entry.status === 'posted') addTo(results, entry);
    else drafts.push(entry);
  }
  let empties = emptiesAccounts(edited, results);
  // Earlier steps of the same closing may still await their approval.
  for (const draft of drafts) addTo(results, draft);
  empties ||= drafts.length > 0 && emptiesAccounts(edited, results);
  return empties;
}

/** Those of the given posted entries that empty results accounts, as closings do: of all years that they may close, unless told. */
function emptying(
  asked: ReadonlySet<Readonly<JournalEntry>>,
  yearsOf?: (entry: Readonly<JournalEntry>) => string[],
): Set<Readonly<JournalEntry>> {
  const found = new Set<Readonly<JournalEntry>>();
  // Later entries may have an earlier date, or a closing may be posted when the next month has begun.
  for (const order of asked.size ? (['at', 'date'] as const) : []) {
    const results = yearResults(S.accounts);
    for (const entry of postedBy(order)) {
      if (asked.has(entry) && emptiesAccounts(entry, results, yearsOf?.(entry))) found.add(entry);
      addTo(results, entry);
    }
  }
  return found;
}

/** The posted entries that look like closings while nobody has said whether they are. */
export const unansweredClosings = readOnce((to = ''): readonly Readonly<JournalEntry>[] => {
  const open = S.entries.filter(
    (entry) =>
      entry.status === 'posted' &&
      entry.date <= to &&
      !isAnswered(entry.closes) &&
      !entry.reversalOf &&
      !entry.opening &&
      isManual(entry),
  );
  const asked = new Set(open.filter(looksLikeClosing));
  const totals = journalTotals()({}, true);
  const results = new Map(S.accounts.filter(isResult).map(({ code }) => [code, totals.get(code)]));
  // What an entry takes from an account was posted there on the other side. Most entries only add to results.
  const takesAway = ({ lines }: Readonly<JournalEntry>): boolean =>
    lines.some(({ acc, dr, cr }) => {
      const posted = results.get(acc);
      return !!posted && (dr ? posted.cr > dr - 1 : posted.dr > cr - 1);
    });
  const others = emptying(
    new Set(open.filter((entry) => !asked.has(entry) && takesAway(entry) && canClose({ lines: entry.lines }, openBooks))),
  );
  return open.filter((entry) => asked.has(entry) || others.has(entry));
});

/** Whether an entry changes total revenue or total costs. One that only moves them between accounts takes nothing away. */
const changesTotals = ({ lines }: Readonly<JournalEntry>): boolean =>
  (['revenue', 'expense'] as const).some(
    (type) => Math.abs(sum(lines, ({ acc, dr, cr }) => openBooks.find('accounts', acc)?.type === type && cr - dr)) >= halfUnit(),
  );

/** Whether an entry takes all from an account that was posted there in a year, or up to its end. */
const takesAll = ({ lines }: Readonly<JournalEntry>, end: string): boolean =>
  lines.some(({ acc, dr, cr }) => {
    const balance = postedUpTo(acc, end);
    const ofYear = balance - postedUpTo(acc, addDays(fyStartFor(end), -1));
    return [balance, ofYear].some((amount) => Math.abs(amount) >= 1 && Math.abs(amount + cr - dr) < 1);
  });

/** The entries that were said to close no year, though they empty accounts of a year that another entry closes, or of the last. */
export const deniedClosings = readOnce((to = ''): readonly Readonly<JournalEntry>[] => {
  const posted = S.entries.filter(({ status, date, reversedBy }) => status === 'posted' && !reversedBy && date <= to);
  const closed = new Set(posted.map(({ closes }) => closes));
  const yearsOf = (entry: Readonly<JournalEntry>): string[] => {
    const isToEquity = entry.lines.some(({ acc }) => openBooks.find('accounts', acc)?.type === 'equity');
    return closableYears(entry.date).filter((end) => closed.has(end) || (isToEquity && end < entry.date && takesAll(entry, end)));
  };
  const denied = posted.filter((entry) => entry.closes === false && changesTotals(entry) && yearsOf(entry).length);
  const found = emptying(new Set(denied), yearsOf);
  return denied.filter((entry) => found.has(entry));
});
