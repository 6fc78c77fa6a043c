import { CENTURY } from '../ledger/dates.ts';
import { r2 } from '../ledger/money.ts';

/** Equal shares of an amount, one for each month; the last one takes the difference, so that they add up to it. */
export function instalments(amount: number, months: number): number[] {
  const count = Math.min(months, CENTURY);
  const share = r2(amount / count);
  return Array.from({ length: count }, (_, month) => (month < count - 1 ? share : r2(amount - share * (count - 1))));
}
