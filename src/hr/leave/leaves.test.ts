/*
 * Checks recording and cancelling leave against a small company with one employee, including how
 * posted payrolls limit both. The first two tests go through the operations and read refusals as
 * text, or the notes left in GATE. The overlap test instead hands records straight to the book
 * rules, as happens when a second user's leave arrives from elsewhere. The last one checks the
 * date window of leavesAround.
 */
import { beforeEach, expect, test } from 'vitest';
import { GATE, S } from '../../kernel/state.ts';
import { booksOf } from '../../ledger/books.ts';
import { addDays } from '../../ledger/dates.ts';
import type { PayrollRun } from '../../ledger/records.ts';
import { judge } from '../../ledger/rules/book-rules.ts';
import { openCompany, refusal } from '../../ledger/testing/testing.ts';
import { leavesAround } from '../dashboard.rules.ts';
import type { Leave } from '../records.rules.ts';
import { cancelLeave, recordLeave } from './leaves.ts';

// Each test gets a newly opened company, which is why numbering can be expected to start at
// LV-00001.
beforeEach(() => {
  openCompany((d) => {
    d.employees.push({ id: 'e1', code: 'E-001', ar: 'سالم', en: 'Salem', hire: '2020-01-01', basic: 3000 });
  });
});

const record = (type: string, from: string, to: string): Leave => recordLeave({ emp: 'e1', type, from, to, note: '' });

test('leave is recorded as approved and cancelled once', () => {
  expect(refusal(() => recordLeave({ emp: '', type: 'annual', from: '', to: '', note: '' }))).toBe('Choose the employee');
  const annual = record('annual', '2026-07-14', '2026-07-16');
  expect(annual).toMatchObject({ no: 'LV-00001', days: 3, paid: true, status: 'approved' });
  // Both periods contain 16 July, and one shared day is enough to refuse, even for a different
  // type.
  expect(refusal(() => record('sick', '2026-07-16', '2026-07-17'))).toBe('Another leave or leave request overlaps this period');
  cancelLeave(annual.id);
  expect(refusal(() => cancelLeave(annual.id))).toBe('This leave is cancelled or no longer exists');
  // The same period is accepted once the annual leave is cancelled. The number is the second one,
  // so the refused attempts used none.
  expect(record('sick', '2026-07-16', '2026-07-17').no).toBe('LV-00002');
});

test('unpaid leave in a posted payroll stays; paid leave can be cancelled', () => {
  const unpaid = record('unpaid', '2026-06-28', '2026-07-02');
  const annual = record('annual', '2026-07-05', '2026-07-06');
  // This run has no list of leaves, so whether a leave counts as deducted depends on its paid
  // flag. The unpaid leave starts in June but reaches July, and is therefore caught by the July
  // run.
  S.payrolls.push({ id: 'r', status: 'posted', period: '2026-07', lines: [{ emp: 'e1' }] } as PayrollRun);
  expect(refusal(() => cancelLeave(unpaid.id))).toBe('This leave is in a posted payroll. Cancel the payroll first');
  expect(refusal(() => cancelLeave(annual.id))).toBe('not refused');

  // Recording after the posting is allowed; the user gets a message instead of a refusal.
  record('unpaid', '2026-07-20', '2026-07-21');
  expect(GATE.msg).toMatch('already posted without deducting them');
});

test('two users cannot record leave for the same day', () => {
  const first = record('annual', '2026-07-14', '2026-07-16');
  const second = { ...first, id: 'x', no: 'LV-00002', from: '2026-07-16', to: '2026-07-20' };
  // Judges a leave without recording it, so the checks in recordLeave can't hide a gap in the book
  // rules.
  const wrong = (after: Leave): string[] =>
    judge(booksOf(S), [{ list: 'leaves', after }]).map(({ rule, en }) => `${rule}: ${en}`);
  const refused = 'leave: Salem already has leave on some of these days';
  // The set ignores repeats, so the test doesn't depend on how often the rule reports the clash.
  expect(new Set(wrong({ ...second, type: 'sick' }))).toEqual(new Set([refused]));
  // Either change alone removes the clash: cancelled leave takes up no days, and 17 July is the
  // day after the first leave ends.
  const others: Partial<Leave>[] = [{ status: 'cancelled' }, { from: '2026-07-17' }];
  for (const other of others) expect(wrong({ ...second, type: 'sick', ...other })).toEqual([]);

  // Every pair of periods around the first leave.
  for (let from = '2026-06-25'; from < '2026-07-20'; from = addDays(from, 1))
    for (let days = 0; days < 30; days++) {
      // The loops try 25 start days with 30 lengths each, 750 periods in all; days = 0 is a leave
      // of one day. The period is part of the compared value so that a failure shows which one it
      // was.
      const period = { from, to: addDays(from, days) };
      const overlaps = from <= first.to && period.to >= first.from;
      expect([period, wrong({ ...second, type: 'sick', ...period }).length > 0]).toEqual([period, overlaps]);
    }
});

test('the overview counts the leaves of today and of the next 30 days', () => {
  for (const [from, to] of [
    ['2026-07-15', '2026-07-15'],
    ['2026-08-14', '2026-08-14'],
    ['2026-07-16', '2026-07-16'],
    ['2026-08-15', '2026-08-15'],
  ] as const)
    record('other', from, to);
  // Thirty days after 15 July is 14 August, which is still counted, while 15 August is not.
  // Today's leave belongs to now and isn't repeated in next.
  const { now, next } = leavesAround(S, '2026-07-15');
  expect([now, next].map((leaves) => leaves.map(({ from }) => from))).toEqual([['2026-07-15'], ['2026-07-16', '2026-08-14']]);
});
