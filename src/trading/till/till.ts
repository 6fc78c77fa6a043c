import { atomic } from '../../kernel/atomic.ts';
import { operation } from '../../kernel/operation.ts';
import { CURU, S } from '../../kernel/state.ts';
import { fail, ltr, nm } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { issueSale, saveSale } from '../../ledger/documents/sales.ts';
import { postVoucher } from '../../ledger/documents/vouchers.ts';
import { contact, item } from '../../ledger/lookups.ts';
import { fmtQ, r4, SAME_QTY } from '../../ledger/money.ts';
import type { Sale, StockDoc, StockDocLine } from '../../ledger/records.ts';
import { undelivered } from '../../ledger/stock/awaited-goods.ts';
import { itemQty, postStockDoc } from '../../ledger/stock/stock.ts';
import { expiredQty } from '../../warehouse/tracking/picking.ts';
import { snWhere } from '../../warehouse/tracking/slots.ts';
import { type CartLine, cartTotals, isShort, type PayMode, paymentOf, soldLines } from './till.rules.ts';
import { PS, posAccs, posWalkIn, posWh } from './till-settings.ts';

/** A sale at the till: delivery, invoice and receipts, all of them or none. */

export interface TillSale {
  cart: readonly CartLine[];
  /** The customer; the walk-in customer when empty. */
  ct: string;
  pay: PayMode;
  /** What stands in the cash field; nothing when it is empty. */
  cash?: number;
  /** Discount on the whole cart in percent. */
  disc: number;
}

function stockOf(cart: readonly CartLine[]): StockDocLine[] {
  const needed = new Map<string, StockDocLine>();
  for (const { item: id, qty, sns = [] } of cart) {
    const known = needed.get(id) ?? { item: id, qty: 0, sns: [] };
    if (item(id)?.type === 'stock') needed.set(id, { item: id, qty: r4(known.qty + qty), sns: [...(known.sns ?? []), ...sns] });
  }
  return [...needed.values()];
}

/** What the till can't sell of an item in stock: a lot that has expired has to be chosen on a delivery. */
export const unsellable = (id: string, warehouse: string): number =>
  item(id)?.track === 'lot' ? expiredQty(id, warehouse, todayISO()) : 0;

/** Whether a unit was sold already: it was delivered and hasn't come back, or the sale waits for its receipt. */
function isSold(id: string, sn: string): boolean {
  const isIn = ({ lines }: Readonly<Sale | StockDoc>): boolean =>
    lines.some((line) => line.item === id && line.sns?.includes(sn));
  return (
    S.sales.some((sold) => isIn(sold) && undelivered(sold).length > 0) ||
    (!snWhere(sn, id) && S.stockDocs.some((d) => d.kind === 'dn' && d.status === 'posted' && isIn(d)))
  );
}

/** What leaves the warehouse at once: all goods, unless the till sells more than is in stock. It doesn't while some have expired. */
function inStock(goods: readonly StockDocLine[], warehouse: string): StockDocLine[] {
  return goods.flatMap((line) => {
    const expired = unsellable(line.item, warehouse);
    const available = r4(itemQty(line.item, warehouse) - expired);
    if (line.qty <= available + SAME_QTY) return [line];
    const sold = line.sns?.find((sn) => isSold(line.item, sn));
    if (sold)
      fail(
        `الرقم التسلسلي ${ltr(sold)} بيع من قبل. إذا أُعيد فسجّل إعادته إلى المخزون أولاً`,
        `Serial ${sold} is already sold. If it came back, enter its return to stock first`,
      );
    if (PS().neg && !expired) return available > 0 ? [{ ...line, qty: available }] : [];
    const name = nm(item(line.item));
    const [ar, en] = expired ? [`، ومنتهي الصلاحية ${fmtQ(expired)}`, `, expired ${fmtQ(expired)}`] : ['', ''];
    return fail(
      `الكمية غير متوفرة: ${name} (المتاح ${fmtQ(available)}${ar})`,
      `Not enough stock: ${name} (available ${fmtQ(available)}${en})`,
    );
  });
}

function receive(invoice: Sale, kind: 'cash' | 'card', amount: number): void {
  if (!(amount > 0)) return;
  postVoucher({
    kind: 'rcpt',
    ct: invoice.ct,
    date: invoice.date,
    method: posAccs()[kind],
    amount,
    alloc: [{ doc: invoice.id, amt: amount }],
    memo: 'POS',
    pos: kind,
  });
}

/** Sells a cart and gives the issued invoice. */
export const posSell = operation('posSell', ({ cart, ct, pay, cash, disc }: TillSale): Sale => {
  if (!cart.length) fail('السلة فارغة', 'The cart is empty');
  const payment = paymentOf(cartTotals(cart, disc).total, pay, cash);
  if (pay === 'cash' && isShort(payment)) fail('المبلغ المستلم أقل من الإجمالي', 'Cash received is less than the total');
  if (pay === 'split' && !(payment.cash > 0 && payment.card > 0))
    fail('أدخل الجزء النقدي، والباقي بالبطاقة', 'Enter the cash part; the rest goes on card');
  const warehouse = posWh().id;
  const goods = inStock(stockOf(cart), warehouse);

  return atomic(() => {
    const date = todayISO();
    const customer = contact(ct)?.id ?? posWalkIn().id;
    const delivery =
      goods.length > 0 && postStockDoc({ kind: 'dn', date, wh: warehouse, ct: customer, memo: 'POS', lines: goods });
    const draft = saveSale({
      kind: 'inv',
      ct: customer,
      date,
      due: date,
      proj: '',
      ref: 'POS',
      notes: PS().footer,
      dn: delivery ? delivery.id : '',
      pos: true,
      posPay: { ...payment, by: CURU?.username ?? '' },
      lines: soldLines(cart, disc).map(({ sns, ...line }) => {
        const isAwaited = sns?.length && !goods.some(({ item }) => item === line.item);
        return isAwaited ? { ...line, sns } : line;
      }),
    });
    const invoice = issueSale(draft.id);
    receive(invoice, 'cash', payment.cash);
    receive(invoice, 'card', payment.card);
    return invoice;
  });
});
