import { atomic, keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { counted, fail, ltr, nm } from '../../kernel/texts.ts';
import { audit } from '../audit.ts';
import { bal } from '../balances/balances.ts';
import { creditNotesOf, isCreditedInFull } from '../balances/credited.ts';
import { addSum, type Books } from '../books.ts';
import { groupedBy } from '../groups.ts';
import { bill, item, openBooks, role, sale, stockDoc } from '../lookups.ts';
import { fmt, fmtQ, halfUnit, r2, r4, SAME_QTY, sum, sumQty } from '../money.ts';
import { isDraft } from '../posting/collections.ts';
import { invAccounts, isInventory } from '../posting/item-accounts.ts';
import { lineCalc } from '../posting/lines.ts';
import { documentOf, isReversal } from '../posting/reversal.ts';
import { isOfOther } from '../posting/same-party.ts';
import type { Bill, BillLine, Sale, SaleLine, StockDoc } from '../records.ts';
import { roundingIn } from '../rules/stock-rules.ts';
import { partialInvoices, returnedLines, returnsOf, uninvoicedLines } from './returned-goods.ts';

/**
 * Goods that were invoiced before they left the warehouse, or billed before they came in. The delivery or goods receipt
 * that follows belongs to that invoice or bill, and is not billed again.
 */

type Stored<T> = Readonly<T>;

const documentsFor = groupedBy(({ invoiced, billed, creditNote }: Stored<StockDoc>) =>
  [invoiced, billed, creditNote].filter((id) => id !== undefined),
);

/** The posted deliveries of an invoice, goods receipts of a bill, or adjustments that bring back the goods of a credit note. */
export const goodsOf = (id: string): Stored<StockDoc>[] =>
  documentsFor(S.stockDocs, id).filter(({ status }) => status === 'posted');

/** The first free number among the goods receipts of a bill, or the returns of a credit note. Cancelled ones keep theirs. */
export function nextReceipt(owner: string): number {
  const taken = new Set(documentsFor(S.stockDocs, owner).map(({ nth }) => nth));
  let nth = 0;
  while (taken.has(nth)) nth++;
  return nth;
}

export interface Goods {
  item: string;
  qty: number;
}

/** Whether goods can belong to an invoice or a bill. Drafts, credit notes and opening balances have none. */
export const canHaveGoods = (document: Stored<Sale | Bill>): boolean =>
  !isDraft(document) && !document.opening && !('kind' in document && document.kind === 'cn');

/** The stock items of an issued invoice that are neither delivered nor credited. */
export function undelivered(invoice: Stored<Sale>): Goods[] {
  if (!canHaveGoods(invoice)) return [];
  const left = new Map<string, number>();
  const count = (lines: readonly { item?: string; qty: number }[], sign: 1 | -1): void => {
    for (const line of lines)
      if (line.item && item(line.item)?.type === 'stock') left.set(line.item, (left.get(line.item) ?? 0) + sign * line.qty);
  };
  count(invoice.lines, 1);
  if (!left.size) return [];
  /** The price of the credited line. Notes of earlier releases don't tell which of several lines they credit. */
  const invoiced = ({ of, item }: Stored<SaleLine>): number =>
    Math.min(
      ...invoice.lines.filter((line, at) => (of === undefined ? line.item === item : at === of)).map(({ price }) => price),
    );
  // Goods credited at a lower price than invoiced got cheaper, and are still to be delivered, except for those that came back.
  for (const note of creditNotesOf(invoice.id)) {
    const credited = note.lines.filter((line) => line.price >= invoiced(line));
    const back = goodsOf(note.id).flatMap(({ lines }) => lines);
    count(credited, -1);
    count(
      back.filter((line) => credited.every(({ item }) => item !== line.item)),
      -1,
    );
  }
  for (const delivery of goodsOf(invoice.id)) {
    count(delivery.lines, -1);
    count(returnedLines(delivery.id), 1);
  }
  if (invoice.part) {
    const delivered = new Set(stockDoc(invoice.dn)?.lines.map(({ item }) => item));
    for (const id of delivered) left.delete(id);
  }
  const open = [...left].map(([item, qty]) => ({ item, qty: r4(qty) })).filter(({ qty }) => qty > SAME_QTY);
  return open.length && isCreditedInFull(invoice) ? [] : open;
}

/** The accounts of goods on a bill: those of the inventory, and the one for receipts without a bill. */
const goodsAccounts = (): string[] => [role('grni'), ...invAccounts()];

/** The lines of a bill for goods that a receipt brings into stock. For many bills, pass the accounts. */
export const goodsLines = ({ lines }: Pick<Bill, 'lines'>, accounts = goodsAccounts()): Stored<BillLine>[] =>
  lines.filter((line) => !line.asset && accounts.includes(line.acc));

/** The value of goods on an approved bill that no receipt has brought into stock. Without stock items nothing is received. */
export function unreceived(document: Stored<Bill>, accounts?: string[]): number {
  if (!canHaveGoods(document) || document.status === 'void' || document.grn) return 0;
  const billed = sum(goodsLines(document, accounts), (line) => lineCalc(line).net);
  if (billed <= 0 || !S.items.some(({ type }) => type === 'stock')) return 0;
  const left = r2(billed - sum(goodsOf(document.id), ({ total }) => total));
  return left > halfUnit() ? left : 0;
}

addSum('received', {
  *stockDocs({ kind, status, billed, total }) {
    if (kind === 'grn' && status === 'posted' && billed) yield [billed, total];
  },
});

/** Whether the entry of a receipt clears what a bill has put on an account. */
const clears = ({ adjAcc }: Stored<StockDoc>, { lines }: Stored<Bill>, books: Books): boolean =>
  lines.some(({ asset, acc }) => !asset && acc === (adjAcc || books.role('grni')));

/**
 * Whether a receipt can belong to a bill: to the one that was made for it, which can't bring the goods to the inventory a
 * second time, or to one whose goods had not all come in.
 */
export function canBeBilledBy(receipt: Stored<StockDoc>, document: Stored<Bill>, books: Books): boolean {
  const { id, grn, lines } = document;
  if (grn) return grn === receipt.id && !lines.some(({ asset, acc }) => !asset && isInventory(acc, books));
  if (!clears(receipt, document, books)) return false;
  const isGoods = ({ asset, acc }: Readonly<BillLine>): boolean =>
    !asset && (acc === books.role('grni') || isInventory(acc, books));
  const billed = sum(lines.filter(isGoods), (line) => lineCalc(line).net);
  const left = billed - (books.sum('received', id) - receipt.total);
  // An inventory account has no more value than the bill has put there.
  return left > halfUnit() && (!receipt.adjAcc || receipt.total - left <= roundingIn(receipt));
}

/**
 * The value that bills have put on inventory accounts for goods that had not come in by the end of a day. Documents count
 * until the date on which they were cancelled. Freight that was billed on such an account comes in with landed costs.
 */
export function inTransit(to: string): number {
  const accounts = invAccounts();
  const cancelled = new Set<string | undefined>();
  for (const { reversalOf, date } of S.entries) if (reversalOf && date <= to) cancelled.add(reversalOf);
  const allocated = S.entries
    .filter(({ id, src, date }) => src?.t === 'landed' && date <= to && !cancelled.has(id))
    .flatMap(({ lines }) => lines.filter(({ acc }) => accounts.includes(acc)));
  for (const { doc, date } of S.moves) if (isReversal(doc) && date <= to) cancelled.add(documentOf(doc));
  const billed = S.bills
    .filter(({ status, opening, grn, date, je }) => status !== 'draft' && !opening && !grn && date <= to && !cancelled.has(je))
    .flatMap((document) => goodsLines(document, accounts));
  const received = S.stockDocs.filter(
    ({ kind, id, adjAcc, date }) => kind === 'grn' && adjAcc && date <= to && !cancelled.has(id),
  );
  return r2(sum(billed, (line) => lineCalc(line).net) - sum(received, ({ total }) => total) - sum(allocated, ({ cr }) => cr));
}

/**
 * What the account for receipts without a bill holds at the end of a day besides goods that wait for their bill, or were
 * billed and haven't come in: the differences between receipts and their bills. Positive when bills were higher.
 */
export function priceDifferences(to: string): number {
  const account = role('grni');
  const cancelled = new Set<string | undefined>();
  for (const { reversalOf, date } of S.entries) if (reversalOf && date <= to) cancelled.add(reversalOf);
  const isThere = (document: Stored<Bill | StockDoc> | undefined): boolean =>
    !!document?.je && document.date <= to && !cancelled.has(document.je);
  const received = new Map<string, number>();
  let waiting = 0;
  for (const receipt of S.stockDocs) {
    if (receipt.kind !== 'grn' || receipt.adjAcc || !isThere(receipt)) continue;
    const owner = receipt.billed ?? '';
    if (isThere(bill(owner))) received.set(owner, (received.get(owner) ?? 0) + receipt.total);
    else waiting += receipt.total;
  }
  for (const document of S.bills) {
    if (!isThere(document)) continue;
    const billed = sum(goodsLines(document, [account]), (line) => lineCalc(line).net);
    const came = received.get(document.id) ?? 0;
    if (!document.grn || !came) waiting -= Math.max(0, billed - came);
  }
  return r2(waiting - bal(account, { to }));
}

export const undeliveredInvoices = (to = '9999'): Stored<Sale>[] =>
  S.sales.filter((invoice) => invoice.date <= to && undelivered(invoice).length > 0);

/**
 * Bills whose goods are missing. When some have come in, the rest may be a difference in cost. It doesn't matter on the
 * account for receipts without a bill, but on an inventory account it is value without stock.
 */
export function unreceivedBills(to = '9999'): Stored<Bill>[] {
  const accounts = goodsAccounts();
  const isMissed = (document: Stored<Bill>): boolean => goodsOf(document.id).every(({ adjAcc }) => adjAcc);
  return S.bills.filter((document) => document.date <= to && unreceived(document, accounts) > 0 && isMissed(document));
}

export const undeliveredText = (count: number): string =>
  counted(
    count,
    [
      'فاتورة مبيعات لم تُسلَّم بضاعتها',
      'فاتورتا مبيعات لم تُسلَّم بضاعتهما',
      '# فواتير مبيعات لم تُسلَّم بضاعتها',
      '# فاتورة مبيعات لم تُسلَّم بضاعتها',
    ],
    ['1 invoice whose goods are not delivered', '# invoices whose goods are not delivered'],
  );

export const unreceivedText = (count: number): string =>
  counted(
    count,
    [
      'فاتورة مورد لم تدخل بضاعتها المخزون',
      'فاتورتا موردين لم تدخل بضاعتهما المخزون',
      '# فواتير موردين لم تدخل بضاعتها المخزون',
      '# فاتورة مورد لم تدخل بضاعتها المخزون',
    ],
    ['1 bill whose goods are not in stock', '# bills whose goods are not in stock'],
  );

function checkDelivery({ ct, lines, invoiced }: Pick<StockDoc, 'ct' | 'lines' | 'invoiced'>): void {
  const invoice = sale(invoiced);
  if (!invoice || isOfOther(invoice.ct, { ct }))
    fail('فاتورة المبيعات لعميل آخر', 'The sales invoice belongs to another customer');
  const left = new Map(undelivered(invoice).map(({ item, qty }) => [item, qty]));
  for (const { item: id, qty } of lines) {
    const rest = r4((left.get(id) ?? 0) - qty);
    if (rest < -SAME_QTY) {
      const [name, open] = [nm(item(id)), fmtQ(left.get(id) ?? 0)];
      fail(
        `المتبقي للتسليم من ${name} على الفاتورة ${ltr(invoice.no)}: ${open}`,
        `Invoice ${invoice.no} has ${open} of ${name} left to deliver`,
      );
    }
    left.set(id, rest);
  }
}

function checkReceipt({ ct, billed }: Pick<StockDoc, 'ct' | 'billed'>): Stored<Bill> {
  const document = bill(billed);
  if (!document || isOfOther(document.ct, { ct })) fail('فاتورة المورد لمورد آخر', 'The bill belongs to another supplier');
  if (!unreceived(document))
    fail(
      `بضاعة الفاتورة ${ltr(document.no)} مستلمة من قبل، أو أُلغيت الفاتورة`,
      `The goods of bill ${document.no} have already come in, or the bill is cancelled`,
    );
  return document;
}

/**
 * What a receipt has to add to its unit costs to come in at the value that its bill has for the goods. Unit costs are
 * rounded to four places. Refuses more value than the bill has put on an inventory account.
 */
export function roundingOf({ billed, adjAcc, lines }: Pick<StockDoc, 'billed' | 'adjAcc' | 'lines'>): number {
  const document = bill(billed);
  if (!document) return 0;
  const left = unreceived(document);
  const difference = r2(left - sum(lines, ({ qty, cost = 0 }) => r2(qty * cost)));
  if (Math.abs(difference) <= roundingIn({ lines })) return difference;
  if (difference < 0 && adjAcc)
    fail(
      `بضاعة السند أعلى تكلفة من المتبقي على الفاتورة ${ltr(document.no)} (${fmt(left)}). أدخل تكلفتها كما في الفاتورة`,
      `The goods cost more than bill ${document.no} has left (${fmt(left)}). Enter their cost as billed`,
    );
  return 0;
}

/**
 * Checks the invoice or bill to which a new stock document belongs. Gives the account on which the bill has put the
 * goods, unless it is the usual one.
 */
export function accountOfGoods(d: Pick<StockDoc, 'kind' | 'date' | 'ct' | 'lines' | 'invoiced' | 'billed'>): string | undefined {
  if (d.kind === 'dn' && d.invoiced) checkDelivery(d);
  if (d.kind !== 'grn' || !d.billed) return undefined;
  const document = checkReceipt(d);
  const account = goodsLines(document)[0]?.acc;
  if (account === role('grni')) return undefined;
  // Until then, the inventory account doesn't have the value of the goods.
  if (d.date < document.date)
    fail(
      `تاريخ السند قبل تاريخ الفاتورة ${ltr(document.no)} (${ltr(document.date)})، وقيمة البضاعة تدخل حساب المخزون بها`,
      `The receipt is dated before bill ${document.no} (${document.date}), which brings the value of the goods to the inventory account`,
    );
  return account;
}

/** The invoices or bills to which a posted delivery or goods receipt can still belong. */
export function ownersOf(d: Stored<StockDoc>): Stored<Sale | Bill>[] {
  if (d.status !== 'posted' || d.invoiced || d.billed || returnsOf(d.id).length || partialInvoices(d.id).length) return [];
  if (d.kind === 'grn')
    return S.bills.filter((document) => document.ct === d.ct && unreceived(document) > 0 && clears(d, document, openBooks));
  if (d.kind !== 'dn') return [];
  // Goods of several lots or bins have a line for each.
  const delivered = new Map(d.lines.map(({ item }) => [item, sumQty(d.lines.filter((line) => line.item === item))]));
  return S.sales.filter((invoice) => {
    if (invoice.ct !== d.ct) return false;
    const left = new Map(undelivered(invoice).map(({ item, qty }) => [item, qty]));
    return left.size > 0 && [...delivered].every(([item, qty]) => (left.get(item) ?? 0) >= qty - SAME_QTY);
  });
}

/** Says that a posted delivery belongs to an invoice, or a goods receipt to a bill, that was there before. */
export function assignGoods(id: string, owner: string): void {
  const d = stockDoc(id);
  const found = d && ownersOf(d).find((document) => document.id === owner);
  if (!found) fail('تغيّر المستند. افتحه من جديد', 'The document has changed. Open it again');

  const link = d.kind === 'grn' ? { billed: owner, nth: nextReceipt(owner) } : { invoiced: owner };
  atomic(() => {
    Object.assign(keep(d), link);
    audit('edit', `stock ${d.kind}`, `${d.no} · ${found.no}`);
  });
}

/** Says that what is left of a delivery, such as free samples, is not invoiced. */
export function closeDelivery(id: string): void {
  const delivery = stockDoc(id);
  const invoice = partialInvoices(id).at(-1);
  if (!delivery || !invoice || !uninvoicedLines(delivery).length)
    fail('تغيّر المستند. افتحه من جديد', 'The document has changed. Open it again');

  keep(delivery).invoiced = invoice.id;
  audit('edit', 'stock dn', `${delivery.no} · ${invoice.no}`);
}
