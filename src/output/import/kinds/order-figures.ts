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

const figureIn = (column: Column | undefined, row: number): number => column?.figures[row] ?? 0;

/** The columns with what delivery apps, marketplaces and banks keep of a sale. Most of them stand behind its total. */
function feesAmong(columns: readonly Column[], total: Column | undefined): Column[] {
  return columns.filter(({ at, figures, title }) => {
    const isFee = COMMISSION.test(title) || (total && at > total.at && FEE.test(title));
    // The price of a course, the total with delivery, or taxes and charges.
    const isPrice = inMost(figures, (figure, row) => isVatOf(figure, figureIn(total, row) - figure));
    const isTotal = inMost(figures, (figure, row) => figureIn(total, row) > 0 && figure >= figureIn(total, row));
    const isTax = TAX.test(title) && areVatOf(total?.figures ?? [], figures);
    return isFee && !isPrice && !isTotal && !isTax;
  });
}

/** The columns with only a part of what is called the total, such as the prices without delivery. */
function partsOf(total: Column, columns: readonly Column[]): Column[] {
  const reductions = columns.filter(({ title }) => DISCOUNT.test(title));
  const discounts = total.figures.map((_, row) => sum(reductions, (column) => Math.abs(figureIn(column, row))));
  const others = columns.filter((column) => column !== total);
  return others.filter(({ figures, title }) => {
    if (SUBTOTAL.test(title)) return !inMost(figures, (figure, row) => figure > figureIn(total, row));
    const undiscounted = figures.map((figure, row) => figure + (discounts[row] ?? 0));
    // What a discount has left of the prices in another column is a part, too.
    const isLeft = others.some((prices) =>
      inMost(discounts, (discount, row) => discount && Math.abs(figureIn(prices, row) - (undiscounted[row] ?? 0)) < 0.011),
    );
    // Only a better title tells another total, or more in most of the rows where they differ. It may be less by a discount.
    const differing = undiscounted.map((figure, row) => (figures[row] === figureIn(total, row) ? 0 : figure));
    return !WHOLE.test(title) && (isLeft || !inMost(differing, (figure, row) => figure > figureIn(total, row) - 0.011));
  });
}

/**
 * The fees that others keep of a sale aren't its total, nor is their VAT that of the sale. A column that is called the total isn't
 * replaced by the subtotal or another part of it.
 */
export const misleading: NonNullable<Sought['misleading']> = (contents, titles, named) => {
  const columns = contents.map(({ at, figures }) => ({ at, figures, title: wordsOf(titles[at]) }));
  const [total, tax] = ['total', 'tax'].map((key) => columns.find(({ at }) => at === named[key]));
  const sale = total ?? columns.find(({ title }) => /^(?:(?:gross )?amount|مبلغ)(?: \(.+\))?$/.test(title));
  const fees = feesAmong(columns, sale);
  const sums = (sale?.figures ?? []).map((_, row) => sum(fees, (fee) => figureIn(fee, row)));
  const amounts = [...fees.map((fee) => fee.figures), sums];
  const taxes = columns.filter(({ figures }) => amounts.some((charged) => areVatOf(charged, figures)));
  const deducted = [...fees, ...taxes];
  // "Net" may be what is left after discounts, with VAT.
  const withVat = columns.filter(({ figures }) =>
    inMost(figures, (figure, row) => isVatOf(figure - figureIn(tax, row), figureIn(tax, row))),
  );
  const others: Record<string, readonly Column[]> = {
    net: [...deducted, ...withVat],
    tax: deducted,
    total: [...deducted, ...(total ? partsOf(total, columns) : [])],
  };
  return (key, at) => !!others[key]?.some((column) => column.at === at);
};
