import { arabicCount, englishCount } from '../../kernel/texts.ts';
import { addDays, datesFrom, daysBetween } from '../../ledger/dates.ts';
import { groupedBy } from '../../ledger/groups.ts';
import type { CompanyData, Employee } from '../../ledger/records.ts';
import {
  addYears,
  country,
  dow,
  hasWrongHire,
  hcFail,
  hcSum,
  isDate,
  number,
  roundHours,
  service,
  set,
} from '../basics.rules.ts';
import type { HrRequest, Leave } from '../records.rules.ts';
import { LT, own } from '../tables.rules.ts';
import { formerOn, settingsOn } from '../working-hours.rules.ts';

/** Working time, leave days, the annual balance and sick pay. */

export interface EffectiveShift {
  id: string;
  ar: string;
  en: string;
  start: string;
  end: string;
  grace: number;
  early: number;
  /** The working weekdays; none: the weekend of the settings counts. */
  days?: readonly number[];
  /** The weekly rest days. */
  off: readonly number[];
  /** The last day on which all of this holds; empty when it still does. */
  to: string;
}

export const WEEKDAYS = [0, 1, 2, 3, 4, 5, 6];

/** The working time that applies to an employee on a date. */
export function shiftOf(d: CompanyData, employee: Employee, date: string): EffectiveShift {
  const settings = settingsOn(d, date);
  const formerShift = formerOn(employee.formerShifts, date);
  const { shift: shiftId } = formerShift ?? employee;
  const stored = d.shifts?.find(({ id }) => id === shiftId);
  const formerHours = formerOn(stored?.formerHours, date);
  const held = stored && { ...stored, ...formerHours };
  const shift = held?.active === false ? undefined : held;
  const minutes = (own: number | string | null | undefined, standard: number): number =>
    number(own === null || own === undefined || own === '' ? standard : own);
  return {
    id: shift?.id ?? '',
    ar: shift?.ar ?? 'الدوام الرسمي',
    en: shift ? shift.en || shift.ar : 'Standard hours',
    start: shift?.start || settings.start,
    end: shift?.end || settings.end,
    grace: minutes(shift?.grace, settings.grace),
    early: minutes(shift?.early, settings.early),
    off: shift?.days?.length ? WEEKDAYS.filter((day) => !shift.days.includes(day)) : settings.weekend,
    ...(shift?.days?.length && { days: shift.days }),
    to: [formerOn(d.hrSet?.formerHours, date), formerShift, formerHours].flatMap((former) => former?.to ?? []).sort()[0] ?? '',
  };
}

/** Whether a date is a weekly rest day, of the employee or by the settings. */
export const isOff = (d: CompanyData, date: string, employee?: Employee): boolean =>
  (employee ? shiftOf(d, employee, date).off : settingsOn(d, date).weekend).includes(dow(date));

export function leaveDays(d: CompanyData, from: string, to: string, type: string, employee?: Employee): number {
  if (!isDate(from) || !isDate(to) || to < from) return 0;
  if (type !== 'annual' || set(d).basis !== 'work') return daysBetween(from, to) + 1;
  return [...datesFrom(from, to)].filter((date) => !isOff(d, date, employee)).length;
}

/** Annual leave days a year, before and after five years of service. */
export function rate(d: CompanyData, employee: Employee): { base: number; after5: number } {
  const settings = set(d);
  const own = number(employee.annualDays);
  return { base: own || number(settings.annual) || 21, after5: own || number(settings.annual5) || 30 };
}

/** Annual leave accrued up to a date. */
export function accrued(d: CompanyData, employee: Employee, date: string): number {
  const { hire, end, leaveOpenDate } = employee;
  if (!hire || hasWrongHire(employee, date)) return 0;
  const start = leaveOpenDate && leaveOpenDate > hire ? leaveOpenDate : hire;
  const stop = end && end < date ? end : date;
  if (stop < start) return 0;
  const days = (from: string, to: string): number => Math.max(0, daysBetween(from, to) + 1);
  const step = addYears(hire, 5);
  const { base, after5 } = rate(d, employee);
  const before = days(start, stop < step ? stop : addDays(step, -1));
  const after = stop < step ? 0 : days(step > start ? step : start, stop);
  return roundHours((before * base + after * after5) / 365);
}

const leavesBy = groupedBy(({ emp }: Leave) => [emp]);
const requestsBy = groupedBy(({ emp }: HrRequest) => [emp]);

export const leavesOf = (d: CompanyData, employeeId: string, type?: string): Leave[] =>
  leavesBy(d.leaves ?? [], employeeId).filter(
    (leave) => leave.status === 'approved' && (type === undefined || leave.type === type),
  );

const openLeaveRequests = (d: CompanyData, employeeId: string): HrRequest[] =>
  requestsBy(d.hrReqs ?? [], employeeId).filter(({ type, status }) => type === 'leave' && (status === 'mgr' || status === 'hr'));

export interface LeaveBalance {
  /** The entitlement a year. */
  yearly: number;
  open: number;
  accrued: number;
  taken: number;
  /** Asked for and not yet decided; not subtracted from what is available. */
  pending: number;
  /** What was left on the last working day, once a final settlement has paid it. */
  settled: number;
  available: number;
}

export function balance(d: CompanyData, employee: Employee, date: string): LeaveBalance {
  const { base, after5 } = rate(d, employee);
  const since = employee.leaveOpenDate || employee.hire || '';
  const open = number(employee.leaveOpen);
  const taken = hcSum(
    leavesOf(d, employee.id, 'annual').filter(({ from }) => from >= since),
    ({ days }) => days,
  );
  const pending = hcSum(
    openLeaveRequests(d, employee.id).filter(({ data }) => data.lt === 'annual'),
    ({ data }) => data.days,
  );
  const earned = accrued(d, employee, date);
  const yearly = service(employee, date) >= 5 ? after5 : base;
  const left = roundHours(open + earned - taken);
  const settled = employee.settled && date >= (employee.end ?? '') ? left : 0;
  return { yearly, open, accrued: earned, taken, pending, settled, available: roundHours(left - settled) };
}

const ARABIC_DAYS = ['يوم واحد', 'يومان', '# أيام', '# يوماً'] as const;

/** Pay factors of sick days by country: up to so many sick days within a year. */
const SICK_PAY: Readonly<Record<string, readonly (readonly [upTo: number, factor: number])[]>> = {
  SA: [
    [30, 1],
    [90, 0.75],
  ],
  AE: [
    [15, 1],
    [45, 0.5],
  ],
  OM: [
    [21, 1],
    [35, 0.75],
    [70, 0.5],
    [182, 0.35],
  ],
  QA: [
    [14, 1],
    [42, 0.5],
  ],
  BH: [
    [15, 1],
    [35, 0.5],
  ],
  KW: [
    [15, 1],
    [25, 0.75],
    [35, 0.5],
    [45, 0.25],
  ],
  JO: [[14, 1]],
  EG: [
    [90, 0.75],
    [180, 0.85],
  ],
};

export const sickTiers = (code: string): readonly (readonly [upTo: number, factor: number])[] =>
  own(SICK_PAY, code) ?? SICK_PAY['SA'] ?? [];

/** The pay factor of a sick day after so many earlier ones in its window of 365 days. */
export const sickTier = (code: string, earlier: number): number => sickTiers(code).find(([upTo]) => earlier < upTo)?.[1] ?? 0;

const sickDates = (d: CompanyData, employeeId: string): string[] =>
  leavesOf(d, employeeId, 'sick')
    .flatMap(({ from, to }) => [...datesFrom(from, to)])
    .sort();

/** The pay factor of each of an employee's sick days. */
export function sickRates(d: CompanyData, employeeId: string): Map<string, number> {
  const dates = sickDates(d, employeeId);
  const code = country(d);
  let first = 0;
  return new Map(
    dates.map((date, place) => {
      const windowStart = addDays(date, -364);
      while ((dates[first] as string) < windowStart) first++;
      return [date, sickTier(code, place - first)];
    }),
  );
}

/** Sick days in the 365 days that end on the date. */
export const sickUsed = (d: CompanyData, employeeId: string, date: string): number =>
  sickDates(d, employeeId).filter((day) => day >= addDays(date, -364) && day <= date).length;

/** Whether another leave, or a leave request that waits, meets the dates. */
export function overlap(d: CompanyData, employeeId: string, from: string, to: string, except?: string): boolean {
  const meets = (period: { from?: string; to?: string }): boolean =>
    !!period.from && period.from <= to && (period.to ?? '') >= from;
  return (
    leavesOf(d, employeeId).some((leave) => leave.id !== except && meets(leave)) ||
    openLeaveRequests(d, employeeId).some((request) => request.id !== except && meets(request.data))
  );
}

export interface LeaveAsked {
  lt: string;
  from: string;
  to: string;
}

/** The final settlement pays the leave that is left, so afterwards nothing may change it. */
export function checkUnpaid({ settled }: Employee): void {
  if (settled)
    hcFail(
      'للموظف مخالصة نهائية مرحّلة شملت رصيد إجازاته. ألغِها أولاً',
      'The final settlement of this employee is posted and includes the leave balance. Cancel it first',
    );
}

/** Refuses a leave that may not be taken; gives its days. A request being decided does not count against itself. */
export function checkLeave(d: CompanyData, employee: Employee, { lt, from, to }: LeaveAsked, request?: string): number {
  const type = own(LT, lt) ?? hcFail('نوع الإجازة غير صحيح', 'Invalid leave type');
  checkUnpaid(employee);
  if (!isDate(from) || !isDate(to) || to < from) hcFail('حدد تاريخ بداية ونهاية صحيحين', 'Enter a valid start and end date');
  if (daysBetween(from, to) > 365) hcFail('مدة الإجازة طويلة جداً', 'The leave is too long');
  const days = leaveDays(d, from, to, lt, employee);
  if (days <= 0) hcFail('لا توجد أيام عمل في الفترة المختارة', 'There are no working days in this period');
  if (overlap(d, employee.id, from, to, request))
    hcFail('توجد إجازة أو طلب إجازة آخر في نفس الفترة', 'Another leave or leave request overlaps this period');
  if (type.max && days > type.max)
    hcFail(`الحد الأقصى لهذا النوع ${arabicCount(type.max, ARABIC_DAYS)}`, `This leave type allows up to ${type.max} days`);
  if (type.once && leavesOf(d, employee.id, lt).some(({ id }) => id !== request))
    hcFail('إجازة الحج تُمنح مرة واحدة طوال مدة الخدمة', 'Hajj leave is granted once during the service');
  if (lt !== 'annual') return days;

  const { available, pending } = balance(d, employee, from);
  const decided = openLeaveRequests(d, employee.id).find(({ id, data }) => id === request && data.lt === 'annual');
  const limit = available - (pending - number(decided?.data.days)) + number(set(d).allowNeg);
  if (days > limit + 0.001) {
    const left = roundHours(Math.max(0, limit));
    hcFail(
      `رصيد الإجازة السنوية لا يكفي. المتاح ${arabicCount(left, ARABIC_DAYS)}`,
      `Not enough annual leave. Available: ${englishCount(left, ['1 day', '# days'])}`,
    );
  }
  return days;
}

/**
 * The employee's leaves that take off pay between two dates, with their days without pay: those of unpaid leave, and what
 * the sick-pay tiers take.
 */
export function leavesWithoutPay(d: CompanyData, employeeId: string, from: string, to: string): { leave: Leave; days: number }[] {
  const leaves = leavesOf(d, employeeId).filter((leave) => leave.from <= to && leave.to >= from);
  if (!leaves.length) return [];
  const factors = sickRates(d, employeeId);
  const daysOf = (leave: Leave): number => {
    const dates = [...datesFrom(leave.from > from ? leave.from : from, leave.to < to ? leave.to : to)];
    if (leave.type === 'sick') return dates.reduce((days, date) => days + 1 - (factors.get(date) ?? 1), 0);
    const isUnpaid = leave.paid === undefined ? own(LT, leave.type)?.paid === 0 : !leave.paid;
    return isUnpaid ? dates.length : 0;
  };
  return leaves.map((leave) => ({ leave, days: daysOf(leave) })).filter(({ days }) => days > 0);
}
