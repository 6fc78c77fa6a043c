import { ltr } from '../../kernel/texts.ts';
import { addSum, type Books, joined, parted } from '../books.ts';
import { fmt, halfUnit, r2, r4, SAME_QTY, sum, sumQty } from '../money.ts';
import { isManual } from '../posting/collections.ts';
import { counterLinesOf, DUES, type Due, duesOf, isWholeReturn } from '../posting/dues.ts';
import { docTotals, exactValue } from '../posting/lines.ts';
import { leftOnAccount, usedBy, usedOf } from '../posting/on-account.ts';
import { isOfOther } from '../posting/same-party.ts';
import { HIGH_FEE, isExchange, isFeeLower, NO_EXCHANGE, SAME_ACCOUNT } from '../posting/voucher-entry.ts';
import type { Bill, Sale, SaleLine, StockDoc, StockDocLine } from '../records.ts';
import { addBookRule, type Wrong } from './book-rules.ts';
import { addUnique } from './unique-keys.ts';

/** Limits for payments, credit notes and invoicing. */

/** The open balance of invoices and bills. Negative when too much was settled, or when a cancelled document was paid. */
addSum('open', {
  *sales(d) {
    if (d.status !== 'issued') return;
    if (d.kind === 'inv') yield [d.id, docTotals(d).total];
    else if (d.orig) yield [d.orig, -docTotals(d).total];
  },
  *bills(d) {
    if (d.status === 'approved') yield [d.id, docTotals(d).total - (d.wht ?? 0)];
  },
  *vouchers({ status, alloc = [] }) {
    if (status === 'posted') for (const { doc, amt } of alloc) yield [doc, -amt];
  },
  offsets: ({ doc, amt, until }) => (until ? [] : [[doc, -amt]]),
});

const cancelledAndPaid = (no: string): Pick<Wrong, 'ar' | 'en'> => ({
  ar: `سُدد المستند ${no} وأُلغي في الوقت نفسه. راجعه ثم أعد المحاولة`,
  en: `${no || 'A document'} was paid and cancelled at the same time. Check it and try again`,
});

addBookRule('open', {
  whilePosted: true,
  touches: {
    sales: ({ id, orig }) => [id, ...(orig ? [orig] : [])],
    bills: ({ id }) => [id],
    vouchers: ({ alloc = [] }) => alloc.map((part) => part.doc),
    offsets: ({ doc }) => [doc],
  },
  check(id, books) {
    const by = -r2(books.sum('open', id));
    if (by <= halfUnit()) return undefined;
    const d = books.find('sales', id) ?? books.find('bills', id);
    if (d?.status !== 'issued' && d?.status !== 'approved') return { ...cancelledAndPaid(d?.no ?? ''), by };
    return {
      ar: `المبالغ المسددة والإشعارات على ${d.no} تتجاوز قيمتها بمقدار ${fmt(by)}`,
      en: `Payments and credit notes for ${d.no} exceed its total by ${fmt(by)}`,
      by,
    };
  },
});

/** The delivery of an invoice that comes to nothing would count as invoiced. */
addBookRule('amount', {
  whilePosted: true,
  changesOnly: true,
  touches: {
    sales: ({ id, status }) => (status === 'issued' ? [id] : []),
    bills: ({ id, status }) => (status === 'approved' ? [id] : []),
  },
  check(id, books) {
    const document = books.find('sales', id) ?? books.find('bills', id);
    return !document || docTotals(document).total > 0
      ? undefined
      : { ar: 'إجمالي المستند يجب أن يكون أكبر من صفر', en: 'Document total must be greater than zero' };
  },
});

/** A voucher settles documents of its own party, up to its amount. */
addBookRule('allocation', {
  whilePosted: true,
  touches: { vouchers: ({ id }) => [id] },
  check(id, books) {
    const voucher = books.find('vouchers', id);
    if (voucher?.status !== 'posted' || !voucher.alloc?.length) return undefined;
    const { no, kind, ct, amount, fxAdj = 0, alloc } = voucher;
    const ofOtherParty = alloc.some(({ doc }) => books.find(kind === 'rcpt' ? 'sales' : 'bills', doc)?.ct !== ct);
    if (ofOtherParty) return { ar: `السند ${no} يسدد مستند طرف آخر`, en: `Voucher ${no} settles a document of another party` };
    const by = r2(sum(alloc, (part) => part.amt) - amount - fxAdj);
    if (by <= halfUnit()) return undefined;
    return { ar: `المبالغ الموزعة في السند ${no} أكبر من مبلغه`, en: `Amounts allocated by voucher ${no} exceed it`, by };
  },
});

/** What was used of each amount on account. */
addSum('offset', { offsets: (offset) => (offset.until ? [] : [[joined(offset.from, offset.ct), usedBy(offset)]]) });

/** Two people can't use the same payment in advance at the same time, nor one use it while the other cancels it. */
addBookRule('on account', {
  touches: {
    offsets: ({ from, ct }) => [joined(from, ct)],
    vouchers: ({ id, ct }) => (ct ? [joined(id, ct)] : []),
    entries: (entry) => (entry.reversedBy && isManual(entry) ? entry.lines.map(({ ct }) => joined(entry.id, ct)) : []),
  },
  check(key, books) {
    const [from = '', ct = ''] = parted(key);
    const used = usedOf(from, ct, books);
    const by = used && r2(used - leftOnAccount(from, ct, books));
    if (by <= halfUnit()) return undefined;
    const no = (books.find('vouchers', from) ?? books.find('entries', from))?.no ?? '';
    return {
      ar: `خُصم من الفواتير ${fmt(used)} من ${no}، وهو أكثر من المتاح على الحساب بمقدار ${fmt(by)}`,
      en: `${fmt(used)} of ${no} is set against documents: ${fmt(by)} more than it leaves on account`,
      by,
    };
  },
});

addBookRule('offset', {
  touches: { offsets: ({ id }) => [id] },
  check(id, books) {
    const offset = books.find('offsets', id);
    if (!offset || books.find(offset.kind === 'rcpt' ? 'sales' : 'bills', offset.doc)?.ct === offset.ct) return undefined;
    return { ar: 'المستند يخص طرفاً آخر', en: 'The document belongs to another party' };
  },
});

/** What a document in a foreign currency was worth when it was booked, and that by its rate. A cancelled one may have been revalued. */
const foreignWorth = (kind: 'sales' | 'bills') =>
  function* (document: Readonly<Sale | Bill>): Generator<readonly [string, number]> {
    const { ct, no, status, fc } = document;
    if (!fc || status === 'draft') return;
    const { total } = docTotals(document);
    yield [joined(kind, ct, no), total];
    yield [joined(kind, ct, no, fc.cur), total * fc.rate];
  };
addSum('foreign documents', { sales: foreignWorth('sales'), bills: foreignWorth('bills') });

addBookRule('exchange difference', {
  whilePosted: true,
  touches: { vouchers: ({ id, fxAdj }) => (fxAdj ? [id] : []), offsets: ({ id, fxAdj }) => (fxAdj ? [id] : []) },
  check(id, books) {
    const offset = books.find('offsets', id);
    const voucher = offset ? { status: 'posted', fxAdj: offset.fxAdj, alloc: [offset] } : books.find('vouchers', id);
    const [ar, en] = NO_EXCHANGE;
    return voucher?.status !== 'posted' || isExchange(voucher, books) ? undefined : { ar, en };
  },
});

addBookRule('counter account', {
  whilePosted: true,
  touches: { vouchers: ({ id }) => [id] },
  check(id, books) {
    const voucher = books.find('vouchers', id);
    const [ar, en] = SAME_ACCOUNT;
    const isSame = voucher?.status === 'posted' && counterLinesOf(voucher).some(({ acc }) => acc === voucher.method);
    return isSame ? { ar, en } : undefined;
  },
});

addBookRule('fee', {
  whilePosted: true,
  touches: { vouchers: ({ id }) => [id] },
  check(id, books) {
    const voucher = books.find('vouchers', id);
    if (voucher?.status !== 'posted' || isFeeLower(voucher.fee, voucher.amount)) return undefined;
    const [ar, en] = HIGH_FEE;
    return { ar, en, by: voucher.fee };
  },
});

/** By how much a due is overpaid. */
function overpaid(key: string, books: Books): number {
  const [due, id] = parted(key) as [Due, string];
  const account = DUES[due].account(id, books);
  const paid = books.sum('paid', joined(due, id, account));
  const by = r2(paid - DUES[due].owed(id, books));
  return by > halfUnit() && !isWholeReturn(due, id, paid, books) ? by : 0;
}

/** Salaries, social insurance and VAT are paid up to what is owed. */
addBookRule('due', {
  whilePosted: true,
  touches: {
    vouchers: ({ spentBy: _, ...voucher }) => duesOf(voucher).map(([due, id]) => joined(due, id)),
    payrolls: ({ id }) => [joined('payroll', id), joined('gosiFor', id)],
    vatReturns: ({ id }) => [joined('vatFor', id)],
  },
  check(key, books) {
    const by = overpaid(key, books);
    if (!by) return undefined;
    const id = parted(key)[1] ?? '';
    const due = books.find('payrolls', id) ?? books.find('vatReturns', id);
    const no = due?.no ?? '';
    if (due?.status === 'cancelled') return { ...cancelledAndPaid(no), by };
    return {
      ar: `المدفوع عن ${no} يتجاوز المستحق بمقدار ${fmt(by)}`,
      en: `Payments for ${no} exceed what is owed by ${fmt(by)}`,
      by,
    };
  },
});

/** Employees are paid up to the balance of their current account. */
addBookRule('employee account', {
  changesOnly: true,
  touches: { vouchers: ({ spentBy }) => (spentBy ? [spentBy] : []) },
  check(id, books) {
    const by = overpaid(joined('spentBy', id), books);
    if (!by) return undefined;
    const { ar = '', en } = books.find('employees', id) ?? {};
    return {
      ar: `المدفوع إلى ${ar} يتجاوز المستحق بمقدار ${fmt(by)}`,
      en: `Payments to ${en || ar} exceed what is owed by ${fmt(by)}`,
      by,
    };
  },
});

const creditedBy = (amountOf: (note: Readonly<Sale>) => number) =>
  function* (d: Readonly<Sale>): Generator<readonly [string, number]> {
    if (d.status === 'issued' && d.kind === 'cn' && d.orig) yield [d.orig, amountOf(d)];
  };
addSum('credited', { sales: creditedBy((note) => docTotals(note).total) });
addSum('credited value', { sales: creditedBy(({ lines }) => exactValue(lines)) });

/** The document of another party that an invoice, a credit note or a bill settles. */
function ofOtherParty(id: string, books: Books): { no: string } | undefined {
  const bill = books.find('bills', id);
  if (bill) {
    const receipt = books.find('stockDocs', bill.grn ?? '');
    return bill.status === 'approved' && isOfOther(bill.ct, receipt) ? receipt : undefined;
  }
  const sale = books.find('sales', id);
  if (sale?.status !== 'issued') return undefined;
  return [books.find('stockDocs', sale.dn ?? ''), books.find('sales', sale.orig ?? '')].find((linked) =>
    isOfOther(sale.ct, linked),
  );
}

addBookRule('party', {
  touches: { sales: ({ id }) => [id], bills: ({ id }) => [id] },
  check(id, books) {
    const linked = ofOtherParty(id, books);
    return linked && { ar: `المستند ${linked.no} يخص طرفاً آخر`, en: `${linked.no} belongs to another party` };
  },
});

addSum('delivered', {
  *stockDocs({ kind, status, invoiced, lines }) {
    if (kind === 'dn' && status === 'posted' && invoiced) for (const { item, qty } of lines) yield [joined(invoiced, item), qty];
  },
});

addSum('credited goods', {
  *sales({ kind, status, orig, lines }) {
    if (kind === 'cn' && status === 'issued' && orig)
      for (const { item, qty } of lines) if (item) yield [joined(orig, item), qty];
  },
});

const quantityOf = (lines: readonly { item?: string; qty: number }[], item: string | undefined): number =>
  sumQty(lines.filter((line) => line.item === item));

/** The lines that can charge goods of a delivery: not those that were loaded from other ones. */
export const linesFor = (delivery: string | undefined, { lines }: Pick<Sale, 'lines'>): SaleLine[] =>
  lines.filter(({ from }) => !from || from === delivery);

/**
 * How many pieces of an item a credit note takes back that isn't on its invoice. They were sold before the books began, or on an invoice
 * that is paid, and come back at their present cost.
 */
export function soldElsewhere(
  { orig = '', lines }: Pick<Sale, 'orig' | 'lines'>,
  item: string | undefined,
  books: Books,
): number {
  const invoice = books.find('sales', orig);
  if (!invoice) return 0;
  const { lines: delivered = [] } = books.find('stockDocs', invoice.dn ?? '') ?? {};
  const isInvoiced = !invoice.opening && [...invoice.lines, ...delivered].some((line) => line.item === item);
  return isInvoiced ? 0 : quantityOf(lines, item);
}

/** Two people can't deliver the same invoice at the same time, nor link it to a part of another delivery meanwhile. */
addBookRule('delivered', {
  changesOnly: true,
  touches: {
    sales: ({ id, part, lines }) => (part ? lines.flatMap(({ item }) => (item ? joined(id, item) : [])) : []),
    stockDocs: ({ kind, invoiced, lines }) => (kind === 'dn' && invoiced ? lines.map(({ item }) => joined(invoiced, item)) : []),
  },
  check(key, books) {
    const [invoiceId = '', itemId = ''] = parted(key);
    const invoice = books.find('sales', invoiceId);
    if (!invoice) return undefined;
    // What had come back before the delivery was invoiced again has to leave once more.
    const back = books.sum('returned', joined(invoice.dn ?? '', itemId)) - books.sum('credited goods', key);
    // A delivery that was there before can have other quantities than its invoice.
    const former = books.find('stockDocs', invoice.dn ?? '');
    const earlier = quantityOf(former?.lines ?? [], itemId);
    // What it charges of a delivery together with other invoices has left already.
    const isShared = invoice.part && earlier > 0 && former?.invoiced !== invoiceId;
    // It may have been loaded from several deliveries, of which it names one.
    const charged = quantityOf(invoice.lines, itemId);
    const ofOthers = charged - quantityOf(linesFor(invoice.dn, invoice), itemId);
    const most = isShared ? ofOthers : Math.max(charged + Math.max(0, back), ofOthers + earlier);
    const by = books.sum('delivered', key) - most;
    if (by <= SAME_QTY) return undefined;
    return {
      ar: `سُلّمت بضاعة الفاتورة ${invoice.no} من قبل`,
      en: `The goods of invoice ${invoice.no} are already delivered`,
      by,
    };
  },
});

export const RECEIVED = [
  'استُلمت بضاعة الفاتورة نفسها من جهاز آخر في الوقت نفسه',
  'The goods of the same bill were received on another device at the same time',
] as const;

addUnique(
  'receipt of a bill',
  { stockDocs: ({ kind, billed, nth }) => (kind === 'grn' && billed && nth !== undefined ? [joined(billed, String(nth))] : []) },
  () => ({ ar: RECEIVED[0], en: RECEIVED[1] }),
);

addUnique(
  'goods of a credit note',
  { stockDocs: ({ status, creditNote, nth }) => (status === 'posted' && creditNote ? [joined(creditNote, String(nth))] : []) },
  (key, books) => {
    const no = books.find('sales', parted(key)[0] ?? '')?.no ?? '';
    return {
      ar: `أُعيدت بضاعة من الإشعار ${no} إلى المخزون من جهاز آخر في الوقت نفسه. افتح الإشعار لترى ما بقي منها`,
      en: `Goods of credit note ${no} were brought back into stock on another device at the same time. Open the credit note to see what is left`,
    };
  },
);

/** Of which delivery goods have come back, or with which credit note when their delivery isn't in the books. */
const originOf = ({ creditNote }: Pick<StockDoc, 'creditNote'>, { dn }: StockDocLine): string | undefined => dn || creditNote;

addSum('returned', {
  *stockDocs(d) {
    if (d.status !== 'posted') return;
    for (const line of d.lines) {
      const origin = originOf(d, line);
      if (origin) yield [joined(origin, line.item), line.qty];
    }
  },
});

/** What has come back of a lot, and of each unit with a serial number. */
addSum('returned units', {
  *stockDocs({ status, lines }) {
    if (status !== 'posted') return;
    for (const { item, qty, dn, lot, sns = [] } of lines) {
      if (dn && lot) yield [joined(dn, item, lot), qty];
      if (dn) for (const sn of sns) yield [joined(dn, item, sn), 1];
    }
  },
});

/**
 * No more comes back from a delivery than has left with it: two people can't bring it back and cancel it at the same time. Of goods
 * that had not left with the invoice of a credit note, no more comes back than that note says.
 */
addBookRule('returned', {
  touches: {
    stockDocs: (d) =>
      d.lines.flatMap((line) => {
        const origin = d.kind === 'dn' ? d.id : originOf(d, line);
        return origin ? joined(origin, line.item) : [];
      }),
  },
  check(key, books) {
    const back = books.sum('returned', key);
    if (!back) return undefined;
    const [id = '', itemId] = parted(key);
    const note = books.find('sales', id);
    if (note) {
      // Earlier releases don't name the delivery of returned goods.
      const most = soldElsewhere(note, itemId, books);
      const by = most ? back - most : 0;
      if (by <= SAME_QTY) return undefined;
      return {
        ar: `بضاعة الإشعار ${note.no} رجعت إلى المخزون من قبل`,
        en: `The goods of credit note ${note.no} are already back in stock`,
        by,
      };
    }
    const delivery = books.find('stockDocs', id);
    const left = delivery?.status === 'posted' ? quantityOf(delivery.lines, itemId) : 0;
    if (back - left <= SAME_QTY) return undefined;
    return {
      ar: `بضاعة سند التسليم ${delivery?.no ?? ''} رجعت إلى المخزون من قبل`,
      en: `The goods of delivery ${delivery?.no ?? ''} are already back in stock`,
      by: back - left,
    };
  },
});

/** The posted goods receipts of a bill, or deliveries of an invoice. */
addSum('goods', {
  *stockDocs({ status, billed, invoiced }) {
    const owner = billed || invoiced;
    if (status === 'posted' && owner) yield [owner, 1];
  },
});

/** What invoices charge of a delivery that others can charge, too. */
addSum('invoiced parts', {
  *sales(d) {
    const { status, dn, part } = d;
    if (status === 'issued' && dn && part) for (const { item, qty } of linesFor(dn, d)) if (item) yield [joined(dn, item), qty];
  },
});

/** How many pieces of an item a delivery has left for further invoices. Negative when they charge more than it holds. */
export const leftToInvoice = ({ id, lines }: Pick<StockDoc, 'id' | 'lines'>, item: string, books: Books): number =>
  r4(quantityOf(lines, item) - books.sum('invoiced parts', joined(id, item)));

/** No goods are invoiced twice, also when two people invoice a part of one delivery each at the same moment. */
addBookRule('invoiced parts', {
  touches: {
    sales: ({ dn, part, lines }) => (dn && part ? lines.flatMap(({ item }) => (item ? joined(dn, item) : [])) : []),
    stockDocs: ({ id, kind, lines }) => (kind === 'dn' ? lines.map(({ item }) => joined(id, item)) : []),
  },
  check(key, books) {
    const charged = books.sum('invoiced parts', key);
    if (!charged) return undefined;
    const [id = '', itemId = ''] = parted(key);
    const delivery = books.find('stockDocs', id);
    // An invoice can also charge what the delivery doesn't hold.
    if (!delivery?.lines.some(({ item }) => item === itemId)) return undefined;
    const { no, status, invoiced } = delivery;
    const owner = books.find('sales', invoiced ?? '');
    // An invoice that charges a part can have given up the rest. One that charges a part of another delivery has all of this one.
    const isTaken = status !== 'posted' || (owner && !(owner.part && owner.dn === id));
    const by = isTaken ? charged : -leftToInvoice(delivery, itemId, books);
    if (by <= SAME_QTY) return undefined;
    return {
      ar: `بضاعة سند التسليم ${no} مفوترة من قبل، أو أُلغي السند`,
      en: `The goods of delivery ${no} are already invoiced, or it is cancelled`,
      by,
    };
  },
});

/** Whether a bill was cancelled, or a whole invoice credited: the goods can be billed or invoiced again. */
export function isVoidOrCredited(id: string, books: Books): boolean {
  const invoice = books.find('sales', id);
  if (invoice) return books.sum('credited', id) >= docTotals(invoice).total - halfUnit();
  return books.find('bills', id)?.status !== 'approved';
}

/** Goods don't stay with a document that was taken back. */
addBookRule('goods', {
  touches: {
    bills: ({ id }) => [id],
    sales: ({ id, orig }) => [id, ...(orig ? [orig] : [])],
    stockDocs: ({ billed, invoiced }) => [billed, invoiced].filter((owner) => !!owner) as string[],
  },
  check(id, books) {
    const [bill, invoice] = [books.find('bills', id), books.find('sales', id)];
    if (!invoice?.part && !books.sum('goods', id)) return undefined;
    if (bill?.status === 'void')
      return {
        ar: `فاتورة المورد ${bill.no} ملغاة وعليها سند استلام`,
        en: `Bill ${bill.no} is cancelled, but has a goods receipt`,
      };
    if (invoice?.status === 'issued' && books.sum('credited', id) >= docTotals(invoice).total - halfUnit())
      return {
        ar: `صدر إشعار دائن بكامل الفاتورة ${invoice.no} وعليها سند تسليم`,
        en: `Invoice ${invoice.no} is credited in full, but has a delivery`,
      };
    return undefined;
  },
});

/** Says that the goods of a delivery or a receipt can't be charged any more. */
export const takenText = (kind: 'dn' | 'grn', no = ''): readonly [ar: string, en: string] =>
  kind === 'grn'
    ? [`سند الاستلام ${ltr(no)} مفوتر من قبل أو ملغى`, `Goods receipt ${no} is already billed or cancelled`]
    : [`سند التسليم ${ltr(no)} مفوتر من قبل أو ملغى`, `Delivery ${no} is already invoiced or cancelled`];

/** A delivery can only be invoiced once, or part by part, unless the invoice was credited in full. A goods receipt can only be billed once. */
addBookRule('billing', {
  touches: {
    sales: ({ id, orig }) => [id, ...(orig ? [orig] : [])],
    bills: ({ id }) => [id],
    stockDocs: ({ invoiced, billed }) => [invoiced, billed].filter((key) => key !== undefined),
  },
  check(id, books) {
    const bill = books.find('bills', id);
    const invoice = books.find('sales', id);
    const receipt = books.find('stockDocs', bill?.grn ?? '');
    if (bill?.status === 'approved' && bill.grn && !(receipt?.status === 'posted' && receipt.billed === id)) {
      const [ar, en] = takenText('grn', receipt?.no);
      return { ar, en };
    }
    if (!invoice?.dn || invoice.kind !== 'inv' || invoice.status !== 'issued') return undefined;
    const delivery = books.find('stockDocs', invoice.dn);
    if (delivery?.status === 'posted' && (invoice.part || delivery.invoiced === id)) return undefined;
    if (books.sum('credited', id) >= docTotals(invoice).total - halfUnit()) return undefined;
    const [ar, en] = takenText('dn', delivery?.no);
    return { ar, en };
  },
});
