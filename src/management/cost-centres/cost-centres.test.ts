/*
 * Exercises cost centres against a company opened afresh for each test: charging costs to a
 * centre, adding them up through the tree, and allocating them from one centre to others. `spend`
 * posts real entries, so `ccActuals` and `allocateCosts` work on figures that went through the
 * ledger. An allocation begins as a draft and counts once `postDraft` posts it, so preparing twice
 * and posting twice are tested as different things.
 */
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { ccActuals } from '../../ledger/balances/centre-actuals.ts';
import { postDraft, postEntry } from '../../ledger/posting/posting.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { ledgerOf, openCompany, refusal, refusedAfter } from '../../ledger/testing/testing.ts';
import { install } from './allocated-costs.ts';
import { type Allocation, allocateCosts, divide } from './cost-allocation.ts';
import type { CostCentre } from './cost-centres.rules.ts';
import { ccRoll, ccTree, centresWithin, isAboveCentre } from './cost-centres.ts';

const centre = (id: string, more: Partial<CostCentre> = {}): CostCentre => ({ id, code: id, ar: id, kind: 'dept', ...more });

/**
 * A negative amount swaps the sides instead of posting a negative figure: -80 credits `acc` with
 * 80 and debits 1101 with 80.
 */
const spend = (acc: string, amount: number, cc: string, proj = ''): unknown =>
  postEntry({
    date: '2026-03-10',
    lines: [
      { acc, dr: Math.max(amount, 0), cr: Math.max(-amount, 0), cc, proj },
      { acc: '1101', dr: Math.max(-amount, 0), cr: Math.max(amount, 0) },
    ],
  });

beforeAll(install);

beforeEach(() => {
  openCompany((d) => {
    // The order matters. Tests reach `A` as `S.costCentres[1]`, and `B` stands before its parent
    // so that the tree has to sort by code.
    d.costCentres.push(
      centre('B', { parent: 'A', budget: 100 }),
      centre('A'),
      centre('C', { parent: 'A', budget: 50 }),
      centre('HQ', { kind: 'service' }),
    );
    Object.assign(d.projects[0] ?? {}, { cc: 'C' });
  });
});

test('a line counts for its own centre, else for that of its project; parents add up their children', () => {
  spend('5210', 90, 'B', 'P1');
  spend('5210', 30, '', 'P1');
  spend('5210', 5, '');
  const actuals = ccActuals({ from: '2026-01-01', to: '2026-12-31' });
  expect([...actuals].map(([id, { cost }]) => [id, cost])).toEqual([
    ['B', 90],
    ['C', 30],
    ['_', 5],
  ]);
  // `A` has no lines of its own: its cost is 90 + 30 and its budget 100 + 50. The 5 under `_`
  // belongs to no centre in the tree, so it is in no total here.
  expect(ccRoll(actuals)('A')).toEqual({ rev: 0, cost: 120, bud: 150 });
  keep(S.costCentres[1] as CostCentre).budget = 120;
  expect(ccRoll(actuals)('A').bud).toBe(120);
});

test('the tree shows every centre once, also when two users have made a loop of parents', () => {
  const tree = () => ccTree().map(({ centre, depth }) => `${centre.id}${depth}`);
  expect(tree()).toEqual(['A0', 'B1', 'C1', 'HQ0']);
  expect([isAboveCentre('A', 'B'), isAboveCentre('A', 'A'), isAboveCentre('B', 'A')]).toEqual([true, true, false]);
  // `A` and `B` are now each other's parent, so only `HQ` starts a tree in the first pass. `A`
  // follows in the second pass at depth 0, with `B` and `C` below it.
  keep(S.costCentres[1] as CostCentre).parent = 'B';
  expect(tree()).toEqual(['HQ0', 'A0', 'B1', 'C1']);
  expect([...centresWithin('A')]).toEqual(['A', 'B', 'C']);
  expect(isAboveCentre('HQ', 'A')).toBe(false);
});

// In the first case the last part takes the odd cent. In the third the weights sum to 100 with the
// -10 included, so 60 is taken first, only 40 is left for the weight of 50, and the negative
// weight gets no part.
test.each([
  [100, [1, 1, 1], [33.33, 33.33, 33.34]],
  [900, [50, 30, 20], [450, 270, 180]],
  [100, [60, 50, -10], [60, 40]],
  // Rounding up would take more than there is.
  [0.02, [1, 1, 1, 1], [0.01, 0.01, 0, 0]],
])('%d is divided by the weights %j', (amount, weights, parts) => {
  expect(
    divide(
      amount,
      weights.map((weight, i) => ({ id: String(i), weight })),
    ).map(({ part }) => part),
  ).toEqual(parts);
});

const allocation: Allocation = {
  source: 'HQ',
  from: '2026-01-01',
  to: '2026-03-31',
  basis: 'manual',
  receivers: [
    { id: 'B', share: 50 },
    { id: 'C', share: 50 },
  ],
};

test('shared costs move to the receiving centres in a balanced draft', () => {
  spend('5210', 100, 'HQ');
  spend('5201', 60, 'HQ');
  spend('5201', -80, 'HQ');
  spend('5202', 33, 'B');
  const draft = allocateCosts(allocation);
  expect(draft).toMatchObject({ status: 'draft', ref: 'ALLOC', date: '2026-03-31' });
  // Account 5201 nets to 60 - 80 = -20 on `HQ`, and such a credit balance is not moved; only the
  // 100 on 5210 is. The pattern cuts each line down to side, amount and centre.
  expect(ledgerOf(draft).map((line) => line.replace(/^(..).* ([\d.]+ · .*)$/, '$1 $2'))).toEqual([
    'Cr 100.00 · HQ',
    'Dr 50.00 · B',
    'Dr 50.00 · C',
  ]);
  // By cost, `B` with its 33 takes everything, since `C` has spent nothing and gets no line.
  const byCost = allocateCosts({ ...allocation, basis: 'cost' });
  expect(byCost.lines.map(({ cc, dr }) => [cc, dr])).toEqual([
    ['HQ', 0],
    ['B', 100],
  ]);
  expect(checkBooks(S)).toEqual([]);
});

test('costs that were prepared twice are allocated once; later ones can follow', () => {
  spend('5210', 100, 'HQ');
  const part = { ...allocation, from: '2026-03-01', to: '2026-03-20' };
  // All three are prepared while none is posted, so each of them still finds the full 100. The
  // third covers only part of March, yet clashes with the first over that month.
  const [first, second, third] = [allocation, allocation, part].map(allocateCosts);
  const post = (draft = first) => postDraft(draft?.id ?? '');
  const reason =
    'Another allocation of this centre’s costs was posted for the same period. Delete the draft and prepare the allocation again';
  expect(refusedAfter(post, () => post(second))).toContain('cost allocation');
  post();
  expect([refusal(() => post(second)), refusal(() => post(third))]).toEqual([reason, reason]);
  expect(refusal(() => allocateCosts(part))).toMatch('were allocated with those up to 2026-03-31');
  // The 100 already moved stays out of the next allocation of the same period, which takes only
  // the new 7.
  spend('5210', 7, 'HQ');
  expect(ledgerOf(postDraft(allocateCosts(allocation).id))[0]).toMatch('7.00');
  expect(checkBooks(S)).toEqual([]);
});

// No case posts any costs, so the first five reasons must be found before the expenses are looked
// up; the unchanged allocation gets as far as that last check.
test.each<[Partial<Allocation>, string]>([
  [{ source: '' }, 'Choose the source centre'],
  [{ from: '' }, 'Enter a valid start and end date'],
  [{ receivers: [{ id: 'HQ', share: 100 }] }, 'Choose at least one receiving centre'],
  [{ basis: 'emp' }, 'The basis gives no shares. Enter percentages manually'],
  [{ receivers: [{ id: 'B', share: 90 }] }, 'Shares must add up to 100% (now 90.00%)'],
  [{}, 'No expenses on the source centre in the period'],
])('an allocation with %j is refused', (change, reason) => {
  expect(refusal(() => allocateCosts({ ...allocation, ...change }))).toBe(reason);
});
