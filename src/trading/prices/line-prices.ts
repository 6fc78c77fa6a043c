import { enteredPrices } from '../../documents/currencies/currencies.ts';
import { type GridLine, numberOf } from '../../documents/lines/line-columns.ts';
import { lineKind } from '../../documents/lines/line-kinds.ts';
import { showAmounts } from '../../documents/lines/lines.ts';
import { refill } from '../../documents/lines/refill.ts';
import { DOC } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { put } from '../../shell/fields.ts';
import { toast } from '../../shell/messages.ts';
import { ON } from '../../shell/registries.ts';
import { plPrice } from './price-lists.ts';

/** Prices the lines of invoices, quotations and sales orders from the customer's price list. */

/** The list price of a line in the currency of the document. */
function listedPrice({ item, qty }: GridLine): number | undefined {
  if (!DOC || DOC.kind === 'cn') return undefined;
  const listed = plPrice(DOC.ct, item, numberOf(qty), DOC.date);
  return listed === undefined ? undefined : numberOf(enteredPrices([{ price: listed }])[0]?.price);
}

/** Lets items bring the customer's price in place of their own. */
function extendSales(): void {
  const kind = lineKind('sale');
  const { fill } = kind;
  kind.fill = (line, chosen) => {
    fill?.(line, chosen);
    line.price = listedPrice(line) ?? line.price ?? 0;
  };
}

export function install(): void {
  extendSales();
  ON.wrap('ln', 'priceLists', (earlier) => (field, argument, kind) => {
    const change = (): void => void earlier(field, argument, kind);
    const [index = '', column] = argument.split('.');
    const line = DOC?.lines[Number(index)];
    if (!line || column !== 'qty' || DOC?.lk !== 'sale') {
      change();
      return;
    }
    const { price } = line;
    refill(change, [line]);
    if (line.price === price) return;
    put(`l_${index}_price`, line.price);
    showAmounts(DOC, Number(index));
    toast(L('السعر من قائمة أسعار العميل', "Price from the customer's price list"));
  });
}
