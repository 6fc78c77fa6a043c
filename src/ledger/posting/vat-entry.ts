import type { Books } from '../books.ts';
import { role } from '../lookups.ts';
import type { LineInput, VatSettlement } from '../records.ts';

/** Moves the balances of the tax accounts to the account for VAT payable. They can be negative after cancellations. */
export const settlementLines = ({ out, inn, net }: Readonly<VatSettlement>, books: Books): LineInput[] => [
  { acc: role('vat_out', books), ...(out > 0 ? { dr: out } : { cr: -out }) },
  { acc: role('vat_in', books), ...(inn > 0 ? { cr: inn } : { dr: -inn }) },
  { acc: role('vat_pay', books), ...(net > 0 ? { cr: net } : { dr: -net }) },
];
