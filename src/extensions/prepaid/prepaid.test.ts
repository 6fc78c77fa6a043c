/*
 * Runs prepaid schedules and accruals against an in-memory company, from creating a schedule
 * through posting, locking and cancelling to moving a cost that was booked elsewhere. Most tests
 * put money on the prepaid account with `pay`, add a plan with `schedule`, run `postPrepaids`, and
 * then read balances, `uncovered` and `lockedOut`. The company state `S` and the variable `box`
 * are shared by the whole module and set up afresh before each test. Several expectations list
 * calls in one array and rely on their being evaluated from left to right.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { S } from '../../kernel/state.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { approveBill, saveBill, voidBill } from '../../ledger/documents/bills.ts';
import { cancelVoucher, postVoucher } from '../../ledger/documents/vouchers.ts';
import { entry } from '../../ledger/lookups.ts';
import { postDraft, reverseEntry, saveJournalDraft } from '../../ledger/posting/posting.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { ledgerOf, openCompany, post, refusal, refusedAfter } from '../../ledger/testing/testing.ts';
import { install as accruals } from '../accruals.ts';
import { instalments } from '../instalments.ts';
import { type PrepaidSchedule, ppDone, ppDue, ppLeft } from './prepaid.rules.ts';
import { createPrepaid, lockedOut, moveToPrepaid, type PrepaidInput, postPrepaids, stopPrepaid, uncovered } from './prepaid.ts';

/** Whether the box "Accrual" of the journal editor is ticked; without an editor there is none. */
let box: { checked: boolean } | null = null;
// The stub reads `box` at each call, so a test changes what the editor shows by assigning the
// variable, without stubbing again.
vi.stubGlobal('document', { getElementById: () => box });
accruals();

// Without the reset of `box`, a ticked box would mark drafts saved by a later test as accruals.
beforeEach(() => {
  openCompany();
  box = null;
});

/** Pays an amount on an account, which is the one of prepaid costs unless told. */
const pay = (amount: number, counterAcc = '1105') =>
  postVoucher({ kind: 'pay', date: '2026-05-01', method: '1102', amount, counterAcc });

/**
 * The defaults match `pay(1000)`: 1000 over May to July 2026, charged as 333.33, 333.33 and
 * 333.34.
 */
const schedule = (input: Partial<PrepaidInput> = {}) =>
  createPrepaid({
    ar: 'Insurance',
    pacc: '1105',
    eacc: '5210',
    amount: 1000,
    start: '2026-05',
    months: 3,
    proj: 'P1',
    ...input,
  });

test('instalments add up to the amount, in every currency', () => {
  // The last month takes the rounding difference: 1000 − 2 × 333.33 = 333.34.
  expect(instalments(1000, 3)).toEqual([333.33, 333.33, 333.34]);
  // The dinar has three decimals, so eleven months take 8.333, which is 91.663, and the twelfth
  // takes 100 − 91.663 = 8.337.
  S.settings.currency = 'KWD';
  expect(instalments(100, 12).slice(-2)).toEqual([8.333, 8.337]);
});

test('instalments due are posted on the last day of their month, locked ones wait', () => {
  pay(1000);
  const { id, done } = schedule();
  S.settings.lockDate = '2026-05-31';
  // `ppDue` knows nothing of the lock date and still counts May; `postable` is what holds locked
  // months back.
  expect(ppDue(S.prepaids, '2026-07').length).toBe(3);
  expect(postPrepaids('2026-07')).toEqual({ posted: 2, skipped: 1 });
  const [, june, july] = S.entries;
  expect(july).toMatchObject({
    date: '2026-07-31',
    memo: 'Prepaid amortisation PP-001 · Insurance · Jul 2026',
    ref: 'PP-001',
    src: { t: 'prepaid', id },
  });
  expect([june, july].map(ledgerOf)).toEqual([
    ['Dr Miscellaneous expenses 333.33 · P1', 'Cr Prepaid expenses 333.33'],
    ['Dr Miscellaneous expenses 333.34 · P1', 'Cr Prepaid expenses 333.34'],
  ]);
  // `postInstalment` assigns a new `done` object instead of writing into the old one, so the one
  // taken before the run is still empty.
  expect(done).toEqual({});
  S.settings.lockDate = '';
  // With the lock gone, the first run posts May and the second finds nothing due, which brings the
  // account from 333.33 to 0.
  expect([postPrepaids('2026-07').posted, postPrepaids('2026-12').posted, bal('1105')]).toEqual([1, 0, 0]);
  expect(checkBooks(S)).toEqual([]);
});

test.each([
  [
    'moving the lock date back',
    () => {
      S.settings.lockDate = lockedOut()[0]?.lockDate ?? '';
    },
  ],
  [
    'a new schedule over the open months',
    () => {
      const [begun] = S.prepaids;
      // What is left must be read before the stop, since `ppLeft` gives 0 for a void schedule.
      // Here it is 1000 − 333.33 − 333.34 = 333.33.
      const amount = ppLeft(begun as PrepaidSchedule);
      stopPrepaid(begun?.id ?? '');
      schedule({ amount, start: '2026-07', months: 1 });
    },
  ],
])('what locked months keep on the account is charged after %s', (_way, free) => {
  pay(1000);
  schedule();
  postPrepaids('2026-05');
  S.settings.lockDate = '2026-05-31';
  // May is locked too, but it was posted before, so nothing is locked out.
  expect(lockedOut()).toEqual([]);
  S.settings.lockDate = '2026-06-30';
  expect(postPrepaids('2026-07')).toEqual({ posted: 1, skipped: 1 });
  // June stays on the account. The proposed lock date is the end of the month before the first
  // locked instalment, hence 31 May.
  expect([bal('1105'), lockedOut()]).toMatchObject([333.33, [{ amount: 333.33, lockDate: '2026-05-31' }]]);
  free();
  expect([postPrepaids('2026-07').posted, bal('1105'), lockedOut(), uncovered()]).toEqual([1, 0, [], []]);
});

test('months that the earlier program has charged are not charged again', () => {
  Object.assign(post('2026-06-30', '1105', '3102', 6000), { opening: true });
  S.settings.lockDate = '2026-06-30';
  const { id } = schedule({ amount: 12_000, start: '2026-01', months: 12 });
  const [locked] = lockedOut();
  // January to June lie in the locked period, 6 × 1000. The opening entry of 30 June is not
  // earlier than the end of January, so these months count as charged and no lock date is
  // proposed.
  expect(locked).toEqual({ schedule: S.prepaids[0], amount: 6000 });
  stopPrepaid(id);
  schedule({ amount: bal('1105'), start: '2026-07', months: 6 });
  expect([lockedOut(), postPrepaids('2026-12').posted, bal('5210'), bal('1105')]).toEqual([[], 6, 6000, 0]);
  // The rest of the year was locked before it was posted: that is a matter of this program.
  schedule({ amount: 600, start: '2026-07', months: 6 });
  S.settings.lockDate = '2026-08-31';
  // July and August are locked, 2 × 100. The opening entry is dated before 31 July, so this time a
  // lock date is given.
  expect(lockedOut()).toMatchObject([{ amount: 200, lockDate: '2026-06-30' }]);
});

test('a refusal ends the run and keeps what was posted; two people post an instalment once', () => {
  pay(4000);
  schedule({ months: 2 });
  schedule({ eacc: '5203' });
  expect(
    refusedAfter(
      () => postPrepaids('2026-05'),
      () => postPrepaids('2026-06'),
    ),
  ).toEqual(['once', 'source']);
  Object.assign(S.accounts.find(({ code }) => code === '5203') ?? {}, { active: false });
  // Instalments run schedule by schedule, so both months of PP-001 are posted before the first one
  // of PP-002 meets the inactive account and ends the run. The 4000 paid covers both schedules, so
  // cover plays no part.
  expect(postPrepaids('2026-07')).toMatchObject({ posted: 2, refusal: { en: expect.stringContaining('inactive') } });
  expect(ppDue(S.prepaids, '2026-07').map(({ schedule }) => schedule.no)).toEqual(['PP-002', 'PP-002', 'PP-002']);
  stopPrepaid(S.prepaids[1]?.id ?? '');
  expect(ppDue(S.prepaids, '2026-07')).toEqual([]);
});

test('a schedule whose bill was cancelled is stopped; what was posted stays', () => {
  const bill = approveBill(
    saveBill({ ct: 'sup', date: '2026-05-01', lines: [{ desc: 'x', qty: 1, price: 1000, tax: 'Z', acc: '1105' }] }).id,
  );
  const { id } = schedule();
  postPrepaids('2026-05');
  expect(uncovered()).toEqual([]);
  voidBill(bill.id);
  // The account stands at 1000 − 333.33 − 1000 = −333.33 while 666.67 is still to be charged. The
  // gap of 1000 equals the schedule's amount, so `covers` takes its cost as never booked there and
  // reports the full amount.
  expect(uncovered()).toMatchObject([{ schedule: { id }, missing: 1000 }]);
  expect(postPrepaids('2026-12').posted).toBe(0);
  stopPrepaid(id);
  expect([postPrepaids('2026-12').posted, ppDone(S.prepaids[0] as PrepaidSchedule), uncovered()]).toEqual([0, 333.33, []]);
  expect(refusal(() => stopPrepaid(id))).toBe('Nothing of this schedule is left to post');
});

test('a cost that was also booked at once is charged when it was moved, and other schedules go on', () => {
  pay(1000);
  schedule({ months: 2 });
  schedule({ eacc: '5203', amount: 3000 });
  const { no, je } = pay(3000, '5203');
  // The schedules need 4000 and the account holds 1000. The missing 3000 is the amount of the
  // second schedule, so that one gets nothing and the first keeps all of the balance for its two
  // instalments.
  expect([postPrepaids('2026-12').posted, bal('5203'), bal('1105')]).toEqual([2, 3000, 0]);
  const [short] = uncovered();
  expect(short).toMatchObject({ missing: 3000, cost: { id: je, ref: no }, isMoving: false });

  const draft = moveToPrepaid(short?.schedule.id ?? '');
  // While the move is a draft the schedule stays uncovered, and `isMoving` keeps `moveToPrepaid`
  // from making a second one.
  expect(uncovered()).toMatchObject([{ cost: { id: je }, isMoving: true }]);
  postDraft(draft.id);
  expect([bal('5203'), uncovered(), postPrepaids('2026-12').posted, bal('5203'), bal('1105')]).toEqual([0, [], 3, 3000, 0]);
});

test('of several costs of the amount, the payment nearest to the first month is moved', () => {
  pay(3000);
  post('2026-05-31', '5203', '1105', 3000);
  const { je } = pay(3000, '5203');
  post('2026-11-01', '5203', '1102', 3000);
  schedule({ eacc: '5203', amount: 3000 });
  // The entry of 31 May is passed over because it also touches the prepaid account, and that of 1
  // November because the search ends on 31 July, with the schedule's last month.
  expect(uncovered()).toMatchObject([{ cost: { id: je } }]);
});

test('what the account holds for another cost, charged by hand, covers no schedule that was booked as a cost', () => {
  pay(5000);
  schedule();
  expect(uncovered()).toEqual([]);
  const { je } = pay(1000, '5210');
  const [short] = uncovered();
  // The account holds 4000 more than the schedule needs, yet none of it counts: 1000 was booked on
  // the expense account and no debit of 1000 exists on the prepaid one.
  expect([short, postPrepaids('2026-12').posted]).toMatchObject([{ missing: 1000, cost: { id: je } }, 0]);
  postDraft(moveToPrepaid(short?.schedule.id ?? '').id);
  expect([uncovered(), postPrepaids('2026-12').posted, bal('5210'), bal('1105')]).toEqual([[], 3, 1000, 5000]);
});

test('two people who post instalments and cancel their payment at once charge nothing that was not paid', () => {
  const { id } = pay(1000);
  schedule();
  // Cancelling leaves 0 on the account, so an instalment of 333.33 would bring it to −333.33, far
  // below the rounding that `isCovered` allows.
  expect(
    refusedAfter(
      () => cancelVoucher(id),
      () => postPrepaids('2026-05'),
    ),
  ).toEqual(['prepaid balance']);
});

// Each case spoils the valid defaults in one respect. In the last one, 0.07 cannot give twelve
// months 0.01 each, which would take 0.12.
test.each<[Partial<PrepaidInput>, string]>([
  [{ ar: '' }, 'Description is required'],
  [{ amount: 0 }, 'Amount must be greater than zero'],
  [{ pacc: '11' }, 'Choose the prepaid account'],
  [{ eacc: '1101' }, 'Choose the expense account'],
  [{ start: '2026-13' }, 'Choose the first month'],
  [{ months: 121 }, 'Months must be 1 to 120'],
  [{ amount: 0.07, months: 12 }, 'The amount is too small for so many months'],
])('saving %j: %s', (input, reason) => {
  expect(refusal(() => schedule(input))).toBe(reason);
});

const draft = (date: string, id?: string) => {
  const line = { proj: '', cc: '', ct: '', note: '' };
  const lines = [
    { ...line, acc: '5203', dr: 50, cr: 0 },
    { ...line, acc: '2108', dr: 0, cr: 50 },
  ];
  return saveJournalDraft({ ...(id && { id }), date, memo: 'Power', lines });
};

// The reversal falls on the first day of the following month, whether the accrual is dated at the
// end of a month or within it, and also across the year end.
test.each([
  ['2026-07-31', '2026-08-01'],
  ['2026-12-15', '2027-01-01'],
])('an accrual of %s is reversed on %s', (date, reversed) => {
  box = { checked: true };
  const { id } = draft(date);
  box = null;
  // Saving again without an editor finds no box, and the mark from the first save must survive
  // that. A missing box differs from a cleared one, which removes the mark.
  draft(date, id);
  const accrual = postDraft(id);
  expect(entry(accrual.reversedBy)).toMatchObject({ date: reversed, memo: `Automatic reversal of accrual ${accrual.no}` });
  // The credit of 50 and its reversal cancel out as soon as the draft is posted.
  expect(bal('2108')).toBe(0);
  expect(refusal(() => reverseEntry(id))).toBe('This entry has already been reversed');
});

test('an entry whose box is cleared again is not reversed', () => {
  box = { checked: true };
  const { id } = draft('2026-07-31');
  box = { checked: false };
  draft('2026-07-31', id);
  expect(postDraft(id).reversedBy).toBeUndefined();
});
