import { L } from '../../kernel/texts.ts';
import { daysBetween, monthEnd, monthsBetween, ymOf } from '../../ledger/dates.ts';
import { roundTo } from '../../ledger/money.ts';

/** Subscription invoices and receipts of the operator: their records and all arithmetic on them. */

/** The operator as it stands on its invoices. */
export interface SellerIdentity {
  ar: string;
  en: string;
  /** The VAT number, in the United Arab Emirates the TRN. */
  vat: string;
  cr: string;
  /** The Saudi VAT number of a supplier that doesn't reside there. */
  ksaVat?: string;
  city: string;
  address: string;
  email: string;
  iban: string;
  country: string;
}

/** A document in the operator's own books. */
export interface BookedDocument {
  id: string;
  no: string;
}

export interface SubscriptionInvoice {
  id: string;
  no: string;
  /** The subscriber. */
  tid: string;
  date: string;
  due: string;
  /** The service period, both days included. */
  from: string;
  to: string;
  kind: string;
  desc: string;
  /** The number of months. */
  qty: number;
  /** The price of a month, in the invoice's currency. */
  price: number;
  /** Percent. */
  disc: number;
  vatRate: number;
  taxCode: string;
  /** The legal note on its tax treatment. */
  taxNote: { ar: string; en: string } | null;
  cur: string;
  status: 'issued' | 'void';
  voidAt?: string;
  created: string;
  by: string;
  /** The sales invoice in the operator's books, and the number of the credit note that takes it back. */
  bk?: BookedDocument;
  bkVoid?: string;
  /** The months that were closed before it was posted have been recognised. */
  caught?: 1;
}

export interface SubscriptionPayment {
  id: string;
  no: string;
  tid: string;
  date: string;
  amount: number;
  method: string;
  ref: string;
  /** What pays invoices. The rest is the subscriber's credit. */
  alloc: { inv: string; amt: number }[];
  created: string;
  by: string;
  void?: boolean;
  voidAt?: string;
  /** The receipt in the operator's books, and whether it is cancelled there. */
  bk?: BookedDocument;
  bkVoid?: 1;
}

export interface PlatformBilling {
  seller: SellerIdentity;
  /** The VAT rate of a Saudi seller, in percent. */
  vat: number;
  /** Days from invoice to due date. */
  dueDays: number;
  invoices: SubscriptionInvoice[];
  payments: SubscriptionPayment[];
  seq: { inv: number; rv: number };
  /** By month the number of the entry that recognised its revenue; `-` when there was none. */
  recog: Record<string, string>;
  /** The operator's own books: subscriber and company. */
  books?: { tid: string; cid: string } | null;
}

/** What a subscriber sees of its subscription. */
export interface OwnInvoices {
  invoices: SubscriptionInvoice[];
  payments: SubscriptionPayment[];
  seller: SellerIdentity;
  buyer: { ar: string; code: string };
}

declare module '../../cloud/contract.ts' {
  interface Endpoints {
    'GET /api/billing/mine': { reply: OwnInvoices };
  }
}

declare module '../../kernel/state.ts' {
  interface PlatformStore {
    billing?: PlatformBilling;
    /** The currency of the subscribers' fees; SAR when missing. */
    cur?: string;
  }
  interface TenantRecord {
    vat?: string;
    country?: string;
  }
}

export const newSeller = (): SellerIdentity => ({
  ar: 'ترقل للحلول السحابية',
  en: 'Tarqel Cloud Solutions',
  vat: '',
  cr: '',
  city: 'الرياض',
  address: '',
  email: '',
  iban: '',
  country: 'SA',
});

/** The word for a currency beside amounts. */
export const curAr = (code: string): string =>
  code === 'USD' ? L('دولار', 'USD') : code === 'AED' ? L('درهم', 'AED') : L('ريال', 'SAR');

/** Rounds to cents, whatever the currency of the company that is open. */
export const cents = (value: number): number => roundTo(value, 100);

export const total = <T>(list: readonly T[], of: (element: T) => number): number =>
  cents(list.reduce((sum, element) => sum + of(element), 0));

/** Smaller amounts count as nothing. */
export const HALF_CENT = 0.005;

/** The months in a service period: at least one. */
export const monthsOf = (from: string, to: string): number => Math.max(1, Math.round((daysBetween(from, to) + 1) / 30.4));

export interface InvoiceTotals {
  gross: number;
  disc: number;
  /** Before VAT. */
  sub: number;
  vat: number;
  total: number;
}

/** Rounds in the same steps as the lines of a sales invoice, so that both agree to the cent. */
export function bTotals({
  qty,
  price,
  disc,
  vatRate,
}: Pick<SubscriptionInvoice, 'qty' | 'price' | 'disc' | 'vatRate'>): InvoiceTotals {
  const gross = cents(qty * price);
  const discount = cents((gross * disc) / 100);
  const sub = cents(gross - discount);
  const vat = cents((sub * vatRate) / 100);
  return { gross, disc: discount, sub, vat, total: cents(sub + vat) };
}

/** What has been received for each invoice, by its id. */
export function paidAmounts(payments: readonly SubscriptionPayment[]): Map<string, number> {
  const paid = new Map<string, number>();
  for (const { alloc, void: isVoid } of payments)
    if (!isVoid) for (const { inv, amt } of alloc) paid.set(inv, cents((paid.get(inv) ?? 0) + amt));
  return paid;
}

const isVoid = ({ status }: SubscriptionInvoice): boolean => status === 'void';

/** The part of an invoice before VAT that is earned between two dates: it is spread evenly over the days of the service. */
export function bEarned(invoice: Readonly<SubscriptionInvoice>, from: string, to: string, totals = bTotals(invoice)): number {
  const start = from > invoice.from ? from : invoice.from;
  const end = to < invoice.to ? to : invoice.to;
  if (isVoid(invoice) || end < start) return 0;
  if (start === invoice.from && end === invoice.to) return totals.sub;
  return cents((totals.sub * (daysBetween(start, end) + 1)) / (daysBetween(invoice.from, invoice.to) + 1));
}

/** What is not earned yet of an invoice at the end of a day. */
export const deferredOf = (invoice: Readonly<SubscriptionInvoice>, day: string, totals = bTotals(invoice)): number =>
  isVoid(invoice) || invoice.date > day || invoice.to <= day ? 0 : totals.sub - bEarned(invoice, invoice.from, day, totals);

/**
 * What the books recognise for a month. The last month takes what rounding has left, and no month takes more than is
 * left, so that nothing stays deferred.
 */
export function monthRevenue(invoice: Readonly<SubscriptionInvoice>, month: string): number {
  if (isVoid(invoice)) return 0;
  const last = ymOf(invoice.to);
  let left = bTotals(invoice).sub;
  for (const served of monthsBetween(ymOf(invoice.from), last)) {
    const revenue = served === last ? left : Math.min(left, bEarned(invoice, `${served}-01`, monthEnd(served)));
    if (served === month) return revenue;
    left = cents(left - revenue);
  }
  return 0;
}
