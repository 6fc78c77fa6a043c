import { S } from '../../kernel/state.ts';
import { addDays, fyEndFor, fyStartFor } from '../dates.ts';
import { openBooks } from '../lookups.ts';
import { r2, sum } from '../money.ts';
import { canClose, isResult } from '../posting/closings.ts';
import { isManual } from '../posting/collections.ts';
import type { JournalEntry, LineInput } from '../records.ts';
import { type BalanceMap, balMaps, profitFor } from './balances.ts';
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

/** Whether an entry takes revenue or costs away. One that adds to them, such as rent that a partner has paid, closes no year. */
const takesResults = ({ lines }: Readonly<JournalEntry>): boolean =>
  lines.some(({ acc, dr, cr }) => {
    const type = openBooks.find('accounts', acc)?.type;
    return (type === 'revenue' && dr > 0) || (type === 'expense' && cr > 0);
  });

/** The posted entries that may close a year while nobody has said whether they do, such as those of earlier releases. */
export const unmarkedClosings = (from: string, to: string): Readonly<JournalEntry>[] =>
  S.entries.filter(
    (entry) =>
      entry.status === 'posted' &&
      entry.date >= from &&
      entry.date <= to &&
      entry.closes === undefined &&
      !entry.reversalOf &&
      !entry.opening &&
      isManual(entry) &&
      takesResults(entry) &&
      canClose(entry.lines, openBooks),
  );

/** The ends of the years that an entry may close: the one in which it lies, and the one before. */
export const closableYears = (date: string): [present: string, last: string] => [fyEndFor(date), addDays(fyStartFor(date), -1)];

/** What an entry leaves on the results accounts of a year, and what it takes from them. */
interface Taking {
  day: string;
  left: number;
  taken: number;
}

/**
 * The year that an entry closes by its lines, and whether it empties the results accounts: the year that ends on its date, else
 * the one of which it takes more away. `uncounted` are posted entries that are left out of the balances.
 */
export function yearClosedBy(
  { date, lines }: { date: string; lines: readonly LineInput[] },
  uncounted: readonly Readonly<JournalEntry>[] = [],
): { day: string; empties: boolean } {
  const results = S.accounts.filter((account) => account.postable && isResult(account));
  const leftOn = (map: BalanceMap): number =>
    sum(results, ({ code }) => Math.abs((map.get(code)?.dr ?? 0) - (map.get(code)?.cr ?? 0)));
  const years = closableYears(date).map((day) => ({ day, to: earlier(date, day) }));
  const balances = balMaps(years.map(({ day, to }) => ({ to, closing: (_, closed) => closed <= day })));
  const [present, last] = years.map(({ day, to }, at) => {
    const map = balances[at] as BalanceMap;
    for (const entry of uncounted) if (entry.date <= to) for (const { acc, dr, cr } of entry.lines) add(map, acc, cr, dr);
    const before = leftOn(map);
    for (const { acc, dr = 0, cr = 0 } of lines) add(map, acc, dr, cr);
    const left = leftOn(map);
    return { day, left, taken: r2(before - left) };
  }) as [Taking, Taking];
  const { day, left } = present.day === date || present.taken > last.taken ? present : last;
  return { day, empties: !left };
}
