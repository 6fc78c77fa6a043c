import { S } from '../kernel/state.ts';
import { TErr } from '../kernel/texts.ts';
import { addDays, monthEnd, todayISO, ymAdd, ymOf } from '../ledger/dates.ts';

/** What runs that post several months have in common. */

/** The last month that is over at the end of a day. */
export const lastMonth = (date: string = todayISO()): string => ymAdd(ymOf(addDays(date, 1)), -1);

/** Whether the last day of a month lies in the locked period. */
export const isLockedMonth = (month: string): boolean => monthEnd(month) <= (S.settings.lockDate || '');

/** Runs steps that each stand alone. A refusal ends the run and is returned; what was done before it stays. */
export function untilRefused(run: () => void): TErr | undefined {
  try {
    run();
    return undefined;
  } catch (error) {
    if (!(error instanceof TErr)) throw error;
    return error;
  }
}
