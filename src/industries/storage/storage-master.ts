import { keep } from '../../kernel/atomic.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { contact } from '../../ledger/lookups.ts';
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
  const others = S.wmsSkus.filter((other) => other !== sku);
  if (!/^[ -~]*$/.test(barcode))
    fail('الباركود حروف لاتينية وأرقام فقط', 'The barcode can only contain latin letters and digits');
  if (barcode && others.some((other) => other.barcode === barcode))
    fail('الباركود مستخدم لصنف آخر', 'The barcode is used by another item');
  if (!contact(ct)) fail('اختر العميل', 'Choose the client');
  if (!code || !ar) fail('الرمز والاسم مطلوبان', 'Code and name are required');
  if (others.some((other) => other.ct === ct && other.code === code))
    fail('الرمز مستخدم لهذا العميل', 'Code already used for this client');
  if (sku && sku.ct !== ct && S.wmsDocs.some(({ lines }) => lines.some((line) => line.sku === id)))
    fail('لا يمكن نقل صنف له أذونات إلى عميل آخر', 'An item with receipts or dispatches cannot move to another client');

  const fields = { ...entered, perPallet: Math.max(0, entered.perPallet), active: true };
  if (sku) return Object.assign(keep(sku as StorageSku), fields);
  const added: StorageSku = { ...fields, id: `K${uid()}` };
  keep(S.wmsSkus).push(added);
  audit('create', 'client item', code);
  return added;
}
