import { z } from 'zod';
import type {
  AttendanceDay,
  AttendanceMonth,
  Department,
  EmployeeDocument,
  EosRun,
  FinalSettlement,
  HrRequest,
  HrRequestData,
  HrRequestStep,
  Leave,
  Loan,
  PayItem,
  Shift,
  WorkSite,
} from '../../src/hr/records.rules.ts';
import type { HrSettings } from '../../src/ledger/records.ts';
import { loanAllocation } from './assets-and-payroll.ts';
import { formOf, maybe, number, text } from './form.ts';

const id = text.min(1);

export const employeeDocument = formOf<EmployeeDocument>()({
  id,
  type: text,
  no: maybe.text,
  issue: maybe.text,
  expiry: maybe.text,
  note: maybe.text,
});

export const department = formOf<Department>()({
  id,
  code: text,
  ar: text,
  en: text,
  parent: maybe.text,
  manager: maybe.text,
  active: maybe.flag,
});

export const leave = formOf<Leave>()({
  id,
  no: text,
  emp: text,
  type: text,
  from: text,
  to: text,
  days: number,
  paid: maybe.flag,
  note: maybe.text,
  status: z.enum(['approved', 'cancelled']),
  req: maybe.text,
  by: maybe.text,
  at: maybe.text,
  cancelledBy: maybe.text,
  late: z.array(text).nullish(),
  nth: maybe.number,
});

const position = z.tuple([number, number]).readonly().nullish();

const attendanceDay = formOf<AttendanceDay>()({
  st: z.enum(['P', 'A', 'H']).nullish(),
  in: maybe.text,
  out: maybe.text,
  ot: maybe.number,
  note: maybe.text,
  src: z.literal('ess').nullish(),
  inSite: maybe.text,
  outSite: maybe.text,
  inDist: maybe.number,
  outDist: maybe.number,
  inAcc: maybe.number,
  outAcc: maybe.number,
  inGeo: position,
  outGeo: position,
});

export const attendanceMonth = formOf<AttendanceMonth>()({ id, period: text, emp: text, days: z.record(text, attendanceDay) });

export const shift = formOf<Shift>()({
  id,
  ar: text,
  en: text,
  start: text,
  end: text,
  grace: maybe.number,
  early: maybe.number,
  days: z.array(number),
  active: maybe.flag,
});

export const workSite = formOf<WorkSite>()({
  id,
  ar: text,
  en: text,
  lat: number,
  lng: number,
  radius: number,
  note: maybe.text,
  active: maybe.flag,
});

export const payItem = formOf<PayItem>()({
  id,
  emp: text,
  period: text,
  kind: z.enum(['earn', 'ded']),
  type: text,
  amount: number,
  note: maybe.text,
  by: maybe.text,
});

export const loan = formOf<Loan>()({
  id,
  no: text,
  emp: text,
  amount: number,
  months: number,
  start: text,
  note: maybe.text,
  date: text,
  status: z.enum(['open', 'cancelled']),
  req: maybe.text,
  by: maybe.text,
  disb: maybe.text,
  disbDate: maybe.text,
});

const requestData = formOf<HrRequestData>()({
  lt: maybe.text,
  from: maybe.text,
  to: maybe.text,
  days: maybe.number,
  amount: maybe.number,
  months: maybe.number,
  kind: maybe.text,
  lang: maybe.text,
  subject: maybe.text,
  note: maybe.text,
});

export const hrRequest = formOf<HrRequest>()({
  id,
  no: text,
  emp: text,
  type: text,
  created: text,
  mgr: maybe.text,
  status: z.enum(['mgr', 'hr', 'approved', 'rejected', 'cancelled', 'done']),
  steps: z.array(formOf<HrRequestStep>()({ act: text, by: text, name: text, at: text, note: maybe.text })),
  data: requestData,
  leave: maybe.text,
  loan: maybe.text,
});

export const endOfServiceRun = formOf<EosRun>()({
  id,
  no: text,
  period: text,
  date: text,
  target: number,
  prev: number,
  amount: number,
  lines: z.array(formOf<EosRun['lines'][number]>()({ emp: text, amt: number })),
  status: z.enum(['posted', 'cancelled']),
  after: maybe.text,
  je: maybe.text,
});

export const finalSettlement = formOf<FinalSettlement>()({
  id,
  no: text,
  emp: text,
  date: text,
  reason: text,
  years: number,
  wage: number,
  eos: number,
  covered: maybe.number,
  leaveDays: number,
  leaveAmt: number,
  salDays: number,
  salAmt: number,
  add: number,
  ded: number,
  loans: z.array(loanAllocation),
  loanAmt: number,
  net: number,
  note: maybe.text,
  status: z.enum(['draft', 'posted', 'cancelled']),
  at: text,
  je: maybe.text,
  endBefore: maybe.text,
});

export const hrSettings = formOf<HrSettings>()({
  annual: maybe.number,
  annual5: maybe.number,
  otRate: maybe.number,
  eosWage: z.enum(['full', 'basic']).nullish(),
  weekend: z.array(number).nullish(),
  hours: maybe.number,
  start: maybe.text,
  end: maybe.text,
  grace: maybe.number,
  early: maybe.number,
  basis: z.enum(['calendar', 'work']).nullish(),
  allowNeg: maybe.number,
  alertDays: maybe.number,
  punch: maybe.flag,
  absentNoPunch: maybe.flag,
  geo: maybe.flag,
  maxAcc: maybe.number,
  offDayPunch: maybe.flag,
  tz: maybe.number,
  mol: maybe.text,
  payBank: maybe.text,
  payAcct: maybe.text,
});
