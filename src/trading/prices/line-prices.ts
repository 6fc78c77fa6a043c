import { enteredPrices } from '../../documents/currencies/currencies.ts';
import { numberOf } from '../../documents/lines/line-columns.ts';
import { DOC, type EditedDocument } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { put } from '../../shell/fields.ts';
import { toast } from '../../shell/messages.ts';
import { type Field, ON } from '../../shell/registries.ts';
import { plPrice } from './price-lists.ts';

/** Prices the lines of invoices, quotations and sales orders from the customer's price list. */

const isPriced = (doc: EditedDocument | null): doc is EditedDocument => doc?.lk === 'sale' && doc.kind !== 'cn';

/** Puts the list price into a line and its cell. False when the list has none or the line has it already. */
function priceLine(doc: EditedDocument, index: number): boolean {
  const line = doc.lines[index];
  if (!line?.item) return false;
  const listed = plPrice(doc.ct, line.item, numberOf(line.qty), doc.date);
  if (listed === undefined) return false;
  const price = numberOf(enteredPrices([{ price: listed }])[0]?.price);
  if (price === numberOf(line.price)) return false;
  const cell = `l_${index}_price`;
  put(cell, price);
  ON.get('ln')?.(document.getElementById(cell) as Field, `${index}.price`, 'input');
  return true;
}

/** Looks up the prices of all lines again, for another customer. */
export function priceLines(): void {
  const doc = DOC;
  if (isPriced(doc)) for (const index of doc.lines.keys()) priceLine(doc, index);
}

/** Follows the choice of an item or a new quantity. */
export function priceEdited(argument: string, kind: 'input' | 'change'): void {
  const [index, column = ''] = argument.split('.');
  if (kind !== 'change' || !['item', 'qty'].includes(column) || !isPriced(DOC)) return;
  if (priceLine(DOC, Number(index)) && column === 'qty')
    toast(L('السعر من قائمة أسعار العميل', "Price from the customer's price list"));
}
