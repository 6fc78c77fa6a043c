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

/**
 * What is left on the results accounts at the end of a day: the profit of its year without what closings took of it, and the
 * rest, which is of former years.
 */
export function openResults(to: string): { profit: number; former: number } {
  const lastEnd = addDays(fyStartFor(to), -1);
  // A closing takes the results up to its own date; one that comes late, those up to the end of its year.
  const closedTo = [...closings()]
    .filter(({ entry }) => entry.date <= to && !entry.reversalOf && (reversedOn(entry.id) ?? '~') > to)
    .reduce((latest, { entry, day }) => (latest > earlier(entry.date, day) ? latest : earlier(entry.date, day)), lastEnd);
  const [all, ofFormer, since] = balMaps([
    { to },
    { to: lastEnd, closing: ({ date }, day) => date <= to && day <= lastEnd },
    { from: addDays(closedTo, 1), to },
  ]).map((map) => profitFor(map).net) as [number, number, number];
  // One entry may have closed several years: then less is left of this one with the former years than without them.
  const left = all - since;
  const former = Math.abs(left) < Math.abs(left - ofFormer) ? 0 : ofFormer;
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

/**
 * The year of which an entry leaves the least on the results accounts, and whether it empties them. `uncounted` are posted
 * entries that are left out of the balances.
 */
export function yearClosedBy(
  { date, lines }: { date: string; lines: readonly LineInput[] },
  uncounted: readonly Readonly<JournalEntry>[] = [],
): { day: string; empties: boolean } {
  const results = S.accounts.filter((account) => account.postable && isResult(account));
  const years = closableYears(date).map((day) => ({ day, to: earlier(date, day) }));
  const balances = balMaps(years.map(({ day, to }) => ({ to, closing: (_, closed) => closed <= day })));
  const left = years.map(({ to }, at) => {
    const map = balances[at] as BalanceMap;
    for (const { acc, dr = 0, cr = 0 } of lines) add(map, acc, dr, cr);
    for (const entry of uncounted) if (entry.date <= to) for (const { acc, dr, cr } of entry.lines) add(map, acc, cr, dr);
    return sum(results, ({ code }) => Math.abs((map.get(code)?.dr ?? 0) - (map.get(code)?.cr ?? 0)));
  });
  const least = Math.min(...left);
  return { day: years[left.indexOf(least)]?.day ?? '', empties: !least };
}
