import { fail, L } from '../../../kernel/texts.ts';
import { fmt, halfUnit, r2 } from '../../../ledger/money.ts';
import { lineCalc } from '../../../ledger/posting/lines.ts';
import type { SaleLine } from '../../../ledger/records.ts';
import { tax } from '../../../ledger/taxes.ts';

/** What the orders of a store have cost, and invoices with exactly these amounts. */

export interface Paid {
  /** With VAT, less what was refunded. */
  total: number;
  /** How much of the total has VAT: 1 for all of it, 0 for an order from abroad. */
  taxed: number;
  /** Nothing when the file doesn't say how much it is. */
  refund?: number | undefined;
}

/** The VAT in a total at the usual rate. */
const usualVat = (total: number): number => total - total / (1 + tax('S').rate / 100);

/** Whether this is the VAT in a total. Orders without VAT don't tell. */
export const isVatIn = (total: number, vat: number): boolean | undefined =>
  vat ? Math.abs(usualVat(total) - vat) < 0.011 : undefined;

/** What an order has cost. When the file doesn't have its VAT, all of it is at the usual rate. */
export function paidFor(amountOf: (key: string) => number | undefined): Paid {
  const { rate } = tax('S');
  const net = amountOf('net') ?? 0;
  const written = Math.max(0, amountOf('total') ?? r2(net + (amountOf('tax') ?? (net * rate) / 100)));
  const vat = amountOf('tax') ?? usualVat(written);
  // Some stores have their total before VAT.
  const total =
    [written, r2(written + vat)].find((sum) => vat <= usualVat(sum) * (1 + rate / 200) + halfUnit()) ??
    fail(
      `ضريبة ${fmt(vat)} أكبر من ${rate}% من الإجمالي ${fmt(written)}`,
      `VAT of ${fmt(vat)} is more than ${rate}% of the total ${fmt(written)}`,
    );
  // Others round the VAT of each product.
  const isTaxed = vat >= 0.99 * usualVat(total) - halfUnit();
  const refund = Math.abs(amountOf('refund') ?? 0);
  return { total: r2(Math.max(0, total - refund)), taxed: isTaxed ? 1 : vat / usualVat(total), refund };
}

/** The lines of an invoice with exactly the total and the VAT of an order. */
export function linesOf({ total, taxed }: Paid, name: string, acc: string): SaleLine[] {
  const due = r2(total * taxed);
  // The highest price that isn't more than this with its VAT. Some totals lie between two prices.
  const most = due + halfUnit();
  const price = r2(most - usualVat(most) - halfUnit());
  const lines = [
    { desc: name, price, tax: 'S' },
    { desc: due ? L('دون ضريبة', 'Without VAT') : name, price: r2(total - due), tax: 'Z' },
    { desc: L('فرق تقريب', 'Rounding'), price: r2(due - lineCalc({ qty: 1, price, tax: 'S' }).total), tax: 'O' },
  ];
  return lines.filter((line) => line.price).map((line) => ({ ...line, qty: 1, acc }));
}
