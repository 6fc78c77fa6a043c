/*
 * Checks the human resources rules through the `HC` namespace, from rounding and leave to awards,
 * attendance, pay and advances. Before each test a company is opened in the shared state `S` with
 * empty leaves, requests and HR settings; a test then changes `S` as it needs and passes it to the
 * rules. The builders make an employee `e1` and leaves for that same id. Expected amounts and
 * refusal texts are written out, so a changed rate, rounding or message fails here.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { S } from '../kernel/state.ts';
import type { Employee } from '../ledger/records.ts';
import { openCompany, refusal } from '../ledger/testing/testing.ts';
import * as HC from './hc.rules.ts';
import type { Leave, Loan } from './records.rules.ts';

const person = (more: Partial<Employee> = {}): Employee => ({
  id: 'e1',
  code: 'E-001',
  ar: 'سالم',
  en: 'Salem',
  hire: '2019-03-10',
  ...more,
});
/**
 * The days are calendar days with both ends included. The leave is approved by default because
 * `leavesOf` passes over any other status.
 */
const leave = (type: string, from: string, to: string, more: Partial<Leave> = {}): Leave => ({
  id: `${type}${from}`,
  no: '',
  emp: 'e1',
  type,
  from,
  to,
  days: HC.diff(from, to) + 1,
  status: 'approved',
  ...more,
});
const inCountry = (code: string): void => {
  S.settings.company.country = code;
};

beforeEach(() => {
  // The lists must be there because tests push into them, and the empty settings keep one test's
  // choices out of the next.
  openCompany((d) => Object.assign(d, { leaves: [], hrReqs: [], hrSet: {} }));
});

test('rounding, clock times and dates', () => {
  // In binary, 1.005 * 100 falls just short of 100.5, so plain rounding would give 1 instead of
  // 1.01. The negative half goes up, to -1.
  expect([1.005, 2.675, -1.005].map(HC.r2)).toEqual([1.01, 2.68, -1]);
  // Clock times wrap at 1440 minutes: -30 is 23:30, and 1500 - 1440 = 60 is 01:00. The hour may
  // have one digit (8 * 60 + 5 = 485), the minutes may not.
  expect([HC.hhmmOf(-30), HC.hhmmOf(1500), HC.mins('8:05'), HC.mins('08:5')]).toEqual(['23:30', '01:00', 485, undefined]);
  expect([HC.isDate('2026-02-29'), HC.isDate('2024-02-29'), HC.addYears('2020-02-29', 5)]).toEqual([false, true, '2025-02-28']);
  // 22:30 UTC plus 180 minutes is 01:30 on the next day.
  expect(HC.today('2026-07-15T22:30:00Z', 180)).toBe('2026-07-16');
});

test('pay and award have the decimals of the currency', () => {
  S.settings.currency = 'KWD';
  inCountry('KW');
  const employee = person({ hire: '2026-01-01', basic: 1234.567, housing: 0, transport: 0, other: 0 });
  expect(HC.wage(employee)).toBe(1234.567);
  // One full year earns half a month's wage: 1234.567 / 2 = 617.2835, kept to three decimals.
  expect(HC.eosb(S, employee, '2026-12-31', 'end').amount).toBe(617.284);
  S.payItems = [{ emp: employee.id, period: '2026-07', kind: 'earn', amount: 0.125 }] as typeof S.payItems;
  expect(HC.payAdj(S, employee, '2026-07', { var: true }).add).toBe(0.125);
});

test('the portal clock follows the company, else its country', () => {
  const zone = (country: string): number => {
    inCountry(country);
    return HC.set(S).tz;
  };
  expect(['SA', 'AE', 'EG'].map(zone)).toEqual([180, 240, 120]);
  // An offset in the settings wins over the country; without it, AE gave 240 above.
  S.hrSet = { tz: 180 };
  expect(zone('AE')).toBe(180);
});

describe('annual leave', () => {
  // Days of service times the yearly rate, over 365. The leap year gives 366 * 21 / 365 = 21.06.
  // From the hire date in `person`, 1,827 days at 21 and 113 days at 30 from the fifth anniversary
  // on make 114.4.
  test.each<[string, Partial<Employee>, string, number]>([
    ['a leap year at 21 days', { hire: '2020-01-01' }, '2020-12-31', 21.06],
    ['over the fifth anniversary', {}, '2024-06-30', 114.4],
    ['until the service ended', { hire: '2020-01-01', end: '2020-12-31' }, '2024-06-30', 21.06],
    ['from the opening balance on', { hire: '2015-01-01', leaveOpenDate: '2026-01-01' }, '2026-12-31', 30],
    ['nothing before the hire date', {}, '2019-01-01', 0],
  ])('accrues %s', (_, fields, date, days) => {
    expect(HC.accrued(S, person(fields), date)).toBe(days);
  });

  test('counts working days only where the company says so', () => {
    S.hrSet = { basis: 'work' };
    const days = (type: string) => HC.leaveDays(S, '2026-07-16', '2026-07-19', type, person());
    // The range runs from Thursday to Sunday. Annual leave leaves out the two rest days, sick
    // leave counts all four, and a reversed range gives 0.
    expect([days('annual'), days('sick'), HC.leaveDays(S, '2026-07-19', '2026-07-16', 'sick')]).toEqual([2, 4, 0]);
  });

  test('a request is checked against the balance without its own days', () => {
    const employee = person({ hire: '2026-01-01', leaveOpen: 4, leaveOpenDate: '2026-07-15' });
    const ask = (from: string, to: string, request?: string) => HC.checkLeave(S, employee, { lt: 'annual', from, to }, request);
    expect(ask('2026-07-15', '2026-07-17')).toBe(3);
    const data = { lt: 'annual', from: '2026-07-20', to: '2026-07-22', days: 3 };
    S.hrReqs.push({ id: 'r1', no: '', emp: 'e1', type: 'leave', created: '', status: 'hr', steps: [], data });
    // One day accrues 21 / 365 = 0.06, so 4.06 are available; the 3 days of the waiting request
    // leave 1.06, too few for 2.
    expect(refusal(() => ask('2026-07-15', '2026-07-16'))).toBe('Not enough annual leave. Available: 1.06 days');
    // With its own id given, the request neither overlaps itself nor uses up the balance it asks
    // for.
    expect(ask('2026-07-20', '2026-07-22', 'r1')).toBe(3);
    // The overlap is tested before the balance, so this reason is the one reported.
    expect(refusal(() => ask('2026-07-22', '2026-07-22'))).toBe('Another leave or leave request overlaps this period');
  });
});

// The first row shows that a name inherited from Object is no leave type. In the third the dates
// lie 366 days apart, one over the limit.
test.each([
  ['constructor', '2026-07-01', '2026-07-02', 'Invalid leave type'],
  ['sick', '2026-07-02', '2026-07-01', 'Enter a valid start and end date'],
  ['sick', '2025-01-01', '2026-01-02', 'The leave is too long'],
  ['paternity', '2026-07-01', '2026-07-04', 'This leave type allows up to 3 days'],
  ['hajj', '2026-07-01', '2026-07-04', 'Hajj leave is granted once during the service'],
])('a leave of type %s from %s to %s is refused', (lt, from, to, reason) => {
  S.leaves.push(leave('hajj', '2024-06-10', '2024-06-20'));
  expect(refusal(() => HC.checkLeave(S, person(), { lt, from, to }))).toBe(reason);
});

test('sick pay falls with the sick days of the last year', () => {
  // This leave has 91 days. Day 30 is still paid in full, day 31 has 30 earlier ones and falls to
  // 0.75, day 90 keeps that, and day 91 gets nothing.
  S.leaves.push(leave('sick', '2026-01-01', '2026-04-01'));
  const rates = HC.sickRates(S, 'e1');
  expect(['2026-01-30', '2026-01-31', '2026-03-31', '2026-04-01'].map((date) => rates.get(date))).toEqual([1, 0.75, 0.75, 0]);
  // An unknown country code falls back to the SA tiers, so the first day is paid in full.
  expect([HC.sickTier('EG', 0), HC.sickTier('EG', 90), HC.sickTier('constructor', 0)]).toEqual([0.75, 0.85, 1]);
});

describe('the end-of-service award', () => {
  // Service is counted in days over 365, the last day included. Row one has 3,653 days, or 10.008
  // years: five at half a month's wage and 5.008 at a full one make 750.82. Row two has 1,277
  // days, worth 174.93, of which resignation leaves a third. In KW the award stops at 18 months'
  // wages. In QA the 365th day turns nothing into 21 of 30 days' wage, 2,100.
  test.each<[string, Partial<Employee>, string, string, number]>([
    ['SA', { hire: '2015-01-01', other: 100 }, '2024-12-31', 'end', 750.82],
    ['SA', { hire: '2020-01-01', other: 100 }, '2023-06-30', 'resign', 58.31],
    ['SA', { hire: '2015-01-01', other: 100 }, '2024-12-31', 'art80', 0],
    ['KW', { hire: '2000-01-01', basic: 1000 }, '2024-12-31', 'end', 18000],
    ['BH', { hire: '2022-03-01', basic: 500 }, '2025-06-30', 'end', 500.68],
    ['QA', { hire: '2024-03-01', basic: 3000 }, '2025-02-27', 'end', 0],
    ['QA', { hire: '2024-03-01', basic: 3000 }, '2025-02-28', 'end', 2100],
    ['AE', { hire: '2015-01-01', basic: 3000, nat: 'AE' }, '2024-12-31', 'end', 0],
  ])('in %s for %o until %s, reason %s', (code, fields, lastDay, reason, amount) => {
    inCountry(code);
    expect(HC.eosb(S, person(fields), lastDay, reason).amount).toBe(amount);
  });

  test('in Oman counts until the savings scheme took its place', () => {
    inCountry('OM');
    S.settings.gosi.saving = { on: true, from: '2026-01-01' };
    // Only the 365 days of 2025 count; the months from 2026-01-01 on add nothing.
    expect(HC.eosb(S, person({ hire: '2025-01-01', basic: 100 }), '2026-06-30', 'end').years).toBe(1);
  });
});

describe('attendance', () => {
  const statusOf = (date: string, day: object) => {
    const period = date.slice(0, 7);
    S.attendance = [{ id: HC.attId(period, 'e1'), period, emp: 'e1', days: { [date.slice(8)]: day } }];
    // The last argument plays the part of today, so results do not depend on the day the tests
    // run.
    return HC.attDays(S, person({}), period, '2026-07-15').get(date);
  };

  test('a day is what was recorded, within leave, rest days and working time', () => {
    S.hrSet = { absentNoPunch: true };
    S.leaves.push(leave('annual', '2026-07-08', '2026-07-08'));
    expect(statusOf('2026-07-06', { in: '08:15' })).toMatchObject({ st: 'P', late: 0 });
    // Up to the grace nothing is late, as 08:15 shows above; beyond it the whole 20 minutes count,
    // not only the excess.
    expect(statusOf('2026-07-06', { in: '08:20', out: '16:30' })).toMatchObject({ late: 20, early: 30 });
    expect(statusOf('2026-07-06', { in: '21:55', out: '06:00' })).toMatchObject({ late: 0, early: 0 });
    expect(statusOf('2026-07-10', { in: '08:00', out: '09:00' })).toMatchObject({ st: 'P', early: 0 });
    expect(statusOf('2026-07-06', { st: 'A', in: '08:00' })).toEqual({ st: 'A' });
    // An approved leave wins over the status recorded for that day.
    expect(statusOf('2026-07-08', { st: 'H' })).toEqual({ st: 'L', lt: 'annual' });
    // A past day without a time becomes an automatic absence; today stays open because the
    // employee may still come.
    expect([statusOf('2026-07-14', {}), statusOf('2026-07-15', {})]).toEqual([{ st: 'A', auto: 1 }, { st: '' }]);
  });

  // A single time is read by the end of the shift it lies near. A clock-out at 08:40 is not 500
  // minutes early, and a clock-in at 16:58 is not 538 minutes late but a departure 2 minutes
  // early.
  test.each([
    ['a clock-out alone', { out: '16:30' }, 0, 30],
    ['the wrong button in the morning', { out: '08:40' }, 0, 0],
    ['a clock-in alone', { in: '08:40' }, 40, 0],
    ['the wrong button in the afternoon', { in: '16:58' }, 0, 2],
  ])('a single time makes a day of presence: %s', (_, day, late, early) => {
    S.hrSet = { absentNoPunch: true };
    expect(statusOf('2026-07-06', day)).toMatchObject({ st: 'P', late, early });
    expect(statusOf('2026-07-10', day)).toMatchObject({ st: 'P', early: 0 });
  });
});

describe('the pay of a month', () => {
  const pay = (fields: Partial<Employee>, period = '2026-04', flags: HC.AdjustmentFlags = { leave: true, var: true }) =>
    HC.payAdj(S, person({ other: 3000, ...fields }), period, flags);

  test('part months count days of employment, thirty at most', () => {
    // A day is worth 3000 / 30 = 100. Hired on 2 July, the employee still has 30 days and loses
    // nothing; hired on the 10th, 22 days remain and 8 are deducted.
    expect([pay({ hire: '2026-07-02' }, '2026-07').proDed, pay({ hire: '2026-07-10' }, '2026-07').proDed]).toEqual([0, 800]);
    // A full February counts as a whole month, but ending one day sooner pays 27 days and deducts
    // 3.
    expect([pay({ end: '2026-02-28' }, '2026-02').proDed, pay({ end: '2026-02-27' }, '2026-02').proDed]).toEqual([0, 300]);
    expect(pay({ hire: '2026-08-01' }, '2026-07').proDed).toBe(3000);
  });

  test('unpaid leave after the last day takes nothing more', () => {
    S.leaves.push(leave('unpaid', '2026-04-10', '2026-04-20', { paid: false }));
    const { proDed, lvDed } = pay({ end: '2026-04-15' });
    // Fifteen days employed earn 1500, and the unpaid days from the 10th to the 15th take 600. The
    // 16th to the 20th are already gone with the part month.
    expect(3000 - proDed - lvDed).toBe(900);
  });

  test('deductions never take more than the pay', () => {
    S.payItems = [
      { id: 'a', emp: 'e1', period: '2026-04', kind: 'ded', type: 'penalty', amount: 7000 },
      { id: 'b', emp: 'e1', period: '2026-04', kind: 'earn', type: 'bonus', amount: 500 },
    ];
    // The penalty of 7000 stops at the wage plus the bonus, 3000 + 500.
    expect(pay({})).toMatchObject({ pen: 3500, add: 500 });
  });

  test('overtime adds half of the basic wage to the full one', () => {
    S.attendance = [{ id: HC.attId('2026-04', 'e1'), period: '2026-04', emp: 'e1', days: { '05': { st: 'P', ot: 10 } } }];
    // An hour is 6000 / 240 = 25 plus half of 4000 / 240, 8.33; ten hours make 333.33.
    expect(pay({ other: 2000, basic: 4000 }, '2026-04', { att: true }).ot).toBe(333.33);
  });
});

test('advances are recovered by instalments; a typed deduction fills them one after the other', () => {
  const loan = (id: string, amount: number): Loan =>
    ({ id, no: '', emp: 'e1', amount, months: 3, start: '2026-01', date: '', status: 'open', disb: 'v' }) as Loan;
  // Advance `c` has no `disb` and so never falls due below.
  S.loans = [loan('a', 100), loan('b', 500), { ...loan('c', 900), disb: undefined }];
  expect(HC.loansDue(S, 'e1', '2026-02')).toEqual([
    { id: 'a', amt: 33.33 },
    { id: 'b', amt: 166.67 },
  ]);
  const spread = (amount: number) => HC.allocLoans(S, 'e1', '2026-02', amount).map(({ amt }) => amt);
  // 150 fills `a` with 100 and leaves 50 for `b`. Of 700 only the 600 owed is placed, and before
  // the start month nothing is due.
  expect([spread(150), spread(700), HC.loansDue(S, 'e1', '2025-12')]).toEqual([[100, 50], [100, 500], []]);
});

test('numbers that a record holds already are passed over', () => {
  S.hrReqs.push({ id: 'r', no: 'HRQ-00007', emp: 'e1', type: 'other', created: '', status: 'hr', steps: [], data: {} });
  S.seq['hrq'] = 6;
  // The counter moves from 6 to 7, finds that number held, and stays at 8.
  expect([HC.nextNo(S, 'hrq', 'HRQ-'), S.seq['hrq']]).toEqual(['HRQ-00008', 8]);
});
