/*
 * Runs service contracts through their billing: saves a contract, sets the clock, bills what is
 * due, then compares the invoices, the contract's own fields and the book checks with the expected
 * values. Saving returns the stored contract itself, so a later run or status change shows up in
 * the object that a test already holds. The tests share the state `S`, the clock and the current
 * user, which are set anew before each test. Dates are plain ISO strings, and much of the expected
 * output is text of the form "date: from → to".
 */
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { LCOLS } from '../../documents/lines/line-kinds.ts';
import { outcomeText } from '../../documents/sales/billing-outcome.ts';
import { setClock } from '../../kernel/clock.ts';
import { S, setCURU, type User } from '../../kernel/state.ts';
import { deleteSale } from '../../ledger/documents/sales.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { openCompany, refusal } from '../../ledger/testing/testing.ts';
import { defaultRoles, defaultRules } from '../../tenancy/roles.rules.ts';
import { apply } from '../activities.rules.ts';
import { addContractLines } from './contract-form.ts';
import { monthlyRevenue, nextBilling, type ServiceContract, unbilledOn } from './contracts.rules.ts';
import { type ContractInput, conBillDue, conDue, conState, saveContract, setStatus } from './contracts.ts';
import { install } from './contracts-menu.ts';

beforeAll(install);

/**
 * Without an offset the time is parsed as local time, and noon keeps it well away from midnight on
 * either side. The clock stands still until the next call.
 */
const onDay = (date: string): void => setClock(() => Date.parse(`${date}T12:00:00`));

beforeEach(() => {
  const admin = { id: 'U1', username: 'admin', role: 'admin' } as User;
  openCompany((d) => {
    Object.assign(d, { users: [admin], roles: defaultRoles(), approvalRules: defaultRules(), requests: [] });
  });
  // This user's invoices are issued at once under the default rules. The tests about approval swap
  // either the rules or the user.
  setCURU(admin);
  onDay('2025-01-01');
});

/**
 * Unless the input says otherwise, a contract is open-ended, billed monthly in advance, and worth
 * 1000 before VAT or 1150 with it.
 */
const contract = (input: Partial<ContractInput> = {}): Readonly<ServiceContract> =>
  saveContract({
    ct: 'cust',
    title: 'Maintenance',
    start: '2025-01-01',
    end: '',
    cycle: 'm',
    advance: true,
    auto: true,
    lines: [{ desc: 'Maintenance', qty: 1, price: 1000, tax: 'S', acc: '4101' }],
    notes: '',
    ...input,
  });

/** Bills what is due on a day, and lists the invoices made: date and period. */
function bill(of: Readonly<ServiceContract>, date: string): string[] {
  // The clock stays on this day after the call, so later calls that default to today use it too.
  onDay(date);
  const before = S.sales.length;
  const { refusal } = conBillDue(of);
  // The period comes from the brackets that billing appends to each line's description, and the
  // date is the invoice's own, which can differ from the billing date when the books are locked.
  const made = S.sales.slice(before).map((sale) => `${sale.date}: ${/\((.*)\)/.exec(sale.lines[0]?.desc ?? '')?.[1]}`);
  return refusal ? [...made, refusal.en] : made;
}

// An empty `next` means that the whole term is billed. From 31 January a month ends on 27
// February, and later periods keep to the 28th. With an end on 29 April, the third period would
// stop on 27 April; the term is exactly three months and only 2 days are left, so they join that
// period instead of making a fourth invoice. From 15 January to 31 March is no whole number of
// months, so the last period is simply cut at the end.
test.each<[string, Partial<ContractInput>, billedOn: string, invoices: string[], next: string]>([
  [
    'monthly in advance',
    { start: '2025-01-15' },
    '2025-03-20',
    ['2025-01-15: 2025-01-15 → 2025-02-14', '2025-02-15: 2025-02-15 → 2025-03-14', '2025-03-15: 2025-03-15 → 2025-04-14'],
    '2025-04-15',
  ],
  [
    'monthly in advance, with an end within a period',
    { start: '2025-01-15', end: '2025-03-31' },
    '2025-06-20',
    ['2025-01-15: 2025-01-15 → 2025-02-14', '2025-02-15: 2025-02-15 → 2025-03-14', '2025-03-15: 2025-03-15 → 2025-03-31'],
    '',
  ],
  [
    'monthly in advance from the end of a month',
    { start: '2025-01-31' },
    '2025-03-30',
    ['2025-01-31: 2025-01-31 → 2025-02-27', '2025-02-28: 2025-02-28 → 2025-03-27', '2025-03-28: 2025-03-28 → 2025-04-27'],
    '2025-04-28',
  ],
  [
    'quarterly in arrears',
    { cycle: 'q', advance: false },
    '2025-06-30',
    ['2025-03-31: 2025-01-01 → 2025-03-31', '2025-06-30: 2025-04-01 → 2025-06-30'],
    '2025-09-30',
  ],
  [
    'monthly in arrears from the end of a month',
    { start: '2025-01-31', advance: false },
    '2025-04-26',
    ['2025-02-27: 2025-01-31 → 2025-02-27', '2025-03-27: 2025-02-28 → 2025-03-27'],
    '2025-04-27',
  ],
  [
    'two months in arrears from the end of a month',
    { start: '2025-01-31', end: '2025-03-30', advance: false },
    '2025-06-20',
    ['2025-02-27: 2025-01-31 → 2025-02-27', '2025-03-30: 2025-02-28 → 2025-03-30'],
    '',
  ],
  [
    'three months in advance from the end of a month',
    { start: '2025-01-31', end: '2025-04-29' },
    '2025-06-20',
    ['2025-01-31: 2025-01-31 → 2025-02-27', '2025-02-28: 2025-02-28 → 2025-03-27', '2025-03-28: 2025-03-28 → 2025-04-29'],
    '',
  ],
  [
    'three months in arrears from the end of a month',
    { start: '2025-01-31', end: '2025-04-29', advance: false },
    '2025-06-20',
    ['2025-02-27: 2025-01-31 → 2025-02-27', '2025-03-27: 2025-02-28 → 2025-03-27', '2025-04-29: 2025-03-28 → 2025-04-29'],
    '',
  ],
  [
    'monthly in arrears, with an end within a period',
    { end: '2025-02-10', advance: false },
    '2025-06-20',
    ['2025-01-31: 2025-01-01 → 2025-01-31', '2025-02-10: 2025-02-01 → 2025-02-10'],
    '',
  ],
])('%s: every day of the term is billed once', (_, input, date, invoices, next) => {
  const billed = contract(input);
  expect(bill(billed, date)).toEqual(invoices);
  // The second run on the same day must make nothing. The next billing is read before that run, so
  // it shows what the first one left behind.
  expect([billed.billed, nextBilling(billed)?.date ?? '', bill(billed, date)]).toEqual([invoices.length, next, []]);
  // The stored status stays active even here; "ended" is derived from a day past the end with
  // nothing left to bill.
  expect(conState(billed)).toBe(next ? 'active' : 'ended');
  expect(checkBooks(S)).toEqual([]);
});

test('an invoice carries the terms of its contract and client', () => {
  // The billing date, 15 February, falls within the locked days. The due date counts from the
  // replaced date, 30 days after 10 March, while the service period stays as it was.
  S.settings.lockDate = '2025-02-28';
  const billed = contract({ start: '2025-02-15', notes: 'Second floor' });
  onDay('2025-03-10');
  conBillDue(billed);
  expect(S.sales).toMatchObject([
    {
      no: 'INV-00001',
      status: 'issued',
      // The period is locked, so the invoice is dated today.
      date: '2025-03-10',
      due: '2025-04-09',
      ref: 'CON-00001',
      notes: 'Second floor\nService period: 2025-02-15 → 2025-03-14',
      contract: billed.id,
    },
  ]);
});

test('a run tells what has become of its invoices', () => {
  onDay('2025-01-10');
  // The limit lies between the two totals with VAT: 1150 for the default contract passes, 2300 for
  // the dear one needs approval.
  S.approvalRules = [{ type: 'sale', enabled: true, min: 2000, roles: ['cfo'] }];
  const dear = { lines: [{ desc: 'Maintenance', qty: 2, price: 1000, tax: 'S', acc: '4101' }] };
  // The third contract never reaches the approval step, because without `auto` the run stops at
  // the draft.
  const outcomes = [{}, dear, { auto: false }].map((input) => outcomeText(conBillDue(contract(input)).made));
  expect(outcomes).toEqual(['Issued 1 invoice', 'Sent for approval: 1 invoice', 'Saved as drafts: 1 invoice']);
});

// From January 2020 to January 2025, both included, there are 61 months: 36 in the first run and
// 25 in the second. In between, the contract must still be listed as due.
test('a run makes at most 36 invoices, and the next one goes on', () => {
  const billed = contract({ start: '2020-01-01' });
  expect(bill(billed, '2025-01-01')).toHaveLength(36);
  expect(conDue()).toEqual([billed]);
  expect(bill(billed, '2025-01-01')).toHaveLength(25);
});

test('after a pause no missed period is billed, and no day twice', () => {
  const [advance, arrears] = [contract(), contract({ advance: false })];
  expect([bill(advance, '2025-01-31'), bill(arrears, '2025-01-31')].flat()).toHaveLength(2);
  for (const { id } of [advance, arrears]) setStatus(id, 'paused');
  onDay('2025-04-10');
  expect([conDue(), conState(advance)]).toEqual([[], 'paused']);
  // Resuming moves a billing date that has passed to today. In advance, a new period starts on 10
  // April. In arrears, the month ending that day starts on 11 March, which is after the last
  // billed day, 31 January, so nothing overlaps.
  for (const { id } of [advance, arrears]) setStatus(id, 'active');
  expect(bill(advance, '2025-04-10')).toEqual(['2025-04-10: 2025-04-10 → 2025-05-09']);
  expect(bill(arrears, '2025-04-10')).toEqual(['2025-04-10: 2025-03-11 → 2025-04-10']);
  // A short pause within a period.
  setStatus(arrears.id, 'paused');
  // The next billing date, 10 May, is still ahead, so resuming leaves it alone and the period
  // keeps its first day, 11 April.
  setStatus(arrears.id, 'active');
  expect(bill(arrears, '2025-05-10')).toEqual(['2025-05-10: 2025-04-11 → 2025-05-10']);
  setStatus(arrears.id, 'ended');
  expect(refusal(() => setStatus(arrears.id, 'active'))).toBe('This contract has ended');
});

// A period counts once it has begun before 30 March, even if it is billed later: March in arrears
// is included with its date of 31 March. One that begins on 30 March itself and falls due later is
// left out, and so is a contract whose total is zero.
test.each<[string, Partial<ContractInput>, billedOn: string, unbilled: string[]]>([
  ['monthly in advance', {}, '2025-02-01', ['2025-03-01: 2025-03-01 → 2025-03-31']],
  ['monthly in advance, billed', {}, '2025-03-01', []],
  [
    'monthly in arrears, with a month that is not due yet',
    { advance: false },
    '2025-01-31',
    ['2025-02-28: 2025-02-01 → 2025-02-28', '2025-03-31: 2025-03-01 → 2025-03-31'],
  ],
  ['in arrears, to this day', { advance: false, end: '2025-03-30' }, '2025-02-28', ['2025-03-30: 2025-03-01 → 2025-03-30']],
  ['in arrears, from this day', { advance: false, start: '2025-03-30' }, '2025-01-01', []],
  ['quarterly in arrears', { cycle: 'q', advance: false }, '2025-01-01', ['2025-03-31: 2025-01-01 → 2025-03-31']],
  ['yearly in advance', { cycle: 'y' }, '2025-01-01', []],
  ['that begins later', { start: '2025-04-01' }, '2025-01-01', []],
  ['for nothing', { lines: [{ desc: 'Free', qty: 1, price: 0, tax: 'S', acc: '4101' }] }, '2024-12-31', []],
])('what is left to bill on 30 March of a contract: %s', (_, input, billedOn, unbilled) => {
  const billed = contract(input);
  bill(billed, billedOn);
  // The forecast steps through copies of the contract, so the real run below still starts from the
  // same state.
  expect(unbilledOn('2025-03-30', billed).map(({ date, from, to }) => `${date}: ${from} → ${to}`)).toEqual(unbilled);
  // The billing run makes the same invoices.
  if (unbilled.length) expect(bill(billed, '2025-03-31')).toEqual(unbilled);
});

test('a month whose draft was deleted is left to bill', () => {
  const billed = contract({ auto: false });
  bill(billed, '2025-03-30');
  // The first sale is the January invoice. Its period is billed ahead of the regular next one, 1
  // April, which has not begun by 30 March and so is not listed.
  deleteSale(S.sales[0]?.id ?? '');
  expect(unbilledOn('2025-03-30', billed)).toMatchObject([{ from: '2025-01-01', to: '2025-01-31' }]);
});

test('changed terms count from the day after the last one billed', () => {
  const billed = contract({ advance: false });
  // Each change is saved to the same contract, so every expectation builds on the terms left by
  // the one before.
  const change = (input: Partial<ContractInput>) => saveContract({ ...billed, ...input }, billed.id).next;
  expect(change({ start: '2025-01-10' })).toBe('2025-02-09');
  expect(change({ start: '2025-01-01' })).toBe('2025-01-31');
  bill(billed, '2025-01-31');
  // Once something is billed, moving the start alone keeps the next date. A new cycle or timing
  // counts from 1 February, the day after the last one billed: a quarter ends on 30 April, and in
  // advance the date is 1 February itself.
  expect(change({ start: '2024-12-01' })).toBe('2025-02-28');
  expect(change({ cycle: 'q' })).toBe('2025-04-30');
  expect(change({ advance: true, cycle: 'm' })).toBe('2025-02-01');
});

test('a refused issue leaves a draft, and the next run goes on with the following period', () => {
  const free = contract({ lines: [{ desc: 'Free', qty: 1, price: 0, tax: 'S', acc: '4101' }] });
  const refused = 'Document total must be greater than zero';
  // February is due as well, but the refusal ends the run after January. The draft and the advance
  // to the next period were completed before the issue was tried, so they stay.
  expect(bill(free, '2025-02-10')).toEqual(['2025-01-01: 2025-01-01 → 2025-01-31', refused]);
  expect(bill(free, '2025-02-10')).toEqual(['2025-02-01: 2025-02-01 → 2025-02-28', refused]);
  expect(S.sales.map(({ status }) => status)).toEqual(['draft', 'draft']);
  // Nothing at all is made while the client is missing.
  const billed = contract();
  // The client is removed only after saving, which requires one. Here the draft itself fails,
  // before the contract is updated, so the count and the next date do not move.
  S.contacts.length = 0;
  expect(bill(billed, '2025-02-10')).toEqual(['Choose a customer']);
  expect(billed).toMatchObject({ billed: 0, next: '2025-01-01' });
});

test('without the right to post, the invoice waits for approval and its period counts as billed', () => {
  const billed = contract();
  setCURU({ id: 'U2', username: 'sales', role: 'sales' } as User);
  expect(bill(billed, '2025-01-01')).toHaveLength(1);
  expect(S.sales).toMatchObject([{ status: 'draft', pending: S.requests[0]?.id }]);
  expect(S.requests).toMatchObject([{ type: 'sale', amount: 1150, desc: 'Contract invoice CON-00001' }]);
  // The contract moved on when the draft was made, so waiting for approval does not make the
  // period due again.
  expect(conDue()).toEqual([]);
});

test('a contract is refused without client, title, dates and lines', () => {
  const line = { desc: 'x', qty: 1, price: 1, tax: 'S', acc: '4101' };
  // The checks stop at the first failure: the first case lacks both client and title, and only the
  // client is reported. Lines are counted from 1 in the messages.
  const cases: [Partial<ContractInput>, string][] = [
    [{ ct: 'nobody', title: '' }, 'Choose the client'],
    [{ title: '' }, 'Write the contract title'],
    [{ start: '' }, 'Invalid start date'],
    [{ end: '2024-12-31' }, 'The end is before the start'],
    [{ lines: [line, { ...line, desc: '' }] }, 'Describe line 2'],
    [{ lines: [] }, 'Add at least one line'],
    [{ lines: [{ ...line, acc: '41' }] }, 'Choose a valid account on line 1'],
  ];
  for (const [input, reason] of cases) expect(refusal(() => contract(input))).toBe(reason);
});

test('a new contract proposes the account for contract revenue, and none in a school, which has several of its own', () => {
  addContractLines();
  const proposed = ['services', 'education'].map((activity) => {
    // Each activity gets a company of its own, and the blank line is made while that company is
    // open, since the proposal depends on it.
    openCompany((d) => apply(d, activity));
    return LCOLS['contract']?.blank().acc;
  });
  expect(proposed).toEqual(['4130', '']);
});

test('recurring revenue is what the contracts bring in a month before VAT', () => {
  // 1000 + 1000/3 + 1000/12 is 1416.67 when rounded once at the end; rounding each share first
  // would give 1416.66.
  expect(monthlyRevenue([contract(), contract({ cycle: 'q' }), contract({ cycle: 'y' })])).toBe(1416.67);
});

test('one period of a contract has one invoice, whoever bills it', () => {
  const billed = contract();
  bill(billed, '2025-01-01');
  // The copy goes straight into the state, past the saving functions, so the book check has to
  // find it. A draft takes up its period just as an issued invoice does.
  S.sales.push({ ...structuredClone(S.sales[0] as (typeof S.sales)[number]), id: 'again', no: 'INV-00002', status: 'draft' });
  expect(checkBooks(S).map(({ en }) => en)).toContain('This period of the contract is already billed');
});

// Both contracts have four periods by 30 April: the open-ended one goes on to May, the other is
// cut short on 10 April and has nothing left.
test.each([
  { advance: true, end: '' },
  { advance: false, end: '2025-04-10' },
])('periods whose drafts are deleted are billed again, in whatever order: %o', (terms) => {
  const billed = contract({ ...terms, auto: false });
  const invoices = bill(billed, '2025-04-30');
  const next = nextBilling(billed);
  // Looked up at each deletion, because a period that is billed again gets a new invoice.
  const draft = (period: string) => S.sales.find((sale) => sale.period === period)?.id ?? '';
  // Deleting a period with later ones still billed puts it on the `open` list, while deleting the
  // latest moves the next billing back. The last row mixes both until no invoice is left.
  for (const periods of [
    ['2025-02-01'],
    ['2025-01-01', '2025-03-01'],
    ['2025-02-01', '2025-04-01', '2025-01-01', '2025-03-01'],
  ]) {
    for (const period of periods) deleteSale(draft(period));
    expect(billed.billed).toBe(4 - periods.length);
    // Filtering the first run's list keeps its order, so the periods must come back by date, with
    // their old dates and days, however they were deleted.
    expect(bill(billed, '2025-04-30')).toEqual(
      invoices.filter((text) => periods.some((period) => text.includes(`: ${period} →`))),
    );
    expect([billed.billed, nextBilling(billed)]).toEqual([4, next]);
  }
});

test('a deleted month is billed as a month, not as the quarters that are billed from now on', () => {
  const billed = contract({ auto: false });
  bill(billed, '2025-03-01');
  deleteSale(S.sales[0]?.id ?? '');
  const byQuarter = (): unknown => saveContract({ ...billed, cycle: 'q' }, billed.id);
  // An open period is stored only by its first day, and its end is worked out from the current
  // cycle. As a quarter, January would run to 31 March and bill February and March again.
  expect(refusal(byQuarter)).toBe(
    'The invoice of the period from 2025-01-01 was deleted. Bill it again before you change the cycle',
  );
  expect(bill(billed, '2025-03-01')).toEqual(['2025-01-01: 2025-01-01 → 2025-01-31']);
  // With January billed again the change is accepted, and the first quarter starts on 1 April,
  // right after the last billed month.
  byQuarter();
  expect(billed).toMatchObject({ cycle: 'q', next: '2025-04-01' });
});
