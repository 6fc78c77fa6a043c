import { same } from '../../cloud/merging/hash.rules.ts';
import type { Lost } from '../../cloud/merging/replica.rules.ts';
import { closeLost, repeatWith } from '../../cloud/sync/lost-work.ts';
import { atomic } from '../../kernel/atomic.ts';
import { approveBill, saveBill } from '../../ledger/documents/bills.ts';
import { bill } from '../../ledger/lookups.ts';
import type { Bill, StockDoc } from '../../ledger/records.ts';
import { postStockDoc } from '../../ledger/stock/stock.ts';
import type { Order } from './orders.rules.ts';
import { linkOrder, order } from './orders.ts';

/**
 * When one person receives the goods of a purchase order while another enters its bill, the later document is posted again,
 * as it would have been after the first one: the bill for that receipt, or the receipt of the billed goods.
 */

function billAgain({ id: _id, no: _no, je: _je, order: source = '', status, ...entered }: Bill, grn: string): Bill {
  const draft = saveBill({ ...entered, grn });
  linkOrder(source, 'bill', draft.id);
  return status === 'approved' ? approveBill(draft.id) : draft;
}

function receiveAgain({ id: _id, no: _no, je: _je, order: _order, ...received }: StockDoc, billed: string): StockDoc {
  return postStockDoc({ ...received, billed });
}

export function followAgain({ changeset: { records } }: Lost): Bill | StockDoc | undefined {
  const earlier = records.find(({ list }) => list === 'orders')?.before as Order | undefined;
  const present = order(earlier?.id);
  const made = records.filter(({ list, before }) => !before && (list === 'bills' || list === 'stockDocs'));
  const [{ list = '', after } = {}] = made;
  // Bills of assets register them as well.
  const isAlone = made.length === 1 && records.every((change) => change.list !== 'assets');
  if (!earlier || !present || !isAlone || !same(earlier.lines, present.lines)) return undefined;

  const { grn, bill: billed } = present;
  if (list === 'bills' && grn && !billed && !earlier.grn) return atomic(() => billAgain(after as unknown as Bill, grn));
  if (list === 'stockDocs' && billed && !grn && bill(billed)?.status === 'approved')
    return atomic(() => receiveAgain(after as unknown as StockDoc, billed));
  return undefined;
}

export function install(): void {
  repeatWith('purchase orders', (lost) => {
    const made = followAgain(lost);
    // The document has another id now.
    if (made) closeLost([lost]);
    return made;
  });
}
