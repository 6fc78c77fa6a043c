/*
 * Checks what the matcher proposes when a bank line names an employee: a salary, a claim, an
 * advance, or a supplier with a similar name. Each test starts with one employee who has a posted
 * June payroll of 5000 and a claim of 80, next to a supplier whose name begins with his. Tests of
 * guesses change or clear these records first. Payments of one case are matched together, so an
 * earlier one can use up what a later one would need.
 */
import { beforeEach, expect, test } from 'vitest';
import { S } from '../../../kernel/state.ts';
import { completed } from '../../../kernel/steps.ts';
import { ensureEmpAccounts } from '../../../ledger/chart.ts';
import type { Employee, PayLine } from '../../../ledger/records.ts';
import { openCompany, post } from '../../../ledger/testing/testing.ts';
import { newLines } from '../bank-import.ts';
import { suggestionsFor } from '../bank-matching.ts';

const [BANK, SALARIES] = ['1102', '2104'];
let current = '';

beforeEach(() => {
  openCompany((d) => {
    const person: Employee = { id: 'ali', code: 'E-001', ar: 'محمد علي', en: 'Mohammed Ali' };
    d.employees.push(person);
    d.contacts.push({ id: 'garage', kind: 'supplier', code: 'S-002', ar: '', en: 'Mohammed Ali Garage' });
    d.payrolls.push({
      id: 'june',
      no: 'PR-1',
      period: '2026-06',
      date: '2026-06-30',
      lines: [{ emp: 'ali', net: 5000 } as PayLine],
      status: 'posted',
    });
    // The code of this account is known only once it's created, after the tables of cases are
    // built. They say CURRENT instead.
    current = ensureEmpAccounts(d, person).cur ?? '';
  });
  // A colleague gets as much.
  post('2026-06-30', '5101', SALARIES, 10_000);
  // The claim starts on 4 July. A payment on 5 June finds nothing owed, even with the seven days
  // that are allowed for early pay.
  post('2026-07-04', '5202', current, 80);
});

/** The account or party that is proposed for each payment, with the confidence. */
function foundFor(desc: string, payments: readonly [date: string, amount: number][]): (string | undefined)[] {
  const lines = newLines(
    BANK,
    payments.map(([date, amount], at) => ({ date, desc, ref: `R${at}`, amt: -amount })),
  );
  const found = completed(suggestionsFor(lines));
  return lines.map(({ id }) => {
    const { ct, acc, conf } = found.get(id) ?? {};
    return conf ? `${ct ?? (acc === current ? 'CURRENT' : acc)} ${conf}` : undefined;
  });
}

// The salary account owes 10,000, yet a second 5000 gets nothing, because the June pay of this
// employee is used up by the first. The claim of 80 is used up in the same way. Paying 30 of it is
// possible but unsure, as is a salary whose text says "RENT", while "SALARY" confirms it. The
// garage wins its line because suppliers are looked up before employees.
test.each<[text: string, payments: [date: string, amount: number][], found: (string | undefined)[]]>([
  [
    'TRF MOHAMMED ALI',
    [
      ['2026-06-28', 5000],
      ['2026-07-05', 5000],
      ['2026-07-05', 80],
      ['2026-07-06', 80],
    ],
    [`${SALARIES} 0.9`, undefined, 'CURRENT 0.9', undefined],
  ],
  ['حوالة محمد علي', [['2026-07-05', 30]], ['CURRENT 0.75']],
  ['TRF MOHAMMED ALI', [['2026-06-05', 80]], [undefined]],
  ['RENT MOHAMMED ALI', [['2026-07-05', 5000]], [`${SALARIES} 0.75`]],
  ['SALARY MOHAMMED ALI', [['2026-07-05', 5000]], [`${SALARIES} 0.9`]],
  ['TRF MOHAMMED ALI GARAGE', [['2026-07-05', 80]], ['garage 0.75']],
])('%s: the salary or the claim that is owed to an employee', (desc, payments, expected) => {
  expect(foundFor(desc, payments)).toEqual(expected);
});

// With a pay of 4812.5, the 1000 is an advance and leaves 3812.5 for the salary. That completes
// the pay, so counting starts again: 750, then 4062.5. The middle name does no harm, since only
// the first and last words must be in the employee's name; "STORES" fails this. 743.5 is no
// multiple of 50, and 200 is less than a tenth of the pay. "RENT" with the exact pay stays rent.
test.each<[text: string, payments: [date: string, amount: number][], found: (string | undefined)[]]>([
  // An advance, then the salary without it, before and after the payroll.
  [
    'TRF MOHAMMED SALEH ALI',
    [
      ['2026-06-10', 1000],
      ['2026-06-29', 3812.5],
      ['2026-07-10', 750],
      ['2026-07-28', 4062.5],
    ],
    [`${SALARIES} 0.75`, `${SALARIES} 0.75`, `${SALARIES} 0.75`, `${SALARIES} 0.75`],
  ],
  ['TRF MOHAMMED ALI', [['2026-07-20', 743.5]], [undefined]],
  ['TRF MOHAMMED ALI', [['2026-07-20', 200]], [undefined]],
  ['TRF MOHAMMED ALI STORES', [['2026-07-20', 1000]], [undefined]],
  ['RENT MOHAMMED ALI', [['2026-07-20', 4812.5]], ['5202 0.7']],
])('%s: perhaps a salary before its payroll, or an advance on it', (desc, payments, expected) => {
  Object.assign(S.employees[0] ?? {}, { basic: 4812.5, gosi: false });
  // With no payroll and no entries nothing is owed, so a salary can only be guessed from the pay
  // by contract.
  S.payrolls.length = 0;
  S.contacts.length = 0;
  S.entries.length = 0;
  expect(foundFor(desc, payments)).toEqual(expected);
  // Where payroll is done elsewhere, wages are entered as costs.
  post('2026-05-31', '5201', BANK, 4812.5);
  // Wages entered as a cost, with no posted payroll, turn off these guesses. The rent doesn't
  // depend on them and stays.
  expect(foundFor(desc, payments)).toEqual(expected.map((found) => (found?.startsWith(SALARIES) ? undefined : found)));
});

test('a round payment is no advance for somebody who buys things for the company', () => {
  Object.assign(S.employees[0] ?? {}, { basic: 5000, gosi: false });
  const payments: [string, number][] = [['2026-07-10', 1000]];
  expect(foundFor('TRF MOHAMMED ALI', payments)).toEqual([`${SALARIES} 0.75`]);
  // A balance on his account for purchases is enough to stop the guess, whatever its amount.
  post('2026-06-10', S.employees[0]?.accs?.cust ?? '', BANK, 700);
  expect(foundFor('TRF MOHAMMED ALI', payments)).toEqual([undefined]);
});

// "KARIM EST" with 5000 is the whole June pay, so the supplier is passed over. The confidence is
// still only 0.75, because "EST" is no part of the employee's name. With 700 the supplier gets it,
// and of two suppliers the one whose longer name is in the text.
test.each<[text: string, amount: number, found: string | undefined]>([
  ['TRF PEARL CO LTD', 700, 'pearl 0.75'],
  ['TRF KARIM EST', 700, 'karim 0.75'],
  ['TRF KARIM EST TRANSPORT', 700, 'transport 0.75'],
  ['TRF KARIM', 700, undefined],
  ['TRF KARIM EST', 5000, `${SALARIES} 0.75`],
])('%s %d: a supplier without the dots of his name, unless it is the whole pay of an employee', (desc, amount, expected) => {
  Object.assign(S.employees[0] ?? {}, { ar: 'كريم', en: 'Karim' });
  const names = { pearl: 'Pearl Co., Ltd.', karim: 'Karim Est.', transport: 'Karim Est. Transport' };
  for (const [id, en] of Object.entries(names)) S.contacts.push({ id, kind: 'supplier', code: id, ar: '', en });
  expect(foundFor(desc, [['2026-07-05', amount]])).toEqual([expected]);
});
