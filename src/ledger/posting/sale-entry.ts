import type { Books } from '../books.ts';
import { role } from '../lookups.ts';
import type { LineInput, Sale } from '../records.ts';
import { gather, side } from './entry-lines.ts';
import { docTotals, lineCalc } from './lines.ts';

/** The entry lines of an invoice. For a credit note, debits and credits are swapped. */
export function saleLines(d: Readonly<Sale>, books: Books): LineInput[] {
  const { total, vat } = docTotals(d);
  const isInvoice = d.kind === 'inv';
  const revenue = d.lines.map(
    (line): LineInput => ({
      acc: line.acc,
      proj: line.proj || d.proj,
      cc: line.cc || d.cc,
      ...side(lineCalc(line).net, !isInvoice),
    }),
  );
  return [
    { acc: role('ar', books), ...side(total, isInvoice), proj: d.proj, ct: d.ct },
    ...gather(revenue),
    ...(vat ? [{ acc: role('vat_out', books), ...side(vat, !isInvoice) }] : []),
  ];
}
