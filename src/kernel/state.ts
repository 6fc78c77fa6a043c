import type { Html } from './html.ts';

/**
 * The page-wide state: live bindings, changed only through their setters. The records are declared
 * here by name; their fields stand with the module that they belong to, which adds them by
 * declaration merging (`declare module './state.ts' { interface CompanyData { … } }`).
 *
 * `S` is replaced, not changed, whenever another copy of the books arrives: keep no reference to it
 * or to its records across an `await`, find the record again by its id.
 */

/** One company's books, one self-contained document. */
export interface CompanyData {
  v: 2;
}

/** The members of a company document by name, for code that serves every list alike. */
export const membersOf = (d: CompanyData): Record<string, unknown> => d as unknown as Record<string, unknown>;

/** The records of a list by its name; empty when the document doesn't have the list. */
export function listOf<T = Record<string, unknown>>(d: CompanyData, name: string): T[] {
  const list = membersOf(d)[name];
  return Array.isArray(list) ? list : [];
}

/** How this browser shows the application. */
export interface ViewerPrefs {
  lang: 'ar' | 'en';
  theme: 'auto' | 'light' | 'dark';
  view: 'auto' | 'mobile' | 'desktop';
  rail?: boolean;
}

/** The screen state: lives as long as the page, never stored. */
export interface UiState {
  route: string;
}

/** A user of a subscriber's companies. */
export interface User {
  id: string;
  username: string;
  ar: string;
  en: string;
}

/** One of the operator's people. */
export interface PlatformOwner {
  id: string;
  username: string;
}

/** The operator's data: all subscribers. */
export interface PlatformStore {
  v: number;
}

/** One subscriber with its companies. */
export interface TenantRecord {
  id: string;
}

/** The data that a subscriber's companies share: users, roles, approval rules. */
export interface TenantStore {
  id: string;
}

/** The document in the editor that was opened last. */
export interface EditedDocument {
  kind: string;
  /** The id of the edited record; missing for a new one. */
  editId?: string | null;
}

export let S = undefined as unknown as CompanyData;
export let P: ViewerPrefs = { lang: 'ar', theme: 'auto', view: 'auto' };
export const UI = { route: 'dash' } as UiState;
export let CURU: User | null = null;
export let OWNER: PlatformOwner | null = null;
/** The operator's accountant who is signed in, also while inside a client's books. */
export let STAFF: PlatformOwner | null = null;
/** The id of the operator or accountant who works inside a subscriber's companies; empty otherwise. */
export let SUPPORT = '';
export let PLAT: PlatformStore | null = null;
export let TREC: TenantRecord | null = null;
export let TEN: TenantStore | null = null;
export let CO_ID = '';
export let DOC: EditedDocument | null = null;
/** A message that `guard` shows in place of the success text, such as that of the approval gate, and a button within it. */
export const GATE: { msg: string; button?: Html | undefined } = { msg: '' };

/** Opens a company document; without one, none is open. */
export const setS = (company: CompanyData | null): void => {
  S = company as CompanyData;
};
export const setP = (prefs: ViewerPrefs): void => {
  P = prefs;
};
export const setCURU = (user: User | null): void => {
  CURU = user;
};
export const setOWNER = (owner: PlatformOwner | null): void => {
  OWNER = owner;
};
export const setSTAFF = (accountant: PlatformOwner | null): void => {
  STAFF = accountant;
};
export const setSUPPORT = (personId: string): void => {
  SUPPORT = personId;
};
export const setPLAT = (store: PlatformStore | null): void => {
  PLAT = store;
};
export const setTREC = (record: TenantRecord | null): void => {
  TREC = record;
};
export const setTEN = (store: TenantStore | null): void => {
  TEN = store;
};
export const setCO_ID = (id: string): void => {
  CO_ID = id;
};
export const setDOC = (edited: EditedDocument | null): void => {
  DOC = edited;
};
