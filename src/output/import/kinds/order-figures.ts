import { sum } from '../../../ledger/money.ts';
import { type Sought, wordsOf } from '../file/import-columns.ts';
import { isVatOf } from './order-amounts.ts';

/** Tells the total and the VAT of an order from other figures that fit together as well. */

const COMMISSION = /\bcommissions?\b|(?:^| )عمول/;
/** "Taxes and charges" is VAT. */
const FEE = /^(?!.*(?:\btax|\bvat\b|ضريب|ضرائب)).*(?:\b(?:fees?|charges?|shipping|delivery)\b|رسوم|شحن|توصيل)/;
const SUBTOTAL = /\b(?:sub ?|products? |items? )total\b|(?:مجموع|اجمالي) (?:فرعي|سله|منتجات)/;
/** Titles that say more than "Total". */
const WHOLE = /\b(?:grand total|order total|final|paid|payable|due|collected)\b|(?:مجموع|اجمالي) طلب|كلي|نهاي|مدفوع|مستحق|محصل/;

/**
 * What delivery apps, marketplaces and banks keep of a sale isn't its total, nor is the VAT of that its VAT. Such fees stand behind the
 * total. One that makes up the total with its VAT is the price of a course. A column that is called the total isn't replaced by the
 * subtotal: before it, only a column with a better title, or with more in most rows, can be the total instead.
 */
export const misleading: NonNullable<Sought['misleading']> = (contents, titles, named) => {
  const columns = contents.map(({ at, figures }) => ({ at, figures, title: wordsOf(titles[at]) }));
  const isNamed = named['total'] !== undefined;
  const total = columns.find(({ at, title }) => (isNamed ? at === named['total'] : /^(?:amount|مبلغ)$/.test(title)));
  const { at: totalAt = Infinity, figures: totals = [] } = total ?? {};
  const inMost = (figures: readonly number[], test: (figure: number, row: number) => boolean | undefined): boolean =>
    2 * figures.filter(test).length > figures.filter(Boolean).length;

  const kept = columns.filter(
    ({ at, figures, title }) =>
      (COMMISSION.test(title) || (at > totalAt && FEE.test(title))) &&
      !inMost(figures, (price, row) => isVatOf(price, (totals[row] ?? 0) - price)),
  );
  const fees = [...kept.map(({ figures }) => figures), totals.map((_, row) => sum(kept, ({ figures }) => figures[row] ?? 0))];
  const isVat = (figures: readonly number[]): boolean =>
    fees.some((amounts) =>
      inMost(amounts, (amount, row) => {
        const vat = figures[row] ?? 0;
        return isVatOf(amount, vat) || isVatOf(amount - vat, vat);
      }),
    );
  const others = new Set([...kept, ...columns.filter(({ figures }) => isVat(figures))].map(({ at }) => at));
  const isPart = ({ at, figures, title }: (typeof columns)[number]): boolean =>
    at > totalAt
      ? SUBTOTAL.test(title)
      : at < totalAt && !WHOLE.test(title) && !inMost(figures, (figure, row) => figure > (totals[row] ?? 0));
  const parts = new Set(columns.filter((column) => isNamed && isPart(column)).map(({ at }) => at));
  return (key, at) => (['net', 'tax', 'total'].includes(key) && others.has(at)) || (key === 'total' && parts.has(at));
};
