import { r2, sum } from '../money.ts';

/** Totals under the lines of journal entries and stock documents while they are entered: an empty cell counts zero. */

type Entered = number | '' | undefined;

const number = (value: Entered): number => Number(value) || 0;

export function entryTotals(lines: readonly { dr?: Entered; cr?: Entered }[]): { dr: number; cr: number; difference: number } {
  const dr = sum(lines, (line) => line.dr);
  const cr = sum(lines, (line) => line.cr);
  return { dr, cr, difference: r2(dr - cr) };
}

export const stockLineValue = (line: { qty?: Entered; cost?: Entered }): number => r2(number(line.qty) * number(line.cost));

/** The value of incoming stock lines at the entered costs. Shortages don't count. */
export const inboundValue = (lines: readonly { qty?: Entered; cost?: Entered }[]): number =>
  sum(lines, (line) => (number(line.qty) > 0 ? stockLineValue(line) : 0));
