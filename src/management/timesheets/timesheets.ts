import { atomic, keep } from '../../kernel/atomic.ts';
import { uid } from '../../kernel/random.ts';
import { CURU, S } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { addDays } from '../../ledger/dates.ts';
import { groupedBy } from '../../ledger/groups.ts';
import { employee } from '../../ledger/lookups.ts';
import { r4 } from '../../ledger/money.ts';
import './timesheets.rules.ts';
import type { TimesheetEntry } from './timesheets.rules.ts';

/** The hours that employees work on projects, entered by day and approved by week. */

export interface TimesheetFilter {
  emp?: string;
  proj?: string;
  /** Both dates are inclusive. */
  from?: string;
  to?: string;
  /** Approved entries only. */
  ok?: boolean;
}

/** The entries that pass the filter, in stored order. */
export const tsHours = ({ emp, proj, from, to, ok }: TimesheetFilter): TimesheetEntry[] =>
  S.timesheets.filter(
    (entry) =>
      (!emp || entry.emp === emp) &&
      (!proj || entry.proj === proj) &&
      (!from || entry.date >= from) &&
      (!to || entry.date <= to) &&
      (!ok || entry.st === 'ok'),
  );

export const ofEmployee = groupedBy(({ emp }: TimesheetEntry) => [emp]);

/** The entries of an employee in the week that begins on that Monday. */
export const weekOf = (emp: string, monday: string): TimesheetEntry[] =>
  emp ? tsHours({ emp, from: monday, to: addDays(monday, 6) }) : [];

/** An approved week can't be edited. */
export const isApproved = (week: readonly TimesheetEntry[]): boolean => week.length > 0 && week.every(({ st }) => st === 'ok');

export const totalHours = (entries: readonly TimesheetEntry[]): number => r4(entries.reduce((total, { hrs }) => total + hrs, 0));

/** The hours of a day. */
export const MOST_HOURS = 24;

/** Enters the hours of a day on a project; 0 removes them. Approved hours stay as they are. Returns whether anything changed. */
export function enterHours(emp: string, date: string, proj: string, typed: number): boolean {
  const hrs = Math.min(MOST_HOURS, Math.max(0, typed || 0));
  const entry = S.timesheets.find((entry) => entry.emp === emp && entry.date === date && entry.proj === proj);
  if (entry?.st === 'ok' || (entry?.hrs ?? 0) === hrs) return false;
  if (!entry) keep(S.timesheets).push({ id: uid(), emp, date, proj, hrs, st: 'draft' });
  else if (hrs) keep(entry).hrs = hrs;
  else keep(S.timesheets).splice(S.timesheets.indexOf(entry), 1);
  return true;
}

/** Copies an employee's hours of the week before, as drafts. */
export function copyWeek(emp: string, monday: string): void {
  const before = weekOf(emp, addDays(monday, -7));
  if (!before.length) fail('لا توجد ساعات في الأسبوع السابق', 'No hours last week');
  if (weekOf(emp, monday).length) fail('الأسبوع الحالي فيه ساعات بالفعل', 'This week already has hours');

  const copies = before.map(({ date, proj, hrs }): TimesheetEntry => {
    return { id: uid(), emp, date: addDays(date, 7), proj, hrs, st: 'draft' };
  });
  keep(S.timesheets).push(...copies);
}

/** Approves an employee's week, or opens it again. */
export const decideWeek = (emp: string, monday: string, approve: boolean): void =>
  atomic(() => {
    for (const entry of weekOf(emp, monday))
      Object.assign(keep(entry), { st: approve ? 'ok' : 'draft', by: CURU?.username ?? '' });
    audit(approve ? 'approve' : 'reopen', 'timesheet', `${employee(emp)?.code ?? emp} ${monday}`);
  });
