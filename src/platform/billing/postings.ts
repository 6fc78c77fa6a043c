import { atomic, keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { errMsg, fail, L, TErr } from '../../kernel/texts.ts';
import { monLabel, monthEnd, todayISO, ymAdd, ymOf } from '../../ledger/dates.ts';
import { issueSale, newCreditNoteFrom, saveSale } from '../../ledger/documents/sales.ts';
import { cancelVoucher, postVoucher } from '../../ledger/documents/vouchers.ts';
import { groupedBy } from '../../ledger/groups.ts';
import { byId, role } from '../../ledger/lookups.ts';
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
import { BIL, billCur, keepBIL } from './billing.ts';
import type { RecognisedRevenue } from './own-books.rules.ts';
import { booksAccounts, booksContact, booksTax } from './own-books.ts';

/**
 * Posts the billing of subscribers in the operator's books, which must be open. The books themselves show what is already
 * posted, not the marks on the billing records: a missing or wrong mark can't cause a second posting or prevent the first.
 */

export interface Posted {
  /** The number of documents and entries. */
  n: number;
  /** The closed months whose revenue is posted. */
  months: string[];
  /** One text for each failure. */
  errs: string[];
  /** The names of what has failed. */
  failed: ReadonlySet<string>;
  /** Whether there is more to post, see `postPending`. */
  more: boolean;
  /** The kinds of documents that are done. */
  done: number;
}

export const NOTHING: Posted = { n: 0, months: [], errs: [], failed: new Set(), more: false, done: 0 };

const salesFor = groupedBy(({ subInvoice }: Readonly<Sale>) => (subInvoice ? [subInvoice] : []));
const vouchersFor = groupedBy(({ subReceipt }: Readonly<Voucher>) => (subReceipt ? [subReceipt] : []));

/** The sales invoice, or the credit note, of a subscription invoice. */
const saleFor = ({ id }: Pick<SubscriptionInvoice, 'id'>, kind: Sale['kind'] = 'inv'): Readonly<Sale> | undefined =>
  salesFor(S.sales, id).find((sale) => sale.kind === kind && sale.status === 'issued');

/** The voucher of a subscriber's receipt; it may be cancelled. */
const voucherFor = ({ id }: SubscriptionPayment): Readonly<Voucher> | undefined => vouchersFor(S.vouchers, id)[0];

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

function postReceipt(payment: SubscriptionPayment): void {
  checkCurrency(billCur());
  const { id, no, tid, date, amount, method, ref, alloc } = payment;
  postVoucher({
    kind: 'rcpt',
    ct: customerOf(tid),
    date,
    method: role(method === 'cash' ? 'cash' : 'bank'),
    amount,
    ref: ref || no,
    memo: no,
    alloc: alloc.flatMap(({ inv, amt }) => {
      const invoice = saleFor({ id: inv });
      return invoice ? [{ doc: invoice.id, amt }] : [];
    }),
    subReceipt: id,
  });
}

/** Posts deferred revenue as earned. A negative amount is reversed. */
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

type Recognised = ReadonlyMap<string, readonly RecognisedRevenue[]>;

/** For each invoice the revenue of its months that the books have recognised; 0 if it was reversed. */
function recognisedRevenue(): Recognised {
  const found = new Map<string, RecognisedRevenue[]>();
  for (const { subRevenue = [] } of S.entries)
    for (const part of subRevenue) {
      const parts = found.get(part.inv);
      const n = parts?.findIndex(({ month }) => month === part.month) ?? -1;
      const earlier = parts?.[n];
      if (!parts) found.set(part.inv, [part]);
      else if (earlier) parts[n] = { ...part, amt: total([part, earlier], ({ amt }) => amt) };
      else parts.push(part);
    }
  return found;
}

/** The revenue of an invoice in those of the months for which none was recognised yet. */
const dueRevenue = (invoice: SubscriptionInvoice, months: readonly string[], recognised: Recognised): RecognisedRevenue[] => {
  const [first, last] = [ymOf(invoice.from), ymOf(invoice.to)];
  const open = months.filter((month) => month >= first && month <= last);
  const done = open.length ? recognised.get(invoice.id) : undefined;
  return open.flatMap((month) => {
    if (done?.some((part) => part.month === month)) return [];
    const amt = monthRevenue(invoice, month);
    return amt > 0 ? [{ inv: invoice.id, month, amt }] : [];
  });
};

/** The past months since the first subscription. */
function closedMonths(today: string): string[] {
  const first = BIL()
    .invoices.map(({ from }) => ymOf(from))
    .sort()[0];
  return first ? monthsBetween(first, ymAdd(ymOf(today), -1)) : [];
}

/** Runs a posting of so many parts. Returns whether it succeeded; a failure is reported under the name. */
type Attempt = (name: string, post: () => void, parts?: number) => boolean;

function cancelReceipts(attempt: Attempt, today: string): void {
  for (const payment of BIL().payments) {
    const voucher = payment.void && voucherFor(payment);
    if (voucher && voucher.status === 'posted') attempt(payment.no, () => cancelVoucher(voucher.id, payment.voidAt ?? today));
  }
}

function postInvoices(attempt: Attempt): void {
  const pending = BIL().invoices.filter((invoice) => invoice.status !== 'void' && !saleFor(invoice));
  // An invoice without an amount, such as one with a discount of 100 percent, has nothing to post.
  for (const invoice of pending) if (bTotals(invoice).total > 0) attempt(invoice.no, () => postInvoice(invoice));
}

function creditInvoices(attempt: Attempt): void {
  for (const invoice of BIL().invoices) {
    const sale = invoice.status === 'void' && saleFor(invoice);
    if (sale && !saleFor(invoice, 'cn')) attempt(invoice.no, () => creditInvoice(invoice, sale));
  }
}

function postReceipts(attempt: Attempt): void {
  for (const payment of BIL().payments)
    if (!payment.void && !voucherFor(payment)) attempt(payment.no, () => postReceipt(payment));
}

const postedInvoices = (): SubscriptionInvoice[] =>
  BIL().invoices.filter((invoice) => invoice.status !== 'void' && saleFor(invoice));

/** Posts the revenue of each closed month. Returns the months that are done; after a failure, the later ones have to wait. */
function recogniseMonths(attempt: Attempt, invoices: readonly SubscriptionInvoice[], today: string): string[] {
  let recognised: Recognised | undefined;
  const revenueOf = (month: string, end: string): RecognisedRevenue[] => {
    recognised ??= recognisedRevenue();
    const known = recognised;
    return invoices.filter(({ date }) => date <= end).flatMap((invoice) => dueRevenue(invoice, [month], known));
  };
  const entries = monthEntries();
  const done: string[] = [];
  for (const month of closedMonths(today)) {
    const end = monthEnd(month);
    const revenue = entries.has(month) || BIL().recog[month] === '-' ? [] : revenueOf(month, end);
    const memo = L('الاعتراف بإيراد اشتراكات شهر ', 'Subscription revenue recognised for ') + monLabel(month, true);
    if (revenue.length && !attempt(month, () => postRevenue(end, MONTH_REF + month, memo, revenue), revenue.length)) break;
    done.push(month);
  }
  return done;
}

/** Posts the revenue of invoices that were posted after the month had been closed. */
function recogniseLateRevenue(
  attempt: Attempt,
  invoices: readonly SubscriptionInvoice[],
  recognised: Recognised,
  closed: readonly string[],
  today: string,
): void {
  const late = invoices.flatMap((invoice) => dueRevenue(invoice, closed, recognised));
  const memo = L('تسوية إيراد اشتراكات لفترات سابقة', 'Catch-up subscription revenue for prior periods');
  if (late.length) attempt('REV-ADJ', () => postRevenue(today, 'REV-ADJ', memo, late));
}

/** Reverses the recognised revenue of credited invoices. */
function reverseRevenue(attempt: Attempt, recognised: Recognised, today: string): void {
  const notes = S.sales.filter(({ kind, status }) => kind === 'cn' && status === 'issued');
  const credited = new Set(notes.map(({ subInvoice }) => subInvoice ?? ''));
  const reversed = [...credited].flatMap((id) =>
    (recognised.get(id) ?? []).filter(({ amt }) => amt > 0).map((part) => ({ ...part, amt: -part.amt })),
  );
  const memo = L('عكس إيراد فواتير اشتراك ملغاة', 'Revenue of voided subscription invoices taken back');
  if (reversed.length) attempt('REV-ADJ', () => postRevenue(today, 'REV-ADJ', memo, reversed));
}

/** The documents in the order of their postings: what is cancelled releases balances that others may need. */
const DOCUMENTS = [cancelReceipts, postInvoices, creditInvoices, postReceipts];

/**
 * Posts what is pending. Each document is posted by itself; a failed one is tried again the next time. With a limit, it
 * stops after so many postings, and after each kind of documents, as looking for them takes a moment. It then has to be
 * called again with its result until there is no more.
 */
export function postPending({ n, errs, failed, done }: Posted = NOTHING, most = Number.POSITIVE_INFINITY): Posted {
  const today = todayISO();
  const posted = { n, months: [] as string[], errs: [...errs], failed: new Set(failed), more: false, done };
  let tries = 0;
  const attempt: Attempt = (name, post, parts = 1) => {
    posted.more ||= tries >= most;
    if (posted.more || failed.has(name)) return false;
    tries += parts;
    try {
      atomic(post);
      posted.n++;
      return true;
    } catch (error) {
      if (!(error instanceof TErr)) console.error(error);
      posted.errs.push(`${name}: ${errMsg(error)}`);
      posted.failed.add(name);
      return false;
    }
  };
  booksAccounts();

  for (const post of DOCUMENTS.slice(done)) {
    post(attempt, today);
    if (posted.more) return posted;
    posted.done++;
    if (most < Number.POSITIVE_INFINITY) return { ...posted, more: true };
  }
  const invoices = postedInvoices();
  posted.months = recogniseMonths(attempt, invoices, today);
  if (posted.more) return posted;
  const recognised = recognisedRevenue();
  recogniseLateRevenue(attempt, invoices, recognised, posted.months, today);
  reverseRevenue(attempt, recognised, today);
  return posted;
}

/** Fields of a billing record that tell what is posted, or those of `recog`, which has no id. */
interface PostingMark {
  list: 'invoices' | 'payments' | 'recog';
  id: string;
  fields: object;
}

const numbered = (document: { id: string; no: string } | undefined) => document && { id: document.id, no: document.no };

/** The marks that don't match the books yet. `months` are those whose revenue is posted. */
export function missingMarks(months: readonly string[]): PostingMark[] {
  const recognised = recognisedRevenue();
  const entries = monthEntries();
  const missing: PostingMark[] = [];
  function compare<T extends object>(list: PostingMark['list'], record: T, fields: Partial<T>, id = ''): void {
    const isSame = (one: unknown, other: unknown): boolean => one === other || JSON.stringify(one) === JSON.stringify(other);
    if (!Object.keys(fields).every((name) => isSame(fields[name as keyof T], record[name as keyof T])))
      missing.push({ list, id, fields });
  }
  const { invoices, payments, recog } = BIL();
  compare('recog', recog, Object.fromEntries(months.map((month) => [month, entries.get(month) ?? '-'])));
  for (const invoice of invoices) {
    const bk = numbered(saleFor(invoice));
    const caught = bk && !dueRevenue(invoice, months, recognised).length ? 1 : undefined;
    compare('invoices', invoice, { bk, bkVoid: saleFor(invoice, 'cn')?.no, caught }, invoice.id);
  }
  for (const payment of payments) {
    const voucher = voucherFor(payment);
    compare('payments', payment, { bk: numbered(voucher), bkVoid: voucher?.status === 'cancelled' ? 1 : undefined }, payment.id);
  }
  return missing;
}

export function writeMarks(marks: readonly PostingMark[]): void {
  const billing = keepBIL();
  for (const { list, id, fields } of marks) {
    const record = list === 'recog' ? billing.recog : byId<{ id: string }>(billing[list], id);
    if (record) Object.assign(keep<object>(record), fields);
  }
}
