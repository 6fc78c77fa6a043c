import { cjs } from '../../cloud/merging/hash.rules.ts';
import { type Books, joined, parted } from '../../ledger/books.ts';
import { addDays } from '../../ledger/dates.ts';
import { sum } from '../../ledger/money.ts';
import { COLLECTIONS } from '../../ledger/posting/collections.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import type { Bill, SaleLine, StockDoc } from '../../ledger/records.ts';
import { addBookRule } from '../../ledger/rules/book-rules.ts';
import { ACCOUNTS_IN, NAMED } from '../../ledger/rules/references.ts';
import { addUnique } from '../../ledger/rules/unique-keys.ts';

/** Quotations, sales orders and purchase orders. They post nothing; invoices, receipts and bills are made from them. */

export type OrderKind = 'qt' | 'so' | 'po';

export type OrderStatus =
  'draft' | 'sent' | 'accepted' | 'rejected' | 'ordered' | 'received' | 'invoiced' | 'billed' | 'closed' | 'cancelled';

export interface OrderLine extends Pick<SaleLine, 'desc' | 'qty' | 'price' | 'tax'> {
  item: string;
  disc: number;
  acc?: string;
  proj?: string;
}

export interface Order {
  id: string;
  no: string;
  kind: OrderKind;
  status: OrderStatus;
  at: string;
  by: string;
  /** The customer; of a purchase order the supplier. */
  ct: string;
  date: string;
  /** A quotation is valid until then; an order is expected to be delivered then. */
  valid: string;
  proj: string;
  /** The reference of the customer or supplier. */
  ref: string;
  notes: string;
  /** The receiving warehouse of a purchase order. */
  wh?: string;
  lines: OrderLine[];
  /** The quotation from which a sales order was made, and the sales order made from a quotation. */
  from?: string;
  so?: string;
  /** The invoice, the goods receipt and the bill made from it. */
  inv?: string;
  grn?: string;
  bill?: string;
}

declare module '../../kernel/state.ts' {
  interface CompanyData {
    orders: Order[];
  }
}

declare module '../../ledger/records.ts' {
  interface Sale {
    /** The quotation or sales order that it invoices. */
    order?: string;
  }
  interface StockDoc {
    /** The purchase order of a goods receipt. */
    order?: string;
  }
  interface Bill {
    /** The purchase order that it bills. */
    order?: string;
  }
  interface CompanySettings {
    /** Days for which a new quotation is valid, and its terms. */
    qtDays?: number;
    qtTerms?: string;
  }
}

/** Whether only the goods receipt of a purchase order has changed, and its state with it. */
function followsReceipt(before: Order | undefined, after: Order | undefined, _: Books, books: Books): boolean {
  const { grn } = after?.grn ? after : (before ?? {});
  const withoutReceipt = (order: Order | undefined): string => cjs({ ...order, grn: '', status: '' });
  if (!after || withoutReceipt(before) !== withoutReceipt(after)) return false;
  const receipt = books.find('stockDocs', grn ?? '');
  return receipt?.order === after.id && (after.grn ? after.status === 'received' : receipt.status === 'cancelled');
}

COLLECTIONS.push({
  name: 'orders',
  key: 'id',
  numbered: 'no',
  counters: ['qt', 'so', 'po'],
  modules: (kind) => [kind === 'po' ? 'purch' : 'sales'],
  follows: followsReceipt,
  unposted: true,
});
NAMED.contacts.push(['orders', 'ct']);
NAMED.items.push(['orders', 'lines.item']);
NAMED.projects.push(['orders', 'proj'], ['orders', 'lines.proj']);
NAMED.warehouses.push(['orders', 'wh']);
ACCOUNTS_IN.push(['orders', 'lines.acc']);

interface OrderKindInfo {
  ar: string;
  en: string;
  plural: readonly [ar: string, en: string];
  party: 'customer' | 'supplier';
  /** The kind of its lines. */
  lk: 'sale' | 'po';
  prefix: string;
  route: string;
  module: 'sales' | 'purch';
}

export const ORD: Readonly<Record<OrderKind, OrderKindInfo>> = {
  qt: {
    ar: 'عرض سعر',
    en: 'Quotation',
    plural: ['عروض الأسعار', 'Quotations'],
    party: 'customer',
    lk: 'sale',
    prefix: 'QT-',
    route: 'quotes',
    module: 'sales',
  },
  so: {
    ar: 'أمر بيع',
    en: 'Sales order',
    plural: ['أوامر البيع', 'Sales orders'],
    party: 'customer',
    lk: 'sale',
    prefix: 'SO-',
    route: 'sorders',
    module: 'sales',
  },
  po: {
    ar: 'أمر شراء',
    en: 'Purchase order',
    plural: ['أوامر الشراء', 'Purchase orders'],
    party: 'supplier',
    lk: 'po',
    prefix: 'PO-',
    route: 'porders',
    module: 'purch',
  },
};

type OrderState = OrderStatus | 'expired';

/** The states with their names and badges. */
export const ORD_ST: Readonly<Record<OrderState, { ar: string; en: string; badge: string }>> = {
  draft: { ar: 'مسودة', en: 'Draft', badge: 'draft' },
  sent: { ar: 'مُرسل', en: 'Sent', badge: 'open' },
  accepted: { ar: 'مقبول', en: 'Accepted', badge: 'approved' },
  rejected: { ar: 'مرفوض', en: 'Rejected', badge: 'void' },
  ordered: { ar: 'تحوّل لأمر بيع', en: 'Ordered', badge: 'approved' },
  received: { ar: 'تم الاستلام', en: 'Received', badge: 'partial' },
  invoiced: { ar: 'مُفوتر', en: 'Invoiced', badge: 'paid' },
  billed: { ar: 'مُفوتر', en: 'Billed', badge: 'paid' },
  closed: { ar: 'مغلق', en: 'Closed', badge: 'closed' },
  cancelled: { ar: 'ملغى', en: 'Cancelled', badge: 'cancelled' },
  expired: { ar: 'منتهي الصلاحية', en: 'Expired', badge: 'overdue' },
};

type Stored = Readonly<Order>;

const isPending = ({ status }: Stored): boolean => status === 'draft' || status === 'sent';

/** The state to show. Quotations expire; what can be done with them stays the same. */
export const ordState = (order: Stored, today: string): OrderState =>
  order.kind === 'qt' && isPending(order) && order.valid && order.valid < today ? 'expired' : order.status;

const OVER: readonly OrderStatus[] = ['invoiced', 'billed', 'closed', 'cancelled', 'rejected', 'ordered'];
export const isOpenOrder = ({ status }: Stored): boolean => !OVER.includes(status);

export const isEditable = isPending;

/** What can be made from an order: a sales order, an invoice, a goods receipt or a bill. */
export type Follower = 'order' | 'sale' | 'stock' | 'bill';

/** Whether the state of an order lets the user make this from it. */
export function canBecome(order: Stored, follower: Follower): boolean {
  const { kind, status } = order;
  const isUndecided = isPending(order) || status === 'accepted';
  if (follower === 'order') return kind === 'qt' && isUndecided;
  if (follower === 'sale') return kind !== 'po' && isUndecided;
  if (follower === 'stock') return kind === 'po' && isPending(order) && order.lines.some((line) => line.item);
  return kind === 'po' && (isPending(order) || status === 'received');
}

/** Whether the user may set this status by hand. */
export function canMoveTo(order: Stored, status: OrderStatus): boolean {
  const { kind } = order;
  if (status === 'cancelled') return isPending(order);
  if (status === 'sent') return kind !== 'so' && order.status === 'draft';
  if (status === 'accepted' || status === 'rejected') return kind === 'qt' && isPending(order);
  if (status === 'closed') return (kind === 'so' && isOpenOrder(order)) || (kind === 'po' && order.status === 'received');
  return false;
}

const TWICE: Readonly<Record<string, readonly [ar: string, en: string]>> = {
  sale: ['حُوّل المستند من قبل: ', 'Already converted: '],
  stock: ['استُلمت بضاعة أمر الشراء من قبل: ', 'The goods of this purchase order were already received: '],
  bill: ['فُوتر أمر الشراء من قبل: ', 'This purchase order was already billed: '],
};

/** Whether a goods receipt was cancelled or a bill voided: its order is open again. */
export const isTakenBack = ({ status }: { status: string }): boolean => status === 'cancelled' || status === 'void';

const orderOf = (document: Readonly<StockDoc | Bill>, follower: Follower): string[] =>
  document.order && !isTakenBack(document) ? [joined(document.order, follower)] : [];

/** One document of a kind is made from each order. Two people at once must not invoice, receive or bill the same one. */
addUnique(
  'order made twice',
  {
    orders: ({ from }) => (from ? [joined(from, 'sale')] : []),
    sales: ({ order }) => (order ? [joined(order, 'sale')] : []),
    stockDocs: (receipt) => orderOf(receipt, 'stock'),
    bills: (bill) => orderOf(bill, 'bill'),
  },
  (key, books) => {
    const [id = '', follower = ''] = parted(key);
    const no = books.find('orders', id)?.no ?? '';
    const [ar, en] = TWICE[follower] ?? ['', ''];
    return { ar: ar + no, en: en + no };
  },
);

const MADE = ['sales', 'stockDocs', 'bills', 'orders'] as const;

/** What is made from an order belongs to its customer or supplier. */
addBookRule('order of another party', {
  touches: (list) => (MADE.some((made) => made === list) ? ({ id }) => [joined(list, String(id))] : undefined),
  check(key, books) {
    const [list, id = ''] = parted(key) as [(typeof MADE)[number], string];
    const made: { ct?: string; order?: string; from?: string } | undefined = books.find(list, id);
    const source = books.find('orders', made?.order ?? made?.from ?? '');
    if (!source || source.ct === made?.ct) return undefined;
    return { ar: `المستند ${source.no} يخص طرفاً آخر`, en: `${source.no} belongs to another party` };
  },
});

export const orderTotal = (order: Pick<Order, 'lines'>): number => docTotals(order).total;

export interface OrderFigures {
  /** The open orders: their value and number. */
  value: number;
  open: number;
  /** Share of the decided quotations that were won; none while nothing is decided. */
  winRate?: number;
  /** Quotations that expire within seven days. */
  expiring: number;
  /** Orders in draft or sent. */
  pending: number;
  /** Purchase orders that are received and not billed. */
  received: number;
}

/** The key figures over all orders of one kind. */
export function orderFigures(orders: readonly Stored[], today: string): OrderFigures {
  const open = orders.filter(isOpenOrder);
  const won = orders.filter(({ status }) => ['accepted', 'ordered', 'invoiced'].includes(status)).length;
  const lost = orders.filter((order) => ['rejected', 'expired'].includes(ordState(order, today))).length;
  const soon = addDays(today, 7);
  return {
    value: sum(open, orderTotal),
    open: open.length,
    ...(won + lost > 0 && { winRate: won / (won + lost) }),
    expiring: orders.filter((order) => isPending(order) && order.valid >= today && order.valid <= soon).length,
    pending: orders.filter(isPending).length,
    received: orders.filter(({ status }) => status === 'received').length,
  };
}
