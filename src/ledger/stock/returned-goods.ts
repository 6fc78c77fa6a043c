import { S } from '../../kernel/state.ts';
import { fail, ltr, nm } from '../../kernel/texts.ts';
import { groupedBy } from '../groups.ts';
import { item, sale, stockDoc } from '../lookups.ts';
import { fmtQ, r4, SAME_QTY, sumQty } from '../money.ts';
import type { Sale, StockDoc, StockDocLine } from '../records.ts';

/** Goods that come back with a credit note: an adjustment takes them from the deliveries with which they had left. */

type Stored<T> = Readonly<T>;

/** The deliveries whose goods an invoice charges, or charged until it was credited in full. */
function deliveriesOf(invoice: Stored<Sale> | undefined): Stored<StockDoc>[] {
  if (!invoice) return [];
  return S.stockDocs.filter((d) => {
    const owner = d.invoiced || d.credited;
    // Earlier releases don't name an invoice that was credited in full.
    return d.kind === 'dn' && d.status === 'posted' && (owner ? owner === invoice.id : d.id === invoice.dn);
  });
}

const invoiceOf = (creditNote: string | undefined): Stored<Sale> | undefined => sale(sale(creditNote)?.orig);

/** The delivery of a returned line. Those of earlier releases don't name it. */
const originOf = ({ item, dn }: Stored<StockDocLine>, creditNote: string | undefined): string | undefined =>
  dn || deliveriesOf(invoiceOf(creditNote)).find(({ lines }) => lines.some((line) => line.item === item))?.id;

const returnsFor = groupedBy(({ status, creditNote, lines }: Stored<StockDoc>) =>
  status === 'posted' && creditNote ? lines.flatMap((line) => originOf(line, creditNote) ?? []) : [],
);

/** The adjustments that have brought goods of a delivery back. */
export const returnsOf = (delivery: string): readonly Stored<StockDoc>[] => returnsFor(S.stockDocs, delivery);

/** What has come back of a delivery. */
export const returnedLines = (delivery: string): Stored<StockDocLine>[] =>
  returnsOf(delivery).flatMap(({ creditNote, lines }) => lines.filter((line) => originOf(line, creditNote) === delivery));

type Goods = Pick<StockDocLine, 'qty' | 'lot'> & { item?: string };

/** Takes goods from lines that have them, as far as there are any: first those of the same lot. */
function take<T extends Goods>(lines: readonly T[], { item, qty, lot }: Goods): T[] {
  const isOther = (line: Goods): number => Number(line.lot !== lot);
  const sources = lines.filter((line) => line.item === item).sort((one, other) => isOther(one) - isOther(other));
  let open = qty;
  return sources.flatMap((source) => {
    const taken = Math.min(source.qty, open);
    if (taken <= SAME_QTY) return [];
    source.qty = r4(source.qty - taken);
    open = r4(open - taken);
    return [{ ...source, qty: taken }];
  });
}

/** The lines of a delivery without what has come back. */
export function keptLines({ id, lines }: Stored<StockDoc>): StockDocLine[] {
  const kept = lines.map((line) => ({ ...line, dn: id }));
  for (const line of returnedLines(id)) take(kept, line);
  return kept.filter(({ qty }) => qty > SAME_QTY);
}

/** The goods of a credit note that are still to come back, as they had left. */
export function returnable({ id, status, lines, orig }: Stored<Sale>): StockDocLine[] {
  const kept = status === 'issued' ? deliveriesOf(sale(orig)).flatMap(keptLines) : [];
  const open = lines.map(({ item, qty }) => ({ ...(item && { item }), qty }));
  for (const back of S.stockDocs)
    if (back.status === 'posted' && back.creditNote === id) for (const line of back.lines) take(open, line);
  return open.flatMap((line) => take(kept, line));
}

/** Names on each returned line the delivery with which the goods had left. Splits lines that come from several. */
export function fromDeliveries({ creditNote, date, lines }: Pick<StockDoc, 'creditNote' | 'date' | 'lines'>): StockDocLine[] {
  const note = sale(creditNote);
  const open = note ? returnable(note) : [];
  return lines.flatMap((line) => {
    if (line.qty < 0) return [line];
    const sns = [...(line.sns ?? [])];
    const parts = take(open, line).map(({ qty, dn }) => ({ ...line, qty, dn, ...(line.sns && { sns: sns.splice(0, qty) }) }));
    const most = sumQty(parts);
    if (line.qty - most > SAME_QTY) {
      const [name, no] = [nm(item(line.item)), note?.no ?? ''];
      fail(
        `أقصى كمية يمكن إرجاعها من «${name}» بالإشعار ${ltr(no)} هي ${fmtQ(most)}`,
        `Credit note ${no} has ${fmtQ(most)} of ${name} left to come back`,
      );
    }
    const left = parts.map(({ dn }) => stockDoc(dn)?.date ?? '').find((day) => day > date);
    if (left)
      fail(
        `خرجت هذه البضاعة في ${ltr(left)}. اختر هذا التاريخ أو ما بعده لرجوعها`,
        `These goods left on ${left}. Choose that date or a later one for their return`,
      );
    return parts;
  });
}
