import { monthEnd } from '../../ledger/dates.ts';
import { groupedBy } from '../../ledger/groups.ts';
import { countUp } from '../../ledger/numbers.ts';
import type { CompanyData, Employee, LoanAllocation, PayAdjustments, PayLine, PayrollRun } from '../../ledger/records.ts';
import { type AttendanceSummary, attDays, attSum } from '../attendance/attendance.rules.ts';
import { emp, isDate, number, roundHours, set, toMoney, wage } from '../basics.rules.ts';
import { leavesWithoutPay } from '../leave/leave.rules.ts';
import type { HrRequest, Loan, PayItem } from '../records.rules.ts';
import { own } from '../tables.rules.ts';
import { settingsOn } from '../working-hours.rules.ts';
import { daysEmployed, daysForPayroll } from './salary-days.rules.ts';

/** What a month's attendance, leave and pay items change in the pay, and what payrolls recover of advances. */

export interface AdjustmentFlags {
  att?: boolean;
  leave?: boolean;
  var?: boolean;
  /** Unrecorded working days before it may count as absent. */
  today?: string;
}

export interface MonthlyPay extends PayAdjustments {
  /** `rest` is what pay items would deduct above the month's pay. */
  info: { worked: number; att?: AttendanceSummary; unpaid?: number; sick?: number; rest?: number };
}

const LIMITED = ['absDed', 'lateDed', 'lvDed', 'pen'] as const;
const DEDUCTIONS = ['proDed', ...LIMITED] as const;

const itemsBy = groupedBy(({ emp }: PayItem) => [emp]);
const loansBy = groupedBy(({ emp }: Loan) => [emp]);

/** A month is paid as 30 days, whatever its length. */
export function payAdj(d: CompanyData, employee: Employee, period: string, flags: AdjustmentFlags): MonthlyPay {
  const settings = set(d);
  const gross = wage(employee);
  const dayPay = gross / 30;
  const [first, last] = [`${period}-01`, monthEnd(period)];
  const from = employee.hire && employee.hire > first ? employee.hire : first;
  const to = employee.end && employee.end < last ? employee.end : last;
  const worked = daysEmployed(employee, period);
  const money = (amount: number): number => toMoney(d, amount);
  const pay: MonthlyPay = { ot: 0, add: 0, proDed: 0, absDed: 0, lateDed: 0, lvDed: 0, pen: 0, info: { worked } };

  const payable = daysForPayroll(d, employee, period);
  if (payable < 30) pay.proDed = money(gross - dayPay * payable);
  if (flags.att) {
    const days = attDays(d, employee, period, flags.today);
    const month = attSum(d, employee, period, flags.today, days);
    // An hour is a part of its day, whose length may change within the month.
    let [lost, overtime] = [0, 0];
    for (const [date, day] of days) {
      if (day.st !== 'P' || !(day.late || day.early || day.ot)) continue;
      const hours = number(settingsOn(d, date).hours) || 8;
      // A shift may be longer than the standard hours.
      lost += Math.min(1, (day.late + day.early) / 60 / hours);
      overtime += day.ot / hours;
    }
    pay.absDed = money(month.absent * dayPay);
    pay.lateDed = money(lost * dayPay);
    pay.ot = money(overtime * (dayPay + (number(employee.basic) / 30) * ((number(settings.otRate) || 1.5) - 1)));
    pay.info.att = month;
  }
  if (flags.leave) {
    const leaves = leavesWithoutPay(d, employee.id, from, to);
    const sick = leaves.reduce((total, { leave, days }) => total + (leave.type === 'sick' ? days : 0), 0);
    const unpaid = leaves.reduce((total, { leave, days }) => total + (leave.type === 'sick' ? 0 : days), 0);
    // Whoever has no paid day in February gets no pay for the 29th and 30th either.
    pay.lvDed = money((unpaid + sick < worked ? unpaid + sick : payable) * dayPay);
    Object.assign(pay.info, { unpaid, sick: roundHours(sick) });
  }
  if (flags.var) {
    const items = itemsBy(d.payItems ?? [], employee.id).filter((item) => item.period === period);
    const totalOf = (kind: PayItem['kind']): number =>
      money(items.reduce((total, item) => total + (item.kind === kind ? item.amount : 0), 0));
    pay.pen = totalOf('ded');
    pay.add = totalOf('earn');
  }

  // Deductions never take more than the month's pay. Days that aren't paid here stay as they are: `daysPaid` counts the others.
  const cut = money(LIMITED.reduce((total, name) => total + pay[name], 0));
  const room = money(gross + pay.ot + pay.add - pay.proDed);
  if (cut > room) {
    pay.info.rest = money(Math.min(pay.pen, cut - room));
    for (const name of LIMITED) pay[name] = money((pay[name] * room) / cut);
  }
  const { basic, housing, transport, other } = employee;
  const earned = [basic, housing, transport, other, pay.ot, pay.add].reduce<number>((total, part) => total + number(part), 0);
  const excess = money(DEDUCTIONS.reduce((total, name) => total + pay[name], 0) - earned);
  if (excess > 0) {
    // Left by rounding: taken off the largest deduction, or the pay would be below zero.
    const largest = DEDUCTIONS.reduce((a, b) => (pay[b] > pay[a] ? b : a));
    pay[largest] = money(pay[largest] - excess);
  }
  return pay;
}

/** What posted payrolls and settlements have recovered, by advance. */
function loansRecovered(d: CompanyData): Map<string, number> {
  const totals = new Map<string, number>();
  const count = ({ loans }: { loans?: readonly LoanAllocation[] }): void => {
    for (const { id, amt } of loans ?? []) totals.set(id, (totals.get(id) ?? 0) + amt);
  };
  for (const { status, lines } of d.payrolls ?? []) if (status === 'posted') lines.forEach(count);
  for (const settlement of d.settlements ?? []) if (settlement.status === 'posted') count(settlement);
  return totals;
}

const isPaidOut = ({ disb, status }: Loan): boolean => !!disb && status !== 'cancelled';

/** The balances of the advance accounts of those who were paid these advances, by employee. */
function advancesHeld(d: CompanyData, loans: readonly Loan[]): Map<string, number> {
  const people = new Set(loans.filter(isPaidOut).map(({ emp }) => emp));
  const owners = new Map((d.employees ?? []).flatMap(({ id, accs }) => (accs?.adv && people.has(id) ? [[accs.adv, id]] : [])));
  const held = new Map([...owners.values()].map((id) => [id, 0]));
  for (const { status, lines } of owners.size ? d.entries : [])
    for (const { acc, dr, cr } of status === 'posted' ? lines : []) {
      const owner = owners.get(acc);
      if (owner) held.set(owner, (held.get(owner) ?? 0) + dr - cr);
    }
  return held;
}

/**
 * What is left of everybody's advances, or of one employee's, by their ids: together never more than the employee's
 * account holds. What was repaid without a payroll or settlement, such as in cash, counts towards the oldest ones.
 */
export function loansLeft(d: CompanyData, employeeId?: string): Map<string, number> {
  const loans = employeeId ? loansBy(d.loans ?? [], employeeId) : (d.loans ?? []);
  const recovered = loansRecovered(d);
  const held = advancesHeld(d, loans);
  const left = new Map<string, number>();
  for (const loan of loans.toReversed()) {
    const open = number(loan.amount) - (recovered.get(loan.id) ?? 0);
    const balance = isPaidOut(loan) ? held.get(loan.emp) : undefined;
    const amount = toMoney(d, Math.max(0, Math.min(open, balance ?? open)));
    if (balance !== undefined) held.set(loan.emp, balance - amount);
    left.set(loan.id, amount);
  }
  return left;
}

/** The employee's advances that payrolls of the month may recover, with what is left of each. */
function recoverable(
  d: CompanyData,
  employeeId: string,
  period: string,
  known?: ReadonlyMap<string, number>,
): (readonly [loan: Loan, left: number])[] {
  const due = loansBy(d.loans ?? [], employeeId).filter((loan) => isPaidOut(loan) && loan.start <= period);
  if (!due.length) return [];
  const left = known ?? loansLeft(d, employeeId);
  return due.map((loan) => [loan, left.get(loan.id) ?? 0]);
}

/** The most by which rounding an instalment changes it. */
const ROUNDING = 0.005;

/** The next instalment of an advance. The last one includes what rounding the others has left. */
function instalment(d: CompanyData, loan: Loan, left: number): number {
  const months = number(loan.months) || 1;
  const share = loan.amount / months;
  return left - share <= ROUNDING * months ? left : toMoney(d, share);
}

/** The instalments due in a month. For many employees, call `loansLeft` once and pass the result. */
export const loansDue = (
  d: CompanyData,
  employeeId: string,
  period: string,
  left?: ReadonlyMap<string, number>,
): LoanAllocation[] =>
  recoverable(d, employeeId, period, left)
    .map(([loan, left]) => ({ id: loan.id, amt: instalment(d, loan, left) }))
    .filter(({ amt }) => amt > 0);

/** Spreads a deduction over the employee's advances, one after the other. For many employees, see `loansDue`. */
export function allocLoans(
  d: CompanyData,
  employeeId: string,
  period: string,
  amount: number,
  left?: ReadonlyMap<string, number>,
): LoanAllocation[] {
  let rest = toMoney(d, amount);
  return recoverable(d, employeeId, period, left).flatMap(([{ id }, left]) => {
    const amt = toMoney(d, Math.min(rest, left));
    if (!(amt > 0)) return [];
    rest = toMoney(d, rest - amt);
    return { id, amt };
  });
}

/** The next free number of a record that the rules write; advances the counter in the document. */
export function nextNo(d: CompanyData, key: string, prefix = `${key.toUpperCase()}-`): string {
  d.seq ??= {};
  const lists: readonly (readonly { no: string }[] | undefined)[] = [d.hrReqs, d.leaves, d.loans, d.settlements, d.eosRuns];
  const taken = new Set(lists.flatMap((list) => (list ?? []).map(({ no }) => no)));
  let no: string;
  do {
    const count = countUp(d.seq[key]);
    d.seq[key] = count;
    no = (own(d.settings.prefixes, key) ?? prefix) + String(count).padStart(5, '0');
  } while (taken.has(no));
  return no;
}

export interface ExpiryAlert {
  /** A key of `DOCS`. */
  k: string;
  no: string;
  exp: string;
  id: string;
}

/** The documents of an employee that expire. */
export function expiries(employee: Employee): ExpiryAlert[] {
  const { idNo, idExpiry, passportNo, passportExpiry, contractType, contractEnd, probationEnd, docs } = employee;
  const dated = [
    { k: 'id', no: idNo, exp: idExpiry },
    { k: 'passport', no: passportNo, exp: passportExpiry },
    { k: 'contract', exp: contractType === 'limited' ? contractEnd : '' },
    { k: 'probation', exp: probationEnd },
    ...(docs ?? []).map(({ id, type, no, expiry }) => ({ k: type || 'other', no, exp: expiry, id })),
  ];
  return dated.flatMap((document) =>
    isDate(document.exp) ? { id: document.k, ...document, no: document.no ?? '', exp: document.exp } : [],
  );
}

/** A request with the name and number of its employee. */
export function reqView(d: CompanyData, request: HrRequest) {
  const employee = emp(d, request.emp);
  const ar = employee?.ar ?? '';
  return { ...request, empName: { ar, en: employee?.en || ar }, empCode: employee?.code ?? '' };
}

const SLIP = [
  ...['basic', 'housing', 'transport', 'other', 'ot', 'add', 'proDed', 'absDed', 'lateDed'],
  ...['lvDed', 'pen', 'gross', 'gosiEe', 'itax', 'ded', 'net'],
] as (keyof PayLine)[];

export type Payslip = Pick<PayrollRun, 'id' | 'no' | 'period' | 'date'> & Partial<PayLine>;

/** A posted payroll line as the employee sees it. */
export function slip({ id, no, period, date }: PayrollRun, line: PayLine): Payslip {
  const present = SLIP.filter((name) => line[name] !== undefined && line[name] !== null && (line[name] as unknown) !== '');
  return { id, no, period, date, ...Object.fromEntries(present.map((name) => [name, line[name]])) };
}
