/*
 * Runs the portal's actions and view against a small company, with the clock given as an argument
 * so that results do not depend on the day of the run. Salem (e1) reports to Mona (e2), who has no
 * manager, and Ali (e3) has left. Each test starts from fresh books, while the steps inside one
 * test build on each other. Refusals are compared by their English text.
 */
import { beforeEach, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { openCompany, refusal } from '../../ledger/testing/testing.ts';
import { essApply, essPunch, type PortalRequest, type PunchAsked } from './portal.rules.ts';
import { essView } from './portal-view.rules.ts';

/** A working Wednesday, at a clock time in Riyadh. */
const at = (time: string): string => `2026-07-15T${time}:00+03:00`;
const apply = (employee: string, act: string, asked: PortalRequest) => essApply(S, employee, act, asked, at('10:00')).req;
const punch = (time: string, asked: PunchAsked = {}) => essPunch(S, 'e1', asked, at(time));

beforeEach(() => {
  openCompany((d) => {
    d.employees.push(
      {
        id: 'e1',
        code: 'E-001',
        ar: 'سالم',
        en: 'Salem',
        hire: '2026-01-01',
        basic: 1000,
        mgr: 'e2',
        iban: 'SA0380000000608010167519',
      },
      { id: 'e2', code: 'E-002', ar: 'منى', en: 'Mona', hire: '2020-01-01', basic: 2000 },
      { id: 'e3', code: 'E-003', ar: 'علي', en: 'Ali', hire: '2020-01-01', end: '2026-07-01' },
    );
    // Empty settings make the tests run on the defaults, which a test then changes through
    // S.hrSet.
    Object.assign(d, { hrReqs: [], leaves: [], attendance: [], workSites: [], hrSet: {} });
  });
});

test('a request goes to the manager, then to human resources; only its own people move it', () => {
  // 2 August 2026 is a Sunday and the 6th a Thursday, which makes five days with both ends
  // counted.
  const request = apply('e1', 'req', { type: 'leave', lt: 'annual', from: '2026-08-02', to: '2026-08-06' });
  expect(request).toMatchObject({ no: 'HRQ-00001', status: 'mgr', mgr: 'e2', data: { days: 5 } });
  expect(refusal(() => apply('e1', 'decide', { id: request.id, ok: true }))).toBe('This request is not from your team');
  // A decision without ok counts as a rejection, and a rejection needs a reason.
  expect(refusal(() => apply('e2', 'decide', { id: request.id }))).toBe('Enter a reason for rejecting');
  expect(refusal(() => apply('e2', 'cancel', { id: request.id }))).toBe("You cannot cancel another employee's request");
  expect(apply('e2', 'decide', { id: request.id, ok: true }).status).toBe('hr');
  // The request has moved on to human resources but stays in Mona's view, because she signed a
  // step.
  expect(essView(S, 'e2', at('10:00')).teamReqs).toMatchObject([{ id: request.id, empCode: 'E-001' }]);
  const [asked] = essView(S, 'e1', at('10:00')).reqs;
  expect(asked?.steps.map(({ name, en }) => [name, en])).toEqual([
    ['سالم', 'Salem'],
    ['منى', 'Mona'],
  ]);
  expect(apply('e1', 'cancel', { id: request.id }).status).toBe('cancelled');
  expect(refusal(() => apply('e1', 'cancel', { id: request.id }))).toBe('A decided request cannot be cancelled');
  // Mona has no manager, so her request starts at 'hr'. 'constructor' is a name that plain objects
  // inherit; it must not pass as a letter kind and falls back to 'salary'.
  expect(apply('e2', 'req', { type: 'letter', kind: 'constructor' })).toMatchObject({
    status: 'hr',
    data: { kind: 'salary', lang: 'ar' },
  });
});

// With a wage of 1000 the limit is six times that: 6000 passes and 6001 does not. The 24.6 months
// round to 25, one above the maximum.
test.each<[string, PortalRequest, string]>([
  ['e1', { type: 'constructor' }, 'Invalid request type'],
  ['e1', { type: 'advance', amount: 0 }, 'Enter the advance amount'],
  ['e1', { type: 'advance', amount: 6001 }, 'The advance amount is too large'],
  ['e1', { type: 'advance', amount: 6000, months: 24.6 }, 'Instalments must be between 1 and 24'],
  ['e1', { type: 'other', subject: ' ' }, 'Enter a subject'],
  ['e3', { type: 'other', subject: 'x' }, 'The employee has left the company'],
  ['e9', { type: 'other', subject: 'x' }, 'Employee record not found'],
])('%s may not ask for %o', (employee, asked, reason) => {
  expect(refusal(() => apply(employee, 'req', asked))).toBe(reason);
});

test('clocking in opens before the shift and closes with it; clocking out has no end', () => {
  expect(refusal(() => punch('05:59'))).toBe('Clock-in opens at 06:00 (shift 08:00–17:00)');
  expect(refusal(() => punch('17:01'))).toBe("Today's shift has ended (17:00)");
  // Clocking out skips the check of the shift hours, so the missing clock-in is what refuses it.
  expect(refusal(() => punch('09:00', { kind: 'out' }))).toBe('Clock in first');
  expect(punch('08:20')).toMatchObject({ time: '08:20', late: 20 });
  expect(refusal(() => punch('08:30'))).toBe('You already clocked in today at 08:20');
  punch('17:00', { kind: 'out' });
  // A later clock-out replaces the earlier one, as the 23:00 below shows.
  punch('23:00', { kind: 'out' });
  expect(essView(S, 'e1', at('23:30')).punch).toMatchObject({ in: '08:20', out: '23:00' });
});

test('on a rest day, clocking in is offered where the company allows it, and nobody is late', () => {
  const friday = '2026-07-17T10:00:00+03:00';
  expect(refusal(() => essPunch(S, 'e1', {}, friday))).toContain('Today is not a working day');
  S.hrSet = { offDayPunch: true };
  expect(essView(S, 'e1', friday).punch).toMatchObject({ off: true, offDayPunch: true });
  // 10:00 would be two hours late on a working day with the 08:00 shift.
  expect(essPunch(S, 'e1', {}, friday)).toMatchObject({ time: '10:00', late: 0 });
});

test('with a zone the device must be within it, and know where it is', () => {
  S.hrSet = { geo: true };
  // The clock stands at the start of the shift, so the hours never cause the refusal.
  const from = (lat: number, acc = 10) => refusal(() => punch('08:00', { lat, lng: 46.7, acc }));
  expect(from(24.7)).toBe('No clock-in sites are set up yet. Contact HR');
  S.workSites.push({ id: 's', ar: 'المقر', en: 'Head office', lat: 24.7, lng: 46.7, radius: 100 });
  // A thousandth of a degree of latitude is about 111 m, just outside the zone of 100 m.
  expect(from(24.701)).toBe('You are outside the clock-in zone. Nearest site: Head office, 111 m away (zone 100 m)');
  // Accuracy is checked before distance, so this message wins although the device is also too far
  // away.
  expect(from(24.701, 150)).toContain('Location accuracy is too low (150 m)');
  expect(refusal(() => punch('08:00', { lat: 0, lng: 0 }))).toContain('Your location is unavailable');
  // The refusals above recorded nothing, so this is still the first clock-in of the day. 0.0001
  // degrees is 11 m.
  expect(punch('08:00', { lat: 24.7001, lng: 46.7, acc: 10 })).toMatchObject({ site: 'المقر', dist: 11, day: { inSite: 's' } });
});

test('the view shows an employee what is theirs, with the end of the bank account alone', () => {
  const view = essView(S, 'e1', at('10:00'));
  expect(view.emp).toMatchObject({ iban: '•••• 7519', mgr: { en: 'Mona' }, gross: 1000 });
  expect(view.team).toEqual([]);
  // Ali is missing from the team: he has no manager set and left on 1 July.
  expect(essView(S, 'e2', at('10:00')).team).toMatchObject([{ id: 'e1', onLeave: false, off: false }]);
  expect(essView(S, 'e2', '2026-07-17T10:00:00+03:00').team).toMatchObject([{ id: 'e1', off: true }]);
});
