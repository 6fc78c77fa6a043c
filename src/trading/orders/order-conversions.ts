import { billDue, billEditor, linesOfReceipt } from '../../documents/bills/bill-editor.ts';
import { enteredPrices, notePrices } from '../../documents/currencies/currencies.ts';
import { type GridLine, numberOf } from '../../documents/lines/line-columns.ts';
import { blankLine } from '../../documents/lines/line-kinds.ts';
import { saleDue, saleEditor } from '../../documents/sales/sale-editor.ts';
import { type StockSeed, stockEditor } from '../../documents/stock/stock-editor.ts';
import { DOC } from '../../kernel/state.ts';
import { todayISO } from '../../ledger/dates.ts';
import { item, role, stockDoc, wh } from '../../ledger/lookups.ts';
import { r4, SAME_QTY } from '../../ledger/money.ts';
import { itemAccs } from '../../ledger/posting/item-accounts.ts';
import type { Bill, BillLine, Sale } from '../../ledger/records.ts';
import { merr } from '../../shell/messages.ts';
import type { Order } from './orders.rules.ts';
import { checkFollower, type Document, storedOrder } from './orders.ts';

/** Opens the editors of invoices, receipts and bills on what an order says, and links the order to what they save. */

type Stored = Readonly<Order>;

export function invoiceOf({ ct, proj, ref, no, notes, lines }: Stored): Partial<Sale> {
  const date = todayISO();
  return {
    kind: 'inv',
    ct,
    date,
    due: saleDue(ct, date),
    proj,
    ref: ref || no,
    notes,
    lines: lines.map((line) => ({
      item: line.item,
      desc: line.desc,
      qty: line.qty,
      price: line.price,
      disc: line.disc,
      tax: line.tax,
      acc: line.acc || (line.item ? itemAccs(line.item).rev : role('service_rev')),
      proj: line.proj || proj,
    })),
  };
}

export const receiptOf = (source: Stored): StockSeed => ({
  ct: source.ct,
  ...(wh(source.wh) && { wh: source.wh }),
  memo: source.no,
  lines: source.lines
    .filter((line) => line.item)
    .map((line) => ({ ...blankLine('grn'), item: line.item, qty: line.qty, cost: line.price })),
});

/** The lines that bill an order without a receipt. Goods go through the account that their receipt will clear. */
const linesOfOrder = ({ lines, proj }: Stored): BillLine[] =>
  lines.map((line) => ({
    desc: line.desc,
    ...(line.item && { item: line.item }),
    acc: item(line.item)?.type === 'stock' ? role('grni') : '',
    qty: line.qty,
    price: line.price,
    tax: line.tax,
    proj,
    asset: false,
  }));

/** The lines of a bill for received goods, with the VAT of their order. */
export const taxedAsOrdered = (lines: BillLine[], { lines: ordered }: Stored): BillLine[] =>
  lines.map((line) => ({ ...line, tax: ordered.find(({ item }) => item === line.item)?.tax ?? line.tax }));

/** What an order charges besides its goods, such as delivery. */
export const otherCharges = (source: Stored): BillLine[] =>
  linesOfOrder(source).filter((line) => item(line.item)?.type !== 'stock');

/**
 * The lines of an invoice for delivered goods as their order charges them. Where it has several lines of an item, such as some
 * for free, they come one after the other, behind the `earlier` lines of the invoice.
 */
export function chargedAsOrdered(delivered: readonly GridLine[], source: Stored, earlier: readonly GridLine[]): GridLine[] {
  const ordered = (invoiceOf(source).lines ?? []).map((line) => ({ line, left: line.qty }));
  const charge = (goods: GridLine): GridLine[] => {
    const own = ordered.filter(({ line }) => line.item === goods.item);
    if (!own[0]) return [goods];
    let open = numberOf(goods.qty);
    const parts: GridLine[] = [];
    for (const part of own) {
      const qty = Math.min(part.left, open);
      part.left = r4(part.left - qty);
      open = r4(open - qty);
      if (qty > SAME_QTY) parts.push({ ...part.line, qty });
    }
    // More was delivered than ordered.
    if (open > SAME_QTY) parts.push({ ...own[0].line, qty: open });
    return enteredPrices(parts);
  };
  earlier.forEach(charge);
  return delivered.flatMap(charge);
}

export function billOf(source: Stored): Partial<Bill> {
  const date = todayISO();
  const receipt = stockDoc(source.grn);
  const isReceived = receipt?.status === 'posted';
  return {
    ct: source.ct,
    date,
    due: billDue(source.ct, date),
    supRef: source.ref,
    proj: source.proj,
    ...(isReceived && { grn: receipt.id }),
    lines: isReceived ? linesOfReceipt(receipt) : linesOfOrder(source),
  };
}

const OPEN: Readonly<Record<Document, (source: Stored) => void>> = {
  sale: (source) => saleEditor(invoiceOf(source)),
  stock: (source) => stockEditor('grn', receiptOf(source)),
  bill: (source) => billEditor(billOf(source)),
};

/** Opens the editor of what follows an order. Nothing is stored until the user saves there. */
export function openFollower(id: string, follower: Document): void {
  try {
    const source = storedOrder(id);
    checkFollower(source, follower);
    OPEN[follower](source);
    if (!DOC) return;
    DOC.fromOrder = id;
    notePrices(DOC.lines);
  } catch (error) {
    merr(error);
  }
}
