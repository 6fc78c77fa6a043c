/*
 * Checks, generates, adds and removes the barcodes of items and their packs. The functions
 * validate first and write last, so a refusal thrown by fail leaves the stored item untouched.
 * Stored items are handed out read-only and changed through keep. Codes share one namespace: the
 * barcode of an item and the codes of packs must not collide.
 */
import { keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { item as itemById } from '../../ledger/lookups.ts';
import type { Item } from '../../ledger/records.ts';
import { movesOf } from '../../ledger/stock/stock.ts';
import { bcNextItemCode, bcTaken, type ItemPack } from '../../output/item-barcodes.rules.ts';
import { isEan } from '../codes/barcode-symbols.rules.ts';

/** Gives items and their packs barcodes. */

export const isPrintable = (code: string): boolean => /^[ -~]*$/.test(code);

/**
 * except names the item whose own codes don't count, so that an item can be saved again with its
 * barcode unchanged.
 */
function checkFree(code: string, except?: string): void {
  const other = bcTaken(code, except);
  if (other) fail(`الباركود مستخدم للصنف ${other.ar || other.en}`, `The barcode is used by ${other.en || other.ar}`);
}

export const hasMoves = (id: string): boolean => movesOf(id).length > 0;

/** Checks barcode and tracking as entered in the item form. Services are not tracked. */
export function checkItemCodes(entered: Pick<Item, 'barcode' | 'track' | 'type'>, id: string): void {
  const { barcode = '' } = entered;
  if (!isPrintable(barcode)) fail('الباركود حروف لاتينية وأرقام فقط', 'The barcode can only contain latin letters and digits');
  // Just codes of exactly 13 digits are held to the check digit: 2000000000015 passes, as 2 + 3 ×
  // 1 = 5 needs a 5 to reach 10, and 2000000000014 fails. Shorter or lettered codes are accepted
  // as they are.
  if (/^\d{13}$/.test(barcode) && !isEan(barcode))
    fail('باركود EAN-13 غير صحيح (رقم التحقق الأخير خطأ)', 'Invalid EAN-13 barcode (wrong check digit)');
  checkFree(barcode, id);
  // This must precede the next check. A lot-tracked item with movements that is turned into a
  // service then compares 'lot' with '' and is refused.
  if (entered.type === 'service') entered.track = '';
  if (id && (itemById(id)?.track ?? '') !== (entered.track ?? '') && hasMoves(id))
    fail(
      'لا يمكن تغيير طريقة التتبع لصنف عليه حركات. أضف صنفاً جديداً وأوقف هذا',
      'Tracking cannot change on an item with movements. Add a new item and deactivate this one',
    );
}

/** Generates the barcode of a saved item without one, unless that is switched off. */
export function completeBarcode(item: Item): void {
  if (!item.barcode && S.settings.bc?.auto !== false) keep(item).barcode = bcNextItemCode();
}

export const existingItem = (id: string): Readonly<Item> => itemById(id) ?? fail('الصنف غير موجود', 'Item not found');

export function generateBarcode(id: string): void {
  const item = existingItem(id);
  if (item.barcode) fail('للصنف باركود بالفعل', 'The item already has a barcode');
  keep(item).barcode = bcNextItemCode();
  audit('edit', 'item barcode', item.code);
}

const pushPack = (item: Readonly<Item>, pack: ItemPack): void => {
  keep(item).packs = [...(item.packs ?? []), pack];
};

/** Adds a pack; without a code it gets a generated one. */
export function addPack(id: string, { code, qty, name }: ItemPack): void {
  const item = existingItem(id);
  // Written as a negation so that NaN is refused too.
  if (!(qty > 0)) fail('عدد القطع يجب أن يكون أكبر من صفر', 'Units must be greater than zero');
  if (!isPrintable(code)) fail('الباركود حروف لاتينية وأرقام فقط', 'Latin letters and digits only');
  // No exception is passed, so a code already on this same item is refused as well.
  checkFree(code);
  pushPack(item, { code: code || bcNextItemCode(), qty, name });
  audit('edit', 'item pack barcode', item.code);
}

export function removePack(id: string, code: string): void {
  const item = existingItem(id);
  keep(item).packs = item.packs?.filter((pack) => pack.code !== code) ?? [];
  audit('edit', 'item pack barcode', item.code);
}

/** Links an unknown code to an item: as its barcode, or as that of a pack with so many units. */
export function linkCode(id: string, code: string, units?: number): void {
  const item = itemById(id) ?? fail('اختر الصنف', 'Choose the item');
  if (bcTaken(code)) fail('الكود مستخدم', 'The code is already used');
  if (units !== undefined && !(units > 0)) fail('أدخل عدد القطع', 'Enter the units');
  // With units the code becomes a pack, even if the item has no barcode yet. Without units it
  // becomes the main barcode, or a pack of one unit if that place is taken.
  if (units !== undefined) pushPack(item, { code, qty: units, name: L('عبوة', 'Pack') });
  else if (item.barcode) pushPack(item, { code, qty: 1, name: L('باركود بديل', 'Alternative barcode') });
  else keep(item).barcode = code;
  audit('edit', 'item barcode', item.code);
}
