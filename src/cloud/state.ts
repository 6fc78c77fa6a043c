import type { CompanyData, PlatformOwner, User } from '../kernel/state.ts';
import type { SessionKind } from './contract.ts';
import type { CompanyPatch } from './patch.rules.ts';
import type { Pieces } from './pieces.rules.ts';

/** What the page has made of a company document, as it was last written down. */
export interface Copy {
  /** The cache's document that was written, */
  doc: CompanyData;
  texts: Pieces;
  /** its members, with lists of their own: those of the open books go on changing. */
  values: Map<string, unknown>;
  /** When the server's document was created: another one is another document. */
  origin: string | undefined;
}

/** A company document's upload as it was sent. While there is no answer the same goes out again: the server takes it once. */
export interface Upload {
  body: unknown;
  patch: CompanyPatch;
  /** The cache's document from which it was made. */
  doc: CompanyData;
}

/** What the page knows of the server's stores: one record, emptied when somebody signs out. */
interface CloudState {
  /** The value of every store of the session, by its storage key. */
  cache: Map<string, unknown>;
  /** The server's version of each; none when it has not got the store yet. */
  ver: Map<string, number>;
  /** What the server holds of the platform store and of a subscriber's, as the text of an upload. */
  sent: Map<string, string>;
  /** Company documents as the server sent them, until they are first compared with what the page has made of them. */
  base: Map<string, CompanyData>;
  /** What the page has made of them. */
  copies: Map<string, Copy>;
  /** Their uploads that wait for an answer. */
  uploads: Map<string, Upload>;
  /** Stores with changes that wait for their upload, in the order in which they were first changed. */
  dirty: Set<string>;
  /** Stores whose upload has failed. They stay here until they have gone up. */
  failed: Set<string>;
  /** Companies that a backup has replaced: they are uploaded whole. */
  forceReplace: Set<string>;
  /** The store whose upload is under way. */
  going: string | null;
  /** An upload pass is running. */
  busy: boolean;
  timer: ReturnType<typeof setTimeout> | undefined;
  /** Who is signed in; null: nobody. */
  kind: SessionKind | null;
  me: PlatformOwner | User | null;
  /** The last request found the server unreachable. */
  offline: boolean;
  /** Why the last upload failed. */
  err: string | null;
  /** What is open has changed while a dialog was in the way. */
  stale: boolean;
  /** The server has an operator's account. */
  hasOwner: boolean;
  /** Attachments of this session. */
  files: Map<string, Blob>;
  /** Changes are uploaded record by record. */
  patchMode: boolean;
}

const empty = () => ({
  cache: new Map(),
  ver: new Map(),
  sent: new Map(),
  base: new Map(),
  copies: new Map(),
  uploads: new Map(),
  dirty: new Set<string>(),
  failed: new Set<string>(),
  forceReplace: new Set<string>(),
  files: new Map(),
  going: null,
  kind: null,
  me: null,
  err: null,
  stale: false,
});

export const CLOUD: CloudState = {
  ...empty(),
  busy: false,
  timer: undefined,
  offline: false,
  hasOwner: true,
  patchMode: false,
};

/** The server's session has ended while the page still has its own. */
export let SESSION_LOST = false;
export const setSessionLost = (lost: boolean): void => {
  SESSION_LOST = lost;
};

/** Forgets everything that the session held. */
export function clearCloud(): void {
  Object.assign(CLOUD, empty());
  SESSION_LOST = false;
}

/** Whether something has not reached the server yet: anything, or what was changed in one store. */
export const unsaved = (key?: string): boolean =>
  key === undefined
    ? !!CLOUD.going || CLOUD.dirty.size + CLOUD.failed.size > 0
    : CLOUD.going === key || CLOUD.dirty.has(key) || CLOUD.failed.has(key);

type KeyKind = 'plat' | 'store' | 'company' | 'other';

/** The kind of store behind a storage key. */
export function keyKind(key: string): KeyKind {
  if (key === 'tarqel.platform.v1') return 'plat';
  return key.startsWith('tarqel.tenant.') ? 'store' : key.startsWith('tarqel.company.') ? 'company' : 'other';
}

/** The id in a storage key, which may have dots of its own. */
export const keyId = (key: string): string => key.split('.').slice(2).join('.');
