/*
 * Tests the checks on HR settings, shifts and clock-in sites, and the reading of coordinates from
 * map links. Most cases sit in tables that pair an input with the expected message or result, and
 * refusal turns a thrown refusal into its text. Several inputs lie just past a limit, so that
 * moving the limit shows.
 */
import { beforeEach, expect, test } from 'vitest';
import { S } from '../kernel/state.ts';
import { openCompany, refusal } from '../ledger/testing/testing.ts';
import { coordinatesIn } from './attendance/map-link.rules.ts';
import { deleteShift, saveShift } from './attendance/shifts.ts';
import { saveSite } from './attendance/work-sites.ts';
import { DEF } from './basics.rules.ts';
import type { Shift, WorkSite } from './records.rules.ts';
import { checkedSettings } from './settings.rules.ts';

// The tests write to S, for instance the country or the shifts, so a company is opened before each
// one.
beforeEach(() => {
  openCompany();
});

/**
 * Starts from the defaults, so that a case names only what differs.
 */
const checked = (changes: object) => checkedSettings(S, { ...DEF, basis: 'calendar', eosWage: 'full', ...changes });

test('settings: empty fields get defaults, and minimums hold', () => {
  const cleared = { hours: 0, grace: 0, early: 0, otRate: 0, annual: 0, annual5: 0, alertDays: 0, maxAcc: 0, start: '' };
  // The two leave figures and the overtime factor come from the company's country, the others from
  // DEF.
  expect(checked(cleared)).toMatchObject({
    hours: 8,
    grace: 0,
    early: 0,
    otRate: 1.5,
    annual: 21,
    annual5: 30,
    alertDays: 60,
    maxAcc: 100,
    start: '08:00',
  });
  // Here 5 is raised to 10 and -3 to 0. Twelve hours, the upper limit, and a week without rest
  // days are accepted.
  expect(checked({ maxAcc: 5, grace: -3, hours: 12, weekend: [], payAcct: 'sa03 80' })).toMatchObject({
    maxAcc: 10,
    grace: 0,
    payAcct: 'SA0380',
  });
  // The first case breaks two rules, which shows that the rest days are checked before the hours.
  const cases: [changes: object, refused: string][] = [
    [{ weekend: [0, 1, 2, 3], hours: 0.5 }, 'Up to three weekly rest days'],
    [{ geo: true }, 'Add at least one clock-in site before requiring it'],
    [{ end: '08:00' }, 'The shift end must be after its start'],
    [{ hours: 0.5 }, 'Daily hours must be between 1 and 12'],
    [{ annual: 20 }, 'Annual leave cannot be less than 21 days by law'],
    [{ annual5: 29 }, 'Leave after five years cannot be less than 30 days'],
    [{ otRate: 1.25 }, 'The overtime factor cannot be below 1.5'],
  ];
  // The input is compared along with the message, so a failure shows which case it was.
  for (const [changes, refused] of cases) expect([changes, refusal(() => checked(changes))]).toEqual([changes, refused]);
  S.settings.company.country = 'AE';
  // The default annual leave is a filled-in figure, so it isn't replaced by the country's 30 days
  // and is refused as too low.
  expect(refusal(() => checked({}))).toBe('Annual leave cannot be less than 30 days by law');
});

test('a shift ends on the day it starts, and stays while an employee has it', () => {
  const shift: Omit<Shift, 'id'> = {
    ar: 'مسائية',
    en: '',
    start: '14:00',
    end: '22:00',
    grace: null,
    days: [0, 1],
    active: true,
  };
  // Both the name and the days are missing; the name is reported first.
  expect(refusal(() => saveShift('', { ...shift, ar: '', days: [] }))).toBe('Shift name is required');
  expect(refusal(() => saveShift('', { ...shift, end: '06:00' }))).toMatch(/^The end must be after the start\. .*23:59/);
  expect(refusal(() => saveShift('', { ...shift, days: [] }))).toBe('Choose at least one working day');
  saveShift('', shift);
  const { id } = S.shifts[0] as Shift;
  // Saving with an id replaces the shift instead of adding one. The grace of 0 must stay 0 and not
  // turn into null.
  saveShift(id, { ...shift, grace: 0 });
  expect(S.shifts).toEqual([{ ...shift, id, grace: 0 }]);

  // The employee is inactive on purpose: even so, the shift can't be deleted.
  const employee = { id: 'e1', code: 'E-001', ar: 'سالم', en: 'Salem', shift: id, active: false };
  S.employees.push(employee);
  expect(refusal(() => deleteShift(id))).toBe('Employees have this shift, or had it');
  S.employees.pop();
  deleteShift(id);
  expect(S.shifts).toEqual([]);
});

test('a clock-in site needs a position on earth and a sensible radius', () => {
  // Latitude 90 is the limit itself and must pass, as the last case with no changes shows; 90.01
  // is refused.
  const site: Omit<WorkSite, 'id'> = { ar: 'المكتب', en: '', lat: 90, lng: 46.6753, radius: 150, active: true };
  // The point 0, 0 lies within range but is refused all the same. A radius of 19 is one below the
  // minimum.
  const cases: [changes: object, refused: string][] = [
    [{ ar: '', lat: 91 }, 'Site name is required'],
    [{ lat: Number.NaN }, 'Enter valid coordinates'],
    [{ lat: 90.01 }, 'Enter valid coordinates'],
    [{ lat: 0, lng: 0 }, 'Enter valid coordinates'],
    [{ radius: 19 }, 'Radius must be 20 to 5000 m'],
    [{}, 'not refused'],
  ];
  for (const [changes, refused] of cases)
    expect([changes, refusal(() => saveSite('', { ...site, ...changes }))]).toEqual([changes, refused]);
});

test('coordinates are read from map links', () => {
  // In the first link the pair after @ wins over the one in the data part. Whole numbers such as
  // '24, 46' aren't taken for coordinates.
  const cases: [text: string, found: unknown][] = [
    ['https://maps.example/place/X/@24.70,46.60,15z/data=!3d24.71!4d46.67', [24.7, 46.6]],
    ['https://maps.example/?api=1&query=24.7136%2C46.6753', [24.7136, 46.6753]],
    ['https://maps.example/?q=24.7136, 46.6753', [24.7136, 46.6753]],
    ['https://maps.example/data=!3d-24.71!4d46.67', [-24.71, 46.67]],
    [' 24.7136 , 46.6753 ', [24.7136, 46.6753]],
    ['24, 46', undefined],
    ['https://maps.example/short', undefined],
  ];
  for (const [text, found] of cases) {
    const position = coordinatesIn(text);
    // When nothing was found, && passes undefined on, to match the table.
    expect([text, position && [position.lat, position.lng]]).toEqual([text, found]);
  }
});
