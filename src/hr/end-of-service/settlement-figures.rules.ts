import { addDays } from '../../ledger/dates.ts';
import { r2, sum } from '../../ledger/money.ts';
import type { CompanyData, Employee } from '../../ledger/records.ts';
import { hcSum, roundHours, wage } from '../basics.rules.ts';
import { balance, leaveDays, leavesOf } from '../leave/leave.rules.ts';
import { loansLeft } from '../pay/pay.rules.ts';
import type { FinalSettlement } from '../records.rules.ts';
import { eosb } from './end-of-service.rules.ts';

/** What is entered for a final settlement. */
export interface SettlementInput {
  emp: string;
  date: string;
  reason: string;
  /** Days worked and not yet paid. */
  salDays: number;
  add: number;
  ded: number;
}

/** The advances that the employee still owes. */
export function advancesOwed(d: CompanyData, employeeId: string): FinalSettlement['loans'] {
  const left = loansLeft(d, employeeId);
  return (d.loans ?? [])
    .filter(({ emp, disb, status }) => emp === employeeId && disb && status !== 'cancelled')
    .map(({ id }) => ({ id, amt: left.get(id) ?? 0 }))
    .filter(({ amt }) => amt > 0);
}

/** Days of approved annual leave after the last working day. The balance counts them as taken. */
const leaveAfter = (d: CompanyData, employee: Employee, date: string): number =>
  hcSum(leavesOf(d, employee.id, 'annual'), ({ from, to, days }) =>
    from > date ? days : leaveDays(d, addDays(date, 1), to, 'annual', employee),
  );

/** What an employee gets at the end: the award, untaken leave and unpaid days, less what they owe. */
export function settlementFigures(d: CompanyData, employee: Employee, input: SettlementInput) {
  const { date, reason } = input;
  const award = eosb(d, employee, date, reason);
  const dayPay = wage(employee) / 30;
  const untaken = Math.max(0, balance(d, employee, date).available + leaveAfter(d, employee, date));
  const salDays = Math.max(0, Math.round(input.salDays));
  const loans = advancesOwed(d, employee.id);
  const figures = {
    emp: employee.id,
    date,
    reason,
    years: award.years,
    wage: award.wage,
    eos: award.amount,
    leaveDays: roundHours(untaken),
    leaveAmt: r2(untaken * dayPay),
    salDays,
    salAmt: r2(salDays * dayPay),
    add: r2(input.add),
    ded: r2(input.ded),
    loans,
    loanAmt: sum(loans, ({ amt }) => amt),
  };
  const { eos, leaveAmt, salAmt, add, ded, loanAmt } = figures;
  return { ...figures, net: r2(eos + leaveAmt + salAmt + add - ded - loanAmt), factor: award.factor };
}
