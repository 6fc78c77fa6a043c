/*
 * Follows documents in a foreign currency through settlement and revaluation. The first tests call
 * the calculations directly; later ones post invoices, bills and vouchers and read back balances,
 * exchange differences and advances. Most cases rest on the same document of 100 dollars booked at
 * 3.75, that is 375, so a rate that moves by 0.01 is worth 1.00. The books are opened anew before
 * each test, but rates are set within the tests that need them.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { S, setS } from '../../kernel/state.ts';
import { bal } from '../balances/balances.ts';
import { entry, openBooks, role } from '../lookups.ts';
import { advanceOf } from '../posting/on-account.ts';
import type { DocCurrency, Sale } from '../records.ts';
import { checkBooks } from '../rules/check-books.ts';
import { ledgerOf, openCompany, refusal } from '../testing/testing.ts';
import { applyInOrder, openDocuments } from './allocation.ts';
import { approveBill, saveBill, voidBill } from './bills.ts';
import {
  bookedPrice,
  checkSettlement,
  foreignBalance,
  foreignPrice,
  fxEnsureAcc,
  fxRevalRows,
  isRevaluation,
  revalueBalances,
  settlementOf,
} from './exchange.ts';
import { issueSale, newCreditNoteFrom, saleBalance, saveSale } from './sales.ts';
import { cancelVoucher, editVoucher, postVoucher } from './vouchers.ts';

beforeEach(() => {
  openCompany();
});

/** An invoice or a bill of 100 in the currency. */
const document = { date: '2026-06-10', fc: { cur: 'USD', rate: 3.75, lines: [] } };
/**
 * 375 is the price in the books, 100 dollars at 3.75. The tax code `Z` adds nothing here, so the
 * balance of the document is 375 too.
 */
const line = { desc: 'x', qty: 1, price: 375, tax: 'Z' };
const invoice = (more = {}) => issueSale(saveSale({ ...document, ct: 'cust', lines: [{ ...line, acc: '4101' }], ...more }).id);
const bill = () => approveBill(saveBill({ ...document, ct: 'sup', lines: [{ ...line, acc: '5202' }] }).id);

test('a price survives the way into the books and back, and many cheap goods are booked at their total', () => {
  // 19.9867 × 3.75 is exactly 74.950125. The booked price keeps these decimals; cut to cents, it
  // would not lead back to 19.9867.
  expect([bookedPrice(19.9867, 3.75), foreignPrice(74.950125, 3.75)]).toEqual([74.950125, 19.9867]);
  // 1,000 dollars at 0.307.
  expect(bookedPrice(0.01, 0.307) * 100_000).toBeCloseTo(307, 3);
});

describe('settling a document in its currency', () => {
  // A case has the open document, the amount in its currency and the rate of the day, then what is
  // cleared, the cash, the difference and whether it is a gain. The difference is the cleared
  // amount less the cash: 375 - 380 = -5. The same sign means opposite things by direction:
  // collecting more than was booked is a gain, paying more is a loss.
  test.each([
    ['collected at a higher rate', { balance: 375, foreign: 100, rate: 3.75, receipt: true }, 100, 3.8, [375, 380, -5, true]],
    ['collected at a lower rate', { balance: 375, foreign: 100, rate: 3.75, receipt: true }, 100, 3.7, [375, 370, 5, false]],
    ['paid at a higher rate', { balance: 202.5, foreign: 50, rate: 4.05, receipt: false }, 50, 4.1, [202.5, 205, -2.5, false]],
    [
      'half of it at the same rate',
      { balance: 202.5, foreign: 50, rate: 4.05, receipt: false },
      25,
      4.05,
      [101.25, 101.25, 0, false],
    ],
    // 0.27 dollars are worth 1.01: the document is cleared all the same.
    [
      'a rest that the currency rounds up',
      { balance: 1, foreign: 0.27, rate: 3.75, receipt: true },
      0.27,
      3.75,
      [1, 1.01, -0.01, true],
    ],
    // 22.98 dollars are worth 86.18.
    [
      'a total that the currency rounds down',
      { balance: 86.19, foreign: 22.98, rate: 3.75, receipt: true },
      22.98,
      3.75,
      [86.19, 86.18, 0.01, false],
    ],
    // Dinars have three decimals, whatever those of the books.
    [
      'a total in dinars',
      { balance: 150.61, foreign: 12.345, cur: 'KWD', rate: 12.2, receipt: true },
      12.345,
      12.3,
      [150.61, 151.84, -1.23, true],
    ],
  ])('%s', (_, open, amount, rate, [cleared, cash, difference, gain]) => {
    expect(settlementOf(open, amount, rate)).toEqual({ cleared, cash, difference, gain });
  });

  test.each([
    // Two lines of 100.17: each is booked at 431.98, while 230.40 dollars are worth 864.00.
    ['less', 100.17, 230.4],
    ['more', 100.1, 230.24],
  ])('all of it clears a balance that rounding has made %s', (_, price, total) => {
    // The lines under `fc` keep the price in dollars, while those of the invoice get it through
    // `bookedPrice`. Each set is rounded by itself, which is how the two totals drift apart.
    const entered = { desc: 'x', qty: 1, price, tax: 'S', acc: '4101' };
    const lines = [entered, entered];
    const open = invoice({
      lines: lines.map((each) => ({ ...each, price: bookedPrice(price, 3.75) })),
      fc: { ...document.fc, lines },
    }) as Sale & { fc: DocCurrency };
    // Worked out again at each call, so it follows the vouchers posted in between.
    const left = () => foreignBalance(open, saleBalance(open));
    // Settles the way a caller has to: check the amount, split it with `settlementOf`, then post.
    // The voucher carries the cash, its allocation the cleared amount, and `fxAdj` the difference
    // between them.
    const collect = (amount: number) => {
      const settled = { balance: saleBalance(open), foreign: left(), rate: 3.75, receipt: true };
      checkSettlement(settled, amount, 3.75);
      const { cleared, cash, difference } = settlementOf(settled, amount, 3.75);
      const alloc = [{ doc: open.id, amt: cleared }];
      const fc = { cur: 'USD', rate: 3.75, amount };
      return postVoucher({
        kind: 'rcpt',
        ct: 'cust',
        date: document.date,
        method: '1102',
        amount: cash,
        alloc,
        fxAdj: difference,
        fc,
      });
    };
    expect(left()).toBe(total);
    collect(100.01);
    expect(left()).toBeCloseTo(total - 100.01, 6);
    // What a voucher says of its currency counts only if it is worth what was settled.
    const forged = collect(1);
    // The voucher now claims 129 dollars although it settled about 3.75 in the books. The open
    // amount must still fall by about 1 dollar, which is why the next comparison allows a few
    // cents.
    Object.assign(forged.fc ?? {}, { amount: 129 });
    expect(left()).toBeCloseTo(total - 101.01, 1);
    cancelVoucher(forged.id);
    // Collecting exactly what is left must bring both balances to zero, whatever rounding did
    // before.
    collect(left());
    expect([saleBalance(open), left(), checkBooks(S)]).toEqual([0, 0, []]);
  });

  test('an amount above what is open is refused', () => {
    const open = { balance: 1, foreign: 0.27, rate: 3.75, receipt: true };
    // The limit is the open amount in the currency. 0.27 dollars pass although they are worth 1.01
    // against a balance of 1, while 0.28 are refused. A rate of 0 is refused as missing.
    const refusals = [
      [0.27, 3.75],
      [0.28, 3.75],
      [0.27, 0],
    ].map(([amount = 0, rate = 0]) => refusal(() => checkSettlement(open, amount, rate)));
    expect(refusals).toEqual(['not refused', 'The amount is more than the outstanding balance', 'Enter the amount and the rate']);
  });
});

describe('money of the books for documents in another currency', () => {
  // An invoice of 100 dollars, booked at 3.75, and one of 500 in the currency of the books, which comes next.
  test.each([
    ['the whole at a higher rate', 3.8, 380, [0, 500], -5, 0],
    ['the whole at a lower rate', 3.7, 370, [0, 500], 5, 0],
    ['the amount that is printed on the invoice', 3.8, 375, [0, 500], 0, 0],
    ['the whole at a rate that the bank has rounded', 3.8, 381.12, [0, 500], -6.12, 0],
    ['the whole at a rate at which banks buy dollars', 3.75, 374.1, [0, 500], 0.9, 0],
    ['one percent less than is owed', 3.75, 371.25, [3.75, 500], 0, 0],
    ['half of it', 3.8, 190, [187.5, 500], -2.5, 0],
    ['the balances of both invoices', 3.8, 875, [0, 0], 0, 0],
    ['both invoices and an advance', 3.8, 1000, [0, 0], -5, 120],
    ['more than its rate explains, for the next one', 3.8, 480, [0, 400], -5, 0],
    ['a little more, as its rate may be old', 3.8, 400, [0, 500], -5, 20],
    ['a currency that is switched off', 0, 400, [0, 500], 0, 25],
  ])('%s', (_, rate, amount, left, difference, advance) => {
    // A rate of 0 stands for a currency that is switched off.
    S.settings.fx = { at: '', list: [{ code: 'USD', ar: '', en: '', rate, on: !!rate }] };
    // The second invoice has no foreign currency and is a day younger, so the money reaches it
    // after the first.
    const invoices = [invoice(), invoice({ fc: null, date: '2026-06-11', lines: [{ ...line, price: 500, acc: '4101' }] })];
    const alloc = [...applyInOrder(openDocuments('cust', 'rcpt'), amount, '2026-06-20')].map(([doc, amt]) => ({ doc, amt }));
    const input = { kind: 'rcpt', date: '2026-06-20', method: '1102', amount, ct: 'cust', alloc } as const;
    const receipt = postVoucher(input);
    const posted = [left, difference, advance];
    const found = () => [invoices.map((open) => saleBalance(open)), bal(fxEnsureAcc()), advanceOf(receipt)];
    expect(found()).toEqual(posted);
    // Without allocations the edit must undo everything: both balances return, the difference
    // disappears and the whole amount becomes an advance. Allocating again must give the first
    // result once more.
    editVoucher(receipt.id, { ...input, alloc: [] });
    expect(found()).toEqual([[375, 500], 0, amount]);
    editVoucher(receipt.id, input);
    expect(found()).toEqual(posted);
    cancelVoucher(receipt.id);
    expect([invoices.map((open) => saleBalance(open)), bal(fxEnsureAcc()), checkBooks(S)]).toEqual([[375, 500], 0, []]);
  });
});

test('what an amount is short of is an exchange difference when the whole balance is applied', () => {
  const [sold, other] = [invoice(), invoice()];
  const receipt = (amount: number, part: number) => {
    const alloc = [
      { doc: sold.id, amt: part },
      { doc: other.id, amt: 375 },
    ];
    return postVoucher({ kind: 'rcpt', date: '2026-06-20', method: '1102', amount, ct: 'cust', alloc });
  };
  // The two balances come to 750. An amount that is 10 short is refused, while one that is 7 short
  // is accepted and the 7 become the difference.
  expect(refusal(() => receipt(740, 375))).toBe('Allocated amounts exceed the voucher amount');
  expect([receipt(743, 375).fxAdj, saleBalance(sold)]).toEqual([7, 0]);
});

test('a part of an advance is applied at the rate of its date', () => {
  const past = [{ date: '2026-05-01', rate: 3.8 }];
  S.settings.fx = { at: '2026-07-10', list: [{ code: 'USD', ar: '', en: '', rate: 4.1, on: true, past }] };
  invoice();
  // Nothing is posted in between, so each date sees the same open invoice. At 3.80, 190 is 50
  // dollars and clears 187.50; at 4.10 it is 46.34 dollars and clears 173.78. The date before the
  // first known rate gets 3.80 as well.
  const parts = ['2026-04-20', '2026-06-01', '2026-07-01'].map((date) => [
    ...applyInOrder(openDocuments('cust', 'rcpt'), 190, date).values(),
  ]);
  expect(parts).toEqual([[187.5], [187.5], [173.78]]);
});

test('an edit that leaves the amounts as they are keeps the exchange difference, whatever the present rate', () => {
  const setRate = (rate: number) => (S.settings.fx = { at: '', list: [{ code: 'USD', ar: '', en: '', rate, on: true }] });
  setRate(3.8);
  const alloc = [{ doc: invoice().id, amt: 187.5 }];
  const input = { kind: 'rcpt', date: '2026-06-20', method: '1102', amount: 190, ct: 'cust', alloc } as const;
  const receipt = postVoucher(input);
  // The rate changes between posting and editing, and only the memo differs in the edit. The
  // difference must stay at 187.50 - 190 = -2.50.
  setRate(3.5);
  expect([receipt.fxAdj, editVoucher(receipt.id, { ...input, memo: 'x' }).fxAdj]).toEqual([-2.5, -2.5]);
});

describe('revaluing open documents', () => {
  test('what is still open of an invoice gains, a bill loses, and both are taken back the next day', () => {
    const sold = invoice();
    postVoucher({
      kind: 'rcpt',
      date: '2026-06-20',
      method: '1102',
      amount: 150,
      ct: 'cust',
      alloc: [{ doc: sold.id, amt: 150 }],
    });
    bill();
    // The receipt leaves 225 of the invoice open, which is 60 dollars, so 0.01 more per dollar
    // gains 0.60. The bill is open in full and loses 1.00.
    const posted = revalueBalances('2026-06-30', { USD: 3.76 });
    expect(ledgerOf(posted)).toEqual([
      'Dr Accounts receivable 0.60 · cust',
      'Cr Exchange gains and losses 0.60',
      'Dr Exchange gains and losses 1.00',
      'Cr Accounts payable 1.00 · sup',
    ]);
    expect(entry(posted.reversedBy)?.date).toBe('2026-07-01');
  });

  test('a second revaluation on the same date posts only what the rates have changed', () => {
    invoice();
    bill();
    const lines = () => ledgerOf(revalueBalances('2026-06-30', { USD: 3.78 }));
    revalueBalances('2026-06-30', { USD: 3.76 });
    // After the first revaluation the documents stand at 376, so going to 3.78 has an effect of 2
    // and not of 3.
    expect(fxRevalRows('2026-06-30', { USD: 3.78 }).map(({ book, effect }) => [book, effect])).toEqual([
      [376, 2],
      [376, -2],
    ]);
    expect(lines()).toContain('Dr Accounts receivable 2.00 · cust');
    // The line before has posted the change already, so the same call finds nothing more to post.
    expect(refusal(lines)).toBe('No differences on open invoices and bills');
    // A month later the entries are reversed, and count no more.
    expect(fxRevalRows('2026-07-31', { USD: 3.78 }).map(({ book }) => book)).toEqual([375, 375]);
  });

  test('documents that are settled, credited or cancelled on a date up to the revaluation give back what they gained', () => {
    const [sold, returned] = [invoice(), invoice()];
    const bought = bill();
    revalueBalances('2026-06-30', { USD: 3.76 });
    // Each of the three documents leaves the open ones in its own way: by payment, by credit note
    // and by cancellation. The earlier 1.00 on each must come back even though no rate is given.
    const alloc = [{ doc: sold.id, amt: 375 }];
    postVoucher({ kind: 'rcpt', date: '2026-06-30', method: '1102', amount: 375, ct: 'cust', alloc });
    issueSale(saveSale({ ...newCreditNoteFrom(returned.id), date: '2026-06-20' }).id);
    voidBill(bought.id, '2026-06-15');
    // Nobody enters a rate for a currency that has no open documents.
    expect(ledgerOf(revalueBalances('2026-06-30', {}))).toEqual([
      'Dr Exchange gains and losses 1.00',
      'Cr Accounts receivable 1.00 · cust',
      'Dr Exchange gains and losses 1.00',
      'Cr Accounts receivable 1.00 · cust',
      'Dr Accounts payable 1.00 · sup',
      'Cr Exchange gains and losses 1.00',
    ]);
    expect([bal(role('fx'), { to: '2026-06-30' }), fxRevalRows('2026-06-30', { USD: 3.76 })]).toEqual([0, []]);
  });

  test('of two users who revalue at the same time, the second is refused', () => {
    invoice();
    // The copy is taken before either revaluation, so both start from the same books. Adding the
    // first entry to the second set then brings the two together, and the check of the books has
    // to report the repetition.
    const other = structuredClone(S);
    const first = revalueBalances('2026-06-30', { USD: 3.76 });
    setS(other);
    revalueBalances('2026-06-30', { USD: 3.76 });
    S.entries.push(first);
    expect(checkBooks(S).map(({ en }) => en)).toContain('This entry has already been made');
  });

  test.each([
    ['a usual one', 3.75, 3.8, true],
    ['a typing error', 3.75, 38, false],
    ['that of a currency that has fallen a lot', 1.2, 1.25, true],
    ['one that nobody has saved yet', 1.2, 0.8, false],
    ['the first one of a currency', 0, 3.8, true],
  ])('entries are compared with the known rates: %s', (_, rate, closing, isKnown) => {
    // The closing rate is judged by the rate in the settings, not by the 3.75 of the documents:
    // 1.25 is accepted beside a known 1.20. Without a known rate there is nothing to compare with,
    // and 3.80 passes.
    S.settings.fx = { at: '2026-06-30', list: [{ code: 'USD', ar: '', en: '', rate, on: !!rate }] };
    invoice();
    bill();
    expect(isRevaluation(revalueBalances('2026-06-30', { USD: closing }), openBooks)).toBe(isKnown);
  });

  test('a past date has the balances of that date', () => {
    const sold = invoice();
    postVoucher({
      kind: 'rcpt',
      date: '2026-07-05',
      method: '1102',
      amount: 100,
      ct: 'cust',
      alloc: [{ doc: sold.id, amt: 100 }],
    });
    // The receipt of 5 July must not reach back: the invoice stands at 375 on 30 June and at 275
    // on the day of the payment.
    const books = (date: string) => fxRevalRows(date, { USD: 3.76 }).map((row) => row.book);
    expect(books('2026-06-30')[0]).toBe((books('2026-07-05')[0] ?? 0) + 100);
  });

  test('documents of another date, currency or without a difference stay as they are', () => {
    invoice();
    invoice({ fc: { cur: 'EUR', rate: 4, lines: [] } });
    // The day before the documents' date has no rows. On the later date, dollars at their booked
    // rate have no effect, and euros with a rate of 0 are left out.
    expect(fxRevalRows('2026-06-09', { USD: 4 })).toEqual([]);
    expect(fxRevalRows('2026-06-30', { USD: 3.75, EUR: 0 })).toEqual([]);
    expect(refusal(() => revalueBalances('2026-06-30', { USD: 3.75 }))).toBe('No differences on open invoices and bills');
    // A refused revaluation must leave no trace, not even a newly opened account for exchange
    // differences.
    expect(S.accounts.some((account) => account.role === 'fx')).toBe(false);
  });
});
