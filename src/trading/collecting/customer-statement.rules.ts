import { S } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { accountOf, dueOf } from '../../ledger/balances/party-accounts.ts';
import { askedOf } from '../../ledger/documents/offsets.ts';
import { paidFor } from '../../ledger/documents/settled.ts';
import { contact } from '../../ledger/lookups.ts';
import { curDP, halfUnit, sum } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import type { Contact, Sale } from '../../ledger/records.ts';
import { isDead } from './payment-links.rules.ts';

/** The statement that a customer opens with a private link, without signing in. */

interface PaidInvoice {
  no: string;
  date: string;
  due: string;
  total: number;
}

interface OpenInvoice extends PaidInvoice {
  balance: number;
  /** The page on which the invoice can be paid. */
  pay?: string;
}

export interface CustomerStatement {
  company: { name: string; name_en: string; vat: string; phone: string; email: string };
  customer: { name: string; name_en: string; vat: string };
  /** Fraction digits of all amounts. */
  decimals: number;
  currency: string;
  today: string;
  balance: number;
  /** What the customer has on account. It is taken off the balance. */
  credit?: number;
  overdue: number;
  open: OpenInvoice[];
  /** The invoices that were paid in full last. */
  paid: PaidInvoice[];
}

declare module '../../cloud/contract.ts' {
  interface Endpoints {
    /** Gives the address of the customer's statement page. `renew` replaces the link: the old one stops working. */
    'POST /api/portal': { body: { company: string; contact: string; renew: boolean }; reply: { url: string } };
    /** The id is the token of the link. */
    'GET /api/portal/:id': { reply: CustomerStatement };
  }
}

/** Whether the contact can have a statement page: the till's walk-in customer stands for many people. */
export const hasStatementPage = (party: Readonly<Contact> | undefined): party is Contact =>
  party?.kind === 'customer' && !party.walkin;

/** The customer of a statement page. */
export function statementCustomer(id: string): Readonly<Contact> {
  const customer = contact(id);
  return hasStatementPage(customer) ? customer : fail('العميل غير موجود', 'Customer not found');
}

const MOST_PAID = 10;

/** A payment page that the gateway has made for an invoice. */
interface PaymentPage {
  id: string;
  url: string;
  /** What it asks for: the balance at the time when it was made. */
  amount: number;
}

/** The address at which the invoice can still be paid. A page that asks for more than is owed is left out. */
function payAddress({ pay }: Readonly<Sale>, balance: number, page: PaymentPage | undefined): string | undefined {
  if (!page || !/^https:\/\//i.test(page.url) || page.amount > balance + halfUnit()) return undefined;
  const isOver = pay?.id === page.id && (pay.status === 'paid' || isDead(pay.status));
  return isOver ? undefined : page.url;
}

/** `pages` are the payment pages by invoice. */
export function customerStatement(id: string, today: string, pages: ReadonlyMap<string, PaymentPage>): CustomerStatement {
  const customer = statementCustomer(id);
  const { company, currency } = S.settings;
  const account = askedOf(id, accountOf(id));
  const owed = new Map(account.documents.map((each) => [each.document.id, each.owed]));
  const open: OpenInvoice[] = [];
  const paid: PaidInvoice[] = [];
  for (const invoice of S.sales) {
    if (invoice.ct !== id || invoice.kind !== 'inv' || invoice.status !== 'issued') continue;
    const { no, date } = invoice;
    const { total } = docTotals(invoice);
    const balance = owed.get(invoice.id) ?? 0;
    const facts = { no, date, due: dueOf(invoice), total };
    const pay = payAddress(invoice, balance, pages.get(invoice.id));
    if (balance > halfUnit()) open.push({ ...facts, balance, ...(pay && { pay }) });
    // An invoice that was credited in full was not paid.
    else if (owed.has(invoice.id) || paidFor(invoice.id) > 0) paid.push(facts);
  }
  const byDate = (a: PaidInvoice, b: PaidInvoice): number => a.date.localeCompare(b.date);
  return {
    company: {
      name: company.ar || company.en || '',
      name_en: company.en || '',
      vat: company.vat || '',
      phone: company.phone || '',
      email: company.email || '',
    },
    customer: { name: customer.ar || customer.en || '', name_en: customer.en || '', vat: customer.vat || '' },
    decimals: curDP(),
    currency,
    today,
    balance: Math.max(0, account.balance),
    ...(account.onAccount > halfUnit() && { credit: account.onAccount }),
    overdue: sum(open, (invoice) => (invoice.due < today ? invoice.balance : 0)),
    open: open.sort(byDate),
    paid: paid.sort(byDate).reverse().slice(0, MOST_PAID),
  };
}
