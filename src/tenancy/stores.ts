/*
 * Moves stores between storage and the shared state: the platform store in PLAT, the open
 * subscriber in TREC and TEN, the open company in CO_ID and S. openTenant has to run before
 * openCompany, because attach puts the users, roles and approval rules of TEN into the company's
 * document. save takes these lists out again, so they are written with the subscriber and not with
 * the company. The session functions set who is working and leave a pointer in sessionStorage that
 * readPointer can read back.
 */
import { keep } from '../kernel/atomic.ts';
import { nowISO } from '../kernel/clock.ts';
import { operation } from '../kernel/operation.ts';
import {
  CO_ID,
  type CompanyData,
  CURU,
  OWNER,
  PLAT,
  type PlatformOwner,
  type PlatformStore,
  S,
  SUPPORT,
  setCO_ID,
  setCURU,
  setOWNER,
  setS,
  setSTAFF,
  setSUPPORT,
  setTEN,
  setTREC,
  TEN,
  type TenantRecord,
  type TenantStore,
  TREC,
  UI,
  type User,
} from '../kernel/state.ts';
import { fail } from '../kernel/texts.ts';
import { ensureAllEmpAccounts } from '../ledger/chart.ts';
import { defaultItemCats } from '../ledger/company.ts';
import { byId } from '../ledger/lookups.ts';
import { ensureCollections } from '../ledger/posting/collections.ts';
import { ensureTaxes } from '../ledger/taxes.ts';
import { openSound, withDamaged } from './damaged.ts';
import { EDITION } from './edition.ts';
import type { TenantCompany } from './records.ts';
import { defaultRoles, defaultRules } from './roles.rules.ts';
import { CKEY, lsGet, lsSet, PK, SKEY2, TKEY } from './storage.ts';
import { svcWrap } from './support-identity.ts';

/**
 * The number of entries the platform's log holds at most.
 */
const LOG_LONGEST = 2000;

/**
 * Does nothing while no platform store is loaded, so callers needn't check.
 */
export function savePlat(): void {
  if (PLAT) lsSet(PK, PLAT);
}

/** Adds a record to the platform's log; the caller saves. */
export function pAudit(act: string, what: string): void {
  if (!PLAT) return;
  const log = keep(PLAT.audit);
  // The platform's owner goes before the session's user; without either, the entry is logged as
  // `system`.
  log.push({ at: nowISO(), user: OWNER?.username ?? CURU?.username ?? 'system', act, what });
  // New entries go to the end, so the surplus at the front is the oldest: with 2001 entries, one
  // is cut.
  if (log.length > LOG_LONGEST) log.splice(0, log.length - LOG_LONGEST);
}

export const tenantRec = (id: string): TenantRecord | undefined => PLAT?.tenants && byId(PLAT.tenants, id);

/**
 * An empty array counts as present and stays empty; the preset is called only for a value that is
 * no array.
 */
export const orDefault = <T>(list: T[] | undefined, preset: () => T[]): T[] => (Array.isArray(list) ? list : preset());

/**
 * Works for an id without a stored record too: the spread of null adds nothing, and the result has
 * the id, no users and the preset roles and rules. Nothing is written here.
 */
export function tenantStore(id: string): TenantStore {
  const store = lsGet(TKEY(id)) as TenantStore | null;
  return {
    ...store,
    id,
    users: orDefault(store?.users, () => []),
    roles: orDefault(store?.roles, defaultRoles),
    approvalRules: orDefault(store?.approvalRules, defaultRules),
  };
}

export const saveTenantStore = (store: TenantStore): void => lsSet(TKEY(store.id), store);

/** The next subscriber code. Increments the counter in the platform store; the caller saves. */
export function nextPlatCode(seq = (PLAT as PlatformStore).seq): string {
  // A missing counter starts at 0, so the first code is SUB-0001. Padding never shortens: 10000
  // gives SUB-10000.
  seq['t'] = (seq['t'] ?? 0) + 1;
  return `SUB-${String(seq['t']).padStart(4, '0')}`;
}

/**
 * Opens no company: S and CO_ID keep their values until openCompany runs.
 */
export function openTenant(id: string): void {
  setTREC(tenantRec(id) ?? null);
  setTEN(tenantStore(id));
}

/** Upgrades a document that is opened, created or restored. */
export const ensureSecurity = operation('ensureSecurity', (d: CompanyData): CompanyData => {
  ensureTaxes(d);
  d.roles = orDefault(d.roles, defaultRoles);
  d.users = orDefault(d.users, () => []);
  d.approvalRules = orDefault(d.approvalRules, defaultRules);
  d.itemCats = orDefault(d.itemCats, defaultItemCats);
  ensureCollections(d);
  for (const item of d.items) if (!item.cat) keep(item).cat = 'GEN';
  d.settings.allowAdminSelf ??= false;
  // The flag is stored with the settings, so rights that are later taken from the role aren't
  // given back when the same document is opened again.
  if (!d.settings.permVEdit) {
    const cfo = d.roles.find((role) => role.id === 'cfo');
    for (const right of ['sales.edit', 'purch.edit'] as const) if (cfo && !cfo.perms.includes(right)) cfo.perms.push(right);
    d.settings.permVEdit = 1;
  }
  ensureAllEmpAccounts(d);
  return d;
});

declare module '../ledger/records.ts' {
  interface CompanySettings {
    /** Administrators may approve their own requests. */
    allowAdminSelf?: boolean;
    /** The finance manager's role has been given the right to edit posted vouchers. */
    permVEdit?: 1;
  }
}

/** Opens the document and attaches the subscriber's users, roles and rules: the lists themselves, not copies. */
export function attach(d: CompanyData): void {
  // Relies on openTenant having filled TEN.
  const store = TEN as TenantStore;
  setS(Object.assign(d, { users: store.users, roles: store.roles, approvalRules: store.approvalRules }));
  openSound(() => ensureSecurity(S));
  // The upgrade may have put another array into the document. Writing the lists back keeps store
  // and document on the same arrays, so that a change to one shows in the other.
  Object.assign(store, { users: d.users, roles: d.roles, approvalRules: d.approvalRules });
}

export function openCompany(id: string): void {
  const companies = TREC?.companies ?? [];
  // An id that isn't in the list opens the subscriber's first company.
  const company = companies.find((company) => company.id === id) ?? companies[0];
  if (!company) fail('لا توجد شركات لهذا المشترك', 'This subscriber has no companies');
  // CO_ID follows only after the books are attached. If they can't be read, S and CO_ID both still
  // belong to what was open before.
  attach(EDITION.storage.books(company));
  setCO_ID(company.id);
  UI.fresh = true;
}

/** The companies of the open subscriber that the user may open. */
export const userCompanies = (user: User): TenantCompany[] =>
  (TREC?.companies ?? []).filter((company) => !user.companies?.length || user.companies.includes(company.id));

/** The document as it is stored: without the lists of the subscriber. */
export function storedForm(d: CompanyData): Omit<CompanyData, 'users' | 'roles' | 'approvalRules'> {
  // The rest pattern makes a shallow copy, so the open document keeps its lists.
  const { users: _users, roles: _roles, approvalRules: _rules, ...stored } = d;
  return stored;
}

/** Saves company, subscriber and platform after every change. Never throws; returns whether all were written. */
export function save(): boolean {
  // Without an open company, only the platform store is written.
  if (TEN && CO_ID && S) {
    lsSet(CKEY(CO_ID), withDamaged(storedForm(S)));
    // A list may have been replaced on S, so TEN takes over what S holds before it is saved.
    TEN.users = S.users ?? TEN.users;
    TEN.roles = S.roles ?? TEN.roles;
    TEN.approvalRules = S.approvalRules ?? TEN.approvalRules;
    saveTenantStore(TEN);
    const company = TREC?.companies.find((company) => company.id === CO_ID);
    const { ar, en } = S.settings.company;
    // A name emptied in the settings doesn't erase the one in the subscriber's record. This runs
    // before savePlat, which writes that record.
    if (company) Object.assign(company, { ar: ar || company.ar, en: en || company.en });
  }
  savePlat();
  return EDITION.storage.allWritten();
}

/**
 * What the page remembers of a session: the kind in `k` and ids, from which the records have to be
 * looked up again. `sup` is there only in support mode.
 */
type SessionPointer =
  | { k: 'user'; t: string; u: string; c: string; sup?: string }
  | { k: 'owner'; id: string }
  | { k: 'staff'; id: string }
  | { k: 'emp'; t?: string; u?: string };

export function readPointer(): SessionPointer | null {
  try {
    // The text 'null' lets a missing entry take the same path as a stored one.
    return JSON.parse(sessionStorage.getItem(SKEY2) ?? 'null');
  } catch {
    return null;
  }
}

/**
 * Errors of the storage are swallowed: the session then goes on without a pointer.
 */
export function writePointer(pointer: SessionPointer | null): void {
  try {
    if (pointer) sessionStorage.setItem(SKEY2, JSON.stringify(pointer));
    else sessionStorage.removeItem(SKEY2);
  } catch {}
}

/** Signs a user in on this page; null ends the session. The caller closes the books. */
export function setSession(user: User | null): void {
  // TREC, CO_ID and SUPPORT must be set before, since the wrapping and the pointer read them.
  setCURU(user && svcWrap(user));
  if (user) {
    writePointer({ k: 'user', t: TREC?.id ?? '', u: user.id, c: CO_ID, ...(SUPPORT && { sup: SUPPORT }) });
    return;
  }
  setOWNER(null);
  setSTAFF(null);
  setSUPPORT('');
  writePointer(null);
}

/**
 * Saves nothing: unsaved changes have to be written before, as the way back from support mode
 * does.
 */
export function closeBooks(): void {
  setTREC(null);
  setTEN(null);
  setCO_ID('');
  setS(null);
}

/**
 * Leaves STAFF and SUPPORT alone; toConsole clears them through setSession(null) beforehand.
 */
export function setOwnerSession(owner: PlatformOwner): void {
  setOWNER(owner);
  setCURU(null);
  closeBooks();
  writePointer({ k: 'owner', id: owner.id });
}

/**
 * setSession(null) has to come first, because it clears STAFF and the pointer, which are both set
 * below.
 */
export function setStaffSession(accountant: PlatformOwner): void {
  setSession(null);
  closeBooks();
  setSTAFF(accountant);
  writePointer({ k: 'staff', id: accountant.id });
}
