import { operation } from '../../kernel/operation.ts';
import {
  type CompanyData,
  PLAT,
  type PlatformOwner,
  type PlatformStore,
  setPLAT,
  setSTAFF,
  setSUPPORT,
  TEN,
  type TenantRecord,
  type TenantStore,
  UI,
  type User,
} from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { render, renderLogin } from '../../shell/frame.ts';
import { readLong } from '../../shell/long-json.ts';
import { toast } from '../../shell/messages.ts';
import { canRoute, firstRoute } from '../../tenancy/rights.ts';
import { api } from '../../tenancy/server-calls.ts';
import { enterTenant } from '../../tenancy/sign-in.ts';
import { CKEY, TKEY } from '../../tenancy/storage.ts';
import {
  openCompany,
  openTenant,
  readPointer,
  setOwnerSession,
  setSession,
  setStaffSession,
  tenantRec,
  userCompanies,
} from '../../tenancy/stores.ts';
import { call, ofServer } from '../connection.ts';
import type { BootstrapReply, CompanyReply, Stub } from '../contract.ts';
import { CLOUD, unsaved } from '../state.ts';
import { prepareSync } from './company-sync.ts';
import { takePlatform } from './platform.ts';
import { flushNow } from './queue.ts';
import { hydStore } from './stores.ts';

/** The start of a session: loads the server's stores into memory and opens the first screen. */

/** Puts a company document from the server into the cache. */
export function hydCompany(id: string, doc: CompanyData | Stub, version = 0): void {
  const key = CKEY(id);
  CLOUD.cache.set(key, doc);
  CLOUD.open.delete(key);
  if (!('_stub' in doc)) CLOUD.ver.set(key, version);
}

/** Fetches the latest document of a company. Large books are read and prepared in parts, between which the page answers. */
export async function loadCompany(id: string): Promise<void> {
  const answer = (await api('GET', `/api/companies/${encodeURIComponent(id)}`, undefined, { blob: true })) as Blob;
  const { data, version } = ofServer(await readLong(answer, 2).catch(() => null)) as CompanyReply;
  if (!data) return;
  hydCompany(id, data, version);
  await prepareSync(CKEY(id));
}

/** Fetches the books of a company if the session started without them, as it does with large ones. */
export async function completeCompany(id: string): Promise<void> {
  const doc = CLOUD.cache.get(CKEY(id)) as CompanyData | Stub | undefined;
  if (doc && '_stub' in doc) await loadCompany(id);
}

export const hydrate = operation('hydrate', (boot: BootstrapReply): void => {
  CLOUD.patchMode = boot.edition === 'cloudflare';
  CLOUD.kind = boot.kind;
  CLOUD.me = boot.me;
  takePlatform(boot.plat, boot.platVersion);
  for (const [id, store] of Object.entries(boot.stores)) hydStore(id, store, boot.storeVer[id]);
  for (const [id, doc] of Object.entries(boot.companies)) hydCompany(id, doc, boot.companyVer[id]);
});

/** Loads all of a subscriber's data for one of the operator's people. */
export async function supportHydrate(id: string): Promise<void> {
  await flushNow();
  const books = CLOUD.kind === 'staff' ? 'GET /api/bk/tenants/:id/full' : 'GET /api/owner/tenants/:id/full';
  const full = await call(books, undefined, id);
  // Keep stores with local changes that could not be uploaded.
  if (!unsaved(TKEY(id))) hydStore(id, full.store, full.storeVersion);
  for (const [company, doc] of Object.entries(full.companies))
    if (!unsaved(CKEY(company))) hydCompany(company, doc, full.companyVer[company]);
  // The one that is opened unless another is named.
  const [first] = Object.keys(full.companies);
  if (first) await completeCompany(first);
}

/** Reopens the subscriber's books in which the operator's person worked before a reload. Returns whether there were any. */
async function resumeSupport(me: PlatformOwner): Promise<boolean> {
  const pointer = readPointer();
  if (pointer?.k !== 'user' || pointer.sup !== me.id || !tenantRec(pointer.t)) return false;
  await supportHydrate(pointer.t);
  await completeCompany(pointer.c);
  openTenant(pointer.t);
  const users = TEN?.users ?? [];
  const user = users.find(({ id }) => id === pointer.u) ?? users.find(({ role }) => role === 'admin');
  if (!user) return false;
  openCompany(pointer.c);
  setSUPPORT(pointer.sup);
  setSession(user);
  render();
  return true;
}

/** Opens the console of the operator or an accountant, or the books that were open in it. */
async function openConsole(me: PlatformOwner, fresh: boolean): Promise<void> {
  const isAccountant = CLOUD.kind === 'staff';
  if (isAccountant) setSTAFF(me);
  if (!fresh && (await resumeSupport(me).catch(() => false))) return;
  if (isAccountant) setStaffSession(me);
  else setOwnerSession(PLAT?.owners.find(({ id }) => id === me.id) ?? me);
  render();
}

/** Opens the first screen: after a sign-in (`fresh`), or where the page was before it was reloaded. */
export const afterBoot = operation('afterBoot', async (fresh: boolean): Promise<void> => {
  if (CLOUD.kind === 'owner' || CLOUD.kind === 'staff') return openConsole(CLOUD.me as PlatformOwner, fresh);
  const tenant = PLAT?.tenants[0] as TenantRecord;
  const pointer = readPointer();
  openTenant(tenant.id);
  const user = (TEN as TenantStore).users.find(({ id }) => id === CLOUD.me?.id) as User;
  const companies = userCompanies(user);
  const find = (companyId?: string) => companies.find(({ id }) => id === companyId);
  const company = (!fresh && pointer?.k === 'user' && find(pointer.c)) || find(user.lastCo) || companies[0];
  if (!company) {
    await prepLogin();
    renderLogin();
    toast(L('لا توجد شركة مسموح لك بها', 'No company is assigned to you'), true);
    return;
  }
  await completeCompany(company.id);
  if (fresh) return enterTenant(tenant, user);
  openCompany(company.id);
  setSession(user);
  if (!canRoute(UI.route)) UI.route = firstRoute();
  render();
});

/** Prepares the sign-in card, which becomes the first-run form while the server has no operator. */
export async function prepLogin(): Promise<void> {
  try {
    Object.assign(CLOUD, await call('GET /api/setup/status'));
  } catch {}
  const owners = CLOUD.hasOwner ? [{ id: '_' } as PlatformOwner] : [];
  setPLAT({ v: 1, owners, tenants: [], audit: [], seq: {}, created: '', migrated: true } satisfies PlatformStore);
}
