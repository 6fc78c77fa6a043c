import { attDays } from '../../hr/attendance/attendance.rules.ts';
import { mins } from '../../hr/basics.rules.ts';
import { shiftOf } from '../../hr/leave/leave.rules.ts';
import { settingsOn } from '../../hr/working-hours.rules.ts';
import { atomic, keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { monthEnd } from '../../ledger/dates.ts';
import { employee, project, role } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import { gather } from '../../ledger/posting/entry-lines.ts';
import { saveJournalDraft } from '../../ledger/posting/posting.ts';
import type { Employee, JournalEntry, JournalLine, PayLine, PayrollRun } from '../../ledger/records.ts';
import { spreadEntry } from './payroll-spread.ts';
import { ofEmployee, totalHours, tsHours } from './timesheets.ts';

/** Spreads the gross pay of a month over the projects by approved hours. */

export const postedRun = (month: string): PayrollRun | undefined =>
  S.payrolls.find(({ period, status }) => period === month && status === 'posted');

/**
 * What one employee's hours move: a debit for each project but the employee's own, and one credit where the payroll
 * has posted the salary. Internal hours stay there.
 */
function linesOf({ emp, gross, dept, proj, cc }: PayLine, month: string): JournalLine[] {
  const approved = tsHours({ emp, from: `${month}-01`, to: monthEnd(month), ok: true });
  const total = totalHours(approved);
  if (!total || !gross) return [];
  const lines: JournalLine[] = [];
  let moved = 0;
  for (const id of new Set(approved.map((entry) => entry.proj))) {
    const hours = totalHours(approved.filter((entry) => entry.proj === id));
    const share = r2((gross * hours) / total);
    if (!id || id === proj || !share) continue;
    lines.push({ acc: role('pay_proj'), dr: share, cr: 0, proj: id, cc: project(id)?.cc ?? '', ct: '', note: '' });
    moved = r2(moved + share);
  }
  const salaries = role(dept === 'project' ? 'pay_proj' : 'pay_admin');
  return moved ? [...lines, { acc: salaries, dr: 0, cr: moved, proj, cc, ct: '', note: '' }] : [];
}

/** The working hours of an employee's month, without leave and holidays. Short shifts are part-time. */
function workingHours(person: Readonly<Employee>, month: string): number {
  const days = [...attDays(S, person, month)].filter(([, { st }]) => ['P', 'A', ''].includes(st));
  return sum(days, ([date]) => {
    const { start, end } = shiftOf(S, person, date);
    return Math.min(settingsOn(S, date).hours, ((mins(end) ?? 0) - (mins(start) ?? 0)) / 60);
  });
}

interface FewHours {
  emp: string;
  hours: number;
  /** The part of the pay that moves to projects. */
  share: number;
}

/** Whose pay moves though less than half of the month's hours are approved. */
export function fewHours({ lines, period }: Readonly<PayrollRun>): FewHours[] {
  const approved = tsHours({ from: `${period}-01`, to: monthEnd(period), ok: true });
  return lines.flatMap((line) => {
    const hours = totalHours(ofEmployee(approved, line.emp));
    const person = employee(line.emp);
    if (!hours || !person || hours >= workingHours(person, period) / 2) return [];
    const moved = linesOf(line, period).at(-1)?.cr;
    return moved ? { emp: line.emp, hours, share: moved / line.gross } : [];
  });
}

/** Whether the user sees what each employee has earned. */
export const isDetailed = ({ lines }: Readonly<PayrollRun>): boolean => !lines.some(({ people }) => people);

export const NO_DETAILS = [
  'يُعدّ هذا القيد من يملك صلاحية عرض الرواتب، لأنه يوزّع راتب كل موظف على حدة',
  "Somebody who may see salaries has to prepare this entry, as it spreads each employee's pay",
] as const;

/**
 * Prepares the entry as a draft, for an accountant to review and post. Its lines are totals, like those of the payroll: entries
 * also reach users who may not see salaries.
 */
export function spreadPayroll(month: string): JournalEntry {
  const run = postedRun(month) ?? fail('لا يوجد مسير مرحّل لهذا الشهر', 'No posted payroll for this month');
  if (!isDetailed(run)) fail(...NO_DETAILS);
  if (spreadEntry(month)) fail('أُعد قيد التوزيع لهذا الشهر من قبل', 'The allocation entry for this month already exists');
  const lines = gather(run.lines.flatMap((line) => linesOf(line, month))) as JournalLine[];
  if (!lines.length)
    fail(
      'لا توجد ساعات معتمدة على مشاريع غير مشروع الموظف الأساسي',
      "No approved hours on projects other than each employee's default",
    );

  return atomic(() => {
    const memo = L('توزيع تكلفة الرواتب على المشاريع حسب الساعات · ', 'Payroll cost by project hours · ') + month;
    const draft = saveJournalDraft({ date: run.date, memo, ref: `TS-${month}`, lines });
    keep(draft).payrollMonth = month;
    keep(S).tsAlloc = { ...S.tsAlloc, [month]: draft.id };
    return draft;
  });
}
