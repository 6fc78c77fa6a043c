import type { Books } from './books.ts';
import { role } from './lookups.ts';
import type { LineInput, VatSettlement } from './records.ts';

/** Empties the tax accounts into what is owed to the authority. Tax given back for a cancelled document may have turned an account round. */
export const settlementLines = ({ out, inn, net }: Readonly<VatSettlement>, books: Books): LineInput[] => [
  { acc: role('vat_out', books), ...(out > 0 ? { dr: out } : { cr: -out }) },
  { acc: role('vat_in', books), ...(inn > 0 ? { cr: inn } : { dr: -inn }) },
  { acc: role('vat_pay', books), ...(net > 0 ? { cr: net } : { dr: -net }) },
];
