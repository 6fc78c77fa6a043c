import { nowISO } from '../kernel/clock.ts';
import { operation } from '../kernel/operation.ts';
import { uid } from '../kernel/random.ts';
import {
  CO_ID,
  type CompanyData,
  CURU,
  OWNER,
  PLAT,
  type PlatformStore,
  setCURU,
  setOWNER,
  setPLAT,
  setSUPPORT,
  TEN,
  UI,
} from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import { render, routeInAddress } from '../shell/frame.ts';
import { loadPrefs } from '../shell/preferences.ts';
import type { TenantCompany } from '../tenancy/records.ts';
import { defaultRoles, defaultRules } from '../tenancy/roles.rules.ts';
import { CKEY, PK, TKEY } from '../tenancy/storage.ts';
import {
  nextPlatCode,
  openCompany,
  openTenant,
  orDefault,
  readPointer,
  savePlat,
  saveTenantStore,
  storedForm,
  tenantRec,
  userCompanies,
} from '../tenancy/stores.ts';
import { svcWrap } from '../tenancy/support-identity.ts';
import { isUnreadable, markUnreadable, storage } from './storage.ts';

/** Brings a reloaded page back to its session. A reload is no new sign-in: nothing is written. */
const restoreSession = operation('restoreSession', (): void => {
  const pointer = readPointer();
  setCURU(null);
  setOWNER(null);
  if (pointer?.k === 'owner') setOWNER(PLAT?.owners.find((one) => one.id === pointer.id) ?? null);
  if (pointer?.k !== 'user' || !tenantRec(pointer.t)) return;
  openTenant(pointer.t);
  const user = TEN?.users.find((one) => one.id === pointer.u && one.active !== false);
  const companies = user ? userCompanies(user) : [];
  if (!user || !companies[0]) return;
  openCompany((companies.find((one) => one.id === pointer.c) ?? companies[0]).id);
  // The upgrade of the document may have replaced the list: the session's user is a record of the list in force.
  const current = TEN?.users.find((one) => one.id === user.id);
  setSUPPORT(pointer.sup ?? '');
  setCURU(current ? svcWrap(current) : null);
});

const newPlatform = (): PlatformStore => ({ v: 1, owners: [], tenants: [], audit: [], seq: {}, created: nowISO() });

/**
 * The data of the older edition, which kept one company: it becomes the first subscriber, once. When
 * this device has no room for it, the next start tries again.
 */
function migrate(store: PlatformStore): void {
  const old = storage.get('tarqel.v21.data') as CompanyData | null;
  if (Array.isArray(old?.accounts) && (old.entries?.length ?? 0) + (old.users?.length ?? 0) > 0) {
    const names = { ar: old.settings?.company?.ar || old.settings?.company?.en || 'شركتي', en: old.settings?.company?.en || '' };
    const created = nowISO();
    const company: TenantCompany = { id: `C${uid().slice(0, 7)}`, ...names, created };
    const id = `T${uid().slice(0, 7)}`;
    storage.set(CKEY(company.id), storedForm(old));
    saveTenantStore({
      id,
      users: orDefault(old.users, () => []),
      roles: orDefault(old.roles, defaultRoles),
      approvalRules: orDefault(old.approvalRules, defaultRules),
    });
    if (!storage.allWritten()) return;
    store.tenants.push({
      id,
      code: nextPlatCode(),
      ...names,
      contact: { name: '', email: '', phone: '' },
      companies: [company],
      created,
      notes: L('نُقل من النسخة السابقة', 'Migrated from the previous version'),
    });
  }
  store.migrated = true;
}

/** Opens the stores that this browser keeps and the session of this tab. */
export function load(): void {
  const stored = storage.get(PK) as PlatformStore | null;
  if (stored && !(Array.isArray(stored.owners) && Array.isArray(stored.tenants))) markUnreadable(PK);
  // What cannot be read is nobody's first run: the sign-in card says so.
  if (isUnreadable(PK)) {
    setPLAT(null);
    return;
  }
  const store = stored ?? newPlatform();
  setPLAT(store);
  if (!store.migrated) {
    migrate(store);
    savePlat();
  }
  restoreSession();
}

/** Tabs share the stores: this one takes over what another tab has written, or its next save would undo that. */
function followOtherTabs({ key }: StorageEvent): void {
  if (key !== PK && key !== TKEY(TEN?.id ?? '') && key !== CKEY(CO_ID)) return;
  const signedIn = CURU ?? OWNER;
  load();
  // Text that somebody is typing stays.
  UI.fresh = false;
  if (signedIn) render();
}

/** Starts the page from the stores of this browser. */
export function start(): void {
  loadPrefs();
  load();
  UI.route = routeInAddress();
  render();
  addEventListener('storage', followOtherTabs);
}
