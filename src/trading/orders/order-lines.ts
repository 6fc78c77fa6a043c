import type { GridLine } from '../../documents/lines/line-columns.ts';
import { LCOLS, moneyTotals } from '../../documents/lines/line-kinds.ts';
import { DOC } from '../../kernel/state.ts';
import { nm } from '../../kernel/texts.ts';
import { usualTax } from '../../ledger/posting/usual-tax.ts';
import type { Item } from '../../ledger/records.ts';
import { avgCost } from '../../ledger/stock/stock.ts';
import { cur } from '../../shell/cells.ts';
import type { OrderLine } from './orders.rules.ts';

/** The lines of quotations and orders. Those of purchase orders are a kind of their own. */

/** The expected cost stands in place of the selling price. */
function fillPurchase(line: GridLine, chosen: Item): void {
  Object.assign(line, { desc: nm(chosen), price: chosen.cost || avgCost(chosen.id) || 0, tax: usualTax(line, DOC?.ct) });
}

export function addPurchaseLines(): void {
  LCOLS['po'] = {
    columns: () => ['item', 'desc', 'qty', 'price', 'tax', 'tot'],
    widths: () => ({ item: '22%', qty: '9%', price: '12%' }),
    blank: () => ({ item: '', desc: '', qty: 1, price: 0, disc: 0, tax: 'S' }),
    keeps: (line) => !!line.desc || !!line.item || Number(line.price) !== 0,
    fill: fillPurchase,
    tax: usualTax,
    totals: (doc) => moneyTotals(doc, cur()),
  };
}

/** A line of the grid as an order keeps it. */
export const orderLine = ({ item, desc, qty, price, disc, tax, acc, proj }: GridLine): OrderLine => ({
  item: item ?? '',
  desc: desc ?? '',
  qty: Number(qty) || 0,
  price: Number(price) || 0,
  disc: Number(disc) || 0,
  tax: tax || 'S',
  ...(acc && { acc }),
  ...(proj && { proj }),
});
