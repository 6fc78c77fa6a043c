import { call } from '../../cloud/connection.ts';
import { flushNow } from '../../cloud/sync/queue.ts';
import { atomic, keep } from '../../kernel/atomic.ts';
import { CO_ID, CURU, S } from '../../kernel/state.ts';
import { errMsg, fail, L, nm, TErr } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { dueOf, owedInvoices } from '../../ledger/balances/party-accounts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { leftOf } from '../../ledger/documents/offsets.ts';
import { saleBalance } from '../../ledger/documents/sales.ts';
import { cancelVoucher, postVoucher, type VoucherInput } from '../../ledger/documents/vouchers.ts';
import { acc, contact, openBooks, sale, voucher } from '../../ledger/lookups.ts';
import { fmt, halfUnit, r2 } from '../../ledger/money.ts';
import { advanceOf } from '../../ledger/posting/on-account.ts';
import type { Sale, Voucher } from '../../ledger/records.ts';
import { openAccount } from '../../ledger/role-account.ts';
import { saved } from '../../shell/guard.ts';
import { toast } from '../../shell/messages.ts';
import { type Filed, gate, rejectRequest, request, withdrawRequest } from '../../tenancy/approvals/approvals.ts';
import { CLOUD_ON } from '../../tenancy/server-calls.ts';
import {
  isDead,
  isOpenLink,
  isTooHigh,
  type LinkStatus,
  MOST_LINKS,
  type PaymentLink,
  takesCurrency,
} from './payment-links.rules.ts';

/** Payment links: made and checked by the server, and what they bring is posted as receipts. */

/** The answer of the server belongs to the company for which it was asked. */
function checkStillOpen(company: string): void {
  if (CO_ID !== company)
    fail(
      'فُتحت شركة أخرى قبل وصول رد الخادم. أعد المحاولة في الشركة الأولى',
      'Another company was opened before the server answered. Try again in the first one',
    );
}

/** Replaces the fields of an invoice's link that are given. */
function changeLink(invoice: Readonly<Sale>, fields: Partial<PaymentLink>): void {
  if (invoice.pay) keep(invoice).pay = { ...invoice.pay, ...fields };
}

/** Creates the payment link of an invoice. */
export async function payLink({ id }: Readonly<Sale>): Promise<PaymentLink> {
  const company = CO_ID;
  // The server has to know the invoice.
  await flushNow();
  checkStillOpen(company);
  const invoice = sale(id);
  const made = await call('POST /api/pay/link', { company, sale: id, amount: invoice ? leftOf(invoice) : 0 });
  checkStillOpen(company);
  const present = sale(id) ?? fail('الفاتورة غير موجودة', 'Invoice not found');

  const { url, amount, at } = made;
  const status = made.status || 'initiated';
  const link: PaymentLink = { provider: 'moyasar', id: made.id, url, status, amount, at, by: CURU?.username ?? '' };
  atomic(() => {
    keep(present).pay = link;
    audit('create', 'payment link', present.no);
  });
  saved();
  return link;
}

/** Whether customers can pay online: there is a server, and the gateway takes the currency. */
export const hasGateway = (): boolean => CLOUD_ON() && takesCurrency();

/** Enters what the gateway says of the links. Returns the invoices with payments that are not posted yet. */
export function takeStatuses(items: readonly LinkStatus[]): Readonly<Sale>[] {
  const known = new Map(items.map((item) => [item.id, item]));
  return atomic(() =>
    S.sales.filter((invoice) => {
      const item = known.get(invoice.pay?.id ?? '');
      if (!invoice.pay || !item || item.error) return false;
      const { status = invoice.pay.status, paid, fee, at, payment } = item;
      changeLink(invoice, { status, paid, fee, paidAt: at, payment });
      return status === 'paid' && (paid ?? 0) > 0 && !invoice.pay.posted;
    }),
  );
}

/** Asks the gateway about all open links. Returns the invoices with payments that are not posted yet. */
export async function payCheck(): Promise<Readonly<Sale>[]> {
  const company = CO_ID;
  const ids = S.sales.flatMap(({ pay }) => (isOpenLink(pay) ? [pay.id] : []));
  if (!ids.length) toast(L('لا توجد روابط دفع مفتوحة', 'No open payment links'));
  const items: LinkStatus[] = [];
  for (let from = 0; from < ids.length; from += MOST_LINKS)
    items.push(...(await call('POST /api/pay/status', { company, ids: ids.slice(from, from + MOST_LINKS) })).items);
  checkStillOpen(company);
  const paid = takeStatuses(items);
  if (items.length) saved();
  return paid;
}

/** The account into which online payments are posted; empty when none is chosen. */
export const payAcc = (): string => {
  const account = acc(S.settings.pay?.acc);
  return account?.postable ? account.code : '';
};

const STATUSES: Readonly<Record<string, readonly [ar: string, en: string]>> = {
  initiated: ['بانتظار الدفع', 'Waiting for payment'],
  paid: ['مدفوع', 'Paid'],
  expired: ['منتهي', 'Expired'],
  canceled: ['ملغى', 'Cancelled'],
  failed: ['فشل', 'Failed'],
};

export function payStatusT({ status, paid }: PaymentLink): string {
  const [ar, en] = (Object.hasOwn(STATUSES, status) && STATUSES[status]) || [status, status];
  return status === 'paid' && paid ? `${L(ar, en)} ${fmt(paid)}` : L(ar, en);
}

/** Whether an invoice has no link that can be paid or has been. */
export const lacksLink = (invoice: Readonly<Sale>): boolean =>
  !invoice.pay || isDead(invoice.pay.status) || isTooHigh(invoice.pay, leftOf(invoice));

/** A customer's overdue invoices without such a link. */
export const withoutLink = (customer: string): Readonly<Sale>[] =>
  owedInvoices().flatMap(([invoice]) =>
    invoice.ct === customer && dueOf(invoice) < todayISO() && leftOf(invoice) > halfUnit() && lacksLink(invoice) ? [invoice] : [],
  );

/** Posts the payment of one invoice, or files it for approval. */
function postPayment(invoice: Readonly<Sale>, link: PaymentLink, method: string): { id: string } | Filed {
  const amount = r2(link.paid ?? 0);
  const receipt: VoucherInput = {
    kind: 'rcpt',
    date: link.paidAt?.slice(0, 10) || todayISO(),
    method,
    amount,
    ct: invoice.ct,
    ref: link.payment || link.id,
    memo: `${L('دفع إلكتروني · ميسر · ', 'Online payment · Moyasar · ')}${invoice.no}`,
    payFor: invoice.id,
  };
  const description = `${L('تحصيل إلكتروني · ', 'Online collection · ')}${nm(contact(invoice.ct))}`;
  const result = gate('vouchers', receipt, description, () => postVoucher(receipt));
  if ('pendingRequest' in result) changeLink(invoice, { posted: 'pending' });
  return result;
}

/** What customers have paid online beyond the balance of an invoice. It stands on their account. */
export const paidBeyond = ({ pay }: Readonly<Sale>): number => {
  const receipt = voucher(pay?.posted);
  return receipt ? advanceOf(receipt) : 0;
};

export const beyondText = (amount: number): string =>
  L(`${fmt(amount)} زيادة على الرصيد، في حساب العميل`, `${fmt(amount)} beyond the balance, on the customer's account`);

export interface PostedPayments {
  posted: number;
  /** Filed for approval. */
  waiting: number;
  /** The invoices with payments beyond their balance. */
  beyond: Readonly<Sale>[];
  errors: string[];
}

/** Posts the payments of these invoices. One that is refused does not stop the others. */
export function postPayments(ids: readonly string[], method: string): PostedPayments {
  const result: PostedPayments = { posted: 0, waiting: 0, beyond: [], errors: [] };
  for (const id of ids) {
    const invoice = sale(id);
    // Another user may have posted it since the check.
    if (!invoice || !isOpenLink(invoice.pay)) continue;
    const link = invoice.pay;
    try {
      if ('pendingRequest' in atomic(() => postPayment(invoice, link, method))) result.waiting++;
      else result.posted++;
      if (paidBeyond(invoice) > 0) result.beyond.push(invoice);
    } catch (error) {
      if (!(error instanceof TErr)) throw error;
      result.errors.push(`${invoice.no}: ${errMsg(error)}`);
    }
  }
  return result;
}

/** Accounts for payments that have not reached the bank yet, by their system role. */
const CLEARING = {
  pay_clear: { ar: 'ميسر - مدفوعات إلكترونية تحت التسوية', en: 'Moyasar - online payments clearing' },
  card_clear: { ar: 'مدفوعات البطاقات في الطريق', en: 'Card payments on their way' },
};

export const hasClearingAccount = (role: keyof typeof CLEARING): boolean => !!openBooks.role(role);

/** Opens such an account and returns its code. */
export function addClearingAccount(role: keyof typeof CLEARING): string {
  if (hasClearingAccount(role)) fail('حساب التحصيل الإلكتروني موجود', 'The collections account is already there');

  const parent = acc('11') ? '11' : null;
  const code = openAccount(1109, { parent, type: 'asset', ...CLEARING[role], cash: true, role });
  audit('create', 'account', code);
  return code;
}

/** A payment whose receipt was not approved, or was cancelled, can be posted again. */
function offerAgain(receipt: Readonly<Partial<Voucher>> | undefined, posted: string): void {
  const invoice = sale(receipt?.payFor);
  if (invoice?.pay?.posted !== posted) return;
  const { posted: _posted, ...link } = invoice.pay;
  keep(invoice).pay = link;
}

const payloadOf = (id: string): VoucherInput | undefined => (request(id)?.payload as VoucherInput | null) ?? undefined;

export function install(): void {
  postVoucher.wrap(
    'payment-links',
    (earlier) => (input) =>
      atomic(() => {
        const invoice = sale(input.payFor);
        if (!invoice) return earlier(input);
        // The invoice may have been settled since the payment, or since the request.
        const amt = Math.min(input.amount, saleBalance(invoice));
        // Links ask for the balance in the company's currency, so there is no exchange difference.
        const posted = earlier({ ...input, alloc: [{ doc: invoice.id, amt }], fxAdj: 0 });
        changeLink(invoice, { posted: posted.id });
        return posted;
      }),
  );
  cancelVoucher.wrap(
    'payment-links',
    (earlier) => (id, date) =>
      atomic(() => {
        earlier(id, date);
        offerAgain(voucher(id), id);
      }),
  );
  rejectRequest.wrap(
    'payment-links',
    (earlier) => (id, note) =>
      atomic(() => {
        const rejected = earlier(id, note);
        offerAgain(payloadOf(id), 'pending');
        return rejected;
      }),
  );
  withdrawRequest.wrap(
    'payment-links',
    (earlier) => (id) =>
      atomic(() => {
        const withdrawn = earlier(id);
        offerAgain(payloadOf(id), 'pending');
        return withdrawn;
      }),
  );
}
