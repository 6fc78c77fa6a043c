/*
 * Checks the printed rows of the trial balance, general ledger, party statement and aging against
 * a few postings with known sums. Each test places postings before, within and after July or reads
 * the reports at chosen dates, so that the limits of the period show in the figures. `shown`
 * returns each report as lines of text with cells parted by bars.
 */
import { beforeEach, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { approveBill, saveBill } from '../../ledger/documents/bills.ts';
import { issueSale, saveSale } from '../../ledger/documents/sales.ts';
import { postVoucher } from '../../ledger/documents/vouchers.ts';
import { saveJournalDraft } from '../../ledger/posting/posting.ts';
import type { JournalLine } from '../../ledger/records.ts';
import { openCompany, post } from '../../ledger/testing/testing.ts';
import '../../shell/master-data/contacts-screen.ts';
import { shown } from '../testing.ts';
import { install as aging } from './aging.ts';
import { install as generalLedger } from './general-ledger.ts';
import { install as partyStatement } from './party-statement.ts';
import { install as trialBalance } from './trial-balance.ts';

// The reports must be registered before `shown` can find them by key.
for (const install of [aging, generalLedger, partyStatement, trialBalance]) install();
beforeEach(() => {
  openCompany();
});

const july = { from: '2026-07-01', to: '2026-07-31' };

test('the trial balance shows opening balance, movement and closing balance', () => {
  const heads = 'Account | Opening Dr | Opening Cr | Debits | Credits | Closing Dr | Closing Cr';
  // With no postings the table gives way to a notice, while the check line remains.
  expect(shown('tb', july)).toEqual(['Nothing here yet', '✓ Trial balance is balanced']);
  // One posting before, one within and one after July. Cash opens at 100 and pays 130, so it
  // closes at 30 on the credit side; the 1.00 of August must not appear.
  post('2026-06-30', '1101', '3101', 100);
  post('2026-07-01', '5202', '1101', 130);
  post('2026-08-01', '5202', '1101', 1);
  expect(shown('tb', july)).toEqual([
    heads,
    '1101 Cash on hand | 100.00 | | | 130.00 | | 30.00',
    '3101 Share capital | | 100.00 | | | | 100.00',
    '5202 Rent | | | 130.00 | | 130.00',
    'Total | 100.00 | 100.00 | 130.00 | 130.00 | 130.00 | 130.00',
    '✓ Trial balance is balanced',
  ]);
  // With `zero` set, accounts without amounts are listed too, and the totals must stay the same.
  const all = shown('tb', { ...july, zero: '1' });
  expect(all.length).toBeGreaterThan(50);
  expect(all).toContain('1102 Bank - current account');
  expect(all.at(-2)).toBe('Total | 100.00 | 100.00 | 130.00 | 130.00 | 130.00 | 130.00');
});

test('ledger rows are sorted by date and entry, with balances on the normal side', () => {
  post('2026-06-30', '1102', '2108', 10);
  // Posted before the entry of 1 July, so it has the lower number but must come later in the
  // table. The two entries of 31 July then follow their numbers.
  post('2026-07-31', '1102', '2108', 5, 'last day');
  post('2026-07-01', '2108', '1102', 12, 'first day');
  post('2026-07-31', '2108', '1102', 1, 'last day, later');
  post('2026-08-01', '1102', '2108', 99);
  // Saved as a draft only, so its 7.00 may not appear in rows or totals.
  const line: JournalLine = { acc: '2108', dr: 7, cr: 0, proj: '', cc: '', ct: '', note: '' };
  saveJournalDraft({ date: '2026-07-02', lines: [line, { ...line, dr: 0, cr: 7 }] });
  // 2108 has a credit normal side: 10 less 12 gives (2.00), then 3.00 and 2.00.
  expect(shown('gl', { ...july, acc: '2108' })).toEqual([
    'Date | Entry | Description | Debit | Credit | Balance',
    '2026-07-01 | | Opening balance | | | 10.00',
    '2026-07-01 | JV-00003 | first day | 12.00 | | (2.00)',
    '2026-07-31 | JV-00002 | last day | | 5.00 | 3.00',
    '2026-07-31 | JV-00004 | last day, later | 1.00 | | 2.00',
    '| | Total | 13.00 | 5.00 | 2.00',
  ]);
  // No account is given, so the bank is shown. Debits and credits change places, and the balance
  // is positive on the debit side.
  expect(shown('gl', july).at(-1)).toBe('| | Total | 5.00 | 13.00 | 2.00');
});

test('the ledger of a header account counts each account below it once', () => {
  // 600 less 10 of June gives the opening 590. The debits to 5205 lie outside header 12 and do not
  // count.
  post('2026-06-01', '1201', '1102', 600);
  post('2026-06-30', '5205', '1291', 10);
  post('2026-07-31', '5205', '1291', 10);
  expect(shown('gl', { ...july, acc: '12' }).slice(1)).toEqual([
    '2026-07-01 | | Opening balance | | | 590.00',
    '2026-07-31 | JV-00003 | | | 10.00 | 580.00',
    '| | Total | 0.00 | 10.00 | 580.00',
  ]);
});

test("an unallocated payment lowers the supplier's balance and the aging", () => {
  // 100 plus 15 of tax makes the bill 115, the opening balance of July.
  const lines = [{ desc: 'x', qty: 1, price: 100, tax: 'S', acc: '5202' }];
  approveBill(saveBill({ ct: 'sup', date: '2026-06-20', due: '2026-07-01', lines }).id);
  // Has no `alloc`, so the bill itself stays unpaid and the 50 is on account.
  postVoucher({ kind: 'pay', ct: 'sup', date: '2026-07-10', method: '1102', amount: 50 });
  expect(shown('stmt', { ...july, ct: 'sup' })).toEqual([
    'Date | Ref | Description | Debit | Credit | Balance',
    '2026-07-01 | | Opening balance | | | 115.00',
    '2026-07-10 | PV-00001 | Payment PV-00001 · Supplier | 50.00 | | 65.00',
    '| | Closing balance | 50.00 | 0.00 | 65.00',
  ]);
  // The bill was due on 1 July and is 31 days late, the first day of the second bracket. The 50 on
  // account reduces it to 65.
  expect(shown('aging', { kind: 'ap', to: '2026-08-01' })).toEqual([
    'Supplier | Not due | 1-30 days | 31-60 days | 61-90 days | 90+ days | Total',
    'Supplier · 1 document · after 50.00 on account | | | 65.00 | | | 65.00',
    'Total | 0.00 | 0.00 | 65.00 | 0.00 | 0.00 | 65.00',
  ]);
  // Without a kind the aging covers customers, and so far only the supplier has an open document.
  expect(shown('aging')).toEqual(['Nothing here yet']);
  issueSale(saveSale({ ct: 'cust', date: '2026-07-15', lines: lines.map((line) => ({ ...line, acc: '4101' })) }).id);
  // Read on the day of the sale, so the full 115 is not yet due.
  expect(shown('aging', { to: '2026-07-15' }).at(-1)).toBe('Total | 115.00 | 0.00 | 0.00 | 0.00 | 0.00 | 115.00');
  // Empties the list in place. The statement then offers to add a customer; its heading and button
  // text run together in the expected string.
  S.contacts.length = 0;
  expect(shown('stmt')).toEqual(['No parties yetAdd the first customer']);
});
