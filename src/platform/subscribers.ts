import { call } from '../cloud/connection.ts';
import type { NewTenant } from '../cloud/contract.ts';
import { hydCompany, supportHydrate } from '../cloud/hydration.ts';
import { flushNow } from '../cloud/queue.ts';
import { unsaved } from '../cloud/state.ts';
import { hydStore, takePlatform } from '../cloud/stores.ts';
import { uid } from '../kernel/chance.ts';
import { nowISO } from '../kernel/clock.ts';
import {
  type CompanyData,
  OWNER,
  PLAT,
  type PlatformOwner,
  type PlatformStore,
  setOWNER,
  type TenantRecord,
  type User,
} from '../kernel/state.ts';
import { fail } from '../kernel/texts.ts';
import { closeModal } from '../shell/dialog.ts';
import { STORAGE_FULL } from '../shell/guard.ts';
import { newPassword, setRecovery } from '../tenancy/credentials.ts';
import { defaultRoles, defaultRules } from '../tenancy/roles.rules.ts';
import { hasServer } from '../tenancy/server-calls.ts';
import { enterTenant } from '../tenancy/sign-in.ts';
import { allWritten, CKEY, lsDrop, lsSet, PK, TKEY } from '../tenancy/storage.ts';
import { nextPlatCode, pAudit, savePlat, saveTenantStore, storedForm, tenantRec, tenantStore } from '../tenancy/stores.ts';

/** How a subscriber comes, is helped and goes: with a server or in this browser alone. */

declare module '../kernel/state.ts' {
  interface TenantRecord {
    /** The monthly fee; none when nothing was entered. */
    price?: number;
    /** The subscriber's own users may change the line of business and the add-ons. */
    allowModules?: boolean;
  }
}

/** The subscriber's first administrator. */
export type NewAdmin = NewTenant['admin'];

/** The subscriber that was chosen; another operator may have deleted it. */
export const subscriber = (id = ''): TenantRecord =>
  tenantRec(id) ?? fail('لم يعد هذا المشترك موجوداً', 'This subscriber no longer exists');

/** The server answers with its copy of the platform store, so it must have the page's first. */
async function sendFirst(): Promise<void> {
  await flushNow();
  if (unsaved(PK))
    fail(
      'لم تصل آخر تغييراتك إلى الخادم بعد. حاول بعد قليل',
      'Your last changes have not reached the server yet. Try again in a moment',
    );
}

async function addAtServer(record: TenantRecord, admin: NewAdmin, company: CompanyData): Promise<string> {
  await sendFirst();
  const seq = { ...(PLAT as PlatformStore).seq };
  const tenant = { ...record, code: nextPlatCode(seq) };
  const sent: NewTenant = { tenant, admin, company, roles: defaultRoles(), approvalRules: defaultRules(), seq };
  const reply = await call('POST /api/owner/tenants', sent);
  takePlatform(reply.plat, reply.platVersion);
  hydStore(record.id, reply.store, reply.storeVersion);
  for (const { id } of record.companies) hydCompany(id, company, reply.companyVersion);
  return reply.recoveryCode;
}

async function addHere(record: TenantRecord, admin: NewAdmin, company: CompanyData): Promise<string> {
  const { name, username, email, password } = admin;
  const user: User = {
    id: uid(),
    username,
    ar: name,
    en: name,
    email,
    role: 'admin',
    active: true,
    created: nowISO(),
    mustChange: true,
    ...(await newPassword(password)),
  };
  const code = await setRecovery(user);
  for (const { id } of record.companies) lsSet(CKEY(id), company);
  saveTenantStore({ id: record.id, users: [user], roles: defaultRoles(), approvalRules: defaultRules() });
  if (!allWritten()) {
    dropStores(record);
    throw STORAGE_FULL;
  }
  (PLAT as PlatformStore).tenants.push({ ...record, code: nextPlatCode() });
  return code;
}

/** Takes a new subscriber in and gives the administrator's recovery code, which is not kept. The number is given here. */
export async function addSubscriber(record: TenantRecord, admin: NewAdmin, books: CompanyData): Promise<string> {
  const code = await (hasServer() ? addAtServer : addHere)(record, admin, storedForm(books) as CompanyData);
  pAudit('create subscriber', `${tenantRec(record.id)?.code} · ${record.ar}`);
  savePlat();
  return code;
}

function dropStores({ id, companies }: TenantRecord): void {
  for (const key of [TKEY(id), ...companies.map((one) => CKEY(one.id))]) lsDrop(key);
}

/** Deletes a subscriber with all it has. */
export async function removeSubscriber(record: TenantRecord): Promise<void> {
  if (hasServer()) {
    await sendFirst();
    const { plat, platVersion } = await call('DELETE /api/owner/tenants/:id', undefined, record.id);
    takePlatform(plat, platVersion);
  } else {
    const platform = PLAT as PlatformStore;
    platform.tenants = platform.tenants.filter((one) => one.id !== record.id);
  }
  dropStores(record);
  pAudit('delete subscriber', `${record.code} · ${record.ar}`);
  savePlat();
}

/** Opens the subscriber's companies for the operator, in the place of an administrator. */
export async function helpSubscriber(id: string): Promise<void> {
  if (hasServer()) await supportHydrate(id);
  const record = tenantRec(id) as TenantRecord;
  const admin = tenantStore(id).users.find((one) => one.role === 'admin' && one.active !== false);
  if (!admin) fail('لا يوجد مدير نظام نشط لدى المشترك', 'The subscriber has no active administrator');
  const operator = OWNER as PlatformOwner;
  pAudit('support', record.code);
  savePlat();
  closeModal();
  setOWNER(null);
  try {
    enterTenant(record, admin, operator.id);
  } catch (error) {
    setOWNER(operator);
    throw error;
  }
}
