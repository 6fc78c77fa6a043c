/*
 * Registers running sums over storage documents, bills and items, and the rules that check them. A
 * rule's touches names the keys that a record affects, and its check reads the sums under such a
 * key: undefined means the books agree, otherwise it returns a message in both languages and the
 * excess as by. Sums and rules meet only through these keys, so both must join the same parts in
 * the same order, and parted relies on that order too. isBilled also decides whether a month may
 * have a further bill.
 */
import { addBookRule } from '../ledger/book-rules.ts';
import { addSum, type Books, joined, parted } from '../ledger/books.ts';
import { docTotals } from '../ledger/lines.ts';
import { fmtQ, halfUnit, r2, SAME_QTY } from '../ledger/money.ts';
import type { StorageBill, StorageDoc, StorageDocLine } from './storage-records.rules.ts';
import './storage-records.rules.ts';

/** Clients' goods are handed out once, and a month is billed once, also when several people work at the same time. */

/** What a balance is kept for: lots and expiry dates have balances of their own. */
export const balanceKey = (
  { ct, zone }: Pick<StorageDoc, 'ct' | 'zone'>,
  { sku, lot, exp }: Pick<StorageDocLine, 'sku' | 'lot' | 'exp'>,
): string => joined(ct, sku, lot, exp, zone);

const keysOf = (document: Readonly<StorageDoc>): string[] => document.lines.map((line) => balanceKey(document, line));

/**
 * Only posted documents count. Receipts add and dispatches subtract, so a receipt of 10 and a
 * dispatch of 4 leave 6 under their key.
 */
const sumOfBalances = (field: 'qty' | 'pallets') => ({
  *wmsDocs(document: Readonly<StorageDoc>): Generator<[string, number]> {
    if (document.status !== 'posted') return;
    const sign = document.kind === 'in' ? 1 : -1;
    for (const line of document.lines) yield [balanceKey(document, line), sign * line[field]];
  },
});
addSum('in custody', sumOfBalances('qty'));
addSum('pallets in custody', sumOfBalances('pallets'));

addBookRule('custody', {
  touches: { wmsDocs: keysOf },
  check(key, books) {
    // Negated, so that a shortage is positive: with 6 in store, dispatching 8 makes the sum -2 and
    // the quantity 2. Pallets are tested too, as they can run short while the units suffice.
    const [quantity, pallets] = [-books.sum('in custody', key), -books.sum('pallets in custody', key)];
    const by = Math.max(quantity, pallets);
    if (by <= SAME_QTY) return undefined;
    const [, id = ''] = parted(key);
    const sku = books.find('wmsSkus', id);
    const [unitAr, unitEn] = quantity > SAME_QTY ? [sku?.unit ?? '', sku?.unit ?? ''] : ['منصة', 'pallets'];
    return {
      ar: `رصيد العميل من ${sku?.ar || id} لا يكفي: ينقص ${fmtQ(by)} ${unitAr}`,
      en: `The client's stock of ${sku?.en || sku?.ar || id} is not enough: short by ${fmtQ(by)} ${unitEn}`,
      by,
    };
  },
});

/** Whether the invoice of a storage bill still charges for its month: it was not deleted, nor credited in full. */
export function isBilled(bill: Readonly<StorageBill>, books: Pick<Books, 'find' | 'sum'>): boolean {
  const invoice = books.find('sales', bill.sale);
  if (bill.status === 'void' || !invoice) return false;
  // A draft counts whatever was credited. An issued invoice of 100 still bills after a credit of
  // 60, but no longer after one of 100; the half unit absorbs rounding.
  return invoice.status === 'draft' || books.sum('credited', invoice.id) < docTotals(invoice).total - halfUnit();
}

// Each bill has one successor at most, and a month one first bill.
addSum('storage months', {
  *wmsBills({ status, ct, ym, after = '' }) {
    if (status !== 'void') yield [joined(ct, ym, after), 1];
  },
});

addBookRule('storage month', {
  touches: { wmsBills: ({ ct, ym, after = '' }) => [joined(ct, ym, after)] },
  check(key, books) {
    const by = books.sum('storage months', key);
    const [client = '', ym, after = ''] = parted(key);
    const earlier = books.find('wmsBills', after);
    // Two live bills with the same predecessor give 2 and are refused. A single successor is
    // refused too while the bill it follows still charges, so that one must be voided, credited in
    // full or lose its invoice first.
    if (by <= 1 && !(by && earlier && isBilled(earlier, books))) return undefined;
    const party = books.find('contacts', client);
    return {
      ar: `صدرت فاتورة تخزين ${party?.ar ?? ''} لشهر ${ym} من قبل`,
      en: `Storage of ${party?.en || party?.ar || ''} is already invoiced for ${ym}`,
      by,
    };
  },
});

/** Pallets that documents of a month have moved, less those that its first bill charges. */
addSum('unbilled handling', {
  *wmsDocs({ status, billed, ct, date, kind, lines }) {
    // A cancelled document that is marked as billed keeps counting, since its bill goes on
    // charging for it.
    if (status !== 'posted' && !billed) return;
    for (const { pallets } of lines) yield [joined(ct, date.slice(0, 7), kind), pallets];
  },
  *wmsBills({ status, after, ct, ym, inP, outP }) {
    // Bills that follow another are left out, or the pallets of the month would be subtracted
    // twice.
    if (status === 'void' || after) return;
    yield [joined(ct, ym, 'in'), -inP];
    yield [joined(ct, ym, 'out'), -outP];
  },
});

addBookRule('billed handling', {
  touches: {
    wmsDocs: ({ ct, date, kind }) => [joined(ct, date.slice(0, 7), kind)],
    wmsBills: ({ ct, ym }) => [joined(ct, ym, 'in'), joined(ct, ym, 'out')],
  },
  check(key, books) {
    // Negative means that the bill charges more than the documents moved: 10 billed against 7
    // counted gives 3. Pallets entered after billing make the sum positive and pass.
    const by = -r2(books.sum('unbilled handling', key));
    if (by <= SAME_QTY) return undefined;
    const [, ym] = parted(key);
    return {
      ar: `فاتورة تخزين شهر ${ym} تشمل إذناً ملغى`,
      en: `The storage invoice for ${ym} charges for a cancelled document`,
      by,
    };
  },
});

addSum('client item codes', {
  *wmsSkus({ ct, code, barcode }) {
    // A code need only be unique within its client, a barcode among all clients. The leading word
    // keeps the two kinds of key apart, and check picks its message by it.
    yield [joined('code', ct, code), 1];
    if (barcode) yield [joined('barcode', barcode), 1];
  },
});

addBookRule('client item', {
  touches: {
    wmsSkus: ({ ct, code, barcode }) => [joined('code', ct, code), ...(barcode ? [joined('barcode', barcode)] : [])],
  },
  check(key, books) {
    const by = books.sum('client item codes', key);
    if (by <= 1) return undefined;
    return parted(key)[0] === 'barcode'
      ? { ar: 'الباركود مستخدم لصنف آخر', en: 'The barcode is used by another item', by }
      : { ar: 'الرمز مستخدم لهذا العميل', en: 'Code already used for this client', by };
  },
});
