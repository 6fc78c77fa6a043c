import { expect, test } from 'vitest';
import { projectMap } from '../../ledger/balances/projects.ts';
import { issueSale, newCreditNoteFrom, saveSale } from '../../ledger/documents/sales.ts';
import { postStockDoc } from '../../ledger/stock/stock.ts';
import { openCompany, TODAY } from '../../ledger/testing/testing.ts';
import { returnOf } from './stock-editor.ts';

test('returned goods go back to the warehouse that delivered them, at the cost at which they left, and to its project', () => {
  openCompany();
  const goods = { wh: 'WH-02', date: TODAY, lines: [{ item: 'PIPE', qty: 2, cost: 4 }] };
  postStockDoc({ ...goods, kind: 'grn', ct: 'sup' });
  const { id: dn } = postStockDoc({ ...goods, kind: 'dn', ct: 'cust', proj: 'P1' });
  postStockDoc({ ...goods, kind: 'grn', ct: 'sup', lines: [{ item: 'PIPE', qty: 2, cost: 9 }] });
  const line = { item: 'PIPE', desc: 'Pipe', qty: 2, price: 50, tax: 'Z', acc: '4101' };
  const invoice = issueSale(saveSale({ ct: 'cust', date: TODAY, dn, lines: [line] }).id);
  const note = issueSale(saveSale({ ...newCreditNoteFrom(invoice.id), lines: [{ ...line, qty: 1 }] }).id);
  const returned = returnOf(note);
  expect(returned).toMatchObject({ wh: 'WH-02', lines: [{ item: 'PIPE', qty: 1, cost: 4 }] });
  postStockDoc({ ...goods, ...returned, kind: 'adj', lines: [{ item: 'PIPE', qty: 1, cost: 4 }] });
  expect(projectMap().get('P1')?.cost).toBe(4);
});
