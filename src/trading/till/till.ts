import { atomic } from '../../kernel/atomic.ts';
import { operation } from '../../kernel/operation.ts';
import { CURU } from '../../kernel/state.ts';
import { fail, nm } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { issueSale, saveSale } from '../../ledger/documents/sales.ts';
import { postVoucher } from '../../ledger/documents/vouchers.ts';
import { contact, item } from '../../ledger/lookups.ts';
import { fmtQ, r4, SAME_QTY } from '../../ledger/money.ts';
import type { Sale } from '../../ledger/records.ts';
import { itemQty, postStockDoc } from '../../ledger/stock/stock.ts';
import { expiredQty } from '../../warehouse/tracking/picking.ts';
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

interface Goods {
  item: string;
  qty: number;
}

function stockOf(cart: readonly CartLine[]): Goods[] {
  const needed = new Map<string, number>();
  for (const line of cart)
    if (item(line.item)?.type === 'stock') needed.set(line.item, r4((needed.get(line.item) ?? 0) + line.qty));
  return [...needed].map(([item, qty]) => ({ item, qty }));
}

/** What the till can't sell of an item in stock: a lot that has expired has to be chosen on a delivery. */
export const unsellable = (id: string, warehouse: string): number =>
  item(id)?.track === 'lot' ? expiredQty(id, warehouse, todayISO()) : 0;

function checkStock(goods: readonly Goods[], warehouse: string): void {
  for (const { item: id, qty } of goods) {
    const expired = unsellable(id, warehouse);
    const available = r4(itemQty(id, warehouse) - expired);
    if (qty <= available + SAME_QTY || (PS().neg && !expired)) continue;
    const name = nm(item(id));
    fail(`الكمية غير متوفرة: ${name} (المتاح ${fmtQ(available)})`, `Not enough stock: ${name} (available ${fmtQ(available)})`);
  }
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
  const goods = stockOf(cart);
  const warehouse = posWh().id;
  checkStock(goods, warehouse);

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
      lines: soldLines(cart, disc),
    });
    const invoice = issueSale(draft.id);
    receive(invoice, 'cash', payment.cash);
    receive(invoice, 'card', payment.card);
    return invoice;
  });
});
