import { append, atomic, keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { operation, optional } from '../../kernel/operation.ts';
import { uid } from '../../kernel/random.ts';
import { readOnce } from '../../kernel/read-once.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, ltr, nm } from '../../kernel/texts.ts';
import { audit } from '../audit.ts';
import { joined } from '../books.ts';
import { addDays, NO_END, todayISO } from '../dates.ts';
import { groupedBy } from '../groups.ts';
import { bill, contact, descendants, item, openBooks, sale, stockDoc, wh } from '../lookups.ts';
import { fmtQ, r2, r4, SAME_QTY, sum } from '../money.ts';
import { nextNo } from '../numbers.ts';
import { itemAccs } from '../posting/item-accounts.ts';
import { cancelDate, checkDate, postEntry, reverseEntry } from '../posting/posting.ts';
import { REVERSAL } from '../posting/reversal.ts';
import { comesIn, countedValue, lineMoves, stockLines } from '../posting/stock-entry.ts';
import type { Bill, StockDoc, StockDocLine, StockMove, Tracking, Voucher } from '../records.ts';
import { accountOfGoods, goodsAccounts, goodsLines, nextReceipt, roundingOf } from './awaited-goods.ts';
import { withDeliveries } from './former-returns.ts';
import { averageOf, issueValue, presentCost, valueToAdd } from './issue-value.ts';
import { fromDeliveries, isUninvoiced, partialInvoices, returnsOf } from './returned-goods.ts';
import { type CostDifference, costOfReturn, differenceWithout, type OnHand, Units } from './units.ts';

/**
 * Stock is a ledger of moves. Quantity and value on hand are sums over them. Issues are valued over all warehouses:
 * at the item's moving average, or first in, first out when the company has chosen that. What a single warehouse has is
 * therefore worth its share of the whole, not the sum of its moves.
 */

export interface ItemStock extends OnHand {
  /** By warehouse. */
  at: Map<string, OnHand>;
}

/** Adds a move to the stock of its item. `shareValue` then rounds it and tells what is in each warehouse. */
export function addToStock(stock: ItemStock, { wh, qty, value }: Pick<StockMove, 'wh' | 'qty' | 'value'>): void {
  stock.qty += qty;
  stock.value += value;
  const local = stock.at.get(wh);
  if (local) local.qty += qty;
  else stock.at.set(wh, { qty, value: 0 });
}

/**
 * Gives each warehouse its share of what the item is worth: its quantity at the cost of all units. The shares are rounded so
 * that they add up to the whole. Value without quantity, as there can be on past days, stays in the first warehouse.
 */
export function shareValue(stock: ItemStock): void {
  stock.qty = r4(stock.qty);
  stock.value = r2(stock.value);
  let [counted, shared] = [0, 0];
  for (const local of stock.at.values()) {
    local.qty = r4(local.qty);
    counted += local.qty;
    const upToHere = Math.abs(stock.qty) > SAME_QTY ? r2((stock.value * counted) / stock.qty) : stock.value;
    local.value = r2(upToHere - shared);
    shared = upToHere;
  }
}

/** The stock of all items, in one pass over the moves. */
export const stockMap = readOnce((to?: string): ReadonlyMap<string, Readonly<ItemStock>> => {
  const map = new Map<string, ItemStock>();
  for (const move of S.moves) {
    if (to && move.date > to) continue;
    const stock = map.get(move.item) ?? { qty: 0, value: 0, at: new Map<string, OnHand>() };
    if (!stock.at.size) map.set(move.item, stock);
    addToStock(stock, move);
  }
  for (const stock of map.values()) shareValue(stock);
  return map;
});

const movesBy = groupedBy(({ item }: Readonly<StockMove>) => [item]);

/** The moves of an item in the order of their posting. */
export const movesOf = (id: string): readonly Readonly<StockMove>[] => movesBy(S.moves, id);

/** The stock of one item. */
function onHand(id: string, whId?: string): OnHand {
  let qty = 0;
  let value = 0;
  for (const move of movesOf(id)) {
    if (whId && move.wh !== whId) continue;
    qty += move.qty;
    value += move.value;
  }
  return { qty: r4(qty), value: r2(value) };
}

export const itemQty = (id: string, whId?: string): number => onHand(id, whId).qty;
export const itemValue = (id: string): number => onHand(id).value;

/** The unit cost over all warehouses. */
export const avgCost = (id: string): number => averageOf(item(id), onHand(id));

const followedMoves = (id: string): readonly StockMove[] => withDeliveries(movesOf(id), openBooks);

/** The value of an issue. */
export const outValue = (id: string, qty: number): number => issueValue(item(id), onHand(id), qty, () => followedMoves(id));

/** Follows the units of an item that came in with some receipts. */
export const unitsOf = (id: string, receipts: readonly string[]): Units =>
  new Units(followedMoves(id), S.settings.costing, receipts);

/** Adds a stock move. The caller posts its value. Moves are never changed or deleted. */
export function addMove(
  doc: string,
  date: string,
  id: string,
  whId: string,
  qty: number,
  value: number,
  more: Partial<StockMove> = {},
): void {
  append(S.moves, { id: uid(), doc, date, item: id, wh: whId, qty: r4(qty), value: r2(value), ...more });
}

/** The tracking fields to copy from a line or a move to a new move. */
const mvx = (from: Tracking & { bin2?: string }, destination = false): Tracking => {
  const bin = destination ? from.bin2 : from.bin;
  return {
    ...(bin && { bin }),
    ...(from.lot && { lot: from.lot }),
    ...(from.exp && { exp: from.exp }),
    ...(from.sns?.length && { sns: [...from.sns] }),
  };
};

/** Posted goods receipts without a supplier bill, or posted deliveries with goods that are still to be invoiced. */
export const unbilledDocs = (kind: 'grn' | 'dn'): Readonly<StockDoc>[] =>
  S.stockDocs.filter((d) => d.kind === kind && d.status === 'posted' && !d.billed && (kind === 'grn' || isUninvoiced(d)));

/** For how many days a first count may go on while goods come in, leave and are moved. */
const EVENINGS = 3;

/** Whether something was bought on some of these accounts before a day. */
function isBought(accounts: string[], before = NO_END): boolean {
  const isBilled = (document: Readonly<Bill>): boolean =>
    document.status === 'approved' && !document.opening && document.date < before && goodsLines(document, accounts).length > 0;
  const isPaid = ({ status, kind, date, counterAcc = '', lines = [] }: Readonly<Voucher>): boolean =>
    status === 'posted' &&
    kind === 'pay' &&
    date < before &&
    [counterAcc, ...lines.map(({ acc }) => acc)].some((acc) => accounts.includes(acc));
  return S.bills.some(isBilled) || S.vouchers.some(isPaid);
}

/**
 * The account for goods that a first count finds: they were there when the books began, and no profit. None when it is the
 * usual one.
 */
export function countedAgainst(): string | undefined {
  const account = openBooks.role('opening');
  const since = addDays(todayISO(), -EVENINGS);
  // A count finds what is left of goods that were bought as costs.
  if (isBought(S.accounts.flatMap(({ code, direct }) => (direct ? descendants(code) : [])))) return undefined;

  const posted = S.stockDocs.filter(({ status }) => status === 'posted');
  const isFound = ({ opening, adjAcc }: Readonly<StockDoc>): boolean => !!opening || adjAcc === account;
  // Only the first one matters: a shop that counts every night would never end its first count.
  const first = posted.find(isFound);
  if (first && first.created >= since) return account;
  // After older moves or purchases, a count finds what was bought without a receipt.
  const isNew = posted.every((d) => isFound(d) || d.date >= since) && !isBought(goodsAccounts(), since);
  return isNew ? account : undefined;
}

export type StockInput = Pick<StockDoc, 'kind' | 'date' | 'wh' | 'lines'> & Partial<StockDoc>;

/** Whether lines find at least as much as they miss, by value. Otherwise a count is a loss as a whole. */
export const findsMore = (lines: readonly StockDocLine[]): boolean =>
  lines.some(({ qty }) => qty > 0) && sum(lines, ({ qty, cost = 0 }) => qty * cost) >= 0;

/** Checks and completes the bins, lots and serial numbers of a document; may split its lines. */
export const trkPrep = optional<[d: StockInput], void>('trkPrep');

function checkHead(d: StockInput): void {
  checkDate(d.date);
  if (!wh(d.wh)) fail('اختر المستودع', 'Choose a warehouse');
  if (d.kind === 'trn') {
    if (!wh(d.wh2)) fail('اختر المستودع المحوَّل إليه', 'Choose the destination warehouse');
    if (d.wh === d.wh2) fail('المستودعان متطابقان', 'Source and destination are the same');
  }
  if (d.kind === 'grn' && !contact(d.ct)) fail('اختر المورد', 'Choose a supplier');
  if (d.kind === 'dn' && !contact(d.ct)) fail('اختر العميل', 'Choose a customer');
  if (!d.lines?.length) fail('أضف صنفاً واحداً على الأقل', 'Add at least one item');
}

function checkLine(d: StockInput, line: StockDocLine, n: number): void {
  if (item(line.item)?.type !== 'stock') fail(`اختر صنفاً مخزنياً في السطر ${n}`, `Choose a stock item on line ${n}`);
  const qty = r4(Number(line.qty) || 0);
  if (d.kind === 'adj' && !qty) fail('الكمية لا يمكن أن تكون صفراً', 'Quantity cannot be zero');
  if (d.kind !== 'adj' && qty <= 0)
    fail(`الكمية يجب أن تكون أكبر من صفر في السطر ${n}`, `Quantity must be greater than zero on line ${n}`);
  keep(line).qty = qty;
  if (comesIn(d, line) && !d.creditNote && !(typeof line.cost === 'number' && line.cost >= 0))
    fail('أدخل تكلفة الوحدة', 'Enter the unit cost');
}

/** Refuses what can't be posted, whatever is in stock. */
export function checkStockInput(d: StockInput): void {
  checkHead(d);
  d.lines.forEach((line, i) => {
    checkLine(d, line, i + 1);
  });
  if (!d.creditNote) return;
  // Goods that are written off meanwhile may still come in.
  const returned = { ...d, lines: d.lines.filter(({ qty }) => qty > 0) };
  trkPrep(returned);
  fromDeliveries(returned);
}

function checkAvailable(d: StockInput): void {
  const need = new Map<string, number>();
  for (const line of d.lines) {
    const comes = comesIn(d, line);
    // Units that a stock count finds in another bin aren't missing.
    if (!comes || d.countId) need.set(line.item, (need.get(line.item) ?? 0) + (comes ? -1 : 1) * Math.abs(line.qty));
  }
  for (const [id, qty] of need) {
    const available = itemQty(id, d.wh);
    if (available + SAME_QTY >= qty) continue;
    const [what, where] = [nm(item(id)), nm(wh(d.wh))];
    fail(
      `الرصيد غير كافٍ للصنف ${what} في ${where}: المتاح ${fmtQ(available)}`,
      `Insufficient stock for ${what} in ${where}: available ${fmtQ(available)}`,
    );
  }
}

/**
 * The line at its cost. Nobody enters that of goods that come back with a credit note: it is the one of their delivery, or the
 * present one if they had not left with its invoice.
 */
export function withCost<L extends StockDocLine>(line: L, creditNote: string | undefined): L {
  const { item, qty, dn } = line;
  if (!creditNote || qty <= 0) return line;
  const cost = dn
    ? costOfReturn(followedMoves(item), S.settings.costing, dn, qty)
    : presentCost(openBooks.find('items', item), onHand(item), () => movesOf(item));
  return cost === undefined ? line : { ...line, cost };
}

function valueLine(d: StockDoc, line: StockDocLine): void {
  const qty = Math.abs(line.qty);
  if (comesIn(d, line)) {
    const { cost = 0 } = withCost(line, d.creditNote);
    Object.assign(line, { cost, value: r2(qty * cost) });
    return;
  }
  const value = outValue(line.item, qty);
  Object.assign(line, { value, cost: r4(value / qty) });
}

function moveLine(d: StockDoc, line: StockDocLine): void {
  for (const [n, { item, wh, qty, value }] of lineMoves(d, line).entries())
    addMove(d.id, d.date, item, wh, qty, value, { ...mvx(line, n > 0), ...(line.dn && { dn: line.dn }) });
}

const memoOf = (d: StockDoc): string => {
  if (d.kind === 'grn') return `${L('استلام بضاعة ', 'Goods receipt ')}${d.no} · ${nm(contact(d.ct))}`;
  if (d.kind === 'dn') return `${L('تسليم بضاعة ', 'Delivery note ')}${d.no} · ${nm(contact(d.ct))}`;
  return L('تسوية مخزون ', 'Stock adjustment ') + d.no;
};

/** Posts a goods receipt, a delivery, a transfer or an adjustment: the document, its moves and its entry. */
export const postStockDoc = operation(
  'postStockDoc',
  (input: StockInput): StockDoc =>
    atomic(() => {
      const given = { ...input };
      checkHead(given);
      trkPrep(given);
      given.lines.forEach((line, i) => {
        checkLine(given, line, i + 1);
      });
      checkAvailable(given);
      if (given.creditNote) given.lines = fromDeliveries(given);
      const adjAcc = accountOfGoods(given);
      if (given.kind === 'grn') given.adjAcc = adjAcc;
      const owner = given.kind === 'grn' ? given.billed : given.creditNote;
      given.nth = owner ? nextReceipt(owner) : undefined;
      const rounding = given.kind === 'grn' ? roundingOf(given) : 0;
      return storeStockDoc(given, (d, line) => {
        valueLine(d, line);
        if (line === d.lines.at(-1)) line.value = r2((line.value ?? 0) + rounding);
      });
    }),
);

/** Stores the document with its moves and its entry. The moves of each line are added before the next line is valued. */
function storeStockDoc(given: StockInput, valued: (d: StockDoc, line: StockDocLine) => void = () => {}): StockDoc {
  const d: StockDoc = { ...given, id: uid(), no: nextNo(given.kind), status: 'posted', created: nowISO(), total: 0 };
  append(S.stockDocs, d);
  for (const line of d.lines) {
    valued(d, line);
    moveLine(d, line);
  }
  const lines = stockLines(d, openBooks);
  if (lines.length) d.je = postEntry({ date: d.date, memo: memoOf(d), ref: d.no, src: { t: 'stock', id: d.id }, lines }).id;
  d.total = sum(d.lines, countedValue);
  audit('post', `stock ${d.kind}`, d.no);
  return d;
}

/** The lines with the values that they will post: incoming ones at their cost, outgoing ones as issues. */
export function expectedLines(d: StockInput): StockDocLine[] {
  const issued = new Map<string, number>();
  return d.lines.map((line) => {
    const qty = Math.abs(Number(line.qty) || 0);
    if (comesIn(d, line)) return { ...line, value: r2(qty * (withCost(line, d.creditNote).cost ?? 0)) };
    const earlier = issued.get(line.item) ?? 0;
    issued.set(line.item, earlier + qty);
    const value = outValue(line.item, earlier + qty) - (earlier && outValue(line.item, earlier));
    return { ...line, value: r2(value) };
  });
}

/** Refuses to cancel a receipt whose goods have been issued. */
function checkReturnable(moves: readonly StockMove[]): void {
  const received = new Map<string, Pick<StockMove, 'item' | 'wh' | 'qty'>>();
  for (const { item, wh, qty } of moves) {
    const key = `${item}|${wh}`;
    received.set(key, { item, wh, qty: qty + (received.get(key)?.qty ?? 0) });
  }
  for (const { item: id, wh, qty } of received.values()) {
    if (qty <= 0 || itemQty(id, wh) - qty >= -SAME_QTY) continue;
    const name = nm(item(id));
    fail(
      `لا يمكن الإلغاء: تم صرف جزء من الكمية المستلمة للصنف ${name}`,
      `Cannot cancel: part of the received quantity of ${name} was already issued`,
    );
  }
}

/** Refuses to send returned goods out again when their delivery has another invoice by now, which doesn't charge them. */
function checkInvoicedAgain({ lines, creditNote }: Readonly<StockDoc>): void {
  const former = sale(creditNote)?.orig;
  const invoice = lines
    .map(({ dn }) => sale(stockDoc(dn)?.invoiced))
    .find((found) => found && !found.part && found.id !== former);
  if (invoice)
    fail(
      `صدرت بعد رجوع هذه البضاعة الفاتورة ${ltr(invoice.no)} لما بقي لدى العميل. أصدر أولاً إشعاراً دائناً بكاملها`,
      `Invoice ${invoice.no} was issued for what the customer kept. First issue a credit note for the whole of it`,
    );
}

/**
 * Reverses the moves of a document at their own values. Later issues may have been valued at an average that included
 * these goods, and import costs may have been allocated to them since. The resulting difference in value is cost of sales. An
 * adjustment posts it in each warehouse.
 */
export function reverseMoves({ id, no, opening }: Pick<StockDoc, 'id' | 'no' | 'opening'>, on: string): void {
  const moves = S.moves.filter((move) => move.doc === id);
  const places = new Map<string, { wh: string; average: number; difference: CostDifference }>();
  for (const { item, wh } of moves) {
    if (places.has(item)) continue;
    const difference = differenceWithout(followedMoves(item), S.settings.costing, id);
    places.set(item, { wh, average: avgCost(item), difference });
  }
  for (const move of moves) {
    const { item, wh, qty, value, receipt, sold } = move;
    const costs = { ...(receipt && { receipt }), ...(sold !== undefined && { sold: r2(-sold) }) };
    addMove(id + REVERSAL, on, item, wh, -qty, -value, { ...mvx(move), ...costs });
  }

  // Opening stock is taken back on its own day, but what has left of it was sold later.
  const date = opening ? cancelDate({ date: on }) : on;
  const adjustments = new Map<string, StockInput>();
  const memo = L('فرق القيمة بعد إلغاء ', 'Value difference after cancelling ') + no;
  for (const [item, { wh, average, difference }] of places) {
    const value = -valueToAdd(onHand(item), average, difference);
    if (!value) continue;
    const adjAcc = itemAccs(item).cogs;
    const key = joined(wh, adjAcc);
    const adjustment = adjustments.get(key) ?? { kind: 'adj', date, wh, memo, adjAcc, lines: [] };
    adjustments.set(key, adjustment);
    adjustment.lines.push({ item, qty: 0, value });
  }
  for (const adjustment of adjustments.values()) storeStockDoc(adjustment);
}

/** Cancels a posted document: reverses its entry and its moves. */
export const cancelStockDoc = operation('cancelStockDoc', (id: string, date?: string): void => {
  const d = stockDoc(id);
  if (d?.status !== 'posted') fail('المستند غير مرحّل', 'Document is not posted');
  // Goods that were invoiced or billed before can go back: the invoice or bill awaits them again.
  if (bill(d.billed)?.grn === id)
    fail('سند الاستلام مرتبط بفاتورة مورد. ألغِ الفاتورة أولاً', 'This receipt is billed. Cancel the bill first');
  const invoice = [sale(d.invoiced), ...partialInvoices(id)].find((found) => found?.dn === id);
  if (invoice)
    fail(
      `سند التسليم مفوتر. أصدر أولاً إشعاراً دائناً بكامل الفاتورة ${ltr(invoice.no)}`,
      `This delivery is invoiced. First issue a credit note for the whole of invoice ${invoice.no}`,
    );
  const [returned] = returnsOf(id);
  if (returned)
    fail(
      `رجعت بضاعة من هذا السند إلى المخزون بالتسوية ${ltr(returned.no)}. ألغِ التسوية أولاً`,
      `Goods of this delivery came back into stock with ${returned.no}. Cancel that adjustment first`,
    );
  checkInvoicedAgain(d);
  const moves = S.moves.filter((move) => move.doc === id);
  checkReturnable(moves);
  const on = cancelDate(d, date);
  checkDate(on);

  atomic(() => {
    if (d.je) reverseEntry(d.je, on, L('إلغاء ', 'Cancel ') + d.no);
    keep(d).status = 'cancelled';
    audit('cancel', `stock ${d.kind}`, d.no);
    reverseMoves(d, on);
  });
});
