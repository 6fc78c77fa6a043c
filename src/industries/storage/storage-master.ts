import { keep } from '../../kernel/atomic.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { joined } from '../../ledger/books.ts';
import { contact } from '../../ledger/lookups.ts';
import { checkItemBarcode, checkItemCode } from './custody.rules.ts';
import { wSku, wStock, wZone } from './custody.ts';
import type { StorageZone } from './storage.rules.ts';
import type { StorageSku } from './storage-records.rules.ts';

/** Saves storage zones and clients' items. */

/** Creates a zone, or changes the one with the id. */
export function saveZone(id: string, entered: Omit<StorageZone, 'id'>): void {
  const { code, ar, temp } = entered;
  const zone = wZone(id);
  if (!code || !ar) fail('الرمز والاسم مطلوبان', 'Code and name are required');
  if (S.wmsZones.some((other) => other !== zone && other.code === code)) fail('الرمز مستخدم', 'Code already used');
  if (zone && zone.temp !== temp && wStock().some((balance) => balance.zone === id))
    fail('لا يمكن تغيير نوع التخزين لمنطقة بها بضاعة', 'The storage type cannot change while the zone holds goods');

  const fields = { ...entered, cap: Math.max(0, entered.cap) };
  if (zone) Object.assign(keep(zone), fields);
  else keep(S.wmsZones).push({ ...fields, id: `Z${uid()}` });
  audit('edit', 'storage zone', code);
}

/** Creates a client's item, or changes the one with the id. */
export function saveSku(id: string, entered: Omit<StorageSku, 'id' | 'active'>): StorageSku {
  const { code, ar, barcode, ct } = entered;
  const sku = wSku(id);
  if (!/^[ -~]*$/.test(barcode))
    fail('الباركود حروف لاتينية وأرقام فقط', 'The barcode can only contain latin letters and digits');
  if (barcode !== sku?.barcode) checkItemBarcode(barcode);
  if (!contact(ct)) fail('اختر العميل', 'Choose the client');
  if (!code || !ar) fail('الرمز والاسم مطلوبان', 'Code and name are required');
  if (ct !== sku?.ct || code !== sku.code) checkItemCode(joined(ct, code));
  if (sku && sku.ct !== ct && S.wmsDocs.some(({ lines }) => lines.some((line) => line.sku === id)))
    fail('لا يمكن نقل صنف له أذونات إلى عميل آخر', 'An item with receipts or dispatches cannot move to another client');

  const fields = { ...entered, perPallet: Math.max(0, entered.perPallet), active: true };
  if (sku) return Object.assign(keep(sku as StorageSku), fields);
  const added: StorageSku = { ...fields, id: `K${uid()}` };
  keep(S.wmsSkus).push(added);
  audit('create', 'client item', code);
  return added;
}
