/*
 * Checks the order of steps in issueDraft: an invoice that the ledger refuses fails with the
 * ledger's own message, while one that can be issued comes back with a pending request.
 */
import { expect, test } from 'vitest';
import { saveSale } from '../../ledger/documents/sales.ts';
import type { Sale } from '../../ledger/records.ts';
import { postStockDoc } from '../../ledger/stock/stock.ts';
import { as, newUser, openCompany, refusal, TODAY } from '../../ledger/testing/testing.ts';
import { defaultRoles } from '../../tenancy/roles.rules.ts';
import { issueDraft } from './sale-editor.ts';

test('what could not be issued is refused before an approver is asked', () => {
  openCompany((d) => Object.assign(d, { roles: defaultRoles(), approvalRules: [], requests: [], users: [newUser('sales')] }));
  const move = (kind: 'grn' | 'dn', qty: number): string =>
    postStockDoc({ kind, date: TODAY, wh: 'WH-01', ct: 'cust', lines: [{ item: 'PIPE', qty, cost: 9 }] }).id;
  // The 12 received cover both deliveries of 6.
  move('grn', 12);
  const deliveries = [move('dn', 6), move('dn', 6)];
  const invoice = (qty: number): Sale => {
    const lines = deliveries.map((from) => ({ item: 'PIPE', desc: 'Pipe', qty, price: 30, tax: 'Z', acc: '', from }));
    return saveSale({ ct: 'cust', date: TODAY, lines });
  };
  as('sales');
  // Two lines of 5 would leave 1 of each delivery uninvoiced, so two deliveries are billed in
  // part. Lines of 6 bill both in full.
  const short = invoice(5);
  expect(refusal(() => issueDraft(short))).toContain('An invoice can take a part of one delivery only');
  expect(issueDraft(invoice(6))).toMatchObject({ pendingRequest: { status: 'pending' } });
});
