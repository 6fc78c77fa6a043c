import { addDays, fyStartFor } from '../dates.ts';
import { r2, sum } from '../money.ts';
import type { Account, JournalEntry, JournalLine } from '../records.ts';

/** Entries that close a year: they move its results to equity. */

export const isResult = ({ type }: Pick<Account, 'type'>): boolean => type === 'revenue' || type === 'expense';

/**
 * Closing entries, each with the last day that it closes. Those without a day have emptied most of their own accounts, and
 * close a year only together with others of the same date.
 */
export type Closings = Map<Readonly<JournalEntry>, string>;

/** Debits less credits by account. */
type Amounts = Map<string, number>;

type BalancesOf = (code: string) => { before: number; after: number };

/** So many years may be closed belatedly. */
const YEARS = 5;

/**
 * An entry between results and equity closes a year when it leaves nothing on the results accounts, or on those of revenue
 * alone. All others are corrections, or enter results. When it moves both revenue and expenses, some accounts may keep a
 * balance, as long as more are emptied: colleagues may have posted since it was prepared.
 *
 * `balancesIn` gives the balances of a period without `closings`, as they may have been when the entry was posted: not all
 * clocks are right.
 */
export function closingRules(
  accounts: readonly Account[],
  fyStart: string,
  closings: Closings,
  balancesIn: (from: string, to: string) => ((code: string) => number)[],
) {
  const types = new Map(accounts.map(({ code, type }) => [code, type]));
  const results = new Set(accounts.filter(isResult).map(({ code }) => code));
  /** Those of `closings` without a day. */
  const open = new Set<Readonly<JournalEntry>>();
  /** All entries between results and equity, by their lines. */
  const judged = new Map<string, Readonly<JournalEntry>>();

  /** Whether an entry moves results to equity or back. Partners may be creditors, and dividends a liability at once. */
  function isTransfer({ lines, src }: Readonly<JournalEntry>): boolean {
    let [hasRevenue, hasExpense, hasEquity] = [false, false, false];
    // Most entries have money or goods in the last line, or belong to a document.
    for (let at = lines.length - 1; at >= 0; at--) {
      const type = types.get((lines[at] as JournalLine).acc);
      if (type === 'equity') hasEquity = true;
      else if (type === 'revenue') hasRevenue = true;
      else if (type === 'expense') hasExpense = true;
      else if (type !== 'liability' || (src?.id && src.t !== 'rev')) return false;
    }
    return hasEquity ? hasRevenue || hasExpense : hasRevenue && hasExpense;
  }

  function resultsOf(entries: readonly Readonly<JournalEntry>[]): Amounts {
    const amounts: Amounts = new Map();
    for (const { lines } of entries)
      for (const { acc, dr, cr } of lines) if (results.has(acc)) amounts.set(acc, (amounts.get(acc) ?? 0) + dr - cr);
    return amounts;
  }

  const isExpense = (code: string): boolean => types.get(code) === 'expense';
  const hasBothTypes = (amounts: Amounts): boolean => new Set([...amounts.keys()].map((code) => types.get(code))).size > 1;

  const keyOf = ({ lines }: Readonly<JournalEntry>, sign: number): string =>
    lines
      .map(({ acc, dr, cr }) => `${acc} ${r2(sign * (dr - cr))}`)
      .sort()
      .join();

  /** The last days of the years that an entry may close. */
  function yearEnds(date: string): string[] {
    const ends = [addDays(fyStartFor(addDays(date, 1), fyStart), -1)];
    while (ends.length < YEARS) ends.push(addDays(fyStartFor(ends.at(-1) ?? '', fyStart), -1));
    return ends;
  }

  /** What `closings` move in each period that was asked for, until one is added. */
  const known = new Map<string, Amounts>();
  function set(closing: Readonly<JournalEntry>, day: string): void {
    closings.set(closing, day);
    known.clear();
  }
  /** Whether a period counts one of `closings`. */
  function isIn(closing: Readonly<JournalEntry>, from: string, to: string): boolean {
    const on = closings.get(closing) || closing.date;
    return on >= from && on <= to;
  }
  function closedIn(from: string, to: string): Amounts {
    const amounts = known.get(from + to) ?? resultsOf([...closings.keys()].filter((closing) => isIn(closing, from, to)));
    known.set(from + to, amounts);
    return amounts;
  }

  /** Returns functions that give the balance of an account in a period before and after some entries, whatever their date. */
  function balancesAround(group: readonly Readonly<JournalEntry>[], moved: Amounts, from: string, to: string): BalancesOf[] {
    const closed = closedIn(from, to);
    const counted = resultsOf(group.filter((entry) => closings.has(entry) && isIn(entry, from, to)));
    return balancesIn(from, to).map((balance) => (code) => {
      const before = balance(code) + (closed.get(code) ?? 0) - (counted.get(code) ?? 0);
      return { before, after: before + (moved.get(code) ?? 0) };
    });
  }

  /** Adds an entry to `closings` if it closes a year, or may do so together with others. */
  function judge(entry: Readonly<JournalEntry>): void {
    const { date, reversalOf } = entry;
    // Some people cancel an entry by writing the opposite.
    const [same, opposite] = [1, -1].map((sign) => judged.get(keyOf(entry, sign)));
    judged.set(keyOf(entry, 1), entry);
    const isCancelled = opposite?.date === date && !closings.get(opposite);
    if (reversalOf || isCancelled) {
      const reversed = reversalOf ? [...closings.keys()].find(({ id }) => id === reversalOf) : opposite;
      const day = reversed && closings.get(reversed);
      if (day) set(entry, day);
      else if (reversed) open.delete(reversed);
      return;
    }

    const own = resultsOf([entry]);
    const ownCodes = [...own.keys()];
    const ends = yearEnds(date);
    /** Some close each month. Costs that the owner has paid, of which there may be thousands, needn't be compared. */
    const isLowered = (code: string): boolean => Math.sign(own.get(code) ?? 0) === (isExpense(code) ? -1 : 1);
    const days = ownCodes.some(isLowered) ? [...ends, date] : ends;
    let emptiesOwn = false;
    /** Revenue and expenses, trading and the rest, or single accounts may be closed by an entry each, to the same account. */
    const closedTo = new Set(entry.lines.map(({ acc }) => acc).filter((acc) => !results.has(acc)));
    const others = [...closings.keys()].filter(
      (other) => other.date === date && other.lines.some(({ acc }) => closedTo.has(acc)),
    );
    const groupFor = (end: string): Readonly<JournalEntry>[] => [
      ...others.filter((other) => closings.get(other) === end || open.has(other)),
      entry,
    ];

    function emptiesResults(balancesOf: BalancesOf, moved: Amounts, on: string): boolean {
      const isEmptied = (code: string): boolean => {
        const { before, after } = balancesOf(code);
        // A bill that is cancelled after the closing leaves what the closing has moved. Another entry then empties the account again.
        const reopened = own.has(code) ? after - (own.get(code) ?? 0) : 0;
        // Some entries are written in whole amounts.
        return Math.abs(after) < Math.min(1, Math.max(Math.abs(before), Math.abs(reopened)));
      };
      const ownEmptied = ownCodes.filter(isEmptied).length;
      // This rules out most entries.
      if (!ownEmptied) return false;
      emptiesOwn ||= ownEmptied > ownCodes.length / 2;
      const left = [...results].filter((code) => Math.abs(balancesOf(code).after) >= 1);
      if (hasBothTypes(moved)) return [...moved.keys()].filter(isEmptied).length > left.length;
      // Revenue is closed first. To take all costs alone, or either of them within a year, may be a correction.
      return ends.includes(on) && (!left.length || (left.every(isExpense) && !ownCodes.some(isExpense)));
    }

    /** Some move nothing but the profit, from one account. */
    const takesProfit = (balancesOf: BalancesOf): boolean => !r2(sum([...results], (code) => balancesOf(code).after));

    /** Balances count since the books began, or since the year did. */
    function closes(test: typeof emptiesResults, to: string): boolean {
      const group = groupFor(to);
      const moved = resultsOf(group);
      return ['', fyStartFor(to, fyStart)].some((from) =>
        balancesAround(group, moved, from, to).some((balancesOf) => test(balancesOf, moved, to)),
      );
    }

    const day =
      days.find((end) => closes(emptiesResults, end)) ??
      (r2(sum([...own.values()])) ? ends.slice(0, 1).find((end) => closes(takesProfit, end)) : undefined) ??
      // A closing may be cancelled by hand. Of one that was posted twice, either may be reversed.
      ((opposite && closings.get(opposite)) || (same?.date === date ? closings.get(same) : undefined));
    if (day) {
      for (const closing of groupFor(day)) {
        set(closing, day);
        open.delete(closing);
      }
    } else if (emptiesOwn) {
      set(entry, '');
      open.add(entry);
    }
  }

  return { isTransfer, judge };
}
