import { S } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { joined, parted } from '../../ledger/books.ts';
import { halfUnit } from '../../ledger/money.ts';
import type { Voucher } from '../../ledger/records.ts';
import { addUnique } from '../../ledger/rules/unique-keys.ts';

/** Payment links: pages of the payment gateway on which customers pay invoices. */

/** The link of an invoice. All that the gateway tells of a payment is from the last status check. */
export interface PaymentLink {
  provider: 'moyasar';
  id: string;
  /** The page on which the customer pays. */
  url: string;
  /** "initiated", "paid", "expired", "canceled", "failed", or another status of the gateway. */
  status: string;
  /** The amount that the link asks for. */
  amount: number;
  at: string;
  by: string;
  paid?: number;
  /** The gateway's fee; shown, never posted. */
  fee?: number;
  paidAt?: string;
  /** The gateway's id of the payment. */
  payment?: string;
  /** The receipt that posted the payment; "pending" while it awaits approval. Old links can have "none": nothing was posted. */
  posted?: string;
}

declare module '../../ledger/records.ts' {
  interface Sale {
    pay?: PaymentLink;
  }
  interface CompanySettings {
    /** Online payments: `acc` is the account into which they are posted. */
    pay?: { acc: string };
  }
}

/** What the gateway says of one link. */
export interface LinkStatus {
  id: string;
  status?: string;
  paid?: number;
  fee?: number;
  /** When it was paid, in Saudi time. */
  at?: string;
  payment?: string;
  /** Why the status is not known. */
  error?: string;
}

/** What pages learn of the gateway's secret key. */
export interface GatewayConfig {
  configured: boolean;
  masked: string;
  test: boolean;
}

declare module '../../cloud/contract.ts' {
  interface Endpoints {
    /** Gives the invoice's payment link. A new one takes its place when it can't be paid or asks for more than is owed. */
    'POST /api/pay/link': {
      body: { company: string; sale: string; amount: number };
      reply: { id: string; url: string; status: string; amount: number; at: string };
    };
    'POST /api/pay/status': { body: { company: string; ids: string[] }; reply: { items: LinkStatus[] } };
    /** With `?company=` and its id. */
    'GET /api/pay/config': { reply: GatewayConfig };
    /** An empty key removes the one that is stored, without the password. */
    'PUT /api/pay/config': { body: { company: string; key: string; password?: string }; reply: GatewayConfig };
  }
}

/** Whether the gateway takes the company's currency. */
export const takesCurrency = (): boolean => S.settings.currency === 'SAR';

export function checkCurrency(): void {
  if (!takesCurrency())
    fail(
      'روابط الدفع الإلكتروني (ميسر) متاحة للشركات بالريال السعودي فقط',
      'Online payment links (Moyasar) are available for SAR companies only',
    );
}

/** Links that are asked about in one request. */
export const MOST_LINKS = 500;

/** Whether the link can no longer be paid, so that a new one takes its place. */
export const isDead = (status: string | undefined): boolean => ['expired', 'canceled', 'failed'].includes(status ?? '');

/** Whether an unpaid link asks for more than is owed, as after a part payment. A new one takes its place, too. */
export const isTooHigh = ({ status, amount }: Pick<PaymentLink, 'status' | 'amount'>, owed: number): boolean =>
  status !== 'paid' && amount > owed + halfUnit();

/** Whether the link may bring money that is not posted yet. */
export const isOpenLink = (link: PaymentLink | undefined): link is PaymentLink =>
  !!link?.id && !link.posted && !isDead(link.status);

/** The payment that a receipt has posted. */
const paymentOf = ({ payFor, ref, status }: Readonly<Voucher>): string[] =>
  payFor && status === 'posted' ? [joined(payFor, ref ?? '')] : [];

addUnique('payment posted twice', { vouchers: paymentOf }, (key, books) => {
  const no = books.find('sales', parted(key)[0] ?? '')?.no ?? '';
  return { ar: `رُحّلت الدفعة الإلكترونية للفاتورة ${no} من قبل`, en: `The online payment of ${no} is already posted` };
});
