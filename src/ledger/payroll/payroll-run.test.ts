/*
 * Follows a payroll run from its draft to its payment: deductions, the amounts still owed, and the
 * month proposed next. The tests start from a company with one employee and post actual vouchers,
 * because account balances cap what a run owes. The expected months hold only while `todayISO()`
 * falls in July 2026.
 */
import { beforeEach, expect, test } from 'vitest';
import { postVoucher } from '../documents/vouchers.ts';
import { openCompany, refusal } from '../testing/testing.ts';
import { postPayroll, preparePayroll } from './payroll.ts';
import { nextPayrollMonth, payrollOwed, setDeduction } from './payroll-run.ts';

beforeEach(() => {
  openCompany((d) => {
    d.employees.push({ id: 'e1', code: 'E-001', ar: 'سالم', en: 'Salem', nat: 'SA', basic: 900, active: true });
  });
});

test('a deduction lowers the pay of a draft, and stays out of a run that is sent or posted', () => {
  const run = preparePayroll('2026-07');
  const before = run.lines[0]?.net ?? 0;
  expect(setDeduction(run.id, 'e1', 50.005)).toMatchObject({ ded: 50.01, net: before - 50.01 });
  expect(refusal(() => setDeduction(run.id, 'e1', -50))).toBe('A deduction cannot be negative');
  // The status is still draft, so `pending` alone closes the run; a deduction of 0 would otherwise
  // be accepted.
  run.pending = 'r1';
  expect(refusal(() => setDeduction(run.id, 'e1', 0))).toBe('Payroll is not a draft');
});

test('a posted run is owed until it is paid, and the next month waits for its run', () => {
  const run = preparePayroll('2026-07');
  expect([nextPayrollMonth(), payrollOwed(run).salaries]).toEqual(['2026-08', 0]);
  postPayroll(run.id);
  const { salaries, insurance } = payrollOwed(run);
  expect([salaries > 0, insurance > 0]).toEqual([true, true]);
  postVoucher({ kind: 'pay', date: '2026-07-31', method: '1102', amount: 100, counterAcc: '2104', payroll: run.id });
  expect(payrollOwed(run)).toEqual({ salaries: salaries - 100, insurance, tax: 0 });
  // A payment from a bank statement isn't linked to the run.
  postVoucher({ kind: 'pay', date: '2026-07-31', method: '1102', amount: salaries - 150, counterAcc: '2104' });
  // By its links the run would still owe salaries - 100, but the account holds only (salaries -
  // 100) - (salaries - 150) = 50, and the smaller amount counts.
  expect(payrollOwed(run)).toEqual({ salaries: 50, insurance, tax: 0 });
});

// June is proposed only when it has no run but May has one. That check comes before the search
// from July onwards.
test.each<[string, runs: string[], proposed: string]>([
  ['the month before, which was left out', ['2026-05'], '2026-06'],
  ['this month, when the one before is done', ['2026-05', '2026-06'], '2026-07'],
  ['this month in a new company', [], '2026-07'],
  ['the month before, though this one is done', ['2026-05', '2026-07'], '2026-06'],
])('the payroll to prepare next is %s', (_, runs, proposed) => {
  for (const month of runs) preparePayroll(month);
  expect(nextPayrollMonth()).toBe(proposed);
});
