import { atomic } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { approveBill, voidBill } from '../../ledger/documents/bills.ts';
import { can } from '../../tenancy/rights.ts';
import { allocateBilled, cancelLandedCosts } from './landed-costs.ts';

/**
 * Received goods cost what their bill charges: approving it allocates the difference, and cancelling it takes that back. Without the
 * right to post stock, the difference waits on the account for receipts without a bill.
 */
export function install(): void {
  approveBill.wrap(
    'prices',
    (earlier) => (id) =>
      atomic(() => {
        const bill = earlier(id);
        if (bill.grn && can('inv.post')) allocateBilled(bill);
        return bill;
      }),
  );
  voidBill.wrap(
    'prices',
    (earlier) => (id, date) =>
      atomic(() => {
        earlier(id, date);
        const allocated = S.landed.find(({ bill, status }) => bill === id && status === 'posted');
        if (allocated && can('inv.post')) cancelLandedCosts(allocated.id, date);
      }),
  );
}
