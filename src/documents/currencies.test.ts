/*
 * Takes a sale in a foreign currency through saving, issuing and part payment, and compares its
 * own total, the booked total and the open amount at each stage. The cases cover currencies with
 * three and two decimals and rates above and below 1.
 */
import { expect, test } from 'vitest';
import { S } from '../kernel/state.ts';
import { docTotals } from '../ledger/lines.ts';
import { r4 } from '../ledger/money.ts';
import { issueSale, saleBalance, saveSale } from '../ledger/sales.ts';
import { openCompany } from '../ledger/testing.ts';
import { postVoucher } from '../ledger/vouchers.ts';
import { plainText } from '../shell/tables.ts';
import { fxAmt, fxOpen, fxTotals } from './currencies.ts';

test.each([
  // Own currency, the document's, its rate; its total, the books' total, what is open after 3 units of its money.
  ['SAR', 'KWD', 12.2, '11.644 KWD', 142.06, '8.644 KWD'],
  ['OMR', 'USD', 0.385, '11.65 USD', 4.483, '8.65 USD'],
  ['SAR', 'EGP', 0.077, '11.65 EGP', 0.9, '8.67 EGP'],
])('in %s a document keeps the decimals of its %s, and unpaid its own total', (own, cur, rate, total, booked, left) => {
  openCompany();
  S.settings.currency = own;
  const line = { desc: 'x', qty: 1, price: 10.125, tax: 'S', acc: '4104' };
  // The line is stored twice: here at the booked price, 10.125 × 12.2 = 123.525 in the first case,
  // and under `fc` at the 10.125 that was entered.
  const draft = { ct: 'cust', date: '2026-07-01', lines: [{ ...line, price: r4(line.price * rate) }] };
  const d = issueSale(saveSale({ ...draft, fc: { cur, rate, lines: [line] } }).id);
  const open = (): string => plainText(fxAmt(fxOpen(d, saleBalance(d)), cur));
  expect([plainText(fxAmt(fxTotals(d)?.total ?? 0, cur)), docTotals(d).total, open()]).toEqual([total, booked, total]);
  // Vouchers are in book money, so 3 KWD at 12.2 are paid as 36.6, and 11.644 KWD falls to 8.644.
  const amount = 3 * rate;
  postVoucher({ kind: 'rcpt', date: '2026-07-02', method: '1102', ct: 'cust', amount, alloc: [{ doc: d.id, amt: amount }] });
  expect(open()).toBe(left);
});
