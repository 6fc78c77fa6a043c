import { append } from '../../../kernel/atomic.ts';
import { uid } from '../../../kernel/random.ts';
import { S } from '../../../kernel/state.ts';
import { fail, L } from '../../../kernel/texts.ts';
import { issueSale, saveSale } from '../../../ledger/documents/sales.ts';
import { role } from '../../../ledger/lookups.ts';
import { r4 } from '../../../ledger/money.ts';
import type { Contact } from '../../../ledger/records.ts';
import { gate } from '../../../tenancy/approvals/approvals.ts';
import { waPhone } from '../../phones.rules.ts';
import { contactCodes, contactsOf } from './import-contacts.ts';
import { eachRow, type ImportedRow, importTemplate } from './import-kind.ts';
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
  total: number;
}

/** Order statuses that are not sales. */
const NO_SALE = /ملغ|الغاء|إلغاء|cancel|refund|مسترجع|مرتجع|failed|فشل|بانتظار الدفع|pending payment/i;

/** The VAT rate included in order totals, in percent. */
export const storeRate = (): number => S.settings.taxes.find((tax) => tax.code === 'S')?.rate ?? 15;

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

export const ordersImport = importTemplate<Order>({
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
    { key: 'phone', ar: 'الجوال', en: 'phone' },
    { key: 'total', ar: 'الإجمالي شامل الضريبة', en: 'total', required: true, n: 'amount' },
    { key: 'status', ar: 'الحالة', en: 'status' },
  ],
  ex: [
    ['204518', '2026-12-20', 'سارة المالكي', '0550003401', '345', 'تم التوصيل'],
    ['204519', '2026-12-20', 'عبدالله الشمري', '0550003402', '172.5', 'مكتمل'],
  ],
  check() {
    const imported = new Set(S.sales.map((sale) => sale.ext));
    const seen = new Set<string>();
    return (row) => {
      const [order, date, status] = [row.text('order'), row.date('date'), row.text('status')];
      if (!order) fail('رقم الطلب مطلوب', 'Order number required');
      if (!date) fail('التاريخ غير صحيح', 'Invalid date');
      const total = row.amount('total') ?? 0;
      const repeated = seen.has(order);
      seen.add(order);
      const skip =
        (repeated && L('مكرر في الملف', 'Repeated in the file')) ||
        (imported.has(`store:${order}`) && L('مستورد من قبل', 'Already imported')) ||
        (NO_SALE.test(status) && L('حالة الطلب: ', 'Order status: ') + status) ||
        (total <= 0 && L('بدون مبلغ', 'No amount'));
      return { order, date, name: row.text('name'), phone: row.text('phone'), total, ...(skip && { skip }) };
    };
  },
  *post(rows, { acc, issue, single }) {
    const customer = storeCustomers(single);
    const revenue = acc || role('sales_rev');
    const share = 1 + storeRate() / 100;
    yield* eachRow(rows, (row) => {
      const { order, date, total } = row;
      const line = {
        desc: L(`طلب متجر رقم ${order}`, `Store order ${order}`),
        qty: 1,
        price: r4(total / share),
        tax: 'S',
        acc: revenue,
      };
      const draft = saveSale({
        ct: customer(row),
        date,
        due: date,
        ref: order,
        ext: `store:${order}`,
        notes: L(`طلب متجر إلكتروني رقم ${order}`, `Online store order ${order}`),
        lines: [line],
      });
      if (issue) gate('sales', draft, L(`طلب متجر ${order}`, `Store order ${order}`), () => issueSale(draft.id));
    });
  },
});
