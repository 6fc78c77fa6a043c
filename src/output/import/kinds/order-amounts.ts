import { fail, L } from '../../../kernel/texts.ts';
import { curDP, fmt, r2 } from '../../../ledger/money.ts';
import { docTotals, lineCalc } from '../../../ledger/posting/lines.ts';
import type { SaleLine } from '../../../ledger/records.ts';
import { tax } from '../../../ledger/taxes.ts';

/** What the orders of a store have cost, and invoices with exactly these amounts. */

export interface Paid {
  /** With VAT. */
  total: number;
  /** The VAT in it; without one, all of it is at the usual rate. */
  vat?: number | undefined;
}

/** The VAT rate included in order totals, in percent. */
export const storeRate = (): number => tax('S').rate;

/** Whether VAT is that of a net amount. Orders without VAT don't tell. */
export const isVatOf = (net: number, vat: number, difference = 0): boolean | undefined =>
  vat ? Math.max(difference, Math.abs((net * storeRate()) / 100 - vat)) < 0.011 : undefined;

/** What an order has cost with VAT, and its VAT. Some stores have their total before VAT. */
export function paidFor(amountOf: (key: string) => number | undefined): Paid {
  const rate = storeRate() / 100;
  const [vat, net] = [amountOf('tax'), amountOf('net')];
  const total = amountOf('total') ?? (net === undefined ? 0 : r2(net + (vat ?? net * rate)));
  if (!vat || total <= 0) return { total, vat };
  const included = (total * rate) / (1 + rate);
  const most = (share: number): number => share * (1 + rate / 2) + unit();
  if (vat <= most(included)) return { total, vat };
  if (vat > most(total * rate))
    fail(
      `ضريبة ${fmt(vat)} أكبر من ${storeRate()}% من الإجمالي ${fmt(total)}`,
      `VAT of ${fmt(vat)} is more than ${storeRate()}% of the total ${fmt(total)}`,
    );
  return { total: r2(total + vat), vat };
}

/** The smallest unit of the currency. */
const unit = (): number => 10 ** -curDP();

/** The lines of an invoice with exactly the total and the VAT of an order. */
export function linesOf({ total, vat }: Paid, name: string, acc: string): SaleLine[] {
  const rate = storeRate();
  const line = (desc: string, price: number, tax: string): SaleLine => ({ desc, qty: 1, price, tax, acc });
  if (rate && vat === 0) return [line(name, total, 'Z')];
  const taxed = vat ? r2((vat * (100 + rate)) / rate) : total;
  // Only some of the goods have VAT, unless the store has just rounded otherwise.
  const isMixed = total - taxed > Math.max(0.01 * total, (unit() * (100 + rate)) / rate);
  const due = isMixed ? taxed : total;
  const net = r2(due / (1 + rate / 100));
  // No net price reaches some totals.
  const first = [net, r2(net - unit())]
    .map((price) => line(name, price, 'S'))
    .find((taxedLine) => lineCalc(taxedLine).total <= due + unit() / 2);
  const lines = first && first.price > 0 ? [first] : [];
  const rest = r2(total - docTotals({ lines }).total);
  if (!rest) return lines;
  return [...lines, isMixed ? line(L('دون ضريبة', 'Without VAT'), rest, 'Z') : line(L('فرق تقريب', 'Rounding'), rest, 'O')];
}
