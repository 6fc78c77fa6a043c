/*
 * Runs posting against a freshly opened company: entries go in through postEntry or as drafts, and
 * the tests read back journal lines, numbers, refusal texts and balances. The last group covers
 * the chart of accounts and the accounts of employees. Several tests change the shared state S
 * directly, such as the lock date, the currency or an account's active flag, so they depend on the
 * reset before each test.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { bal, contactBal, profitFor } from '../balances/balances.ts';
import { generalLedger } from '../balances/general-ledger.ts';
import { empHeader, ensureEmpAccounts, seedCOA } from '../chart.ts';
import { acc, role } from '../lookups.ts';
import type { Employee, JournalLine, LineInput } from '../records.ts';
import { ledgerOf, openCompany, refusal, TODAY } from '../testing/testing.ts';
import { deleteDraft, postDraft, postEntry, reverseEntry, saveJournalDraft } from './posting.ts';

beforeEach(() => {
  // Numbering starts again as well, which is why several tests can expect JV-00001.
  openCompany();
});

/**
 * The default date lies after the lock of 2026-03-31 that a test below sets, so its cases without
 * a date reach the checks of the lines.
 */
const post = (lines: LineInput[], date = '2026-05-10') => postEntry({ date, lines });
/**
 * One debit to rent and a credit to cash for each further amount; without any, the entry has a
 * single line.
 */
const rent = (dr: number, ...cr: number[]): LineInput[] => [{ acc: '5202', dr }, ...cr.map((one) => ({ acc: '1101', cr: one }))];

describe('posting', () => {
  // Each line is rounded before the totals are compared: 100.004 becomes 100.00 and 39.996 becomes
  // 40.00, so 60 + 40 balances. The 0.004 rounds to zero and its line is dropped before its
  // missing account could be refused.
  test('what balances after rounding is posted, empty lines are dropped', () => {
    expect(ledgerOf(post([...rent(100.004, 60, 39.996), { acc: '', dr: 0.004 }]))).toEqual([
      'Dr Rent 100.00',
      'Cr Cash on hand 60.00',
      'Cr Cash on hand 40.00',
    ]);
  });

  // The order of the checks shows in the texts. The year 0026 is before the lock but is reported
  // as an invalid date, and entries with one bad line fail on that line before the count of lines.
  // A debit of -0.006 rounds to -0.01, so it is refused as negative instead of being dropped as
  // empty.
  test('a refusal takes no number', () => {
    S.settings.lockDate = '2026-03-31';
    Object.assign(acc('5203') ?? {}, { active: false });
    const cases: [string, () => unknown][] = [
      ['Invalid date', () => post(rent(1, 1), '2026-5-1')],
      ['Invalid date', () => post(rent(1, 1), '0026-05-01')],
      ['Invalid date', () => post(rent(1, 1), '2026-02-30')],
      ['Invalid date', () => post(rent(1, 1), '2026-13-01')],
      ['The period is locked through 2026-03-31. Cannot post on 2026-03-31', () => post(rent(1, 1), '2026-03-31')],
      ['An entry needs at least two lines', () => post([...rent(100), { acc: '' }])],
      ['Entry is not balanced: debit 100.00 vs credit 99.99', () => post(rent(100, 99.99))],
      ['Negative amounts are not allowed in a journal line', () => post(rent(-0.006, 1))],
      ['A figure can be up to 1,000,000,000,000', () => post(rent(1e13, 1e13))],
      ['Choose the account of each line', () => post([{ acc: '', dr: 1 }])],
      ['Each line must be either debit or credit', () => post([{ acc: '5202', dr: 1, cr: 1 }])],
      ['Unknown account: 9', () => post([{ acc: '9', dr: 1 }])],
      ['Cannot post to a header account: 52 · General & administrative', () => post([{ acc: '52', dr: 1 }])],
      ['Account is inactive: 5203 · Utilities & telecom', () => post([{ acc: '5203', dr: 1 }])],
      ['Missing system account: itax_pay', () => role('itax_pay')],
    ];
    expect(cases.map(([, run]) => refusal(run))).toEqual(cases.map(([text]) => text));
    // The number is drawn after the last check, so the refusals above leave no gap and the first
    // entry that succeeds is JV-00001.
    expect(post(rent(1, 1)).no).toBe('JV-00001');
  });
});

test('a reversal mirrors the lines once, on the first open day', () => {
  const posted = post(
    [
      { acc: '1103', dr: 50, ct: 'cust', proj: 'P1', note: 'n' },
      { acc: '4101', cr: 50 },
    ],
    '2026-02-10',
  );
  // A new entry on this account would now be refused. The reversal still goes through because its
  // lines skip normLines.
  Object.assign(acc('4101') ?? {}, { active: false });
  S.settings.lockDate = '2026-03-31';
  // The entry's own date, 2026-02-10, is locked, so the reversal moves to the day after the lock,
  // 2026-04-01.
  const reversal = reverseEntry(posted.id);
  expect([reversal.date, reversal.memo, reversal.ref, reversal.lines[0]]).toEqual([
    '2026-04-01',
    'Reversal of JV-00001',
    'JV-00001',
    { acc: '1103', dr: 0, cr: 50, ct: 'cust', proj: 'P1', cc: '', note: 'n' },
  ]);
  // The revenue of 50 and its reversal cancel out in the profit.
  expect([profitFor().net, refusal(() => reverseEntry(posted.id)), refusal(() => reverseEntry('x'))]).toEqual([
    0,
    'This entry has already been reversed',
    'Entry not found',
  ]);
  // A reversal is itself a posted entry not yet reversed, so it can be reversed in turn, which
  // restores the original lines.
  expect(reverseEntry(reversal.id).lines).toEqual(posted.lines);
});

test('a draft waits as it stands and is checked when it is posted', () => {
  const line = (code: string, dr: number, cr: number): JournalLine => ({ acc: code, dr, cr, proj: '', cc: '', ct: '', note: '' });
  // Saving accepts a single line on a header account, which posting would refuse twice over.
  const draft = saveJournalDraft({ date: '2026-05-01', lines: [line('52', 5, 0)] });
  // The failed posting leaves the entry a draft, and drafts don't count in balances.
  expect([refusal(() => postDraft(draft.id)), refusal(() => reverseEntry(draft.id)), bal('5')]).toEqual([
    'Cannot post to a header account: 52 · General & administrative',
    'Only posted entries can be reversed',
    0,
  ]);
  // Set by hand to stand for a request for approval. It blocks editing and deleting, but postDraft
  // doesn't look at it.
  draft.pending = 'request';
  const edit = { id: draft.id, date: '2026-05-01', lines: [line('5202', 5, 0), line('1101', 0, 5)] };
  expect([refusal(() => saveJournalDraft(edit)), refusal(() => deleteDraft(draft.id))]).toEqual([
    'The entry is awaiting approval. Withdraw the request first',
    'The entry is awaiting approval',
  ]);
  delete draft.pending;
  saveJournalDraft(edit);
  // Drafts carry no number until they are posted, so this one gets the first. Account 5 now
  // includes the 5 posted on 5202.
  expect([postDraft(draft.id).no, bal('5')]).toEqual(['JV-00001', 5]);
  expect([
    refusal(() => saveJournalDraft(edit)),
    refusal(() => deleteDraft(draft.id)),
    refusal(() => postDraft(draft.id)),
  ]).toEqual(['Posted entries cannot be edited', 'Only drafts can be deleted', 'Entry is not a draft']);
});

test('balances roll up and are filtered by party, project, cost centre and period', () => {
  // The revenue line below names project P1 but no cost centre; it is found under CC1 through its
  // project.
  Object.assign(S.projects[0] ?? {}, { cc: 'CC1' });
  post(
    [
      { acc: '1103', dr: 115, ct: 'cust' },
      { acc: '4101', cr: 100, proj: 'P1' },
      { acc: '2102', cr: 15 },
    ],
    '2026-01-31',
  );
  post(
    [
      { acc: '1102', dr: 50 },
      { acc: '1103', cr: 50, ct: 'cust' },
    ],
    '2026-02-01',
  );
  post(
    [
      { acc: '5210', dr: 230 },
      { acc: '2101', cr: 230, ct: 'sup' },
    ],
    '2026-02-01',
  );
  // Assets are 65 left on 1103 plus 50 on 1102, which makes 115. Liabilities are 15 + 230 = 245,
  // positive although they are credits.
  expect([bal('1'), bal('11', { to: '2026-01-31' }), bal('1102'), bal('2')]).toEqual([115, 115, 50, 245]);
  // The customer owes 115 - 50 = 65, and the 230 owed to the supplier is positive too.
  expect([contactBal('cust'), contactBal('sup'), contactBal('x')]).toEqual([65, 230, 0]);
  expect([profitFor({ proj: 'P1' }), profitFor({ cc: 'CC1' }), profitFor({ from: '2026-02-01' })].map((one) => one.net)).toEqual([
    100, 100, -230,
  ]);
  // Accounts that map to the same code share one ledger, and those mapped to undefined are left
  // out. It opens with January's 115, rises to 165 with the bank debit and returns to 115 with the
  // customer's credit.
  const ledger = generalLedger({ from: '2026-02-01' }, (code) => (code.startsWith('11') ? '11' : undefined)).get('11');
  expect([ledger?.open, ledger?.rows.map((row) => row.balance), ledger?.close]).toEqual([115, [165, 115], 115]);
});

test('an entry balances to the smallest unit, also in a currency of three decimals', () => {
  // With two decimals 1.002 rounds to 1.00 and the entry balances; with three the difference of
  // 0.002 remains and is refused.
  const lines = [
    { acc: '5202', dr: 1 },
    { acc: '1101', cr: 1.002 },
  ];
  postEntry({ date: TODAY, lines });
  S.settings.currency = 'OMR';
  expect(refusal(() => postEntry({ date: TODAY, lines }))).toBe('Entry is not balanced: debit 1.000 vs credit 1.002');
});

describe('the chart', () => {
  test('has its accounts, roles and direct costs', () => {
    const chart = seedCOA();
    expect([chart.length, chart.filter((one) => one.postable).length, chart.filter((one) => one.role).length]).toEqual([
      66, 51, 36,
    ]);
  });

  test('gives every employee three accounts and keeps their names', () => {
    const e: Employee = { id: 'e', code: 'E-001', ar: 'سالم', en: '' };
    S.employees.push(e);
    // Occupies 2130 with an ordinary postable account, so the employee's cur account has to end up
    // under a longer code than the 1130001 pattern of the others.
    S.accounts.push({
      code: '2130',
      parent: '21',
      type: 'liability',
      ar: 'x',
      en: 'x',
      postable: true,
      active: true,
      role: null,
    });
    expect(ensureEmpAccounts(S, e)).toEqual({ cur: '21300001', adv: '1130001', cust: '1120001' });
    const before = S.accounts.length;
    e.en = 'Salem';
    ensureEmpAccounts(S, e);
    // The second call adds no accounts but carries the new English name over to the existing ones.
    expect([S.accounts.length, acc('1130001')?.en, acc('1130')?.postable]).toEqual([before, 'Advance - Salem', false]);
    expect(empHeader(S, { kind: 'cur', code: '77', parent: '7', type: 'asset', ar: '', en: '', nameAr: '', nameEn: '' })).toBe(
      '77',
    );
    // The header is stored without a parent although 7 was asked for.
    expect(acc('77')?.parent).toBeNull();
  });
});
