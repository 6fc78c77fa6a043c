import { completed } from '../../../kernel/steps.ts';
import type { CellContent } from '../../workbooks/file-sheet.ts';
import { type ColumnMap, type Content, titleOf, wordsOf } from '../file/import-columns.ts';
import { tableRows } from '../file/import-rows.ts';
import { amountReader, columnsOfRows, endsInSums, ordersIn } from './order-rows.ts';

/** The columns of a file of orders that hold amounts. */

/** What they hold, by their titles. The first that fits counts. */
const KINDS = {
  rate: /^(?:exchange |fx )?rate$|سعر (?:صرف|تحويل)/,
  tax: /\b(?:tax(?:es)?|vat)\b|ضريب|ضرائب/,
  commission: /\bcommissions?\b|عمول/,
  fee: /\b(?:fees?|charges?|shipping|delivery|postage|freight|handling)\b|رسوم|شحن|توصيل|نقل|مصاريف|اجره|اجور|مصنعي/,
  /** What the seller has paid, or the customer. */
  inner: /\bcost\b|تكلفه/,
  /** What an app or bank pays out. */
  payout: /payout|settlement|proceeds|\btransfer|deposited|محول|تحويل|مستحقات/,
  /** What customers still owe, got back, or paid before. */
  rest: /\b(?:remaining|outstanding|refund(?:s|ed)?|returns|wallet|gift card|store credit|redeemed)\b|^balance(?: due)?$|متبقي|باقي|مسترجع|مرتجع|محفظه/,
  discount: /\bdisc(?:ounts?)?\b|coupon|rebate|\boffers?$|concession|\bsaved|خصم|خصوم|حسم|تنزيل|كوبون/,
  /** What they pay beside the sale. */
  extra: /\b(?:tips?|gratuity|change)\b|\b(?:old|prev\w*) balance\b|بقشيش|اكرامي|سابق/,
  rounding: /\bround(?:ed|ing)?\b|تقريب/,
  /** What they pay beside the sale or as a part of it. */
  deposit: /\b(?:deposit|balance)\b|عربون|(?:^|مبلغ |قيمه )تامين|رصيد/,
  other: /\b(?:qty|quantity|weight|wt|pieces|points|profit|margin)\b|items$|%|كميه|عدد|وزن|نقاط|ربح/,
  part: /\bsub ?total\b|\b(?:products?|items?) total\b|\b(?:before|excl\w*|without|taxable|exempt|rated|regular|original)\b|\bnet sales\b|فرعي|سله|منتجات|قبل|بدون|غير|خاضع|معفي|صفري/,
  total:
    /\b(?:total|gross|net|amount|amt|value|payable|due|pays?|paid|charged|collect(?:ed)?|sales|invoiced|final|grand)\b|^after$|^بعد$|اجمالي|مجموع|كلي|نهائي|صافي|مبلغ|مستحق|مدفوع|محصل|مطلوب|قيمه/,
  price: /\b(?:price|rent)\b|^rate$|سعر|ايجار/,
};
export type Kind = keyof typeof KINDS;

/** One amount an order. */
export type Amounts = readonly number[];

export interface AmountColumn {
  at: number;
  kind: Kind | undefined;
  amounts: Amounts;
  /** Whether it has VAT or parts, as totals have. */
  isProven?: boolean;
}

/** Whether nine of ten orders pass. Those for which the test is `undefined` don't count. */
export function inNearlyAll(amounts: Amounts, test: (amount: number, order: number) => boolean | undefined): boolean {
  let [right, wrong] = [0, 0];
  for (const [order, amount] of amounts.entries()) {
    const result = test(amount, order);
    if (result) right++;
    else if (result === false && ++wrong > amounts.length / 10) return false;
  }
  return right > 0 && right >= 9 * wrong;
}

/** A title without what is said of it: "Total with delivery", "After discount". */
const nameIn = (title: string): string =>
  title
    .replace(/^(after|before|بعد|قبل) .*/, '$1')
    .replace(/^(\S.*?) (?:(?:with|without|incl\w*|excl\w*|before|after|on)\b|(?:مع|شامل|بعد|قبل|بدون|غير) ).*/, '$1');

/** The "Rate" of a room: only beside a column of currencies, it is an exchange rate. */
export const isPriceCalledRate = (title: string | undefined, { cur }: ColumnMap): boolean =>
  cur === undefined && wordsOf(title) === 'rate';

const BILL_NUMBER = /^(?:tax )?(?:invoice|bill|booking) (?:no|number|id)$|^رقم (?:فاتوره|حجز)$/;
const BILL = /^(?:invoice|bill|booking|فاتوره|حجز)$/;
const OTHER_NUMBER =
  /\b(?:order|so|po|document|transaction|confirmation|reservation|voucher|ref|reference)(?: (?:no|number|id|code|ref|reference))?$|\bbooking code$|\S (?:invoice|bill|booking) (?:no|number|id)$|(?:رقم|كود|معرف) (?:طلب|مستند|عمليه|حجز)|مرجع/;

/** The numbers of invoices or bookings are those of the orders, if no other column may have them. */
export function withBillNumbers(map: ColumnMap, contents: readonly Content[], titles: readonly string[]): ColumnMap {
  const named = contents.map(({ at, is }) => ({ at, is, title: titleOf(titles[at] ?? '').text }));
  const [bills, another] = named.filter(({ is, title }) => BILL_NUMBER.test(title) || (is === 'code' && BILL.test(title)));
  return !bills || another || named.some((column) => column !== bills && OTHER_NUMBER.test(column.title))
    ? map
    : { ...map, order: bills.at };
}

/** Reads the amounts of the orders, by the position of a column, in the same way as the import. */
function amountsReader(contents: readonly Content[], titles: readonly string[], known: ColumnMap): (at: number) => Amounts {
  const keys = contents.map(({ at }) => String(at));
  const rows = (contents[0]?.cells ?? []).map((_, row) => {
    const cells: CellContent[] = [];
    // Below the numbers of the orders may stand "Total".
    for (const { at, cells: own, figures } of contents) cells[at] = figures[row] || (own[row] ?? '');
    return Array.from(cells, (cell) => cell ?? '');
  });
  const map = { ...known, ...Object.fromEntries(contents.map(({ at }) => [at, at])) };
  const records = completed(tableRows({ rows, hdr: -1, map, cols: [] }, {})).filter(({ none }) => !none);
  const orders = [...ordersIn(endsInSums(records, keys) ? records.slice(0, -1) : records).values()];
  const amountIn = amountReader(columnsOfRows(orders, { titles, map }, keys).ofRows);
  return (at) => orders.map((order) => amountIn(order, String(at)) ?? 0);
}

/** The columns of amounts. Those that are `known` hold something else. */
export function amountColumnsOf(contents: readonly Content[], titles: readonly string[], known: ColumnMap): AmountColumn[] {
  const amountsIn = amountsReader(contents, titles, known);
  // The numbers of phones and taxpayers are no amounts.
  const figures = contents
    .filter(({ at, kind }) => kind === 'figures' && !Object.values(known).includes(at))
    .filter(({ texts }) => !texts.every((text) => /^\d{9,}$/.test(text)));
  const columns = figures.map(({ at, is }) => ({ at, isCode: is === 'code', amounts: amountsIn(at) }));
  /** "Sales VAT 5%" is what is taxed. */
  const isTax = (amounts: Amounts): boolean =>
    inNearlyAll(amounts, (tax, order) => columns.some((other) => !other.isCode && 2 * tax <= (other.amounts[order] ?? 0)));
  return columns.flatMap(({ at, isCode, amounts }) => {
    const title = wordsOf(titles[at]);
    const name = nameIn(title);
    const fits = (kind: Kind): boolean =>
      KINDS[kind].test(kind === 'part' ? title : name) &&
      (kind !== 'tax' || isTax(amounts)) &&
      (kind !== 'rate' || !isPriceCalledRate(title, known));
    const kind = (Object.keys(KINDS) as Kind[]).find(fits);
    return kind || !isCode ? { at, kind, amounts } : [];
  });
}
