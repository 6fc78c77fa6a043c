/*
 * Checks `daysText` with counts on both sides of each change of form, after `setP` has set the
 * language.
 */
import { expect, test } from 'vitest';
import { setP } from './state.ts';
import { daysText } from './texts.ts';

test('counted nouns follow the grammar of both languages', () => {
  // The last two digits decide in Arabic: 103 is written like 3, and 1200 leaves 0.
  const counts = [0, 1, 2, 3, 10, 11, 99, 103, 1200];
  setP({ lang: 'ar', theme: 'auto', view: 'auto' });
  expect(counts.map((count) => daysText(count))).toEqual([
    ...['0 يوم', 'يوم واحد', 'يومان', '3 أيام', '10 أيام', '11 يوماً', '99 يوماً', '103 أيام', '1,200 يوم'],
  ]);
  expect(daysText(2, true)).toBe('يومين');
  setP({ lang: 'en', theme: 'auto', view: 'auto' });
  expect(counts.map((count) => daysText(count)).slice(0, 3)).toEqual(['0 days', '1 day', '2 days']);
});
