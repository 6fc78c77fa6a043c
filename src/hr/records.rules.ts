import type { HrSettings, LoanAllocation } from '../ledger/records.ts';

/** The records of human resources. Dates are YYYY-MM-DD, months YYYY-MM, clock times HH:MM in the company's time zone. */

declare module '../kernel/state.ts' {
  interface CompanyData {
    departments: Department[];
    leaves: Leave[];
    attendance: AttendanceMonth[];
    shifts: Shift[];
    workSites: WorkSite[];
    payItems: PayItem[];
    loans: Loan[];
    hrReqs: HrRequest[];
    eosRuns: EosRun[];
    settlements: FinalSettlement[];
  }
}

declare module '../ledger/records.ts' {
  interface Employee {
    gender?: 'M' | 'F' | '';
    birth?: string;
    /** National identity or residence permit. */
    idNo?: string;
    idExpiry?: string;
    passportNo?: string;
    passportExpiry?: string;
    phone?: string;
    email?: string;
    deptId?: string;
    /** The direct manager. */
    mgr?: string;
    shift?: string;
    /** The shifts before that one; null: none. */
    formerShifts?: Former<{ shift: string | null }>[];
    /** The only site where the employee may clock in; empty: any. */
    site?: string;
    /** May clock in anywhere. */
    remote?: boolean;
    contractType?: 'unlimited' | 'limited';
    contractEnd?: string;
    probationEnd?: string;
    docs?: EmployeeDocument[];
    /** Annual leave days of this employee; 0 or empty: those of the settings. */
    annualDays?: number;
    leaveOpen?: number;
    leaveOpenDate?: string;
    /** The final settlement that ended the service. */
    settled?: string;
  }

  interface HrSettings {
    /** Weekly rest days, 0 Sunday to 6 Saturday. */
    weekend?: number[];
    hours?: number;
    start?: string;
    end?: string;
    /** Minutes after the start up to which a clock-in is not late. */
    grace?: number;
    /** Minutes before the start from which the portal takes clock-ins. */
    early?: number;
    basis?: 'calendar' | 'work';
    /** Days by which annual leave may go beyond the balance. */
    allowNeg?: number;
    alertDays?: number;
    punch?: boolean;
    absentNoPunch?: boolean;
    geo?: boolean;
    maxAcc?: number;
    offDayPunch?: boolean;
    /** Establishment number at the labour ministry. */
    mol?: string;
    payBank?: string;
    payAcct?: string;
    formerHours?: Former<StandardHours>[];
  }

  interface PayrollRun {
    /** The pay items that its lines include. */
    items?: string[];
    /** The leaves for which they deduct days. */
    leaves?: string[];
    /** The insurance rates with which they were calculated, as text. */
    rates?: string;
    /** How many pay items and unpaid leaves each employee had in the month when the run was posted. */
    known?: Record<string, number>;
    /** The employees who had stayed after the shift without approved hours when the run was posted. */
    stayed?: string[];
  }
}

/** What held up to its last day, the earliest first. */
export type Former<T> = T & { to: string };

export type StandardHours = Pick<HrSettings, 'start' | 'end' | 'hours' | 'grace' | 'weekend'>;

export interface Department {
  id: string;
  code: string;
  ar: string;
  en: string;
  parent?: string;
  manager?: string;
  active?: boolean;
}

export interface EmployeeDocument {
  id: string;
  type: string;
  no?: string;
  issue?: string;
  expiry?: string;
  note?: string;
}

export interface Leave {
  id: string;
  no: string;
  emp: string;
  type: string;
  from: string;
  to: string;
  /** Counted when the leave was recorded. */
  days: number;
  paid?: boolean;
  note?: string;
  status: 'approved' | 'cancelled';
  req?: string;
  by?: string;
  at?: string;
  cancelledBy?: string;
  /** The months whose payroll was already posted without it when it was recorded. */
  late?: string[];
  /** Counts the employee's leaves of a limited type, so that two people can't use the same balance. */
  nth?: number;
}

export interface AttendanceDay {
  /** Set by hand; missing: the day follows its clock times. */
  st?: 'P' | 'A' | 'H';
  in?: string;
  out?: string;
  /** Approved overtime hours. */
  ot?: number;
  note?: string;
  src?: 'ess';
  /** Human resources have entered the clock-in or chosen "Present": clock files leave these, and "Present" means on time. */
  byHr?: boolean;
  /** The clock-out that human resources have replaced: the next file may have it again. */
  replacedOut?: string;
  /** The clock-in that they have replaced, which is no clock-out when the next file has it as the only time. */
  replacedIn?: string;
  inSite?: string;
  outSite?: string;
  inDist?: number;
  outDist?: number;
  inAcc?: number;
  outAcc?: number;
  inGeo?: readonly [latitude: number, longitude: number];
  outGeo?: readonly [latitude: number, longitude: number];
}

export interface AttendanceMonth {
  /** Month and employee id, joined by a vertical bar. */
  id: string;
  period: string;
  emp: string;
  /** By the two-digit day of the month. */
  days: Record<string, AttendanceDay>;
}

export interface Shift {
  id: string;
  ar: string;
  en: string;
  start: string;
  end: string;
  /** Null: the value of the settings. */
  grace?: number | null;
  early?: number | null;
  days: number[];
  active?: boolean;
  formerHours?: Former<ShiftHours>[];
}

export type ShiftHours = Pick<Shift, 'start' | 'end' | 'grace' | 'days' | 'active'>;

export interface WorkSite {
  id: string;
  ar: string;
  en: string;
  lat: number;
  lng: number;
  /** Metres. */
  radius: number;
  note?: string;
  active?: boolean;
}

export interface PayItem {
  id: string;
  emp: string;
  period: string;
  kind: 'earn' | 'ded';
  type: string;
  amount: number;
  note?: string;
  by?: string;
}

/** An advance that payrolls recover in instalments. */
export interface Loan {
  id: string;
  no: string;
  emp: string;
  amount: number;
  months: number;
  /** The month of the first instalment. */
  start: string;
  note?: string;
  date: string;
  status: 'open' | 'cancelled';
  req?: string;
  by?: string;
  /** The voucher that paid it out; missing until then. */
  disb?: string;
  disbDate?: string;
}

export interface HrRequestStep {
  act: string;
  by: string;
  name: string;
  at: string;
  note?: string;
}

export interface HrRequestData {
  lt?: string;
  from?: string;
  to?: string;
  days?: number;
  amount?: number;
  months?: number;
  kind?: string;
  lang?: string;
  subject?: string;
  note?: string;
}

export interface HrRequest {
  id: string;
  no: string;
  emp: string;
  type: string;
  created: string;
  /** The manager who decides first; empty: nobody does. */
  mgr?: string;
  status: 'mgr' | 'hr' | 'approved' | 'rejected' | 'cancelled' | 'done';
  steps: HrRequestStep[];
  data: HrRequestData;
  leave?: string;
  loan?: string;
}

/** A month's end-of-service provision. */
export interface EosRun {
  id: string;
  no: string;
  period: string;
  date: string;
  target: number;
  prev: number;
  amount: number;
  lines: { emp: string; amt: number }[];
  status: 'posted' | 'cancelled';
  /** The latest posted run before this one. */
  after?: string;
  /** None when the provision was already right. */
  je?: string;
}

export interface FinalSettlement {
  id: string;
  no: string;
  emp: string;
  /** The last working day. */
  date: string;
  reason: string;
  years: number;
  /** The wage behind the award. */
  wage: number;
  /** The end-of-service award. */
  eos: number;
  /** How much of the award the provision covered at posting. */
  covered?: number;
  leaveDays: number;
  leaveAmt: number;
  /** How many leaves the employee had at posting. No more can be recorded while the settlement stands. */
  leaves?: number;
  salDays: number;
  salAmt: number;
  add: number;
  ded: number;
  /** The advances deducted. */
  loans: LoanAllocation[];
  loanAmt: number;
  /** Negative when the employee owes the company. */
  net: number;
  note?: string;
  status: 'draft' | 'posted' | 'cancelled';
  at: string;
  je?: string;
  /** The employee's end date before posting, for a cancellation. */
  endBefore?: string;
}
