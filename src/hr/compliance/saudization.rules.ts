import { roundTo } from '../../ledger/money.ts';

/** The steps to a required share of Saudi employees. */

export interface Workforce {
  /** All active employees. */
  count: number;
  /** The Saudis among them; those with a low wage count as half. */
  weighted: number;
  /** The number of those that count as half. */
  halves: number;
}

/** Upwards to a whole number, without being misled by binary fractions. */
const up = (value: number): number => Math.max(0, Math.ceil(roundTo(value, 1e6)));

/** How many Saudis with a full weight to hire; undefined when no number of them is enough. */
export function hiringNeed({ count, weighted }: Workforce, target: number): number | undefined {
  const missing = roundTo((target / 100) * count - weighted, 1e6);
  if (missing <= 0) return 0;
  return target < 100 ? up(missing / (1 - target / 100)) : undefined;
}

/** How many of the Saudis that count as half to raise to a full weight. */
export const raisesNeeded = ({ count, weighted, halves }: Workforce, target: number): number =>
  Math.min(halves, up(2 * ((target / 100) * count - weighted)));
