import { fail } from '../../kernel/texts.ts';
import { type Change, withChanges } from '../books.ts';
import { accLabel, item, openBooks } from '../lookups.ts';
import { itemAccs } from '../posting/item-accounts.ts';
import { itemValue, stockMap } from './stock.ts';

/** Keeps stock on the inventory account to which it was posted. */

/** Refuses a category that keeps an item with stock on another inventory account. */
export function checkItemCategory(id: string, category: string): void {
  const stored = item(id);
  if (!stored || !itemValue(id)) return;
  const change: Change<'items'> = { list: 'items', before: stored, after: { ...stored, cat: category } };
  const [now, then] = [itemAccs(id).inv, itemAccs(id, withChanges(openBooks, [change])).inv];
  if (now !== then)
    fail(
      `للصنف رصيد مخزون على الحساب ${accLabel(now)}، والتصنيف الجديد على حساب آخر`,
      `The item has stock on ${accLabel(now)}, and the new category uses another account`,
    );
}

/** Refuses to close an account that carries stock. */
export function checkStockAccount(code: string): void {
  const carries = [...stockMap()].some(([id, { value }]) => value && itemAccs(id).inv === code);
  if (carries) fail('على الحساب رصيد مخزون، فلا يمكن إيقافه', 'The account carries stock, so it cannot be deactivated');
}
