import { halfUnit, sum } from '../../../ledger/money.ts';
import type { Sale } from '../../../ledger/records.ts';
import { isFigure } from '../file/column-contents.ts';
import { type ColumnMap, wordsOf } from '../file/import-columns.ts';
import type { FileRow } from '../file/import-rows.ts';
import type { ImportedRow } from './import-kind.ts';

export interface Order extends ImportedRow {
  order: string;
  /** Its store and number. */
  ext: string;
  date: string;
  name: string;
  phone: string;
  /** What the file says about it. */
  status: string;
  /** Whether it becomes an invoice; nothing while the user has to say it. */
  isSale?: boolean | undefined;
  /** With VAT, less what was refunded. */
  total: number;
  /** How much of the total has VAT: 1 for all of it, 0 for an order from abroad. */
  taxed: number;
  /** Nothing when it was refunded in part and the file doesn't say how much that is. */
  refund?: number | undefined;
  /** The currency of its amounts, unless it is that of the books. */
  foreign?: { cur: string; rate: number } | undefined;
  /** The invoice of an earlier file that has to be credited since, and by how much if the file says it. */
  credit?: { invoice: string; amount?: number } | undefined;
  /** The invoice of an earlier file, and what the order has cost more since. */
  added?: { invoice: string; amount: number } | undefined;
  /** An invoice with the same number, if the order may be of another store. */
  other?: Sale | undefined;
  /** The equal amounts in its rows, when only the user knows whether they add up. */
  equal?: readonly number[] | undefined;
}

/**
 * The rows of each order, by the first of them: its products may stand in a row each. Some stores write the number of the order,
 * or what all rows share, only once.
 */
export function ordersIn(rows: readonly FileRow[]): ReadonlyMap<FileRow, readonly FileRow[]> {
  const orders = new Map<FileRow, FileRow[]>();
  const byNumber = new Map<string, FileRow[]>();
  let order: FileRow[] | undefined;
  for (const row of rows) {
    const number = row.text('order');
    if (number || row.text('date')) order = byNumber.get(number);
    // Another order may have the same number by mistake.
    const isSame = (key: string): boolean => !row.text(key) || row.text(key) === order?.[0]?.text(key);
    if (!order || !['date', 'name', 'phone'].every(isSame)) {
      order = [];
      orders.set(row, order);
      if (number && !byNumber.has(number)) byNumber.set(number, order);
    }
    order.push(row);
  }
  return orders;
}

export const AMOUNTS = ['total', 'net', 'tax', 'refund'];

/** "Order total", but not "Order item total". "Order amount" may stand above the amounts of rows. */
const WHOLE =
  /^(?!.*(?:\b(?:items?|lines?|products?)\b|بند|صنف|منتج))(?=.*(?:\btotal\b|اجمالي)).*(?:\b(?:order|booking)\b|طلب|حجز|فاتوره)/;
/** What differs between the articles of an order. */
const OF_ARTICLES = /^(?!.*(?:disc|خصم)).*(?:\b(?:price|rate|qty|quantity|nights|total|amount)\b|سعر|كميه|عدد|اجمالي|مبلغ)/;
const PRICE = /^(?!.*(?:total|(?:tax|vat|exchange|commission) rate|اجمالي|صرف)).*(?:\b(?:price|rate)\b|سعر)/;
const QUANTITY = /\b(?:qty|quantity|nights)\b|كميه|عدد/;

const areDifferent = (texts: readonly string[]): boolean => new Set(texts.filter(Boolean)).size > 1;

/** "Product", "Item name", but not "Item status". */
const ARTICLE = /^(?!.*(?:status|حاله)).*(?:\b(?:products?|items?|sku|tickets?)\b|منتج|صنف|تذكره)/;

/** Whether the file has a row for each article, as these differ within some orders. Others repeat an order when its status changes. */
export const haveArticles = (orders: readonly (readonly FileRow[])[], titles: readonly string[]): boolean =>
  titles.some(
    (title, at) =>
      ARTICLE.test(wordsOf(title)) && orders.some((rows) => areDifferent(rows.map(({ cells }) => String(cells[at] ?? '')))),
  );

/**
 * The columns with the amounts of the rows of an order, which add up: they differ there. Equal amounts are those of the whole order
 * where prices or quantities differ beside them, or where the title says so. In those that are `unclear`, only the user knows it.
 */
export function columnsOfRows(
  orders: readonly (readonly FileRow[])[],
  { titles, map, isOfRows }: { titles: readonly string[]; map: ColumnMap; isOfRows?: boolean | undefined },
  keys = AMOUNTS,
): { ofRows: readonly string[]; unclear: readonly string[] } {
  const named = (words: RegExp): number[] => titles.flatMap((title, at) => (words.test(wordsOf(title)) ? at : []));
  const [quantity = -1] = named(QUANTITY);
  const prices = named(PRICE);
  const articles = named(OF_ARTICLES).filter((at) => at !== quantity || !prices.length);
  // Two children at 50 cost as much as an adult at 100. Where prices are missing, quantities that differ say less.
  const weight = prices.length ? 1 : 3;
  const textIn = (row: FileRow, at: number): string =>
    prices.includes(at) ? ((row.figureAt(at) ?? 0) * (row.figureAt(quantity) ?? 1)).toPrecision(3) : String(row.cells[at] ?? '');
  const several = orders
    .filter((rows) => rows.length > 1)
    .map((rows) => ({ rows, isMixed: articles.some((at) => areDifferent(rows.map((row) => textIn(row, at)))) }));
  const asked = map['total'] === undefined ? 'net' : 'total';
  const unclear: string[] = [];
  const ofRows = keys.filter((key) => {
    let [added, repeated, alike] = [0, 0, 0];
    for (const { rows, isMixed } of several) {
      const [first, ...others] = rows.filter((row) => row.text(key));
      if (!first || !others.length) continue;
      if (areDifferent([first, ...others].map((row) => row.text(key)))) added++;
      // Zeros say nothing: most patients of a clinic have no VAT.
      else if (first.amount(key)) isMixed ? repeated++ : alike++;
    }
    const isCalledWhole = WHOLE.test(wordsOf(titles[map[key] ?? -1]));
    if (repeated > weight * added || (isCalledWhole && repeated + alike >= added)) return false;
    // A few orders may have been edited since.
    const isClear = added > repeated && !isCalledWhole && 9 * added > repeated + alike;
    if (added + repeated + alike && (!isClear || isOfRows === false)) unclear.push(key);
    // The user has spoken of the total. The articles may have a VAT of their own beside it.
    return (isClear && key !== asked) || (isOfRows ?? added > 0);
  });
  return { ofRows, unclear };
}

/** Reads an amount of an order: the sum of its rows, or what they repeat. */
export const amountReader =
  (ofRows: readonly string[]) =>
  (order: readonly FileRow[], key: string): number | undefined => {
    const amounts = order.flatMap((row) => row.amount(key) ?? []);
    return amounts.length && ofRows.includes(key) ? sum(amounts) : amounts[0];
  };

/**
 * Whether the last row only has the sums of the others: spreadsheets add them without a label. What each product of an order repeats
 * may count once.
 */
export function endsInSums(rows: readonly FileRow[], amounts = AMOUNTS): boolean {
  const last = rows.at(-1);
  const others = rows.slice(0, -1);
  const keys = amounts.filter((key) => last?.text(key));
  const hasOnlyFigures = last?.cells.every((cell) => cell === '' || isFigure(cell)) && !last.text('order');
  if (!last || !hasOnlyFigures || !others.length || !keys.length) return false;
  const orders = [...ordersIn(others).values()];
  const firstIn = amountReader([]);
  return keys.every((key) => {
    const sums = [sum(others, (row) => row.amount(key) ?? 0), sum(orders, (order) => firstIn(order, key) ?? 0)];
    return sums.some((total) => Math.abs(total - (last.amount(key) ?? 0)) <= others.length * halfUnit());
  });
}
