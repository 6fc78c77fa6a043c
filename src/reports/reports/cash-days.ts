import { r2 } from '../../ledger/money.ts';
import type { Period } from '../periods.ts';
import { type CashSection, eachCashEntry } from './cash-entries.ts';

/** Cash flow by activity; money in is positive. */
export interface CashMoves extends Record<CashSection, number> {
  /** Total debits and credits of the cash and bank accounts. */
  receipts: number;
  payments: number;
}

const nothing = (): CashMoves => ({ op: 0, inv: 0, fin: 0, receipts: 0, payments: 0 });

/** Cash flow of each day, for ratios and charts. */
export function cashDays(period?: Partial<Period>): ReadonlyMap<string, CashMoves> {
  const days = new Map<string, CashMoves>();
  eachCashEntry(({ date, receipts, payments, parts }) => {
    const day = days.get(date) ?? nothing();
    days.set(date, day);
    day.receipts += receipts;
    day.payments += payments;
    for (const { purpose, amount } of parts) day[purpose.section] += amount;
  }, period);
  return days;
}

/** Cash flow of a period. */
export function cashWithin(days: ReadonlyMap<string, CashMoves>, { from, to }: Period): CashMoves {
  const total = nothing();
  const names = Object.keys(total) as (keyof CashMoves)[];
  for (const [date, day] of days) if (date >= from && date <= to) for (const name of names) total[name] += day[name];
  for (const name of names) total[name] = r2(total[name]);
  return total;
}
