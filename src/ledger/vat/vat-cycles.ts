import { type CompanyData, S } from '../../kernel/state.ts';
import { ctyP } from '../countries.ts';
import { monthEnd, ymAdd, ymOf } from '../dates.ts';
import type { VatCycle, VatCycleChange } from '../records.ts';
import type { VatPeriod } from './vat.ts';

/** For which periods a company returns its VAT: by month, by two months or by quarter, and since when. */

/** How many months a period has, and a month with which one ends. */
export const CYCLES: Readonly<Record<VatCycle, { months: number; end: number }>> = {
  m: { months: 1, end: 1 },
  b: { months: 2, end: 2 },
  q: { months: 3, end: 3 },
  q1: { months: 3, end: 1 },
  q2: { months: 3, end: 2 },
};

/** The period that holds a day, by the calendar. */
export function calendarPeriod(day: string, cycle: VatCycle): VatPeriod {
  const { months, end } = CYCLES[cycle];
  const month = ymOf(day);
  const last = ymAdd(month, (end - Number(month.slice(5)) + 12) % months);
  return { from: `${ymAdd(last, 1 - months)}-01`, to: monthEnd(last) };
}

/** The periods of a company and the day on which each kind began, the first ones without a day. */
export function vatCycles({ settings, bkSet }: Readonly<Partial<CompanyData>> = S): VatCycleChange[] {
  const offered = ctyP(settings?.company?.country || 'SA').vatCycles;
  // Earlier releases asked for the periods in the settings of deadlines, and in those of the bookkeeping service.
  const first = settings?.vatCycle ?? (bkSet?.vatFreq === 'm' ? 'm' : settings?.comp?.vatFreq);
  const changes = settings?.vatChanges ?? [];
  return [
    { from: '', cycle: offered.find((cycle) => cycle === first) ?? offered[0] ?? 'q' },
    ...changes.filter(({ cycle }) => offered.includes(cycle)).sort((a, b) => (a.from < b.from ? -1 : 1)),
  ];
}
