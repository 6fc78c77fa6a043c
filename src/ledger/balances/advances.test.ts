/*
 * Checks which part of a party's credit advancesOn reports as paid in advance at the end of chosen
 * days. The cases post invoices, vouchers and opening credits to a newly opened company, then
 * compare pairs of customer and supplier amounts. Later cancellations, reversals and offsets must
 * leave the figures of earlier days alone.
 */
import { beforeEach, expect, test } from 'vitest';
import { keep } from '../../kernel/atomic.ts';
import { setAgainst } from '../documents/offsets.ts';
import { issueSale, saveSale } from '../documents/sales.ts';
import { cancelVoucher, postVoucher } from '../documents/vouchers.ts';
import { postEntry, reverseEntry } from '../posting/posting.ts';
import type { JournalEntry, Sale, Voucher } from '../records.ts';
import { openCompany } from '../testing/testing.ts';
import { advancesOn } from './advances.ts';

beforeEach(() => {
  openCompany();
});

const invoice = (price: number, date: string): Sale =>
  issueSale(saveSale({ ct: 'cust', date, lines: [{ desc: 'x', qty: 1, price, tax: 'Z', acc: '4101' }] }).id);
const paid = (kind: Voucher['kind'], amount: number, date: string): Voucher =>
  postVoucher({ kind, ct: kind === 'rcpt' ? 'cust' : 'sup', date, method: '1102', amount });

/** Advances from customers and to suppliers at the end of some days. */
const at = (...dates: string[]): number[][] =>
  dates.map(advancesOn(dates)).map(({ fromCustomers, toSuppliers }) => [fromCustomers, toSuppliers]);

test('money on account is an advance as far as it is more than the party owes on that day', () => {
  const receipt = paid('rcpt', 500, '2026-01-10');
  paid('pay', 80, '2026-01-20');
  invoice(300, '2026-02-01');
  // The days are not in order: advancesOn sorts them to accumulate balances, yet each result must
  // come back for its own day. At the end of February, 300 - 500 leaves 200 in advance.
  expect(at('2026-02-28', '2026-01-09', '2026-01-15', '2026-01-31')).toEqual([
    [200, 80],
    [0, 0],
    [500, 0],
    [500, 80],
  ]);
  cancelVoucher(receipt.id, '2026-03-05');
  expect(at('2026-02-28', '2026-03-05')).toEqual([
    [200, 80],
    [0, 80],
  ]);
});

/** A credit of an earlier system, which kept it apart from open invoices or among them. */
function takenOver(amount: number, deposit: boolean): JournalEntry {
  const lines = [
    { acc: '3102', dr: amount },
    { acc: '1103', cr: amount, ct: 'cust' },
  ];
  return Object.assign(keep(postEntry({ date: '2026-01-31', lines })), { opening: true, deposit });
}

test('a credit note that an earlier system had among the receivables stays there', () => {
  takenOver(80, false);
  paid('rcpt', 50, '2026-02-10');
  // By 10 February the credit is 80 + 50 = 130. The 80 stays among the receivables, which leaves
  // 50.
  expect(at('2026-01-31', '2026-02-10')).toEqual([
    [0, 0],
    [50, 0],
  ]);
});

test('a deposit that an earlier system kept apart from open invoices stays so until it is used or paid back', () => {
  const sale = invoice(1000, '2026-01-05');
  takenOver(200, true);
  const mistaken = takenOver(70, true);
  paid('rcpt', 50, '2026-02-10');
  // The customer still owes 1000 - 270 - 50 = 680 at the end of February, yet both deposits show
  // in full. The receipt of 50 only lowers the invoice.
  expect(at('2026-01-30', '2026-01-31', '2026-02-28')).toEqual([
    [0, 0],
    [270, 0],
    [270, 0],
  ]);

  reverseEntry(mistaken.id, '2026-03-01');
  // Paying back 120 leaves 200 + 50 - 120 = 130 on account, which caps the remaining deposit of
  // 200.
  postEntry({
    date: '2026-03-10',
    lines: [
      { acc: '1103', dr: 120, ct: 'cust' },
      { acc: '1102', cr: 120 },
    ],
  });
  expect(at('2026-02-28', '2026-03-01', '2026-03-10')).toEqual([
    [270, 0],
    [200, 0],
    [130, 0],
  ]);
  setAgainst('cust', [{ doc: sale.id, amt: 130 }]);
  expect(at('2026-03-10', '2026-12-31')).toEqual([
    [130, 0],
    [0, 0],
  ]);
});
