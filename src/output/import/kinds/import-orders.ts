import { append, keep } from '../../../kernel/atomic.ts';
import { html } from '../../../kernel/html.ts';
import { uid } from '../../../kernel/random.ts';
import { S } from '../../../kernel/state.ts';
import { fail, L, ltr } from '../../../kernel/texts.ts';
import { bookedPrice, inCurrency } from '../../../ledger/documents/exchange.ts';
import { issueSale, type SaleInput, saveSale } from '../../../ledger/documents/sales.ts';
import { creditedFor } from '../../../ledger/documents/settled.ts';
import { role } from '../../../ledger/lookups.ts';
import { halfUnit, r2 } from '../../../ledger/money.ts';
import { docTotals } from '../../../ledger/posting/lines.ts';
import type { Contact, Sale } from '../../../ledger/records.ts';
import { cur as ownCurrency } from '../../../shell/cells.ts';
import { gate } from '../../../tenancy/approvals/approvals.ts';
import { waPhone } from '../../phones.rules.ts';
import { currencyBeside, isCurrency, neededCurrency, rateOf } from '../file/written-currencies.ts';
import { contactCodes, contactsOf } from './import-contacts.ts';
import { eachRow, type ImportedRow, importTemplate } from './import-kind.ts';
import { isVatOf, linesOf, type Paid, paidFor } from './order-amounts.ts';
import { askStatuses, toCredit } from './order-questions.ts';
import { amountReader, ordersIn, textIn } from './order-rows.ts';
import { isRefundedInPart, isSale, isStatus } from './order-statuses.ts';
import './order-numbers.rules.ts';

declare module '../../../ledger/records.ts' {
  interface Contact {
    /** The shared customer of all orders without a name. */
    storeDefault?: boolean;
    /** The source of the record. */
    src?: string;
  }
}

/** Its amounts are what was paid and not refunded, in the currency of the order. */
interface Order extends ImportedRow, Paid {
  order: string;
  date: string;
  name: string;
  phone: string;
  foreign?: { cur: string; rate: number } | undefined;
  /** What the file says about it. */
  status: string;
  /** Whether it becomes an invoice; nothing while the user has to say it. */
  isSale?: boolean | undefined;
  /** The invoice of an earlier file that has to be credited since, and by how much if the file says it. */
  credit?: { invoice: string; amount?: number | undefined } | undefined;
}

/** The further rows of an order have no order of their own. */
type OrderRow = Order | (ImportedRow & { order?: undefined });

/** Finds the customer of an order by phone number, or creates one. */
function storeCustomers(single: boolean): (order: Order) => string {
  const known = contactsOf('customer');
  const byPhone = new Map(known.toReversed().map((customer) => [waPhone(customer), customer.id]));
  const code = contactCodes('customer');
  let shared = known.find((customer) => customer.storeDefault)?.id;
  const open = (fields: Partial<Contact> & { ar: string }): string => {
    const id = uid();
    append(S.contacts, { id, kind: 'customer', code: code(), en: '', terms: 0, active: true, ...fields });
    return id;
  };
  return ({ name, phone }) => {
    const number = waPhone({ phone });
    if (single || !(number || name)) {
      shared ??= open({ ar: L('عملاء المتجر الإلكتروني', 'Online store customers'), storeDefault: true });
      return shared;
    }
    const found = number ? byPhone.get(number) : undefined;
    if (found) return found;
    const id = open({ ar: name || L(`عميل المتجر ${phone}`, `Store customer ${phone}`), phone, src: 'store' });
    byPhone.set(number, id);
    return id;
  };
}

/** The lines in money of the books, and those of an order in another currency. */
function bookedLines(row: Order, acc: string): Pick<SaleInput, 'lines' | 'fc'> {
  const { foreign } = row;
  const name = L(`طلب متجر رقم ${row.order}`, `Store order ${row.order}`);
  const lines = inCurrency(foreign?.cur, () => linesOf(row, name, acc));
  return foreign
    ? { lines: lines.map((line) => ({ ...line, price: bookedPrice(line.price, foreign.rate) })), fc: { ...foreign, lines } }
    : { lines };
}

/** What the invoice of an earlier file has too much, now that its order was cancelled or refunded. */
function creditFor(invoice: Sale, row: Order, isPart: boolean): Order['credit'] {
  const no = invoice.no || L('المسودة', 'the draft');
  const left = docTotals(invoice).total - creditedFor(invoice.id);
  if (isPart) return creditedFor(invoice.id) ? undefined : { invoice: no };
  const amount = r2(left - (row.isSale && row.total > 0 ? docTotals(bookedLines(row, '')).total : 0));
  return amount > halfUnit() ? { invoice: no, amount } : undefined;
}

/** Titles of columns that are neither read as statuses nor as currencies, whatever their cells look like. "Status name" is. */
const UNREAD =
  /^(?!.*(?:status|currency|حاله|عمله)).*(?:\b(?:city|country|region|address|method|gateway|products?|items?|names?|sku|coupon|company|carrier|notes?|source)\b|مدينه|دوله|منطقه|عنوان|طريقه|وسيله|منتج|صنف|اسم|شركه|كوبون|ملاحظ|مصدر)/;

export const ordersImport = importTemplate<OrderRow>({
  ar: 'طلبات المتجر الإلكتروني',
  en: 'Online store orders',
  ic: 'cart',
  d: [
    'ملف الطلبات المصدّر من سلة أو زد أو أي متجر: فاتورة مبيعات لكل طلب، بلا تكرار.',
    'The orders file exported from Salla, Zid or any store: one sales invoice per order, never twice.',
  ],
  right: 'sales.create',
  store: true,
  cols: [
    { key: 'order', ar: 'رقم الطلب', en: 'order', required: true },
    { key: 'date', ar: 'التاريخ', en: 'date', required: true, day: 'past' },
    { key: 'name', ar: 'اسم العميل', en: 'customer' },
    { key: 'first', ar: 'الاسم الأول', en: 'first name', extra: true },
    { key: 'last', ar: 'اسم العائلة', en: 'last name', extra: true },
    { key: 'phone', ar: 'الجوال', en: 'phone' },
    { key: 'total', ar: 'الإجمالي شامل الضريبة', en: 'total', n: 'amount' },
    {
      ...{ key: 'net', ar: 'الإجمالي قبل الضريبة', en: 'total before VAT', n: 'amount', extra: true },
      titles: [
        ...['total before tax', 'total excl vat', 'total excl tax', 'net total', 'net amount'],
        ...['الإجمالي بدون ضريبة', 'المجموع غير شامل الضريبة', 'الإجمالي غير شامل الضريبة', 'الصافي'],
      ],
    },
    { key: 'tax', ar: 'ضريبة القيمة المضافة', en: 'VAT', n: 'amount', extra: true },
    // "Quantity (- Refund)" is no refund.
    { key: 'qty', ar: 'الكمية', en: 'quantity', extra: true, aside: true },
    { key: 'refund', ar: 'المبلغ المسترجع', en: 'refunded amount', n: 'amount', extra: true, partOf: 'total' },
    { key: 'cur', ar: 'العملة', en: 'currency', extra: true, holds: () => isCurrency },
    { key: 'rate', ar: 'سعر الصرف', en: 'exchange rate', extra: true },
    { key: 'status', ar: 'الحالة', en: 'status', is: 'state', holds: () => isStatus },
    { key: 'payment', ar: 'حالة الدفع', en: 'payment status', extra: true, is: 'state', holds: () => isStatus },
    { key: 'delivery', ar: 'حالة التوصيل', en: 'delivery status', extra: true, is: 'state', holds: () => isStatus },
    { key: 'cancelled', ar: 'تاريخ الإلغاء', en: 'cancelled at', extra: true },
  ],
  oneOf: ['total', 'net'],
  // Refunds may stand beside the status of an order in a column of their own.
  asked: [['total', 'tax'], ['status', 'payment'], ['payment'], ['refund']],
  elsewhere: [[UNREAD, '', '']],
  relations: [
    { keys: ['net', 'tax', 'total'], fits: ([net = 0, vat = 0, total = 0]) => isVatOf(net, vat, Math.abs(net + vat - total)) },
    // A discount may be a tenth of the price like the VAT, but few orders have one.
    { keys: ['total', 'tax'], inMost: true, fits: ([total = 0, vat = 0]) => isVatOf(total - vat, vat) },
    { keys: ['net', 'tax'], inMost: true, fits: ([net = 0, vat = 0]) => isVatOf(net, vat) },
    { keys: ['total', 'tax'], inMost: true, fits: ([total = 0, vat = 0]) => isVatOf(total, vat) },
  ],
  ex: [
    ['204518', '2026-12-20', 'سارة المالكي', '0550003401', '345', 'تم التوصيل'],
    ['204519', '2026-12-20', 'عبدالله الشمري', '0550003402', '172.5', 'مكتمل'],
  ],
  check(rows, { map, titles, statuses }) {
    const orders = ordersIn(rows);
    const amountIn = amountReader([...orders.values()]);
    const answers = new Map(Object.entries({ ...S.settings.storeStatuses, ...statuses }));
    const imported = new Map(S.sales.map((sale) => [sale.ext, sale]));
    const seen = new Set<string>();
    const cancelled = titles[map['cancelled'] ?? -1] ?? '';
    return (row): OrderRow => {
      const order = row.code('order');
      const own = orders.get(row);
      if (!own) return { skip: L('صف آخر من الطلب نفسه', 'Another row of the same order') };
      if (!order) fail('رقم الطلب مطلوب', 'Order number required');
      const date = own.map((line) => line.date('date')).find(Boolean) ?? fail('التاريخ غير صحيح', 'Invalid date');
      const payment = textIn(own, 'payment');
      const said = [textIn(own, 'status'), payment, textIn(own, 'delivery')].filter(Boolean);
      const isCancelled = own.some((line) => line.date('cancelled'));
      const status = [...said, ...(isCancelled ? [cancelled] : [])].join(' · ');
      const sale = answers.get(status) ?? (!isCancelled && isSale(said, payment));
      const cur = sale ? neededCurrency(textIn(own, 'cur') || currencyBeside(textIn(own, 'total'))) : ownCurrency();
      const foreign = cur !== ownCurrency() ? { cur, rate: rateOf(row, cur) } : undefined;
      const { total, vat, refund } = inCurrency(cur, () => {
        const paid = paidFor((key) => amountIn(own, key));
        const refunded = Math.abs(amountIn(own, 'refund') ?? 0);
        const left = r2(paid.total - refunded);
        return { total: left, refund: refunded, vat: paid.vat && r2((paid.vat * left) / paid.total) };
      });
      const name = textIn(own, 'name') || [textIn(own, 'first'), textIn(own, 'last')].filter(Boolean).join(' ');
      const phone = own.map((line) => line.code('phone')).find(Boolean) ?? '';
      const found: Order = { order, date, name, phone, total, vat, foreign, status, isSale: sale };
      if (sale === undefined)
        return {
          ...found,
          skip: L('هل يصبح فاتورة؟', 'Does it become an invoice?'),
          choice: { list: 'orderStatuses', value: '', isOpen: true },
        };
      const isPart = sale && !refund && isRefundedInPart(said);
      const invoice = imported.get(`store:${order}`);
      const credit = invoice && (!sale || refund || isPart) ? creditFor(invoice, found, isPart) : undefined;
      const repeated = seen.has(order);
      seen.add(order);
      const skip =
        (repeated && L('مكرر في الملف', 'Repeated in the file')) ||
        (credit &&
          L(`استورد بالفاتورة ${ltr(credit.invoice)}: أصدر لها إشعاراً دائناً`, `Imported as ${credit.invoice}: credit it`)) ||
        (invoice && L('مستورد من قبل', 'Already imported')) ||
        (!sale && L('حالة الطلب: ', 'Order status: ') + status) ||
        (total <= 0 && (refund ? L('استُرد كله', 'Refunded in full') : L('بدون مبلغ', 'No amount')));
      if (skip) return { ...found, credit, skip };
      const warn = L('استُرد جزء منه: أصدر إشعاراً دائناً بالمسترد', 'Refunded in part: issue a credit note for what was refunded');
      return { ...found, ...(isPart && { warn }) };
    };
  },
  compared: (rows) => {
    const orders = rows.flatMap((row) => (row.order === undefined ? [] : row));
    return html`${askStatuses(orders)}${toCredit(orders)}`;
  },
  *post(rows, { acc, issue, single, statuses }) {
    const customer = storeCustomers(single);
    const revenue = acc || role('sales_rev');
    if (Object.keys(statuses).length) keep(S.settings).storeStatuses = { ...S.settings.storeStatuses, ...statuses };
    yield* eachRow(rows, (row) => {
      if (row.order === undefined) return;
      const { order, date } = row;
      const draft = saveSale({
        ct: customer(row),
        date,
        due: date,
        ref: order,
        ext: `store:${order}`,
        notes: L(`طلب متجر إلكتروني رقم ${order}`, `Store order ${order}`),
        ...bookedLines(row, revenue),
      });
      if (issue) gate('sales', draft, L(`طلب متجر ${order}`, `Store order ${order}`), () => issueSale(draft.id));
    });
  },
});
