/*
 * Checks which journal entries count as closing a year, and that profits and open results come out
 * right once such entries are posted, marked, corrected or reversed. Each test starts from the
 * same small company and adds its own entries to it. Amounts are written as signed numbers by
 * account, which linesOf turns into lines; move posts them at once, while some tests go through
 * drafts. The outcome depends on what is already in the books, so the order of steps within a test
 * matters.
 */
import { beforeEach, expect, test } from 'vitest';
import { S, setCURU } from '../../kernel/state.ts';
import { profitFor } from '../../ledger/balances/balances.ts';
import { mayCloseYear, openResults, unansweredClosings } from '../../ledger/balances/open-results.ts';
import { journalLine, postDraft, postEntry, reverseEntry, saveJournalDraft } from '../../ledger/posting/posting.ts';
import type { JournalEntry } from '../../ledger/records.ts';
import { newUser, openCompany, refusal } from '../../ledger/testing/testing.ts';
import { defaultRoles } from '../../tenancy/roles.rules.ts';
import { markClosing } from './closing-mark.ts';

/** Debits (positive) and credits (negative) by account. */
type Amounts = Record<string, number>;

/**
 * Account numbers are integer keys, which JavaScript lists in ascending order, so the lines follow
 * the account numbers and not the order in which the amounts are written. The amounts of an entry
 * must add up to 0.
 */
const linesOf = (amounts: Amounts) =>
  Object.entries(amounts).map(([acc, amount]) => (amount > 0 ? { acc, dr: amount } : { acc, cr: -amount }));
const move = (date: string, amounts: Amounts, closes = ''): JournalEntry => postEntry({ date, closes, lines: linesOf(amounts) });

/**
 * Empties the results that beforeEach posts for 2025: 1000 of revenue less 300 of costs leaves 700
 * for retained earnings.
 */
const OF_2025 = { 4101: 1000, 5202: -300, 3103: -700 };
/**
 * A closing names its year by the last day, so Y2025 serves both as a date and as the value of
 * closes.
 */
const [Y2025, Y2026] = ['2025-12-31', '2026-12-31'] as const;
const YEARS = ['2025', '2026'].map((year) => ({ from: `${year}-01-01`, to: `${year}-12-31` }));
/**
 * Computed anew at each call, so that a test can compare before and after; it starts as [700, 15].
 */
const profits = (): number[] => YEARS.map((year) => profitFor(year).net);

// The company must be open and have its user before anything is posted. The role "poster" has a
// single right and is needed by the last test, where unlocking a period must be out of reach.
beforeEach(() => {
  openCompany((d) => {
    d.roles = [...defaultRoles(), { id: 'poster', ar: '', en: '', perms: ['gl.post'] }];
  });
  setCURU(newUser('cfo'));
  move('2025-05-01', { 1102: 700, 4101: -1000, 5202: 300 });
  move('2026-01-10', { 1102: 15, 4101: -20, 5202: 5 });
});

/**
 * Posts nothing: it tells whether the user would be asked if this entry closes a year.
 */
const asks = (date: string, amounts: Amounts): boolean => mayCloseYear({ date, lines: linesOf(amounts) });

// The rows come in near pairs, where the side, the counterpart or the share of the balance
// decides. Crediting 300 of costs to a partner is asked about, debiting the same 300 as accrued
// rent is not; taking all 1000 of revenue is, deferring 400 of it is not.
test.each<[what: string, date: string, amounts: Amounts, isAsked: boolean]>([
  ['all results', Y2025, OF_2025, true],
  ['revenue alone, days later', '2026-01-05', { 4101: 1000, 3103: -1000 }, true],
  ['costs alone, to the partners', '2026-01-05', { 3104: 300, 5202: -300 }, true],
  ['all results and zakat', Y2025, { 4101: 1000, 5202: -300, 2105: -20, 3103: -680 }, true],
  ['sales returns, which are revenue with a debit balance', Y2025, { 3104: 40, 4103: -40 }, true],
  ['the revenue of a year, to a partner who is a creditor', Y2025, { 4101: 1000, 2108: -1000 }, true],
  ['its costs but for halalas, days later', '2026-01-05', { 2108: 319.5, 5202: -299.5, 5204: -20 }, true],
  ['its costs, account by account', Y2025, { 2108: 300, 5202: -300 }, true],
  ['its costs to a summary account, which is one of costs', Y2025, { 5210: 320, 5202: -300, 5204: -20 }, true],
  ['its costs, on a later day', '2026-03-20', { 2108: 320, 5202: -300, 5204: -20 }, true],
  ['deferred revenue', Y2025, { 4101: 400, 2108: -400 }, false],
  ['accrued rent', Y2025, { 5202: 300, 2108: -300 }, false],
  ['prepaid costs, all that their account has', '2026-01-31', { 1105: 5, 5202: -5 }, false],
  ['an accrual that is reversed, the only entry on its account', '2026-01-01', { 2108: 20, 5204: -20 }, false],
  ['the first costs of a year, on another account', '2026-01-12', { 5203: 5, 5202: -5 }, false],
  ['rent that a partner has paid', '2026-03-20', { 5202: 50, 3104: -50 }, false],
  ['rent that belongs to another account', Y2025, { 5203: 50, 5202: -50 }, false],
  ['balances from before the start', Y2025, { 1102: 900, 5202: 300, 4101: -500, 3103: -700 }, false],
])('an entry with %s', (_, date, amounts, isAsked) => {
  // Brings the costs of 2025 to 300 + 20 = 320, the sum that several rows clear. It is also the
  // accrual that one row reverses.
  move(Y2025, { 5204: 20, 2108: -20 });
  move(Y2025, { 4103: 40, 1102: -40 });
  expect(asks(date, amounts)).toBe(isAsked);
});

const [DEBTOR, CREDITOR, REVENUE_SUMMARY, COST_SUMMARY] = ['1106', '2108', '4102', '5210'];
/**
 * Covers 2024 and 2025 together: 530 + 1000 + 40 of revenue, 130 + 300 of costs, and returns of
 * 39.5 rounded up to 40. That leaves 1570 - 40 - 430 = 1100 for the partner.
 */
const ALL = { 4101: 1570, 4103: -40, 5202: -430 };

// Each step is an entry of its own. Through the revenue summary, 1530 goes in and 430 comes out,
// and the last step moves the remaining 1100 on to the partner.
test.each<[way: string, date: string, steps: Amounts[], isApprovedLater?: boolean]>([
  ['to a partner who owes the company', Y2025, [{ ...ALL, [DEBTOR]: -1100 }]],
  ['to a partner before the end of a month', '2025-12-29', [{ ...ALL, [CREDITOR]: -1100 }]],
  [
    'to a partner account by account',
    '2026-01-05',
    [
      { 4101: 1570, [CREDITOR]: -1570 },
      { 4103: -40, [CREDITOR]: 40 },
      { 5202: -430, [CREDITOR]: 430 },
    ],
  ],
  [
    'through a summary that is revenue, with approvals',
    '2025-12-29',
    [
      { 4101: 1570, 4103: -40, [REVENUE_SUMMARY]: -1530 },
      { 5202: -430, [REVENUE_SUMMARY]: 430 },
      { [REVENUE_SUMMARY]: 1100, [CREDITOR]: -1100 },
    ],
    true,
  ],
  [
    'through a summary that is costs, months later',
    '2026-03-20',
    [
      { ...ALL, [COST_SUMMARY]: -1100 },
      { [COST_SUMMARY]: 1100, [DEBTOR]: -1100 },
    ],
  ],
])('a year that is closed with what former years have left, %s, keeps its profit', (_, date, steps, isApprovedLater) => {
  move('2024-05-01', { 1102: 400, 4101: -530, 5202: 130 });
  move('2025-06-01', { 1102: 0.5, 4101: -40, 4103: 39.5 });
  // Taken before the first step, as the closing must not change these figures.
  const earlier = profits();
  const drafts: JournalEntry[] = [];
  for (const amounts of steps) {
    const lines = linesOf(amounts).map(journalLine);
    // Stands in for a user who says yes whenever asked; where no question comes up, the entry is
    // left without an answer.
    const draft = saveJournalDraft({ date, lines, closes: mayCloseYear({ date, lines }) ? Y2025 : undefined });
    if (isApprovedLater) drafts.push(draft);
    else postDraft(draft.id);
  }
  // Posted last step first, so a step can be approved before those it builds on. Without approvals
  // the list is empty.
  for (const { id } of drafts.reverse()) postDraft(id);
  // Steps that were not asked about are answered now, once all of them are posted.
  for (const { id } of unansweredClosings(Y2026)) markClosing(id, Y2025);
  // The 0.5 is what the closing left behind, 40 credited against returns of 39.5; the 15 is the
  // profit of 2026.
  expect([profits(), openResults(Y2026)]).toEqual([earlier, { profit: 15, former: 0.5 }]);
});

// The closing is undone in the following year. After another 50 of costs the new one has 1000 -
// 350 = 650 for the partner, and it must be recognised although a closing was posted before.
test('a closing to a partner is asked about again when it is taken back by hand, and after a reversal on a later day', () => {
  const closing = move(Y2025, { 4101: 1000, 5202: -300, 2108: -700 }, Y2025);
  expect(asks('2026-03-20', { 2108: 700, 5202: 300, 4101: -1000 })).toBe(true);
  reverseEntry(closing.id, '2026-03-20');
  move('2025-12-20', { 5202: 50, 1102: -50 });
  expect(asks(Y2025, { 4101: 1000, 5202: -350, 2108: -650 })).toBe(true);
});

test('entries that nobody was asked about close a year once somebody says so', () => {
  const entries = [
    move('2026-03-20', { 4101: 1000, 3103: -1000 }),
    move('2026-03-20', { 3103: 300, 5202: -300 }),
    move('2026-04-01', { 3103: 50, 5202: -50 }),
  ];
  // The answer that earlier releases stored without a question.
  for (const entry of entries) entry.closes = '';
  expect(unansweredClosings(Y2026)).toEqual(entries);
  // Unmarked, the entries count as results of 2026: 1000 less revenue, 300 and 50 less costs.
  expect(profits()).toEqual([700, 15 - 700 + 50]);
  // The first two are marked as closings of 2025, the third gets false, which means that it closes
  // nothing. Its 50 therefore stays in the profit of 2026.
  for (const [at, { id }] of entries.entries()) markClosing(id, at < 2 && Y2025);
  expect([profits(), unansweredClosings(Y2026)]).toEqual([[700, 15 + 50], []]);
  expect(S.audit.at(-1)).toMatchObject({ what: 'year-end closing', ref: `${entries[2]?.no} —` });
});

// Posting as a closing is the more lenient of the two: some rows can be posted as one but not
// marked later, and none the other way round.
test.each<[what: string, amounts: Amounts, canPost: boolean, canMark: boolean]>([
  ['accrued rent', { 5202: 300, 2108: -300 }, false, false],
  ['rent that a partner has paid', { 5202: 300, 3104: -300 }, false, false],
  ['revenue that was not invoiced yet', { 2108: 300, 4101: -300 }, false, false],
  ['sales returns', { 2108: 40, 4103: -40 }, true, false],
  ['revenue to a summary that is costs', { 4101: 1000, 5210: -1000 }, true, true],
  ['the summary to a partner', { 5210: 700, 2108: -700 }, true, false],
  ['a summary whose step before it still awaits its approval', { 5203: 700, 2108: -700 }, false, false],
  ['a loss to retained earnings', { 3103: 300, 5202: -300 }, true, true],
  ['revenue that a closing took too much of', { 3103: 300, 4101: -300 }, true, true],
  ['a closing that is taken back', { 4102: -9, 2108: 9 }, true, false],
  ['accrued rent with a riyal on retained earnings', { 5202: 301, 2108: -300, 3103: -1 }, true, false],
])('%s: whether it can be posted as a closing, and marked as one later', (_, amounts, canPost, canMark) => {
  move(Y2025, { 4103: 40, 1102: -40 });
  move(Y2025, { 4102: 9, 2108: -9 }, Y2025);
  move(Y2025, { 4101: 700, 5210: -700 }, Y2025);
  // Left as a draft on purpose. The step through 5210 is posted and the one through 5203 is not,
  // which is why 700 can go on from the first summary and is refused from the second.
  saveJournalDraft({ date: Y2025, lines: linesOf({ 4101: 700, 5203: -700 }).map(journalLine), closes: Y2025 });
  // Both run in turn on the same books, so the second starts from what the first has posted.
  const refusals = [() => move(Y2025, amounts, Y2025), () => markClosing(move(Y2025, amounts).id, Y2025)].map(refusal);
  expect(refusals).toEqual([
    expect.stringContaining(canPost ? 'not refused' : 'post the steps before it first'),
    expect.stringContaining(canMark ? 'not refused' : 'reverse it on its own date and enter it again'),
  ]);
});

// Correcting revenue by 50 after the closing leaves 4101 with a debit of 50. The second closing
// clears it, and the profit of 2025 becomes 650 with nothing left over from former years.
test('a closed year that is corrected and closed again shows the corrected profit', () => {
  move(Y2025, OF_2025, Y2025);
  move(Y2025, { 4101: 50, 2108: -50 });
  const rest = { 3103: 50, 4101: -50 };
  expect(asks(Y2025, rest)).toBe(true);
  move(Y2025, rest, Y2025);
  expect([profits(), openResults(Y2026)]).toEqual([[650, 15], { profit: 15, former: 0 }]);
});

test('accruals of a year that is closed are none of its closings, nor those that were taken back', () => {
  const accrual = move(Y2025, { 5202: 150, 2108: -150 });
  // Clears the accrual along with the other costs, 300 + 150 = 450, yet the accrual itself must
  // not pass for a closing.
  move(Y2025, { 5202: -450, 4101: 1000, 3103: -550 }, Y2025);
  const [byButton, byHand] = [move('2025-11-30', { 5204: 20, 2108: -20 }), move(Y2025, { 5203: 20, 2108: -20 })];
  reverseEntry(byButton.id, '2025-12-01');
  move('2026-01-01', { 2108: 20, 5203: -20 });
  for (const { id } of [accrual, byButton, byHand]) expect(refusal(() => markClosing(id, Y2025))).toMatch('as accruals do');
});

test('the mark is refused on costs, and in a locked month without the right to unlock it', () => {
  // The rent is tried before the period is locked, so its refusal comes from its accounts and not
  // from the lock.
  const [closing, rent] = [move(Y2025, OF_2025), move(Y2025, { 5202: 9, 1102: -9 })];
  expect(refusal(() => markClosing(rent.id, Y2025))).toContain('can close a year');
  // The closing is dated on the lock date itself, which counts as locked.
  S.settings.lockDate = Y2025;
  setCURU(newUser('poster'));
  expect(refusal(() => markClosing(closing.id, Y2025))).toContain('Only those who may unlock it');
});
