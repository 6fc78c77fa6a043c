/*
 * Checks that credit notes clear an invoice to the cent although each line is rounded by itself.
 * The helpers issue an invoice in newly opened books, credit a changed copy of the proposed note
 * and record payments; the tests then compare totals, balances and the check of the books.
 */
import { expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { bal } from '../balances/balances.ts';
import { role } from '../lookups.ts';
import { docTotals } from '../posting/lines.ts';
import type { Sale, SaleLine } from '../records.ts';
import { checkBooks } from '../rules/check-books.ts';
import { openCompany, refusal } from '../testing/testing.ts';
import { issueSale, newCreditNoteFrom, saleBalance, saveSale } from './sales.ts';
import { postVoucher } from './vouchers.ts';

const date = '2026-07-01';
/**
 * Each given line is laid over two chairs at 100.10, which come to 230.23 with VAT.
 */
const invoiceOf = (...lines: Partial<SaleLine>[]): Sale => {
  openCompany();
  const chair = { desc: 'Chair', qty: 2, price: 100.1, tax: 'S', acc: '4101' };
  return issueSale(saveSale({ ct: 'cust', date, lines: lines.map((line) => ({ ...chair, ...line })) }).id);
};
/** Credits a part of what is proposed. */
const credit = ({ id }: Sale, change: Partial<SaleLine> = {}): Sale => {
  const { lines, ...note } = newCreditNoteFrom(id);
  return issueSale(saveSale({ ...note, lines: lines.map((line) => ({ ...line, ...change })) }).id);
};
/**
 * The whole amount is allocated to the invoice, so nothing stays on account.
 */
const pay = ({ id }: Sale, amount: number) =>
  postVoucher({ kind: 'rcpt', ct: 'cust', date, method: '1102', amount, alloc: [{ doc: id, amt: amount }] });
const totals = (notes: Sale[]): number[] => notes.map((note) => docTotals(note).total);

test('what is left of an invoice is credited to the cent', () => {
  const invoice = invoiceOf({}, { desc: 'Table', qty: 3, price: 33.335, disc: 12.5 });
  const notes = [credit(invoice, { qty: 1 })];
  const proposed = newCreditNoteFrom(invoice.id);
  expect(proposed.lines.map(({ qty, price }) => [qty, price])).toEqual([
    [1, 100.1],
    [2, 33.335],
  ]);
  expect(docTotals(proposed).total).toBe(saleBalance(invoice));
  // A part of a price is credited like a part of a quantity.
  notes.push(credit(invoice, { qty: 1, price: 11.115 }), credit(invoice));
  // Sales and VAT must return to zero along with the balance.
  expect([saleBalance(invoice), bal('4101'), bal(role('vat_out')), checkBooks(S)]).toEqual([0, 0, 0, []]);
  expect(totals(notes).reduce((total, amount) => total + amount)).toBeCloseTo(docTotals(invoice).total, 6);
});

test('the first credit note is rounded like its invoice, also where it does not name the lines', () => {
  const invoice = invoiceOf({ price: 373.8, qty: 2.5 }, { price: 593.98, qty: 2.5, disc: 5 }, { price: 769.77, disc: 5 });
  credit(invoice, { of: undefined });
  expect([saleBalance(invoice), bal('4101'), bal(role('vat_out'))]).toEqual([0, 0, 0]);
});

test.each([
  ['a cent less than the note has', 100.1, 115.12, 115.11],
  ['a cent more than the note has', 100.03, 115.03, 115.04],
])('who has paid for the chair that he keeps leaves %s', (_, price, paid, credited) => {
  // Two chairs at 100.10 cost 230.23. After 115.12 is paid, 115.11 is open, while one chair comes
  // to 115.12. The VAT gives way by a cent and the net stays at the price.
  const invoice = invoiceOf({ price });
  pay(invoice, paid);
  const note = credit(invoice, { qty: 1 });
  expect([totals([note]), docTotals(note).net, saleBalance(invoice)]).toEqual([[credited], price, 0]);
  expect(checkBooks(S)).toEqual([]);
});

test('more than cents is no rounding', () => {
  // The note of 115.12 is 9 cents above the open 115.03, and one line may move by 5 at most.
  const invoice = invoiceOf({});
  pay(invoice, 115.2);
  expect(refusal(() => credit(invoice, { qty: 1 }))).toMatch('Credit note exceeds the invoice balance (115.03)');
});

test('notes of earlier releases count, and the cents that they have left can be credited', () => {
  const invoice = invoiceOf({ price: 100.03 });
  const earlier = (): void => {
    // Without `cents` each note is back at 115.03, so two of them leave 0.01 of 230.07.
    for (const line of credit(invoice, { qty: 1 }).lines) for (const name of ['of', 'cents'] as const) delete line[name];
  };
  earlier();
  expect(newCreditNoteFrom(invoice.id).lines.map(({ qty }) => qty)).toEqual([1]);
  earlier();
  expect(saleBalance(invoice)).toBe(0.01);
  // No quantity is left, so the note consists of a single rounding line for the cent.
  expect([totals([credit(invoice)]), saleBalance(invoice)]).toEqual([[0.01], 0]);
});
