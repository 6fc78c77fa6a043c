import { joined, parted } from '../ledger/books.ts';
import { daysBetween } from '../ledger/dates.ts';
import { ABOVE } from '../ledger/rules/hierarchy-rules.ts';
import { NAMED } from '../ledger/rules/references.ts';
import { addUnique } from '../ledger/rules/unique-keys.ts';
import { isDate } from './basics.rules.ts';
import { datesFrom } from './leave/leave.rules.ts';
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

addUnique('leave balance', { leaves: ({ emp, type, nth }) => (nth ? [joined(emp, type, String(nth))] : []) }, (key, books) => {
  const employee = books.find('employees', parted(key)[0] ?? '');
  return {
    ar: `سجّل مستخدم آخر إجازة للموظف ${employee?.ar ?? ''} في الوقت نفسه. راجع رصيده ثم سجّلها من جديد`,
    en: `Another user has recorded leave for ${employee?.en || employee?.ar || 'the employee'} at the same time. Check the balance and record it again`,
  };
});
