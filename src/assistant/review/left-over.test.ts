/*
 * Tests leftOver, which names entries on a bank account that its statement should have shown by
 * now, balances that differ, and card sales that haven't reached the bank. Entries are posted to
 * the books first, then statement lines are imported up to some day, and the expected findings
 * change as later lines arrive.
 */
import { beforeAll, beforeEach, expect, test } from 'vitest';
import type { BankLine } from '../../intake/bank/bank.rules.ts';
import { addStatement, newLines } from '../../intake/bank/bank-import.ts';
import { bPost, install, setIgnored } from '../../intake/bank/bank-posting.ts';
import { openWithAdmin } from '../../intake/testing.ts';
import { S } from '../../kernel/state.ts';
import { postVoucher } from '../../ledger/documents/vouchers.ts';
import { post } from '../../ledger/testing/testing.ts';
import { addClearingAccount } from '../../trading/collecting/payment-links.ts';
import { leftOver } from './left-over.ts';

const [BANK, REVENUE, COST] = ['1102', '4101', '5210'];

beforeAll(install);

beforeEach(() => {
  openWithAdmin();
});

/**
 * A line without an account stays open after the import.
 */
type Line = [day: string, amt: number, account?: string, text?: string];

/** Imports lines, and enters those with an account. */
function imported(...lines: Line[]): void {
  // Goes on from the last line imported, so that several calls make one statement with a running
  // balance.
  let bal = S.bankLines.at(-1)?.bal ?? 0;
  const drafts = lines.map(([day, amt, , desc = ''], at) => {
    bal += amt;
    return { date: `2026-${day}`, desc, ref: `${at}`, amt, bal };
  });
  const added = newLines(BANK, drafts);
  // Accounts are matched by position, which needs newLines to return the lines complete and in the
  // order given.
  for (const [at, line] of added.entries()) line.sug = { kind: 'revenue', acc: lines[at]?.[2] ?? '', src: 'user', conf: 1 };
  addStatement(added, { name: '' });
  for (const line of added) if (line.sug?.acc) bPost(line);
}

/**
 * Keeps the first sentence of the detail. Amounts stay whole, because the split needs a space
 * after the point.
 */
const found = (): string[] => leftOver({ month: '2026-07', end: '2026-07-31' }).map(({ id, d }) => `${id} ${d.split('. ')[0]}`);

// The two entries over 44 cancel each other out and are never named. With lines up to the 12th
// only the money received is missed. The payment of 30 follows once lines reach the 20th.
test('names what the bank should have shown, once all lines before are posted', () => {
  post('2026-07-02', BANK, REVENUE, 70);
  post('2026-07-02', COST, BANK, 30);
  post('2026-07-03', BANK, REVENUE, 44);
  post('2026-07-03', REVENUE, BANK, 44);
  postVoucher({ kind: 'rcpt', date: '2026-07-02', method: BANK, amount: 90, ct: 'cust', ref: '004417' });
  imported(['07-01', 5, REVENUE], ['07-12', 6, REVENUE]);
  expect(found()).toEqual([`left-${BANK} JV-00001 70.00`]);
  imported(['07-20', 7, REVENUE]);
  expect(found()).toEqual([`left-${BANK} JV-00001 70.00, JV-00002 (30.00)`]);
  // An open line may be the payment; some set it aside.
  imported(['07-10', -30]);
  expect(found()).toEqual([`left-${BANK} JV-00001 70.00`]);
  setIgnored(S.bankLines.at(-1) as BankLine, true);
  expect(found()).toEqual([`left-${BANK} JV-00001 70.00`]);
});

test('payments from before the first line that the bank has not shown yet are no difference', () => {
  post('2026-06-01', BANK, REVENUE, 1000);
  for (const amount of [70, 80, 90]) post('2026-06-25', COST, BANK, amount);
  // The bank has shown only the payment of 80. The books are lower by 160, which is just the 70
  // and 90 still under way.
  const bal = 1000 - 80;
  const [line] = newLines(BANK, [{ date: '2026-07-01', desc: '', ref: '', amt: -5, bal: bal - 5 }]);
  addStatement([{ ...(line as BankLine), sug: { kind: 'expense', acc: COST, src: 'user', conf: 1 } }], { name: '' });
  bPost(S.bankLines[0] as BankLine);
  expect(found()).toEqual([]);
  // A first balance that was entered twice.
  post('2026-06-30', BANK, REVENUE, 1000);
  expect(found()).toEqual([expect.stringContaining(`diff-${BANK}`)]);
});

test('a cheque may take a month, also with a word before its number', () => {
  for (const ref of ['CHQ 004417', 'TRF'])
    postVoucher({ kind: 'pay', date: '2026-07-02', method: BANK, amount: 90, counterAcc: COST, ref });
  // The last line is 26 days after both payments: too long for the transfer, but not for the
  // cheque. The line of 28 August makes it too long for both.
  imported(['07-01', 5, REVENUE], ['07-28', 6, REVENUE]);
  expect(found()).toEqual([`left-${BANK} PV-00002 (90.00)`]);
  imported(['08-28', 6, REVENUE]);
  const [finding] = leftOver({ month: '2026-07', end: '2026-07-31' });
  expect(finding?.d).toMatch(/PV-00001 .*Leave a cheque that hasn't been cashed yet as it is/);
});

test('names card sales that have not reached the bank for two weeks, and the receipts that may be their payments', () => {
  const cards = addClearingAccount('card_clear');
  post('2026-07-01', cards, REVENUE, 1000);
  // The statement of another account says nothing about them.
  const [other] = newLines('1101', [{ date: '2026-07-25', desc: '', ref: '', amt: 1 }]);
  addStatement([other as BankLine], { name: '' });
  // Of the 1000 sold by card, 500 arrive on the clearing account. The receipts of 300 and 170 went
  // to revenue instead, and together they fit into the 500 still open.
  imported(['07-08', 500, cards], ['07-09', 300, REVENUE, 'RINAD 1'], ['07-10', 170, REVENUE, 'RINAD 2']);
  expect(found()).toEqual([]);
  // Moves the statement on to 19 days after the sales. Up to the 10th it was too early to miss
  // anything.
  imported(['07-20', -1, COST]);
  expect(leftOver({ month: '2026-07', end: '2026-07-31' })).toMatchObject([
    { t: expect.stringContaining('500.00'), d: expect.stringContaining('cancel these receipts first: RV-00002, RV-00003') },
  ]);
  // Now 1100 has arrived for sales of 1000, so the advice is about money that doesn't come from
  // these sales.
  imported(['07-21', 600, cards]);
  expect(found()).toEqual([expect.stringContaining('If a customer has paid an invoice by card')]);
});
