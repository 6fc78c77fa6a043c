import { keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { daysBetween, monthEnd, monthsBetween } from '../../ledger/dates.ts';
import { r2, sum } from '../../ledger/money.ts';
import { rep } from './sales-reps.ts';

/** The monthly sales targets of representatives. */

/** The target of a representative for a month; 0 when there is none. */
export const repTarget = (id: string, ym: string): number => Number(S.repTargets?.[id]?.[ym]) || 0;

export const monthsOfYear = (year: string): string[] => monthsBetween(`${year}-01-01`, `${year}-12-31`);

export const yearTarget = (id: string, year: string): number => sum(monthsOfYear(year), (ym) => repTarget(id, ym));

/** The target for a period, both days included. Months in part count by their days. */
export function targetFor(id: string, from: string, to: string): number {
  const shares = monthsBetween(from, to).map((ym) => {
    const [first, last] = [`${ym}-01`, monthEnd(ym)];
    const days = daysBetween(from > first ? from : first, to < last ? to : last) + 1;
    return (repTarget(id, ym) * days) / (daysBetween(first, last) + 1);
  });
  return r2(shares.reduce((total, share) => total + share, 0));
}

/** Stores the target of a month; none without a positive amount. */
export function setTarget(id: string, ym: string, amount: number): void {
  const targets = S.repTargets ?? {};
  const months = { ...targets[id], [ym]: amount };
  if (!(amount > 0)) delete months[ym];
  keep(S).repTargets = { ...targets, [id]: months };
}

/** Spreads an amount over the months of a year. December takes what rounding leaves. */
export function spreadTarget(id: string, year: string, amount: number): void {
  if (!(amount > 0)) fail('أدخل المبلغ السنوي', 'Enter the annual amount');

  const part = r2(amount / 12);
  for (const ym of monthsOfYear(year)) setTarget(id, ym, ym.endsWith('-12') ? r2(amount - 11 * part) : part);
  audit('edit', 'sales target', `${rep(id)?.code} ${year} = ${amount}`);
}

/** Copies the targets of the year before. Months that had none keep theirs. Returns how many were copied. */
export function copyTargets(year: string): number {
  const before = String(Number(year) - 1);
  let copied = 0;
  for (const { id } of S.reps) {
    for (const ym of monthsOfYear(before)) {
      const amount = repTarget(id, ym);
      if (!(amount > 0)) continue;
      setTarget(id, year + ym.slice(4), amount);
      copied++;
    }
  }
  audit('edit', 'sales target', `copy ${before}→${year}`);
  return copied;
}
