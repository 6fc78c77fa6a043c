/*
 * Posts two payrolls of 8,000, then payments on several accounts, and checks which salaries
 * salariesTwice reports for a month. Later tests add the advised correction, a lock date or bank
 * lines. Entry numbers in the expected texts follow from the order of posting, so an extra entry
 * shifts them.
 */
import { beforeEach, expect, test } from 'vitest';
import { keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { withoutMarks } from '../../kernel/texts.ts';
import { openCompany, post } from '../../ledger/testing/testing.ts';
import { salariesTwice } from './salaries-twice.ts';

const [BANK, SALARIES, WAGES, RENT, PROJECTS] = ['1102', '2104', '5201', '5202', '5101'];

beforeEach(() => {
  openCompany((d) => {
    d.employees.push({ id: 'ali', code: 'E-001', ar: 'محمد علي', en: 'Mohammed Ali' });
  });
  // These become JV-00001 and JV-00002, so the first payment of a test is JV-00003.
  for (const date of ['2026-04-30', '2026-05-31']) post(date, WAGES, SALARIES, 8000);
});

const found = (month = '2026-05', end = '2026-05-31'): string[] =>
  salariesTwice({ month, end }).map(({ t, d }) => {
    // A finding that names no account has no parentheses, which gives undefined here.
    const entered = /\((.*?)\)/.exec(withoutMarks(d))?.[1];
    return `${t.split(': ')[1]} ${entered?.replaceAll(/ · [^:]*/g, '')}`;
  });

// A payment on a cost counts as salary by its amount or memo: 8,000 equals a payroll entry, 4,550
// names the employee, 3,450 says SALARY, but 900 for LABOUR SUPPLY has none of these. At most the
// lowest balance of the month is reported: after 7,960 paid rightly, that is 40, too little to
// name.
test.each<[what: string, payments: [date: string, account: string, amount: number, memo?: string][], found: string[]]>([
  ['as a cost', [['2026-05-02', WAGES, 8000]], ['8,000.00 SAR 5201: JV-00003']],
  [
    'one by one, one of them rightly',
    [
      ['2026-05-02', WAGES, 4550, 'TRF MOHAMMED ALI'],
      ['2026-05-02', SALARIES, 3450],
    ],
    ['4,550.00 SAR 5201: JV-00003'],
  ],
  [
    'on two accounts',
    [
      ['2026-05-02', WAGES, 4550, 'TRF MOHAMMED ALI'],
      ['2026-05-02', PROJECTS, 3450, 'SALARY'],
    ],
    ['8,000.00 SAR 5201: JV-00003; 5101: JV-00004'],
  ],
  ['before the payroll', [['2026-04-26', WAGES, 8000]], ['8,000.00 SAR 5201: JV-00003']],
  [
    'in part at the beginning of the month',
    [
      ['2026-04-02', WAGES, 900, 'TRF MOHAMMED ALI'],
      ['2026-05-02', SALARIES, 7100],
    ],
    ['900.00 SAR 5201: JV-00003'],
  ],
  ['at the end of the month after', [['2026-05-31', SALARIES, 8000]], []],
  ['later, while day labourers are a cost', [['2026-05-10', WAGES, 900, 'LABOUR SUPPLY']], []],
  ['later, while the rent is as high', [['2026-05-02', RENT, 8000]], []],
  [
    'but for a rounding',
    [
      ['2026-05-02', SALARIES, 7960],
      ['2026-05-03', WAGES, 8000],
    ],
    [],
  ],
])('salaries that were paid %s', (_, payments, expected) => {
  for (const [date, account, amount, memo] of payments) post(date, account, BANK, amount, memo);
  expect(found()).toEqual(expected);
});

test('the entry that the finding advises settles it, and later months name what is left', () => {
  post('2026-05-02', WAGES, BANK, 8000);
  post('2026-06-02', WAGES, BANK, 8000);
  expect(found('2026-06', '2026-06-30')).toEqual(['16,000.00 SAR 5201: JV-00003, JV-00004']);
  // Corrections settle the earliest payments first, so June drops JV-00003 and keeps JV-00004.
  post('2026-05-31', SALARIES, WAGES, 8000);
  expect(found()).toEqual([]);
  expect(found('2026-06', '2026-06-30')).toEqual(['8,000.00 SAR 5201: JV-00004']);
  // The same 8,000 is still owed, but nothing counts as owed while today is before the end of the
  // month.
  expect(found('2026-07', '2026-07-31')).toEqual([]);
});

test('the entry that the review of a later month has advised settles the months before', () => {
  post('2026-05-02', WAGES, BANK, 8000);
  post('2026-06-02', WAGES, BANK, 8000);
  // Corrections count whatever their date: for May, 8,000 paid less 16,000 moved leaves nothing to
  // report.
  post('2026-06-30', SALARIES, WAGES, 16_000);
  expect([found(), found('2026-06', '2026-06-30')]).toEqual([[], []]);
});

test('in a locked month, the first open day takes the entry', () => {
  post('2026-05-02', WAGES, BANK, 8000);
  keep(S.settings).lockDate = '2026-05-31';
  expect(salariesTwice({ month: '2026-05', end: '2026-05-31' })[0]?.d).toContain(
    'by 2026-05-31, enter a journal entry dated 2026-06-01',
  );
  post('2026-06-01', SALARIES, WAGES, 8000);
  expect([found(), found('2026-06', '2026-06-30')]).toEqual([[], []]);
});

test('when the bank shows no payment on salaries payable, it may be on any cost', () => {
  const line = { id: 'l', st: '', acc: BANK, status: 'done', h: 'l', sug: null, date: '2026-05-31', desc: '', ref: '', amt: -1 };
  S.bankLines.push(line as (typeof S.bankLines)[number]);
  post('2026-05-02', RENT, BANK, 8000);
  // The amount is what is owed. Rent is no salary cost, so no account is named.
  expect(found()).toEqual(['8,000.00 SAR undefined']);
  // The other bank may have paid them.
  S.bankLines.push({ ...line, id: 'm', h: 'm', acc: '1101', date: '2026-04-30' } as (typeof S.bankLines)[number]);
  expect(found()).toEqual([]);
  S.bankLines.pop();
  // An open line up to the month's end may itself be the payment.
  Object.assign(S.bankLines[0] ?? {}, { status: 'open' });
  expect(found()).toEqual([]);
});
