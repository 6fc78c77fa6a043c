/*
 * Checks, through the rendered tax cell, that a credited line keeps its invoice's rate after the
 * tax code's rate changes.
 */
import { expect, test } from 'vitest';
import { keep } from '../../kernel/atomic.ts';
import { issueSale, newCreditNoteFrom, saveSale } from '../../ledger/documents/sales.ts';
import { tax } from '../../ledger/taxes.ts';
import { openCompany } from '../../ledger/testing/testing.ts';
import { lineCell } from './line-columns.ts';

// The rate changes to 5 only after the invoice is issued, so the two cells differ: 15 and 5.
// Without credited lines, the default `line` would show 5 and fail.
test('a credit note names the tax rate of its invoice, new lines the present one', () => {
  openCompany();
  const line = { desc: 'x', qty: 1, price: 100, tax: 'S', acc: '4101' };
  const invoice = issueSale(saveSale({ ct: 'cust', date: '2026-07-01', lines: [line] }).id);
  keep(tax('S')).rate = 5;
  const [credited = line] = newCreditNoteFrom(invoice.id).lines;
  const shown = [credited, line].map((each) => /\((\d+)%\)\s*<\/option>/.exec(String(lineCell('sale', 0, 'tax', each)))?.[1]);
  expect(shown).toEqual(['15', '5']);
});
