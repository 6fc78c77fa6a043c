import { atomic, keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { errMsg, fail, L, TErr } from '../../kernel/texts.ts';
import { joined } from '../../ledger/books.ts';
import { monLabel, monthEnd, todayISO, ymAdd, ymOf } from '../../ledger/dates.ts';
import { issueSale, newCreditNoteFrom, saveSale } from '../../ledger/documents/sales.ts';
import { cancelVoucher, postVoucher } from '../../ledger/documents/vouchers.ts';
import { role } from '../../ledger/lookups.ts';
import { postEntry } from '../../ledger/posting/posting.ts';
import type { Sale, Voucher } from '../../ledger/records.ts';
import { tenantRec } from '../../tenancy/stores.ts';
import {
  bTotals,
  monthRevenue,
  monthsBetween,
  type SubscriptionInvoice,
  type SubscriptionPayment,
  total,
} from './billing.rules.ts';
import { BIL, billCur } from './billing.ts';
import type { RecognisedRevenue } from './own-books.rules.ts';
import { booksAccounts, booksContact, booksTax } from './own-books.ts';

/**
 * Posts the billing of subscribers in the operator's books, which must be open. What is posted already is found in the
 * books themselves, so that a lost mark on an invoice never leads to a second posting, nor a wrong one to none.
 */

export interface Posted {
  /** The number of documents and entries. */
  n: number;
  /** The closed months whose revenue is dealt with. */
  months: string[];
  /** One text for each failure. */
  errs: string[];
}

/** What the books hold of the billing, by the ids of its records. */
function postedDocuments() {
  const invoices = new Map<string, Readonly<Sale>>();
  const credits = new Map<string, Readonly<Sale>>();
  const receipts = new Map<string, Readonly<Voucher>>();
  for (const sale of S.sales)
    if (sale.subInvoice && sale.status === 'issued') (sale.kind === 'cn' ? credits : invoices).set(sale.subInvoice, sale);
  for (const voucher of S.vouchers) if (voucher.subReceipt) receipts.set(voucher.subReceipt, voucher);
  return { invoices, credits, receipts };
}

const customerOf = (tid: string): string =>
  booksContact(tenantRec(tid) ?? fail('لم يعد هذا المشترك موجوداً', 'This subscriber no longer exists')).id;

function checkCurrency(currency: string): void {
  if (currency !== S.settings.currency)
    fail(
      `المستند بعملة ${currency} والدفاتر بعملة ${S.settings.currency}`,
      `The document is in ${currency}, the books are in ${S.settings.currency}`,
    );
}

function postInvoice(invoice: SubscriptionInvoice): void {
  checkCurrency(invoice.cur);
  const { id, no, date, due, desc, qty, price, disc, vatRate } = invoice;
  const line = { desc, qty, price, disc, tax: booksTax(vatRate), acc: booksAccounts().def };
  const ct = customerOf(invoice.tid);
  issueSale(saveSale({ ct, date, due, ref: no, notes: desc, lines: [line], subInvoice: id }).id);
}

function creditInvoice({ id, voidAt = todayISO() }: SubscriptionInvoice, posted: Readonly<Sale>): void {
  const date = voidAt > posted.date ? voidAt : posted.date;
  issueSale(saveSale({ ...newCreditNoteFrom(posted.id), date, subInvoice: id }).id);
}

function postReceipt({ id, no, tid, date, amount, method, ref, alloc }: SubscriptionPayment): void {
  checkCurrency(billCur());
  const { invoices } = postedDocuments();
  postVoucher({
    kind: 'rcpt',
    ct: customerOf(tid),
    date,
    method: role(method === 'cash' ? 'cash' : 'bank'),
    amount,
    ref: ref || no,
    memo: no,
    alloc: alloc.flatMap(({ inv, amt }) => {
      const invoice = invoices.get(inv);
      return invoice ? [{ doc: invoice.id, amt }] : [];
    }),
    subReceipt: id,
  });
}

/** Posts revenue as earned, or takes negative revenue back. */
function postRevenue(date: string, ref: string, memo: string, subRevenue: RecognisedRevenue[]): void {
  const { def, rev } = booksAccounts();
  const amount = total(subRevenue, ({ amt }) => amt);
  const [debit, credit] = amount > 0 ? [def, rev] : [rev, def];
  const lines = [
    { acc: debit, dr: Math.abs(amount) },
    { acc: credit, cr: Math.abs(amount) },
  ];
  keep(postEntry({ date, memo, ref, src: { t: 'manual' }, lines })).subRevenue = subRevenue;
}

const MONTH_REF = 'REV-';

/** The numbers of the entries that have recognised the revenue of whole months. */
const monthEntries = (): Map<string, string> =>
  new Map(S.entries.flatMap(({ ref, no, subRevenue }) => (subRevenue ? [[ref.slice(MONTH_REF.length), no]] : [])));

/** What the books have recognised, by invoice and month; 0 once it is taken back. */
function recognisedRevenue(): Map<string, RecognisedRevenue> {
  const found = new Map<string, RecognisedRevenue>();
  for (const { subRevenue = [] } of S.entries)
    for (const part of subRevenue) {
      const key = joined(part.inv, part.month);
      found.set(key, { ...part, amt: total([part, found.get(key)], (revenue) => revenue?.amt ?? 0) });
    }
  return found;
}

/** What an invoice has earned in months for which nothing of it is recognised yet. */
const dueRevenue = (
  invoice: SubscriptionInvoice,
  months: readonly string[],
  recognised: ReadonlyMap<string, RecognisedRevenue>,
): RecognisedRevenue[] =>
  months.flatMap((month) => {
    const amt = recognised.has(joined(invoice.id, month)) ? 0 : monthRevenue(invoice, month);
    return amt > 0 ? [{ inv: invoice.id, month, amt }] : [];
  });

/** The months that are over and in which invoices are served. */
function closedMonths(today: string): string[] {
  const first = BIL()
    .invoices.map(({ from }) => ymOf(from))
    .sort()[0];
  return first ? monthsBetween(first, ymAdd(ymOf(today), -1)) : [];
}

/** Posts all that is pending. Each document is tried on its own: what fails stays for the next time. */
export function postPending(today = todayISO()): Posted {
  const posted: Posted = { n: 0, months: [], errs: [] };
  const attempt = (name: string, post: () => void): boolean => {
    try {
      atomic(post);
      posted.n++;
      return true;
    } catch (error) {
      if (!(error instanceof TErr)) console.error(error);
      posted.errs.push(`${name}: ${errMsg(error)}`);
      return false;
    }
  };
  const { invoices, payments, recog } = BIL();
  booksAccounts();

  const before = postedDocuments();
  // Voided receipts go first: they leave room for credit notes and for other receipts.
  for (const payment of payments) {
    const voucher = before.receipts.get(payment.id);
    if (payment.void && voucher?.status === 'posted')
      attempt(payment.no, () => cancelVoucher(voucher.id, payment.voidAt ?? today));
  }
  // An invoice without an amount, such as one with a discount of 100 percent, has nothing to post.
  const unposted = invoices.filter((invoice) => invoice.status !== 'void' && !before.invoices.has(invoice.id));
  for (const invoice of unposted) if (bTotals(invoice).total > 0) attempt(invoice.no, () => postInvoice(invoice));
  for (const invoice of invoices) {
    const sale = before.invoices.get(invoice.id);
    if (invoice.status === 'void' && sale && !before.credits.has(invoice.id))
      attempt(invoice.no, () => creditInvoice(invoice, sale));
  }
  for (const payment of payments)
    if (!payment.void && !before.receipts.has(payment.id)) attempt(payment.no, () => postReceipt(payment));

  const now = postedDocuments();
  const recognised = recognisedRevenue();
  const entries = monthEntries();
  const booked = invoices.filter(({ id, status }) => status !== 'void' && now.invoices.has(id));

  for (const month of closedMonths(today)) {
    const end = monthEnd(month);
    const isDone = entries.has(month) || recog[month] === '-';
    const revenue = isDone
      ? []
      : booked.filter(({ date }) => date <= end).flatMap((invoice) => dueRevenue(invoice, [month], recognised));
    const memo = L('الاعتراف بإيراد اشتراكات شهر ', 'Subscription revenue recognised for ') + monLabel(month, true);
    if (revenue.length && !attempt(month, () => postRevenue(end, MONTH_REF + month, memo, revenue))) break;
    for (const part of revenue) recognised.set(joined(part.inv, month), part);
    posted.months.push(month);
  }

  // Months that were closed before an invoice was posted.
  const late = booked.flatMap((invoice) => dueRevenue(invoice, posted.months, recognised));
  const lateMemo = L('تسوية إيراد اشتراكات لفترات سابقة', 'Catch-up subscription revenue for prior periods');
  if (late.length) attempt('REV-ADJ', () => postRevenue(today, 'REV-ADJ', lateMemo, late));

  const back = [...recognised.values()]
    .filter(({ inv, amt }) => amt > 0 && now.credits.has(inv))
    .map((part) => ({ ...part, amt: -part.amt }));
  const backMemo = L('عكس إيراد فواتير اشتراك ملغاة', 'Revenue of voided subscription invoices taken back');
  if (back.length) attempt('REV-ADJ', () => postRevenue(today, 'REV-ADJ', backMemo, back));
  return posted;
}

/** What the billing records say of the books. */
interface PostingMarks {
  invoices: Map<string, Pick<SubscriptionInvoice, 'bk' | 'bkVoid' | 'caught'>>;
  payments: Map<string, Pick<SubscriptionPayment, 'bk' | 'bkVoid'>>;
  recog: Record<string, string>;
}

const numbered = (document: { id: string; no: string } | undefined) => document && { id: document.id, no: document.no };

/** Reads the marks from the books, for the months that have been gone through. */
export function postingMarks(months: readonly string[]): PostingMarks {
  const { invoices, credits, receipts } = postedDocuments();
  const recognised = recognisedRevenue();
  const entries = monthEntries();
  return {
    invoices: new Map(
      BIL().invoices.map((invoice) => {
        const bk = numbered(invoices.get(invoice.id));
        const caught = bk && !dueRevenue(invoice, months, recognised).length ? 1 : undefined;
        return [invoice.id, { bk, bkVoid: credits.get(invoice.id)?.no, caught }];
      }),
    ),
    payments: new Map(
      BIL().payments.map(({ id }) => {
        const voucher = receipts.get(id);
        return [id, { bk: numbered(voucher), bkVoid: voucher?.status === 'cancelled' ? 1 : undefined }];
      }),
    ),
    recog: Object.fromEntries(months.map((month) => [month, entries.get(month) ?? '-'])),
  };
}

/** Sets fields of a record; tells whether that has changed it. */
function mark<T extends object>(record: T, fields: Partial<T> | undefined): boolean {
  const next = { ...record, ...fields };
  if (JSON.stringify(next) === JSON.stringify(record)) return false;
  Object.assign(keep(record), fields);
  return true;
}

/** Writes the marks on the billing records; tells whether that has changed any. */
export function writeMarks(marks: PostingMarks): boolean {
  const { invoices, payments, recog } = BIL();
  return [
    ...invoices.map((invoice) => mark(invoice, marks.invoices.get(invoice.id))),
    ...payments.map((payment) => mark(payment, marks.payments.get(payment.id))),
    mark(recog, marks.recog),
  ].includes(true);
}
