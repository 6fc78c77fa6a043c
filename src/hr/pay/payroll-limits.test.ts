/*
 * Runs payrolls, leave, advances and final settlements against a small company and checks the
 * amounts, the refusals and the texts about drafts. Each test starts with `open`, which fixes the
 * clock and adds two employees to the shared state `S`; the helpers then act on the first of them.
 * A common pattern is to prepare a draft, change something behind its back, see it reported or
 * refused, and then recalculate. With a basic pay of 6000, a day is worth 200, as months are paid
 * as 30 days.
 */
import { beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { setClock } from '../../kernel/clock.ts';
import { S } from '../../kernel/state.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { ctyApply } from '../../ledger/countries.ts';
import { postPayroll, preparePayroll } from '../../ledger/payroll/payroll.ts';
import { payrollOwed } from '../../ledger/payroll/payroll-run.ts';
import type { Employee } from '../../ledger/records.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { ledgerOf, openCompany, refusal, refusedAfter } from '../../ledger/testing/testing.ts';
import { saveDay } from '../attendance/attendance.ts';
import { wageFile } from '../compliance/wage-file.ts';
import { postSettlement, saveSettlement } from '../end-of-service/settlements.ts';
import { recordLeave } from '../leave/leaves.ts';
import { install as installAdvances, newLoan, payOutLoan } from './advances.ts';
import { addPayItem } from './pay-items.ts';
import { gapsText, undeductedText } from './payroll-gaps.ts';
import { install as installPayroll, recalcPayroll } from './payroll-link.ts';
import { daysOverpaid, unpaidIncluded } from './salary-days.rules.ts';

/** Months in which the deductions reach the pay, and payrolls that meet a final settlement. */

beforeAll(() => {
  installPayroll();
  installAdvances();
});

/**
 * Looks in `S` at each call instead of keeping the object, because `open` adds new employees for
 * each test. Salem has to stay first in the list.
 */
const person = (): Employee => S.employees[0] as Employee;

function open(country: string, basic: number, nat = 'IN'): void {
  // Noon in UTC keeps the date at 20 June in nearly every time zone, so the tests don't depend on
  // where they run. It is also the date in `leaving`.
  setClock(() => Date.parse('2026-06-20T12:00:00Z'));
  openCompany((d) => {
    ctyApply(d, country);
    const fields = { hire: '2024-01-01', active: true, nat };
    d.employees.push({ ...fields, id: 'e1', code: 'E-001', ar: 'سالم', en: 'Salem', basic });
    // Mona has a fixed pay and no social insurance, so her 1000 shows whether a problem with Salem
    // spills over to others.
    d.employees.push({ ...fields, id: 'e2', code: 'E-002', ar: 'منى', en: 'Mona', basic: 1000, gosi: false });
  });
}

const unpaidJune = () => recordLeave({ emp: 'e1', type: 'unpaid', from: '2026-06-01', to: '2026-06-30', note: '' });
const payAdvance = () => payOutLoan(newLoan(person(), 900, 3, '2026-06').id, '1102', '2026-06-01');
const leaving = { emp: 'e1', date: '2026-06-20', reason: 'end', salDays: 0, add: 0, ded: 0 };

test('a month without pay ends at zero in a currency of three decimals', () => {
  open('KW', 350.125);
  unpaidJune();
  expect(preparePayroll('2026-06').lines[0]).toMatchObject({ gross: 0, net: 0 });
});

// February has only 28 days, and 28 days at 200 would deduct 5600 and leave 400 for a month in
// which nothing was worked. The deduction has to be the full 6000.
test('a February without a paid day ends at zero, though months are paid as 30 days', () => {
  open('SA', 6000);
  recordLeave({ emp: 'e1', type: 'unpaid', from: '2026-01-15', to: '2026-02-28', note: '' });
  expect(preparePayroll('2026-02').lines[0]).toMatchObject({ lvDed: 6000, gross: 0 });
});

test('rounding several deductions down to the pay leaves none below zero', () => {
  open('SA', 0);
  S.payItems.push({ id: 'p', emp: 'e1', period: '2026-06', kind: 'ded', type: 'penalty', amount: 900 });
  recordLeave({ emp: 'e1', type: 'unpaid', from: '2026-06-10', to: '2026-06-19', note: '' });
  person().hire = '2026-06-08';
  // Steps of 0.37 give over a hundred salaries whose daily rates round differently. The late hire,
  // the ten days of leave and the penalty are deducted together, so their rounded amounts could
  // add up to slightly more than the pay.
  for (let basic = 100; basic < 140; basic += 0.37) {
    person().basic = basic;
    expect(preparePayroll('2026-06').lines[0]?.gross).toBeGreaterThanOrEqual(0);
    // Removes the draft, so that the next round prepares June from the new salary.
    S.payrolls.splice(0);
  }
});

// Salem's share of the insurance, 585 or 9.75% of 6000, has no pay to come from and goes to his
// current account as a debt. Only Mona's 1000 is then owed as salaries, and the July draft names
// the debt because it isn't deducted by itself.
test('an advance waits while there is no pay, and unpaid insurance is owed by the employee, not by the others', () => {
  open('SA', 6000, 'SA');
  payAdvance();
  unpaidJune();
  const run = preparePayroll('2026-06');
  expect([run.lines[0]?.ded, gapsText(run)]).toEqual([0, '']);
  postPayroll(run.id);
  expect(ledgerOf(run.je)).toContain('Dr Current account - Salem 585.00');
  expect(payrollOwed(run).salaries).toBe(1000);
  expect(undeductedText(preparePayroll('2026-07'))).toMatch(/^Employees owe on their current accounts: Salem .?585.00/);
  expect(wageFile(run).sheet.rows.map(({ cells }) => cells.at(-1))).toEqual([0, 1000, 1000]);
  expect(checkBooks(S)).toEqual([]);
});

// The draft goes stale in two ways: the advance is already repaid, and the 20 days of June are
// already paid. Posting is refused until the recalculation brings both to zero, and the closing
// balance of 0 shows that the advance was recovered just once.
test('an advance that the settlement has recovered is not deducted again by a payroll prepared before', () => {
  open('SA', 6000);
  payAdvance();
  const run = preparePayroll('2026-06');
  postSettlement(saveSettlement({ ...leaving, salDays: 20 }).id);
  expect(refusal(() => postPayroll(run.id))).toMatch('LN-00001 was repaid');
  expect(gapsText(run)).toMatch('Salary days of Salem are also paid in settlement');
  recalcPayroll(run.id);
  expect([gapsText(run), run.lines[0]?.gross]).toEqual(['', 0]);
  postPayroll(run.id);
  expect(bal(person().accs?.adv ?? '')).toBe(0);
});

describe('salary days are paid once', () => {
  beforeEach(() => open('SA', 6000));
  // `changes` comes last, so a test can override the 20 salary days or any other field. Saving and
  // posting happen in one call, so a refusal may come from either.
  const settle = (changes: object = {}) => postSettlement(saveSettlement({ ...leaving, salDays: 20, ...changes }).id);
  const pay = (period = '2026-06') => postPayroll(preparePayroll(period).id);

  // The 25 days reach back from 20 June: 20 fall in June and 5 in May. May then still pays 25
  // days, which is 5000, and June pays nothing.
  test('a payroll pays what a settlement leaves, also of the month before', () => {
    settle({ salDays: 25 });
    expect(['2026-05', '2026-06'].map((period) => preparePayroll(period).lines[0]?.gross)).toEqual([5000, 0]);
  });

  // The end date is set before the draft, which therefore covers 20 days. The settlement takes 5
  // of them, so the recalculated payroll pays 15 days, or 3000.
  test('a payroll prepared before the settlement is refused', () => {
    person().end = leaving.date;
    const run = preparePayroll('2026-06');
    settle({ salDays: 5 });
    expect(refusal(() => postPayroll(run.id))).toMatch('pays again');
    recalcPayroll(run.id);
    expect(postPayroll(run.id).lines[0]?.gross).toBe(3000);
    expect(checkBooks(S)).toEqual([]);
  });

  // The payroll covers up to 15 June and the settlement runs to the 20th, so 5 days or 1000
  // remain. `daysOverpaid` counts the paid days after the given date: all 15 after 31 May, 10
  // after 5 June and none after the 20th.
  test('a settlement pays only days that the posted payroll left', () => {
    person().end = '2026-06-15';
    pay();
    expect(refusal(() => settle({ salDays: 6 }))).toMatch('Salary days of that month that are still unpaid: 5');
    expect(settle({ salDays: 5 }).salAmt).toBe(1000);
    expect(['2026-05-31', '2026-06-05', '2026-06-20'].map((date) => daysOverpaid(S, person(), date))).toEqual([15, 10, 0]);
  });

  const penalty = (amount: number) => addPayItem({ emp: 'e1', period: '2026-06', kind: 'ded', type: 'penalty', amount });
  const absent = (days: readonly string[]) => {
    for (const day of days) saveDay('e1', `2026-06-${day}`, { st: 'A', in: '', out: '', ot: 0, note: '' });
  };
  // The 5th and 6th, the 12th and 13th are rest days.
  test.each<[string, () => unknown, overpaid: number]>([
    ['nothing', () => undefined, 20],
    ['absence since the last day', () => absent(['14', '15', '16', '17', '18']), 15],
    ['absence before and after it', () => absent(['08', '09', '14', '15']), 18],
    ['unpaid leave over it', () => recordLeave({ emp: 'e1', type: 'unpaid', from: '2026-06-09', to: '2026-06-30', note: '' }), 0],
    ['a part as penalty', () => penalty(3000), 20],
    ['all as penalty', () => penalty(9000), 0],
  ])('after a payroll that deducted %s, the days after the 10th are owed', (_, deduct, overpaid) => {
    // Of the 30 days paid, 20 come after the 10th. Absence after that date lowers the number, but
    // absence on the 8th and 9th doesn't. A penalty of 3000 leaves it at 20, as those days were
    // still earned, while one above the whole pay leaves nothing that was overpaid. Even then the
    // settlement may not pay a day again.
    deduct();
    pay();
    expect(daysOverpaid(S, person(), '2026-06-10')).toBe(overpaid);
    expect(refusal(() => settle({ salDays: 1 }))).toMatch('Salary days of that month that are still unpaid: 0');
  });

  // Ten days after the end date and 15 settled days take 5000 off, so 5 days or 1000 are left. The
  // penalty takes only that much, though 9000 was entered, and the days in the settlement stay
  // paid.
  test('a penalty above the pay leaves the days of a settlement to it', () => {
    penalty(9000);
    person().end = '2026-06-20';
    settle({ salDays: 15 });
    expect(pay().lines[0]).toMatchObject({ proDed: 5000, pen: 1000, gross: 0 });
    expect(checkBooks(S)).toEqual([]);
  });

  // Both the first and the last day count: 11 to 20 June makes 10 days.
  test('a settlement pays no days before the employment began', () => {
    person().hire = '2026-06-11';
    expect(refusal(() => settle({ salDays: 11 }))).toBe('More salary days than the days worked in Jun 2026 (10)');
    settle({ salDays: 10 });
    expect(checkBooks(S)).toEqual([]);
  });

  // The settlement and the payroll collide only over salary days, so a settlement with none
  // doesn't stand in the way of a payroll.
  test('two people cannot pay them at once', () => {
    expect(refusedAfter(settle, pay)).toEqual(['salary days']);
    expect(refusedAfter(() => settle({ salDays: 0 }), pay)).toEqual([]);
  });
});

// Mona has to go and Salem's insurance is switched off, or there would still be something to post
// for the month.
test('a payroll in which nobody earns anything says so', () => {
  open('SA', 6000);
  S.employees.pop();
  person().gosi = false;
  unpaidJune();
  expect(refusal(() => postPayroll(preparePayroll('2026-06').id))).toMatch('Nobody earns anything');
});

test('a draft says when somebody has left since, until it is calculated again', () => {
  open('SA', 6000);
  const run = preparePayroll('2026-06');
  person().end = '2026-06-20';
  expect(gapsText(run)).toMatch('pays Salem for the whole month');
  recalcPayroll(run.id);
  expect([gapsText(run), run.lines[0]?.gross]).toEqual(['', 4000]);
});

// The May draft stays silent because the last day lies in June. Posting the settlement doesn't
// alter the June draft by itself; the recalculation brings it down to 20 days or 4000.
test('a draft says that a leaver is paid the whole month while the final settlement is a draft', () => {
  open('SA', 6000);
  const draft = saveSettlement(leaving);
  const run = preparePayroll('2026-06');
  expect([gapsText(preparePayroll('2026-05')), gapsText(run)]).toEqual(['', expect.stringMatching(/pays Salem for .* post it/)]);
  postSettlement(draft.id);
  recalcPayroll(run.id);
  expect([gapsText(run), run.lines[0]?.gross]).toEqual(['', 4000]);
});

// The second item brings the deductions to 20500 against a pay of 6000, which leaves 14500. Before
// the recalculation the line still has a gross of 500, so nothing is named. The `.?` in the
// patterns allows for one character between the name and the amount.
test('a draft names what is left of deductions above the pay', () => {
  open('SA', 6000);
  const deduct = (amount: number) => addPayItem({ emp: 'e1', period: '2026-06', kind: 'ded', type: 'other', amount });
  deduct(5500);
  const run = preparePayroll('2026-06');
  deduct(15000);
  expect(undeductedText(run)).toBe('');
  recalcPayroll(run.id);
  expect(undeductedText(run)).toMatch(/: Salem .?14,500\.00/);
  // Absence comes first: it leaves less pay to deduct from.
  saveDay('e1', '2026-06-08', { st: 'A', in: '', out: '', ot: 0, note: '' });
  recalcPayroll(run.id);
  expect(undeductedText(run)).toMatch(/^Not deducted, as it is more than the month's pay: Salem .?14,700\.00/);
});

// The hour is worth 25, an eighth of the daily 200, even on a shift of twelve hours. On the 8th,
// 10.5 hours are missing, which would cost 262.50, so the deduction stops at one day. On the 9th,
// 6 hours cost 150.
test('who goes home soon after a long shift began loses one day', () => {
  open('SA', 6000);
  S.shifts.push({ id: 's', ar: 's', en: 's', start: '07:00', end: '19:00', days: [0, 1, 2, 3, 4, 5, 6] });
  person().shift = 's';
  saveDay('e1', '2026-06-08', { st: '', in: '07:00', out: '08:30', ot: 0, note: '' });
  saveDay('e1', '2026-06-09', { st: '', in: '07:00', out: '13:00', ot: 0, note: '' });
  expect(preparePayroll('2026-06').lines[0]?.lateDed).toBe(200 + 150);
});

// The absence on the 8th and the leave on the 10th lie within 20 days up to 20 June. Claiming 18
// days already leaves them out, and after posting the payroll has deducted them, so there is
// nothing more to report in either case.
test('the salary days of a settlement include absence and unpaid leave until they are left out or deducted', () => {
  open('SA', 6000);
  saveDay('e1', '2026-06-08', { st: 'A', in: '', out: '', ot: 0, note: '' });
  recordLeave({ emp: 'e1', type: 'unpaid', from: '2026-06-10', to: '2026-06-10', note: '' });
  const included = () => [20, 18, 0].map((salDays) => unpaidIncluded(S, person(), { date: '2026-06-20', salDays }, '2026-06-20'));
  expect(included()).toEqual([2, 0, 0]);
  postPayroll(preparePayroll('2026-06').id);
  expect(included()).toEqual([0, 0, 0]);
});

// Without any clock record, empty days may only mean that the file wasn't imported yet. Once the
// 2nd has a record, 1 June counts as absence, while the days after the 2nd still don't.
test('the salary days of a settlement include no absence on days whose clock file may be missing', () => {
  open('SA', 6000);
  Object.assign(S, { hrSet: { absentNoPunch: true } });
  const included = () => unpaidIncluded(S, person(), { date: '2026-06-20', salDays: 20 }, '2026-06-20');
  expect(included()).toBe(0);
  saveDay('e1', '2026-06-02', { st: '', in: '08:00', out: '17:00', ot: 0, note: '' });
  expect(included()).toBe(1);
});

// Only 18 to 20 June count as taken, which makes the 3 days; the rest of that leave and all of the
// August leave lie after the last day. The first settlement is removed before the second is saved,
// so that just the leave differs.
test('leave that was approved for after the last working day is paid out', () => {
  open('SA', 6000);
  const untaken = saveSettlement(leaving);
  S.settlements.splice(0);
  recordLeave({ emp: 'e1', type: 'annual', from: '2026-06-18', to: '2026-06-24', note: '' });
  recordLeave({ emp: 'e1', type: 'annual', from: '2026-08-01', to: '2026-08-10', note: '' });
  expect(saveSettlement(leaving).leaveDays).toBe(untaken.leaveDays - 3);
});
