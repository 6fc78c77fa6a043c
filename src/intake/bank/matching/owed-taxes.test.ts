/*
 * Checks that outgoing payments are put on the tax or social insurance account where just that
 * amount is owed, and that a warning appears when a payment may enter pay a second time. Every
 * test starts from the same posted debts: 1350 of insurance for each of two months, 3150 of VAT
 * and 812.50 of zakat. The amounts often fit lines that pay something else, so the dates and texts
 * in the tables decide the expected account.
 */
import { beforeEach, expect, test } from 'vitest';
import { completed } from '../../../kernel/steps.ts';
import { issueSale, saveSale } from '../../../ledger/documents/sales.ts';
import { openCompany, post } from '../../../ledger/testing/testing.ts';
import { owedPayWarning } from '../account-hints.ts';
import { newLines } from '../bank-import.ts';
import { suggestionsFor } from '../bank-matching.ts';

const [BANK, VAT, SALARIES, ZAKAT, INSURANCE] = ['1102', '2103', '2104', '2105', '2106'];
const [RENT, WAGES, FEES] = ['5202', '5201', '5204'];

beforeEach(() => {
  openCompany();
  // The second account is the one credited, so this leaves 1350 owed on it; with the next entry
  // 2106 owes 2700.
  post('2026-04-30', WAGES, INSURANCE, 1350);
  post('2026-05-31', WAGES, INSURANCE, 1350);
  post('2026-03-31', '2102', VAT, 3150);
  post('2025-12-31', '5206', ZAKAT, 812.5);
});

/**
 * The tables give positive amounts, and the sign is turned here because money leaves the bank.
 */
const linesOf = (payments: readonly [date: string, text: string, amount: number][]) =>
  newLines(
    BANK,
    payments.map(([date, desc, amount]) => ({ date, desc, ref: '', amt: -amount })),
  );

// Amounts are used up: two payments of 1350 settle the two months and a third finds nothing, while
// 2700 settles both at once. On 2026-04-15 no insurance has been posted yet. The authority's text
// is the same for zakat and VAT, so 812.50 and 3150 tell them apart.
test.each<[what: string, payments: [date: string, text: string, amount: number][], found: (string | undefined)[]]>([
  [
    'each of two months, and no third one',
    [
      ['2026-05-15', 'GPSSA 8871', 1350],
      ['2026-06-15', 'GPSSA 9914', 1350],
      ['2026-06-20', 'GPSSA 9915', 1350],
    ],
    [INSURANCE, INSURANCE, undefined],
  ],
  ['one of two months', [['2026-06-15', 'GPSSA 8871', 1350]], [INSURANCE]],
  ['both months in one sum', [['2026-06-15', 'TRANSFER 55121', 2700]], [INSURANCE]],
  ['before it is owed', [['2026-04-15', 'GPSSA 8871', 1350]], [undefined]],
  [
    'VAT, and a rent of the same amount',
    [
      ['2026-04-03', 'TRF ABDULLAH SALEM 4', 3150],
      ['2026-04-27', 'FTA 100231', 3150],
      ['2026-05-03', 'TRF ABDULLAH SALEM 5', 3150],
    ],
    [undefined, VAT, undefined],
  ],
  [
    'VAT that another line names',
    [
      ['2026-04-20', 'TRF NOOR 4', 3150],
      ['2026-04-27', 'VAT PAYMENT', 3150],
    ],
    [undefined, VAT],
  ],
  ['what the text explains', [['2026-04-03', 'RENT 4', 3150]], [RENT]],
  ['zakat', [['2026-04-03', 'ZAKAT HOUSE', 812.5]], [ZAKAT]],
  [
    'zakat and VAT, which the same authority collects',
    [
      ['2026-04-03', 'SADAD ZATCA', 812.5],
      ['2026-04-27', 'SADAD ZATCA', 3150],
    ],
    [ZAKAT, VAT],
  ],
  ['a payment as high as zakat', [['2026-04-03', 'TRF NOOR TRADING HOUSE', 812.5]], [undefined]],
  [
    'withheld tax, and VAT that is called a deduction',
    [
      ['2026-04-27', 'ZATCA WITHHOLDING TAX', 3150],
      ['2026-04-27', 'سداد ضريبة الاستقطاع', 3150],
      ['2026-04-28', 'استقطاع ضريبة القيمة المضافة', 3150],
    ],
    [undefined, undefined, VAT],
  ],
  ['a cheque', [['2026-04-03', 'CHQ 5512', 812.5]], [undefined]],
  ['cash', [['2026-04-03', 'سحب نقدي', 812.5]], [undefined]],
  ['a purchase', [['2026-04-03', 'POS GULF STORES', 812.5]], [undefined]],
  ['a loan', [['2026-04-03', 'قسط القرض', 812.5]], [undefined]],
])('just what is owed for taxes and social insurance: %s', (_, payments, expected) => {
  const lines = linesOf(payments);
  // All lines of a case go into one call, since a line that names the tax has to win over others
  // of the same amount.
  const found = completed(suggestionsFor(lines));
  expect(lines.map(({ id }) => found.get(id)?.acc)).toEqual(expected);
});

// The tax on 4003 is 600.45. Unlike the 3150 posted in the setup, the test makes no entry that
// moves it from 2102 to 2103, yet the payment is expected on 2103.
test('the VAT of a return that is still to be settled', () => {
  issueSale(saveSale({ ct: 'cust', date: '2026-05-10', lines: [{ desc: 'x', qty: 1, price: 4003, tax: 'S', acc: '4101' }] }).id);
  const lines = linesOf([
    ['2026-06-20', 'TRF NOOR', 600.45],
    ['2026-07-10', 'NBR 2231', 600.45],
    ['2026-07-12', 'TRF ABDULLAH SALEM', 600.45],
  ]);
  const found = completed(suggestionsFor(lines));
  expect(lines.map(({ id }) => found.get(id)?.acc)).toEqual([undefined, VAT, undefined]);
});

// On wages, 5000 is within the 8550 of salaries owed. Once those are paid only the insurance of
// 2700 remains, which 2600 is near and 700 is not. Fees of 2750 are close to 2700 as well, but 400
// is not, and rent gives no warning even at 8550.
test.each<[account: string, amount: number, owed: string | undefined, isPaid?: true]>([
  [WAGES, 5000, '8,550.00 that is still owed on 2104'],
  ['5208', 400, '2,700.00 that is still owed on 2106'],
  [FEES, 2750, '2,700.00 that is still owed on 2106'],
  [FEES, 400, undefined],
  [RENT, 8550, undefined],
  [WAGES, 2600, '2,700.00 that is still owed on 2106', true],
  [WAGES, 700, undefined, true],
])('on %s, a payment of %d may enter pay twice: %s', (account, amount, owed, isPaid) => {
  post('2026-06-30', WAGES, SALARIES, 8550);
  // This clears the salaries, so that only the insurance can still cause a warning.
  if (isPaid) post('2026-07-01', SALARIES, BANK, 8550);
  const [line] = linesOf([['2026-07-01', 'BULK 7761', amount]]);
  // Without an expected text, the result has to be undefined.
  expect(line && owedPayWarning(line, account)).toEqual(owed && expect.stringContaining(owed));
  // On this date neither salaries nor insurance had been posted, so the same payment gives no
  // warning, whatever is owed later.
  const [earlier] = linesOf([['2026-03-01', 'BULK 7761', amount]]);
  expect(earlier && owedPayWarning(earlier, account)).toBeUndefined();
});
