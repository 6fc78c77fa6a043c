/*
 * Tests the hours and the spreading of payroll against a freshly opened company. Hours are entered
 * and approved, a payroll is prepared and posted, and the resulting entry is compared with amounts
 * that follow from the hours. The later tests check how the entry and its payroll depend on each
 * other when one is deleted, reversed or cancelled.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { addDays } from '../../ledger/dates.ts';
import { cancelPayroll, postPayroll, preparePayroll } from '../../ledger/payroll/payroll.ts';
import { deleteDraft, postDraft, reverseEntry } from '../../ledger/posting/posting.ts';
import type { Employee } from '../../ledger/records.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { ledgerOf, openCompany, refusal, refusedAfter } from '../../ledger/testing/testing.ts';
import { fewHours, spreadPayroll } from './payroll-by-hours.ts';
import { install, spreadEntry } from './payroll-spread.ts';
import { copyWeek, decideWeek, enterHours, isApproved, weekOf } from './timesheets.ts';

// Wraps cancelPayroll once for all tests. Without it, cancelling would not be refused with the
// message about spread payrolls.
install();

const person = (id: string, more: Partial<Employee>): Employee => ({ id, code: id, ar: id, en: id, gosi: false, ...more });

// The employees differ in where their salary is posted: Site belongs to project P2, the others to
// administration. Admin and Clerk share a cost center, so their credits can be merged.
beforeEach(() => {
  openCompany((d) => {
    d.projects.push({ id: 'P2', code: 'P2', ar: 'ثانٍ', en: 'Second', cc: 'CC2' }, { id: 'P3', code: 'P3', ar: '', en: 'Third' });
    d.employees.push(
      person('Admin', { basic: 10_000, cc: 'CC1' }),
      person('Site', { basic: 9000, dept: 'project', proj: 'P2' }),
      person('Idle', { basic: 5000 }),
      person('Clerk', { basic: 2000, cc: 'CC1' }),
    );
  });
});

const stored = (): [string, number, string][] => S.timesheets.map(({ proj, hrs, st }) => [proj, hrs, st]);

describe('hours', () => {
  test('are kept between 0 and 24, and 0 removes the entry', () => {
    const enter = (proj: string, hrs: number): boolean => enterHours('Admin', '2026-06-01', proj, hrs);
    // 30 is stored as 24. The last two calls return false because they change nothing: there is no
    // P2 entry to remove, and P1 already has 24.
    expect([enter('P1', 30), enter('', 7.25), enter('P2', -3), enter('P1', 24)]).toEqual([true, true, false, false]);
    expect(stored()).toEqual([
      ['P1', 24, 'draft'],
      ['', 7.25, 'draft'],
    ]);
    // A figure that is not a number counts as 0 and removes the entry.
    enter('P1', Number.NaN);
    expect(stored()).toEqual([['', 7.25, 'draft']]);
  });

  test('of an approved week stay until it is opened again, and are copied as drafts', () => {
    expect(refusal(() => copyWeek('Admin', '2026-06-08'))).toBe('No hours last week');
    enterHours('Admin', '2026-06-07', 'P1', 8);
    decideWeek('Admin', '2026-06-01', true);
    // 7 June is the Sunday of the week that starts on 1 June, so the approval covers it.
    expect([isApproved(weekOf('Admin', '2026-06-01')), enterHours('Admin', '2026-06-07', 'P1', 4)]).toEqual([true, false]);
    copyWeek('Admin', '2026-06-08');
    expect(weekOf('Admin', '2026-06-08')).toMatchObject([{ date: '2026-06-14', proj: 'P1', hrs: 8, st: 'draft' }]);
    expect(refusal(() => copyWeek('Admin', '2026-06-08'))).toBe('This week already has hours');
    decideWeek('Admin', '2026-06-01', false);
    expect(enterHours('Admin', '2026-06-07', 'P1', 0)).toBe(true);
  });
});

describe('payroll by hours', () => {
  // Enters all hours on one day and approves that week, since only approved hours move pay.
  const work = (emp: string, hours: Record<string, number>): void => {
    for (const [proj, hrs] of Object.entries(hours)) enterHours(emp, '2026-06-02', proj, hrs);
    decideWeek(emp, '2026-06-01', true);
  };

  test('moves gross pay to the projects in a draft that tells no single salary, once', () => {
    work('Admin', { P1: 15, '': 5 });
    work('Clerk', { P1: 6 });
    work('Site', { P2: 10, P3: 5, '': 3 });
    // Idle's hours stay a draft and must not appear in the entry.
    enterHours('Idle', '2026-06-02', 'P1', 8);
    expect(refusal(() => spreadPayroll('2026-06'))).toBe('No posted payroll for this month');
    postPayroll(preparePayroll('2026-06').id);

    const draft = spreadPayroll('2026-06');
    // Admin moves 10,000 × 15 / 20 = 7,500 and Clerk the full 2,000, merged into 9,500. Site moves
    // 9,000 × 5 / 18 = 2,500 to P3; the hours on its own project P2 and the internal ones stay
    // where the payroll put them.
    expect(ledgerOf(draft)).toEqual([
      'Dr Project staff salaries 9,500.00 · P1',
      'Cr Administrative salaries 9,500.00 · CC1',
      'Dr Project staff salaries 2,500.00 · P3',
      'Cr Project staff salaries 2,500.00 · P2',
    ]);
    expect(draft).toMatchObject({ date: '2026-06-30', ref: 'TS-2026-06', status: 'draft' });
    expect(JSON.stringify(draft)).not.toContain('Admin');
    expect(refusal(() => spreadPayroll('2026-06'))).toBe('The allocation entry for this month already exists');
    // Deleting the draft frees the month, so the entry can be prepared again.
    deleteDraft(draft.id);
    postDraft(spreadPayroll('2026-06').id);
    expect([spreadEntry('2026-06')?.status, checkBooks(S)]).toEqual(['posted', []]);
  });

  test('moves no more than the gross pay for minutes on several projects', () => {
    work('Admin', { P1: 0.125, P2: 0.125 });
    postPayroll(preparePayroll('2026-06').id);
    // Each project gets exactly half. Had 0.125 been rounded to 0.13 of 0.25 hours, each would get
    // 5,200, more than the gross pay together.
    expect(spreadPayroll('2026-06').lines).toMatchObject([{ dr: 5000 }, { dr: 5000 }, { cr: 10_000 }]);
  });

  test('names whose pay would move by few hours of the month', () => {
    const weeks = ['2026-06-01', '2026-06-08', '2026-06-15'];
    // Idle works three hours a day.
    S.shifts = [{ id: 'am', ar: 'am', en: 'am', start: '09:00', end: '12:00', days: [0, 1, 2, 3, 4] }];
    // Idle is the third employee added above; changing that order would give the shift to somebody
    // else.
    Object.assign(S.employees[2] as object, { shift: 'am' });
    for (const monday of weeks) {
      for (const [emp, hours] of [
        ['Clerk', 8],
        ['Idle', 3],
      ] as const) {
        for (let day = 0; day < 5; day++) enterHours(emp, addDays(monday, day), 'P1', hours);
        decideWeek(emp, monday, true);
      }
    }
    work('Admin', { P1: 6, '': 2 });
    work('Site', { P2: 8 });
    // Idle's 45 hours suffice because the shift limits a day to three hours: even 30 such days
    // make 90, half of which is 45. Site has few hours too, but all on its own project, so no pay
    // moves. Admin moves 6 of 8 hours, a share of 0.75.
    expect(fewHours(postPayroll(preparePayroll('2026-06').id))).toEqual([{ emp: 'Admin', hours: 8, share: 0.75 }]);
  });

  test('can be done again after a reversal; until then the payroll stands', () => {
    work('Admin', { P1: 15 });
    const { id } = postPayroll(preparePayroll('2026-06').id);
    // No entry exists yet when the payroll is cancelled, so the wrapper has nothing to object to;
    // the book rule refuses the combination.
    expect(
      refusedAfter(
        () => cancelPayroll(id),
        () => spreadPayroll('2026-06'),
      ),
    ).toEqual(['payroll of a spread']);
    const spread = postDraft(spreadPayroll('2026-06').id);
    const reason = expect.stringMatching('payroll is spread over projects');
    expect(refusal(() => cancelPayroll(id))).toEqual(reason);
    // A reversed entry no longer counts as the month's spread, which allows a new one. The new
    // draft then blocks the cancellation just as the posted entry did.
    reverseEntry(spread.id);
    const again = spreadPayroll('2026-06');
    expect([refusal(() => cancelPayroll(id)), checkBooks(S)]).toEqual([reason, []]);
    deleteDraft(again.id);
    cancelPayroll(id);
    // With the reversal, the deleted draft and the cancelled payroll, nothing may remain on either
    // salary account.
    expect([bal('5101', { proj: 'P1' }), bal('5201'), checkBooks(S)]).toEqual([0, 0, []]);
  });

  test('is refused when all hours belong where the payroll has posted them', () => {
    // P2 is Site's own project and the rest is internal, so neither produces a line.
    work('Site', { P2: 10, '': 6 });
    postPayroll(preparePayroll('2026-06').id);
    expect(refusal(() => spreadPayroll('2026-06'))).toMatch('No approved hours on projects other than');
  });
});
