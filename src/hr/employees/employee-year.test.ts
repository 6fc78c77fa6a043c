/*
 * Runs one employee through the books, from monthly pay, leave, advances and provisions to the
 * final settlement, and compares entries, balances and refusals with worked amounts. Tests start
 * from a company made by open, set the clock where the date matters, and then call the real
 * posting functions in the order a user would. They all work on the shared S, so the helpers look
 * up the employee and the balances anew at each call. Many end with expectSoundBooks, which checks
 * the ledger as a whole.
 */
import { beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { setClock } from '../../kernel/clock.ts';
import { GATE, S } from '../../kernel/state.ts';
import { completed } from '../../kernel/steps.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { ctyApply } from '../../ledger/countries.ts';
import { monthEnd, ymAdd } from '../../ledger/dates.ts';
import { cancelVoucher, postVoucher, voucherEditBlock } from '../../ledger/documents/vouchers.ts';
import { openBooks, role } from '../../ledger/lookups.ts';
import { fmt, r2, sum } from '../../ledger/money.ts';
import { postPayroll, preparePayroll } from '../../ledger/payroll/payroll.ts';
import { payrollOwed } from '../../ledger/payroll/payroll-run.ts';
import { originOf } from '../../ledger/posting/document-entries.ts';
import { reverseEntry } from '../../ledger/posting/posting.ts';
import type { Employee, PayLine } from '../../ledger/records.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { ledgerOf, openCompany, post, refusal, refusedAfter } from '../../ledger/testing/testing.ts';
import { MASTER } from '../../shell/master-data/master.ts';
import { importClockDays } from '../attendance/attendance.ts';
import { readClockFile } from '../attendance/clock-file.ts';
import { awardsAt, cancelProvision, provisionAt, runProvision } from '../end-of-service/provision.ts';
import { cancelSettlement, deleteSettlement, heldBeyond, postSettlement, saveSettlement } from '../end-of-service/settlements.ts';
import { cancelLeave, recordLeave } from '../leave/leaves.ts';
import { cancelLoan, install as installAdvances, newLoan, payOutLoan } from '../pay/advances.ts';
import { addPayItem } from '../pay/pay-items.ts';
import { install as installPayroll, recalcPayroll } from '../pay/payroll-link.ts';
import './employee-form.ts';
import { balance } from '../leave/leave.rules.ts';
import { loansLeft } from '../pay/pay.rules.ts';

/** A year of one employee, from the ordinary month to the final settlement. */

beforeAll(() => {
  installPayroll();
  installAdvances();
});

/**
 * Two thirds of the wage are basic and one third is housing: 9000 gives 6000 and 3000, 900 gives
 * 600 and 300. The split matters where an award rests on the basic wage alone, as in the Omani
 * case. The five opening days of leave turn up again in the settlements.
 */
const open = (country: string, wage: number): void => {
  openCompany((d) => {
    ctyApply(d, country);
    d.employees.push({
      id: 'e1',
      code: 'E-001',
      ar: 'سالم',
      en: 'Salem',
      nat: 'IN',
      basic: (wage * 2) / 3,
      housing: wage / 3,
      hire: '2021-01-01',
      leaveOpen: 5,
      leaveOpenDate: '2026-01-01',
      active: true,
    });
  });
};

/**
 * A function rather than a constant, because open puts a new record into S for each test.
 */
const person = () => S.employees[0] as (typeof S.employees)[0];
/**
 * Noon UTC keeps the calendar date the same in time zones less than twelve hours away.
 */
const onDay = (date: string): void => setClock(() => Date.parse(`${date}T12:00:00Z`));
/**
 * The current account first, then the advance account. Both read as positive numbers while
 * something is open: salary still to be paid, or an advance still to be recovered.
 */
const owned = () => [bal(person().accs?.cur ?? ''), bal(person().accs?.adv ?? '')];

/** Posts and pays the month's salary; gives the employee's line. */
function payMonth(period: string): PayLine {
  // The clock goes to the last day of the month before the payroll is prepared, so the run is made
  // and posted on that day.
  onDay(monthEnd(period));
  const run = postPayroll(preparePayroll(period).id);
  // What is owed is read from the posted run, and the voucher pays exactly that and names the run.
  // So salaries payable is cleared month by month and the settlement starts without old debts.
  const { salaries } = payrollOwed(run);
  postVoucher({ kind: 'pay', date: run.date, method: '1102', amount: salaries, counterAcc: role('sal_pay'), payroll: run.id });
  return run.lines[0] as PayLine;
}

/** Pays all that stands on the employee's current account. */
const payOut = (date: string, amount = owned()[0] ?? 0) =>
  postVoucher({ kind: 'pay', date, method: '1102', amount, counterAcc: person().accs?.cur ?? '', spentBy: 'e1' });

/**
 * The base for most settlements here. Tests spread it and override the date, the reason or an
 * amount; with zero salary days, what remains is the award, the leave and the advances.
 */
const resignation = { emp: 'e1', date: '2026-12-31', reason: 'resign', salDays: 0, add: 0, ded: 0 };
const takeLeave = () => recordLeave({ emp: 'e1', type: 'annual', from: '2026-07-05', to: '2026-07-09', note: '' });

/** Every entry is balanced and says what its document says. */
function expectSoundBooks(): void {
  // An empty list means that checkBooks found nothing to report; comparing with [] makes a failure
  // print what it did find.
  expect(checkBooks(S)).toEqual([]);
  expect(S.entries.filter((entry) => originOf(entry, openBooks, openBooks) === 'unknown')).toEqual([]);
}

// gross names just the months in which something changes the pay; settlement holds the expected
// lines of the final entry. The two countries differ in currency decimals and in the rule for the
// award, while the story stays the same.
describe.each([
  {
    country: 'SA',
    wage: 9000,
    advance: 1000,
    gross: { '2026-02': 9500, '2026-03': 7500, '2026-04': 8975 },
    instalments: [333.33, 333.33, 333.34],
    // Six years and a day: half a month's wage for five years, a whole one after; two thirds on resignation.
    settlement: [
      'Dr End-of-service provision 21,016.44',
      'Dr Administrative salaries 10,500.00',
      'Cr Current account - Salem 31,516.44',
    ],
  },
  {
    country: 'OM',
    wage: 900,
    advance: 100,
    gross: { '2026-02': 1400, '2026-03': 750, '2026-04': 897.5 },
    instalments: [33.333, 33.333, 33.334],
    // A month's basic wage a year, also on resignation. The provision is that of November.
    settlement: [
      'Dr End-of-service provision 3,550.685',
      'Dr End-of-service benefits 50.959',
      'Dr Administrative salaries 1,050.000',
      'Cr Current account - Salem 4,651.644',
    ],
  },
])('in $country', ({ country, wage, advance, gross, instalments, settlement }) => {
  test('pay follows the year, and the settlement leaves nothing on the accounts of the employee', () => {
    open(country, wage);
    const lines: Record<string, PayLine> = {};
    // Periods such as 2026-09 and 2026-10 have a fixed width, so comparing them as text follows
    // the calendar.
    for (let period = '2026-01'; period <= '2026-12'; period = ymAdd(period, 1)) {
      onDay(`${period}-15`);
      // The bonus must exist before payMonth prepares the run: 9000 + 500 gives the 9500 expected
      // for February.
      if (period === '2026-02') addPayItem({ emp: 'e1', period, kind: 'earn', type: 'bonus', amount: 500 });
      // Written straight into S as an approved leave. Five unpaid days at 9000 / 30 = 300 take
      // 1500 off, which leaves 7500 for March.
      if (period === '2026-03')
        S.leaves.push({
          id: 'l1',
          no: 'LV-00001',
          emp: 'e1',
          type: 'unpaid',
          from: '2026-03-10',
          to: '2026-03-14',
          days: 5,
          paid: false,
          status: 'approved',
        });
      if (period === '2026-04') {
        // Arriving at 08:40 costs 25.00 in April: 40 minutes at 9000 / 30 / 8 = 37.50 an hour. In
        // Oman the same delay costs 2.500 of 900.
        const { days } = completed(readClockFile([{ name: '', rows: [['E-001', '2026-04-07', '08:40', '17:00']] }], S));
        completed(importClockDays(days));
        // Paid out in April but recovered from May on, so April's pay shows the late arrival
        // alone.
        payOutLoan(newLoan(person(), advance, 3, '2026-05').id, '1102', '2026-04-20');
      }
      lines[period] = payMonth(period);
      // December is left out so that the settlement of 31 December meets the provision of
      // November. December's run follows after the settlement.
      if (period < '2026-12') runProvision(period);
    }
    expect(Object.keys(gross).map((period) => lines[period]?.gross)).toEqual(Object.values(gross));
    // The last instalment takes up the rounding: 333.33 + 333.33 + 333.34 = 1000. August must show
    // 0, or more than the advance would be recovered.
    expect(['2026-05', '2026-06', '2026-07', '2026-08'].map((period) => lines[period]?.ded)).toEqual([...instalments, 0]);
    expect(owned()).toEqual([0, 0]);

    const first = postSettlement(saveSettlement(resignation).id);
    // The salary line is leave: 35 days at 300 make 10,500.00, the five opening days and thirty
    // earned in the year. The award counts 2191 days / 365 = 6.0027 years: (22,500 + 9,024.66) ×
    // 2/3 = 21,016.44. In Oman 600 × 6.0027 = 3,601.644, of which November's provision covers
    // 3,550.685 and the rest is a new cost.
    expect(ledgerOf(first.je)).toEqual(settlement);
    payOut('2026-12-31');
    expect(owned()).toEqual([0, 0]);
    // The account is at zero by now, so even a payment of 1 is refused.
    expect(refusal(() => payOut('2026-12-31', 1))).toMatch('more than what is still owed (0.00');

    cancelSettlement(first.id);
    expect(person()).toMatchObject({ end: '', settled: '' });
    const second = postSettlement(saveSettlement({ ...resignation, add: 250 }).id);
    // The payment of the first settlement stands although that settlement was cancelled. The
    // second one credits the same sum plus 250, so just the 250 is left to pay. Its number shows
    // that a cancelled settlement does not free its own.
    expect([owned(), second.no]).toEqual([[250, 0], 'FS-00002']);
    payOut('2026-12-31');
    expect(owned()).toEqual([0, 0]);

    // The part of the provision that nobody got is released, and the last month provides no second award.
    runProvision('2026-12');
    // On resignation the Saudi award is two thirds of what was provided, so a remainder stays
    // behind. December's run has to bring it to zero.
    expect(provisionAt()).toBe(0);
    expectSoundBooks();
  });
});

describe('advances', () => {
  beforeEach(() => open('SA', 9000));

  test('are paid out once, and again only after the payment was cancelled', () => {
    const loan = newLoan(person(), 900, 3, '2026-07');
    const paid = payOutLoan(loan.id, '1102', '2026-07-01');
    expect(ledgerOf(paid.je)).toEqual(['Cr Bank - current account 900.00', 'Dr Advance - Salem 900.00']);
    expect(refusal(() => payOutLoan(loan.id, '1102', '2026-07-01'))).toBe('The advance is already paid out');
    expect(voucherEditBlock(paid)).toMatch('paid out an advance');

    cancelVoucher(paid.id);
    // With its payment cancelled the advance is not in the employee's hands, so the payroll
    // prepared now must not deduct an instalment.
    expect(preparePayroll('2026-07').lines[0]?.ded).toBe(0);
    const again = payOutLoan(loan.id, '1102', '2026-07-02');
    // The run was prepared while the advance was unpaid. Without the recalculation it would still
    // deduct 0, and the refusal below would have no recovered instalment to rest on.
    recalcPayroll(S.payrolls[0]?.id ?? '');
    postPayroll(S.payrolls[0]?.id ?? '');
    expect(refusal(() => cancelVoucher(again.id))).toMatch('has been recovered');
    expectSoundBooks();
  });
});

test('what is repaid in cash is left out of payrolls, of the settlement and of what is open', () => {
  open('SA', 9000);
  // Two advances, 1400 in all, with instalments of 450 and 250 from July.
  for (const amount of [900, 500]) payOutLoan(newLoan(person(), amount, 2, '2026-07').id, '1102', '2026-07-01');
  const run = preparePayroll('2026-07');
  // An ordinary entry that names no advance. The 1000 goes to the older one first: 900 closes
  // LN-00001, and 100 reduces LN-00002 from 500 to 400.
  const repaid = post('2026-07-20', '1101', person().accs?.adv ?? '', 1000);
  expect([...loansLeft(S).values()].reverse()).toEqual([0, 400]);
  // The run was prepared before the repayment and still holds the instalment of LN-00001, so it
  // has to be recalculated.
  expect(refusal(() => postPayroll(run.id))).toMatch('LN-00001 was repaid');
  expect(refusal(() => cancelVoucher(S.loans[1]?.disb ?? ''))).toMatch('Part of advance LN-00002 has been recovered');
  // Only the 250 of LN-00002 is deducted now. That leaves 400 - 250 = 150, the amount the
  // settlement takes next.
  expect(postPayroll(recalcPayroll(run.id).id).lines[0]?.ded).toBe(250);
  expect(saveSettlement({ ...resignation, date: '2026-07-31' }).loanAmt).toBe(150);
  reverseEntry(repaid.id, '2026-07-25', '');
  // After the reversal the open advances must again add up to the balance of the advance account,
  // though the payroll recovered an instalment in between.
  expect(sum([...loansLeft(S).values()], (left) => left)).toBe(owned()[1]);
  expectSoundBooks();
});

// The first two are well-formed dates that would yield centuries of service or more than one; the
// third is not in ISO form. Calculations must give 0 for them, while actions that would post or
// save refuse and name the date to correct.
test.each(['1447-05-01', '1900-01-01', '01/05/2021'])('hired on %s: no award or leave comes of it', (hire) => {
  open('SA', 9000);
  Object.assign(person(), { hire, leaveOpenDate: '' });
  expect([awardsAt('2026-06-30')[0]?.amt, balance(S, person(), '2026-06-30').accrued]).toEqual([0, 0]);
  for (const work of [() => runProvision('2026-06'), () => saveSettlement(resignation)])
    expect(refusal(work)).toBe(`First correct the hire date of Salem: ${hire}`);
});

describe('a final settlement', () => {
  beforeEach(() => open('SA', 9000));

  test('takes the award from the provision as far as it goes, and deducts advances', () => {
    // From 2025-07-16 to 2026-07-15 is exactly 365 days, which makes the award half a month's
    // wage, 4,500.
    Object.assign(person(), { dept: 'project', proj: 'P1', hire: '2025-07-16', leaveOpenDate: '' });
    runProvision('2026-06');
    payOutLoan(newLoan(person(), 3000, 3, '2026-12').id, '1102', '2026-07-01');
    const draft = saveSettlement({ ...resignation, date: '2026-07-15', reason: 'end', salDays: 15, ded: 100 });
    // June's provision covers 350 of the 365 days: 4,500 × 350 / 365 = 4,315.07, and 184.93 is a
    // new cost. The salary line is 15 days of salary and 26 of leave at 300, or 12,300. The
    // advance is deducted in full although its first instalment falls in December. Both sides come
    // to 16,800.
    expect(ledgerOf(postSettlement(draft.id).je)).toEqual([
      'Dr End-of-service provision 4,315.07',
      'Dr End-of-service benefits 184.93',
      'Dr Project staff salaries 12,300.00 · P1',
      'Cr Advance - Salem 3,000.00',
      'Cr Project staff salaries 100.00 · P1',
      'Cr Current account - Salem 13,700.00',
    ]);
    expectSoundBooks();
  });

  test('is refused when its advances have been recovered since it was prepared', () => {
    payOutLoan(newLoan(person(), 900, 3, '2026-07').id, '1102', '2026-07-01');
    const draft = saveSettlement({ ...resignation, date: '2026-07-31' });
    // July's payroll recovers an instalment after the draft was saved, so the advance amount in
    // the draft is out of date.
    payMonth('2026-07');
    expect(refusal(() => postSettlement(draft.id))).toMatch('advances have changed');
    // The refused draft still exists, and it is enough to block another one for the same employee.
    expect(refusal(() => saveSettlement(resignation))).toBe('This employee already has a settlement');
  });

  // The flag tells whether the change affects the amounts of the settlement. The phone number is
  // the counterexample: a check that compared the whole record would wrongly refuse it.
  test.each<[string, Partial<Employee>, refused: boolean]>([
    ['salary', { basic: 7000 }, true],
    ['allowances', { transport: 500 }, true],
    ['hire date', { hire: '2021-01-02' }, true],
    ['phone number', { phone: '0500000001' }, false],
  ])('is refused when the %s has changed since it was prepared, if that matters', (_, change, refused) => {
    const draft = saveSettlement({ ...resignation, date: '2026-07-31' });
    Object.assign(person(), change);
    expect(refusal(() => postSettlement(draft.id))).toMatch(refused ? 'salary, the hire date or something else' : 'not refused');
  });
});

test('a settlement leaves what was advanced by an ordinary voucher, and cash in custody', () => {
  open('SA', 9000);
  payOutLoan(newLoan(person(), 900, 3, '2026-07').id, '1102', '2026-07-01');
  // Neither voucher belongs to an advance record. The settlement takes the 900 of the advance, and
  // 70 + 70 = 140 remains on the two accounts.
  for (const counterAcc of [person().accs?.adv ?? '', person().accs?.cust ?? ''])
    postVoucher({ kind: 'pay', date: '2026-07-01', method: '1102', amount: 70, counterAcc });
  expect(heldBeyond(person(), saveSettlement({ ...resignation, date: '2026-07-31' }).loanAmt)).toBe(140);
});

test('a final settlement pays the leave that is left, and ends the employment until it is cancelled', () => {
  open('SA', 9000);
  const settle = () => saveSettlement({ ...resignation, date: '2026-07-31' });
  const draft = settle();
  // Five days of leave taken after the draft change the balance it was based on, so posting is
  // refused. The draft is then deleted, as an employee can have just one settlement.
  takeLeave();
  expect(refusal(() => postSettlement(draft.id))).toMatch('leave balance has changed');
  deleteSettlement(draft.id);

  const posted = postSettlement(settle().id);
  expect(draft.leaveDays - posted.leaveDays).toBe(5);
  const left = (date: string): number => balance(S, person(), date).available;
  // The leave is used up from the day of the settlement on. The day before still shows a balance,
  // so earlier dates keep their history.
  expect([left('2026-07-30') > 0, left('2026-07-31'), left('2026-12-31')]).toEqual([true, 0, 0]);
  const leave = { emp: 'e1', type: 'unpaid', note: '' };
  // One day before the settlement date and one after it: both are refused, since the leave already
  // paid depends on either.
  for (const day of ['2026-07-20', '2026-08-02'])
    expect(refusal(() => recordLeave({ ...leave, from: day, to: day }))).toMatch('settlement of this employee is posted');
  expect(refusal(() => cancelLeave(S.leaves[0]?.id ?? ''))).toMatch('settlement of this employee is posted');
  // Runs the validation of the employee form with another end date. Clearing the date is refused
  // while the settlement is posted, but entering the settlement's own date passes; a call without
  // expect fails the test if it throws.
  const save = (end: string) => MASTER.employee.validate({ ...person(), end }, 'e1');
  expect(refusal(() => save(''))).toMatch('Cancel the settlement first');
  save('2026-07-31');
  cancelSettlement(posted.id);
  expect(left('2026-07-31')).toBe(posted.leaveDays);
  save('');
});

test('provisions are posted month by month, and only the last one can be cancelled', () => {
  open('SA', 9000);
  const [may, june] = ['2026-05', '2026-06'].map((period) => runProvision(period));
  expect(refusal(() => runProvision('2026-04'))).toBe('A later month is already posted');
  expect(refusal(() => cancelProvision(may?.id ?? ''))).toBe('Only the latest posted provision can be cancelled');
  cancelProvision(june?.id ?? '');
  // Halving the basic wage brings June's target below what May has already provided. The run must
  // then release the difference, which shows as a debit to the provision.
  person().basic = 3000;
  const released = runProvision('2026-06');
  expect(ledgerOf(released.je)[0]).toMatch('Dr End-of-service provision');
  expect(provisionAt('2026-06-30')).toBe(released.target);
  expectSoundBooks();
});

describe('the provision', () => {
  beforeEach(() => {
    open('SA', 9000);
    // A second employee with the same hire date and wage. The empty accs keeps the copy from
    // sharing the ledger accounts of the first.
    S.employees.push({ ...person(), id: 'e2', code: 'E-002', ar: 'منى', en: 'Mona', accs: {} });
  });

  test('of somebody who has left stays until the settlement', () => {
    runProvision('2026-06');
    person().end = '2026-06-30';
    const share = awardsAt('2026-06-30')[0]?.amt;
    // A month after the service ended, the share is still that of 30 June: it neither grows nor
    // disappears before the settlement.
    expect(runProvision('2026-07').lines[0]).toEqual({ emp: 'e1', amt: share });

    // With the reason 'end' the award equals the share provided, so the provision covers it
    // entirely. August's run then has a line for the other employee alone.
    expect(postSettlement(saveSettlement({ ...resignation, date: '2026-06-30', reason: 'end' }).id).covered).toBe(share);
    const { lines, amount } = runProvision('2026-08');
    expect([lines.map(({ emp }) => emp), amount > 0]).toEqual([['e2'], true]);
    expectSoundBooks();
  });

  test('of years before the books began is no cost of its first month', () => {
    // A balance and an invoice of earlier software, and the first cost.
    post('2026-07-01', '1101', role('opening'), 500);
    post('2023-03-05', role('ar'), role('opening'), 900);
    post('2026-07-09', '5202', '1101', 100);
    // Hired on the day the books begin, the second employee adds nothing to the earlier years, so
    // the amount earned before comes from the first one alone.
    Object.assign(S.employees[1] ?? {}, { hire: '2026-07-01' });
    const earned = awardsAt('2026-06-30')[0]?.amt ?? 0;
    const { id, target } = runProvision('2026-07');
    const part = `${fmt(earned)} of it is for service before the books began`;
    expect([GATE.msg, S.entries.at(-1)?.memo]).toEqual([expect.stringContaining(part), expect.stringContaining(part)]);
    expect(GATE.msg).toContain('dated 2026-07-31: debit 3103 · Retained earnings, credit 5212 · End-of-service benefits');

    // Posts the correction that the message proposes. The benefits account keeps the cost of July
    // alone, target - earned, and the provision itself stays whole.
    post('2026-07-31', '3103', '5212', earned);
    expect([bal('5212'), provisionAt(), bal('3103')]).toEqual([r2(target - earned), target, -earned]);
    cancelProvision(id);
    // Cleared so that the comparison below shows whether the second run gives a message. It must
    // not, because the correction is already in the books, and the cost must come out the same.
    GATE.msg = '';
    runProvision('2026-07');
    expect([GATE.msg, bal('5212')]).toEqual(['', r2(target - earned)]);
  });

  test('of somebody who never gets a settlement is released with the deactivation', () => {
    runProvision('2026-06');
    Object.assign(person(), { end: '2026-06-30', active: false });
    // Without a settlement to wait for, the deactivated employee loses the share; the one line
    // left belongs to the colleague. The message names the person, so the release does not go
    // unnoticed.
    expect(runProvision('2026-07').lines).toHaveLength(1);
    expect(GATE.msg).toMatch(/deactivated without a final settlement: Salem .?[\d,.]+.?\. If/);
  });

  test('is not used twice by a settlement with an earlier date', () => {
    const { target } = runProvision('2026-06');
    // The settlement with the later date is posted first. The earlier one must then find just what
    // is left: together they use the provision of June once, down to zero.
    const later = postSettlement(saveSettlement({ ...resignation, emp: 'e2', date: '2026-12-31', reason: 'end' }).id);
    const earlier = postSettlement(saveSettlement({ ...resignation, date: '2026-07-31', reason: 'end' }).id);
    expect((later.covered ?? 0) + (earlier.covered ?? 0)).toBeCloseTo(target, 2);
    expect(provisionAt()).toBe(0);
    expectSoundBooks();
  });
});

test('somebody who is owed nothing is settled without an entry', () => {
  open('SA', 9000);
  // Four days of service earn no award on resignation, and the opening balance of -1 outweighs the
  // leave earned since. No entry is made, yet the employee is marked as settled, and cancelling
  // has to work without an entry too.
  Object.assign(person(), { hire: '2026-07-01', leaveOpenDate: '2026-07-01', leaveOpen: -1 });
  const posted = postSettlement(saveSettlement({ ...resignation, date: '2026-07-05' }).id);
  expect([posted.je, person().settled]).toEqual([undefined, posted.id]);
  expectSoundBooks();
  cancelSettlement(posted.id);
  expect(person().settled).toBe('');
});

describe('two people at once', () => {
  // The paid advance is told from the unpaid one by its payment voucher. These are functions
  // because the table below is built before any test has opened a company; they look up the
  // records when an action runs.
  const owed = (): string => S.loans.find(({ disb }) => disb)?.id ?? '';
  const unpaid = (): string => S.loans.find(({ disb }) => !disb)?.id ?? '';
  const payOutLast = () => payOutLoan(unpaid(), '1102', '2026-07-01');
  const settle = () => postSettlement(saveSettlement({ ...resignation, date: '2026-07-31' }).id);
  const payAll = () => payOut('2026-07-31');
  const cancelPayment = () => cancelVoucher(S.loans.find(({ id }) => id === owed())?.disb ?? '');

  // Repays the whole 900 in cash, so a payroll or settlement that also recovers it would take the
  // money twice.
  const repayInCash = () =>
    postVoucher({ kind: 'rcpt', date: '2026-07-20', method: '1101', amount: 900, counterAcc: person().accs?.adv ?? '' });

  test('cannot pay out the same settlement', () => {
    open('SA', 9000);
    settle();
    // The second payment would overdraw the account. toEqual demands that this is the sole rule
    // that objects, whereas the table below accepts others beside the expected one.
    expect(refusedAfter(payAll, payAll)).toEqual(['employee account']);
  });

  test.each<[what: string, first: () => unknown, second: () => unknown, rule: string]>([
    ['pay out the same advance', payOutLast, payOutLast, 'advance'],
    ['cancel an advance and pay it out', () => cancelLoan(unpaid()), payOutLast, 'advance'],
    ['recover an advance by payroll and settlement', () => payMonth('2026-07'), settle, 'advance'],
    ['recover an advance that is repaid in cash', repayInCash, () => payMonth('2026-07'), 'advance account'],
    ['settle an advance that is repaid in cash', repayInCash, settle, 'advance account'],
    ['repay in cash what the settlement has taken', settle, repayInCash, 'advance repaid'],
    ['settle with somebody who takes leave', takeLeave, settle, 'settled leave'],
    ['take leave that is settled', settle, takeLeave, 'settled leave'],
    ['recover an advance whose payment is cancelled', cancelPayment, () => payMonth('2026-07'), 'advance'],
    ['post provisions of two months', () => runProvision('2026-06'), () => runProvision('2026-07'), 'provision'],
    ['settle with the same employee', settle, settle, 'settlement'],
  ])('cannot %s', (_, first, second, rule) => {
    open('SA', 9000);
    // Each pair starts with one advance paid out and one still unpaid, so that both owed and
    // unpaid find a record.
    payOutLoan(newLoan(person(), 900, 3, '2026-07').id, '1102', '2026-07-01');
    newLoan(person(), 500, 2, '2026-07');
    expect(refusedAfter(first, second)).toContain(rule);
  });
});
