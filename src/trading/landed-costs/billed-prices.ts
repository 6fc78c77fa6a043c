import { VIEW_PANELS } from '../../documents/places.ts';
import { atomic } from '../../kernel/atomic.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { approveBill, voidBill } from '../../ledger/documents/bills.ts';
import { bill, openBooks } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import type { Bill } from '../../ledger/records.ts';
import { M } from '../../shell/cells.ts';
import { REQUEST_NOTES } from '../../tenancy/approvals/approvals-screen.ts';
import { can } from '../../tenancy/rights.ts';
import { billedDifferences } from './landed-costs.rules.ts';
import { allocateBilled, cancelLandedCosts } from './landed-costs.ts';

const differenceOf = (id: string) => S.landed.find(({ bill, status }) => bill === id && status === 'posted');

/** Says by how much a bill has lowered the cost of its goods, or will when it is approved. */
function loweredNote(document: Readonly<Bill> | undefined): Html | undefined {
  if (!document?.grn) return undefined;
  const isDraft = document.status === 'draft';
  const lowered = -(isDraft
    ? sum([...billedDifferences(document, openBooks).values()])
    : (differenceOf(document.id)?.total ?? 0));
  if (lowered <= 0) return undefined;
  return html`
    <p class="${isDraft ? 'warn' : 'note'}">
      ${L('السعر في هذه الفاتورة يخفض تكلفة بضاعتها المستلمة بمبلغ', 'The price on this bill lowers the cost of its received goods by')} ${M(lowered)}
    </p>
  `;
}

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
        const allocated = differenceOf(id);
        if (allocated && can('inv.post')) cancelLandedCosts(allocated.id, date);
      }),
  );
  VIEW_PANELS.add('prices', (kind, record) => (kind === 'bill' ? loweredNote(record) : undefined));
  REQUEST_NOTES.add('prices', ({ type, ref }) => (type === 'bill' ? loweredNote(bill(ref ?? '')) : undefined));
}
