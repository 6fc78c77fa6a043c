/*
 * Books bank lines as plain revenue beside a customer's issued invoices, then reads the closing
 * findings whose id starts with `rev-`. Bank lines are built, given a revenue suggestion, added as
 * a statement and posted, and the receipts this leaves are compared with what the customer owes.
 * The books live in the shared state `S`, so they are opened anew before each test; expected
 * numbers such as RV-00001 depend on that.
 */
import { beforeAll, beforeEach, expect, test } from 'vitest';
import type { BankLine } from '../../intake/bank/bank.rules.ts';
import { addStatement, newLines } from '../../intake/bank/bank-import.ts';
import { bPost, install } from '../../intake/bank/bank-posting.ts';
import { openWithAdmin } from '../../intake/testing.ts';
import { S } from '../../kernel/state.ts';
import { issueSale, saveSale } from '../../ledger/documents/sales.ts';
import { postVoucher } from '../../ledger/documents/vouchers.ts';
import { closeFindings } from './close-checks.ts';

beforeAll(install);

beforeEach(() => {
  openWithAdmin([{ id: 'noor', kind: 'customer', code: 'C-003', ar: 'نور', en: 'Noor Catering' }]);
});

// The amounts are measured against one invoice of 1150. In two parts, 650 + 500 fit while the 80
// between them is passed over; two different payers don't make a pair. A named customer's part has
// to reach a fifth, 230, so 300 counts and 90 doesn't. Five receipts are more than the four among
// which a match is trusted, and five from one payer make that payer a regular source of revenue.
test.each<[title: string, receipts: [text: string, amount: number][], named: string[]]>([
  ['the amount of the invoice', [['TRF FROM HAMAD RASHID', 1150]], ['RV-00001']],
  ['less the fee of the bank', [['TRF 771', 1135]], ['RV-00001']],
  [
    'in two parts',
    [
      ['TRF 771', 650],
      ['TRF 772', 80],
      ['TRF 773', 500],
    ],
    ['RV-00001, RV-00003'],
  ],
  [
    'parts from two people',
    [
      ['TRF FROM HAMAD RASHID', 650],
      ['TRF FROM SARA OMAR', 500],
    ],
    [],
  ],
  ['a part from the customer of the invoice', [['TRF FROM NOOR CATERING', 300]], ['RV-00001']],
  ['a small thing that the customer has bought', [['TRF FROM NOOR CATERING', 90]], []],
  ['somebody else', [['TRF FROM HAMAD RASHID', 900]], []],
  [
    'among many others',
    [
      ['A', 1150],
      ['B', 20],
      ['C', 30],
      ['D', 40],
      ['E', 50],
    ],
    [],
  ],
  [
    'who pays often',
    [
      ['TRF FROM RINAD', 1150],
      ['TRF FROM RINAD', 20],
      ['TRF FROM RINAD', 30],
      ['TRF FROM RINAD', 40],
      ['TRF FROM RINAD', 50],
    ],
    [],
  ],
  ['card payments', [['POS SETTLEMENT 12', 1150]], []],
])('receipts that were entered as revenue may have paid an invoice: %s', (_, receipts, named) => {
  issueSale(
    saveSale({ ct: 'noor', date: '2026-07-01', lines: [{ desc: 'x', qty: 1, price: 1000, disc: 0, tax: 'S', acc: '4101' }] }).id,
  );
  const lines = newLines(
    '1102',
    receipts.map(([desc, amt], at) => ({ date: '2026-07-09', desc, ref: `${at}`, amt })),
  );
  for (const line of lines) line.sug = { kind: 'revenue', acc: '4101', src: 'user', conf: 1 };
  addStatement(lines, { name: '' });
  for (const line of lines) bPost(line);
  const found = closeFindings('2026-07').filter(({ id }) => id.startsWith('rev-'));
  // The detail starts with the receipt numbers up to the slash, so this also checks that two parts
  // share one finding.
  expect(found.map(({ d }) => d.split(' / ')[0])).toEqual(named);
  // A finding belongs to the month of its receipts, so August stays empty.
  expect(closeFindings('2026-08').filter(({ id }) => id.startsWith('rev-'))).toEqual([]);
});

test.each([1000, 2100])('one or all of three invoices, %s in all, until the customer has paid in one sum', (amt) => {
  // Without tax the totals are 1000, 600 and 500: a receipt of 1000 fits the first invoice, one of
  // 2100 their sum.
  const invoices = [1000, 600, 500].map((price) =>
    issueSale(
      saveSale({ ct: 'noor', date: '2026-07-01', lines: [{ desc: 'x', qty: 1, price, disc: 0, tax: 'Z', acc: '4101' }] }).id,
    ),
  );
  const [line] = newLines('1102', [{ date: '2026-07-09', desc: 'TRF 771', ref: '', amt }]);
  addStatement([{ ...(line as BankLine), sug: { kind: 'revenue', acc: '4101', src: 'user', conf: 1 } }], { name: '' });
  bPost(S.bankLines[0] as BankLine);
  const named = () => closeFindings('2026-07').filter(({ id }) => id.startsWith('rev-')).length;
  expect(named()).toBe(1);
  // The receipt of 1600 equals no invoice, but it covers two of them whole, so 1000 and 600 both
  // count as paid. Only 500 stays open, and neither 1000 nor 2100 fits that.
  const alloc = invoices.slice(0, 2).map(({ id }, at) => ({ doc: id, amt: at ? 600 : 1000 }));
  postVoucher({ kind: 'rcpt', date: '2026-07-14', method: '1102', amount: 1600, ct: 'noor', alloc });
  expect(named()).toBe(0);
});

test('other revenue of the same amount is no payment of an invoice that was paid in instalments', () => {
  const { id: doc } = issueSale(
    saveSale({ ct: 'noor', date: '2026-07-01', lines: [{ desc: 'x', qty: 1, price: 1000, disc: 0, tax: 'Z', acc: '4101' }] }).id,
  );
  const [line] = newLines('1102', [{ date: '2026-07-09', desc: 'HALL RENTAL', ref: '', amt: 1000 }]);
  addStatement([{ ...(line as BankLine), sug: { kind: 'revenue', acc: '4101', src: 'user', conf: 1 } }], { name: '' });
  bPost(S.bankLines[0] as BankLine);
  const named = () => closeFindings('2026-07').filter(({ id }) => id.startsWith('rev-')).length;
  expect(named()).toBe(1);
  // Neither instalment equals the invoice; only their sum by invoice, 400 + 600 = 1000, shows that
  // it is settled.
  for (const amt of [400, 600])
    postVoucher({ kind: 'rcpt', date: '2026-07-14', method: '1102', amount: amt, ct: 'noor', alloc: [{ doc, amt }] });
  expect(named()).toBe(0);
});
