import { atomic, keep } from '../../kernel/atomic.ts';
import { operation, optional } from '../../kernel/operation.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { completed } from '../../kernel/steps.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { audit } from '../audit.ts';
import { balMap, signed } from '../balances/balances.ts';
import { ensureEmpAccounts } from '../chart.ts';
import { CC } from '../countries.ts';
import { daysBetween, isMonth, monLabel, monthEnd, todayISO, ymOf } from '../dates.ts';
import { employee, openBooks, payrollRun } from '../lookups.ts';
import { fmt, halfUnit, r2, sum } from '../money.ts';
import { nextNo } from '../numbers.ts';
import { paidOf } from '../posting/dues.ts';
import { advanceAccount, payrollLines } from '../posting/payroll-entry.ts';
import { checkDate, postEntry, reverseEntry } from '../posting/posting.ts';
import type { CompanyData, Employee, LoanAllocation, PayAdjustments, PayLine, PayrollRun } from '../records.ts';
import { payTax } from './income-tax.ts';
import { insuredWage, newSchemePoints } from './social-insurance.ts';

/** What to include in the month's adjustments, and the day up to which attendance is read. */
export interface AdjustmentFlags {
  att?: boolean;
  leave?: boolean;
  var?: boolean;
  today?: string;
}

/** Adjustments for attendance, leave and pay items. Provided by human resources; without it, only the contract counts. */
export const payAdj = optional<[d: CompanyData, e: Employee, ym: string, flags: AdjustmentFlags], PayAdjustments>('payAdj');
/** What is left of everybody's advances, by their ids. */
export const loansLeft = optional<[d: CompanyData], ReadonlyMap<string, number>>('loansLeft');
/** The instalments of an employee's advances that fall due in a month. For many employees, pass what is left. */
export const loansDue = optional<[d: CompanyData, emp: string, ym: string, left?: ReadonlyMap<string, number>], LoanAllocation[]>(
  'loansDue',
);
/** Spreads a deduction over an employee's advances, see `loansDue`. Undefined when no module provides advances. */
export const allocLoans = optional<
  [d: CompanyData, emp: string, ym: string, ded: number, left?: ReadonlyMap<string, number>],
  LoanAllocation[]
>('allocLoans');

export const empActiveIn = (e: Employee, ym: string): boolean =>
  e.active !== false && (!e.hire || e.hire <= monthEnd(ym)) && (!e.end || e.end >= `${ym}-01`);

export const gosiNewAdd = (e: Employee, ym?: string): number =>
  e.gosiNew && CC() === 'SA' ? newSchemePoints(ym ?? ymOf(todayISO())) : 0;

/** The employee's and the employer's share of a month's social insurance, by the pay in the contract. */
function insurance(e: Employee, gross: number, ym?: string): { gosiEe: number; gosiEr: number } {
  const g = S.settings.gosi;
  const basic = e.basic || 0;
  const wage = g.base === 'gross' ? gross : g.base === 'basic' ? basic : basic + (e.housing || 0);
  const base = insuredWage(wage, g);
  const share = (rate: number | undefined): number => (e.gosi === false ? 0 : r2((base * (rate || 0)) / 100));
  if (e.nat === CC()) {
    const step = gosiNewAdd(e, ym);
    return { gosiEe: share(g.saudiEe + step), gosiEr: share(g.saudiEr + step) };
  }
  let gosiEr = share(g.otherEr);
  const { saving } = g;
  // The savings scheme includes expatriates who are not insured.
  if (CC() === 'OM' && saving?.on && (!saving.from || !ym || ym >= ymOf(saving.from)))
    gosiEr = r2(gosiEr + (basic * (saving.rate || 9)) / 100);
  if (CC() === 'BH' && g.bhEos && e.gosi !== false) {
    const years = e.hire ? daysBetween(e.hire, ym ? monthEnd(ym) : todayISO()) / 365 : 0;
    gosiEr = r2(gosiEr + (base * (years < 3 ? 4.2 : 8.4)) / 100);
  }
  return { gosiEe: share(g.otherEe), gosiEr };
}

/** Limits instalments to the pay. The rest stays open on the advance. */
function withinPay(due: readonly LoanAllocation[], pay: number): LoanAllocation[] {
  let left = pay;
  return due.flatMap((loan) => {
    const amt = r2(Math.min(loan.amt, left));
    if (!(amt > 0)) return [];
    left = r2(left - amt);
    return { ...loan, amt };
  });
}

const ADDED = ['ot', 'add'] as const;
const DEDUCTED = ['proDed', 'absDed', 'lateDed', 'lvDed', 'pen'] as const;

/** The net pay of a line. */
export const netPay = (line: PayLine): number => r2(line.gross - line.gosiEe - line.ded - (line.itax || 0));

type PayInput = [e: Employee, ded?: number | null, ym?: string, left?: ReadonlyMap<string, number>];

/**
 * The pay of an employee for a month; without a month, the pay by contract. Pass `null` as deduction to take
 * the instalments that are due, for many employees with what is left of all advances.
 */
export const calcPayLine = operation('calcPayLine', (...[e, ded, ym, left]: PayInput): PayLine => {
  const [basic, housing, transport, other] = [e.basic || 0, e.housing || 0, e.transport || 0, e.other || 0];
  const gross = r2(basic + housing + transport + other);
  const line: PayLine = {
    emp: e.id,
    basic,
    housing,
    transport,
    other,
    gross,
    ...insurance(e, gross, ym),
    ded: r2(ded || 0),
    itax: 0,
    net: 0,
    dept: e.dept ?? '',
    proj: (e.dept === 'project' && e.proj) || '',
    cc: e.cc || '',
  };
  const adjusted = ym && payAdj(S, e, ym, { att: true, leave: true, var: true, today: todayISO() });
  if (adjusted) {
    for (const part of [...ADDED, ...DEDUCTED]) if (adjusted[part]) line[part] = adjusted[part];
    line.gross = r2(gross + sum(ADDED, (part) => line[part]) - sum(DEDUCTED, (part) => line[part]));
  }
  line.itax = payTax(e, line.gross, line.gosiEe);
  const due = adjusted && ded === null && loansDue(S, e.id, ym, left);
  const loans = due ? withinPay(due, netPay(line)) : [];
  if (loans.length) Object.assign(line, { loans, ded: sum(loans, (loan) => loan.amt) });
  line.net = netPay(line);
  return line;
});

/** The lines of a month: everybody employed in it, with the instalments due. It can be interrupted after each employee. */
export function* payLines(ym: string): Generator<void, PayLine[]> {
  const left = loansLeft(S);
  const lines: PayLine[] = [];
  for (const e of S.employees) {
    if (!empActiveIn(e, ym)) continue;
    yield;
    lines.push(calcPayLine(e, null, ym, left));
  }
  return lines;
}

function checkPeriod(ym: string): void {
  if (!isMonth(ym)) fail('اختر الشهر', 'Choose the month');
  if (S.payrolls.some((run) => run.period === ym && run.status !== 'cancelled'))
    fail('يوجد مسير لهذا الشهر', 'A payroll already exists for this month');
}

/** Makes the draft of a month. Calculates its lines, unless they are known. */
export const preparePayroll = operation('preparePayroll', (ym: string, known?: PayLine[]): PayrollRun => {
  checkPeriod(ym);
  const lines = known ?? completed(payLines(ym));
  if (!lines.length) fail('لا يوجد موظفون نشطون في هذا الشهر', 'No active employees in this month');
  const run: PayrollRun = { id: uid(), no: '', period: ym, date: monthEnd(ym), lines, status: 'draft' };
  keep(S.payrolls).push(run);
  audit('create', 'payroll draft', ym);
  return run;
});

/** Like `preparePayroll`, in steps: thousands of employees take a moment. */
export function* preparingPayroll(ym: string): Generator<void, PayrollRun> {
  checkPeriod(ym);
  return preparePayroll(ym, yield* payLines(ym));
}

const TOTALS = [
  'basic',
  'housing',
  'transport',
  'other',
  ...ADDED,
  ...DEDUCTED,
  'gross',
  'gosiEe',
  'gosiEr',
  'ded',
  'itax',
  'net',
] as const;

export const payrollTotals = (run: Pick<PayrollRun, 'lines'>): Record<(typeof TOTALS)[number], number> =>
  Object.fromEntries(TOTALS.map((part) => [part, sum(run.lines, (line) => line[part])])) as Record<
    (typeof TOTALS)[number],
    number
  >;

export const staffOf = ({ lines }: Pick<PayrollRun, 'lines'>): number => sum(lines, ({ people = 1 }) => people);

/** Refuses to deduct more than the advance accounts hold. */
function checkDeductions({ lines }: Readonly<PayrollRun>): void {
  const balances = balMap();
  const deducted = new Map<string, number>();
  for (const { emp, ded } of lines) {
    if (!ded) continue;
    const account = advanceAccount(emp, openBooks);
    const total = r2((deducted.get(account) ?? 0) + ded);
    deducted.set(account, total);
    const held = signed(account, balances.get(account));
    if (total <= held + halfUnit()) continue;
    const name = nm(employee(emp));
    fail(
      `الاستقطاع من راتب ${name} أكبر من رصيد حساب السلفة (${fmt(Math.max(0, held))}). عدّله أو أعد احتساب المسير`,
      `The deduction from the pay of ${name} is more than the advance account holds (${fmt(Math.max(0, held))}). Change it or recalculate the payroll`,
    );
  }
}

/** Refuses a draft that can't be posted. */
export function checkPayroll(run: Readonly<PayrollRun>): void {
  if (run.lines.every(({ gross, gosiEe, gosiEr, ded }) => !gross && !gosiEe && !gosiEr && !ded))
    fail(
      'لا يستحق أحد راتباً في هذا المسير، فلا يوجد ما يُرحّل. احذف المسودة',
      'Nobody earns anything in this payroll, so there is nothing to post. Delete the draft',
    );
  checkDeductions(run);
  checkDate(run.date);
}

export const postPayroll = operation('postPayroll', (id: string): PayrollRun => {
  const run = payrollRun(id);
  if (run?.status !== 'draft') fail('المسير ليس مسودة', 'Payroll is not a draft');
  checkPayroll(run);
  const left = loansLeft(S);
  return atomic(() => {
    for (const line of run.lines) {
      const loans = allocLoans(S, line.emp, run.period, line.ded, left);
      if (loans) keep(line).loans = loans;
      const owing = line.net < 0 && S.employees.find(({ id }) => id === line.emp);
      if (owing) ensureEmpAccounts(S, owing);
    }
    const no = nextNo('pr');
    const memo = L('مسير رواتب ', 'Payroll ') + monLabel(run.period, true);
    const je = postEntry({ date: run.date, memo, ref: no, src: { t: 'payroll', id }, lines: payrollLines(run, openBooks) }).id;
    Object.assign(keep(run), { no, je, status: 'posted' });
    audit('post', 'payroll', no);
    return run;
  });
});

export const deletePayroll = operation('deletePayroll', (id: string): void => {
  const run = payrollRun(id);
  if (run?.pending) fail('المسير بانتظار الاعتماد', 'Payroll is awaiting approval');
  if (run?.status !== 'draft') fail('يمكن حذف المسودات فقط', 'Only drafts can be deleted');
  keep(S.payrolls).splice(S.payrolls.indexOf(run), 1);
});

export const cancelPayroll = operation('cancelPayroll', (id: string): void => {
  const run = payrollRun(id);
  if (run?.status !== 'posted') fail('المسير غير مرحّل', 'Payroll is not posted');
  if (paidOf('payroll', id) || paidOf('gosiFor', id))
    fail(
      'لا يمكن إلغاء مسير عليه مدفوعات. ألغِ سند الصرف أولاً',
      'Cannot cancel a payroll with payments. Cancel the payment voucher first',
    );
  if (run.je) reverseEntry(run.je, run.date, L('إلغاء ', 'Cancel ') + run.no);
  keep(run).status = 'cancelled';
  audit('cancel', 'payroll', run.no);
});
