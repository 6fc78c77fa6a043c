import type { Lost } from '../../cloud/merging/replica.rules.ts';
import { repeatWith } from '../../cloud/sync/lost-work.ts';
import { atomic } from '../../kernel/atomic.ts';
import { GATE, S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { item, sale, stockDoc } from '../../ledger/lookups.ts';
import { fmtQ, r4, SAME_QTY, sumQty } from '../../ledger/money.ts';
import { type ImpliedMove, lineMoves } from '../../ledger/posting/stock-entry.ts';
import type { Sale, StockDoc, StockDocLine } from '../../ledger/records.ts';
import { goodsOf, undelivered } from '../../ledger/stock/awaited-goods.ts';
import { cancelStockDoc, itemQty, postStockDoc, type StockInput } from '../../ledger/stock/stock.ts';
import { needsApproval } from '../../tenancy/approvals/approvals.ts';
import { can } from '../../tenancy/rights.ts';
import { snWhere } from '../../warehouse/tracking/slots.ts';
import { isTillSale } from './till.rules.ts';
import { unsellable } from './till.ts';
import { posWh } from './till-settings.ts';

/** Goods that the till has sold before their receipt was entered leave the stock as soon as they are in the books. */

const MEMO = 'POS';

const incoming = (d: Readonly<StockDoc>): ImpliedMove[] =>
  d.lines.flatMap((line) => lineMoves(d, line)).filter(({ qty }) => qty > 0);

/** When each item of a warehouse was last counted or adjusted. What was sold before is no longer in its books. */
function countedIn(warehouse: string): ReadonlyMap<string, string> {
  const counted = new Map<string, string>();
  const note = (id: string, at: string): void => {
    if (at > (counted.get(id) ?? '')) counted.set(id, at);
  };
  const counts = new Map<string, string>();
  for (const { id, wh, status, adj, at } of S.counts)
    if (wh === warehouse && ['posted', 'pending'].includes(status) && stockDoc(adj)?.status !== 'cancelled') counts.set(id, at);
  for (const { cnt, item, at } of S.countScans) if (counts.has(cnt)) note(item, at);
  for (const { kind, status, wh, countId = '', creditNote, mfg, created, date, lines } of S.stockDocs) {
    if (kind !== 'adj' || status !== 'posted' || wh !== warehouse || creditNote || mfg) continue;
    // Opening stock is entered later than its day.
    const [at = created] = [counts.get(countId) ?? created, `${date}T24`].sort();
    for (const line of lines) if (line.qty) note(line.item, at);
  }
  return counted;
}

/** Delivers goods that are in the warehouse of the till since a day to the sales that wait for them, the oldest first. */
function deliverWaiting(moves: readonly Pick<ImpliedMove, 'item' | 'wh'>[], since: string): void {
  if (!moves.length || !can('inv.create') || !S.sales.some(isTillSale)) return;
  const { id: wh } = posWh();
  const items = new Set(moves.filter((move) => move.wh === wh).map((move) => move.item));
  if (!items.size) return;
  const counted = countedIn(wh);
  const linesFor = (invoice: Readonly<Sale>): StockDocLine[] =>
    undelivered(invoice).flatMap(({ item: id, qty }) => {
      if (!items.has(id)) return [];
      if (item(id)?.track === 'serial') {
        // Of units that were sold without their number, or credited in part, somebody has to say which they were.
        const sold = invoice.lines.flatMap((line) => (line.item === id && line.sns) || []);
        // One that was delivered and is here again has come back.
        const delivered = goodsOf(invoice.id).flatMap(({ lines }) => lines.flatMap((line) => line.sns ?? []));
        const sns = sold.filter((sn) => snWhere(sn, id)?.wh === wh && !delivered.includes(sn));
        return sns.length && sns.length <= qty ? [{ item: id, qty: sns.length, sns }] : [];
      }
      if ((invoice.issuedAt ?? '') <= (counted.get(id) ?? '')) return [];
      const there = Math.min(qty, r4(itemQty(id, wh) - unsellable(id, wh)));
      return there > SAME_QTY ? [{ item: id, qty: there }] : [];
    });
  // Most sales have left with their own delivery. Asking that first saves time.
  const mayWait = ({ dn, lines }: Readonly<Sale>): boolean => sumQty(lines) - sumQty(stockDoc(dn)?.lines ?? []) > SAME_QTY;
  let pieces = 0;
  for (const invoice of S.sales.filter((sold) => isTillSale(sold) && mayWait(sold))) {
    const lines = linesFor(invoice);
    const date = invoice.date > since ? invoice.date : since;
    const delivery: StockInput = { kind: 'dn', date, wh, ct: invoice.ct, memo: MEMO, invoiced: invoice.id, lines };
    if (!lines.length || needsApproval('stockDocs', delivery)) continue;
    postStockDoc(delivery);
    pieces += sumQty(lines);
  }
  if (pieces)
    GATE.msg = L(
      `تم الترحيل. قطع سُلّمت فوراً لمبيعات سابقة: ${fmtQ(pieces)}`,
      `Posted. Pieces delivered at once to earlier sales: ${fmtQ(pieces)}`,
    );
}

/** Whether this is such a delivery: the one with which a sale was made is named on its invoice. */
function isLate({ id, kind, memo, invoiced }: Readonly<StockDoc>): boolean {
  const invoice = sale(invoiced);
  return kind === 'dn' && memo === MEMO && !!invoice && invoice.dn !== id;
}

/** When two people receive goods at the same moment, both deliver them to the same sales. The second then serves those that are left. */
export function deliverAgain({ changeset: { records } }: Lost): boolean {
  const [lost, ...more] = records.flatMap(({ list, before, after }) =>
    list === 'stockDocs' && !before ? [after as unknown as StockDoc] : [],
  );
  const invoice = sale(lost?.invoiced);
  if (!lost || !invoice || more.length || !isLate(lost)) return false;
  const { wh, date, lines } = lost;
  const isWaiting = ({ item, qty }: StockDocLine): boolean =>
    undelivered(invoice).some((goods) => goods.item === item && goods.qty >= qty - SAME_QTY);
  // The same delivery would be refused again.
  if (lines.some(isWaiting)) return false;
  const goods = lines.map(({ item }) => ({ item, wh }));
  atomic(() => deliverWaiting(goods, date));
  return true;
}

/** Takes back such deliveries, the newest first, until all goods of a document that is being cancelled are there again. */
function takeBack(d: Readonly<StockDoc>, date: string | undefined): void {
  const moves = incoming(d);
  const units = d.lines.flatMap(({ sns = [] }) => sns);
  const deliveries = moves.length
    ? S.stockDocs.filter((delivery) => isLate(delivery) && delivery.status === 'posted' && delivery.created >= d.created)
    : [];
  for (const { id, wh, lines } of deliveries.toReversed()) {
    const isShort = ({ item, sns }: StockDocLine): boolean =>
      sns
        ? sns.some((sn) => units.includes(sn))
        : itemQty(item, wh) < sumQty(moves.filter((move) => move.item === item && move.wh === wh)) - SAME_QTY;
    if (lines.some(isShort)) cancelStockDoc(id, date);
  }
}

export const installAgain = (): void => repeatWith('waiting sales', deliverAgain);

export function install(): void {
  postStockDoc.wrap(
    'till',
    (earlier) => (input) =>
      atomic(() => {
        const posted = earlier(input);
        deliverWaiting(incoming(posted), posted.date);
        return posted;
      }),
  );
  cancelStockDoc.wrap(
    'till',
    (earlier) => (id, date) =>
      atomic(() => {
        const d = stockDoc(id);
        if (d?.status === 'posted') takeBack(d, date);
        earlier(id, date);
      }),
  );
}
