import { linesOfReceipt } from '../../documents/bills/bill-editor.ts';
import { PARTY_LINKS } from '../../documents/party-change.ts';
import { WRITTEN } from '../../documents/places.ts';
import { linesOfDelivery } from '../../documents/sales/sale-editor.ts';
import { DOC, type EditedDocument } from '../../kernel/state.ts';
import { deleteBill, saveBill, voidBill } from '../../ledger/documents/bills.ts';
import { deleteSale, saveSale } from '../../ledger/documents/sales.ts';
import { bill, sale, stockDoc } from '../../ledger/lookups.ts';
import type { StockDoc } from '../../ledger/records.ts';
import { cancelStockDoc } from '../../ledger/stock/stock.ts';
import { guard } from '../../shell/guard.ts';
import { addToToast, merr } from '../../shell/messages.ts';
import { ACT } from '../../shell/registries.ts';
import { chargedAsOrdered, otherCharges, taxedAsOrdered } from './order-conversions.ts';
import { restOf } from './order-rest.ts';
import type { Order } from './orders.rules.ts';
import { checkFollower, type Document, linkOrder, order, reopenOrder, unlinkOrder } from './orders.ts';

/** Links an order to what the editors save that were opened from it. */

declare module '../../kernel/state.ts' {
  interface EditedDocument {
    /** The order from which the editor was opened, and the one to which a stored draft is linked. */
    fromOrder?: string;
    order?: string;
  }
}

/** Refuses to save when the order has been converted since the editor was opened. Afterwards, names what is left of the order. */
function checkedSave(action: string, follower: Document): void {
  ACT.wrap(action, 'orders', (earlier) => (button, event) => {
    const source = order(DOC?.fromOrder);
    try {
      if (source && source.ct === DOC?.ct) checkFollower(source, follower, DOC?.id);
    } catch (error) {
      merr(error);
      return undefined;
    }
    const done = earlier(button, event);
    // The editor stays open as long as something is refused.
    const rest = source && !button.isConnected && restOf(source.id, follower);
    if (rest) addToToast(rest);
    return done;
  });
}

/** The order from which the edited document was made, when it belongs to another party. Saving takes the link back. */
function foreignOrder({ id, fromOrder, order: linked, ct }: EditedDocument): string | undefined {
  const source = order(fromOrder ?? linked ?? order(id)?.from);
  return source && source.ct !== ct ? source.no : undefined;
}

/** The order of the edited invoice or bill, if it belongs to the party of a delivery or a goods receipt. */
function editedOrder({ ct }: Readonly<StockDoc>): Readonly<Order> | undefined {
  const source = order(DOC?.fromOrder ?? DOC?.order);
  return source?.ct === ct ? source : undefined;
}

/** A layer of an operation that deletes or cancels a document: the order from which it was made is open again. */
const reopening =
  (follower: Document, find: (id: string) => Readonly<{ order?: string }> | undefined) =>
  (earlier: (id: string, date?: string) => void) =>
  (id: string, date?: string): void => {
    const source = find(id)?.order;
    earlier(id, date);
    reopenOrder(source, follower, id);
  };

export function install(): void {
  PARTY_LINKS.add('orders', foreignOrder);
  saveSale.wrap('orders', (earlier) => (input) => {
    const draft = earlier(input);
    unlinkOrder(draft, 'sale');
    return draft;
  });
  saveBill.wrap('orders', (earlier) => (input) => {
    const draft = earlier(input);
    unlinkOrder(draft, 'bill');
    return draft;
  });
  linesOfReceipt.wrap('orders', (earlier) => (receipt) => {
    const [own, source] = [order(receipt.order), order(receipt.order) ?? editedOrder(receipt)];
    const lines = source ? taxedAsOrdered(earlier(receipt), source) : earlier(receipt);
    return own ? [...lines, ...otherCharges(own)] : lines;
  });
  linesOfDelivery.wrap('orders', (earlier) => (delivery, others) => {
    const source = editedOrder(delivery);
    return source ? chargedAsOrdered(earlier(delivery, others), source, others) : earlier(delivery, others);
  });
  deleteSale.wrap('orders', reopening('sale', sale));
  deleteBill.wrap('orders', reopening('bill', bill));
  voidBill.wrap('orders', reopening('bill', bill));
  cancelStockDoc.wrap('orders', reopening('stock', stockDoc));
  checkedSave('salesave', 'sale');
  checkedSave('sdsave', 'stock');
  checkedSave('billsave', 'bill');
  WRITTEN.add('orders', (kind, id) => {
    const source = DOC?.fromOrder;
    if (source && (kind === 'sale' || kind === 'stock' || kind === 'bill')) guard(() => linkOrder(source, kind, id));
  });
}
