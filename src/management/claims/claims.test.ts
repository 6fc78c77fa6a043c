/*
 * Runs expense claims through saving, approval, rejection and payment, and checks the ledger
 * lines, statuses and refusal messages that result. Before each test a company is opened with one
 * employee and that employee's accounts. The helpers build a claim of 943.00, which a test changes
 * only where its case needs it. Two tests end with a check of the whole books, so the postings
 * must also leave the ledger consistent.
 */
import { beforeEach, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { ensureEmpAccounts } from '../../ledger/chart.ts';
import { cancelVoucher, postVoucher } from '../../ledger/documents/vouchers.ts';
import { employee } from '../../ledger/lookups.ts';
import type { Employee } from '../../ledger/records.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { ledgerOf, openCompany, post, refusal } from '../../ledger/testing/testing.ts';
import type { ExpenseClaimLine } from './claims.rules.ts';
import { approveClaim, type ClaimInput, rejectClaim, saveClaim } from './claims.ts';

const date = '2026-07-10';
const line = (amt: number, vat: number, more: Partial<ExpenseClaimLine> = {}): ExpenseClaimLine => {
  return { date, desc: 'Fuel', acc: '5210', amt, vat, proj: '', ...more };
};
/**
 * The lines come to 820 net and 123 VAT, which gives the 943.00 that the tests of custody and
 * reimbursement count on.
 */
const input = (more: Partial<ClaimInput> = {}): ClaimInput => {
  return {
    emp: 'e1',
    date,
    via: 'cur',
    note: '',
    lines: [line(520, 78, { proj: 'P1' }), line(300, 45, { proj: 'P1' })],
    ...more,
  };
};
const account = (kind: 'cur' | 'cust'): string => employee('e1')?.accs?.[kind] ?? '';

beforeEach(() => {
  openCompany((d) => {
    const person: Employee = { id: 'e1', code: 'E-001', ar: 'سالم', en: 'Salem' };
    d.employees.push(person);
    ensureEmpAccounts(d, person);
  });
});

test('a claim is settled from the custody that the employee holds, not from more', () => {
  // One cent less than the claim of 943.00, which is more than the half unit that approval
  // tolerates.
  post('2026-07-01', account('cust'), '1101', 942.99);
  const { id, no } = saveClaim('', input({ via: 'cust' }), 'sub');
  expect(no).toBe('EXP-00001');
  // The refused approval has to leave the claim submitted, since the same id is approved below
  // once the missing 0.01 is in custody.
  expect(refusal(() => approveClaim(id, input({ via: 'cust' })))).toMatch('The custody held (942.99) is less than the claim');
  post('2026-07-01', account('cust'), '1101', 0.01);
  // Each expense line keeps its project, while the VAT of 78 and 45 is posted as one line of
  // 123.00.
  expect(ledgerOf(approveClaim(id, input({ via: 'cust' })).je)).toEqual([
    expect.stringMatching(/^Dr .* 520.00 · P1$/),
    expect.stringMatching(/^Dr .* 300.00 · P1$/),
    expect.stringMatching(/^Dr .*VAT.* 123.00$/),
    'Cr Custody - Salem 943.00',
  ]);
  expect(checkBooks(S)).toEqual([]);
});

test('the approver corrects a claim; without lines those that were submitted count', () => {
  const first = saveClaim('', input(), 'sub');
  const second = saveClaim('', input(), 'sub');
  approveClaim(first.id, input({ note: 'Without the hotel', lines: [line(100, 0)] }));
  // The empty employee, date and lines fall back to the submitted ones, so this claim still posts
  // the full 943.00.
  approveClaim(second.id, input({ emp: '', date: '', lines: [] }));
  expect(first).toMatchObject({ status: 'ok', note: 'Without the hotel', lines: [{ amt: 100 }] });
  // The approver's single line without VAT leaves one debit and one credit.
  expect(ledgerOf(first.je)).toHaveLength(2);
  expect(ledgerOf(second.je).at(-1)).toBe('Cr Current account - Salem 943.00');
  expect(refusal(() => approveClaim(first.id, input()))).toBe('The claim is not awaiting approval');
  expect(refusal(() => rejectClaim(first.id))).toBe('The claim is not awaiting approval');
  expect(refusal(() => saveClaim(first.id, input(), 'draft'))).toBe('The claim is already approved or rejected');
});

test('a draft keeps its number, and what is missing is refused', () => {
  const draft = saveClaim('', input(), 'draft');
  expect(refusal(() => approveClaim(draft.id, input()))).toBe('The claim is not awaiting approval');
  expect(saveClaim(draft.id, input({ lines: [line(5, 0)] }), 'sub')).toMatchObject({ no: 'EXP-00001', status: 'sub' });
  expect(refusal(() => saveClaim('', input({ emp: '' }), 'sub'))).toBe('Choose the employee');
  expect(refusal(() => saveClaim('', input({ lines: [] }), 'sub'))).toBe('Add a line with an account and amount');
  rejectClaim(draft.id);
  // The next claim gets 00002, because saving the draft again, the two refused saves and the
  // rejection used up no number.
  expect([S.claims[0]?.status, saveClaim('', input(), 'draft').no]).toEqual(['rej', 'EXP-00002']);
});

test('an employee is reimbursed what the company owes, once', () => {
  const { id } = saveClaim('', input(), 'sub');
  approveClaim(id, input());
  const pay = (amount: number) =>
    postVoucher({ kind: 'pay', date, method: '1101', amount, counterAcc: account('cur'), spentBy: 'e1' });
  const { id: first } = pay(500);
  // After 500 of 943.00 is paid, 443.00 is owed, so one cent more is refused.
  expect(refusal(() => pay(443.01))).toBe('The amount is more than what is still owed (443.00)');
  pay(443);
  expect(refusal(() => pay(1))).toBe('The amount is more than what is still owed (0.00)');
  // Cancelling the first payment makes its 500 owed again, and the same amount can then be paid
  // once more.
  cancelVoucher(first);
  pay(500);
  expect(checkBooks(S)).toEqual([]);
});
