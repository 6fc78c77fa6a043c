/*
 * Checks the depreciation schedule against the cost of an asset, and when the run of a month is
 * due.
 */
import { beforeEach, expect, test } from 'vitest';
import { depSchedule, isRunDue, monthsLeft } from './asset-schedule.ts';
import { addAsset } from './assets.ts';
import { runDepreciation } from './depreciation.ts';
import { openCompany } from './testing.ts';

beforeEach(() => {
  openCompany();
});

test('the schedule shows what the runs will post, and its last month takes the rest', () => {
  const crane = { ar: 'رافعة', en: 'Crane', cat: 'EQP', date: '2026-01-10', cost: 1000, funding: 'none' } as const;
  const asset = addAsset({ ...crane, life: 3 });
  // 1000 / 3 is posted as 333.33 twice, and the third month takes 333.34 so that the book value
  // ends at 0.
  expect(depSchedule(asset)).toEqual([
    { month: '2026-01', amount: 333.33, book: 666.67 },
    { month: '2026-02', amount: 333.33, book: 333.34 },
    { month: '2026-03', amount: 333.34, book: 0 },
  ]);
  runDepreciation('2026-01');
  // A posted month leaves the schedule; the second argument limits how many months are listed.
  expect(depSchedule(asset, 1)).toEqual([{ month: '2026-02', amount: 333.33, book: 333.34 }]);
  expect(monthsLeft(addAsset({ ...crane, life: 10 }))).toBe(10);
});

test('a month without depreciation is due while an asset begins later', () => {
  // Without assets no run is due.
  expect(isRunDue('2026-01')).toBe(false);
  addAsset({ ar: 'رافعة', en: 'Crane', cat: 'EQP', date: '2026-03-10', cost: 1000, life: 10, funding: 'none' });
  expect(isRunDue('2026-01')).toBe(true);
});
