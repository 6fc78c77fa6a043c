import { beforeEach, expect, test } from 'vitest';
import { keep } from '../../kernel/atomic.ts';
import { setAgainst } from '../documents/offsets.ts';
import { issueSale, saveSale } from '../documents/sales.ts';
import { cancelVoucher, postVoucher } from '../documents/vouchers.ts';
import { postEntry, reverseEntry } from '../posting/posting.ts';
import type { Sale, Voucher } from '../records.ts';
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

test('a deposit that an earlier system kept apart from open invoices stays so until it is used or paid back', () => {
  const sale = invoice(1000, '2026-01-05');
  const takeOver = (amount: number): string => {
    const lines = [
      { acc: '3102', dr: amount },
      { acc: '1103', cr: amount, ct: 'cust' },
    ];
    const entry = postEntry({ date: '2026-01-31', lines });
    Object.assign(keep(entry), { opening: true, deposit: true });
    return entry.id;
  };
  takeOver(200);
  const mistaken = takeOver(70);
  paid('rcpt', 50, '2026-02-10');
  expect(at('2026-01-30', '2026-01-31', '2026-02-28')).toEqual([
    [0, 0],
    [270, 0],
    [270, 0],
  ]);

  reverseEntry(mistaken, '2026-03-01');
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
