/*
 * Turns an invoice or credit note into journal lines: the customer's account takes the total, the
 * revenue accounts the net amounts and output VAT the tax. An invoice of 100 plus 15 VAT debits
 * 115 and credits 100 and 15.
 */
import type { Books } from '../books.ts';
import { role } from '../lookups.ts';
import type { LineInput, Sale } from '../records.ts';
import { gather, side } from './entry-lines.ts';
import { docTotals, lineCalc } from './lines.ts';
import { postedTo } from './opening-documents.ts';

/** The entry lines of an invoice. For a credit note, debits and credits are swapped. */
export function saleLines(sale: Readonly<Sale>, books: Books): LineInput[] {
  const { total, vat } = docTotals(sale);
  const isInvoice = sale.kind === 'inv';
  const accountOf = postedTo(sale, 'ar', books);
  // A line's own project and cost centre take precedence over those of the document.
  const revenue = sale.lines.map(
    (line): LineInput => ({
      acc: accountOf(line.acc),
      proj: line.proj || sale.proj,
      cc: line.cc || sale.cc,
      ...side(lineCalc(line).net, !isInvoice),
    }),
  );
  return [
    { acc: role('ar', books), ...side(total, isInvoice), proj: sale.proj, ct: sale.ct },
    ...gather(revenue),
    ...(vat ? [{ acc: role('vat_out', books), ...side(vat, !isInvoice) }] : []),
  ];
}
