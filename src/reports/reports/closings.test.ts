/*
 * Runs a company through 27 months of random results and closes two fiscal years in randomly
 * chosen ways, then compares the profit and equity of many statements. `earn`, `close` and
 * `reopen` post to the ledger and note the same facts in `results` and `closedYears`, from which
 * `expectTies` works out what the statements must show. `openBooks` has to run first, since it
 * empties both lists. The months are compared only after everything is posted, so later closings
 * must not disturb earlier dates.
 */
import { expect, test } from 'vitest';
import { consolidate } from '../../extensions/consolidation/consolidation.ts';
import { zakatCalc } from '../../extensions/zakat/zakat.ts';
import { seeded } from '../../kernel/random.ts';
import { S, setCO_ID, setCURU, setTREC, type TenantRecord } from '../../kernel/state.ts';
import { ccActuals } from '../../ledger/balances/centre-actuals.ts';
import { addDays, fyEndFor, fyStartFor, monthEnd, ymAdd, ymOf } from '../../ledger/dates.ts';
import { r2, sum } from '../../ledger/money.ts';
import { isResult } from '../../ledger/posting/closings.ts';
import { postEntry, reverseEntry } from '../../ledger/posting/posting.ts';
import type { JournalEntry } from '../../ledger/records.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { openCompany } from '../../ledger/testing/testing.ts';
import { bgCompare } from '../../management/budgets/budgets.ts';
import { fsEquity } from '../../output/statements/statements-equity.ts';
import { finSnap } from '../snapshot.ts';
import { financialPosition } from './position.ts';
import { profitStatement } from './profit.ts';

/** Revenue (positive) or costs of one day, with the days on which closings have taken them and reversals have brought them back. */
interface Result {
  date: string;
  acc: string;
  amount: number;
  /**
   * Must be added in order of date, as `isOpen` takes the last one in the list up to a day.
   */
  moves: { date: string; isClosed: boolean }[];
}

/**
 * Shared by the helpers below and emptied by `openBooks` for each seed.
 */
let results: Result[];
/** The years that were closed, each with the days on which it was closed and opened again. */
let closedYears: { start: string; end: string; date: string; reopened?: string }[];

/**
 * Adds an asset and an equity account to which a year can be closed instead of 3103.
 */
function openBooks(fyStart = '01-01'): void {
  results = [];
  closedYears = [];
  openCompany((d) => {
    const own = { postable: true, active: true, role: null, ar: '' };
    d.accounts.push(
      { ...own, code: '1190', parent: '11', type: 'asset', en: 'Partner' },
      { ...own, code: '3190', parent: '31', type: 'equity', en: 'Income summary' },
    );
    d.settings.fyStart = fyStart;
  });
  // The tenant has this one company, so the consolidated profit must equal the company's own.
  setCO_ID('C1');
  setCURU(null);
  setTREC({ id: 'T1', companies: [{ id: 'C1' }] } as TenantRecord);
}

/**
 * Credit for a positive amount, debit otherwise. A result is posted with `side(amount)` and taken
 * out again with `side(-amount)`.
 */
const side = (amount: number) => (amount > 0 ? { cr: amount } : { dr: -amount });
const profitOf = (list: readonly Result[]): number => sum(list, ({ amount }) => amount);

function earn(date: string, acc: string, amount: number): void {
  results.push({ date, acc, amount, moves: [] });
  postEntry({
    date,
    lines: [
      { acc, ...side(amount) },
      { acc: '1102', ...side(-amount) },
    ],
  });
}

/**
 * The default '~' sorts after every digit and so stands for no limit. A result without moves is
 * open. One closed on 31 December and reopened on 15 January is closed on 10 January and open on
 * 31 January.
 */
const isOpen = ({ date, moves }: Result, on = '~'): boolean =>
  date <= on && !moves.filter((move) => move.date <= on).at(-1)?.isClosed;

interface Closing {
  entries: JournalEntry[];
  taken: Result[];
}

/** Closes what is left up to a day to an account, by one entry or by one for each results account. */
function close(upTo: string, date = upTo, to = '3103', isApart = false, counts = (_: Result) => true): Closing {
  // Results taken by an earlier closing are skipped, so repeated closings, such as monthly ones,
  // take only what is new.
  const taken = results.filter((result) => result.date <= upTo && isOpen(result) && counts(result));
  // One line for each account, which reverses its sum. `amount` stays on the line because the
  // balancing line below needs the profit.
  const lines = [...new Set(taken.map(({ acc }) => acc))].map((acc) => {
    const amount = profitOf(taken.filter((result) => result.acc === acc));
    return { acc, ...side(-amount), amount };
  });
  // With `isApart` each account is a part with an entry of its own. A part that adds up to zero,
  // or has no lines, posts nothing. `closes` names the end of the fiscal year of `upTo`, even when
  // the entry is dated in the next year.
  const entries = (isApart ? lines.map((line) => [line]) : [lines]).flatMap((part) => {
    const profit = sum(part, ({ amount }) => amount);
    return profit ? [postEntry({ date, closes: fyEndFor(upTo), lines: [...part, { acc: to, ...side(profit) }] })] : [];
  });
  for (const { moves } of taken) moves.push({ date, isClosed: true });
  const end = fyEndFor(upTo);
  // Without an entry no year counts as closed.
  if (entries.length) closedYears.push({ start: fyStartFor(upTo), end, date });
  return { entries, taken };
}

function reopen({ entries, taken }: Closing, date: string): void {
  // Marks the closing noted last, so `reopen` must be called before another `close`.
  const year = closedYears.at(-1);
  if (year && entries.length) year.reopened = date;
  for (const { id } of entries) reverseEntry(id, date);
  for (const { moves } of taken) moves.push({ date, isClosed: false });
}

/** Compares the statements at the end of a month, and of its fiscal year so far, with the sums of what was posted. */
function expectTies(to: string): void {
  // Calculated with the fiscal year now in force, which may differ from the one used when the
  // years were closed.
  const from = fyStartFor(to);
  const period = { from, to };
  const position = financialPosition(to);
  const equity = fsEquity(period);
  const { T: group } = consolidate(from, to);
  // Each figure must equal the same profit. Signs are aligned here: the group balances are
  // positive for debits and are therefore subtracted, and budget costs count as negative.
  const profits = {
    'income statement': profitStatement(period).profit.now,
    ratios: finSnap(from, to).net,
    zakat: zakatCalc(to).pf,
    'changes in equity': sum(equity, (column) => column.profit),
    consolidation: 0 - sum(S.accounts.filter(isResult), ({ code }) => group.get(code) ?? 0),
    budget: sum(bgCompare(from, to.slice(0, 7)), ({ a, act }) => (a.type === 'revenue' ? act : -act)),
    'cost centres': sum([...ccActuals(period).values()], ({ rev, cost }) => rev - cost),
  };
  // Ignores the moves: closing a year must not change the profit reported for it.
  const profit = profitOf(results.filter(({ date }) => date >= from && date <= to));
  // As of `to`, so closings and reopenings after that day do not count yet.
  const open = results.filter((result) => isOpen(result, to));
  // A closed year stays as it was when the company changes its fiscal year.
  const inForce = closedYears.filter(({ end, date, reopened = '~' }) => end >= from && date <= to && reopened > to);
  // The earliest start of the closed years in force, or `from`. If 2024 was closed and the year
  // now starts in April, `from` for January 2025 is 2024-04-01 but the start is 2024-01-01. Open
  // results before it are expected as `unclosed`. ISO dates sort correctly as text.
  const start = [from, ...inForce.map((year) => year.start)].sort()[0] as string;
  const net = position.totalAssets - position.totalLiabilities;
  expect({
    to,
    ...profits,
    open: position.profit,
    former: position.unclosed,
    equity: [position.totalEquity, sum(equity, (column) => column.close)],
  }).toEqual({
    to,
    ...Object.fromEntries(Object.keys(profits).map((name) => [name, profit])),
    open: profitOf(open.filter(({ date }) => date >= start)),
    former: profitOf(open.filter(({ date }) => date < start)),
    equity: [r2(net), r2(net)],
  });
}

const monthsFrom = (from: string, count: number): string[] =>
  Array.from({ length: count }, (_, at) => monthEnd(ymAdd(ymOf(from), at)));

test.each(Array.from({ length: 30 }, (_, seed) => seed))('a company that closes its years in its own way (%d)', (seed) => {
  // A failing seed can be run again with the same choices. An added or moved call of `random`
  // changes all choices after it.
  const random = seeded(seed + 1);
  const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)] as T;
  const fyStart = pick(['01-01', '04-01']);
  openBooks(fyStart);
  const [first, second, third] = [`2024-${fyStart}`, `2025-${fyStart}`, `2026-${fyStart}`] as const;
  // Two full fiscal years and three months of the third.
  for (const month of monthsFrom(first, 27)) {
    earn(month, pick(['4101', '4103']), 1000 + Math.floor(random() * 1000));
    // Costs run from 1 to 1,900 and revenue from 1,000 to 1,999, so a month may end in a loss. The
    // cost falls nine days before the month end, which lets a closing take one without the other.
    earn(addDays(month, -9), pick(['5202', '5203', '5101']), -Math.floor(random() * 1900) - 1);
  }
  let hasLate = false;
  for (const [start, next] of [
    [first, second],
    [second, third],
  ] as const) {
    const end = addDays(next, -1);
    const date = pick([end, addDays(end, -4), addDays(end, 1), addDays(end, 9)]);
    // A closing dated four days before the year end takes results only up to that day: on 27
    // December it takes the cost of 22 December and leaves the revenue of 31 December open.
    const upTo = date < end ? date : end;
    // Picks one way of closing and runs it. The result is the last closing made, which may be
    // reopened below, or undefined when the year stays open.
    const last = pick([
      () => close(upTo, date),
      () =>
        monthsFrom(start, 12)
          .map((month) => close(month))
          .at(-1),
      () => close(upTo, date, '3103', true),
      () => {
        // Closes to 3190 first, then carries the amount on to 3103. Only the first entry is in the
        // returned closing, so a reopening leaves the second one in place.
        const closing = close(upTo, date, '3190');
        const profit = profitOf(closing.taken);
        postEntry({
          date,
          lines: [
            { acc: '3190', ...side(-profit) },
            { acc: '3103', ...side(profit) },
          ],
        });
        return closing;
      },
      () => close(upTo, date, '1190'),
      // Revenue first, costs in the next month.
      () => {
        close(upTo, date, '3103', false, ({ amount }) => amount > 0);
        // Only the closing of the costs is returned; the revenue stays closed if the year is
        // reopened.
        return close(upTo, addDays(end, 12), '3103', false, ({ amount }) => amount < 0);
      },
      // Without what is left of the year before.
      () => close(upTo, date, '3103', false, (result) => result.date >= start),
      // The next closing takes both years.
      () => undefined,
    ])();
    if (last && random() < 0.3) {
      // The dates 15 and 20 days after the year end lie behind the latest closing at 12 days,
      // which keeps the moves in order.
      reopen(last, addDays(end, 15));
      if (random() < 0.5) close(end, addDays(end, 20));
    } else if (last && !hasLate && random() < 0.6) {
      // A cost entered into a year already closed. It is either closed by a further entry or left
      // open; once one is left open, no other is added.
      earn(addDays(end, -40), '5202', -50);
      hasLate = random() < 0.5;
      if (!hasLate) close(end, addDays(end, 20));
    }
  }
  // Changes the fiscal year after all closings, so closed years may no longer match the years that
  // the statements use.
  if (random() < 0.3) S.settings.fyStart = pick(['01-01', '04-01', '07-01']);
  expect(checkBooks(S)).toEqual([]);
  for (const month of monthsFrom(first, 27)) expectTies(month);
});
