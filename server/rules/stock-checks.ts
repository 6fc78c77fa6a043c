import type { RecordChange } from '../../src/cloud/merging/changesets.rules.ts';
import { fail } from '../../src/kernel/texts.ts';
import { type AnyRecord, type Books, joined } from '../../src/ledger/books.ts';
import { SAME_QTY, sumQty } from '../../src/ledger/money.ts';
import { isPosted } from '../../src/ledger/posting/collections.ts';
import { INVENTORY_STAYS, itemAccs } from '../../src/ledger/posting/item-accounts.ts';
import { documentOf, isReversal } from '../../src/ledger/posting/reversal.ts';
import type { Bill, Sale, StockDoc, StockDocLine, StockMove } from '../../src/ledger/records.ts';
import { isVoidOrCredited, RECEIVED, soldElsewhere, takenText } from '../../src/ledger/rules/settlement-rules.ts';
import { VALUE_ROUNDING } from '../../src/ledger/rules/stock-rules.ts';
import { canBeBilledBy, canHaveGoods } from '../../src/ledger/stock/awaited-goods.ts';
import { averageOf, valueToAdd } from '../../src/ledger/stock/issue-value.ts';
import { leftBefore } from '../../src/ledger/stock/returned-goods.ts';
import { type CostDifference, differenceWithout } from '../../src/ledger/stock/units.ts';
import { isOutdated as isCountOutdated, type StockCount } from '../../src/warehouse/counts/counts.rules.ts';
import { notYours } from '../refusals.ts';
import type { Check, Context } from './check.ts';

/** Items, their goods and their cost. */

/** An item with stock can't move to a category with another inventory account. */
export const checkItem: Check = ({ list, before, after }, { booksBefore, booksAfter }) => {
  if (list !== 'items' || !before || !after || before['cat'] === after['cat']) return;
  const id = String(after['id']);
  const account = itemAccs(id, booksBefore).inv;
  if (account !== itemAccs(id, booksAfter).inv && booksBefore.sum('value', id) && booksAfter.sum('value', id))
    fail(
      `للصنف رصيد مخزون على الحساب ${account}، والتصنيف الجديد على حساب آخر`,
      `The item has stock on account ${account}, and the new category uses another account`,
    );
};

/** The goods of a category are on its inventory account, which stays the same once there are moves. */
export const checkCategory: Check = ({ list, before, after }, { booksBefore, moves }) => {
  if (list !== 'itemCats' || !before || !after || before['invAcc'] === after['invAcc']) return;
  const moved = [...new Set(moves().map(({ item }) => item))].map((id) => booksBefore.find('items', id));
  if (moved.some((item) => (item?.cat || 'GEN') === after['id'])) fail(...INVENTORY_STAYS);
};

/** A count adjusts the books from what they hold when it is stored. An approved one was compared when it was submitted. */
export const checkCounted: Check = ({ list, before, after }, { booksBefore, booksAfter }) => {
  if (list !== 'counts' || !after || after['status'] === before?.['status'] || before?.['status'] === 'pending') return;
  if (isCountOutdated(after as unknown as StockCount, booksBefore, booksAfter))
    fail(
      'تحركت بضاعة هذا الجرد في الوقت نفسه. راجع الفروقات ثم رحّل التسوية من جديد',
      'Goods of this count were moved at the same moment. Check the differences and post the adjustment again',
    );
};

/**
 * A goods receipt counts as billed by a bill of its supplier, if it names one, and a delivery as invoiced by such an invoice.
 * A bill that was not made for the receipt has to wait for its goods. While the bill or invoice stands, the goods stay with it.
 */
export const checkBilled: Check = ({ list, before, after }, { booksAfter, rights }) => {
  if (list !== 'stockDocs' || !after) return;
  for (const [field, owners, kind] of [['billed', 'bills', 'grn'] as const, ['invoiced', 'sales', 'dn'] as const]) {
    const [former, owner] = [before, after].map((record) => String(record?.[field] ?? '')) as [string, string];
    if (owner === former) continue;
    const givesUp = (invoice: AnyRecord | undefined): boolean => !!invoice?.['part'] && invoice['dn'] === after['id'];
    if (former && !givesUp(booksAfter.find('sales', former)) && !isVoidOrCredited(former, booksAfter)) throw notYours();
    if (!owner) continue;
    const document = booksAfter.find(owners, owner);
    const isOfOther = after['kind'] !== kind || (after['ct'] && document?.ct !== after['ct']);
    if (!document || !canHaveGoods(document) || before?.['status'] === 'cancelled' || isOfOther) throw notYours();
    // What a partial invoice has left of its delivery is only given up by those who could invoice it.
    if (givesUp(document) && !rights.can('sales.create')) throw notYours();
    if (kind === 'grn' && !canBeBilledBy(after as unknown as StockDoc, document as Bill, booksAfter)) fail(...RECEIVED);
  }
};

/**
 * Others may have charged the goods of several deliveries or receipts since a draft was loaded from them. Credit notes charge
 * nothing, though pages of the former release copy the names of the deliveries from their invoices.
 */
export const checkChargedByOthers: Check = ({ list, before, after }, { booksBefore, booksAfter }) => {
  if ((list !== 'sales' && list !== 'bills') || isPosted(list, before) || !isPosted(list, after)) return;
  const { id, kind, dn, grn, lines } = after as unknown as Sale & Bill;
  if (kind === 'cn') return;
  for (const { from = '' } of lines) {
    // Rules for the books check the one that the document names.
    if (from === (dn || grn)) continue;
    const [earlier, present] = [booksBefore, booksAfter].map((books) => books.find('stockDocs', from));
    const owner = earlier?.billed || earlier?.invoiced;
    if (owner && owner !== id && owner === (present?.billed || present?.invoiced))
      fail(...takenText(list === 'sales' ? 'dn' : 'grn', earlier?.no));
  }
};

/** An issued invoice takes a part of a delivery, once and as long as nothing of it is credited. */
export const checkPart: Check = ({ list, before, after }, { booksAfter }) => {
  if (list !== 'sales' || !after || before?.['status'] !== 'issued') return;
  const takesPart = !before['part'] && !!after['part'];
  if (takesPart !== (!before['dn'] && !!after['dn'])) throw notYours();
  if (takesPart && booksAfter.sum('credited', String(after['id'])))
    fail(
      `صدر على الفاتورة ${after['no']} إشعار دائن، فلا تُربط بجزء من سند تسليم`,
      `Invoice ${after['no']} has a credit note, so it can't be linked to a part of a delivery`,
    );
};

/** Whether the units or the lot of a returned line had left with its delivery and haven't come back before. */
function hadLeft({ item, lot, sns = [] }: StockDocLine, { id, lines }: Readonly<StockDoc>, books: Books): boolean {
  const sources = lines.filter((line) => line.item === item);
  const isBackOnce = (unit: string, left: number): boolean =>
    books.sum('returned units', joined(id, item, unit)) <= left + SAME_QTY;
  return (
    (!lot || isBackOnce(lot, sumQty(sources.filter((source) => source.lot === lot)))) &&
    sns.every((sn) => isBackOnce(sn, sources.some((source) => source.sns?.includes(sn)) ? 1 : 0))
  );
}

/**
 * Returned goods come from deliveries to the customer of their credit note. A delivery names an invoice of its customer that was
 * credited in full.
 */
export const checkReturned: Check = ({ list, before, after }, { booksAfter }) => {
  if (list !== 'stockDocs' || !after) return;
  const { ct, credited, creditNote, status, lines } = after as unknown as StockDoc;
  const customerOf = (id = ''): string | undefined => booksAfter.find('sales', id)?.ct;
  const isCredited = credited && isVoidOrCredited(credited, booksAfter) && customerOf(credited) === ct;
  if (credited && credited !== before?.['credited'] && !isCredited) throw notYours();
  if (before) return;
  const note = booksAfter.find('sales', creditNote ?? '');
  const invoice = booksAfter.find('sales', note?.orig ?? '');
  const isSound = (line: StockDocLine): boolean => {
    if (!line.dn) return line.qty > 0 && !!note && soldElsewhere(note, line.item, booksAfter) > 0;
    const delivery = booksAfter.find('stockDocs', line.dn);
    if (!note || delivery?.ct !== note.ct || !leftBefore(note, invoice, delivery) || line.qty < 0) return false;
    return status !== 'posted' || hadLeft(line, delivery, booksAfter);
  };
  if (lines.some((line) => (line.dn || (creditNote && line.qty > 0)) && !isSound(line))) throw notYours();
};

/**
 * Goes through the moves in their order. A cancellation can leave goods at the cost of others that had left, without the import costs
 * that they have got since, or value without goods: only the adjustment that then brings them to what they cost belongs to it.
 */
export function differencesIn(changes: readonly RecordChange[], books: Books, stored: Context['moves']): Context['differences'] {
  const moves = changes.flatMap(({ list, before, after }) =>
    list === 'moves' && !before ? [after as unknown as StockMove] : [],
  );
  const adjusted = new Set(moves.flatMap(({ item, qty, receipt }) => (qty || receipt ? [] : [item])));
  const stock = new Map([...adjusted].map((id) => [id, { qty: books.sum('quantity', id), value: books.sum('value', id) }]));
  /** The last cancellation of each item: its place among the moves, and the average cost before it. */
  const cancelled = new Map<string, { doc: string; from: number; average: number }>();
  /** What stock lacks after a cancellation. Reading all moves takes a while in large books. */
  const differenceAfter = (id: string, { doc, from }: { doc: string; from: number }, hasOwnCosts: boolean): CostDifference => {
    const earlier = [...stored(), ...moves.slice(0, from)].filter(({ item }) => item === id);
    return differenceWithout(earlier, books.settings.costing, documentOf(doc), hasOwnCosts);
  };
  const differences = new Set<string>();
  for (const [n, { doc, item, qty, value }] of moves.entries()) {
    const present = stock.get(item);
    if (!present) continue;
    const last = cancelled.get(item);
    if (isReversal(doc)) {
      if (last?.doc !== doc) cancelled.set(item, { doc, from: n, average: averageOf(books.find('items', item), present) });
    } else if (last) {
      const isRight = (difference: CostDifference): boolean => {
        const right = valueToAdd(present, last.average, difference);
        return right !== 0 && Math.abs(value - right) <= VALUE_ROUNDING;
      };
      // Pages of the former release only adjust import costs, and goods with a negative value.
      const isFormer = (): boolean => isRight({ missing: 0, before: 0, after: 0 }) || isRight(differenceAfter(item, last, false));
      if (!qty && (isRight(differenceAfter(item, last, true)) || isFormer())) differences.add(joined(doc, item));
      cancelled.delete(item);
    }
    present.qty += qty;
    present.value += value;
  }
  return differences;
}
