/*
 * Matches statement lines with receipts of payments by link, entered either on a clearing account
 * or on the bank account itself, with gateway fees reported or left at 0. Each case enters four
 * paid invoices, imports a statement, stores the suggestions and posts the lines that got one.
 * These steps share the books in S, so the receipts have to be entered before suggestions are
 * sought, and lines posted before balances are read.
 */
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { S } from '../../../kernel/state.ts';
import { completed } from '../../../kernel/steps.ts';
import { bal } from '../../../ledger/balances/balances.ts';
import { issueSale, saveSale } from '../../../ledger/documents/sales.ts';
import { role } from '../../../ledger/lookups.ts';
import { checkBooks } from '../../../ledger/rules/check-books.ts';
import { addClearingAccount, install as links, postPayments } from '../../../trading/collecting/payment-links.ts';
import { openWithAdmin } from '../../testing.ts';
import { addStatement, newLines } from '../bank-import.ts';
import { storeSuggestions, suggestionsFor } from '../bank-matching.ts';
import { bPost, install } from '../bank-posting.ts';

const BANK = '1102';

beforeAll(() => {
  install();
  links();
});
beforeEach(() => openWithAdmin());

/** An invoice that was paid by link on a day of July. */
function paid(day: number, amount: number, fee: number, account: string): void {
  // The day goes in without padding, so it needs two digits to give a valid date.
  const date = `2026-07-${day}`;
  const lines = [{ desc: 'x', qty: 1, price: amount, disc: 0, tax: 'Z', acc: '4101' }];
  const invoice = issueSale(saveSale({ ct: 'cust', date: '2026-07-01', lines }).id);
  const id = `link-${day}`;
  // A fee of 0 stands for a gateway that reports none: lessFees then finds no payout with
  // something kept, and lessUsualFee has to.
  invoice.pay = { provider: 'moyasar', id, url: '', status: 'paid', amount, at: date, by: '', paid: amount, fee, paidAt: date };
  postPayments([invoice.id], account);
}

const payments: [date: string, text: string, amount: number][] = [
  ['2026-07-13', 'FROM LUMINA 7', 973],
  // By chance, this is also the next receipt less a usual fee.
  ['2026-07-18', 'TRF IN 1', 390],
  ['2026-07-18', 'TRF IN 2', 300],
  ['2026-07-20', 'FROM LUMINA 8', 388],
];

test.each([
  ['an account of its own, with its fees', true, 1],
  ['an account of its own', true, 0],
  ['the bank account, with its fees', false, 1],
  ['the bank account', false, 0],
])('what customers have paid by link is paid out less a fee, when it was entered on %s', (_, isApart, told) => {
  const account = isApart ? addClearingAccount('pay_clear') : BANK;
  // With the bank account here, findPayouts looks for receipts by their method and proposes a
  // match with their entries instead of a transfer.
  S.settings.pay = { acc: account };
  paid(10, 600, 16 * told, account);
  paid(11, 400, 11 * told, account);
  paid(17, 400, 12 * told, account);
  paid(19, 500, 14 * told, account);
  addStatement(
    newLines(
      BANK,
      payments.map(([date, desc, amt]) => ({ date, desc, ref: '', amt })),
    ),
    { name: '' },
  );
  storeSuggestions(completed(suggestionsFor(S.bankLines)));
  // 973 is 600 + 400 less 27, and 388 is 400 less 12.
  expect(S.bankLines.map(({ sug }) => !!sug)).toEqual([true, false, false, true]);
  // The posted lines bring 973 + 388 = 1361 to the bank. With the 500 not yet paid out that makes
  // 1861, and the fees are 27 + 12 = 39.
  for (const line of S.bankLines) if (line.sug) bPost(line);
  // The last receipt is still on its way.
  expect([bal(BANK) + (isApart ? bal(account) : 0), bal(role('bank_chg')), checkBooks(S)]).toEqual([1861, 39, []]);
  // The others are paid out once.
  const again = newLines(BANK, [{ date: '2026-07-21', desc: 'FROM LUMINA 9', ref: '', amt: 973 }]);
  // Only the receipt of 500 is left, which is less than 973.
  expect([...completed(suggestionsFor(again)).values()]).toEqual([null]);
});
