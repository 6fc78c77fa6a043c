import type { PlatformOwner, User } from '../kernel/state.ts';
import type { ChatStats } from '../widget/chat.rules.ts';
import type { BackupInfo, JobApplication, LoggedError, Notice, SessionKind, VisitStats, WebsiteRequest } from './contract.ts';
import type { CompanySync } from './merging/company-sync.rules.ts';

/** The page's copy of the server's stores, and the state of their uploads. Cleared at sign-out. */
interface CloudState {
  /** The current value of each store, by its storage key. */
  cache: Map<string, unknown>;
  /** The server's version of each store. Missing when the server doesn't have the store yet. */
  ver: Map<string, number>;
  /** The last upload of the platform store and of each subscriber's store, as text, to find out whether they have changed. */
  sent: Map<string, string>;
  /** The companies that the page has opened or changed. */
  open: Map<string, CompanySync>;
  /** Stores with changes that wait for their upload, in the order in which they were first changed. */
  dirty: Set<string>;
  /** Stores whose upload failed, until one succeeds. */
  failed: Set<string>;
  /** The store that is being uploaded. */
  going: string | null;
  /** Whether an upload pass is running. */
  busy: boolean;
  timer: ReturnType<typeof setTimeout> | undefined;
  /** The kind of account that is signed in; null when nobody is. */
  kind: SessionKind | null;
  me: PlatformOwner | User | null;
  /** Whether the server could not be reached at the last request. */
  offline: boolean;
  /** The reason why the last upload failed. */
  err: string | null;
  /** Whether the server has an operator's account. */
  hasOwner: boolean;
  /** Whether the public sign-up is on. */
  signUp: boolean;
  /** Attachments of this session. */
  files: Map<string, Blob>;
  /** Number of files that are being uploaded. */
  uploads: number;
  /** Changes are uploaded record by record. */
  patchMode: boolean;
  /** Lists loaded by the tabs of the operator's console; null until then. */
  leads: WebsiteRequest[] | null;
  jobs: JobApplication[] | null;
  errs: LoggedError[] | null;
  visits: VisitStats | null;
  chat: ChatStats | null;
  backups: BackupInfo[] | null;
  /** What the console says above its tabs. */
  notices: Notice[] | null;
}

const empty = () => ({
  cache: new Map(),
  ver: new Map(),
  sent: new Map(),
  open: new Map(),
  dirty: new Set<string>(),
  failed: new Set<string>(),
  files: new Map(),
  going: null,
  kind: null,
  me: null,
  err: null,
  leads: null,
  jobs: null,
  errs: null,
  visits: null,
  chat: null,
  backups: null,
  notices: null,
});

export const CLOUD: CloudState = {
  ...empty(),
  busy: false,
  uploads: 0,
  timer: undefined,
  offline: false,
  hasOwner: true,
  signUp: false,
  patchMode: false,
};

/** The server's session has ended while the page still has its own. */
export let SESSION_LOST = false;
export const setSessionLost = (lost: boolean): void => {
  SESSION_LOST = lost;
};

/** Clears all data of the session. */
export function clearCloud(): void {
  Object.assign(CLOUD, empty());
  SESSION_LOST = false;
}

/** Whether there are changes that haven't reached the server: in any store, or in the given one. */
export const unsaved = (key?: string): boolean =>
  key === undefined
    ? !!CLOUD.going || CLOUD.dirty.size + CLOUD.failed.size > 0
    : CLOUD.going === key || CLOUD.dirty.has(key) || CLOUD.failed.has(key);

/** Whether leaving the page would lose work: unsaved changes, or a file that is still being uploaded. */
export const hasUnsent = (): boolean => unsaved() || CLOUD.uploads > 0;
