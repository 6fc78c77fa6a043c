import { addDays, fyStartFor } from '../dates.ts';
import { r2, sum } from '../money.ts';
import type { Account, JournalEntry, JournalLine } from '../records.ts';

/** Entries that close a year: they move its results to equity. */

export const isResult = ({ type }: Pick<Account, 'type'>): boolean => type === 'revenue' || type === 'expense';

/** Closing entries, each with the last day that it closes. */
export type Closings = Map<Readonly<JournalEntry>, string>;

/** The books as they were when an entry was posted. Balances are debits less credits. */
export interface BooksBefore {
  closings: Closings;
  balanceOf: (code: string, from: string, to: string) => number;
  /** What `balanceOf` counts too much: drafts stand before the entry in the journal, but may have been posted after it. */
  postedLater: (entry: Readonly<JournalEntry>, from: string, to: string) => (code: string) => number;
}

/**
 * A closing entry may leave this part of what it moves: while it is being prepared and waits for approval, colleagues go
 * on posting.
 */
const LEFT = 0.1;

/** So many years may be closed belatedly. */
const YEARS = 5;

/**
 * Returns a function that gives the last day which an entry closes, and nothing for all other entries. An entry that takes
 * a part of the results, such as a correction of last year's rent, closes nothing, nor does one that enters results.
 */
export function closingTest(
  accounts: readonly Account[],
  fyStart: string,
  { closings, balanceOf, postedLater }: BooksBefore,
): (entry: Readonly<JournalEntry>) => string | undefined {
  const types = new Map(accounts.map(({ code, type }) => [code, type]));
  const [revenue = [], expenses = []] = ['revenue', 'expense'].map((type) =>
    accounts.filter((account) => account.type === type).map(({ code }) => code),
  );
  const results = [...revenue, ...expenses];

  /** Whether the lines are on results and equity alone. The last line of most entries says no, so this takes little time. */
  function isPossible(lines: readonly JournalLine[]): boolean {
    for (let at = lines.length - 1; at >= 0; at--) {
      const type = types.get((lines[at] as JournalLine).acc);
      if (type !== 'equity' && type !== 'revenue' && type !== 'expense') return false;
    }
    const ofResults = lines.filter(({ acc }) => types.get(acc) !== 'equity').length;
    return ofResults > 0 && ofResults < lines.length;
  }

  function dayClosedBy(entry: Readonly<JournalEntry>): string | undefined {
    const { date, lines } = entry;
    const moved = new Map<string, number>();
    for (const { acc, dr, cr } of lines) if (types.get(acc) !== 'equity') moved.set(acc, (moved.get(acc) ?? 0) + dr - cr);
    const own = [...moved.keys()];
    const total = sum([...moved.values()], Math.abs);
    // One that only adds revenue and costs usually enters results, unless it matches what was cancelled after a closing.
    const takes = lines.some(({ acc, dr, cr }) => (revenue.includes(acc) && dr > 0) || (expenses.includes(acc) && cr > 0));
    const most = takes ? total * LEFT : 0;

    /** Whether a period has little left on the accounts. */
    function isEmptied(codes: readonly string[], from: string, to: string, later?: (code: string) => number): boolean {
      const leftOn = (code: string): number =>
        Math.abs(balanceOf(code, from, to) + (moved.get(code) ?? 0) - (later?.(code) ?? 0));
      // Its own accounts rule out most entries.
      if (own.some((code) => leftOn(code) > total / LEFT) || own.every((code) => !balanceOf(code, from, to))) return false;
      return sum(codes, leftOn) <= most || (!later && isEmptied(codes, from, to, postedLater(entry, from, to)));
    }
    /** Balances count since the books began, or since the year did. */
    const startsFor = (day: string): string[] => ['', fyStartFor(day, fyStart)];
    const empties = (codes: readonly string[], day: string): boolean =>
      startsFor(day).some((from) => isEmptied(codes, from, day));

    // Revenue and expenses may be closed by an entry each.
    const ofMovedTypes = [revenue, expenses].filter((codes) => own.some((code) => codes.includes(code))).flat();
    const lastEnd = addDays(fyStartFor(addDays(date, 1), fyStart), -1);
    for (let [year, end] = [0, lastEnd]; year < YEARS; year++) {
      if (empties(ofMovedTypes, end)) return end;
      end = addDays(fyStartFor(end, fyStart), -1);
    }
    // Some move nothing but the profit, from one account.
    const profit = sum([...moved.values()]);
    if (startsFor(lastEnd).some((from) => !r2(sum(results, (code) => balanceOf(code, from, lastEnd)) + profit))) return lastEnd;
    // Before a year ends, an entry on a single account is a correction.
    return own.length > 1 && empties(results, date) ? date : undefined;
  }

  return (entry) => {
    if (!isPossible(entry.lines)) return undefined;
    if (entry.reversalOf) return [...closings].find(([{ id }]) => id === entry.reversalOf)?.[1];
    return dayClosedBy(entry);
  };
}
