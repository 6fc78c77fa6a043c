import { addSum, joined, parted } from '../ledger/books.ts';
import { datesFrom, daysBetween } from '../ledger/dates.ts';
import { addBookRule } from '../ledger/rules/book-rules.ts';
import { ABOVE } from '../ledger/rules/hierarchy-rules.ts';
import { NAMED } from '../ledger/rules/references.ts';
import { addUnique } from '../ledger/rules/unique-keys.ts';
import { isDate } from './basics.rules.ts';
import type { Leave } from './records.rules.ts';
import './records.rules.ts';

/** References between HR records, and rules for what two users do at the same time. */

Object.assign(NAMED, {
  departments: [
    ['employees', 'deptId'],
    ['departments', 'parent'],
  ],
  shifts: [['employees', 'shift']],
  workSites: [['employees', 'site']],
});
NAMED['employees']?.push(
  ['employees', 'mgr'],
  ['departments', 'manager'],
  ['leaves', 'emp'],
  ['attendance', 'emp'],
  ['payItems', 'emp'],
  ['loans', 'emp'],
  ['hrReqs', 'emp'],
  ['settlements', 'emp'],
);

Object.assign(ABOVE, { departments: 'parent', employees: 'mgr' });

/** The longest leave that can be recorded, in days. */
const LONGEST = 366;

/** One key for each day of an approved leave. */
function daysOff({ emp, status, from, to }: Readonly<Leave>): string[] {
  if (status !== 'approved' || !isDate(from) || !isDate(to) || daysBetween(from, to) >= LONGEST) return [];
  return [...datesFrom(from, to)].map((date) => joined(emp, date));
}

addUnique('leave', { leaves: daysOff }, (key, books) => {
  const [employeeId = '', date = ''] = parted(key);
  const employee = books.find('employees', employeeId);
  return {
    ar: `توجد إجازة أخرى للموظف ${employee?.ar ?? ''} في ${date}`,
    en: `${employee?.en || employee?.ar || 'The employee'} already has leave on ${date}`,
  };
});

addSum('leave deducted', {
  *payrolls({ status, leaves = [] }) {
    if (status === 'posted') for (const id of leaves) yield [id, 1];
  },
});

/** A leave that a payroll has deducted stands until the payroll is cancelled. */
addBookRule('deducted leave', {
  touches: { leaves: ({ id }) => [id], payrolls: ({ leaves = [] }) => leaves },
  check(id, books) {
    const by = books.sum('leave deducted', id);
    const leave = books.find('leaves', id);
    if (!by || leave?.status === 'approved') return undefined;
    return {
      ar: `أُلغيت الإجازة ${leave?.no ?? ''} وخُصمت أيامها في مسير الرواتب في الوقت نفسه`,
      en: `Leave ${leave?.no ?? ''} was cancelled and deducted by a payroll at the same time`,
      by,
    };
  },
});

addUnique('leave balance', { leaves: ({ emp, type, nth }) => (nth ? [joined(emp, type, String(nth))] : []) }, (key, books) => {
  const employee = books.find('employees', parted(key)[0] ?? '');
  return {
    ar: `سجّل مستخدم آخر إجازة للموظف ${employee?.ar ?? ''} في الوقت نفسه. راجع رصيده ثم سجّلها من جديد`,
    en: `Another user has recorded leave for ${employee?.en || employee?.ar || 'the employee'} at the same time. Check the balance and record it again`,
  };
});
