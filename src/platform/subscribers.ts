import { type CompanyData, PLAT, type PlatformStore, type TenantRecord } from '../kernel/state.ts';
import { fail } from '../kernel/texts.ts';
import { EDITION, type NewAccount } from '../tenancy/edition.ts';
import { pAudit, savePlat, storedForm, tenantRec } from '../tenancy/stores.ts';
import { activeAdmin, openAsSupport } from '../tenancy/support.ts';

/** The operator's subscribers: adding, deleting and helping them. */

declare module '../kernel/state.ts' {
  interface TenantRecord {
    /** The subscriber may change its line of business and modules. */
    allowModules?: boolean;
  }
}

/** All subscribers except the operator's own books. */
export const subscribers = (): TenantRecord[] => (PLAT as PlatformStore).tenants.filter((tenant) => !tenant.internal);

/** The subscriber with the id; refuses when another operator has deleted it. */
export const subscriber = (id = ''): TenantRecord =>
  tenantRec(id) ?? fail('لم يعد هذا المشترك موجوداً', 'This subscriber no longer exists');

/** Adds a subscriber and gives the administrator's recovery code, which isn't kept. */
export async function addSubscriber(record: TenantRecord, admin: NewAccount, books: CompanyData): Promise<string | undefined> {
  const code = await EDITION.subscribers.add(record, admin, storedForm(books) as CompanyData);
  pAudit('create subscriber', `${tenantRec(record.id)?.code} · ${record.ar}`);
  savePlat();
  return code;
}

/** Deletes a subscriber with all its data. */
export async function removeSubscriber(record: TenantRecord): Promise<void> {
  await EDITION.subscribers.remove(record);
  pAudit('delete subscriber', `${record.code} · ${record.ar}`);
  savePlat();
}

/** Opens the subscriber's companies for the operator, in the place of an administrator. */
export async function helpSubscriber(id: string): Promise<void> {
  await EDITION.subscribers.fetch(id);
  const admin = activeAdmin(id) ?? fail('لا يوجد مدير نظام نشط لدى المشترك', 'The subscriber has no active administrator');
  openAsSupport(subscriber(id), admin, 'support');
}
