import { addSum, joined, parted } from '../ledger/books.ts';
import { daysBetween, monthsBetween } from '../ledger/dates.ts';
import { addBookRule } from '../ledger/rules/book-rules.ts';
import { ABOVE } from '../ledger/rules/hierarchy-rules.ts';
import { NAMED } from '../ledger/rules/references.ts';
import { addUnique } from '../ledger/rules/unique-keys.ts';
import { isDate } from './basics.rules.ts';
import type { Leave } from './records.rules.ts';
import './collections.rules.ts';

/** References between HR records, and rules for what two users do at the same time. */

NAMED.departments.push(['employees', 'deptId'], ['departments', 'parent']);
NAMED.shifts.push(['employees', 'shift'], ['employees', 'formerShifts.shift']);
NAMED.workSites.push(['employees', 'site']);
NAMED.employees.push(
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

/** Days are counted from here. */
const FIRST_DAY = '1900-01-01';

/** So many days in a row. The first one is a multiple of them. */
type Block = readonly [length: number, n: number];
const LONGEST_BLOCK = 256;

/** The fewest blocks of 1, 2, 4 and more days that make up an approved leave: a dozen for a year. */
function blocksOf({ status, from, to }: Readonly<Leave>): Block[] {
  if (status !== 'approved' || !isDate(from) || !isDate(to) || daysBetween(from, to) >= LONGEST) return [];
  const blocks: Block[] = [];
  const end = daysBetween(FIRST_DAY, to) + 1;
  for (let day = daysBetween(FIRST_DAY, from), length = 1; day < end; day += length) {
    for (length = LONGEST_BLOCK; day % length || day + length > end; ) length /= 2;
    blocks.push([length, day / length]);
  }
  return blocks;
}

/** The longer blocks around one. */
const around = ([length, n]: Block): Block[] =>
  length < LONGEST_BLOCK ? [[2 * length, n >> 1], ...around([2 * length, n >> 1])] : [];

const blockKey = (emp: string, [length, n]: Block): string => joined(emp, String(length), String(n));
const ownBlocks = (leave: Readonly<Leave>): string[] => blocksOf(leave).map((block) => blockKey(leave.emp, block));
const blocksAround = (leave: Readonly<Leave>): string[] => [
  ...new Set(
    blocksOf(leave)
      .flatMap(around)
      .map((block) => blockKey(leave.emp, block)),
  ),
];

addSum('leave', { leaves: (leave) => ownBlocks(leave).map((key) => [key, 1]) });
addSum('leave within', { leaves: (leave) => blocksAround(leave).map((key) => [key, 1]) });

/** Of two leaves that overlap, a block of one is also a block of the other, or lies around one. */
addBookRule('leave', {
  touches: { leaves: (leave) => [...ownBlocks(leave), ...blocksAround(leave)] },
  check(key, books) {
    const leaves = books.sum('leave', key);
    const by = leaves && leaves + books.sum('leave within', key) - 1;
    if (by <= 0) return undefined;
    const employee = books.find('employees', parted(key)[0] ?? '');
    return {
      ar: `توجد إجازة أخرى للموظف ${employee?.ar ?? ''} في الأيام نفسها`,
      en: `${employee?.en || employee?.ar || 'The employee'} already has leave on some of these days`,
      by,
    };
  },
});

/** Screens loop over the days of a leave, so a leave of many years would block them. */
addBookRule('length of a leave', {
  changesOnly: true,
  touches: { leaves: ({ id }) => [id] },
  check(id, books) {
    const { status, from = '', to = '' } = books.find('leaves', id) ?? {};
    return status === 'approved' && isDate(from) && isDate(to) && daysBetween(from, to) >= LONGEST
      ? { ar: 'مدة الإجازة طويلة جداً', en: 'The leave is too long' }
      : undefined;
  },
});

/** The most overtime that can be approved for a day, in hours. */
const MOST_OVERTIME = 12;

export const isOvertime = (hours: number): boolean => hours >= 0 && hours <= MOST_OVERTIME;
export const OVERTIME_LIMIT = {
  ar: `الساعات الإضافية من 0 إلى ${MOST_OVERTIME}`,
  en: `Overtime must be between 0 and ${MOST_OVERTIME} hours`,
};

addBookRule('overtime of a day', {
  changesOnly: true,
  touches: { attendance: ({ id }) => [id] },
  check(id, books) {
    const days = Object.values(books.find('attendance', id)?.days ?? {});
    const by = days.filter(({ ot }) => !isOvertime(ot ?? 0)).length;
    return by ? { ...OVERTIME_LIMIT, by } : undefined;
  },
});

addSum('leave deducted', {
  *payrolls({ status, leaves = [] }) {
    if (status === 'posted') for (const id of leaves) yield [id, 1];
  },
});

addSum('pay items paid', {
  *payrolls({ status, items = [] }) {
    if (status === 'posted') for (const id of items) yield [id, 1];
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

/** A bonus or penalty that a payroll has paid stands until the payroll is cancelled. */
addBookRule('paid pay item', {
  changesOnly: true,
  touches: { payItems: ({ id }) => [id], payrolls: ({ items = [] }) => items },
  check(id, books) {
    const by = books.sum('pay items paid', id);
    if (!by || books.find('payItems', id)) return undefined;
    return {
      ar: 'حُذفت مكافأة أو خصم يشمله مسير الرواتب في الوقت نفسه. أعد احتساب المسير',
      en: 'A bonus or deduction in this payroll was deleted at the same time. Recalculate the payroll',
      by,
    };
  },
});

/** The months of an unpaid leave whose payroll takes notice of it. */
function unpaidMonths({ status, paid, from, to, late = [] }: Readonly<Leave>): string[] {
  if (status !== 'approved' || paid !== false || !isDate(from) || !isDate(to) || daysBetween(from, to) >= LONGEST) return [];
  return monthsBetween(from, to).filter((month) => !late.includes(month));
}

const leaveKeys = (leave: Readonly<Leave>): string[] => unpaidMonths(leave).map((month) => joined(leave.emp, month));

addSum('pay changes', {
  leaves: (leave) => leaveKeys(leave).map((key) => [key, 1]),
  payItems: ({ emp, period }) => [[joined(emp, period), 1]],
});

// Runs from before this was recorded say nothing about their employees.
addSum('pay posted', {
  *payrolls({ status, period, lines, known }) {
    if (status === 'posted' && known) for (const { emp } of lines) yield [joined(emp, period), 1];
  },
});

addSum('pay changes known', {
  *payrolls({ status, period, known = {} }) {
    if (status === 'posted') for (const [emp, count] of Object.entries(known)) yield [joined(emp, period), count];
  },
});

/** Unpaid leave and pay items that are recorded while somebody else posts the payroll would be in no payroll. */
addBookRule('unknown pay change', {
  touches: {
    leaves: leaveKeys,
    payItems: ({ emp, period }) => [joined(emp, period)],
    payrolls: ({ status, period, lines }) => (status === 'posted' ? lines.map(({ emp }) => joined(emp, period)) : []),
  },
  check(key, books) {
    const by = books.sum('pay posted', key) && books.sum('pay changes', key) - books.sum('pay changes known', key);
    if (by <= 0) return undefined;
    const [id = '', period = ''] = parted(key);
    const employee = books.find('employees', id);
    return {
      ar: `سُجلت إجازة بدون راتب أو بند راتب لـ${employee?.ar ?? ''} في ${period} ورُحّل مسير الشهر في الوقت نفسه. راجعهما ثم أعد المحاولة`,
      en: `Unpaid leave or a pay item of ${employee?.en || employee?.ar || 'an employee'} in ${period} was recorded and the payroll posted at the same time. Check both and try again`,
      by,
    };
  },
});

addUnique('leave balance', { leaves: ({ emp, type, nth }) => (nth ? [joined(emp, type, String(nth))] : []) }, (key, books) => {
  const employee = books.find('employees', parted(key)[0] ?? '');
  return {
    ar: `سُجّلت إجازة للموظف ${employee?.ar ?? ''} من جهاز آخر في الوقت نفسه. راجع رصيده ثم سجّلها من جديد`,
    en: `Leave for ${employee?.en || employee?.ar || 'the employee'} was recorded on another device at the same time. Check the balance and record it again`,
  };
});
