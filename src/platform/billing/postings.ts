import { atomic, keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { errMsg, fail, L, TErr } from '../../kernel/texts.ts';
import { monLabel, monthEnd, monthsBetween, todayISO, ymAdd, ymOf } from '../../ledger/dates.ts';
import { issueSale, newCreditNoteFrom, saveSale } from '../../ledger/documents/sales.ts';
import { cancelVoucher, postVoucher } from '../../ledger/documents/vouchers.ts';
import { groupedBy } from '../../ledger/groups.ts';
import { byId, role } from '../../ledger/lookups.ts';
import { postEntry } from '../../ledger/posting/posting.ts';
import type { Sale, Voucher } from '../../ledger/records.ts';
import { tenantRec } from '../../tenancy/stores.ts';
import { bTotals, monthRevenue, type SubscriptionInvoice, type SubscriptionPayment, total } from './billing.rules.ts';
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
}

const salesFor = groupedBy(({ subInvoice }: Readonly<Sale>) => (subInvoice ? [subInvoice] : []));
const vouchersFor = groupedBy(({ subReceipt }: Readonly<Voucher>) => (subReceipt ? [subReceipt] : []));

/** The sales invoice, or the credit note, of a subscription invoice. */
const saleFor = ({ id }: Pick<SubscriptionInvoice, 'id'>, kind: Sale['kind'] = 'inv'): Readonly<Sale> | undefined =>
  salesFor(S.sales, id).find((sale) => sale.kind === kind && sale.status === 'issued');

/** The voucher of a subscriber's receipt; it may be cancelled. */
const voucherFor = ({ id }: SubscriptionPayment): Readonly<Voucher> | undefined => vouchersFor(S.vouchers, id)[0];

/** The customer that stands for a subscriber. One that was deleted may still pay its invoices. */
function customerOf(tid: string): string {
  const tenant = tenantRec(tid);
  const customer = tenant ? booksContact(tenant) : S.contacts.find(({ platTid }) => platTid === tid);
  return customer?.id ?? fail('لم يعد هذا المشترك موجوداً', 'This subscriber no longer exists');
}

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

/** A posting with the name under which a failure is reported. */
type Pending = readonly [name: string, post: () => unknown];

function* receiptsToCancel(today: string): Generator<Pending> {
  for (const payment of BIL().payments) {
    const voucher = payment.void && voucherFor(payment);
    if (voucher && voucher.status === 'posted') yield [payment.no, () => cancelVoucher(voucher.id, payment.voidAt ?? today)];
  }
}

function* invoicesToPost(): Generator<Pending> {
  // An invoice without an amount, such as one with a discount of 100 percent, has nothing to post.
  for (const invoice of BIL().invoices)
    if (invoice.status !== 'void' && !saleFor(invoice) && bTotals(invoice).total > 0)
      yield [invoice.no, () => postInvoice(invoice)];
}

function* invoicesToCredit(): Generator<Pending> {
  for (const invoice of BIL().invoices) {
    const sale = invoice.status === 'void' && saleFor(invoice);
    if (sale && !saleFor(invoice, 'cn')) yield [invoice.no, () => creditInvoice(invoice, sale)];
  }
}

function* receiptsToPost(): Generator<Pending> {
  for (const payment of BIL().payments) if (!payment.void && !voucherFor(payment)) yield [payment.no, () => postReceipt(payment)];
}

/** The documents in the order of their postings: what is cancelled releases balances that others may need. */
const DOCUMENTS = [receiptsToCancel, invoicesToPost, invoicesToCredit, receiptsToPost];

/** The closed months with their revenue; without any when the month is done. */
function* revenueByMonth(
  invoices: readonly SubscriptionInvoice[],
  today: string,
): Generator<[month: string, revenue: RecognisedRevenue[]]> {
  const entries = monthEntries();
  let recognised: Recognised | undefined;
  for (const month of closedMonths(today)) {
    if (entries.has(month) || BIL().recog[month] === '-') {
      yield [month, []];
      continue;
    }
    recognised ??= recognisedRevenue();
    const known = recognised;
    const issued = invoices.filter(({ date }) => date <= monthEnd(month));
    yield [month, issued.flatMap((invoice) => dueRevenue(invoice, [month], known))];
  }
}

/** The recognised revenue of credited invoices, to be taken back. */
function reversedRevenue(recognised: Recognised): RecognisedRevenue[] {
  const notes = S.sales.filter(({ kind, status }) => kind === 'cn' && status === 'issued');
  const credited = new Set(notes.map(({ subInvoice }) => subInvoice ?? ''));
  return [...credited].flatMap((id) =>
    (recognised.get(id) ?? []).filter(({ amt }) => amt > 0).map((part) => ({ ...part, amt: -part.amt })),
  );
}

/**
 * Posts what is pending. Each document is posted by itself; a failed one is tried again the next time. It can be interrupted
 * after each posting: what happens to the billing meanwhile is posted the next time, too.
 */
export function* postPending(): Generator<void, Posted> {
  const today = todayISO();
  const posted: Posted = { n: 0, months: [], errs: [] };
  const attempt = (name: string, post: () => unknown): boolean => {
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
  const adjust = (memo: string, revenue: RecognisedRevenue[]): unknown =>
    revenue.length && attempt('REV-ADJ', () => postRevenue(today, 'REV-ADJ', memo, revenue));
  booksAccounts();

  for (const pending of DOCUMENTS)
    for (const document of pending(today)) {
      attempt(...document);
      yield;
    }

  const invoices = BIL().invoices.filter((invoice) => invoice.status !== 'void' && saleFor(invoice));
  for (const [month, revenue] of revenueByMonth(invoices, today)) {
    const memo = L('الاعتراف بإيراد اشتراكات شهر ', 'Subscription revenue recognised for ') + monLabel(month, true);
    // After a failure, the later months have to wait.
    if (revenue.length && !attempt(month, () => postRevenue(monthEnd(month), MONTH_REF + month, memo, revenue))) break;
    posted.months.push(month);
    yield;
  }

  const recognised = recognisedRevenue();
  adjust(
    L('تسوية إيراد اشتراكات لفترات سابقة', 'Catch-up subscription revenue for prior periods'),
    // Invoices that were posted after their month had been closed.
    invoices.flatMap((invoice) => dueRevenue(invoice, posted.months, recognised)),
  );
  adjust(L('عكس إيراد فواتير اشتراك ملغاة', 'Revenue of voided subscription invoices taken back'), reversedRevenue(recognised));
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
