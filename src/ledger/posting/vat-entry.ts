import type { Books } from '../books.ts';
import { role } from '../lookups.ts';
import { sum } from '../money.ts';
import type { LineInput, VatSettlement } from '../records.ts';

/** Moves the balances of the tax accounts to the account for VAT payable. They can be negative after cancellations. */
export const settlementLines = ({ out, inn, net }: Readonly<VatSettlement>, books: Books): LineInput[] => [
  { acc: role('vat_out', books), ...(out > 0 ? { dr: out } : { cr: -out }) },
  { acc: role('vat_in', books), ...(inn > 0 ? { cr: inn } : { dr: -inn }) },
  { acc: role('vat_pay', books), ...(net > 0 ? { cr: net } : { dr: -net }) },
];

/** What lines add to the output tax and to the input tax. */
export function onTaxAccounts(lines: readonly LineInput[], books: Books): { out: number; inn: number } {
  const added = (name: string): number => sum(lines, ({ acc, dr = 0, cr = 0 }) => acc === books.role(name) && cr - dr);
  return { out: added('vat_out'), inn: -added('vat_in') };
}

/** Whether lines only move amounts between the tax accounts and the account for VAT payable. */
export const isTransfer = (lines: readonly LineInput[], books: Books): boolean =>
  lines.every(({ acc }) => ['vat_out', 'vat_in', 'vat_pay'].some((name) => acc === books.role(name)));
