import { addSum, type Books, type ListName } from '../../ledger/books.ts';
import { curDP, halfUnit, r2, SAME_QTY } from '../../ledger/money.ts';
import { UNGATED } from '../../ledger/posting/collections.ts';
import { consumerPrice, docTotals, pricedWithVat } from '../../ledger/posting/lines.ts';
import type { DocTotals, Sale, SaleLine, StockDoc, Voucher } from '../../ledger/records.ts';

/** The point of sale: what a cart comes to and how it is paid. */

export type PayMode = 'cash' | 'card' | 'split';

export interface CartLine extends Pick<SaleLine, 'desc' | 'qty' | 'price' | 'tax' | 'acc' | 'withVat'> {
  item: string;
  disc: number;
  /** Which units are sold of an item with serial numbers. */
  sns?: string[];
}

/** How a sale at the till was paid. */
export interface PosPayment {
  /** The parts of the total paid in cash and by card. */
  cash: number;
  card: number;
  /** The cash handed over, and what was given back. */
  recv: number;
  change: number;
  /** The cashier's username. */
  by: string;
}

export interface PosSettings {
  /** The selling warehouse; empty: the first active one. */
  wh: string;
  /** The accounts that receive cash and card payments; empty: those of the system. */
  cash: string;
  card: string;
  /** Width of the receipt paper in millimetres. */
  width: number;
  /** Sells more than is in stock. The rest is delivered when it comes in. */
  neg: boolean;
  footer: string;
}

export const POS_DEFAULTS: Readonly<PosSettings> = { wh: '', cash: '', card: '', width: 80, neg: false, footer: '' };

declare module '../../ledger/records.ts' {
  interface Sale {
    /** Sold at the till. */
    pos?: boolean;
    posPay?: PosPayment;
  }
  interface SaleLine {
    /** The serial numbers of units that were sold before their receipt was entered. */
    sns?: string[];
  }
  interface Contact {
    /** The customer of sales without a name. */
    walkin?: boolean;
  }
  interface CompanySettings {
    pos?: Partial<PosSettings>;
  }
}

/**
 * The lines as they are invoiced: what the shelf says, times the quantity. A discount on the whole cart replaces those of the
 * lines.
 */
export const soldLines = (cart: readonly CartLine[], disc: number): CartLine[] =>
  cart.map((line) => pricedWithVat(disc > 0 ? { ...line, disc } : line, consumerPrice(line)));

export const cartTotals = (cart: readonly CartLine[], disc: number): DocTotals => docTotals({ lines: soldLines(cart, disc) });

/** How the total is split. `typed` is the amount in the cash field; none when it is empty. */
export function paymentOf(total: number, mode: PayMode, typed: number | undefined): Omit<PosPayment, 'by'> {
  const cash = mode === 'cash' ? total : mode === 'split' ? r2(Math.min(typed ?? 0, total)) : 0;
  const recv = mode === 'cash' ? r2(typed ?? total) : cash;
  return { cash, card: r2(total - cash), recv, change: mode === 'cash' ? Math.max(0, r2(recv - total)) : 0 };
}

/** Why the payment does not settle the total. */
export const isShort = ({ cash, recv }: Pick<PosPayment, 'cash' | 'recv'>): boolean => !(recv >= cash - halfUnit());

/** Round amounts that a customer is likely to hand over: what the banknotes add up to. */
export function readyAmounts(total: number): number[] {
  const notes = curDP() === 3 ? [1, 5, 10, 20] : [10, 50, 100, 500];
  const amounts = notes.map((note) => Math.ceil(r2(total) / note) * note).filter((amount) => amount > total + halfUnit());
  return total > 0 ? [...new Set(amounts)].sort((a, b) => a - b).slice(0, 4) : [];
}

export const isTillSale = (sale: Readonly<Sale>): boolean => !!sale.pos && sale.kind === 'inv' && sale.status === 'issued';

/** The invoice that a receipt at the till pays. All of the money goes to it. */
function paidBy({ kind, pos, ct, amount, alloc = [], fee, fxAdj }: Readonly<Voucher>): string | undefined {
  const [part, ...others] = alloc;
  const isWhole = part?.amt === amount && !others.length && !fee && !fxAdj;
  return kind === 'rcpt' && pos && ct && isWhole ? part.doc : undefined;
}

/** Whether the delivery holds the goods of the invoice, and no more of them. */
function deliversGoodsOf({ dn, lines: sold }: Readonly<Sale>, { id, kind, lines }: Readonly<StockDoc>): boolean {
  const quantity = (all: readonly { item?: string; qty: number }[], item: string): number =>
    all.reduce((total, line) => total + (line.item === item ? line.qty : 0), 0);
  return kind === 'dn' && dn === id && lines.every(({ item }) => quantity(lines, item) <= quantity(sold, item) + SAME_QTY);
}

/** What was paid at the till. Other amounts, such as a payment in advance, don't settle a sale there. */
addSum('paid at the till', {
  *vouchers(voucher) {
    const sale = voucher.status === 'posted' && paidBy(voucher);
    if (sale) yield [sale, voucher.amount];
  },
});

/**
 * A new sale at the till that is paid in full, with a delivery of its own: nobody could have paid it, or delivered its goods,
 * before it was issued.
 */
const isPaidSale = (id: string, booksBefore: Books, booksAfter: Books): boolean => {
  const sale = booksAfter.find('sales', id);
  if (!sale || !isTillSale(sale) || booksBefore.find('sales', id)) return false;
  const delivery = booksAfter.find('stockDocs', sale.dn ?? '');
  if (delivery && (booksBefore.find('stockDocs', delivery.id) || !deliversGoodsOf(sale, delivery))) return false;
  const { total } = docTotals(sale);
  return total > 0 && total - booksAfter.sum('paid at the till', id) <= halfUnit();
};

/** The sale at the till to which a new record belongs, if any. */
function tillSaleOf(list: string, id: string, books: Books): string | undefined {
  if (list === 'sales') return id;
  if (list === 'vouchers') return paidBy(books.find('vouchers', id) as Voucher);
  if (list !== 'stockDocs') return undefined;
  const delivery = books.find('stockDocs', id) as StockDoc;
  const invoice = books.find('sales', delivery.invoiced ?? '');
  return invoice && deliversGoodsOf(invoice, delivery) ? invoice.id : undefined;
}

/** What the records of a sale at the till have. With other fields, they also stand for something else, such as an order. */
const FIELDS: Readonly<Record<string, string>> = {
  sales: 'id no kind status created ct date due proj ref notes dn pos posPay lines je icv uuid issuedAt',
  vouchers: 'id no kind status created ct date method amount alloc memo pos je',
  stockDocs: 'id no kind status created ct date wh memo lines total je invoiced verify handover',
};

/** Whether a record has no other fields, except for empty ones. */
function isOfTill(list: string, record: object): boolean {
  const names = FIELDS[list]?.split(' ');
  return Object.entries(record).every(([name, value]) => !value || value.length === 0 || names?.includes(name));
}

// A sale at the till is issued at once, without approval, with its receipts and the delivery of its goods.
UNGATED.push((list, id, booksBefore, booksAfter) => {
  const sale = tillSaleOf(list, id, booksAfter);
  const isSold = sale && isPaidSale(sale, booksBefore, booksAfter) && isOfTill(list, booksAfter.find(list as ListName, id) ?? {});
  return isSold ? 'sales' : undefined;
});
