/*
 * Checks how the amount of a receipt is spread over the open sales of one customer, and what
 * balances they show while that receipt is edited. Sales are issued through the real save, issue
 * and voucher steps, since balances come from what is posted.
 */
import { beforeEach, expect, test } from 'vitest';
import { advanceOf } from '../posting/on-account.ts';
import { openCompany } from '../testing/testing.ts';
import { applyInOrder, openDocuments } from './allocation.ts';
import { issueSale, saveSale } from './sales.ts';
import { postVoucher } from './vouchers.ts';

beforeEach(() => {
  openCompany();
});

const invoice = (date: string, price: number) =>
  issueSale(saveSale({ ct: 'cust', date, lines: [{ desc: 'x', qty: 1, price, tax: 'Z', acc: '4101' }] }).id);

test('an amount pays the oldest documents first', () => {
  const later = invoice('2026-06-10', 100);
  const older = invoice('2026-05-10', 80);
  const open = openDocuments('cust', 'rcpt');
  expect(open.map(({ document, balance }) => [document.no, balance])).toEqual([
    [older.no, 80],
    [later.no, 100],
  ]);
  // The 80 is covered in full and 20.5 is left for the later document. With 50, the first takes
  // everything and the next gets no entry, not even a zero.
  expect([...applyInOrder(open, 100.5, '')]).toEqual([
    [older.id, 80],
    [later.id, 20.5],
  ]);
  expect([...applyInOrder(open, 50, '').keys()]).toEqual([older.id]);
});

test('while a receipt is edited, documents show their balance without it', () => {
  const paid = invoice('2026-05-10', 80);
  const open = invoice('2026-06-10', 100);
  const alloc = [
    { doc: paid.id, amt: 80 },
    { doc: open.id, amt: 30 },
  ];
  // Of the 120, 80 and 30 are allocated, so 10 stays as an advance.
  const receipt = postVoucher({ kind: 'rcpt', date: '2026-07-01', method: '1102', amount: 120, ct: 'cust', alloc });
  expect(openDocuments('cust', 'rcpt').map(({ balance }) => balance)).toEqual([70]);
  expect(openDocuments('cust', 'rcpt', receipt).map(({ balance }) => balance)).toEqual([80, 100]);
  expect(advanceOf(receipt)).toBe(10);
});
