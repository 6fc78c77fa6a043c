import { beforeEach, expect, test } from 'vitest';
import { S, setCURU } from '../../kernel/state.ts';
import { profitFor } from '../../ledger/balances/balances.ts';
import { unmarkedClosings, yearClosedBy } from '../../ledger/balances/open-results.ts';
import { postEntry } from '../../ledger/posting/posting.ts';
import type { JournalEntry } from '../../ledger/records.ts';
import { newUser, openCompany, refusal } from '../../ledger/testing/testing.ts';
import { defaultRoles } from '../../tenancy/roles.rules.ts';
import { markClosing } from './closing-mark.ts';

/** Debits (positive) and credits (negative) by account. */
type Amounts = Record<string, number>;

const linesOf = (amounts: Amounts) =>
  Object.entries(amounts).map(([acc, amount]) => (amount > 0 ? { acc, dr: amount } : { acc, cr: -amount }));
const move = (date: string, amounts: Amounts, closes = ''): JournalEntry => postEntry({ date, closes, lines: linesOf(amounts) });

const OF_2025 = { 4101: 1000, 5202: -300, 3103: -700 };
const [Y2025, Y2026] = ['2025-12-31', '2026-12-31'] as const;
const YEARS = ['2025', '2026'].map((year) => ({ from: `${year}-01-01`, to: `${year}-12-31` }));
const profits = (): number[] => YEARS.map((year) => profitFor(year).net);

beforeEach(() => {
  openCompany((d) => {
    d.roles = [...defaultRoles(), { id: 'poster', ar: '', en: '', perms: ['gl.post'] }];
  });
  setCURU(newUser('cfo'));
  move('2025-05-01', { 1102: 700, 4101: -1000, 5202: 300 });
  move('2026-01-10', { 1102: 15, 4101: -20, 5202: 5 });
});

test.each<[what: string, date: string, amounts: Amounts, year: string, empties: boolean]>([
  ['all results', Y2025, OF_2025, Y2025, true],
  ['all results, in the next year', '2026-03-20', OF_2025, Y2025, true],
  ['revenue alone', '2026-03-20', { 4101: 1000, 3103: -1000 }, Y2025, false],
  ['a part of the results', Y2026, { 4101: 20, 3103: -20 }, Y2026, false],
  ['two years at once', Y2026, { 4101: 1020, 5202: -305, 3103: -715 }, Y2026, true],
  ['rent of last year that is corrected', '2026-03-20', { 3103: 50, 5202: -50 }, Y2025, false],
])('the editor offers the mark for an entry with %s', (_, date, amounts, day, empties) => {
  expect(yearClosedBy({ date, lines: linesOf(amounts) })).toEqual({ day, empties });
});

test('a month that is closed belongs to its own year', () => {
  move('2026-01-02', OF_2025, Y2025);
  expect(yearClosedBy({ date: '2026-01-31', lines: linesOf({ 4101: 20, 5202: -5, 3103: -15 }) })).toEqual({
    day: Y2026,
    empties: true,
  });
  expect(yearClosedBy({ date: '2026-01-31', lines: linesOf({ 4101: 9, 3103: -9 }) }).day).toBe(Y2026);
});

test('entries of earlier releases close a year once somebody says so', () => {
  const entries = [
    move('2026-03-20', { 4101: 1000, 3103: -1000 }),
    move('2026-03-20', { 3103: 300, 5202: -300 }),
    move('2026-04-01', { 3103: 50, 5202: -50 }),
  ];
  // Costs that a partner has paid.
  move('2026-04-01', { 5202: 9, 3104: -9 });
  expect(unmarkedClosings('2025-01-01', Y2026)).toEqual(entries);
  expect(entries.map((entry) => yearClosedBy(entry, entries).day)).toEqual([Y2025, Y2025, Y2025]);
  expect(profits()).toEqual([700, 15 - 700 + 50 - 9]);
  for (const [at, { id }] of entries.entries()) markClosing(id, at < 2 ? Y2025 : '');
  expect([profits(), unmarkedClosings('2025-01-01', Y2026)]).toEqual([[700, 15 + 50 - 9], []]);
  expect(S.audit.at(-1)).toMatchObject({ what: 'year-end closing', ref: `${entries[2]?.no} —` });
});

test('the mark is refused on costs, and in a locked month without the right to unlock it', () => {
  const [closing, rent] = [move(Y2025, OF_2025), move(Y2025, { 5202: 9, 2108: -9 })];
  expect(refusal(() => markClosing(rent.id, Y2025))).toContain('can close a year');
  S.settings.lockDate = Y2025;
  setCURU(newUser('poster'));
  expect(refusal(() => markClosing(closing.id, Y2025))).toContain('Only those who may unlock it');
});
