import { expect, test } from 'vitest';
import { rehearse } from '../../kernel/atomic.ts';
import { readingOnce } from '../../kernel/read-once.ts';
import { S } from '../../kernel/state.ts';
import { openCompany, post } from '../testing/testing.ts';
import { bal, balMaps } from './balances.ts';

/** Sales of 1, 2, 4 … on these days. */
const DAYS = ['2025-12-31', '2026-01-01', '2026-01-15', '2026-01-31', '2026-02-01', '2026-02-28', '2026-03-01'];

function openMonths(): void {
  openCompany();
  DAYS.forEach((date, day) => void post(date, '1101', '4101', 2 ** day));
}

test.each([
  [{}, 127],
  [{ to: '2026-01-15' }, 7],
  [{ to: '2026-02-28' }, 63],
  [{ from: '2026-01-01', to: '2026-01-31' }, 14],
  [{ from: '2026-01-02', to: '2026-02-27' }, 28],
  [{ from: '2026-01-15', to: '2026-01-15' }, 4],
  [{ from: '2026-02-02' }, 96],
])('the balance of %j counts whole months and parts of them', (period, balance) => {
  openMonths();
  expect(bal('1101', period)).toBe(balance);
});

test('a screen that reads the journal once sees what a preview posts, and that it is gone afterwards', () => {
  openMonths();
  const cash = (): number | undefined => balMaps([{}])[0].get('1101')?.dr;
  const seen = readingOnce(() => {
    const before = cash();
    let during: number | undefined;
    rehearse(() => {
      post('2026-03-02', '1101', '4101', 1000);
      during = cash();
    });
    return [before, during, cash()];
  });
  expect(seen).toEqual([127, 1127, 127]);
  expect(S.entries).toHaveLength(DAYS.length);
});
