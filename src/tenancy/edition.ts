import type { CompanyData, TenantRecord, User } from '../kernel/state.ts';
import type { Credentials, TenantCompany } from './records.ts';

/**
 * The application comes in two editions: `src/local` keeps everything in this browser, `src/cloud` works with
 * the server. They are two implementations of this interface; `src/app/start.ts` puts one of them in place
 * before anything else runs, and the rest of the code doesn't know which.
 */
export interface Edition {
  /** Whether there is a server, for texts and buttons that make sense only with one. */
  readonly server: boolean;
  readonly storage: Storage;
  readonly accounts: Accounts;
  readonly subscribers: Subscribers;
  readonly files: Files;
  /** Opens the first screen. */
  start(): unknown;
  /** Whether the page can be reloaded: all its work is stored, and the server answers. */
  canReload(): Promise<boolean>;
}

/** The stores by key: the platform's, one for each subscriber and one for each company. All but `fetch` and `stored` are synchronous and never raise. */
interface Storage {
  /** A copy of the store; null when there is none or it can't be read. */
  get(key: string): unknown;
  /** The store itself, not a copy, as books are large. Callers must not change it. */
  look(key: string): unknown;
  /** Stores the value as it is now. */
  set(key: string, value: unknown): void;
  drop(key: string): void;
  /** The books of a company, to open them; refuses when it has none. */
  books(company: TenantCompany): CompanyData;
  /** Brings the present books of a company to this page, for `books`. */
  fetch(companyId: string): Promise<void>;
  /** Whether every store could be written, as far as the page knows at once. */
  allWritten(): boolean;
  /** Waits until what was saved is where it is kept, and tells whether it got there. */
  stored(): Promise<boolean>;
}

export interface NewAccount {
  name: string;
  username: string;
  email: string;
  password: string;
}

/** What the form of a user says. */
export type UserFields = Pick<User, 'ar' | 'en' | 'username' | 'email' | 'role'> & { active: boolean; companies?: string[] };

/** A recovery code in the clear, and what its account stores of it. */
interface NewCode {
  code: string;
  fields: Credentials;
}

/** The accounts. Operations that give a password answer with what the user's record stores of it. */
interface Accounts {
  signIn(login: string, password: string): Promise<void>;
  signOut(): unknown;
  /** The first run: makes the operator's account, shows its recovery code and leads on into the console. */
  createOwner(owner: NewAccount): Promise<void>;
  /**
   * Makes the account of a new user, with its recovery code in the clear, once. With a server, only the user gets the code,
   * with the first own password. The caller adds the user to the list.
   */
  createUser(fields: UserFields, password: string): Promise<{ user: User; code?: string }>;
  /** Gives another user a password. */
  resetPassword(user: User, password: string): Promise<Partial<User>>;
  /** Replaces the password and the recovery code of the signed-in user; `choose` reads the new password and refuses a bad one. */
  changePassword(current: string, choose: () => string): Promise<NewCode>;
  /** Gives the signed-in user a new recovery code; the code before no longer counts. */
  newRecoveryCode(password: string): Promise<NewCode>;
  /** Gives the signed-in user an e-mail address and a new recovery code. `code` was mailed to the address. */
  secure(email: string, password: string, code?: string): Promise<NewCode>;
  /** Draws the card for a forgotten password. */
  renderForgot(): void;
}

/** The operator's customers. */
interface Subscribers {
  /** Stores a new subscriber with its first books and its administrator. The recovery code is as in `createUser`. */
  add(record: TenantRecord, admin: NewAccount, books: CompanyData): Promise<string | undefined>;
  remove(record: TenantRecord): Promise<void>;
  /** Stores the operator's own books, as those of an internal subscriber without a password. */
  addBooks(record: TenantRecord, books: CompanyData): Promise<void>;
  /**
   * Changes the platform store, all of it or nothing, and waits until the change is stored. When another operator has
   * changed the store meanwhile, `work` runs again on the newer one.
   */
  change<T>(work: () => T): Promise<T>;
  /** Brings all of a subscriber's stores to this page. */
  fetch(id: string): Promise<void>;
  /** Brings only the subscriber's users and roles. */
  fetchUsers(id: string): Promise<void>;
  /** The number of users who can sign in. */
  activeUsers(record: TenantRecord): number;
}

/** The contents of attachments, by the id of their record. */
interface Files {
  /** Stores the content, or fails. */
  put(id: string, file: Blob): Promise<void>;
  /** The content. Fails with the reason when it is missing or can't be read. */
  get(id: string): Promise<Blob>;
  /** Removes the content; a failure is ignored. */
  remove(id: string): Promise<void>;
}

export let EDITION = undefined as unknown as Edition;
export const setEdition = (edition: Edition): void => {
  EDITION = edition;
};
