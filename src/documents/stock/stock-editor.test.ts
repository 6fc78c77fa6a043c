/*
 * Checks what the stock editor proposes when goods come back from a customer or a supplier's bill
 * has been received only in part. Both tests post real documents into a fresh company, hand the
 * resulting note or bill to the seed function, and compare the proposed lines.
 */
import { expect, test } from 'vitest';
import { projectMap } from '../../ledger/balances/projects.ts';
import { approveBill, saveBill } from '../../ledger/documents/bills.ts';
import { issueSale, newCreditNoteFrom, saveSale } from '../../ledger/documents/sales.ts';
import { postStockDoc } from '../../ledger/stock/stock.ts';
import { linesIn, openCompany, TODAY } from '../../ledger/testing/testing.ts';
import { receiptOfBill, returnOf } from './stock-editor.ts';

test('returned goods go back to the warehouse that delivered them, at the cost at which they left, and to its project', () => {
  openCompany();
  const goods = { wh: 'WH-02', date: TODAY, lines: [{ item: 'PIPE', qty: 2, cost: 4 }] };
  postStockDoc({ ...goods, kind: 'grn', ct: 'sup' });
  const { id: dn } = postStockDoc({ ...goods, kind: 'dn', ct: 'cust', proj: 'P1' });
  // This dearer receipt raises the present cost to 9, so a proposed cost of 4 can only have been
  // taken from the delivery.
  postStockDoc({ ...goods, kind: 'grn', ct: 'sup', lines: [{ item: 'PIPE', qty: 2, cost: 9 }] });
  const line = { item: 'PIPE', desc: 'Pipe', qty: 2, price: 50, tax: 'Z', acc: '4101' };
  const invoice = issueSale(saveSale({ ct: 'cust', date: TODAY, dn, lines: [line] }).id);
  const note = issueSale(saveSale({ ...newCreditNoteFrom(invoice.id), lines: [{ ...line, qty: 1 }] }).id);
  const returned = returnOf(note);
  expect(returned).toMatchObject({ wh: 'WH-02', lines: [{ item: 'PIPE', qty: 1, cost: 4 }] });
  // The spread of the proposal comes after the goods, so its warehouse, date and project win. The
  // delivery charged P1 with 2 × 4 = 8, and one unit coming back takes off 4.
  postStockDoc({ ...goods, ...returned, kind: 'adj', lines: [{ item: 'PIPE', qty: 1, cost: 4 }] });
  expect(projectMap().get('P1')?.cost).toBe(4);
});

// Billed and received units may differ, so value decides: 6000 received at 0.7 is 4200, which is 6
// of the 10 tons at 700 and leaves 4. A single sum keeps quantity 1 and shrinks its cost instead,
// 7000 − 4200 = 2800.
test.each<[what: string, billed: string, qty: number, cost: number, rest: string]>([
  ['a line without an item', 'Cement 1000 × 7', 600, 7, '400 × 7'],
  ['one billed in tons', 'Cement 10 × 700', 6000, 0.7, '4 × 700'],
  ['one with a rounded cost', 'Cement 1000 × 0.33333', 7, 0.3333, '993 × 0.3333'],
  ['one sum', 'Goods 1 × 7000', 600, 7, '1 × 2800'],
  ['one beside an item', 'Bolt 9 × 10, Cement 1000 × 7', 600, 7, '9 × 10, 400 × 7'],
  ['two, known by their cost', 'Sand 500 × 3, Cement 1000 × 7', 600, 7, '500 × 3, 400 × 7'],
])('what is left of a bill is proposed for its next receipt: %s', (_, billed, qty, cost, rest) => {
  openCompany();
  const lines = linesIn(billed).map((line) => ({ ...line, tax: 'S', acc: '1108' }));
  const bill = approveBill(saveBill({ ct: 'sup', date: TODAY, lines }).id);
  // No bill in the table names PIPE, so the receipt has to be matched to a line through its cost
  // or value.
  postStockDoc({ kind: 'grn', date: TODAY, wh: 'WH-01', ct: 'sup', billed: bill.id, lines: [{ item: 'PIPE', qty, cost }] });
  const { lines: left = [] } = receiptOfBill(bill);
  expect(left.map((line) => `${line.qty} × ${line.cost}`).join(', ')).toBe(rest);
});
