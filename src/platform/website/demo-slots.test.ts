/*
 * Checks which days offer demos and how far ahead a slot must be. The moments are written with the
 * offset +03:00, so the results don't depend on the machine's time zone.
 */
import { expect, test } from 'vitest';
import { demoDays, isInTime } from './demo-slots.rules.ts';

test.each([
  ['Thursday evening', '2026-11-19T20:00', '2026-11-22'],
  ['Saturday', '2026-11-21T09:00', '2026-11-22'],
  ['Sunday just after midnight in Riyadh, still Saturday in London', '2026-11-22T00:30', '2026-11-23'],
])('the next day with demos, seen from %s', (_, riyadh, first) => {
  const days = demoDays(Date.parse(`${riyadh}+03:00`));
  expect(days[0]).toBe(first);
  expect(days).toHaveLength(10);
  expect(days.some((day) => [5, 6].includes(new Date(day).getUTCDay()))).toBe(false);
});

test('demos are booked twelve hours ahead', () => {
  const at = (time: string) => Date.parse(`2026-11-22T${time}+03:00`);
  const open = (time: string) => ['10:00', '11:00'].map((hour) => isInTime(`2026-11-23T${hour}`, at(time)));
  // At 23:00:00 the slot at 11:00 is exactly twelve hours away and still open; one second later it
  // is closed.
  expect([open('20:30:00'), open('23:00:00'), open('23:00:01')]).toEqual([
    [true, true],
    [false, true],
    [false, false],
  ]);
});
