import { S } from '../../../kernel/state.ts';
import { fail, L } from '../../../kernel/texts.ts';
import { creditedFor } from '../../../ledger/balances/credited.ts';
import { bookedAmount, bookedPrice, inCurrency } from '../../../ledger/documents/exchange.ts';
import type { SaleInput } from '../../../ledger/documents/sales.ts';
import { groupedBy } from '../../../ledger/groups.ts';
import { fmt, halfUnit, r2, sum } from '../../../ledger/money.ts';
import { docTotals, pricedWithVat } from '../../../ledger/posting/lines.ts';
import type { Sale, SaleLine } from '../../../ledger/records.ts';
import { tax } from '../../../ledger/taxes.ts';
import type { Order } from './order-rows.ts';

/** What the orders of a store have cost, and invoices with these amounts. */

/** The VAT in a total at the usual rate. */
const usualVat = (total: number): number => total - total / (1 + tax('S').rate / 100);

/** Whether VAT is that of a net amount. Orders without VAT don't tell. */
export const isVatOf = (net: number, vat: number): boolean | undefined =>
  vat ? Math.abs(usualVat(net + vat) - vat) < 0.011 : undefined;

/** Whether a figure may be the usual rate of VAT: 15, or 0.15 in a workbook. */
export const isVatRate = (figure: number): boolean => [tax('S').rate, tax('S').rate / 100].includes(figure);

/** Whether a total can hold this VAT. It may be a little more where each product is rounded. */
const holds = (total: number, vat: number): boolean => vat <= usualVat(total) * (1 + tax('S').rate / 200) + halfUnit();

/** Whether the totals of a file are with VAT: more of them are at the usual rate than of those before VAT. */
export function areWithVat(orders: readonly (readonly [total?: number, vat?: number])[]): boolean {
  const withVat = orders.filter(([total = 0, vat = 0]) => isVatOf(total - vat, vat));
  return withVat.length > orders.filter(([total = 0, vat = 0]) => isVatOf(total, vat)).length;
}

/** What an order has cost. When the file doesn't have its VAT, all of it is at the usual rate. */
export function paidFor(
  amountOf: (key: string) => number | undefined,
  isWithVat: boolean,
): Pick<Order, 'total' | 'taxed' | 'refund'> {
  const { rate } = tax('S');
  const net = amountOf('net') ?? 0;
  const written = Math.max(0, amountOf('total') ?? r2(net + (amountOf('tax') ?? (net * rate) / 100)));
  const vat = amountOf('tax') ?? usualVat(written);
  const withVat = r2(written + vat);
  if (!holds(withVat, vat))
    fail(
      `ضريبة ${fmt(vat)} أكبر من ${rate}% من الإجمالي ${fmt(written)}`,
      `VAT of ${fmt(vat)} is more than ${rate}% of the total ${fmt(written)}`,
    );
  // Some stores have their total before VAT. In others, a discount after VAT leaves a total that is too small for it.
  const total = isWithVat || holds(written, vat) ? written : withVat;
  // Others round the VAT of each product.
  const isTaxed = vat >= 0.99 * usualVat(total) - halfUnit();
  const refund = Math.abs(amountOf('refund') ?? 0);
  return { total: r2(Math.max(0, total - refund)), taxed: isTaxed ? 1 : Math.max(0, vat / usualVat(total)), refund };
}

/** The lines of an invoice with exactly the total and the VAT of an order, in its currency. */
function ownLines({ total, taxed }: Order, name: string, acc: string): SaleLine[] {
  const due = r2(total * taxed);
  const lines = [
    pricedWithVat({ desc: name, price: 0, tax: 'S', qty: 1, acc }, due),
    { desc: due ? L('دون ضريبة', 'Without VAT') : name, price: r2(total - due), tax: 'Z', qty: 1, acc },
  ];
  return lines.filter((line) => line.price);
}

/** The lines of its invoice in money of the books. */
export function linesOf(order: Order, name: string, acc: string): Pick<SaleInput, 'lines' | 'fc'> {
  const { foreign } = order;
  const lines = inCurrency(foreign?.cur, () => ownLines(order, name, acc));
  if (!foreign) return { lines };
  return { lines: lines.map((line) => ({ ...line, price: bookedPrice(line.price, foreign.rate) })), fc: { ...foreign, lines } };
}

/** Smaller differences come from rounding. */
const leastChange = (): number => 10 * halfUnit();

/** What the invoice of an earlier file has too much, now that its order was cancelled or refunded, or has fewer products. */
export function creditFor({ id, no, lines, fc }: Sale, { isSale, total, refund }: Order): Order['credit'] {
  const invoice = no || L('المسودة', 'the draft');
  const credited = creditedFor(id);
  if (isSale && refund === undefined) return credited ? undefined : { invoice };
  const left = isSale ? bookedAmount(total, fc?.rate ?? 1) : 0;
  const amount = r2(docTotals({ lines }).total - credited - left);
  return amount > (isSale && !refund ? leastChange() : halfUnit()) ? { invoice, amount } : undefined;
}

const withRef = groupedBy(({ ref }: Readonly<Sale>) => (ref ? [ref] : []));

/** What an order has cost more since its import. Further invoices with its number as their reference count as well. */
export function addedTo({ no, ct, ref = '', fc }: Sale, { isSale, total }: Order): Order['added'] {
  const invoices = withRef(S.sales, ref).filter((other) => other.ct === ct && other.kind === 'inv');
  const amount = r2(bookedAmount(total, fc?.rate ?? 1) - sum(invoices, (invoice) => docTotals(invoice).total));
  return isSale && amount > leastChange() ? { invoice: no || L('المسودة', 'the draft'), amount } : undefined;
}
