/*
 * Checks what a payroll run says about changes that came after it was prepared, and which later
 * steps are refused because of them. The tests start from a company with one employee, prepare a
 * run, change pay items, advances, leave, attendance or salary, and compare the text of `gapsText`
 * or `undeductedText`. Several then recalculate the run and expect the text to be empty again.
 * Dates matter throughout: the tests on months that are over move the clock before they prepare or
 * post.
 */
import { beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { setClock } from '../../kernel/clock.ts';
import { GATE, S } from '../../kernel/state.ts';
import { audit } from '../../ledger/audit.ts';
import { ensureEmpAccounts } from '../../ledger/chart.ts';
import { ctyApply } from '../../ledger/countries.ts';
import { postVoucher } from '../../ledger/documents/vouchers.ts';
import { postPayroll, preparePayroll } from '../../ledger/payroll/payroll.ts';
import { setDeduction } from '../../ledger/payroll/payroll-run.ts';
import { postEntry } from '../../ledger/posting/posting.ts';
import type { Employee, PayLine, PayrollRun } from '../../ledger/records.ts';
import { openCompany, refusal, refusedAfter } from '../../ledger/testing/testing.ts';
import { saveDay } from '../attendance/attendance.ts';
import { cancelLeave, recordLeave } from '../leave/leaves.ts';
import { install as installAdvances, newLoan, payOutLoan } from './advances.ts';
import { addPayItem, deletePayItem, missedBy, piLocked } from './pay-items.ts';
import { gapsText, undeductedText } from './payroll-gaps.ts';
import { install, recalcPayroll } from './payroll-link.ts';

// Runs once, while the company is opened anew before each test.
beforeAll(() => {
  install();
  installAdvances();
});

beforeEach(() => {
  // A salary of 6000 makes a day's pay 6000 / 30 = 200, on which the expected gross amounts below
  // rest.
  openCompany((d) => {
    d.employees.push({ id: 'e1', code: 'E-001', ar: 'سالم', en: 'Salem', hire: '2021-01-01', basic: 6000, active: true });
  });
});

const bonus = (amount: number) => addPayItem({ emp: 'e1', period: '2026-07', kind: 'earn', type: 'bonus', amount });
/**
 * Reads the first run in the list, so a test with several payrolls passes its own run to
 * `gapsText` instead. The characters U+2066 and U+2069 are invisible marks of text direction;
 * without removing them, the plain strings expected below wouldn't match.
 */
const gaps = (): string => gapsText(S.payrolls[0]).replace(/[\u2066\u2069]/g, '');

test('a draft names the pay items and advances that came after it, until it is calculated again', () => {
  const first = bonus(100);
  const run = preparePayroll('2026-07');
  expect([gaps(), missedBy(first)]).toEqual(['', undefined]);

  const later = bonus(250);
  // 900 over 3 months from July makes an instalment of 300 due in this run.
  payOutLoan(newLoan(S.employees[0] as (typeof S.employees)[0], 900, 3, '2026-07').id, '1102', '2026-07-15');
  expect(gaps()).toBe('The payroll leaves out: Bonus 250.00 (Salem), instalment of advance LN-00001 (Salem).');
  expect(missedBy(later)).toBe(run);
  recalcPayroll(run.id);
  // The recalculated net is 6000 + 100 + 250 - 300 = 6050. It is read from the same `run` object,
  // so recalculating has to update the run in place.
  expect([gaps(), run.lines[0]?.net]).toEqual(['', 6050]);

  // A deduction that was lowered by hand is no gap; one that was taken out is.
  setDeduction(run.id, 'e1', 50);
  // `payrollGaps` looks for the advance among the line's loans and doesn't compare amounts: 50
  // instead of 300 still counts as deducted, 0 doesn't.
  expect(gaps()).toBe('');
  setDeduction(run.id, 'e1', 0);
  expect(gaps()).toContain('LN-00001');
  // The draft doesn't lock the item. Its id stays in the run's `items`, where `payrollGaps` finds
  // it without a pay item and counts it as deleted.
  deletePayItem(first.id);
  expect(gaps()).toContain('includes pay items that were deleted since');
});

test('a draft names advances without instalments until something is deducted', () => {
  const [person] = S.employees as [(typeof S.employees)[0]];
  // Starts in August, so `recoverable` passes over it in July and no instalment is missing.
  payOutLoan(newLoan(person, 900, 3, '2026-08').id, '1102', '2026-07-01');
  // Pays 500 straight to the employee's advance account, without a loan record. The note below
  // therefore names 500 and not the 900 of the advance above.
  postVoucher({ kind: 'pay', date: '2026-07-05', method: '1102', amount: 500, counterAcc: person.accs?.adv ?? '' });
  const run = preparePayroll('2026-07');
  // `undeductedText` is read as it is, without removing the direction marks, so the pattern allows
  // one character before the amount.
  expect([gaps(), undeductedText(run)]).toEqual(['', expect.stringMatching(/without instalments: Salem .?500.00/)]);
  setDeduction(run.id, 'e1', 500);
  expect(undeductedText(run)).toBe('');
});

test('a draft names advances that were paid on the account of all employees, until they are moved', () => {
  const [person] = S.employees as [(typeof S.employees)[0]];
  // The employee's own advance account, to which the entry below moves the money from the general
  // account 1107.
  const own = ensureEmpAccounts(S, person).adv ?? '';
  postVoucher({ kind: 'pay', date: '2026-07-05', method: '1102', amount: 500, counterAcc: '1107' });
  const run = preparePayroll('2026-07');
  expect(undeductedText(run)).toMatch(/^The general account 1107 .* holds advances of 500.00/);
  postEntry({
    date: '2026-07-06',
    lines: [
      { acc: own, dr: 500 },
      { acc: '1107', cr: 500 },
    ],
  });
  // The run wasn't recalculated: the note follows the ledger as it is now. Once the 500 stand on
  // Salem's account, they are named as an advance of his without instalments.
  expect(undeductedText(run)).toMatch(/^Advances without instalments: Salem/);
});

describe('a draft compares insurance, tax and project with those of today', () => {
  const prepare = (country: string, changes: Partial<Employee> = {}): PayrollRun => {
    // The country comes first, so that the run is prepared under its rules for insurance and tax.
    ctyApply(S, country);
    Object.assign(S.employees[0] as Employee, changes);
    return preparePayroll('2026-07');
  };

  // In each row, `before` is set ahead of preparing the run and `after` once it exists, so the
  // difference between them is what the draft has to notice.
  test.each<[string, country: string, before: Partial<Employee>, after: Partial<Employee>]>([
    ['nationality', 'SA', { nat: 'IN' }, { nat: 'SA' }],
    ['registration with social insurance', 'SA', { nat: 'SA' }, { gosi: false }],
    ['scheme of social insurance', 'SA', { nat: 'SA' }, { gosiNew: true }],
    ['exemption from tax', 'EG', { nat: 'EG' }, { itaxOff: true }],
    ['second tax exemption', 'JO', { nat: 'JO' }, { dependants: true }],
    ['project', 'SA', { dept: 'project', proj: 'P1' }, { proj: 'P2' }],
    ['cost centre', 'SA', {}, { cc: 'C1' }],
  ])('%s', (_, country, before, after) => {
    const run = prepare(country, before);
    expect(gaps()).toBe('');
    // Written straight to the record, without an audit entry: `changedSince` calculates the line
    // again and compares, and needs no log of edits.
    Object.assign(S.employees[0] as Employee, after);
    expect(gaps()).toMatch(/^Salary, insurance, tax, project, attendance or leave has changed .*: Salem\.$/);
    recalcPayroll(run.id);
    expect(gaps()).toBe('');
  });

  test('new insurance rates, pay items and deductions are no such change', () => {
    const { id, lines } = prepare('EG', { nat: 'EG' });
    // The changed rates no longer equal the text kept in `run.rates`, so `changedSince` skips the
    // comparison of insurance amounts.
    S.settings.gosi.saudiEe += 1;
    setDeduction(id, 'e1', 0);
    expect(gaps()).toBe('');
    // The bonus is named as an item but not as a change, because `AMOUNTS` leaves out `add` and
    // the tax is compared on the line's own gross.
    bonus(900);
    expect(gaps()).toBe('The payroll leaves out: Bonus 900.00 (Salem).');
    // Makes sure that tax was charged at all; with zero tax the test would say little about
    // comparing it.
    expect(lines[0]?.itax).toBeGreaterThan(0);
  });

  test('a draft of an earlier release has changed only in what it says', () => {
    const run = prepare('SA', { nat: 'IN', cc: 'C1' });
    // Without `rates` the insurance isn't compared, and the fields deleted below default to
    // today's values. The new nationality therefore goes unreported, although the first case of
    // the table above reports the same change.
    delete run.rates;
    for (const field of ['itax', 'proj', 'cc'] as const) delete (run.lines[0] as Partial<PayLine>)[field];
    (S.employees[0] as Employee).nat = 'SA';
    expect(gaps()).toBe('');
  });
});

const unpaid = (from: string, to: string) => recordLeave({ emp: 'e1', type: 'unpaid', from, to, note: '' });

test('a draft says what has changed in leave, attendance, salaries and staff, until it is calculated again', () => {
  const run = preparePayroll('2026-07');
  const changed = 'Salary, insurance, tax, project, attendance or leave has changed since the payroll was prepared: Salem.';
  // The changes add up, at 200 a day: three unpaid days leave 5400, an absence 5200, and
  // cancelling the leave gives back 600 for 5800. With housing of 3000 the wage is 9000 and a day
  // 300, so the one absence leaves 8700.
  const changes: [() => unknown, gross: number][] = [
    [() => unpaid('2026-07-01', '2026-07-03'), 5400],
    [() => saveDay('e1', '2026-07-06', { st: 'A', in: '', out: '', ot: 0, note: '' }), 5200],
    [() => cancelLeave(S.leaves[0]?.id ?? ''), 5800],
    [() => Object.assign(S.employees[0] as object, { housing: 3000 }), 8700],
  ];
  for (const [change, gross] of changes) {
    change();
    expect(gaps()).toBe(changed);
    // Clears the gap, so that the next round reports its own change and not this one.
    recalcPayroll(run.id);
    expect([gaps(), run.lines[0]?.gross]).toEqual(['', gross]);
  }
  // Added after the run was prepared, so no line exists for her and `payrollGaps` lists her as
  // missing.
  S.employees.push({ id: 'e2', code: 'E-002', ar: 'منى', en: 'Mona', hire: '2026-07-10', basic: 3000 });
  expect(gaps()).toBe('The payroll leaves out: the salary of Mona.');
});

test('a payroll of a month that is over names who has another salary since', () => {
  // Sets the clock before the audit entry, as `raisedSince` takes the day of the change from that
  // entry and finds it by the employee's code.
  const raise = (day: string, basic: number) => {
    setClock(() => Date.parse(`${day}T09:00:00Z`));
    Object.assign(S.employees[0] as object, { basic });
    audit('edit', 'employee', 'E-001');
  };
  postPayroll(preparePayroll('2026-06').id);
  // Falls within July, so it counts as July's own salary and not as a later change.
  raise('2026-07-20', 6500);
  // July has to be over, as `raisedSince` returns nothing for the current month or a later one.
  setClock(() => Date.parse('2026-08-03T09:00:00Z'));
  const run = preparePayroll('2026-07');
  expect(gaps()).toBe('');
  raise('2026-08-04', 7000);
  recalcPayroll(run.id);
  // The earlier salary is June's 6000 and not 6500: only runs that are no longer drafts are
  // compared, and 6500 stood in a draft alone.
  expect(gapsText(run).replace(/[\u2066\u2069]/g, '')).toBe(
    'Salary changed after the month, and the payroll pays the new one: Salem 7,000.00 (before 6,000.00).',
  );
  // Also changed after the month, but back to what June paid, so there is nothing to name.
  raise('2026-08-05', 6000);
  recalcPayroll(run.id);
  expect(gapsText(run)).toBe('');
});

test('salaries that are entered for each month are named once', () => {
  // July has no earlier payroll to compare with. August pays 6100 after 6000 and is named. For
  // September the two payrolls before already differ, 6100 and 6000, so the salary counts as
  // entered monthly and is left out.
  const named = ['07', '08', '09'].map((month, n) => {
    setClock(() => Date.parse(`2026-${String(n + 8).padStart(2, '0')}-02T09:00:00Z`));
    Object.assign(S.employees[0] as object, { other: 100 * n });
    const run = preparePayroll(`2026-${month}`);
    const text = gapsText(run);
    // Posting is needed for the next round, because drafts don't count as earlier payrolls.
    postPayroll(run.id);
    return text !== '';
  });
  expect(named).toEqual([false, true, false]);
});

test('a leave that a payroll deducts stands, also when two people are at it', () => {
  const deducted = unpaid('2026-07-01', '2026-07-03');
  const run = preparePayroll('2026-07');
  const cancel = () => cancelLeave(S.leaves[0]?.id ?? '');
  // Both orders are tried: whichever of cancelling and posting comes second is refused, for the
  // same reason.
  expect(refusedAfter(cancel, () => postPayroll(S.payrolls[0]?.id ?? ''))).toEqual(['deducted leave']);
  expect(refusedAfter(() => postPayroll(S.payrolls[0]?.id ?? ''), cancel)).toEqual(['deducted leave']);
  postPayroll(run.id);
  // Recorded after posting, so the run doesn't list it: it can be cancelled freely, while the
  // leave that the run deducted can't.
  const later = unpaid('2026-07-20', '2026-07-21');
  expect(GATE.msg).toMatch('already posted without deducting them');
  cancelLeave(later.id);
  expect(refusal(() => cancelLeave(deducted.id))).toMatch('Cancel the payroll first');

  const august = unpaid('2026-08-03', '2026-08-04');
  const next = preparePayroll('2026-08');
  // A draft doesn't hold the leave back. Cancelling goes through, and posting is refused instead,
  // since the run would deduct a leave that no longer stands.
  cancelLeave(august.id);
  expect(refusal(() => postPayroll(next.id))).toMatch(`Leave ${august.no} was cancelled since this payroll was prepared`);
});

test('leave that comes after the payroll says so where pay is missing or absence was deducted', () => {
  setClock(() => Date.parse('2026-07-25T09:00:00Z'));
  const absent = (day: string) => saveDay('e1', day, { st: 'A', in: '', out: '', ot: 0, note: '' });
  absent('2026-07-06');
  // June deducts absence through a pay item, July through the attendance of the 6th, and May not
  // at all. The cases below expect the note on absence for June and July alone.
  addPayItem({ emp: 'e1', period: '2026-06', kind: 'ded', type: 'absence', amount: 200 });
  for (const period of ['2026-05', '2026-06', '2026-07']) postPayroll(preparePayroll(period).id);
  const unpaidDays = 'posted without deducting them: add a deduction to the next one';
  const absence = (month: string) =>
    `The payroll of ${month} deducted absence: if these days are among it, settle only the difference in the next one`;
  // The notes depend on the type and the months: unpaid leave in a posted month lacks its
  // deduction, and days up to the clock's 25 July may already have been deducted as absence. A
  // leave across two months names both in one note, and August has no payroll yet.
  const cases: [type: string, from: string, to: string, notes: string[]][] = [
    ['sick', '2026-05-04', '2026-05-05', []],
    ['annual', '2026-05-10', '2026-05-11', []],
    ['unpaid', '2026-05-20', '2026-05-20', [unpaidDays]],
    ['sick', '2026-06-08', '2026-06-08', [absence('Jun 2026')]],
    ['sick', '2026-07-06', '2026-07-06', [absence('Jul 2026')]],
    ['unpaid', '2026-07-07', '2026-07-07', [unpaidDays, absence('Jul 2026')]],
    ['sick', '2026-06-30', '2026-07-02', [absence('Jun 2026, Jul 2026')]],
    // Nobody was absent on days that were still to come.
    ['annual', '2026-07-27', '2026-07-30', []],
    ['unpaid', '2026-07-31', '2026-07-31', [unpaidDays]],
    ['annual', '2026-08-02', '2026-08-03', []],
  ];
  for (const [type, from, to, notes] of cases) {
    // Emptied so that a message from the round before can't pass for this one.
    GATE.msg = '';
    recordLeave({ emp: 'e1', type, from, to, note: '' });
    // Drops the first sentence and keeps the notes after it. The expected notes contain no full
    // stop followed by a space, so each stays in one piece.
    const [, ...said] = GATE.msg.split('. ');
    // `from` stands on both sides only to show which case failed.
    expect([from, said]).toEqual([from, notes.map((note) => expect.stringContaining(note))]);
  }
});

test('an item that a posted payroll left out is shown as such, and posting says so', () => {
  const paid = bonus(100);
  const run = preparePayroll('2026-07');
  // Still accepted because the run is a draft; once it is posted, `addPayItem` refuses items for
  // an employee who has a line in it.
  const missed = bonus(250);
  postPayroll(run.id);
  expect(GATE.msg).toContain('Payroll posted. The payroll leaves out: Bonus');
  // The two answers exclude each other: the paid item is locked and not missed, the late one is
  // missed by the posted run and stays free to delete.
  expect([paid, missed].map((item) => [piLocked(item), missedBy(item)])).toEqual([
    [true, undefined],
    [false, run],
  ]);
  expect(refusal(() => deletePayItem(paid.id))).toBe('The item is in a posted payroll');
  deletePayItem(missed.id);
  expect(S.payItems).toEqual([paid]);
});
