import { S } from '../../kernel/state.ts';
import { fail, ltr, nm } from '../../kernel/texts.ts';
import { isCreditedInFull } from '../balances/credited.ts';
import { groupedBy } from '../groups.ts';
import { item, openBooks, sale, stockDoc } from '../lookups.ts';
import { fmtQ, r4, SAME_QTY, sumQty } from '../money.ts';
import type { Sale, SaleLine, StockDoc, StockDocLine } from '../records.ts';
import { leftToInvoice, linesFor, soldElsewhere, takenText } from '../rules/settlement-rules.ts';

/**
 * Goods that come back with a credit note: an adjustment takes them from the deliveries with which they had left. What customers have
 * kept is what can be invoiced.
 */

type Stored<T> = Readonly<T>;
type Goods = Pick<StockDocLine, 'qty' | 'lot' | 'sns' | 'dn'> & { item?: string };

const quantityOf = (lines: readonly Goods[], id: string): number => sumQty(lines.filter(({ item }) => item === id));

const deliveriesFor = groupedBy(({ kind, invoiced, credited }: Stored<StockDoc>) => {
  const owner = invoiced || credited;
  return kind === 'dn' && owner ? [owner] : [];
});
const deliveriesTo = groupedBy(({ kind, ct }: Stored<StockDoc>) => (kind === 'dn' && ct ? [ct] : []));

/**
 * Earlier releases don't name an invoice that was credited in full. Its goods had left with the delivery that it names, or with
 * those that were posted after it for the same customer, belong to no other invoice and hold no more than it has charged.
 */
function formerDeliveries(invoice: Stored<Sale>): Stored<StockDoc>[] {
  if (!isCreditedInFull(invoice)) return [];
  const { ct, dn, issuedAt = '' } = invoice;
  const isCharged = ({ lines }: Stored<StockDoc>): boolean =>
    lines.every(({ item }) => quantityOf(lines, item) <= quantityOf(invoice.lines, item) + SAME_QTY);
  return deliveriesTo(S.stockDocs, ct).filter(
    (d) => !d.invoiced && !d.credited && (dn ? d.id === dn : d.created >= issuedAt && isCharged(d)),
  );
}

/** The deliveries whose goods an invoice charges, or charged until it was credited in full. */
function deliveriesOf(invoice: Stored<Sale> | undefined): Stored<StockDoc>[] {
  if (!invoice) return [];
  const named = new Set(deliveriesFor(S.stockDocs, invoice.id));
  const shared = invoice.part === undefined ? undefined : stockDoc(invoice.dn);
  if (shared) named.add(shared);
  return (named.size ? [...named] : formerDeliveries(invoice)).filter(({ status }) => status === 'posted');
}

const invoiceOf = (creditNote: string | undefined): Stored<Sale> | undefined => sale(sale(creditNote)?.orig);

/** The delivery of a returned line. Those of earlier releases don't name it: it had left before the goods came back. */
const originOf = ({ item, dn }: Stored<StockDocLine>, { creditNote, created }: Stored<StockDoc>): string | undefined =>
  dn || deliveriesOf(invoiceOf(creditNote)).find((d) => d.created <= created && d.lines.some((line) => line.item === item))?.id;

const isReturn = ({ kind, status, creditNote }: Stored<StockDoc>): boolean =>
  kind === 'adj' && status === 'posted' && !!creditNote;

const returnsFor = groupedBy((d: Stored<StockDoc>) => (isReturn(d) ? d.lines.flatMap((line) => originOf(line, d) ?? []) : []));

/** The adjustments that have brought goods of a delivery back. */
export const returnsOf = (delivery: string): readonly Stored<StockDoc>[] => returnsFor(S.stockDocs, delivery);

/** What has come back of a delivery, except with credit notes for some of its invoices. */
export const returnedLines = (delivery: string, except: readonly Stored<Sale>[] = []): Stored<StockDocLine>[] =>
  returnsOf(delivery)
    .filter(({ creditNote }) => !except.some(({ id }) => id === sale(creditNote)?.orig))
    .flatMap((d) => d.lines.filter((line) => originOf(line, d) === delivery));

/** Takes goods from lines that have them, as far as there are any: first those of the same delivery, lot and serial numbers. */
function take<T extends Goods>(lines: readonly T[], { item, qty, lot, sns = [], dn }: Goods): T[] {
  const others = (line: Goods): number =>
    Number(!!dn && line.dn !== dn) * 4 + Number(line.lot !== lot) * 2 + Number(!line.sns?.some((sn) => sns.includes(sn)));
  const sources = lines.filter((line) => line.item === item).sort((one, other) => others(one) - others(other));
  let open = qty;
  return sources.flatMap((source) => {
    const taken = Math.min(source.qty, open);
    if (taken <= SAME_QTY) return [];
    const part = { ...source, qty: taken };
    source.qty = r4(source.qty - taken);
    if (source.sns) source.sns = source.sns.filter((sn) => !sns.includes(sn));
    open = r4(open - taken);
    return [part];
  });
}

/** The lines of a delivery without what has come back. */
export function keptLines({ id, lines }: Stored<StockDoc>): StockDocLine[] {
  const kept = lines.map((line) => ({ ...line, dn: id }));
  for (const line of returnedLines(id)) take(kept, line);
  return kept.filter(({ qty }) => qty > SAME_QTY);
}

const partsFor = groupedBy(({ dn, part }: Stored<Sale>) => (dn && part ? [dn] : []));

/** The invoices that charge a part of a delivery each. */
export const partialInvoices = (delivery: string): readonly Stored<Sale>[] => partsFor(S.sales, delivery);

/** The lines of a delivery that are still to be invoiced. */
export function uninvoicedLines(delivery: Stored<StockDoc>): StockDocLine[] {
  const { id, lines, invoiced } = delivery;
  if (invoiced) return [];
  const open = lines.map((line) => ({ ...line, dn: id }));
  for (const item of new Set(lines.map((line) => line.item)))
    take(open, { item, qty: quantityOf(lines, item) - leftToInvoice(delivery, item, openBooks) });
  // What came back of a part is among the goods that it has charged.
  for (const line of returnedLines(id, partialInvoices(id))) take(open, line);
  return open.filter(({ qty }) => qty > SAME_QTY);
}

/** Whether something of a delivery is still to be invoiced. Of most, nothing is invoiced or has come back. */
export const isUninvoiced = (delivery: Stored<StockDoc>): boolean =>
  !delivery.invoiced &&
  ((!partialInvoices(delivery.id).length && !returnsOf(delivery.id).length) || uninvoicedLines(delivery).length > 0);

/** The lines of an invoice for the items of a delivery, each with the quantity that it takes from the open lines. */
const takenBy = (invoice: Stored<Sale>, { id, lines }: Stored<StockDoc>, open: StockDocLine[]): [SaleLine, taken: number][] =>
  linesFor(id, invoice)
    .filter((line) => lines.some(({ item }) => item === line.item))
    .map((line) => [line, sumQty(take(open, { ...(line.item && { item: line.item }), qty: line.qty }))]);

const isTooMuch = ([{ qty }, taken]: readonly [SaleLine, taken: number]): boolean => qty - taken > SAME_QTY;

/** Whether a delivery has all pieces left that an invoice charges of its items. */
export function hasLeftFor(invoice: Stored<Sale>, delivery: Stored<StockDoc>): boolean {
  const taken = takenBy(invoice, delivery, uninvoicedLines(delivery));
  return taken.length > 0 && !taken.some(isTooMuch);
}

/** Whether an invoice charges only a part of its delivery. Refuses more than others have left of it. */
export function chargesPart(invoice: Stored<Sale>, delivery: Stored<StockDoc>): boolean {
  const open = uninvoicedLines(delivery);
  const isShared = partialInvoices(delivery.id).length > 0;
  if (isShared && !open.length) fail(...takenText('dn', delivery.no));
  const charged = takenBy(invoice, delivery, open);
  // Without its items, an invoice charges a delivery as a whole.
  if (!isShared && !(charged.length && open.some(({ qty }) => qty > SAME_QTY))) return false;
  const tooMuch = charged.find(isTooMuch);
  if (!tooMuch) return true;
  const [name, left] = [nm(item(tooMuch[0].item)), fmtQ(tooMuch[1])];
  return fail(
    `المتبقي للفوترة من ${name} في سند التسليم ${ltr(delivery.no)}: ${left}. ضع ما زاد في فاتورة بلا سند تسليم`,
    `Delivery ${delivery.no} has ${left} of ${name} left to invoice. Put the others on an invoice without a delivery note`,
  );
}

/**
 * Whether goods had left before a credit note was issued. An invoice follows the delivery from which it was made, whatever the clocks
 * of two devices say.
 */
export const leftBefore = ({ issuedAt = '9' }: Stored<Sale>, invoice: Stored<Sale> | undefined, d: Stored<StockDoc>): boolean =>
  d.id === invoice?.dn || d.created <= issuedAt;

/**
 * The goods that the customer has of the invoice of a credit note. What was credited in full may be invoiced again since, and what left
 * after the credit note can't come back with it. What the invoice lacks has no delivery.
 */
function keptWith(note: Stored<Sale>): StockDocLine[] {
  const { status, orig, lines } = note;
  const invoice = sale(orig);
  if (!invoice || status !== 'issued') return [];
  const others = lines.flatMap(({ item: id = '', qty }) =>
    item(id)?.type === 'stock' && soldElsewhere(note, id, openBooks) ? { item: id, qty } : [],
  );
  const deliveries = deliveriesOf(invoice).filter((d) => leftBefore(note, invoice, d));
  return [...deliveries.flatMap(isCreditedInFull(invoice) ? (d) => uninvoicedLines(d) : keptLines), ...others];
}

/** The memo of an adjustment that brings goods back, before the number of the credit note. */
export const RETURNED_WITH = ['بضاعة مرتجعة بالإشعار ', 'Goods returned with '] as const;

/** Returns by their credit note: its id or, in the first releases, the number in the memo. */
const backWith = groupedBy(({ kind, creditNote, memo = '' }: Stored<StockDoc>) => {
  if (kind !== 'adj') return [];
  const title = RETURNED_WITH.find((text) => memo.startsWith(text));
  return creditNote ? [creditNote] : title ? [memo.slice(title.length)] : [];
});

/** The goods of a credit note that are still to come back, as they had left. */
export function returnable(note: Stored<Sale>): StockDocLine[] {
  const kept = keptWith(note);
  if (!kept.length) return [];
  const open = note.lines.map(({ item, qty }) => ({ ...(item && { item }), qty }));
  for (const back of [note.id, note.no].flatMap((key) => backWith(S.stockDocs, key)))
    if (back.status === 'posted') for (const line of back.lines) take(open, line);
  return open.flatMap((line) => take(kept, line));
}

/**
 * The credit note of an invoice for the same goods, which have left with that one and haven't come back: it may have had the wrong
 * customer.
 */
export const stillOutWith = (goods: readonly Required<Pick<Goods, 'item' | 'qty'>>[]): Stored<Sale> | undefined =>
  S.sales.findLast((note) => {
    const invoice = sale(note.orig);
    if (!invoice || !goods.every(({ item }) => note.lines.some((line) => line.item === item))) return false;
    const out = returnable(note);
    return isCreditedInFull(invoice) && goods.every(({ item, qty }) => Math.abs(quantityOf(out, item) - qty) <= SAME_QTY);
  });

/** A returned line by the deliveries that hold its serial numbers, or its lot. */
function partsOf(line: StockDocLine, kept: readonly StockDocLine[]): StockDocLine[] {
  const { lot, sns } = line;
  if (!sns)
    return take(
      kept.filter((source) => source.lot === lot),
      line,
    ).map(({ qty, dn }) => ({ ...line, qty, dn }));
  const parts = new Map<string | undefined, StockDocLine & { sns: string[] }>();
  for (const sn of sns) {
    const [unit] = take(
      kept.filter((source) => source.sns?.includes(sn)),
      { ...line, qty: 1, sns: [sn] },
    );
    if (!unit) continue;
    const part = parts.get(unit.dn) ?? { ...line, dn: unit.dn, sns: [] };
    parts.set(unit.dn, part);
    part.sns.push(sn);
    part.qty = part.sns.length;
  }
  return [...parts.values()];
}

/** Refuses units and lots that had not left with the goods of a credit note. */
function refuseOthers({ item: id, lot = '', sns }: StockDocLine, no: string, known: readonly string[]): never {
  const name = nm(item(id));
  const sn = sns?.find((sn) => !known.includes(sn));
  if (sn)
    fail(
      `الرقم التسلسلي ${ltr(sn)} من ${name} لم يخرج إلى العميل ببضاعة الإشعار ${ltr(no)}`,
      `Serial ${sn} of ${name} did not leave with the goods of credit note ${no}`,
    );
  return fail(
    `ما خرج إلى العميل من التشغيلة ${ltr(lot)} من ${name} ببضاعة الإشعار ${ltr(no)} أقل من هذه الكمية`,
    `Less of lot ${lot} of ${name} left with the goods of credit note ${no}`,
  );
}

/** Names on each returned line the delivery with which the goods had left. Splits lines that come from several. */
export function fromDeliveries({ creditNote, date, lines }: Pick<StockDoc, 'creditNote' | 'date' | 'lines'>): StockDocLine[] {
  const note = sale(creditNote);
  const [open, kept] = note ? [returnable(note), keptWith(note)] : [[], []];
  const no = note?.no ?? '';
  // Lines that name their delivery take from it before the others do.
  const ordered = lines.toSorted((one, other) => Number(!one.dn) - Number(!other.dn));
  return ordered.flatMap((line) => {
    // Goods that are written off meanwhile don't come from a delivery.
    if (line.qty < 0) return [{ ...line, dn: undefined }];
    const most = sumQty(take(open, { item: line.item, qty: line.qty }));
    if (line.qty - most > SAME_QTY) {
      const name = nm(item(line.item));
      fail(
        `أقصى كمية يمكن إرجاعها من «${name}» بالإشعار ${ltr(no)} هي ${fmtQ(most)}`,
        `Credit note ${no} has ${fmtQ(most)} of ${name} left to come back`,
      );
    }
    if (note && soldElsewhere(note, line.item, openBooks)) return [{ ...line, dn: undefined }];
    const parts = partsOf(line, kept);
    if (line.qty - sumQty(parts) > SAME_QTY)
      refuseOthers(
        line,
        no,
        parts.flatMap(({ sns = [] }) => sns),
      );
    const left = parts.map(({ dn }) => stockDoc(dn)?.date ?? '').find((day) => day > date);
    if (left)
      fail(
        `خرجت هذه البضاعة في ${ltr(left)}. اختر هذا التاريخ أو ما بعده لرجوعها`,
        `These goods left on ${left}. Choose that date or a later one for their return`,
      );
    return parts;
  });
}
