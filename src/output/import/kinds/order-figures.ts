import { sum } from '../../../ledger/money.ts';
import { type Sought, wordsOf } from '../file/import-columns.ts';
import { isVatOf } from './order-amounts.ts';

/** Tells the total and the VAT of an order from other figures that fit together as well. */

const COMMISSION = /\bcommissions?\b|(?:^| )عمول/;
const FEE = /\b(?:fees?|charges?|shipping|delivery)\b|رسوم|شحن|توصيل/;
const TAX = /\btax|\bvat\b|ضريب|ضرائب/;
const SUBTOTAL = /\b(?:sub ?|products? |items? )total\b|(?:مجموع|اجمالي|قيمه) (?:فرعي|سله|منتجات)/;
/** Titles that say more than "Total". */
const WHOLE = /\b(?:grand total|order total|final|paid|payable|due|collected)\b|(?:مجموع|اجمالي) طلب|كلي|نهائي|مدفوع|مستحق|محصل/;

type Figures = readonly number[];

const inMost = (figures: Figures, test: (figure: number, row: number) => boolean | undefined): boolean =>
  2 * figures.filter(test).length > figures.filter(Boolean).length;

/** Whether these are the VAT of amounts, which may include it. */
const areVatOf = (amounts: Figures, figures: Figures): boolean =>
  inMost(amounts, (amount, row) => {
    const vat = figures[row] ?? 0;
    return isVatOf(amount, vat) || isVatOf(amount - vat, vat);
  });

/**
 * What delivery apps, marketplaces and banks keep of a sale isn't its total, nor is the VAT of that its VAT. Such fees stand behind the
 * total. A column that is called the total isn't replaced by the subtotal: before it, only a column with a better title, or with more
 * in most rows, can be the total instead.
 */
export const misleading: NonNullable<Sought['misleading']> = (contents, titles, named) => {
  const columns = contents.map(({ at, figures }) => ({ at, figures, title: wordsOf(titles[at]) }));
  const isNamed = named['total'] !== undefined;
  const total = columns.find(({ at, title }) => (isNamed ? at === named['total'] : /^(?:amount|مبلغ)$/.test(title)));
  const { at: totalAt = Infinity, figures: totals = [] } = total ?? {};
  const totalIn = (row: number): number => totals[row] ?? 0;

  const kept = columns.filter(({ at, figures, title }) => {
    const isFee = COMMISSION.test(title) || (at > totalAt && FEE.test(title));
    // The price of a course, the total with delivery, or taxes and charges.
    const isPrice = inMost(figures, (figure, row) => isVatOf(figure, totalIn(row) - figure));
    const isTotal = inMost(figures, (figure, row) => totalIn(row) > 0 && figure >= totalIn(row));
    return isFee && !isPrice && !isTotal && !(TAX.test(title) && areVatOf(totals, figures));
  });
  const sums = totals.map((_, row) => sum(kept, ({ figures }) => figures[row] ?? 0));
  const vat = columns.filter(({ figures }) => [...kept, { figures: sums }].some((fees) => areVatOf(fees.figures, figures)));
  const parts = columns.filter(({ at, figures, title }) => {
    if (!isNamed || at === totalAt) return false;
    return at > totalAt ? SUBTOTAL.test(title) : !WHOLE.test(title) && !inMost(figures, (figure, row) => figure > totalIn(row));
  });
  const deducted = [...kept, ...vat];
  const others: Record<string, typeof columns> = { net: deducted, tax: deducted, total: [...deducted, ...parts] };
  return (key, at) => !!others[key]?.some((column) => column.at === at);
};
