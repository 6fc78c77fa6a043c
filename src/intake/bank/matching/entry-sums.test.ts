/*
 * Checks which entries one bank line takes when it stands for several, and with what confidence.
 * Each case gets the same books, then a single line of 5 July is run through suggestionsFor. The
 * entries have to lie in a row within the days that count, and their total may exceed the line
 * only by a fee that its text allows.
 */
import { beforeEach, expect, test } from 'vitest';
import { completed } from '../../../kernel/steps.ts';
import { postVoucher, type VoucherInput } from '../../../ledger/documents/vouchers.ts';
import { openCompany, post } from '../../../ledger/testing/testing.ts';
import { newLines } from '../bank-import.ts';
import { suggestionsFor } from '../bank-matching.ts';

const BANK = '1102';

beforeEach(() => {
  openCompany((d) => {
    d.contacts.push({ id: 'noor', kind: 'customer', code: 'C-003', ar: 'نور', en: 'Noor Restaurants and Catering' });
  });
});

/** Customers pay on a day in July. */
const receive = (day: number, amounts: readonly number[], more: Partial<VoucherInput> = {}): void => {
  for (const amount of amounts) postVoucher({ kind: 'rcpt', date: `2026-07-0${day}`, method: BANK, amount, ct: 'cust', ...more });
};

/** What lines of 5 July take, and how sure that is. */
function found(...lines: [amount: number, narrative: string][]): [taken: number[], confidence: number | undefined][] {
  const drafts = lines.map(([amt, desc], at) => ({ date: '2026-07-05', desc, ref: `R${at}`, amt }));
  const added = newLines(BANK, drafts);
  const suggestions = completed(suggestionsFor(added));
  return added.map(({ id }) => [suggestions.get(id)?.parts?.map(({ amt }) => amt) ?? [], suggestions.get(id)?.conf]);
}

// 7000 and 2000 share a unit of 1000, of which 9000 has just nine, so they stay unsure; 50 and 40
// are as round, but the named customer makes them sure. 787 is 803 less 16, within the highest
// fee, while 763 would need 40. A fee across days, or on a single payment, needs a text about
// cards: 983 is 1003 less 20.
test.each<[text: string, amount: number, narrative: string, taken: number[], confidence?: number]>([
  ['all payments of a day', 803, 'SETTLEMENT', [503, 300], 0.9],
  ['round amounts, which may come to it by chance', 9000, 'SETTLEMENT', [7000, 2000], 0.75],
  ['those of two days', 1003, 'SETTLEMENT', [200, 503, 300], 0.9],
  ['some of them', 703, 'SETTLEMENT', [200, 503], 0.75],
  ['less a fee', 787, 'SETTLEMENT', [503, 300], 0.75],
  ['those of two days less a fee', 983, 'SETTLEMENT', []],
  ['which are card payments', 983, 'POS SETTLEMENT', [200, 503, 300], 0.75],
  ['one payment less a fee', 192, 'SETTLEMENT', []],
  ['which is a card payment', 192, 'POS SETTLEMENT', [200], 0.75],
  ['less than a fee', 763, 'SETTLEMENT', []],
  ['cash, which costs no fee', 787, 'CASH DEPOSIT', []],
  ['those of the customer who is named', 90, 'نور', [50, 40], 0.9],
  ['a named customer pays no fee', 88, 'نور', [], 0.75],
  ['payments before the days that count', 77, 'SETTLEMENT', []],
])('a line may stand for several entries: %s', (_, amount, narrative, taken, confidence) => {
  // The days from 1 to 5 July count, with totals of 200, 803, 90 and 9000 from 2 July on. The card
  // receipts of the till are left out of them.
  receive(2, [200]);
  receive(3, [503, 300]);
  receive(4, [50, 40], { ct: 'noor' });
  receive(5, [7000, 2000]);
  // These two come to 77, but lie before 1 July.
  post('2026-06-30', BANK, '4101', 70);
  post('2026-06-30', BANK, '4101', 7);
  // The bank pays the till in its own way.
  receive(4, [400, 31], { pos: 'card' });
  expect(found([amount, narrative])).toEqual([[taken, confidence]]);
});
