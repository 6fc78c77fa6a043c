/*
 * Describes the stored shape of HR records, from departments and attendance to loans, settlements
 * and the HR settings. `index.ts` applies most of these schemas to list records and `hrSettings`
 * to the `hrSet` member. Field maps for hours are spread into both the present and the former
 * hours, so the two keep the same checks. Types that come from a table accept only that table's
 * own keys.
 */
import { z } from 'zod';
import type {
  AttendanceDay,
  AttendanceMonth,
  Department,
  EmployeeDocument,
  EosRun,
  FinalSettlement,
  Former,
  HrRequest,
  HrRequestData,
  HrRequestStep,
  Leave,
  Loan,
  PayItem,
  Shift,
  ShiftHours,
  StandardHours,
  WorkSite,
} from '../../src/hr/records.rules.ts';
import { DOCS, EOS_R, LT, REQ } from '../../src/hr/tables.rules.ts';
import type { HrSettings } from '../../src/ledger/records.ts';
import { loanAllocation } from './assets-and-payroll.ts';
import {
  amount,
  blank,
  code,
  day,
  days,
  formOf,
  id,
  maybe,
  moment,
  month,
  months,
  notNegative,
  number,
  text,
  wordOf,
} from './form.ts';

/**
 * `type` must be a key of DOCS itself, so an inherited name such as 'toString' is refused.
 * Removing a key from the table makes records that use it raise an issue.
 */
export const employeeDocument = formOf<EmployeeDocument>()({
  id,
  type: wordOf(DOCS),
  no: maybe.code,
  issue: maybe.day,
  expiry: maybe.lastDay,
  note: maybe.text,
});

export const department = formOf<Department>()({
  id,
  code,
  ar: text,
  en: text,
  parent: maybe.text,
  manager: maybe.text,
  active: maybe.flag,
});

/**
 * `days` is stored beside `from` and `to` and isn't compared with them here.
 */
export const leave = formOf<Leave>()({
  id,
  no: code,
  emp: text,
  type: wordOf(LT),
  from: day,
  to: day,
  days,
  paid: maybe.flag,
  note: maybe.text,
  status: z.enum(['approved', 'cancelled']),
  req: maybe.text,
  by: maybe.text,
  at: maybe.moment,
  cancelledBy: maybe.text,
  late: z.array(text).nullish(),
  nth: maybe.count,
});

/**
 * Exactly two numbers, null or nothing: [24.5, 46.5] passes, [24.5] doesn't.
 */
const position = z.tuple([number, number]).readonly().nullish();

/**
 * `st` may be null or missing but not '', whereas the times accept '' too.
 */
const attendanceDay = formOf<AttendanceDay>()({
  st: z.enum(['P', 'A', 'H']).nullish(),
  in: maybe.time,
  out: maybe.time,
  ot: maybe.notNegative,
  note: maybe.text,
  src: z.literal('ess').nullish(),
  byHr: maybe.flag,
  replacedOut: maybe.time,
  replacedIn: maybe.time,
  inSite: maybe.text,
  outSite: maybe.text,
  inDist: maybe.amount,
  outDist: maybe.amount,
  inAcc: maybe.amount,
  outAcc: maybe.amount,
  inGeo: position,
  outGeo: position,
});

/**
 * The keys of `days` are only checked to be text. A month is one record, so a fault in a single
 * day refuses the whole month.
 */
export const attendanceMonth = formOf<AttendanceMonth>()({ id, period: month, emp: text, days: z.record(text, attendanceDay) });

/**
 * A map of fields, not a schema, so that `shift` can spread it twice. A field added here applies
 * to present and former hours alike.
 */
const shiftHours = {
  start: blank.time,
  end: blank.time,
  grace: maybe.notNegative,
  days: z.array(number),
  active: maybe.flag,
};

/**
 * Each set of former hours needs the day `to` as well. `early` is kept only for the present shift.
 */
export const shift = formOf<Shift>()({
  id,
  ar: text,
  en: text,
  ...shiftHours,
  early: maybe.notNegative,
  formerHours: z.array(formOf<Former<ShiftHours>>()({ ...shiftHours, to: day })).nullish(),
});

/** The shifts that an employee had before the present one. */
export const formerShifts = z.array(formOf<Former<{ shift: string | null }>>()({ shift: text.nullable(), to: day })).nullish();

export const workSite = formOf<WorkSite>()({
  id,
  ar: text,
  en: text,
  lat: number,
  lng: number,
  radius: notNegative,
  note: maybe.text,
  active: maybe.flag,
});

/**
 * The direction lies in `kind`, as the amount can't be negative: a deduction of 200 is 'ded' with
 * 200, not -200.
 */
export const payItem = formOf<PayItem>()({
  id,
  emp: text,
  period: month,
  kind: z.enum(['earn', 'ded']),
  type: text,
  amount: notNegative,
  note: maybe.text,
  by: maybe.text,
});

/**
 * `date` must be present but may be '', while `disbDate` may also be null or missing.
 */
export const loan = formOf<Loan>()({
  id,
  no: code,
  emp: text,
  amount: notNegative,
  months,
  start: month,
  note: maybe.text,
  date: blank.day,
  status: z.enum(['open', 'cancelled']),
  req: maybe.text,
  by: maybe.text,
  disb: maybe.text,
  disbDate: maybe.day,
});

/**
 * One shape serves all types of request, so each field may be missing and {} passes. Which fields
 * a type needs isn't checked here. `to` is free text, unlike `from`, which must be a day if
 * filled.
 */
const requestData = formOf<HrRequestData>()({
  lt: maybe.text,
  from: maybe.day,
  to: maybe.text,
  days: maybe.days,
  amount: maybe.amount,
  months: maybe.months,
  kind: maybe.text,
  lang: maybe.text,
  subject: maybe.text,
  note: maybe.text,
});

/**
 * `data` must be present even when it is empty. `leave` and `loan` are plain texts here, not
 * nested records.
 */
export const hrRequest = formOf<HrRequest>()({
  id,
  no: code,
  emp: text,
  type: wordOf(REQ),
  created: moment,
  mgr: maybe.text,
  status: z.enum(['mgr', 'hr', 'approved', 'rejected', 'cancelled', 'done']),
  steps: z.array(formOf<HrRequestStep>()({ act: text, by: text, name: text, at: moment, note: maybe.text })),
  data: requestData,
  leave: maybe.text,
  loan: maybe.text,
});

/**
 * The amounts may be negative, so a run that lowers the total, say by -300, fits. The sum of the
 * lines isn't compared with `amount` here.
 */
export const endOfServiceRun = formOf<EosRun>()({
  id,
  no: code,
  period: month,
  date: day,
  target: amount,
  prev: amount,
  amount,
  lines: z.array(formOf<EosRun['lines'][number]>()({ emp: text, amt: amount })),
  status: z.enum(['posted', 'cancelled']),
  after: maybe.text,
  je: maybe.text,
});

/**
 * `net` may be negative, for instance when deductions exceed what is due. The form doesn't
 * recompute it from the other figures. The loan lines share their schema with
 * `assets-and-payroll.ts`.
 */
export const finalSettlement = formOf<FinalSettlement>()({
  id,
  no: code,
  emp: text,
  date: day,
  reason: wordOf(EOS_R),
  years: amount,
  wage: amount,
  eos: amount,
  covered: maybe.amount,
  leaveDays: days,
  leaveAmt: amount,
  leaves: maybe.count,
  salDays: days,
  salAmt: amount,
  add: amount,
  ded: amount,
  loans: z.array(loanAllocation),
  loanAmt: amount,
  net: amount,
  note: maybe.text,
  status: z.enum(['draft', 'posted', 'cancelled']),
  at: moment,
  je: maybe.text,
  endBefore: maybe.lastDay,
});

/**
 * Spread into the settings and their former hours. Unlike in `shiftHours`, each field may be
 * missing here.
 */
const standardHours = {
  start: maybe.time,
  end: maybe.time,
  hours: maybe.notNegative,
  grace: maybe.notNegative,
  weekend: z.array(number).nullish(),
};

/**
 * {} fits, as no setting is required. `eosWage` and `basis` take null for no choice but refuse ''.
 * `tz` is an amount and may be negative, unlike the other numeric settings here.
 */
export const hrSettings = formOf<HrSettings>()({
  annual: maybe.notNegative,
  annual5: maybe.notNegative,
  otRate: maybe.notNegative,
  eosWage: z.enum(['full', 'basic']).nullish(),
  ...standardHours,
  formerHours: z.array(formOf<Former<StandardHours>>()({ ...standardHours, to: day })).nullish(),
  early: maybe.notNegative,
  basis: z.enum(['calendar', 'work']).nullish(),
  allowNeg: maybe.notNegative,
  alertDays: maybe.notNegative,
  punch: maybe.flag,
  absentNoPunch: maybe.flag,
  geo: maybe.flag,
  maxAcc: maybe.notNegative,
  offDayPunch: maybe.flag,
  tz: maybe.amount,
  mol: maybe.text,
  payBank: maybe.text,
  payAcct: maybe.text,
});
