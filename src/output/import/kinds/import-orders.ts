/*
 * Turns the rows of a store's order file into one sales invoice per order. `check` first looks at
 * the file as a whole, to group rows into orders and to settle statuses, columns, VAT and the
 * store, and then judges row by row; one row stands for its order and the others are skipped. What
 * can't be decided comes back as a skipped row with an open question, which `compared` shows.
 * `post` stores the answers in the settings, where the next `check` finds them, and then saves
 * and, if wanted, issues the invoices.
 */
import { append, keep } from '../../../kernel/atomic.ts';
import { html } from '../../../kernel/html.ts';
import { uid } from '../../../kernel/random.ts';
import { S } from '../../../kernel/state.ts';
import { fail, L, ltr } from '../../../kernel/texts.ts';
import { bookedAmount, inCurrency } from '../../../ledger/documents/exchange.ts';
import { issueSale, saveSale } from '../../../ledger/documents/sales.ts';
import { role } from '../../../ledger/lookups.ts';
import { fmt } from '../../../ledger/money.ts';
import { checkDate } from '../../../ledger/posting/posting.ts';
import type { Contact, Sale } from '../../../ledger/records.ts';
import { cur as ownCurrency } from '../../../shell/cells.ts';
import { gate } from '../../../tenancy/approvals/approvals.ts';
import { waPhone } from '../../phones.rules.ts';
import { type FileRow, once } from '../file/import-rows.ts';
import { currencyBeside, isCurrency, neededCurrency, rateOf } from '../file/written-currencies.ts';
import { contactCodes, contactsOf } from './import-contacts.ts';
import { eachRow, type ImportedRow, importTemplate } from './import-kind.ts';
import { addedTo, areWithVat, creditFor, linesOf, paidFor } from './order-amounts.ts';
import { amountColumns } from './order-figures.ts';
import { invoiceOf, invoiceWith, type OrderSigns, orderExt } from './order-numbers.rules.ts';
import { askRows, askStatuses, toAdd, toCredit } from './order-questions.ts';
import { amountReader, columnsOfRows, endsInSums, haveArticles, type Order, ordersIn } from './order-rows.ts';
import { isSale, isStatus, meaningsOf, soldRows } from './order-statuses.ts';
import { ANY_STORE, areOfRows, askStore, storeFile, storeOf } from './order-stores.ts';

declare module '../../../ledger/records.ts' {
  interface Contact {
    /** The shared customer of all orders without a name. */
    storeDefault?: boolean;
    /** The source of the record. */
    src?: string;
  }
}

/** The further rows of an order have no order of their own. */
type OrderRow = Order | (ImportedRow & { order?: undefined });

/** Finds the customer of an order by phone number, or creates one. Orders without phone and name share one. */
function storeCustomers(): (name: string, phone: string) => string {
  // Phones are compared in the form that `waPhone` gives them, so two spellings of one number
  // meet. The shared customer has a fixed key instead.
  const keyOf = (customer: Contact): string => (customer.storeDefault ? 'store' : waPhone(customer));
  // Later entries of a `Map` replace earlier ones, so the reversed list lets the first of several
  // customers with the same phone win.
  const known = contactsOf('customer').toReversed();
  const ids = new Map(known.map((customer) => [keyOf(customer), customer.id]));
  const code = contactCodes('customer');
  return (name, phone) => {
    // A phone counts even without a name. A name alone gives an empty key, which is never looked
    // up: such an order gets a new customer, since two people may have the same name.
    const key = waPhone({ phone }) || (name ? '' : 'store');
    const found = key && ids.get(key);
    if (found) return found;
    const id = uid();
    const fields =
      key === 'store'
        ? { ar: L('عملاء المتجر الإلكتروني', 'Online store customers'), storeDefault: true }
        : { ar: name || L(`عميل المتجر ${phone}`, `Store customer ${phone}`), phone, src: 'store' };
    append(S.contacts, { id, kind: 'customer', code: code(), en: '', terms: 0, active: true, ...fields });
    // Further orders of the same run must find this customer, which is why one function has to
    // serve the whole run.
    ids.set(key, id);
    return id;
  };
}

/** Titles of columns that are neither read as statuses nor as currencies, whatever their cells look like. "Status name" is. */
const UNREAD =
  /^(?!.*(?:status|currency|حاله|عمله)).*(?:\b(?:city|country|region|address|method|gateway|products?|items?|names?|sku|coupon|company|carrier|notes?|source|payment type)\b|مدينه|دوله|منطقه|عنوان|طريقه|وسيله|نوع دفع|منتج|صنف|اسم|شركه|كوبون|ملاحظ|مصدر)/;

/** What became of an order that is in the books already. */
function importedAs({ no }: Sale, { credit, added }: Pick<Order, 'credit' | 'added'>): string {
  // Nothing to credit and nothing to add means that the invoice fits the order. A draft has no
  // number yet and can't be credited, so it is dealt with before the messages that name one.
  if (!credit && !added) return L('مستورد من قبل', 'Already imported');
  if (!no) return L('سبق استيراده كمسودة: احذفها', 'Imported as a draft: delete it');
  return credit
    ? L(`سبق استيراده بالفاتورة ${ltr(no)}: أصدر لها إشعاراً دائناً`, `Imported as ${no}: credit it`)
    : L(`سبق استيراده بالفاتورة ${ltr(no)}: زاد مبلغه بعدها`, `Imported as ${no}: its total has gone up`);
}

/** What tells whether the orders of a file were imported before, and with which store. */
function* earlierSigns(
  orders: ReadonlyMap<FileRow, readonly FileRow[]>,
  amountIn: ReturnType<typeof amountReader>,
): Generator<OrderSigns> {
  // The store isn't known at this point, as these signs serve to find it, so the keys are made for
  // any store.
  for (const [row, own] of orders) {
    const total = amountIn(own, 'total') ?? 0;
    yield { ext: orderExt(ANY_STORE, row.text('order')), date: row.date('date'), total, phone: row.text('phone') };
  }
}

/**
 * `check` reads the cells by the keys of `cols`, so a renamed key has to be changed there too. A
 * file may have `net` in place of `total`.
 */
export const ordersImport = importTemplate<OrderRow>({
  ar: 'طلبات المتجر الإلكتروني',
  en: 'Online store orders',
  ic: 'cart',
  d: [
    'ملف الطلبات المصدّر من سلة أو زد أو أي متجر: فاتورة مبيعات لكل طلب، بلا تكرار.',
    'The orders file exported from Salla, Zid or any store: one sales invoice per order, never twice.',
  ],
  right: 'sales.create',
  cols: [
    {
      ...{ key: 'order', ar: 'رقم الطلب', en: 'order', required: true },
      titles: ['receipt no', 'receipt number', 'رقم الإيصال'],
      // Some stores call the number of an order its name.
      holds: () => (text) => /^#\d+$/.test(text),
    },
    {
      ...{ key: 'date', ar: 'التاريخ', en: 'date', required: true, day: 'past' },
      // Orders that are paid on delivery have no day of payment.
      titles: ['created at', 'date created', 'تاريخ الإنشاء'],
    },
    { key: 'name', ar: 'اسم العميل', en: 'customer' },
    { key: 'first', ar: 'الاسم الأول', en: 'first name', extra: true },
    { key: 'last', ar: 'اسم العائلة', en: 'last name', extra: true },
    { key: 'phone', ar: 'الجوال', en: 'phone' },
    {
      ...{ key: 'total', ar: 'الإجمالي شامل الضريبة', en: 'total', n: 'amount' },
      question: [
        'أي عمود فيه قيمة البيع مع التوصيل والضريبة، دون الإكرامية والتأمين والأرصدة السابقة؟',
        'Which column has the value of the sale with delivery and VAT, without tips, deposits or earlier balances?',
      ],
    },
    {
      ...{ key: 'net', ar: 'الإجمالي قبل الضريبة', en: 'total before VAT', n: 'amount', extra: true },
      titles: [
        ...['total before tax', 'total excl vat', 'total excl tax', 'net total', 'net amount'],
        ...['الإجمالي بدون ضريبة', 'المجموع غير شامل الضريبة', 'الإجمالي غير شامل الضريبة', 'الصافي'],
      ],
    },
    {
      ...{ key: 'tax', ar: 'ضريبة القيمة المضافة', en: 'VAT', n: 'amount', extra: true },
      question: [
        'أي عمود فيه ضريبة البيع نفسه، لا ضريبة الرسوم؟',
        'Which column has the VAT of the sale itself, not that of fees?',
      ],
    },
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
  amounts: amountColumns,
  endsInSums,
  ex: [
    ['204518', '2026-12-20', 'سارة المالكي', '0550003401', '345', 'تم التوصيل'],
    ['204519', '2026-12-20', 'عبدالله الشمري', '0550003402', '172.5', 'مكتمل'],
  ],
  check(rows, pending) {
    const { map, titles, statuses } = pending;
    const orders = ordersIn(rows);
    // Later entries win, so an answer for this file overrides a remembered one.
    const answers = new Map(Object.entries({ ...S.settings.storeStatuses, ...statuses }));
    const areArticles = haveArticles([...orders.values()], titles);
    // Leaves out articles that weren't sold: a shirt of 230 that was cancelled beside a delivered
    // bag of 115 leaves 115. The amounts below are judged on what is left, so this has to come
    // first.
    const sold = new Map([...orders].map(([row, own]) => [row, soldRows(own, answers, areArticles)]));
    const isOfRows = areOfRows(pending);
    const total = map['total'] === undefined ? 'net' : 'total';
    const { ofRows, unclear } = columnsOfRows([...sold.values()], { titles, map, isOfRows });
    const amountIn = amountReader(ofRows);
    const store = storeOf(pending, earlierSigns(sold, amountIn));
    // Whether totals include VAT is decided once from the pairs of the whole file, not for each
    // order by itself.
    const withVat = areWithVat([...sold.values()].map((own) => [amountIn(own, 'total'), amountIn(own, 'tax')]));
    const seen = new Set<string>();
    return (row): OrderRow => {
      const order = row.code('order');
      // The map is keyed by the row object that stands for an order, so a further row finds
      // nothing here.
      const own = orders.get(row);
      if (!own) return { skip: L('صف آخر من الطلب نفسه', 'Another row of the same order') };
      if (!order) fail('رقم الطلب مطلوب', 'Order number required');
      // Many files fill in the day or the phone only in one row of an order, so the first row that
      // has it is taken.
      const rowWith = (key: string): FileRow => own.find((line) => line.text(key)) ?? row;
      const text = (key: string, lines = own): string => lines.find((line) => line.text(key))?.text(key) ?? '';
      const date = rowWith('date').date('date') || fail('التاريخ غير صحيح', 'Invalid date');

      const left = sold.get(row) ?? own;
      const payment = text('payment', left);
      const said = [text('status', left), payment, text('delivery', left)].filter(Boolean);
      const isCancelled = left.some((line) => line.date('cancelled'));
      // This text is also the key of the answers, so a change to its form would lose those already
      // stored. A cancellation adds the title of its column, as in "Delivered · Paid · Cancelled
      // at".
      const status = [...said, isCancelled && titles[map['cancelled'] ?? -1]].filter(Boolean).join(' · ');
      const meanings = meaningsOf(said, payment);
      // An answer of the user outweighs even a day of cancellation. False means no invoice, while
      // undefined means that nobody knows yet and leads to the question below.
      const sale = answers.get(status) ?? (!isCancelled && isSale(meanings));

      const cur = sale ? neededCurrency(text('cur') || currencyBeside(text('total'))) : ownCurrency();
      // The total of an order may only stand beside its first article, which was cancelled.
      const priced = text(total, left) ? left : own;
      const paid = inCurrency(cur, () => paidFor((key) => amountIn(priced, key), withVat));
      // Tills have a receipt of its own for a refund.
      const written = amountIn(priced, 'total') ?? amountIn(priced, 'net') ?? 0;
      // Undefined stands for a partial refund whose amount the file doesn't tell. It must stay
      // distinct from 0, as the warning at the end depends on it.
      const refund = paid.refund || (meanings.has('part') ? undefined : 0);
      const name = text('name') || [text('first'), text('last')].filter(Boolean).join(' ');
      const phone = rowWith('phone').code('phone');
      const foreign = cur === ownCurrency() ? undefined : { cur, rate: rateOf(row, cur) };
      const ext = orderExt(store, order);
      const found: Order = { ...paid, refund, order, ext, date, name, phone, foreign, status, isSale: sale };
      const choice = { list: 'orderStatuses', value: '', isOpen: true };
      if (sale === undefined) return { ...found, skip: L('هل يصبح فاتورة؟', 'Does it become an invoice?'), choice };
      const amounts = left.flatMap((line) => line.amount(total) ?? []);
      // Rows of 150 and 150 may mean 300 or 150 written twice. Different amounts, a single row or
      // a total of 0 raise no such doubt.
      if (sale && unclear.includes(total) && written && amounts.length > 1 && new Set(amounts).size < 2) found.equal = amounts;
      if (found.equal && isOfRows === undefined) return { ...found, skip: L('كم بلغ ثمنه؟', 'What did it cost?'), choice };

      // Invoices are compared in the currency of the books: 115 at a rate of 12.2 is looked for as
      // 1403.
      const same = invoiceOf({ ext, date, phone, total: bookedAmount(paid.total, foreign?.rate ?? 1) });
      const other = same ? undefined : invoiceWith(ext);
      // The number is known but the rest doesn't fit, so it may be an order of another store. An
      // empty `store` is an answer too, which is why it is compared with undefined.
      if (other && sale && pending.store === undefined)
        return { ...found, other, skip: L('من أي متجر؟', 'Which store?'), choice };
      // Whoever has named the store has said that this is the same order.
      const invoice = same ?? (pending.store === undefined ? undefined : other);
      const credit = invoice && creditFor(invoice, found);
      const added = invoice && addedTo(invoice, found);
      // The first reason wins. An order with an invoice comes before its status, so that a
      // cancelled one says "credit it" and not just "Cancelled".
      const skip =
        (invoice && importedAs(invoice, { credit, added })) ||
        (written < 0 &&
          L(`استرجاع ${ltr(fmt(-written))}: أصدر به إشعاراً دائناً`, `Refund of ${fmt(-written)}: issue a credit note`)) ||
        (!sale && L('حالة الطلب: ', 'Order status: ') + status) ||
        (!paid.total && (paid.refund ? L('استُرد كله', 'Refunded in full') : L('بدون مبلغ', 'No amount')));
      if (skip) return { ...found, credit, added, skip };
      // Comes after the reasons for skipping, so an order that was imported long ago doesn't fail
      // because its month is locked by now.
      once(seen, order);
      checkDate(date);
      const warn = L('استُرد جزء منه: أصدر إشعاراً دائناً بالمسترد', 'Refunded in part: issue a credit note for what was refunded');
      return { ...found, ...(refund === undefined && { warn }) };
    };
  },
  compared(rows, pending) {
    // Further rows of an order have nothing to ask or to credit.
    const orders = rows.filter((row) => row.order !== undefined);
    return html`
      ${askStore(orders, pending)}
      ${askStatuses(orders)}
      ${askRows(orders, areOfRows(pending))}
      ${toCredit(orders)}
      ${toAdd(orders)}
    `;
  },
  *post(rows, pending) {
    const { acc, issue, single, statuses, store, isOfRows } = pending;
    const customerOf = storeCustomers();
    const revenue = acc || role('sales_rev');
    // The answers are stored before the first invoice, and `check` reads them for later files.
    // Earlier answers are spread first, so they stay unless the same status was answered again.
    if (Object.keys(statuses).length) keep(S.settings).storeStatuses = { ...S.settings.storeStatuses, ...statuses };
    // An empty name is stored as well, since it stands for the first store.
    if (store !== undefined) keep(S.settings).storeFiles = { ...S.settings.storeFiles, [storeFile(pending)]: store };
    if (isOfRows !== undefined) keep(S.settings).storeRows = { ...S.settings.storeRows, [storeFile(pending)]: isOfRows };
    yield* eachRow(rows, (row) => {
      if (row.order === undefined) return;
      const { order, ext, date, name, phone } = row;
      const notes = L(`طلب متجر إلكتروني رقم ${order}`, `Store order ${order}`);
      // Without name and phone the shared customer is found, which is how one customer serves all
      // orders.
      const ct = single ? customerOf('', '') : customerOf(name, phone);
      const document = { ct, date, due: date, ref: order, ext, notes };
      // `ext` carries the store and the number, by which the next file recognises the order; `ref`
      // has the number as the file writes it. Without `issue` the sale stays a draft.
      const draft = saveSale({ ...document, ...linesOf(row, notes, revenue) });
      if (issue) gate('sales', draft, notes, () => issueSale(draft.id));
    });
  },
});
