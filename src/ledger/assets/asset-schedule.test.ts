/*
 * Checks that the depreciation schedule foretells what the monthly runs post, for equal parts and
 * for the declining balance. Other tests cover when a run is due and which assets the posted runs
 * have missed. Each test starts with a company opened anew, so the runs of one don't count in the
 * next.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { sum } from '../money.ts';
import { openCompany } from '../testing/testing.ts';
import { currentCharge, depSchedule, isRunDue, missedMonths, monthsLeft } from './asset-schedule.ts';
import { addAsset, updateAsset } from './assets.ts';
import { cancelLastDep, runDepreciation } from './depreciation.ts';

beforeEach(() => {
  openCompany();
});

test('the schedule shows what the runs will post, and its last month takes the rest', () => {
  const crane = { ar: 'رافعة', en: 'Crane', cat: 'EQP', date: '2026-01-10', cost: 1000, funding: 'none' } as const;
  const asset = addAsset({ ...crane, life: 3 });
  // Two months of 333.33 leave 333.34, which the last month takes whole instead of leaving 0.01
  // behind.
  expect(depSchedule(asset)).toEqual([
    { month: '2026-01', amount: 333.33, book: 666.67 },
    { month: '2026-02', amount: 333.33, book: 333.34 },
    { month: '2026-03', amount: 333.34, book: 0 },
  ]);
  runDepreciation('2026-01');
  expect(depSchedule(asset, 1)).toEqual([{ month: '2026-02', amount: 333.33, book: 333.34 }]);
  // Nothing is posted for these new assets, so the months left equal the whole life.
  expect([10, 12, 36].map((life) => monthsLeft(addAsset({ ...crane, life })))).toEqual([10, 12, 36]);
});

test('a month without depreciation is due while an asset begins later', () => {
  expect(isRunDue('2026-01')).toBe(false);
  addAsset({ ar: 'رافعة', en: 'Crane', cat: 'EQP', date: '2026-03-10', cost: 1000, life: 10, funding: 'none' });
  // The asset begins in March, but the run for January is due all the same.
  expect(isRunDue('2026-01')).toBe(true);
});

test('a late asset is named until the runs of its first months are posted again', () => {
  const crane = { ar: 'رافعة', en: 'Crane', cat: 'EQP', cost: 1000, life: 10, funding: 'none' } as const;
  addAsset({ ...crane, date: '2026-01-10' });
  for (const month of ['2026-01', '2026-02', '2026-03']) runDepreciation(month);
  const late = addAsset({ ...crane, date: '2026-02-20' });
  addAsset({ ...crane, date: '2026-04-01' });
  // The asset dated 1 April isn't named, as no run has been posted for its months.
  expect(missedMonths()).toEqual([{ asset: late, month: '2026-03' }]);
  cancelLastDep();
  // The elements are evaluated in order: nothing is missed once the March run is cancelled, the
  // new run takes 100 for each of two assets, and afterwards nothing is missed either.
  expect([missedMonths(), runDepreciation('2026-03').total, missedMonths()]).toEqual([[], 200, []]);
});

describe('double declining balance', () => {
  const van = { ar: 'حافلة', en: 'Van', cat: 'VEH', date: '2026-01-10', cost: 12_000, life: 60, funding: 'none' } as const;

  // Each month 2/60 of the book value. Without a salvage value, equal parts of the rest are more from month 32 on.
  test.each([
    { salvage: 0, months: 60, total: 12_000, month32: 144.66 },
    { salvage: 2000, months: 53, total: 10_000, month32: 139.84 },
  ])('ends at a salvage value of $salvage', ({ salvage, months, total, month32 }) => {
    const asset = addAsset({ ...van, salvage, depMethod: 'ddb' });
    // The limit of 100 exceeds the life of 60 months, so the schedule is complete.
    const schedule = depSchedule(asset, 100);
    // 12,000 / 30 = 400, then 11,600 / 30 = 386.67 and 11,213.33 / 30 = 373.78.
    expect(schedule.slice(0, 3).map(({ amount }) => amount)).toEqual([400, 386.67, 373.78]);
    // About 4,195 is left after 31 months. A thirtieth of it is 139.84, while equal parts over the
    // remaining 29 months are 144.66.
    expect(schedule[31]?.amount).toBe(month32);
    // The amounts add up to cost less salvage value. With 2000 to keep, that point is reached in
    // month 53, before the life ends.
    expect([schedule.length, sum(schedule, ({ amount }) => amount), schedule.at(-1)?.book]).toEqual([months, total, salvage]);
    expect([monthsLeft(asset), currentCharge(asset, 0)]).toEqual([months, 400]);
    expect(runDepreciation('2026-01').total).toBe(400);
    expect(runDepreciation('2026-02').total).toBe(386.67);
  });

  test('can be chosen until the first depreciation', () => {
    const asset = addAsset(van);
    const choose = (depMethod: 'sl' | 'ddb') => updateAsset(asset.id, { ...van, depMethod }).depMethod;
    // The order matters: the first choice is accepted, the run posts 400 where equal parts would
    // give 200, and the later choice leaves the method as it was.
    expect([choose('ddb'), runDepreciation('2026-01').total, choose('sl')]).toEqual(['ddb', 400, 'ddb']);
  });
});
