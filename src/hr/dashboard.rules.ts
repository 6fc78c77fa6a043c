import { addDays, monthsFrom, ymAdd, ymOf } from '../ledger/dates.ts';
import type { CompanyData } from '../ledger/records.ts';
import { toMoney } from './basics.rules.ts';
import type { Leave } from './records.rules.ts';

/** The figures of the HR overview that come from several records. */

/** What each of the twelve months up to this one cost: gross pay and the employer's insurance of the posted payroll. */
export function payrollCosts(d: CompanyData, today: string): { month: string; cost: number }[] {
  return monthsFrom(ymAdd(ymOf(today), -11), 12).map((month) => {
    const run = d.payrolls.find(({ status, period }) => status === 'posted' && period === month);
    return {
      month,
      cost: toMoney(
        d,
        (run?.lines ?? []).reduce((total, { gross, gosiEr }) => total + gross + gosiEr, 0),
      ),
    };
  });
}

/** The approved leaves of today, and those that begin within the next 30 days. */
export function leavesAround(d: CompanyData, today: string): { now: Leave[]; next: Leave[] } {
  const approved = d.leaves.filter(({ status }) => status === 'approved');
  const until = addDays(today, 30);
  return {
    now: approved.filter(({ from, to }) => from <= today && to >= today),
    next: approved.filter(({ from }) => from > today && from <= until).sort((a, b) => (a.from < b.from ? -1 : 1)),
  };
}

/** How many records have each name, the most frequent first. */
export function countBy<T>(records: readonly T[], nameOf: (record: T) => string): { k: string; v: number }[] {
  const counts = new Map<string, number>();
  for (const record of records) {
    const name = nameOf(record);
    counts.set(name, (counts.get(name) ?? 0) + 1);
  }
  return [...counts].map(([k, v]) => ({ k, v })).sort((a, b) => b.v - a.v);
}
