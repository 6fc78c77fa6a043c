import { S } from '../../../kernel/state.ts';
import type { Named } from '../../../kernel/texts.ts';
import { addSum, joined, parted } from '../../../ledger/books.ts';
import { daysBetween, isDay } from '../../../ledger/dates.ts';
import { groupedBy } from '../../../ledger/groups.ts';
import { openBooks } from '../../../ledger/lookups.ts';
import { OPEN_SETTINGS } from '../../../ledger/posting/collections.ts';
import { docTotals } from '../../../ledger/posting/lines.ts';
import type { Sale } from '../../../ledger/records.ts';
import { addBookRule } from '../../../ledger/rules/book-rules.ts';
import { addUnique } from '../../../ledger/rules/unique-keys.ts';
import { waPhone } from '../../phones.rules.ts';

/** By what the orders of other systems are known: their store and number. Those that came through the API name no store. */

declare module '../../../ledger/records.ts' {
  interface Sale {
    /**
     * The document's id in another system. Prevents entering it twice. Orders from files have `store:` and their number, those of
     * further stores `store@` with the name of the store before it.
     */
    ext?: string;
  }
  interface CompanySettings {
    /** Whether the orders of the online store become invoices, by their status. */
    storeStatuses?: Record<string, boolean>;
    /** The stores whose files the user has told apart, by the titles of the file. Empty for the first store. */
    storeFiles?: Record<string, string>;
    /** Whether equal amounts in the rows of an order add up, by the titles of the file. */
    storeRows?: Record<string, boolean>;
  }
}

// Whoever imports orders answers for their statuses, stores and rows, and is not asked again next month.
OPEN_SETTINGS['storeStatuses'] = ['sales'];
OPEN_SETTINGS['storeFiles'] = ['sales'];
OPEN_SETTINGS['storeRows'] = ['sales'];

const FROM_FILE = /^store(?:@([^:]*))?:/;

export const orderExt = (store: string, order: string): string => `store${store && `@${store}`}:${order}`;

/** The store of an order from a file, empty for the first one; nothing for one that came through the API. */
export const storeIn = (ext: string): string | undefined => {
  const found = FROM_FILE.exec(ext);
  return found ? (found[1] ?? '') : undefined;
};

/** The number of an order without signs before it: "#1001". */
const plainNumber = (ext: string): string =>
  ext
    .replace(FROM_FILE, '')
    .replace(/^[^\p{L}\d]+/u, '')
    .toLowerCase();

/** The digits of an order's number: programs may call 1001 "ORDER-1001" in the API. */
const digitsOf = (ext: string): string => plainNumber(ext).replace(/\D/g, '') || plainNumber(ext);

const withDigits = groupedBy(({ ext }: Readonly<Sale>) => (ext ? [digitsOf(ext)] : []));

/** What tells whether two orders with the same number are the same one. */
export interface OrderSigns {
  ext: string;
  date: string;
  /** In money of the books. */
  total: number;
  phone: string;
}

/** Programs may enter an order through the API some days after it was made. */
const API_DAYS = 3;

/**
 * Whether an invoice is that of an order. Orders of two stores may have the same number. The same order keeps its customer, and its
 * day or its amount. Where customers aren't known, it keeps its day. In the API, all orders may be those of one customer.
 */
function isInvoiceOf(invoice: Readonly<Sale>, { ext, date, total, phone }: OrderSigns): boolean {
  const { ext: known = '', ct } = invoice;
  const [store, other] = [storeIn(known), storeIn(ext)];
  const isFromApi = (store === undefined) !== (other === undefined);
  if (!isFromApi && (store === undefined || plainNumber(known) !== plainNumber(ext))) return false;
  const isSameDay = invoice.date === date;
  const isSameAmount = Math.abs(docTotals(invoice).total - total) <= total / 100;
  const [owner, customer] = [waPhone(openBooks.find('contacts', ct)), waPhone({ phone })];
  if (owner && owner === customer) return isSameDay || isSameAmount;
  if (isFromApi) return isSameAmount && isDay(date) && Math.abs(daysBetween(invoice.date, date)) <= API_DAYS;
  if (owner && customer) return false;
  return isSameDay && (isSameAmount || store === other);
}

/** The invoice of an order, whichever way it came. */
export const invoiceOf = (order: OrderSigns): Sale | undefined =>
  withDigits(S.sales, digitsOf(order.ext)).find((invoice) => isInvoiceOf(invoice, order));

/** The invoice with the store and number of an order. */
export const invoiceWith = (ext: string): Sale | undefined =>
  withDigits(S.sales, digitsOf(ext)).find((invoice) => invoice.ext === ext);

const importedBefore = (order: string): Required<Named> => ({
  ar: `الطلب ${order} مستورد من قبل`,
  en: `Order ${order} has already been imported`,
});
addUnique('order number', { sales: ({ ext }) => (ext ? [ext] : []) }, (key) => importedBefore(key.replace(FROM_FILE, '')));

/** An order that comes through the API while its file is imported has the same digits, day and amount there. */
const bothWays = ({ ext, date, lines }: Readonly<Sale>): string[] =>
  ext ? [joined(digitsOf(ext), date, String(docTotals({ lines }).total))] : [];
const isFromFile = ({ ext = '' }: Readonly<Sale>): boolean => storeIn(ext) !== undefined;
const [FILES, API] = ['order from a file', 'order from the API'] as const;
addSum(FILES, { sales: (sale) => (isFromFile(sale) ? bothWays(sale) : []).map((key) => [key, 1]) });
addSum(API, { sales: (sale) => (isFromFile(sale) ? [] : bothWays(sale)).map((key) => [key, 1]) });
addBookRule('order that came both ways', {
  touches: { sales: bothWays },
  check(key, books) {
    const by = Math.min(books.sum(FILES, key), books.sum(API, key));
    return by > 0 ? { ...importedBefore(parted(key)[0] ?? ''), by } : undefined;
  },
  // Earlier releases have let them in.
  changesOnly: true,
});
