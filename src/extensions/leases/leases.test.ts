/*
 * Checks leases from the computed schedule to the finished books, with amounts worked out by hand.
 * Most tests save a lease from terms, activate it, post months and then compare entries or
 * balances; the usual lease is four payments of 1,000 at one percent a month. Each test gets its
 * own company, while the menu's install runs once for the module, because the tests on reversals
 * need its wrapper around reverseEntry. Dates are passed in explicitly, so results don't depend on
 * the day of the run.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { SRC } from '../../documents/entry-source.ts';
import { atTime, nowMs } from '../../kernel/clock.ts';
import { S } from '../../kernel/state.ts';
import { bal, profitFor } from '../../ledger/balances/balances.ts';
import { booksOf } from '../../ledger/books.ts';
import { approveBill, saveBill } from '../../ledger/documents/bills.ts';
import { balanceOf, postVoucher } from '../../ledger/documents/vouchers.ts';
import { entry, role } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import { originOf } from '../../ledger/posting/document-entries.ts';
import { postEntry, reverseEntry } from '../../ledger/posting/posting.ts';
import type { JournalEntry } from '../../ledger/records.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { ledgerOf, openCompany, refusal, refusedAfter } from '../../ledger/testing/testing.ts';
import { cashFlow } from '../../reports/reports/cash-flow.ts';
import { addRoute } from '../../shell/routes.ts';
import { lsEnd, lsNow, lsSchedule, monthsDue } from './lease-schedule.rules.ts';
import { isRunning, type Lease, lease } from './leases.rules.ts';
import {
  accountOfBills,
  deleteLease,
  endLease,
  type LeaseInput,
  leftOnAccounts,
  lsAccs,
  lsActivate,
  lsPostTo,
  saveLease,
} from './leases.ts';
import { install } from './leases-menu.ts';

// The menu entry of leases stands after this one.
addRoute('gl', ['budget', '', '', '']);
// Has to follow the route above, beside which the menu entry is placed. It also fills
// SRC['lease'], which the last test reads.
install();

// Leases, entries, the lock date and the inactive account live in S, so a fresh company keeps one
// test's changes from the next.
beforeEach(() => {
  openCompany();
});

/** One percent a month. */
const ONE_PERCENT = (1.01 ** 12 - 1) * 100;

/**
 * The rate undoes the conversion in lsSchedule: (1 + rate / 100) ** (1 / 12) - 1 gives 0.01. The
 * start in mid-January still makes January a whole month, as the schedule works with months and
 * not days.
 */
const terms = (input: Partial<LeaseInput> = {}): LeaseInput => ({
  code: 'LS-001',
  desc: 'Office',
  ct: 'sup',
  start: '2026-01-15',
  months: 4,
  pay: 1000,
  freq: 'm',
  timing: 'end',
  rate: ONE_PERCENT,
  exempt: '',
  idc: 0,
  prepaid: 0,
  cash: '1102',
  expAcc: '',
  cc: '',
  proj: '',
  ...input,
});

/** A negative debit as a credit. */
const sided = ({ acc, dr }: { acc: string; dr: number }) => (dr > 0 ? { acc, dr } : { acc, cr: -dr });

/**
 * The order in which the expected rows are written and the actual ones are mapped; `exp` is left
 * out because these leases are measured.
 */
type Row = [open: number, int: number, pay: number, close: number, dep: number];

describe('the schedule', () => {
  // Worked out by hand: present value, then interest and payment month by month.
  test.each<[string, Partial<LeaseInput>, pv: number, Row[]]>([
    [
      'at the end of each month',
      {},
      // 990.099 + 980.296 + 970.590 + 960.980
      3901.97,
      [
        [3901.97, 39.02, 1000, 2940.99, 975.49],
        [2940.99, 29.41, 1000, 1970.4, 975.49],
        [1970.4, 19.7, 1000, 990.1, 975.49],
        [990.1, 9.9, 1000, 0, 975.5],
      ],
    ],
    [
      'at the start of each month',
      { months: 3, timing: 'begin' },
      // 1,000 + 990.099 + 980.296
      2970.4,
      [
        [2970.4, 19.7, 1000, 1990.1, 990.13],
        [1990.1, 9.9, 1000, 1000, 990.13],
        [1000, 0, 1000, 0, 990.14],
      ],
    ],
    [
      'at the start of each quarter',
      { months: 6, pay: 3000, freq: 'q', timing: 'begin' },
      // 3,000 + 3,000 / 1.030301
      5911.77,
      [
        [5911.77, 29.12, 3000, 2940.89, 985.3],
        [2940.89, 29.41, 0, 2970.3, 985.3],
        [2970.3, 29.7, 0, 3000, 985.3],
        [3000, 0, 3000, 0, 985.3],
        [0, 0, 0, 0, 985.3],
        [0, 0, 0, 0, 985.27],
      ],
    ],
    [
      'without interest, with costs and a prepayment in the asset alone',
      { months: 2, rate: 0, idc: 90, prepaid: 10 },
      2000,
      [
        [2000, 0, 1000, 1000, 1050],
        [1000, 0, 1000, 0, 1050],
      ],
    ],
  ])('payments %s', (_name, input, pv, rows) => {
    const schedule = lsSchedule(terms(input));
    expect([schedule.pv, schedule.rows.map(({ open, int, pay, close, dep }): Row => [open, int, pay, close, dep])]).toEqual([
      pv,
      rows,
    ]);
  });

  // Total interest is what is paid beyond the present value: 12,000 - 11,628.80 = 371.20, and
  // 12,000 - 11,685.40 = 314.60. Paid at the start, the last month would bear no interest, so its
  // 0.01 is purely the rounding of the months before.
  test.each<[LeaseInput['timing'], pv: number, first: number, last: number, total: number, dep: number, lastDep: number]>([
    ['end', 11_628.8, 56.6, 4.85, 371.2, 969.07, 969.03],
    ['begin', 11_685.4, 52.01, 0.01, 314.6, 973.78, 973.82],
  ])('a year at 6%%, paid at the %s of each month', (timing, pv, first, last, total, dep, lastDep) => {
    const schedule = lsSchedule(terms({ months: 12, rate: 6, timing }));
    const { rows } = schedule;
    expect([schedule.pv, rows[0]?.int, rows[11]?.int, sum(rows, ({ int }) => int)]).toEqual([pv, first, last, total]);
    expect([rows[0]?.dep, rows[11]?.dep, rows[11]?.close]).toEqual([dep, lastDep, 0]);
  });

  // Terms picked to gather rounding: odd cents, payments a year apart, and 600 months. The yearly
  // case pays in the months 0 and 12, which makes 24,000 in all.
  test.each<Partial<LeaseInput>>([
    { months: 36, pay: 9999.99, rate: 7.25 },
    { months: 24, pay: 12_000, freq: 'y', timing: 'begin', rate: 10 },
    { months: 600, pay: 333.33, rate: 18 },
  ])('the liability of %j ends at exactly 0, and the asset is written off', (input) => {
    const { rows, total, pv, rou } = lsSchedule(terms(input));
    // toBe compares exactly and even tells -0 from 0, so a leftover fraction of a cent fails here.
    // The last month's interest is set to whatever closes the balance.
    expect(rows.at(-1)?.close).toBe(0);
    expect(sum(rows, ({ int }) => int)).toBe(sum([total, -pv]));
    expect(sum(rows, ({ dep }) => dep)).toBe(rou);
  });
});

test('a lease is activated and posted to its end; nothing is left on its accounts', () => {
  // The direct costs of 100 make the asset larger than the liability, so that a mix-up of the two
  // would show in the lines below.
  const { id } = saveLease(terms({ idc: 100, proj: 'P1' }));
  expect(refusal(() => lsPostTo(id, '2026-06'))).toBe('Activate the lease with its commencement entry first');
  expect(ledgerOf(lsActivate(id))).toEqual([
    'Dr Right-of-use assets 4,001.97 · P1',
    'Cr Lease liabilities 3,901.97 · sup',
    'Cr Bank - current account 100.00',
  ]);
  expect(refusal(() => lsActivate(id))).toBe('The lease is already active');
  // Of the 4,001.97 on the asset, 3,901.97 stands against the liability and moves no cash, so the
  // cash flow shows just the 100 paid from the bank. Lines of 0 are filtered out.
  const flows = cashFlow({ from: '2026-01-01', to: '2026-01-31' }).lines.filter(({ amount }) => amount);
  expect(flows).toEqual([{ section: 'inv', label: 'Right-of-use assets', amount: -100 }]);

  // A deep copy, since posting changes S; without it the books before and after would be the same
  // objects.
  const before = booksOf(structuredClone(S));
  expect(lsPostTo(id, '2026-01')).toEqual({ n: 1, skipped: [] });
  const [lease] = S.leases;
  const january = entry(lease?.posted?.['2026-01']);
  expect(january).toMatchObject({ date: '2026-01-31', memo: 'Lease entry for Jan · LS-001', ref: 'LS-001' });
  expect(ledgerOf(january)).toEqual([
    'Dr Depreciation - right-of-use assets 1,000.49 · P1',
    'Cr Acc. dep. - right-of-use assets 1,000.49',
    'Dr Interest on lease liabilities 39.02 · P1',
    'Cr Lease liabilities 39.02 · sup',
    'Dr Lease liabilities 1,000.00 · sup',
    'Cr Bank - current account 1,000.00',
  ]);
  expect(january && originOf(january, before, booksOf(S))).toBe('manual');
  const accounts = lsAccs();
  // On 27 February that month has not ended, so the liability is still January's closing balance.
  // From the 28th it would be 1,970.40.
  expect([bal(accounts.liab), lease && lsNow(lease, '2026-02-27').liab]).toEqual([2940.99, 2940.99]);

  // A month far beyond the term posts what remains, three of four, and ends the lease. A further
  // call posts 0 and does not throw.
  expect(lsPostTo(id, '2027-12').n).toBe(3);
  expect([bal(accounts.liab), bal(accounts.rou) + bal(accounts.acc), lease?.status]).toEqual([0, 0, 'ended']);
  expect(lsPostTo(id, '2027-12').n).toBe(0);
  expect(checkBooks(S)).toEqual([]);
});

test('a rounding difference larger than the last interest is posted, too', () => {
  // Interest of 3.30 and 1.65 leaves 1,000.01 before the last payment.
  const { id } = saveLease(terms({ months: 3, timing: 'begin', rate: 2 }));
  lsActivate(id);
  lsPostTo(id, '2026-03');
  // The balance before the last payment is 1,000.01, so the closing interest is 1,000 - 1,000.01 =
  // -0.01, and debit puts a negative amount on the credit side.
  expect(ledgerOf(S.entries.at(-1))).toContain('Cr Interest on lease liabilities 0.01');
  expect(bal(lsAccs().liab)).toBe(0);
});

// Six months from November with payments at the end of each quarter: 1,000 falls in January and in
// April. The rent is 2,000 / 6 = 333.33 a month. No activation is needed, as an exempt lease has
// no commencement entry.
test('an exempt lease charges equal rents and carries the difference to its payments', () => {
  const { id } = saveLease(terms({ months: 6, pay: 1000, freq: 'q', exempt: 'short', start: '2025-11-01' }));
  expect(lsPostTo(id, '2026-01').n).toBe(3);
  // November is cut off because it has the same lines as December. January pays 1,000 against a
  // rent of 333.33, so the accrual is debited with 666.67.
  expect(S.entries.slice(1).map(ledgerOf)).toEqual([
    ['Dr Rent 333.33', 'Cr Accrued rent 333.33 · sup'],
    ['Dr Rent 333.33', 'Cr Bank - current account 1,000.00', 'Dr Accrued rent 666.67 · sup'],
  ]);
  // After the last month the rounded rents add up to the 2,000 paid, and the accrual is back at 0.
  lsPostTo(id, '2026-04');
  expect([bal('5202'), bal(lsAccs().accr)]).toEqual([2000, 0]);
});

// Both kinds run with bills and with vouchers, four cases in all. Each must end with the same
// expense, although one passes through accrued rent and the other through the liability.
describe.each<[string, Lease['exempt']]>([
  ['exempt', 'short'],
  ['measured', ''],
])('the rent of a lease that is %s counts once', (_kind, exempt) => {
  test.each<[paper: string, pay: (account: string, date: string) => unknown]>([
    [
      'bills of the lessor',
      (acc, date) => {
        const lines = [{ desc: 'Rent', qty: 1, price: 1000, tax: 'S', acc }];
        const bill = approveBill(saveBill({ ct: 'sup', date, lines }).id);
        // The voucher settles the bill's full balance and is allocated to it, which is why
        // accounts payable must be 0 at the end.
        const amt = balanceOf(bill);
        postVoucher({ kind: 'pay', ct: 'sup', date, method: '1102', amount: amt, alloc: [{ doc: bill.id, amt }] });
      },
    ],
    ['payment vouchers', (counterAcc, date) => postVoucher({ kind: 'pay', date, method: '1102', amount: 1000, counterAcc })],
  ])('with %s on the account that its card names', (_paper, pay) => {
    // With no payment account the monthly entries leave the payment out, so the bills or vouchers
    // are the sole record of it. A rate of 0 keeps interest away from the total.
    const { id } = saveLease(terms({ months: 3, exempt, rate: 0, cash: '' }));
    if (!exempt) lsActivate(id);
    // The account comes from accountOfBills and is not written out, as it is this choice that is
    // tested. A payment booked to an expense account would count the rent twice.
    for (const month of ['2026-01', '2026-02', '2026-03']) pay(accountOfBills(lease(id) as Lease) ?? '', `${month}-20`);
    lsPostTo(id, '2026-03');
    const { rou, acc, liab, accr } = lsAccs();
    // Three payments of 1,000 are the whole expense. Of the measured lease it is depreciation
    // alone: an asset of 3,000 over three months.
    expect([profitFor().exp, bal(rou) + bal(acc), bal(liab), bal(accr), bal(role('ap'))]).toEqual([3000, 0, 0, 0, 0]);
    expect(checkBooks(S)).toEqual([]);
  });
});

// The payments fall in March and June, so February posts without touching the bank, and March is
// the first month that the inactive account can stop.
test('locked months are skipped and named; a refusal keeps what was posted before it', () => {
  const { id } = saveLease(terms({ months: 6, pay: 3000, freq: 'q' }));
  lsActivate(id);
  S.settings.lockDate = '2026-01-31';
  const bank = S.accounts.find(({ code }) => code === '1102');
  Object.assign(bank ?? {}, { active: false });
  // January is locked and skipped, February is posted, March is refused. The refusal is returned
  // and not thrown, so February stays in the books.
  expect(lsPostTo(id, '2026-06')).toMatchObject({
    n: 1,
    skipped: ['2026-01'],
    refusal: { en: 'Account is inactive: 1102 · Bank - current account' },
  });
  const [lease] = S.leases;
  // monthsDue does not look at locks: January is still due although it was skipped. Callers that
  // want postable months alone filter it themselves.
  expect(lease && monthsDue(lease, '2026-03').map(({ ym }) => ym)).toEqual(['2026-01', '2026-03']);
  expect(checkBooks(S)).toEqual([]);
});

test('two people who activate or post a lease at once do it once', () => {
  const { id } = saveLease(terms());
  expect(
    refusedAfter(
      () => lsActivate(id),
      () => lsActivate(id),
    ),
  ).toEqual(['once', 'source']);
  // A second activation would be refused, so this call also shows that refusedAfter has left the
  // lease as it was.
  lsActivate(id);
  expect(
    refusedAfter(
      () => lsPostTo(id, '2026-02'),
      () => lsPostTo(id, '2026-01'),
    ),
  ).toEqual(['once', 'source']);
});

// A term of 99,999,999 fails for being too long, while ten months don't divide into quarters. The
// `low` case shows what is let through: its 13 months exceed the limit of the short-term exemption
// alone, and a rate of -1 is accepted as nothing is discounted.
test.each<[Partial<LeaseInput>, string]>([
  [{ desc: '' }, 'Enter the code and description'],
  [{ start: '' }, 'Enter the commencement date'],
  [{ months: 0 }, 'Enter the term in months'],
  [{ months: 99_999_999 }, 'Enter the term in months'],
  [{ pay: 0 }, 'Enter the payment amount'],
  [{ months: 10, freq: 'q' }, 'The term must be a multiple of the payment frequency'],
  [{ months: 13, exempt: 'short' }, 'The short-term exemption is for a lease of 12 months or less'],
  [{ months: 13, exempt: 'low', rate: -1 }, 'not refused'],
  [{ rate: -1 }, 'Enter the discount rate'],
  [{ idc: -240 }, 'Initial direct costs and payments before commencement cannot be negative'],
  [{ prepaid: -50 }, 'Initial direct costs and payments before commencement cannot be negative'],
  [{ code: 'LS-000' }, 'The code is already used'],
])('saving %j: %s', (input, reason) => {
  // Takes the code LS-000 in advance, which the last case needs; the others use LS-001 and don't
  // collide with it.
  saveLease(terms({ code: 'LS-000' }));
  expect(refusal(() => saveLease(terms(input)))).toBe(reason);
});

test('a lease is edited and deleted until something is posted for it', () => {
  const { id } = saveLease(terms({ idc: 50, cash: '' }));
  expect(refusal(() => lsActivate(id))).toBe('Choose the payment account to record the initial direct costs and prepayments');
  // Saving under the same id replaces the terms: the costs are back to 0 and the bank account is
  // set, so the activation below goes through. Two months from 15 January end with February, not
  // in mid-March.
  expect(lsEnd(saveLease(terms({ months: 2 }), id))).toBe('2026-02-28');
  lsActivate(id);
  expect(refusal(() => saveLease(terms(), id))).toBe('A lease with posted entries cannot be edited');
  expect(refusal(() => deleteLease(id))).toBe('A lease with posted entries cannot be deleted');
  deleteLease(saveLease(terms({ code: 'LS-002' })).id);
  // The second lease was deleted before anything was posted for it; the first one, which is
  // booked, remains.
  expect(S.leases.length).toBe(1);
});

// The amounts are the debits that would clear each account, so the asset is negative. Ending keeps
// the commencement: 3,901.97 stands on the asset and 2,940.99 on the liability. Reversing it
// leaves January alone: 39.02 interest less 1,000 paid is -960.98 on the liability.
test.each<[how: string, end: (id: string) => unknown, left: Record<string, number>]>([
  ['when somebody ends it', endLease, { rou_asset: -3901.97, rou_accdep: 975.49, lease_liab: 2940.99 }],
  [
    'when its commencement is reversed',
    (id) => reverseEntry(lease(id)?.initE ?? ''),
    { rou_accdep: 975.49, lease_liab: -960.98 },
  ],
])('a lease is over %s: no months are posted, and its balances are named until they are cleared', (_how, end, left) => {
  const { id } = saveLease(terms());
  lsActivate(id);
  lsPostTo(id, '2026-01');
  end(id);
  const known = lease(id) as Lease;
  const named = () => Object.fromEntries(leftOnAccounts(known).map(({ account: { role }, amount }) => [role, amount]));
  expect([lsPostTo(id, '2026-04').n, isRunning(known), lsNow(known, '2026-04-30').due]).toEqual([0, false, 0]);
  expect(named()).toEqual(left);
  // Posts the named amounts as they are and puts the remainder on account 5210. It comes to 14.51
  // in both cases, January's cost of 1,014.51 less the 1,000 paid, and stands as a credit.
  const clearing = leftOnAccounts(known).map(({ account, amount }) => ({ acc: account.code, dr: amount }));
  const rest = sum(clearing, ({ dr }) => dr);
  postEntry({ date: '2026-02-01', ref: 'LS-001', lines: [...clearing, { acc: '5210', dr: -rest }].map(sided) });
  expect(named()).toEqual({});
});

/** The asset of a lease as somebody enters it in the journal. */
const enterAsset = () =>
  postEntry({
    date: '2026-01-15',
    lines: [sided({ acc: role('rou_asset'), dr: 3950 }), sided({ acc: role('lease_liab'), dr: -3950 })],
  });

// What brings a lease back is a manual entry that debits the asset, is no older than the
// commencement and is not reversed. The other rows each miss one of these: no entry, a reversed
// one, one made a minute earlier, and one whose source is a lease.
test.each<[what: string, months: number, enter: () => unknown]>([
  ['nothing', 0, () => {}],
  ['the right amounts', 4, enterAsset],
  ['an entry that was reversed as well', 0, () => reverseEntry(enterAsset().id)],
  ['an asset that the books had before it', 0, () => atTime(nowMs() - 60_000, enterAsset)],
  ['another lease, which begins by itself', 0, () => lsActivate(S.leases[1]?.id ?? '')],
])('a commencement that an earlier release has reversed, and %s in its place, leaves %i months to post', (_, months, enter) => {
  const [{ id }] = [saveLease(terms()), saveLease(terms({ code: 'LS-002' }))];
  const { id: commencement } = lsActivate(id);
  // The wrapper from install sets the status to `ended` here, so the next posting gives 0 whatever
  // was entered by hand.
  reverseEntry(commencement);
  enter();
  expect(lsPostTo(id, '2026-04').n).toBe(0);

  // Puts the status back, so that the entries alone decide whether the lease is over. Without this
  // line the first rule in isOver would hide the second.
  Object.assign(lease(id) ?? {}, { status: 'active' });
  expect(lsPostTo(id, '2026-04').n).toBe(months);
});

test('who reverses a lease is told that it ends, and then no longer to enter its months by hand', () => {
  const { id } = saveLease(terms());
  const commencement = lsActivate(id);
  lsPostTo(id, '2026-01');
  // Taken right after posting, while January's entry is the last one; the reversal below adds
  // another behind it.
  const month = S.entries.at(-1) as JournalEntry;
  const warning = SRC['lease']?.reversal;
  expect([warning?.(commencement), warning?.(month)]).toEqual([expect.stringMatching('^This ends the lease'), undefined]);

  reverseEntry(commencement.id);
  // The same entry gives another answer than before, since it is now the lease's commencement that
  // has been reversed. The empty string differs from `undefined`, which a running lease gives for
  // a month.
  expect(warning?.(month)).toBe('');
});
