import { CC, isRegisteredHere } from '../countries.ts';
import { contact, item, openBooks } from '../lookups.ts';
import type { BillLine } from '../records.ts';
import { tax } from '../taxes.ts';
import { isInventory } from './item-accounts.ts';

type BoughtLine = Partial<Pick<BillLine, 'acc' | 'item' | 'asset'>>;

const isGoods = ({ acc = '', item: id, asset }: BoughtLine): boolean =>
  asset ||
  item(id)?.type === 'stock' ||
  (acc !== '' && (['grni', 'cogs'].map(openBooks.role).includes(acc) || isInventory(acc, openBooks)));

/**
 * The tax code of a line that is bought, unless somebody chooses another one. Suppliers abroad charge no local VAT: for goods it is
 * paid at customs, and for services by the company itself.
 */
export function usualTax(line: BoughtLine, supplierId: string | undefined): string {
  // VAT that was paid at customs has no VAT of its own.
  if (line.acc && line.acc === openBooks.role('vat_in')) return 'O';
  const own = item(line.item)?.tax || 'S';
  const supplier = contact(supplierId);
  const isAbroad = supplier && (supplier.country || CC()) !== CC() && !isRegisteredHere(supplier);
  if (own !== 'S' || !isAbroad || !tax('S').rate) return own;
  return isGoods(line) ? 'O' : 'RC';
}
