import { writtenAmount } from '../../kernel/written-amounts.ts';
import type { CellContent } from '../../output/workbooks/file-sheet.ts';

/** The side of a balance may be its sign, stand beside it, or be left out. */
const isSame = (one: number, other: number): boolean => Math.abs(Math.abs(one) - Math.abs(other)) < 0.0005;

type Row = readonly CellContent[];

/** The columns of a ledger that its balance tells, whatever they are called. */
export interface RunningColumns {
  balance: number;
  /** The rows that change the balance by a figure beside it, and whether they add to it (1) or take from it (-1). */
  signs: ReadonlyMap<Row, number>;
  /** Of each column with such figures: how many were added to the balance, and how many taken from it. */
  amounts: ReadonlyMap<number, { added: number; taken: number }>;
}

/**
 * The ways in which lines may follow each other, the most likely first: by their days, each of which may run in either direction,
 * and as the file lists them.
 */
export function waysThrough<Line>(lines: readonly Line[], dayOf: (line: Line) => string): Line[][] {
  const [first, last] = [lines[0], lines.at(-1)].map((line) => (line ? dayOf(line) : ''));
  const ways = [[...lines], lines.toReversed()];
  if ((first ?? '') > (last ?? '')) ways.reverse();
  const byDay = (one: Line, other: Line): number => (dayOf(one) < dayOf(other) ? -1 : Number(dayOf(one) > dayOf(other)));
  return [...ways.map((way) => way.toSorted(byDay)), ...ways];
}

/**
 * Finds the balance that changes from row to row by a figure beside it. `ways` are the orders in which the rows may follow each other;
 * `balances` and `columns` are those that may hold it and the amounts.
 */
export function runningColumns(
  ways: readonly (readonly Row[])[],
  balances: readonly number[],
  columns: readonly number[],
  decimalCommas: boolean,
): RunningColumns | undefined {
  const figures = new Map(
    ways[0]?.map((row) => [row, new Map([...balances, ...columns].map((at) => [at, writtenAmount(row[at], decimalCommas)]))]),
  );
  let best: RunningColumns | undefined;
  for (const balance of balances)
    for (const way of ways) {
      const amounts = new Map<number, { added: number; taken: number }>();
      const signs = new Map<Row, number>();
      let [before, changes] = [Number.NaN, 0];
      for (const row of way) {
        const cells = figures.get(row);
        const now = cells?.get(balance) ?? Number.NaN;
        const change = now - before;
        before = now;
        if (Number.isNaN(change) || isSame(change, 0)) continue;
        changes++;
        for (const at of columns) {
          if (at === balance || !isSame(cells?.get(at) ?? 0, change)) continue;
          const { added, taken } = amounts.get(at) ?? { added: 0, taken: 0 };
          amounts.set(at, change > 0 ? { added: added + 1, taken } : { added, taken: taken + 1 });
          signs.set(row, Math.sign(change));
        }
      }
      if (signs.size > (best?.signs.size ?? 0) && signs.size >= 0.8 * changes) best = { balance, signs, amounts };
    }
  return best;
}

/**
 * A line with the balance after it, and with whatever tells the side of its amount: its sign, its column, a word beside it. Without any
 * of these, the mark is empty.
 */
interface SignedLine {
  amt: number;
  bal?: number | null;
  mark: string;
}

type BalancedLine = Pick<SignedLine, 'amt' | 'bal'>;

/** By how much the balance changes after an earlier line; not a number when one of them has none. */
const changeAfter = (before: BalancedLine | undefined, { bal }: BalancedLine): number =>
  (bal ?? Number.NaN) - (before?.bal ?? Number.NaN);

/** Whether the balance of a line follows from that of the one above it, in either direction. */
export const isNext = (above: BalancedLine, line: BalancedLine): boolean =>
  isSame(changeAfter(above, line), line.amt) || isSame(changeAfter(line, above), above.amt);

/**
 * How far amounts agree with the balance: negative when most of them change it the other way round, as on the statement of a card or
 * a loan, whose balance grows with what is paid.
 */
export const agreementOf = <Line extends BalancedLine>(
  lines: readonly Line[],
  opening?: number,
  counts: (line: Line) => boolean = () => true,
): number =>
  lines.reduce((sum, line, i) => {
    const change = changeAfter(i ? lines[i - 1] : { amt: 0, bal: opening ?? null }, line);
    return counts(line) && isSame(change, line.amt) ? sum + Math.sign(change * line.amt) : sum;
  }, 0);

/**
 * The lines with the oldest one first: in the order in which most of them change the balance; otherwise their dates tell, and for a
 * single day the signs of the amounts.
 */
export function oldestFirst<Line extends BalancedLine & { date: string }>(lines: readonly Line[], isOwed = false): Line[] {
  const fitting = (way: readonly Line[]): number =>
    way.filter((line, i) => isSame(changeAfter(way[i - 1], line), line.amt)).length;
  const ways = waysThrough(lines, ({ date }) => date).map((way) => ({ way, fits: fitting(way) }));
  const most = Math.max(...ways.map(({ fits }) => fits));
  const best = ways.flatMap(({ way, fits }) => (fits === most ? [way] : []));
  const isOneDay = lines.every(({ date }) => date === lines[0]?.date);
  const agreeing = (way: readonly Line[]): number => agreementOf(way) * (isOwed ? -1 : 1);
  return (isOneDay ? best.sort((a, b) => agreeing(b) - agreeing(a)) : best)[0] ?? [];
}

/** The balance before the first line: the only one of those that the statement states elsewhere from which that line follows. */
export function openingOf([first, ...others]: readonly BalancedLine[], stated: readonly number[]): number | undefined {
  // The closing balance may fit as well.
  const closing = others.at(-1)?.bal;
  const fitting = stated.filter((bal) => !!first && bal !== closing && isSame(changeAfter({ amt: 0, bal }, first), first.amt));
  return new Set(fitting).size === 1 ? fitting[0] : undefined;
}

/**
 * Gives each amount the sign by which it changes the balance. Where no balance stands before it, other amounts with the same mark
 * tell it. Returns the lines of which nothing tells the sign.
 */
export function signByBalance<Line extends SignedLine>(lines: readonly Line[], opening: number | undefined): Line[] {
  const signs = new Map<string, Set<number>>();
  const open = lines.filter((line, i) => {
    const change = changeAfter(i ? lines[i - 1] : { amt: 0, bal: opening ?? null }, line);
    if (!isSame(change, line.amt)) return true;
    line.amt = Math.sign(change) * Math.abs(line.amt);
    signs.set(line.mark, (signs.get(line.mark) ?? new Set()).add(Math.sign(change)));
    return false;
  });
  return open.filter((line) => {
    const [sign, other] = signs.get(line.mark) ?? [];
    // That others without a mark went out doesn't mean that this one did.
    if (!sign || other || (!line.mark && sign * line.amt < 0)) return true;
    line.amt = sign * Math.abs(line.amt);
    return false;
  });
}

/** The first line after which the balance isn't the one before with its amount: a line is missing, or was read wrongly. */
export const firstBreak = <Line extends BalancedLine>(lines: readonly Line[]): Line | undefined =>
  lines.find((line, i) => Math.abs(changeAfter(lines[i - 1], line) - line.amt) > 0.0005);
