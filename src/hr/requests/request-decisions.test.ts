/*
 * Takes requests from their submission in the portal to the decision by human resources, and
 * checks the request, its steps and the records that follow. The tests share the state `S`, which
 * is set up anew before each one.
 */
import { beforeEach, expect, test } from 'vitest';
import { nowISO } from '../../kernel/clock.ts';
import { S } from '../../kernel/state.ts';
import { openCompany, refusal } from '../../ledger/testing/testing.ts';
import { essApply, type PortalRequest } from '../portal/portal.rules.ts';
import { approveHrRequest, hrRequest, issueLetter, rejectHrRequest } from './requests.ts';

beforeEach(() => {
  // `e1` has `e2` as manager, so a request by `e1` starts in the status `mgr`.
  openCompany((d) => {
    const person = (id: string, mgr = '') => ({ id, code: id, ar: id, en: id, hire: '2020-01-01', basic: 6000, mgr });
    d.employees.push(person('e1', 'e2'), person('e2'));
  });
});

const ask = (asked: PortalRequest): string => essApply(S, 'e1', 'req', asked, nowISO()).req.id;

test('an approved leave is recorded once, and not over another leave', () => {
  const dates = { type: 'leave', lt: 'annual', from: '2026-08-05', to: '2026-08-09' };
  const id = ask(dates);
  // Human resources need not wait for the manager.
  approveHrRequest(id, '');
  // Both end dates count: 5 to 9 August is 5 days.
  expect(S.leaves).toMatchObject([{ emp: 'e1', days: 5, paid: true, req: id, status: 'approved' }]);
  expect(hrRequest(id)).toMatchObject({
    status: 'approved',
    leave: S.leaves[0]?.id,
    steps: [{ act: 'submit' }, { act: 'hr-ok' }],
  });
  expect(refusal(() => approveHrRequest(id, ''))).toBe('The request is already decided');
  expect(refusal(() => rejectHrRequest(id, 'late'))).toBe('The request is already decided');

  const later = ask({ ...dates, from: '2026-09-03', to: '2026-09-07' });
  // The recorded leave is moved only after the second request was submitted, so the clash on 3 and
  // 4 September first exists at approval.
  Object.assign(S.leaves[0] ?? {}, { from: '2026-09-01', to: '2026-09-04' });
  expect(refusal(() => approveHrRequest(later, ''))).toContain('overlap');
  // The refused approval must leave everything as it was: the request still waits and there is
  // still one leave.
  expect([hrRequest(later)?.status, S.leaves.length]).toEqual(['mgr', 1]);
});

test('an approved advance starts in the next month; a rejection needs its reason', () => {
  const id = ask({ type: 'advance', amount: 3000, months: 6 });
  // A single space counts as no reason.
  expect(refusal(() => rejectHrRequest(id, ' '))).toBe('Enter a reason for rejecting');
  approveHrRequest(id, '');
  expect(S.loans).toMatchObject([{ emp: 'e1', amount: 3000, months: 6, start: '2026-08', req: id }]);
  expect(hrRequest(id)?.loan).toBe(S.loans[0]?.id);
  const other = ask({ type: 'advance', amount: 100 });
  rejectHrRequest(other, 'Not now');
  // The empty object accepts any first step, but the number of steps must still match.
  expect(hrRequest(other)).toMatchObject({ status: 'rejected', steps: [{}, { act: 'hr-no', note: 'Not now' }] });
});

test('a letter completes its request, and only once', () => {
  const id = ask({ type: 'letter', kind: 'noc' });
  // Issued before approval, the letter leaves the request waiting.
  issueLetter('e1', 'noc', id);
  expect(hrRequest(id)?.status).toBe('mgr');
  approveHrRequest(id, '');
  for (const _ of [1, 2]) issueLetter('e1', 'noc', id);
  // Two more letters after approval add a single `done` step.
  expect(hrRequest(id)).toMatchObject({ status: 'done', steps: [{}, { act: 'hr-ok' }, { act: 'done' }] });
  // The audit still has all three letters: one before the approval and two after it.
  expect(S.audit.filter(({ what }) => what === 'letter')).toHaveLength(3);
});
