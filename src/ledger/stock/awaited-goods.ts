import { atomic, keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { counted, fail, ltr, nm } from '../../kernel/texts.ts';
import { audit } from '../audit.ts';
import { bal } from '../balances/balances.ts';
import { creditNotesOf, isCreditedInFull } from '../balances/credited.ts';
import { addSum, type Books, joined } from '../books.ts';
import { groupedBy } from '../groups.ts';
import { bill, item, openBooks, role, sale, stockDoc } from '../lookups.ts';
import { fmt, fmtQ, halfUnit, r2, r4, SAME_QTY, sum, sumQty } from '../money.ts';
import { isDraft } from '../posting/collections.ts';
import { invAccounts, isInventory } from '../posting/item-accounts.ts';
import { lineCalc } from '../posting/lines.ts';
import { documentOf, isReversal } from '../posting/reversal.ts';
import { isOfOther } from '../posting/same-party.ts';
import type { Bill, BillLine, Item, Sale, SaleLine, StockDoc } from '../records.ts';
import { linesFor, takenText } from '../rules/settlement-rules.ts';
import { roundingIn } from '../rules/stock-rules.ts';
import { chargesPart, hasLeftFor, partialInvoices, returnedLines, returnsOf, uninvoicedLines } from './returned-goods.ts';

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
  const shared = invoice.part ? stockDoc(invoice.dn) : undefined;
  for (const delivery of goodsOf(invoice.id)) {
    if (delivery === shared) continue;
    count(delivery.lines, -1);
    count(returnedLines(delivery.id), 1);
  }
  if (shared) {
    const delivered = new Set<string | undefined>(shared.lines.map(({ item }) => item));
    count(
      linesFor(shared.id, invoice).filter(({ item }) => delivered.has(item)),
      -1,
    );
  }
  const open = [...left].map(([item, qty]) => ({ item, qty: r4(qty) })).filter(({ qty }) => qty > SAME_QTY);
  return open.length && isCreditedInFull(invoice) ? [] : open;
}

/** The accounts of goods on a bill: those of the inventory, and the one for receipts without a bill. */
export const goodsAccounts = (): string[] => [role('grni'), ...invAccounts()];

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
addSum('received pieces', {
  *stockDocs({ kind, status, billed, lines }) {
    if (kind === 'grn' && status === 'posted' && billed) yield [billed, sumQty(lines)];
  },
});

/** Whether the entry of a receipt clears what a bill has put on an account. */
const clears = ({ adjAcc }: Stored<StockDoc>, { lines }: Stored<Bill>, books: Books): boolean =>
  lines.some(({ asset, acc }) => !asset && acc === (adjAcc || books.role('grni')));

/**
 * Whether a receipt can belong to a bill: to the one that was made for it, which can't bring the goods to the inventory a
 * second time, or to one whose goods had not all come in. A bill that is cheaper than its goods has room for all of its pieces.
 */
export function canBeBilledBy(receipt: Stored<StockDoc>, document: Stored<Bill>, books: Books): boolean {
  const { id, grn, lines } = document;
  const isLoaded = grn ? grn === receipt.id : lines.some(({ from }) => from === receipt.id);
  if (grn || isLoaded) return isLoaded && !lines.some(({ asset, acc }) => !asset && isInventory(acc, books));
  if (!clears(receipt, document, books)) return false;
  const isGoods = ({ asset, acc }: Readonly<BillLine>): boolean =>
    !asset && (acc === books.role('grni') || isInventory(acc, books));
  const goods = lines.filter(isGoods);
  const isCounted = receipt.billed === id;
  const [own, pieces] = [receipt.total, sumQty(receipt.lines)];
  const left = sum(goods, (line) => lineCalc(line).net) - (books.sum('received', id) - (isCounted ? own : 0));
  const piecesLeft = sumQty(goods) - (books.sum('received pieces', id) - (isCounted ? pieces : 0));
  // An inventory account has no more value than the bill has put there.
  if (receipt.adjAcc) return left > halfUnit() && own - left <= roundingIn(receipt);
  return left > halfUnit() || pieces <= piecesLeft + SAME_QTY;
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

/** The receipts whose goods cost something else by the end of a day, because of their bills. */
function pricedByBills(to: string, cancelled: ReadonlySet<string | undefined>): Set<string | undefined> {
  const changes = new Set(
    S.entries.flatMap(({ id, src, date }) => (src?.t === 'price' && date <= to && !cancelled.has(id) ? src.id : [])),
  );
  return new Set(changes.size ? S.moves.flatMap(({ doc, receipt }) => (changes.has(doc) ? receipt : [])) : []);
}

/**
 * What the account for receipts without a bill holds at the end of a day besides goods that wait for their bill, or were
 * billed and haven't come in: the differences between receipts and their bills. Positive when bills were higher.
 */
export function priceDifferences(to: string): number {
  const account = role('grni');
  const cancelled = new Set<string | undefined>();
  for (const { reversalOf, date } of S.entries) if (reversalOf && date <= to) cancelled.add(reversalOf);
  // Receipts of goods that cost nothing have no entry.
  const isThere = (document: Stored<Bill | StockDoc> | undefined): boolean =>
    !!document && document.date <= to && (document.je ? !cancelled.has(document.je) : document.status === 'posted');
  const priced = pricedByBills(to, cancelled);
  const received = new Map<string, Stored<StockDoc>[]>();
  let waiting = 0;
  for (const receipt of S.stockDocs) {
    if (receipt.kind !== 'grn' || receipt.adjAcc || !isThere(receipt)) continue;
    const owner = receipt.billed ?? '';
    if (isThere(bill(owner))) received.set(owner, [...(received.get(owner) ?? []), receipt]);
    else waiting += receipt.total;
  }
  for (const document of S.bills) {
    if (!isThere(document)) continue;
    const billed = sum(goodsLines(document, [account]), (line) => lineCalc(line).net);
    const receipts = received.get(document.id) ?? [];
    // A bill that was cancelled later had a receipt then, whose goods cost what it charged.
    const former = !receipts.length && priced.has(document.grn) && stockDoc(document.grn);
    const left = former ? former.total : billed - sum(receipts, ({ total }) => total);
    const isHere = receipts.length > 0 && (!!document.grn || hasAllGoods(document, receipts));
    if (left > 0 && !isHere) waiting -= left;
  }
  return r2(waiting - bal(account, { to }));
}

export const undeliveredInvoices = (to = '9999'): Stored<Sale>[] =>
  S.sales.filter((invoice) => invoice.date <= to && undelivered(invoice).length > 0);

/**
 * Bills whose goods are missing. When all have come in, the rest is a difference in cost. It doesn't matter on the account for
 * receipts without a bill, but on an inventory account it is value without stock.
 */
export function unreceivedBills(to = '9999'): Stored<Bill>[] {
  const accounts = goodsAccounts();
  const isMissed = (document: Stored<Bill>): boolean => {
    const receipts = goodsOf(document.id);
    return receipts.every(({ adjAcc }) => adjAcc) || !hasAllGoods(document, receipts);
  };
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
      `بضاعة السند أعلى تكلفة من المتبقي على الفاتورة ${ltr(document.no)} (${fmt(left)}). أدخل أولاً الكمية التي وصلت الآن، ثم تكلفة الوحدة كما في الفاتورة`,
      `The goods cost more than bill ${document.no} has left (${fmt(left)}). First enter the quantity that has come now, then its unit cost as billed`,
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

/** The quantities of items. Goods of several lots or bins have a line for each. */
export function quantitiesOf(lines: readonly Stored<{ item?: string; qty: number }>[]): Map<string, number> {
  const quantities = new Map<string, number>();
  for (const { item = '', qty } of lines) quantities.set(item, (quantities.get(item) ?? 0) + qty);
  return quantities;
}

const isWithin = (goods: ReadonlyMap<string, number>, left: ReadonlyMap<string, number>): boolean =>
  [...goods].every(([item, qty]) => qty <= (left.get(item) ?? 0) + SAME_QTY);

/** Whether a delivery is without an invoice, or a goods receipt without a bill. */
const hasNoPaper = (d: Stored<StockDoc>): boolean =>
  d.status === 'posted' && !d.invoiced && !d.billed && !returnsOf(d.id).length && !partialInvoices(d.id).length;

/** Whether all goods of a delivery can belong to an invoice, or those of a goods receipt to a bill. */
function takesAll(document: Stored<Sale | Bill>, d: Stored<StockDoc>): boolean {
  if (d.ct !== document.ct || !hasNoPaper(d)) return false;
  if ('kind' in document) {
    const left = d.kind === 'dn' ? undelivered(document) : [];
    return left.length > 0 && isWithin(quantitiesOf(d.lines), quantitiesOf(left));
  }
  const isOpen = canHaveGoods(document) && document.status !== 'void' && !document.grn;
  return d.kind === 'grn' && isOpen && canBeBilledBy(d, document, openBooks) && !isComplete(document);
}

/**
 * Whether an issued invoice can take its goods from a delivery that holds more. It is then like an invoice for a part of the
 * delivery that was made from it: it has no other delivery, and no credit note yet.
 */
const takesPart = (document: Stored<Sale | Bill>, d: Stored<StockDoc>): boolean =>
  'kind' in document &&
  d.kind === 'dn' &&
  d.status === 'posted' &&
  d.ct === document.ct &&
  !document.dn &&
  undelivered(document).length > 0 &&
  !goodsOf(document.id).length &&
  !creditNotesOf(document.id).length &&
  hasLeftFor(document, d);

/** The invoices or bills to which a posted delivery or goods receipt can still belong. */
export function ownersOf(d: Stored<StockDoc>): Stored<Sale | Bill>[] {
  const documents: readonly Stored<Sale | Bill>[] = d.kind === 'grn' ? S.bills : S.sales;
  return hasNoPaper(d) ? documents.filter((document) => takesAll(document, d)) : [];
}

/** How many of a party's deliveries or goods receipts are compared with what an invoice or a bill awaits: the newest ones. */
const COMPARED = 100;

const movedWith = groupedBy(({ kind, ct }: Stored<StockDoc>) => (ct ? [joined(kind, ct)] : []));

const stockItems = groupedBy(({ ar, en, type }: Stored<Item>) => (type === 'stock' ? [ar, en ?? ''] : []));

/** The item of a line on a bill. One that was typed is recognised by its name. */
export const billedItem = ({ item, desc }: Stored<BillLine>): string =>
  item || (desc.trim() && stockItems(S.items, desc.trim())[0]?.id) || '';

type Share = 'all' | 'some' | undefined;

/** Whether the moved goods are all that is awaited, or some of it and nothing else. */
function shareOf(moved: readonly Stored<Goods>[], awaited: readonly Stored<Goods>[]): Share {
  const [goods, left] = [quantitiesOf(moved), quantitiesOf(awaited)];
  if (!isWithin(goods, left)) return undefined;
  return isWithin(left, goods) ? 'all' : 'some';
}

/** The goods of a bill. The item of some may not be known. */
const billedGoods = (document: Stored<Bill>): Goods[] =>
  goodsLines(document).map((line) => ({ item: billedItem(line), qty: line.qty }));

/** Whether exactly the goods of a bill have come in, though perhaps at another price. */
const isComplete = (document: Stored<Bill>): boolean =>
  shareOf(
    goodsOf(document.id).flatMap(({ lines }) => lines),
    billedGoods(document),
  ) === 'all';

/** Whether documents hold all goods that an invoice or a bill still awaits, or some of them and nothing else. */
function shareIn(documents: readonly Stored<StockDoc>[], awaiting: Stored<Sale | Bill>): Share {
  const moved = documents.flatMap(({ lines }) => lines);
  if ('kind' in awaiting) return shareOf(moved, undelivered(awaiting));
  const billed = billedGoods(awaiting);
  const received = goodsOf(awaiting.id).flatMap(({ lines }) => lines.map(({ item, qty }) => ({ item, qty: -qty })));
  const awaited = [...billed, ...received];
  if (billed.every(({ item }) => item)) return shareOf(moved, awaited);
  // Without the names of the items, by the value or by all pieces together.
  const value = unreceived(awaiting) - sum(documents, ({ total }) => total);
  if (Math.abs(value) <= halfUnit()) return 'all';
  const pieces = sumQty(awaited) - sumQty(moved);
  return Math.abs(pieces) <= SAME_QTY ? 'all' : value > 0 || pieces > 0 ? 'some' : undefined;
}

/** Weighed goods are complete from this part of their billed quantity on: fish is weighed again at the shop. */
const WEIGHED = 0.9;

/** Whether receipts have brought in all pieces of a bill that names its items. The rest of its value is a difference in price. */
export function hasAllPieces(document: Stored<Bill>, receipts: readonly Stored<StockDoc>[] = goodsOf(document.id)): boolean {
  const billed = billedGoods(document);
  const received = quantitiesOf(receipts.flatMap(({ lines, adjAcc }) => (adjAcc ? [] : lines)));
  return [...quantitiesOf(billed)].every(([item, qty]) => {
    const here = received.get(item) ?? 0;
    const isWeighed = [qty, here].some((pieces) => !Number.isInteger(r4(pieces)));
    return item && here + SAME_QTY >= qty * (isWeighed ? WEIGHED : 1);
  });
}

/** Goods that a bill doesn't name are complete from this part of their value on. */
const WHOLE = 0.8;

/** Whether the rest of a bill is a difference in price, and nothing that is still to come. */
function hasAllGoods(document: Stored<Bill>, receipts: readonly Stored<StockDoc>[]): boolean {
  if (billedGoods(document).every(({ item }) => item)) return hasAllPieces(document, receipts);
  const billed = sum(goodsLines(document), (line) => lineCalc(line).net);
  return sum(receipts, ({ total }) => total) >= WHOLE * billed;
}

/**
 * Deliveries without an invoice that may have brought an invoice its goods, or receipts without a bill those of a bill: together
 * if they hold exactly what it awaits, otherwise each by itself.
 */
export function movedBefore(awaiting: Stored<Sale | Bill>): Stored<StockDoc>[][] {
  const kind = 'kind' in awaiting ? 'dn' : 'grn';
  const latest = movedWith(S.stockDocs, joined(kind, awaiting.ct)).slice(-COMPARED);
  const isAll = (documents: readonly Stored<StockDoc>[]): boolean => shareIn(documents, awaiting) === 'all';
  // A bill may have been loaded from a receipt without some of its items.
  const isLoaded = ({ id, lines }: Stored<StockDoc>): boolean =>
    awaiting.lines.some(({ from, item }) => from === id && lines.some((received) => received.item === item));
  const whole = latest.filter((d) => takesAll(awaiting, d) && (isLoaded(d) || shareIn([d], awaiting)));
  // The invoice of a month is often made when goods of the next one have left, too.
  const together = [whole.filter(({ date }) => date <= awaiting.date), whole].find((group) => group.length && isAll(group));
  if (together) return [together];
  const parts = latest.filter((d) => !whole.includes(d) && takesPart(awaiting, d));
  const [equal, others] = [whole.filter((d) => isAll([d])), whole.filter((d) => !isAll([d]))];
  // Some of an earlier month may never get a paper, such as samples.
  const months = [...new Set(whole.map(({ date }) => date.slice(0, 7)))].sort().reverse();
  const ofMonth = months
    .filter((month) => !equal.length && month <= awaiting.date.slice(0, 7))
    .map((month) => whole.filter(({ date }) => date.startsWith(month)))
    .find(isAll);
  return ofMonth ? [ofMonth] : [...equal, ...others, ...parts].map((d) => [d]);
}

/**
 * The deliveries or goods receipts that a draft charges: the one that it names, or several from which its lines were loaded. Refuses
 * those that it can't charge any more.
 */
export function chargedStockDocs(draft: Stored<Sale | Bill>): Stored<StockDoc>[] {
  const [kind, named] = 'kind' in draft ? (['dn', draft.dn] as const) : (['grn', draft.grn] as const);
  const ids = named ? [named] : [...new Set(draft.lines.flatMap(({ from }) => from ?? []))];
  return ids.map((id) => {
    const d = stockDoc(id);
    if (d?.kind !== kind || d.status !== 'posted' || (d.billed || d.invoiced || draft.id) !== draft.id)
      fail(...takenText(kind, d?.no ?? id));
    if (isOfOther(draft.ct, d)) fail(`المستند ${ltr(d.no)} يخص طرفاً آخر`, `${d.no} belongs to another party`);
    return d;
  });
}

/** The lines of an invoice that were loaded from a delivery. */
const linesFrom = ({ id }: Stored<StockDoc>, lines: readonly SaleLine[]): SaleLine[] => lines.filter(({ from }) => from === id);

/**
 * The lines of an invoice that was loaded from several deliveries. Goods that were typed beside these, such as free pieces,
 * belong to the last one that lacks them.
 */
export function byDelivery(lines: readonly SaleLine[]): SaleLine[] {
  const ids = new Set(lines.flatMap(({ from }) => from ?? []));
  const deliveries = ids.size > 1 ? [...ids].flatMap((id) => stockDoc(id) ?? []) : [];
  const assigned = [...lines];
  for (const [at, line] of lines.entries()) {
    const { item = '', qty, from } = line;
    const lacks = (d: Stored<StockDoc>): number =>
      (quantitiesOf(d.lines).get(item) ?? 0) - (quantitiesOf(linesFrom(d, assigned)).get(item) ?? 0);
    const owner = item && !from && deliveries.findLast((d) => hasNoPaper(d) && qty <= lacks(d) + SAME_QTY);
    if (owner) assigned[at] = { ...line, from: owner.id };
  }
  return assigned;
}

/**
 * Refuses an invoice for parts of several deliveries. One that others have charged, too, can't be put on it as a whole. Of
 * more than two, all are named: what is free is then added in one line.
 */
function refuseParts(parts: readonly Stored<StockDoc>[]): never {
  const open = parts.filter(hasNoPaper).slice(parts.length > 2 ? 0 : -1);
  const numbers = (open.length ? open : parts.slice(-1)).map(({ no }) => no);
  const [ar, en] = [numbers.map(ltr).join('، '), numbers.join(', ')];
  const way = open.length
    ? [
        `أضف إليها كل بضاعة ${ar}، والمجاني منها بسعر صفر، أو أصدر لها فاتورة مستقلة`,
        `Put all goods of ${en} on it, free ones at price 0, or give them their own invoice`,
      ]
    : [`أصدر لبضاعة ${ar} فاتورة مستقلة`, `Give the goods of ${en} their own invoice`];
  fail(`تأخذ الفاتورة جزءاً من سند تسليم واحد فقط. ${way[0]}`, `An invoice can take a part of one delivery only. ${way[1]}`);
}

/**
 * Links an invoice to several deliveries from which it was loaded. Of one of them, it can leave a rest to other invoices.
 * Refuses parts of two: an invoice names only one such delivery, and the goods of the other would be invoiced and delivered
 * again.
 */
function linkDeliveries(invoice: Stored<Sale>, deliveries: readonly Stored<StockDoc>[]): void {
  const isCharged = (goods: readonly Stored<Goods>[], lines: readonly Stored<SaleLine>[]): boolean =>
    isWithin(quantitiesOf(goods), quantitiesOf(lines));
  // Pieces may have moved from the line of one delivery to that of another.
  const hasRoom = isCharged(deliveries.flatMap(uninvoicedLines), invoice.lines);
  const whole = deliveries.filter((d) => hasNoPaper(d) && (hasRoom || isCharged(d.lines, linesFrom(d, invoice.lines))));
  // More than a delivery has left is refused: it would stay to be invoiced again.
  const parts = deliveries.filter((d) => !whole.includes(d) && (hasLeftFor(invoice, d) || chargesPart(invoice, d)));
  if (parts.length > 1) refuseParts(parts);
  const [shared] = parts;

  for (const d of whole) keep(d).invoiced = invoice.id;
  if (shared) Object.assign(keep(invoice), { dn: shared.id, part: true });
}

/** Links a bill to its receipts. Of several, one stays to be billed when some of its items were taken off the bill. */
function linkReceipts(document: Stored<Bill>, receipts: readonly Stored<StockDoc>[]): void {
  for (const receipt of receipts) {
    const items = document.lines.filter(({ from }) => from === receipt.id).map(billedItem);
    if (document.grn || receipt.lines.every(({ item }) => items.includes(item))) keep(receipt).billed = document.id;
  }
}

/** Links a posted invoice or bill to the deliveries or goods receipts that it charges. */
export function linkLoaded(document: Stored<Sale | Bill>, goods: readonly Stored<StockDoc>[]): void {
  if (!('kind' in document)) {
    linkReceipts(document, goods);
    return;
  }
  const [delivery] = document.dn ? goods : [];
  if (!delivery) linkDeliveries(document, goods);
  // Without a change to the delivery, two people can invoice a part each at the same moment.
  else if (chargesPart(document, delivery)) keep(document).part = true;
  else keep(delivery).invoiced = document.id;
}

/** Says that a posted delivery belongs to an invoice, or a goods receipt to a bill, that was there before. */
export function assignGoods(id: string, owner: string): void {
  const d = stockDoc(id);
  const document = sale(owner) ?? bill(owner);
  const isWhole = !!d && !!document && takesAll(document, d);
  if (!d || !document || !(isWhole || takesPart(document, d)))
    fail('تغيّر المستند. افتحه من جديد', 'The document has changed. Open it again');

  const link = d.kind === 'grn' ? { billed: owner, nth: nextReceipt(owner) } : { invoiced: owner };
  atomic(() => {
    if (isWhole) Object.assign(keep(d), link);
    else Object.assign(keep<Sale | Bill>(document), { dn: id, part: true });
    audit('edit', `stock ${d.kind}`, `${d.no} · ${document.no}`);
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
