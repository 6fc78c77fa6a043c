/*
 * Checks how a deposit and the later return of its cheque find the receipt and the entry that
 * reversed it. Receipts are posted and cancelled first or between two imports, then lines are
 * imported and the confident ones approved together, and the tests compare the numbers of the
 * matched entries. Entries are numbered in the order in which they are made, so the order of
 * receipts and cancellations decides which number is expected. Some tests also read the
 * reconciliation, where the bank and the books must not differ.
 */
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { S } from '../../../kernel/state.ts';
import { completed } from '../../../kernel/steps.ts';
import { cancelVoucher, postVoucher } from '../../../ledger/documents/vouchers.ts';
import { checkBooks } from '../../../ledger/rules/check-books.ts';
import { openCompany } from '../../../ledger/testing/testing.ts';
import type { BankLine } from '../bank.rules.ts';
import { addStatement, newLines } from '../bank-import.ts';
import { suggestionsFor } from '../bank-matching.ts';
import { approveConfident, install } from '../bank-posting.ts';
import { bRecData } from '../bank-reconciliation.ts';
import { candidatesFor } from '../bank-routing.ts';
import { returnedReceipts } from './returned-cheques.ts';

const BANK = '1102';

beforeAll(install);

// The second customer is there for money and receipts that belong to somebody else than the payer
// of the cheque.
beforeEach(() => {
  openCompany((d) => {
    d.contacts.push({ id: 'noor', kind: 'customer', code: 'C-003', ar: 'نور', en: 'Noor Restaurants and Catering' });
  });
});

type Draft = [day: string, amt: number, text: string];

/** Imports lines and approves the confident ones together. Gives the number of the entry for each. */
function imported(drafts: readonly Draft[], start = 0): (string | undefined)[] {
  const lines = newLines(
    BANK,
    drafts.map(([day, amt, desc], at) => {
      // Each line carries the bank's balance after it: from 0, two deposits of 500 give 500 and
      // 1000. A later import has to start where the earlier lines ended, or the statements would
      // not fit together.
      const bal = start + drafts.slice(0, at + 1).reduce((total, [, money]) => total + money, 0);
      return { date: `2026-07-${day}`, desc, ref: '', amt, bal };
    }),
  );
  const found = completed(suggestionsFor(lines));
  for (const line of lines) line.sug = found.get(line.id) ?? null;
  addStatement(lines, { name: 'statement.csv' });
  completed(approveConfident(BANK));
  // A line that was not confident enough stays open and gives undefined.
  return lines.map(({ how }) => (how?.t === 'match' ? how.no : how?.t));
}

/**
 * The reference has leading zeros that the texts of the bank lack: 004417 is found as 4417.
 */
const receipt = (day: string, ref = '004417', amount = 500): string =>
  postVoucher({ kind: 'rcpt', date: `2026-07-${day}`, method: BANK, amount, ct: 'cust', ref }).id;

test('a deposit stays matched when its receipt is cancelled on the day of the return, and is open again after a mistake', () => {
  const paid = [receipt('01'), receipt('02', '4418')];
  expect(
    imported([
      ['02', 500, 'CHQ 4417'],
      ['02', 500, 'CHQ 4418'],
    ]),
  ).toEqual(['JV-00001', 'JV-00002']);
  // The day of the cancellation makes the difference. The first is after the deposit, so the
  // cheque did reach the bank and its return is to come. The second is on the receipt's own date,
  // so the receipt was a mistake and its line needs another entry.
  cancelVoucher(paid[0] ?? '', '2026-07-06');
  cancelVoucher(paid[1] ?? '', '2026-07-02');
  expect(S.bankLines.map(({ status }) => status)).toEqual(['done', 'open']);
  // The reversal of -500 waits for its line, and the open line of 500 waits for its entry; with
  // both listed, nothing is left unexplained.
  expect(bRecData(BANK, '2026-07-06')).toMatchObject({ cheques: [{ amt: -500 }], unposted: [{ amt: 500 }], diff: 0 });

  const mistaken = S.bankLines[1] as BankLine;
  expect(candidatesFor(mistaken)).toMatchObject([{ entry: { no: 'JV-00002' }, isCancelled: true }]);
  // Cancelling made two more entries, and JV-00003 is the one that reversed the first receipt.
  expect(imported([['07', -500, 'RETURNED CHQ 4417']], 1000)).toEqual(['JV-00003']);
  expect([bRecData(BANK).diff, checkBooks(S)]).toEqual([0, []]);
});

test('a cheque that came back on the first day after a locked month is matched with both lines', () => {
  const paid = receipt('01');
  // Days up to 3 July are locked, so a reversal of either kind could be dated 4 July at the
  // earliest. The date alone cannot tell a mistake from a return here, but the two lines of the
  // bank can.
  S.settings.lockDate = '2026-07-03';
  cancelVoucher(paid, '2026-07-04');
  expect(
    imported([
      ['02', 500, 'CHQ 4417'],
      ['04', -500, 'RETURNED CHQ 4417'],
    ]),
  ).toEqual(['JV-00001', 'JV-00002']);
});

test('other money out of the same amount is not taken for the return', () => {
  const paid = receipt('01', '');
  imported([['02', 500, 'CHQ']]);
  cancelVoucher(paid, '2026-07-06');
  // Amount and date would fit the reversal, but the text says nothing of a return. It stays open,
  // so JV-00002 is still free for the next line.
  expect(imported([['05', -500, 'RENT']], 500)).toEqual([undefined]);
  expect(imported([['07', -500, 'RETURNED CHQ']], 0)).toEqual(['JV-00002']);
});

test('of two cheques in one deposit, one may be returned', () => {
  const paid = [receipt('01'), receipt('01', '4418', 487)];
  // The deposit is 500 + 487 = 987. It is matched with both receipts, and the number given is that
  // of the first.
  expect(imported([['02', 987, 'CHEQUES']])).toEqual(['JV-00001']);
  cancelVoucher(paid[1] ?? '', '2026-07-04');
  expect(imported([['05', -487, 'RETURNED CHQ 4418']], 987)).toEqual(['JV-00003']);
  expect([S.bankLines.map(({ status }) => status), bRecData(BANK).diff, checkBooks(S)]).toEqual([['done', 'done'], 0, []]);
});

// Days count from the receipt of 1 July: a deposit on 6 July is five days later and needs no
// number, one on 12 July does. JV-00001 is the receipt and JV-00002 its reversal.
test.each<[title: string, cancelled: string, lines: Draft[], matched: (string | undefined)[]]>([
  [
    'within five days',
    '09',
    [
      ['06', 500, 'CHQ'],
      ['08', -500, 'RETURNED'],
    ],
    ['JV-00001', 'JV-00002'],
  ],
  [
    'the number is named',
    '14',
    [
      ['12', 500, 'CHQ 4417'],
      ['13', -500, 'RETURNED'],
    ],
    ['JV-00001', 'JV-00002'],
  ],
  [
    'too late without the number',
    '14',
    [
      ['12', 500, 'CHQ'],
      ['13', -500, 'RETURNED'],
    ],
    [undefined, undefined],
  ],
  ['the return is to come', '14', [['12', 500, 'CHQ 4417']], ['JV-00001']],
  ['nothing says that it will come', '09', [['06', 500, 'CHQ']], [undefined]],
  [
    'the money of somebody else',
    '09',
    [
      ['06', 500, 'NOOR RESTAURANTS AND CATERING'],
      ['08', -500, 'RETURNED'],
    ],
    [undefined, undefined],
  ],
  [
    'other money out of the same amount',
    '09',
    [
      ['06', 500, 'INWARD 77'],
      ['08', -500, 'RENT'],
    ],
    [undefined, undefined],
  ],
  [
    'a receipt that was wrong',
    '01',
    [
      ['02', 500, 'CHQ 4417'],
      ['03', -500, 'RETURNED'],
    ],
    [undefined, undefined],
  ],
])('a cheque that was returned before its lines are imported: %s', (_, cancelled, lines, matched) => {
  // The receipt is already reversed when its deposit arrives, so the lines have to show that the
  // money came in at all.
  cancelVoucher(receipt('01'), `2026-07-${cancelled}`);
  expect(imported(lines)).toEqual(matched);
  expect(checkBooks(S)).toEqual([]);
});

test('money that a customer gets back is the cancelled receipt, also when the bank paid it with others, less a fee', () => {
  const paid = receipt('01', '');
  postVoucher({ kind: 'rcpt', date: '2026-07-01', method: BANK, amount: 487, ct: 'noor' });
  cancelVoucher(paid, '2026-07-20');
  imported([
    ['02', 977.13, 'POS SETTLEMENT'],
    ['21', -500, 'REFUND TO CUSTOMER'],
  ]);
  const [deposit, refund] = S.bankLines.map(({ sug }) => sug);
  // The receipts come to 500 + 487 = 987, which is 9.87 more than the bank paid. The cancelled one
  // has to be among them, or the deposit could not be explained.
  expect(deposit?.parts?.map(({ amt }) => amt).sort()).toEqual([487, 500]);
  // The reversal is only proposed: at 0.75 it is left for the user to confirm.
  expect(refund).toMatchObject({ kind: 'match', je: S.entries.find(({ reversalOf }) => reversalOf)?.id, conf: 0.75 });
});

// Amounts and days would fit, as they do for lines without a number. The foreign number alone
// holds both back.
test('lines with the number of another cheque wait for a look', () => {
  cancelVoucher(receipt('01'), '2026-07-04');
  expect(
    imported([
      ['02', 500, 'CHQ 4499'],
      ['04', -500, 'RETURNED CHQ 4499'],
    ]),
  ).toEqual([undefined, undefined]);
});

// A text needs words for both a cheque and its return, and must not speak of VAT. A known number
// leaves one receipt; an unknown one, or none, leaves each cheque of the amount.
test.each<[text: string, receipts: string[]]>([
  ['RETURNED CHQ 4417', ['RV-00001']],
  ['RETURNED CHEQUE 4499', ['RV-00001', 'RV-00002']],
  ['شيك مرتجع', ['RV-00001', 'RV-00002']],
  ['REFUND', []],
  ['REVERSAL 4417', []],
  ['POS RETURN', []],
  ['VAT RETURN', []],
  ['VAT RETURN CHQ 4417', []],
  ['INWARD CHQ RETURN', ['RV-00001', 'RV-00002']],
  ['CHECK RETURN', ['RV-00001', 'RV-00002']],
  ['CHQ 4417 RETURN', ['RV-00001']],
  ['CHQ DEPOSIT RETURN', ['RV-00001', 'RV-00002']],
  ['إرجاع الشيك', ['RV-00001', 'RV-00002']],
  ['CHEQUE 4417', []],
])('the receipts that "%s" may give back: %j', (text, receipts) => {
  const paid = receipt('01');
  receipt('02', '4418');
  // This receipt has the amount but came by transfer, and the next one is a cheque of 501, so
  // neither may be listed for a return of 500.
  postVoucher({ kind: 'rcpt', date: '2026-07-02', method: BANK, amount: 500, ct: 'noor', memo: 'TRANSFER FROM NOOR' });
  receipt('03', '4419', 501);
  imported([
    ['02', 500, 'CHQ 4417'],
    ['09', -500, text],
  ]);
  const line = S.bankLines.at(-1) as BankLine;
  expect(returnedReceipts(line).map(({ no }) => no)).toEqual(receipts);
  if (!receipts.length) return;
  // As the dialog says.
  cancelVoucher(paid, line.date);
  // Once the receipt is cancelled on the day of the line, its reversal is the one entry offered,
  // and it counts as a standing entry and not as a cancelled one.
  expect(candidatesFor(line)).toMatchObject([{ amt: -500, isCancelled: false }]);
});
