/*
 * Checks that a bank line whose money the books may hold already is matched or brings a warning,
 * so that it does not count twice. Each case opens a company in the shared state `S`, enters
 * something there, and only then builds a bank line and asks about it. The first table follows the
 * line through the automatic suggestions, the second through the hints for an account that is
 * already chosen. The last test covers another hint, for money received on a liability account.
 */
import { beforeEach, expect, test } from 'vitest';
import { S } from '../../../kernel/state.ts';
import { completed } from '../../../kernel/steps.ts';
import { postVoucher } from '../../../ledger/documents/vouchers.ts';
import { postEntry } from '../../../ledger/posting/posting.ts';
import { openCompany, post } from '../../../ledger/testing/testing.ts';
import { accountHints } from '../account-hints.ts';
import type { BankLine } from '../bank.rules.ts';
import { newLines } from '../bank-import.ts';
import { suggestionsFor } from '../bank-matching.ts';

const [CASH, BANK, SALARIES, CHARGES, RENT] = ['1101', '1102', '2104', '5210', '5204'];

beforeEach(() => {
  openCompany();
});

/**
 * The fixed day is what the dates in the tables are measured from: an entry of 1 July is 9 days
 * away, within `NEAR`, and one of 29 June is 11 days away, beyond it.
 */
const lineOf = (amt: number, desc: string): BankLine =>
  newLines(BANK, [{ date: '2026-07-10', desc, ref: '', amt }])[0] as BankLine;

/**
 * One entry debits bank and cash alike, so the credit is twice the amount: 900 and 900 against
 * 1800. Cash moves in the same direction as the bank here, so `mayInclude` does not take it for a
 * deposit from the box.
 */
const openWith = (dr: number) =>
  postEntry({
    date: '2026-07-01',
    lines: [
      { acc: BANK, dr },
      { acc: CASH, dr },
      { acc: '3101', cr: 2 * dr },
    ],
  });
const paid = (date: string, account: string, amount: number): string => post(date, account, BANK, amount).no;
/**
 * The number is only in `ref`, so a line has to name 100417 to be matched with it; the same amount
 * alone is not enough.
 */
const cheque = (amount: number): string =>
  postVoucher({ kind: 'pay', date: '2026-07-02', method: BANK, amount, counterAcc: RENT, ref: '100417' }).no;
const received = (ct: string): string => postVoucher({ kind: 'rcpt', date: '2026-07-02', method: BANK, amount: 500, ct }).no;
const sent = (amount: number): string => postVoucher({ kind: 'pay', date: '2026-07-02', method: BANK, amount, ct: 'sup' }).no;

// `enter` is a function because the table is built before `beforeEach` has opened the company. The
// fee cases lie on both sides of `highestTransferFee`: in riyals, 1017.25 allows about 30.52, so
// 17.25 over the entered 1000 passes, while 1050 allows 31.50 and 50 is too much. For 417.25 the
// floor of 25 applies, as 3 % would be only 12.52.
test.each<[what: string, enter: () => unknown, line: [amount: number, text: string], kind: string | undefined, says: boolean]>([
  ['the same amount', () => paid('2026-07-01', RENT, 900), [-900, 'RENT'], 'match', false],
  ['the same amount long ago', () => paid('2026-06-29', RENT, 900), [-900, 'RENT'], 'expense', false],
  ['the rent of another shop, paid by cheque', () => cheque(900), [-900, 'RENT'], 'expense', true],
  ['that cheque', () => cheque(900), [-900, 'RENT CHQ 100417'], 'match', false],
  [
    'all salaries',
    () => [post('2026-06-30', '5201', SALARIES, 900), paid('2026-07-04', SALARIES, 900)],
    [-300, 'SALARY'],
    'payroll',
    true,
  ],
  [
    'a larger deposit of cash',
    () => [post('2026-06-30', CASH, '4101', 900), post('2026-07-10', BANK, CASH, 500)],
    [300, 'CASH DEPOSIT'],
    'transfer',
    true,
  ],
  ['the opening balances of bank and cash', () => openWith(900), [300, 'CASH DEPOSIT'], 'transfer', false],
  ['a larger amount of the same cost', () => paid('2026-07-04', CHARGES, 900), [-15, 'TRF FEE'], 'bank_fee', false],
  ['some in a row', () => [500, 400].map((amount) => paid('2026-07-02', RENT, amount)), [-900, 'RENT'], 'expense', true],
  ['cheques in a row', () => [500, 400].map(cheque), [-900, 'RENT'], 'expense', false],
  ['the receipt of a named customer', () => received('cust'), [500, 'TRF CUSTOMER'], 'match', false],
  ['the receipt of another customer', () => received('other'), [500, 'TRF CUSTOMER'], 'customer_receipt', false],
  ['the receipt of a named customer, less a fee', () => received('cust'), [495, 'TRF CUSTOMER'], 'customer_receipt', true],
  ['the payment to a named supplier, with a fee', () => sent(1000), [-1017.25, 'TRF SUPPLIER'], 'supplier_payment', true],
  ['a small payment to a named supplier, with a fee', () => sent(400), [-417.25, 'TRF SUPPLIER'], 'supplier_payment', true],
  ['a smaller payment to a named supplier', () => sent(1000), [-1050, 'TRF SUPPLIER'], 'supplier_payment', false],
  ['a smaller payment of a named customer', () => received('cust'), [450, 'TRF CUSTOMER'], 'customer_receipt', false],
])('money that may be in the books already: %s', (_, enter, [amount, text], kind, says) => {
  // Comes before `enter`, since one case posts a receipt of this customer.
  S.contacts.push({ id: 'other', kind: 'customer', code: 'C-2', ar: '', en: 'Noor' });
  enter();
  const line = lineOf(amount, text);
  const found = completed(suggestionsFor([line])).get(line.id);
  expect([found?.kind, !!found?.whyEn?.includes('may be in the books already')]).toEqual([kind, says]);
  // Neither a match nor a suggestion with the warning may claim more confidence than this.
  if (says || kind === 'match') expect(found?.conf).toBeLessThanOrEqual(0.9);
});

// With 600 in the box a deposit of 500 could come from it, with 400 it could not. Once 600 has
// gone from the box to the bank, the warning is about that larger deposit instead.
test.each<[what: string, enter: () => unknown, text: string, account: string, warning: string, amount?: number]>([
  ['a payment without its fee', () => sent(490), 'TRF', RENT, 'This money may be in the books already', -500],
  ['a payment of nearly as much, but a purchase', () => sent(490), 'POS PURCHASE 0417', RENT, '', -500],
  [
    'an entry of the amount',
    () => post('2026-07-01', BANK, '4101', 500),
    'TRF',
    '4101',
    'This money may be in the books already',
  ],
  ['cash in the box', () => post('2026-07-01', CASH, '4101', 600), 'CASH DEPOSIT', '4101', 'holds enough for this money'],
  [
    'cash that was entered as a larger deposit',
    () => [post('2026-07-01', CASH, '4101', 600), post('2026-07-01', BANK, CASH, 600)],
    'CASH DEPOSIT',
    '4101',
    'This money may be in the books already',
  ],
  ['cash in the box, but a transfer', () => post('2026-07-01', CASH, '4101', 600), 'TRF', '4101', ''],
  ['not enough cash', () => post('2026-07-01', CASH, '4101', 400), 'CASH DEPOSIT', '4101', ''],
])('a warning before money counts twice: %s', (_, enter, text, account, warning, amount = 500) => {
  enter();
  const shown = String(accountHints(lineOf(amount, text), account));
  // The class tells whether a hint warns at all, the text which of the two warnings it is.
  expect([shown.includes('class="warn"'), shown.includes(warning)]).toEqual([!!warning, true]);
});

test.each([
  ['TUITION TERM 2', true],
  ['LOAN DISBURSEMENT', false],
  ['صرف قرض', false],
])('on a liability account, "%s" may be paid by a customer in advance: %s', (text, says) => {
  // The account has no role, and the amount is the same each time, so only the text of the line
  // can make the difference.
  S.accounts.push({
    code: '2190',
    type: 'liability',
    role: null,
    parent: '21',
    postable: true,
    active: true,
    ar: '',
    en: 'Received',
  });
  expect(String(accountHints(lineOf(500, text), '2190')).includes('pays in advance')).toBe(says);
});
