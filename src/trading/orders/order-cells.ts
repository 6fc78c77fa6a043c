/*
 * Turns a stored order into the small pieces that its screens show: a status pill, captions by
 * kind, and links to the documents made from it. The links are looked up anew on each call, so a
 * document that is gone simply drops out.
 */
import { type Html, html } from '../../kernel/html.ts';
import { L, nm } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { bill, sale, stockDoc } from '../../ledger/lookups.ts';
import { pill } from '../../shell/cells.ts';
import { ORD, ORD_ST, type Order, ordState } from './orders.rules.ts';
import { order } from './orders.ts';

/** What the list and the view of orders share. */

type Stored = Readonly<Order>;

/**
 * The state depends on today's date as well as on the order, so it is worked out at display time.
 */
export function orderPill(stored: Stored): Html {
  const state = ORD_ST[ordState(stored, todayISO())];
  return pill(state.badge, nm(state));
}

export const partyCaption = ({ kind }: Pick<Order, 'kind'>): string =>
  ORD[kind].party === 'customer' ? L('العميل', 'Customer') : L('المورد', 'Supplier');

export const validCaption = ({ kind }: Pick<Order, 'kind'>): string =>
  kind === 'qt' ? L('صالح حتى', 'Valid until') : L('التسليم', 'Delivery');

interface Link {
  id: string;
  /** The action that opens the document. */
  action: string;
  no: string;
  /**
   * Shown instead of the number while that is empty; orders and stock documents have no such text.
   */
  draft: string;
}

/** The documents made from an order, as far as they still exist. */
export const madeFrom = ({ so, inv, grn, bill: billId }: Stored): Link[] =>
  [
    { document: order(so), action: 'ordview', draft: '' },
    { document: sale(inv), action: 'saleview', draft: L('مسودة فاتورة', 'draft invoice') },
    { document: stockDoc(grn), action: 'sdview', draft: '' },
    { document: bill(billId), action: 'billview', draft: L('مسودة', 'draft') },
  ].flatMap(({ document, ...link }) => (document ? [{ ...link, id: document.id, no: document.no }] : []));

export const linkName = ({ no, draft }: Link): Html | string => (no ? html`<span class="num">${no}</span>` : draft);
