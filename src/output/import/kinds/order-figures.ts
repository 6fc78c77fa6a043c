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
const DISCOUNT = /^(?!.*(?:\b(?:before|after)\b|قبل|بعد)).*(?:discount|coupon|خصم|خصوم|كوبون)/;

type Figures = readonly number[];

const inMost = (figures: Figures, test: (figure: number, row: number) => unknown): boolean =>
  2 * figures.filter(test).length > figures.filter(Boolean).length;

/** Whether these are the VAT of amounts, which may include it. */
const areVatOf = (amounts: Figures, figures: Figures): boolean =>
  inMost(amounts, (amount, row) => {
    const vat = figures[row] ?? 0;
    return isVatOf(amount, vat) || isVatOf(amount - vat, vat);
  });

interface Column {
  at: number;
  figures: Figures;
  title: string;
}

/** The columns with only a part of what is called the total, such as the prices without delivery. */
function partsOf(total: Column, columns: readonly Column[]): Column[] {
  const totalIn = (row: number): number => total.figures[row] ?? 0;
  const given = columns.filter(({ title }) => DISCOUNT.test(title));
  const discounts = total.figures.map((_, row) => sum(given, ({ figures }) => Math.abs(figures[row] ?? 0)));
  const others = columns.filter((column) => column !== total);
  return others.filter(({ figures, title }) => {
    if (SUBTOTAL.test(title)) return !inMost(figures, (figure, row) => figure > totalIn(row));
    const full = figures.map((figure, row) => figure + (discounts[row] ?? 0));
    // What a discount has left of the prices in another column is a part, too.
    const isLeft = others.some((prices) =>
      inMost(discounts, (discount, row) => discount && Math.abs((prices.figures[row] ?? 0) - (full[row] ?? 0)) < 0.011),
    );
    // Only a better title tells another total, or more in most of the rows where they differ. It may be less by a discount.
    const differing = full.map((figure, row) => (figures[row] === totalIn(row) ? 0 : figure));
    return !WHOLE.test(title) && (isLeft || !inMost(differing, (figure, row) => figure > totalIn(row) - 0.011));
  });
}

/**
 * What delivery apps, marketplaces and banks keep of a sale isn't its total, nor is the VAT of that its VAT. Such fees stand behind the
 * total. A column that is called the total isn't replaced by the subtotal or another part of it.
 */
export const misleading: NonNullable<Sought['misleading']> = (contents, titles, named) => {
  const columns = contents.map(({ at, figures }) => ({ at, figures, title: wordsOf(titles[at]) }));
  const isNamed = named['total'] !== undefined;
  const total = columns.find(({ at, title }) =>
    isNamed ? at === named['total'] : /^(?:(?:gross )?amount|مبلغ)(?: \(.+\))?$/.test(title),
  );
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
  const parts = isNamed && total ? partsOf(total, columns) : [];
  // "Net" may be what is left after discounts, with VAT.
  const vatIn = (row: number): number => columns.find(({ at }) => at === named['tax'])?.figures[row] ?? 0;
  const withVat = columns.filter(({ figures }) => inMost(figures, (figure, row) => isVatOf(figure - vatIn(row), vatIn(row))));
  const deducted = [...kept, ...vat];
  const others: Record<string, typeof columns> = {
    net: [...deducted, ...withVat],
    tax: deducted,
    total: [...deducted, ...parts],
  };
  return (key, at) => !!others[key]?.some((column) => column.at === at);
};
