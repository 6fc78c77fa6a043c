/*
 * Checks which backup times `keptBackups` retains and when `nextTime` schedules the next run. The
 * times are fixed and `now` is passed in, so the results don't depend on the day of the test.
 */
import { expect, test } from 'vitest';
import { nextTime } from '../../src/kernel/riyadh.ts';
import { keptBackups } from './kept-backups.ts';

const DAY = 86_400_000;
const at = (text: string): number => Date.parse(text);
const kept = (times: readonly string[], now: string): string[] =>
  [...keptBackups(times.map(at), at(now))].map((time) => new Date(time).toISOString().slice(0, 16));

test('of two years with a backup every night, 14 days and the first of 12 more months stay', () => {
  const nights = Array.from({ length: 730 }, (_, n) => at('2025-01-01T01:00Z') + n * DAY);
  // As it happens: each night deletes from what the night before has left.
  let held: number[] = [];
  for (const night of nights) held = [...keptBackups([...held, night], night)];
  const days = held.map((time) => new Date(time).toISOString().slice(0, 10));
  expect(days.slice(-14)).toEqual(nights.slice(-14).map((time) => new Date(time).toISOString().slice(0, 10)));
  // The last night is 2026-12-31, so the 14 days begin on 18 December and the oldest month is
  // 2025-12. With December 2026 that makes 13 firsts.
  expect(days.slice(0, -14)).toEqual([
    '2025-12-01',
    ...Array.from({ length: 12 }, (_, n) => `2026-${String(n + 1).padStart(2, '0')}-01`),
  ]);
});

test('neither backups by hand nor a long stop push out older days', () => {
  const old = ['2026-03-02T01:00', '2026-03-03T01:00'].map((time) => `${time}Z`);
  const byHand = Array.from({ length: 20 }, (_, n) => `2026-06-10T10:${n + 10}Z`);
  // All 20 manual backups share one day, so there are three days in all, and 2 + 20 stay.
  expect(kept([...old, ...byHand], '2026-06-10T12:00Z')).toHaveLength(22);
});

test('backups from a time when the clock was ahead replace none of the last days', () => {
  const ahead = Array.from({ length: 14 }, (_, n) => `2029-01-${n + 10}T01:00Z`);
  // 14 future backups and 2 past days. If future days counted among the 14, 10 June would go and
  // 15 would be left.
  expect(kept([...ahead, '2026-06-09T01:00Z', '2026-06-10T01:00Z'], '2026-06-10T12:00Z')).toHaveLength(16);
});

// Riyadh is three hours ahead of UTC. Weekday 0 is Sunday, and an hour already past moves to the
// next day or week.
test.each([
  ['2026-03-01T00:59Z', 4, undefined, '2026-03-01T01:00'],
  ['2026-03-01T01:00Z', 4, undefined, '2026-03-02T01:00'],
  ['2026-03-01T22:30Z', 4, undefined, '2026-03-02T01:00'],
  // A Sunday morning, and the one after it.
  ['2026-03-01T03:00Z', 7, 0, '2026-03-01T04:00'],
  ['2026-03-01T05:00Z', 7, 0, '2026-03-08T04:00'],
])('after %s it is next %i o’clock in Riyadh (weekday %s) at %s', (after, hour, weekday, next) => {
  expect(new Date(nextTime(at(after), hour, weekday)).toISOString()).toContain(next);
});
