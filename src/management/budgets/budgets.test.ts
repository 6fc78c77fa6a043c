/*
 * Checks the budget rules against a small company that is opened afresh for each test: spreading a
 * year, comparing with postings, centres, refusals and the dashboard panel. The tests post entries
 * and save budgets through the real functions, then compare the results as plain arrays or text.
 */
import { beforeEach, expect, test } from 'vitest';
import { html } from '../../kernel/html.ts';
import { S, UI } from '../../kernel/state.ts';
import { acc } from '../../ledger/lookups.ts';
import { openCompany, post, refusal } from '../../ledger/testing/testing.ts';
import { dxCtx } from '../../reports/dashboards/dashboard-context.ts';
import { plainText } from '../../shell/tables/tables.ts';
import { install as dashboards } from '../dashboards.ts';
import { dxBudget } from './budget-panel.ts';
import { bgAccs, bgCompare, bgMonths, bgOf, lastYear, saveBudget, spreadYear } from './budgets.ts';

dashboards();

const fy = '2026-01-01';
const year = (amount: number): number[] => Array<number>(12).fill(amount);

// Project P2 belongs to centre CC1, so an entry line needs only the project to count for that
// centre.
beforeEach(() => {
  openCompany((d) => {
    d.projects.push({ id: 'P2', code: 'P2', ar: '', en: 'Second', cc: 'CC1' });
  });
});

test.each([
  [100, 8.33, 8.37],
  [-100, -8.34, -8.26],
  [0.1, 0, 0.1],
  [3.48, 0.29, 0.29],
])('%d for the year is spread evenly, the last month takes the rest', (amount, each, last) => {
  expect(spreadYear(amount)).toEqual([...Array<number>(11).fill(each), last]);
});

test('a budget is compared with what was posted through a month', () => {
  post('2026-01-31', '1101', '4101', 120);
  post('2026-02-01', '5210', '1101', 90);
  post('2026-03-01', '5210', '1101', 500);
  post('2026-02-10', '5202', '1101', 30);
  // The accounts cover the mixed cases: 5201 is budgeted but has no postings, 5202 has postings
  // but no budget, and 5203 has only zeros.
  saveBudget(
    fy,
    '',
    new Map([
      ['4101', year(50)],
      ['5210', year(50)],
      ['5201', year(10)],
      ['5203', year(0)],
    ]),
  );
  const rows = (upto: string, cc?: string) =>
    bgCompare(fy, upto, cc).map(({ a, bud, act, varc, pct, fav }) => [a.code, bud, act, varc, pct, fav]);
  // Two months of 50 make 100. The 500 posted in March stays out, and 5202 has no percentage for
  // want of a budget.
  expect(rows('2026-02')).toEqual([
    ['4101', 100, 120, 20, 20, true],
    ['5201', 20, 0, -20, -100, true],
    ['5202', 0, 30, 30, undefined, false],
    ['5210', 100, 90, -10, -10, true],
  ]);
  const whole = rows('2026-12');
  // A month outside the fiscal year means the whole year.
  expect(rows('2027-01')).toEqual(whole);
  // Closing the year leaves the comparison as it is, and so does an account that takes no more entries.
  post('2026-12-31', '4101', '3103', 120).closes = '2026-12-31';
  for (const code of ['5201', '5202']) Object.assign(acc(code) ?? {}, { active: false });
  expect(rows('2026-12')).toEqual(whole);
  const inGrid = new Set(bgAccs(bgOf(fy)).map(({ code }) => code));
  // Of the two deactivated accounts only 5201 has a stored budget and keeps its row; 5203 is still
  // active.
  expect(['5201', '5202', '5203'].map((code) => inGrid.has(code))).toEqual([true, false, true]);
  expect([Object.keys(bgOf(fy)?.lines ?? {}), bgOf(fy, 'CC1')]).toEqual([['4101', '5201', '5210'], undefined]);
});

test('a cost centre has a budget of its own, compared with its own lines only', () => {
  const [first] = [post('2026-01-05', '5210', '1101', 40), post('2026-01-05', '5210', '1101', 7)];
  // Only the entry of 40 is tied to the project; the 7 belongs to no centre.
  Object.assign(first?.lines[0] ?? {}, { proj: 'P2' });
  saveBudget(fy, 'CC1', new Map([['5210', year(50)]]));
  expect(bgCompare(fy, '2026-01', 'CC1')).toMatchObject([{ bud: 50, act: 40 }]);
  // The company's actual includes the centre's 40, but the centre's budget isn't added to the
  // company's.
  expect(bgCompare(fy, '2026-01')).toMatchObject([{ bud: 0, act: 47 }]);
  // January 2027 looks back at January 2026: 40 raised by 10% is 44.
  expect(lastYear('2027-01-01', 'CC1', 10).get('5210')?.[0]).toBe(44);
  expect(lastYear('2027-01-01', '', -100).get('5210')).toEqual(year(0));
});

test('months are whole from the start of the fiscal year on, and an empty budget is refused', () => {
  expect(bgMonths('2026-04-01')).toEqual(expect.arrayContaining(['2026-04', '2026-12', '2027-03']));
  expect(refusal(() => saveBudget(fy, '', new Map([['4101', year(0)]])))).toBe('Enter at least one figure');
  expect(S.budgets).toBeUndefined();
});

test('the dashboard shows the budget of the cost centre, else that of the company', () => {
  S.costCentres.push(
    { id: 'CC1', code: 'CC1', ar: 'North', kind: 'branch' },
    { id: 'CC2', code: 'CC2', ar: 'South', kind: 'branch' },
  );
  const shown = (cc: string): string => {
    UI.dash = { per: 'ytd', from: '', to: '', anchor: '2026-02-28', cc };
    // The space after each tag keeps the words of neighbouring elements apart once the markup is
    // stripped.
    return plainText(html.trusted(dxBudget(dxCtx()).text.replace(/>/g, '> '))).replace(/\s+/g, ' ');
  };
  expect(shown('')).toContain('There is no budget for this financial year.');
  post('2026-01-31', '1101', '4101', 120);
  post('2026-02-10', '5202', '1101', 30);
  saveBudget(fy, '', new Map([['4101', year(50)]]));
  saveBudget(fy, 'CC2', new Map([['4101', year(7)]]));
  expect(shown('CC1')).toContain('to Feb · no centre budget, showing the whole company');
  expect(shown('CC1')).toContain(
    'Revenue ▲ 20% better than budget Actual 120 Budget 100 To target 0 Expenses worse than budget Actual 30 Budget 0 Remaining (30)',
  );
  expect(shown('CC1')).toContain('Largest unfavourable variances Rent 30');
  // Two months of 7 were budgeted and nothing was posted for CC2, hence 100% below.
  expect(shown('CC2')).toContain('to Feb · South Open budget Revenue ▼ 100% worse than budget');
});
