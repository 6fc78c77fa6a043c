import { append, keep } from '../../../kernel/atomic.ts';
import { html } from '../../../kernel/html.ts';
import { uid } from '../../../kernel/random.ts';
import { S } from '../../../kernel/state.ts';
import { fail, L, ltr } from '../../../kernel/texts.ts';
import { bookedPrice, inCurrency } from '../../../ledger/documents/exchange.ts';
import { issueSale, type SaleInput, saveSale } from '../../../ledger/documents/sales.ts';
import { creditedFor } from '../../../ledger/documents/settled.ts';
import { role } from '../../../ledger/lookups.ts';
import { curDP, fmt, halfUnit, r2 } from '../../../ledger/money.ts';
import { docTotals, lineCalc } from '../../../ledger/posting/lines.ts';
import type { Contact, Sale, SaleLine } from '../../../ledger/records.ts';
import { tax } from '../../../ledger/taxes.ts';
import { cur as ownCurrency } from '../../../shell/cells.ts';
import { gate } from '../../../tenancy/approvals/approvals.ts';
import { waPhone } from '../../phones.rules.ts';
import { neededCurrency, rateOf } from '../file/written-currencies.ts';
import { contactCodes, contactsOf } from './import-contacts.ts';
import { eachRow, type ImportedRow, importTemplate } from './import-kind.ts';
import { askStatuses, toCredit } from './order-questions.ts';
import { amountReader, ordersIn, textIn } from './order-rows.ts';
import { isRefundedInPart, isSale } from './order-statuses.ts';
import './order-numbers.rules.ts';

declare module '../../../ledger/records.ts' {
  interface Contact {
    /** The shared customer of all orders without a name. */
    storeDefault?: boolean;
    /** The source of the record. */
    src?: string;
  }
}

interface Order extends ImportedRow {
  order: string;
  date: string;
  name: string;
  phone: string;
  /** What was paid and not refunded, with VAT, in the currency of the order. */
  total: number;
  /** The VAT in it; without one, all of it is at the usual rate. */
  vat?: number | undefined;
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

/** The VAT rate included in order totals, in percent. */
export const storeRate = (): number => tax('S').rate;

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

/** The smallest unit of the currency. */
const unit = (): number => 10 ** -curDP();

/** The lines of an invoice with exactly the total and the VAT of an order. */
function linesOf({ order, total, vat }: Order, acc: string): SaleLine[] {
  const rate = storeRate();
  const line = (desc: string, price: number, tax: string): SaleLine => ({ desc, qty: 1, price, tax, acc });
  const name = L(`طلب متجر رقم ${order}`, `Store order ${order}`);
  if (rate && vat === 0) return [line(name, total, 'Z')];
  const taxed = vat ? r2((vat * (100 + rate)) / rate) : total;
  // Only some of the goods have VAT, unless the store has just rounded otherwise.
  const isMixed = total - taxed > Math.max(0.01 * total, (unit() * (100 + rate)) / rate);
  const due = isMixed ? taxed : total;
  const net = r2(due / (1 + rate / 100));
  // No net price reaches some totals.
  const first = [net, r2(net - unit())]
    .map((price) => line(name, price, 'S'))
    .find((taxedLine) => lineCalc(taxedLine).total <= due + unit() / 2);
  const lines = first && first.price > 0 ? [first] : [];
  const rest = r2(total - docTotals({ lines }).total);
  if (!rest) return lines;
  return [...lines, isMixed ? line(L('دون ضريبة', 'Without VAT'), rest, 'Z') : line(L('فرق تقريب', 'Rounding'), rest, 'O')];
}

/** The lines in money of the books, and those of an order in another currency. */
function bookedLines(row: Order, acc: string): Pick<SaleInput, 'lines' | 'fc'> {
  const { foreign } = row;
  const lines = inCurrency(foreign?.cur, () => linesOf(row, acc));
  return foreign
    ? { lines: lines.map((line) => ({ ...line, price: bookedPrice(line.price, foreign.rate) })), fc: { ...foreign, lines } }
    : { lines };
}

/** What an order has cost with VAT, and its VAT. Some stores have their total before VAT. */
function paidFor(amountOf: (key: string) => number | undefined): { total: number; vat?: number | undefined } {
  const rate = storeRate() / 100;
  const [vat, net] = [amountOf('tax'), amountOf('net')];
  const total = amountOf('total') ?? (net === undefined ? 0 : r2(net + (vat ?? net * rate)));
  if (!vat || total <= 0) return { total, vat };
  const included = (total * rate) / (1 + rate);
  const most = (share: number): number => share * (1 + rate / 2) + unit();
  if (vat <= most(included)) return { total, vat };
  if (vat > most(total * rate))
    fail(
      `ضريبة ${fmt(vat)} أكبر من ${storeRate()}% من الإجمالي ${fmt(total)}`,
      `VAT of ${fmt(vat)} is more than ${storeRate()}% of the total ${fmt(total)}`,
    );
  return { total: r2(total + vat), vat };
}

/** What the invoice of an earlier file has too much, now that its order was cancelled or refunded. */
function creditFor(invoice: Sale, row: Order, isPart: boolean): Order['credit'] {
  const no = invoice.no || L('المسودة', 'the draft');
  const left = docTotals(invoice).total - creditedFor(invoice.id);
  if (isPart) return creditedFor(invoice.id) ? undefined : { invoice: no };
  const amount = r2(left - (row.isSale && row.total > 0 ? docTotals(bookedLines(row, '')).total : 0));
  return amount > halfUnit() ? { invoice: no, amount } : undefined;
}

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
    {
      ...{ key: 'order', ar: 'رقم الطلب', en: 'order', required: true },
      titles: ['معرف الطلب', 'رقم الأوردر', 'order reference', 'order name'],
    },
    {
      ...{ key: 'date', ar: 'التاريخ', en: 'date', required: true, day: 'past' },
      titles: ['تاريخ ووقت الطلب', 'date created', 'order placed', 'placed on', 'placed at', 'ordered at', 'ordered on'],
    },
    { key: 'name', ar: 'اسم العميل', en: 'customer', titles: ['full name', 'billing name', 'اسم المستلم', 'الاسم'] },
    { key: 'first', ar: 'الاسم الأول', en: 'first name', extra: true },
    { key: 'last', ar: 'اسم العائلة', en: 'last name', extra: true, titles: ['family name', 'surname', 'الاسم الأخير'] },
    { key: 'phone', ar: 'الجوال', en: 'phone', titles: ['رقم الجوال', 'phone number', 'mobile number'] },
    { key: 'total', ar: 'الإجمالي شامل الضريبة', en: 'total', n: 'amount' },
    {
      ...{ key: 'net', ar: 'الإجمالي قبل الضريبة', en: 'total before VAT', n: 'amount', extra: true },
      titles: [
        ...['total before tax', 'total excl vat', 'total excl tax', 'total excluding vat', 'net total', 'net amount'],
        ...['الإجمالي بدون ضريبة', 'المجموع غير شامل الضريبة', 'الإجمالي غير شامل الضريبة', 'المجموع قبل الضريبة', 'الصافي'],
      ],
    },
    {
      ...{ key: 'tax', ar: 'ضريبة القيمة المضافة', en: 'VAT', n: 'amount', extra: true },
      titles: ['الضريبة', 'مبلغ الضريبة', 'إجمالي الضريبة', 'tax', 'taxes', 'total tax', 'vat amount', 'tax amount', 'total vat'],
    },
    {
      ...{ key: 'refund', ar: 'المبلغ المسترجع', en: 'refunded amount', n: 'amount', extra: true },
      titles: ['المبلغ المسترد', 'المبلغ المرتجع', 'refund', 'refunded', 'refund amount', 'total refunded', 'amount refunded'],
    },
    { key: 'cur', ar: 'العملة', en: 'currency', extra: true },
    { key: 'rate', ar: 'سعر الصرف', en: 'exchange rate', extra: true },
    { key: 'status', ar: 'الحالة', en: 'status' },
    { key: 'payment', ar: 'حالة الدفع', en: 'payment status', extra: true, titles: ['حالة السداد', 'financial status'] },
    {
      ...{ key: 'delivery', ar: 'حالة التوصيل', en: 'delivery status', extra: true },
      titles: ['حالة الشحن', 'حالة التسليم', 'fulfillment status', 'fulfilment status', 'shipping status', 'shipment status'],
    },
    {
      ...{ key: 'cancelled', ar: 'تاريخ الإلغاء', en: 'cancelled at', extra: true },
      titles: ['canceled at', 'cancelled on', 'canceled on', 'cancellation date', 'cancelled date'],
    },
  ],
  oneOf: ['total', 'net'],
  relations: [
    {
      keys: ['net', 'tax', 'total'],
      fits: ([net = 0, vat = 0, total = 0]) => (vat ? Math.abs(net + vat - total) < 0.011 : undefined),
    },
    {
      keys: ['tax', 'total'],
      fits: ([vat = 0, total = 0]) => (vat ? Math.abs((total * storeRate()) / (100 + storeRate()) - vat) < 0.011 : undefined),
    },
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
      const cur = sale ? neededCurrency(textIn(own, 'cur')) : ownCurrency();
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
