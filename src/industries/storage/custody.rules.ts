import { addSum, type Books, joined, parted } from '../../ledger/books.ts';
import { fmtQ, halfUnit, SAME_QTY } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import { addBookRule } from '../../ledger/rules/book-rules.ts';
import { offer } from '../../ledger/rules/offers.ts';
import { addUnique } from '../../ledger/rules/unique-keys.ts';
import type { StorageBill, StorageDoc, StorageDocLine } from './storage-records.rules.ts';
import './storage-records.rules.ts';

/** Clients' goods are handed out once, and a month is billed once, also when several people work at the same time. */

/** What a balance is kept for: lots and expiry dates have balances of their own. */
export const balanceKey = (
  { ct, zone }: Pick<StorageDoc, 'ct' | 'zone'>,
  { sku, lot, exp }: Pick<StorageDocLine, 'sku' | 'lot' | 'exp'>,
): string => joined(ct, sku, lot, exp, zone);

const keysOf = (document: Readonly<StorageDoc>): string[] => document.lines.map((line) => balanceKey(document, line));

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

/** Documents by item, and by item and client. */
addSum('client item documents', {
  *wmsDocs({ ct, lines }) {
    for (const { sku } of lines) for (const key of [sku, joined(sku, ct)]) yield [key, 1];
  },
});

addBookRule('client of an item', {
  touches: { wmsSkus: ({ id }) => [id], wmsDocs: ({ lines }) => lines.map(({ sku }) => sku) },
  check(id, books) {
    const sku = books.find('wmsSkus', id);
    const by = sku ? books.sum('client item documents', id) - books.sum('client item documents', joined(id, sku.ct)) : 0;
    if (!sku || by <= 0) return undefined;
    return {
      ar: `الصنف ${sku.ar} نُقل إلى عميل آخر وعليه أذونات للعميل السابق`,
      en: `${sku.en || sku.ar} has moved to another client, but the former one has receipts or dispatches of it`,
      by,
    };
  },
});

/** Whether the invoice of a storage bill still charges for its month: it was not deleted, nor credited in full. */
export function isBilled(bill: Readonly<StorageBill>, books: Pick<Books, 'find' | 'sum'>): boolean {
  const invoice = books.find('sales', bill.sale);
  if (bill.status === 'void' || !invoice) return false;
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
    if (by <= 1 && !(by && earlier && isBilled(earlier, books))) return undefined;
    const party = books.find('contacts', client);
    return {
      ar: `صدرت فاتورة تخزين ${party?.ar ?? ''} لشهر ${ym} من قبل`,
      en: `Storage of ${party?.en || party?.ar || ''} is already invoiced for ${ym}`,
      by,
    };
  },
});

// A month counts as billed only with an invoice of its own.
offer({ in: ['wmsBills', 'sale'], of: 'sales', fits: ({ kind, ct }, bill) => kind === 'inv' && ct === bill.ct, needed: true });
addUnique('storage invoice', { wmsBills: ({ status, sale }) => (status === 'void' ? [] : [sale]) }, (id, books) => {
  const no = books.find('sales', id)?.no ?? '';
  return { ar: `الفاتورة ${no} لشهر تخزين آخر`, en: `Invoice ${no} is for another month of storage` };
});

const turnKeys = ({ ct, turn }: Pick<StorageBill | StorageDoc, 'ct' | 'turn'>): string[] =>
  turn ? [joined(ct, String(turn))] : [];

// A bill charges for the documents of its month and of all earlier ones, so none may be cancelled meanwhile.
addUnique('storage turn', { wmsBills: turnKeys, wmsDocs: turnKeys }, (key, books) => {
  const party = books.find('contacts', parted(key)[0] ?? '');
  return {
    ar: `صدرت فاتورة تخزين ${party?.ar ?? ''} أو أُلغي إذن من جهاز آخر في الوقت نفسه`,
    en: `Storage of ${party?.en || party?.ar || ''} was billed or a document cancelled on another device at the same time`,
  };
});

export const checkItemCode = addUnique('client item code', { wmsSkus: ({ ct, code }) => [joined(ct, code)] }, () => ({
  ar: 'الرمز مستخدم لهذا العميل',
  en: 'Code already used for this client',
}));
export const checkItemBarcode = addUnique(
  'client item barcode',
  { wmsSkus: ({ barcode }) => (barcode ? [barcode] : []) },
  () => ({
    ar: 'الباركود مستخدم لصنف آخر',
    en: 'The barcode is used by another item',
  }),
);
