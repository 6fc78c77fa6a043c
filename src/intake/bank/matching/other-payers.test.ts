/*
 * Imports payments whose text names no customer and checks which customer is proposed, with what
 * confidence and for how much. Every test starts with one open invoice of 1000 for cust and one of
 * 700 for noor, and adds invoices or posted payments to them. Lines that were only imported leave
 * the invoices open, while posted ones lower what a customer owes and teach who pays for whom. The
 * order of imports and postings within a test therefore decides its results.
 */
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { S } from '../../../kernel/state.ts';
import { completed } from '../../../kernel/steps.ts';
import { issueSale, saveSale } from '../../../ledger/documents/sales.ts';
import { openWithAdmin } from '../../testing.ts';
import type { BankLine } from '../bank.rules.ts';
import { addStatement, newLines } from '../bank-import.ts';
import { suggestionsFor } from '../bank-matching.ts';
import { bPost, install } from '../bank-posting.ts';

beforeAll(install);
beforeEach(() => {
  openWithAdmin([{ id: 'noor', kind: 'customer', code: 'C-2', ar: 'نور', en: 'Noor' }]);
  // The expected results depend on these two balances: 1000 and 700 are far enough apart for a
  // payment of 985 to be near just one of them.
  invoice('cust', 1000);
  invoice('noor', 700);
});

function invoice(ct: string, price: number): void {
  issueSale(saveSale({ ct, date: '2026-06-01', lines: [{ desc: 'x', qty: 1, price, disc: 0, tax: 'Z', acc: '4101' }] }).id);
}

/** The customers proposed for payments, with what is applied to their invoices. */
function found(payments: readonly [text: string, amount: number][]): (string | undefined)[] {
  // The ref counts on from the lines already imported, so a text and amount that come again in one
  // test still make a different line.
  const lines = newLines(
    '1102',
    payments.map(([desc, amt], at) => ({ date: '2026-07-01', desc, ref: `${S.bankLines.length + at}`, amt })),
  );
  const suggestions = completed(suggestionsFor(lines));
  // The suggestions are worked out before the lines join S.bankLines, then kept on them, but
  // nothing is posted here.
  for (const line of lines) line.sug = suggestions.get(line.id) ?? null;
  addStatement(lines, { name: '' });
  // The last number is what goes to the first invoice, which can be less than the payment.
  return lines.map(({ sug }) => sug?.ct && `${sug.ct} ${sug.conf} ${sug.alloc?.[0]?.amt}`);
}

// 985 leaves a fee of 15 on the invoice of 1000, while the 31 that 969 leaves is too much. 985 and
// 990 both fit that invoice, so neither gets it. 400 and 600 share a payer and come to exactly
// 1000.
test.each<[what: string, payments: [string, number][], customers: (string | undefined)[]]>([
  ['less a fee', [['TRF IN 0417', 985]], ['cust 0.7 985']],
  ['too little', [['TRF IN 0417', 969]], [undefined]],
  ['less a fee, from somebody else', [['TRF FROM HAMAD RASHID', 985]], ['cust 0.7 985']],
  ['less a fee, from a name like that of another customer', [['TRF FROM ALNOORI', 985]], [undefined]],
  [
    'two that may be the same invoice less a fee',
    [
      ['TRF IN 0417', 985],
      ['TRF IN 0418', 990],
    ],
    [undefined, undefined],
  ],
  [
    'parts of one payer',
    [
      ['TRF FROM HAMAD RASHID 1', 400],
      ['TRF FROM LINA FARES', 100],
      ['TRF FROM HAMAD RASHID 2', 600],
    ],
    ['cust 0.7 400', undefined, 'cust 0.7 600'],
  ],
  ['a loan', [['LOAN 0417', 985]], [undefined]],
  ['card sales', [['POS SETTLEMENT 12', 985]], [undefined]],
])('a payment without the name of its customer: %s', (_, payments, customers) => {
  expect(found(payments)).toEqual(customers);
});

// For 985 the search covers balances from 886.50 to 1083.50. Both 1000 and 1050 lie in it, so
// neither is the only one.
test('less a fee, one of several invoices of nearly the same amount is only a guess', () => {
  invoice('noor', 1050);
  expect(found([['TRF IN 0417', 985]])).toEqual([undefined]);
});

/** Imports payments and posts each for a customer, whatever is proposed. */
function posted(...payments: [text: string, amount: number, customer: string][]): void {
  for (const [text, amount, ct] of payments) {
    // This call is only for the import; its suggestion is replaced by the user's choice below.
    found([[text, amount]]);
    const line = S.bankLines.at(-1) as BankLine;
    line.sug = { kind: 'customer_receipt', ct, src: 'user', conf: 1 };
    bPost(line);
  }
}

// After 500 and 150, noor still owes 50, so 20 would be proposed if the payer were known. Bank
// words, a single name and cheque texts keep it unknown.
test.each([
  'TRF FROM GULF BANK',
  'MOBILE BANKING',
  'TRF FROM HAMAD',
  'CHQ DEPOSIT 55 CAIRO CLEARING',
  'إيداع شيك 55 مقاصة فرع جدة',
])('"%s" is not known as the payer of one customer', (text) => {
  posted([text, 500, 'noor'], [text, 150, 'noor']);
  expect(found([[text, 20]])).toEqual([undefined]);
});

// One earlier payment isn't enough, two are. Then noor owes 700 - 500 - 150 = 50, which covers 20
// but not 60. A later payment for cust makes the payer ambiguous, so 21 gets nothing.
test('who has paid twice for one customer pays for the same one, while it owes as much', () => {
  posted(['TRF FROM HAMAD RASHID 1', 500, 'noor']);
  expect(found([['TRF FROM HAMAD RASHID 2', 20]])).toEqual([undefined]);
  posted(['TRF FROM HAMAD RASHID 3', 150, 'noor']);
  expect(found([['TRF FROM HAMAD RASHID 4', 20]])).toEqual(['noor 0.75 20']);
  expect(found([['TRF FROM HAMAD RASHID 5', 60]])).toEqual([undefined]);
  posted(['TRF FROM HAMAD RASHID 6', 9, 'cust']);
  expect(found([['TRF FROM HAMAD RASHID 7', 21]])).toEqual([undefined]);
});

// The 200 posted for cust leaves 800 on its invoice, and 790 is that less 10. The first payer is
// known for noor only, which rules out the invoice of cust.
test('who has paid once for a customer may have paid less a fee for the same one only', () => {
  posted(['TRF FROM HAMAD RASHID 1', 500, 'noor'], ['TRF FROM LINA FARES 1', 200, 'cust']);
  expect(found([['TRF FROM HAMAD RASHID 2', 790]])).toEqual([undefined]);
  expect(found([['TRF FROM LINA FARES 2', 790]])).toEqual(['cust 0.7 790']);
});

// 700 + 500 is exactly 1200, but sums of round amounts alone don't count.
test('round amounts of several invoices come to a payment by chance', () => {
  invoice('noor', 500);
  expect(found([['TRF FROM LINA FARES', 1200]])).toEqual([undefined]);
});

// 700 + 311.25 and 1000 + 11.25 both come to 1011.25, so the sum has no single customer. With 50
// more, only noor reaches 1061.25, and the first invoice takes 700 of it.
test('one payment for several invoices is from their customer, unless another one owes as much', () => {
  invoice('noor', 311.25);
  invoice('cust', 11.25);
  expect(found([['TRF FROM LINA FARES', 1011.25]])).toEqual([undefined]);
  invoice('noor', 50);
  expect(found([['TRF FROM LINA FARES', 1061.25]])).toEqual(['noor 0.7 700']);
});

// Each payment uses up one of the two equal invoices, so the third finds none left. A cash deposit
// isn't considered at all.
test('payments of the amount of several invoices pay them one by one, unless another customer owes as much', () => {
  invoice('noor', 575);
  invoice('noor', 575);
  const payments = [1, 2, 3].map((at): [string, number] => [`TRF IN 041${at}`, 575]);
  expect(found(payments)).toEqual(['noor 0.7 575', 'noor 0.7 575', undefined]);
  expect(found([['CASH DEPOSIT', 575]])).toEqual([undefined]);
  // Emptying the lines also starts the refs from 0 again, so the same payments are judged anew
  // with the invoice of cust as the difference.
  S.bankLines.length = 0;
  invoice('cust', 575);
  expect(found(payments)).toEqual([undefined, undefined, undefined]);
});
