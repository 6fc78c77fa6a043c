/*
 * Checks which refunds from suppliers the month-end findings still name as lacking a credit note.
 * Most tests enter refunds by hand on the supplier's account, beside bills, payments and opening
 * balances; another enters them as bank receipts on revenue or a cost. All read the result through
 * closeFindings, so the other checks run as well and their findings are filtered out. The last
 * test follows the advice for goods step by step until the accounts are back at zero.
 */
import { beforeEach, expect, test } from 'vitest';
import { keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { withoutMarks } from '../../kernel/texts.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { approveBill, saveBill } from '../../ledger/documents/bills.ts';
import { postVoucher } from '../../ledger/documents/vouchers.ts';
import { role } from '../../ledger/lookups.ts';
import { postEntry, reverseEntry } from '../../ledger/posting/posting.ts';
import type { LineInput } from '../../ledger/records.ts';
import { postStockDoc } from '../../ledger/stock/stock.ts';
import { openCompany } from '../../ledger/testing/testing.ts';
import { closeFindings } from './close-checks.ts';

beforeEach(() => openCompany());

const enter = (date: string, ...lines: LineInput[]) => postEntry({ date, lines });
/**
 * A positive amount is owed to the supplier, a negative one becomes a debit.
 */
const supplier = (cr: number): LineInput => ({ acc: role('ap'), ct: 'sup', ...(cr > 0 ? { cr } : { dr: -cr }) });
const refund = (amount = 300, date = '2026-06-20') => enter(date, { acc: '1102', dr: amount }, supplier(amount));
const credit = (amount = 300, date = '2026-07-02') => enter(date, supplier(-amount), { acc: '5202', cr: amount });
const pay = (amount: number) => postVoucher({ kind: 'pay', ct: 'sup', date: '2026-06-10', method: '1102', amount });
const bill = (tax = 'O') =>
  approveBill(saveBill({ ct: 'sup', date: '2026-06-05', lines: [{ desc: 'Repair', qty: 1, price: 1000, tax, acc: '5202' }] }).id);
/** The balance of an earlier system, which has no bills. */
const opening = (amount: number) =>
  Object.assign(enter('2026-05-31', { acc: '3101', dr: amount }, supplier(amount)), { opening: true });

/**
 * Cuts each text after its first amount, which leaves the entry numbers and what is still open,
 * without the advice.
 */
const named = (month = '2026-06'): string[] =>
  closeFindings(month).flatMap(({ id, d }) => (id.startsWith('refund') ? (withoutMarks(d).match(/.*? SAR/)?.[0] ?? '') : []));

test('a refund is named from its month on, until its credit note is entered, whenever that is', () => {
  refund();
  expect(['2026-05', '2026-06', '2026-07'].map(named)).toEqual([[], ['JV-00001 · 300.00 SAR'], ['JV-00001 · 300.00 SAR']]);
  // Dated in July, yet it lowers the finding for June, because credit notes count whatever their
  // date: 300 less 260 leaves 40.
  credit(260);
  expect(named()).toEqual(['JV-00001 · 40.00 SAR']);
  credit(40);
  expect(named()).toEqual([]);
});

test('of several refunds, those that still lack a credit note', () => {
  refund(200, '2026-06-02');
  credit(200, '2026-06-03');
  refund();
  // Refunds of 500 less 200 credited leave 300. The later refund covers that alone, so the earlier
  // one is dropped.
  expect(named()).toEqual(['JV-00003 · 300.00 SAR']);
});

// A refund is named only if what is owed on account, with or without the opening balance, is above
// zero and no more than the refunds less their credit notes. With 5,000 opening and a refund of
// 300, 5,300 is too much, but 300 without the opening balance fits. With 900 of purchases without
// a bill, 300 paid and 300 refunded, 900 is owed and neither amount fits.
test.each<[what: string, enter: () => unknown, expected: string[]]>([
  ['beside an unpaid bill', () => [bill(), refund()], ['300.00']],
  ['of what was paid above the bill', () => [bill(), pay(1300), refund()], []],
  ['of an advance', () => [pay(300), refund()], []],
  ['that was cancelled', () => reverseEntry(refund().id), []],
  ['beside an opening balance', () => [opening(5000), refund()], ['300.00']],
  ['beside an opening balance that was paid', () => [opening(5000), pay(5000), refund()], ['300.00']],
  ['beside an opening balance, with its credit note', () => [opening(5000), refund(), credit()], []],
  ['beside a small opening balance, with its credit note', () => [opening(200), refund(), credit()], []],
  ['of what was paid above the bill, beside an opening balance', () => [opening(5000), bill(), pay(1300), refund()], []],
  [
    'beside purchases without a bill, for which more is owed',
    () => [enter('2026-06-08', { acc: '5202', dr: 900 }, supplier(900)), pay(300), refund()],
    [],
  ],
  [
    'in opening balances that were entered by hand',
    () => enter('2026-06-01', { acc: '1102', dr: 900 }, supplier(300), { acc: '3101', cr: 600 }),
    [],
  ],
])('a refund %s', (_, run, expected) => {
  run();
  expect(named().map((text) => text.match(/[\d.,]+(?= SAR)/)?.[0])).toEqual(expected);
});

type Received = [text: string, amount: number, account?: string][];

// These receipts have no contact, so the supplier is found by the name in the bank text. The bill
// is 1,000 before VAT: 300 may be a part of it, 1,300 can't. On 5202, the account of the bill, a
// refund already lowers the right cost, so only the VAT can be missing.
test.each<[what: string, received: Received, move: number, expected: string[], tax?: string]>([
  ['revenue', [['TRF SUPPLIER', 300]], 0, ['300.00']],
  ['less cost, with its VAT', [['TRF SUPPLIER', 300, '5202']], 0, ['300.00'], 'S'],
  ['less cost, of a bill without VAT', [['TRF SUPPLIER', 300, '5202']], 0, []],
  ['less of another cost, as with goods in stock', [['TRF SUPPLIER', 300, '5104']], 0, ['300.00']],
  ['revenue, and its credit note since', [['TRF SUPPLIER', 300]], 300, []],
  ['revenue, while a customer of that name is meant', [['TRF CUSTOMER', 300]], 0, []],
  ['revenue, and is more than was billed, as from a delivery service', [['TRF SUPPLIER', 1300]], 0, []],
  [
    'revenue, and comes again and again',
    [
      ['TRF SUPPLIER', 300],
      ['TRF SUPPLIER', 310],
    ],
    0,
    [],
  ],
])('what a supplier has paid is entered as %s', (_, received, move, expected, tax) => {
  bill(tax);
  for (const [at, [desc, amt, counterAcc = '4101']] of received.entries()) {
    const id = `line${at}`;
    // The voucher below points to this line by its id; without it, there would be no text to find
    // the supplier in.
    S.bankLines.push({ id, st: '', acc: '1102', status: 'done', h: id, sug: null, date: '2026-06-20', desc, ref: '', amt });
    postVoucher({ kind: 'rcpt', date: '2026-06-20', method: '1102', amount: amt, counterAcc, bankLine: id });
  }
  // It counts as the credit note because it debits the receipt's account with the same amount, on
  // the same day or later.
  if (move) enter('2026-06-30', { acc: '4101', dr: move }, { acc: '5202', cr: move });
  expect(named().map((text) => text.match(/[\d.,]+(?= SAR)/)?.[0])).toEqual(expected);
});

test('goods that were refunded because they never came are put right as the finding says, in the first open month', () => {
  const lines = [{ desc: 'Pipe', item: 'PIPE', qty: 10, price: 100, tax: 'S', acc: role('inventory') }];
  const billed = approveBill(saveBill({ ct: 'sup', date: '2026-06-05', lines }).id).id;
  postVoucher({ kind: 'pay', ct: 'sup', date: '2026-06-10', method: '1102', amount: 1150, alloc: [{ doc: billed, amt: 1150 }] });
  refund(1150);
  // The refund is of 20 June, so with June locked the advice moves to 1 July.
  keep(S.settings).lockDate = '2026-06-30';
  expect(closeFindings('2026-06').find(({ id }) => id.startsWith('refund'))?.d).toContain('dated 2026-07-01: debit 2101');

  const date = '2026-07-01';
  const goods = (qty: number) => ({ date, wh: 'WH-01', memo: '', lines: [{ item: 'PIPE', qty, cost: 100 }] });
  // The receipt comes first, so that the adjustment has ten pipes to take out. That puts 1,000 on
  // the adjustment account, which the credit note clears, along with 150 of VAT and the 1,150 owed
  // to the supplier.
  postStockDoc({ ...goods(10), kind: 'grn', ct: 'sup', billed });
  postStockDoc({ ...goods(-10), kind: 'adj', adjAcc: role('inv_adj') });
  enter(date, supplier(-1150), { acc: role('inv_adj'), cr: 1000 }, { acc: role('vat_in'), cr: 150 });
  expect(['2026-06', '2026-07'].map(named)).toEqual([[], []]);
  expect(['ap', 'inventory', 'inv_adj', 'vat_in'].map((name) => bal(role(name)))).toEqual([0, 0, 0, 0]);
});
