import type { CompanyData, PlatformOwner, PlatformStore, TenantRecord, TenantStore, User } from '../kernel/state.ts';
import type {} from '../tenancy/records.ts';
import type { ApprovalRule, Role } from '../tenancy/roles.rules.ts';
import type { ChatReply, ChatRequest, ChatStats, SupportTicket } from '../widget/chat.rules.ts';
import type { Renumbering } from './merging/numbers.rules.ts';
import type { CompanyNews, CompanyPatch } from './merging/patch.rules.ts';

/**
 * The types of all requests and replies between page and server.
 *
 * Every request has the header `X-Tarqel: 1`, and `X-Tarqel-Account` with the id of the account that is signed in on the
 * page: the session is a cookie, which all tabs of a browser share. The phone app sends
 * `X-Tarqel-Mobile: 1`, gets its token as `mobileToken` in the reply and sends it as `Authorization: Bearer`.
 */

/**
 * The body of every reply outside 200 to 299, and of failures that took so long that the status was already sent. A 401
 * means only that there is no session, or that a two-step ticket is dead.
 */
export interface Failure {
  error: { ar: string; en: string; code?: string };
  code?: FailureCode;
  /** For a refused upload: the server's document and its version. */
  latest?: unknown;
  version?: number;
  /** In place of `latest`, when the upload asked for it. */
  news?: CompanyNews;
  /** The refused records of a company upload. The others are accepted when they are sent without these. */
  refused?: RefusedRecord[];
}

export interface RefusedRecord {
  /** The name of the list, or of a member that isn't a list. */
  c: string;
  /** The key of the record; empty for a member that isn't a list. */
  id: string;
  /** Why it was refused. */
  ar: string;
  en: string;
}

export type FailureCode =
  /** Another user has changed the same in the meantime. */
  | 'conflict'
  /** The books were replaced by new or restored ones, so changes to the old ones are refused. */
  | 'replaced'
  /** The account must first replace a temporary password, or switch on two-step verification. */
  | 'password_required'
  | 'mfa_required'
  /** The change takes the user's password, and nothing else is wrong with it. */
  | 'no_password'
  /** The change takes the code that has just been mailed. */
  | 'mail_code'
  /** The session has ended because the account was deactivated. */
  | 'inactive'
  /** AI is not switched on. */
  | 'ai_off'
  /** Another system has sent the same invoice before. */
  | 'duplicate'
  | 'notFound'
  /** The server can't reach its database. What the page has to save is sent again later. */
  | 'away'
  | 'internal';

/** Stands for a company document that the page hasn't loaded yet. */
export interface Stub {
  _stub: true;
}

/** The kind of account: an operator, a company's user, an employee at the portal, or one of the operator's accountants. */
export type SessionKind = 'owner' | 'user' | 'emp' | 'staff';

/** What an account has to do before it can work: replace a temporary password, or switch on two-step verification. */
export type Gate = 'password' | 'mfa';

declare module '../kernel/state.ts' {
  interface TenantRecord {
    /** The number of users who can sign in. The server counts them for operators. */
    users?: number;
  }
}

export interface BootstrapReply {
  /** "cloudflare": changes are uploaded record by record. */
  edition: 'cloudflare';
  kind: SessionKind;
  /** Accounts never carry hashes; `recHash` is "1" when there is a recovery code. */
  me: PlatformOwner | User;
  /** Set while there is something to do first. Such a reply has no data. */
  gate?: Gate;
  /** Users of a company only get their own subscriber, accountants their clients. */
  plat: PlatformStore;
  platVersion: number;
  /** The operator's people get users and books of a subscriber only when they open it. */
  stores: Record<string, TenantStore>;
  storeVer: Record<string, number>;
  companies: Record<string, CompanyData | Stub>;
  companyVer: Record<string, number>;
}

export interface MfaStatus {
  enabled: boolean;
  required: boolean;
  /** Set when it is required, with the reason: all platform accounts need it, or the company's administrator demands it. */
  why?: 'platform' | 'company';
  policy?: { can: boolean; on: boolean };
}

/**
 * What ended with the reset of a password, because the link in the mail has shown for the first time that the address is the
 * user's: somebody else may have signed up with it.
 */
export interface EndedAccess {
  twoStep: boolean;
  /** The number of API keys and webhooks. */
  keys: number;
  /** Others who can sign in to the same subscriber. */
  users: number;
}

/** The part of a user that the page may change. */
export type UserFields = Pick<User, 'id' | 'ar' | 'en' | 'email' | 'role' | 'active' | 'companies' | 'lastCo'>;

export interface StoreUpload {
  roles: Role[];
  approvalRules: ApprovalRule[];
  users: UserFields[];
  /** The version on which the changes are based, so that they can be merged with newer ones. */
  version?: number;
}

interface UploadHead {
  /** The version on which the changes are based; 0 for a new company. */
  version: number;
  /** The subscriber; needed for a new company. */
  tenant?: string;
  /**
   * The id of the upload. The page repeats an upload with the same id when it got no answer. If the server has already
   * stored it, it only repeats its answer.
   */
  upload?: string;
  /** The origin (`created`) of the changed document. */
  books?: string;
  /** The page accepts `news` instead of the whole document in the answer. */
  news?: true;
}

/** `expectHash` is the hash of the page's document, if the version that the upload makes `isCompared`. */
export type CompanyUpload = UploadHead & ({ data: CompanyData } | { patch: CompanyPatch; expectHash: string });

export interface CompanyReply {
  version: number;
  /** The whole document, if it differs from the one that the page expects. */
  data?: CompanyData;
  /** In place of `data`: the changes since the version in the request, see `applyNews`. */
  news?: CompanyNews;
  /** Numbers and codes that the server has changed because they were taken. */
  renum?: Renumbering[];
}

export interface NewTenant {
  tenant: TenantRecord;
  admin: { name: string; username: string; email: string; password: string };
  company: CompanyData;
  roles: Role[];
  approvalRules: ApprovalRule[];
  seq: Record<string, number>;
}

/** The operator's own books. They have no administrator with a password, as the operator's account administers them. */
export interface OwnBooks extends Omit<NewTenant, 'admin' | 'seq'> {
  admin: { linkOwner: true };
  billing: { books: { tid: string; cid: string } };
}

export interface PlatformUpload {
  /** Its lists hold at least the records that have changed. */
  data: PlatformStore;
  /** The version on which the changes are based. */
  version: number;
  /** After a conflict, the answer needs only the invoices and receipts that have changed since that version. */
  partial?: true;
}

/** The platform store after a change by the server. It replaces the page's copy. */
export interface PlatformReply {
  platVersion: number;
  plat: PlatformStore;
}

export interface LoggedError {
  id: string;
  at: string;
  /** "client" for an error of a browser. */
  src: 'client' | 'server';
  msg: string;
  path: string;
  who: string;
  n: number;
  stack: string;
}

/** Additional fields of every form on the website, to recognise bots. */
interface VisitorForm {
  name?: string;
  email?: string;
  phone?: string;
  city?: string;
  message?: string;
  /** A hidden field, which only bots fill in. */
  website?: string;
  /** Milliseconds between opening the page and sending the form. */
  t: number;
  lang: 'ar' | 'en';
}

interface LeadForm extends VisitorForm {
  company?: string;
  size?: string;
  role?: string;
  country?: string;
  kind?: string;
  slot?: string;
  clients?: string;
  interest?: string;
}

interface ApplicantForm extends VisitorForm {
  area?: string;
  exp?: string;
  link?: string;
  /** The file is Base64. */
  cv?: { name: string; type: string; data: string };
}

/** A request from the website, or a trial sign-up. */
export interface WebsiteRequest {
  id: string;
  created: string;
  company: string;
  /** Number of staff. */
  size?: string;
  city?: string;
  /** Two letters; XX for a country without a profile. */
  country?: string;
  name: string;
  /** The job title. */
  role?: string;
  email: string;
  phone: string;
  /** Missing for a trial sign-up. */
  kind?: string;
  /** The booked time of a demo. */
  slot?: string;
  /** Number of a partner's clients. */
  clients?: string;
  interest?: string;
  message?: string;
  status: string;
  notes: string;
}

export interface JobApplication {
  id: string;
  created: string;
  name: string;
  city?: string;
  area?: string;
  /** Years of experience. */
  exp?: string;
  email: string;
  phone: string;
  /** A web address of the applicant. */
  link?: string;
  message?: string;
  cvName?: string;
  status: string;
  notes: string;
}

interface Ranked {
  k: string;
  n: number;
}

export interface VisitStats {
  days: number;
  from: string;
  visitors: number;
  views: number;
  logins: number;
  daily: { day: string; visitors: number; views: number; logins: number }[];
  countries: Ranked[];
  cities: Ranked[];
  pages: Ranked[];
  refs: Ranked[];
  devs: Ranked[];
  loginCountries: Ranked[];
  loginCities: Ranked[];
}

export interface Notice {
  ar: string;
  en: string;
}

export interface BackupInfo {
  name: string;
  at: string;
  companies: number;
  size: number;
  why: 'manual' | 'auto';
  /** The off-site store has it as well. */
  offsite?: true;
}

export interface BackupRunResult {
  companies: number;
  /** The copy in the off-site store, when there is one. */
  offsite?: { ok: boolean; error?: string };
  /** Attachments in the off-site store, and those left for the next run. */
  files?: { total?: number; pending?: number; error?: string };
}

export interface RestoreResult {
  companies: number;
  /** The ids of companies whose books could not be restored. */
  failed: string[];
}

type Nothing = Record<string, never>;
type Signed = { boot: BootstrapReply; mobileToken?: string };

/** All endpoints with the types of their JSON bodies and replies. */
export interface Endpoints {
  'GET /api/bootstrap': { reply: BootstrapReply };
  /** `signUp`: whether the public sign-up is on. */
  'GET /api/setup/status': { reply: { hasOwner: boolean; signUp: boolean } };
  'POST /api/setup/owner': {
    body: { name: string; username: string; email: string; password: string };
    reply: Signed & { recoveryCode: string };
  };
  'POST /api/auth/login': { body: { login: string; password: string }; reply: Signed | { mfa: true; ticket: string } };
  'POST /api/auth/mfa': { body: { ticket: string; code: string }; reply: Signed };
  'POST /api/auth/logout': { body: Nothing; reply: Nothing };
  'POST /api/auth/forgot': { body: { login: string }; reply: Nothing };
  /** `code` is the new recovery code; employees have none. */
  'POST /api/auth/reset': {
    body: { token: string; password: string };
    reply: { username: string; code?: string | undefined; ended?: EndedAccess | undefined };
  };
  'POST /api/auth/recover': {
    body: { login: string; code: string; password: string };
    reply: { code: string; username: string };
  };
  /** `code` is the new recovery code; employees have none. */
  'POST /api/auth/password': { body: { current: string; next: string }; reply: { code?: string | undefined } };
  'POST /api/auth/recovery-code': { body: { password: string }; reply: { code: string } };
  /** With two-step verification, refused with `mail_code` until the request has the `code` that is mailed to the address. */
  'POST /api/auth/security': { body: { email: string; password: string; code?: string }; reply: { code: string } };
  'GET /api/auth/mfa': { reply: MfaStatus };
  /** `mailed` is the address to which a code was sent that switching on takes as well; `email` replaces a wrong one. */
  'POST /api/auth/mfa/setup': {
    body: { password: string; email?: string };
    reply: { uri: string; secret: string; mailed?: string };
  };
  'POST /api/auth/mfa/enable': { body: { code: string; mailed?: string }; reply: Nothing };
  'POST /api/auth/mfa/disable': { body: { password: string }; reply: Nothing };
  'POST /api/tenant/mfa-policy': { body: { on: boolean }; reply: Nothing };
  'POST /api/users': {
    body: Pick<UserFields, 'ar' | 'en' | 'email' | 'role' | 'companies'> & {
      active: boolean;
      username: string;
      password: string;
      tenant: string;
    };
    reply: { user: User; store: TenantStore; storeVersion: number };
  };
  'POST /api/users/:id/password': { body: { password: string }; reply: Nothing };
  'POST /api/users/:id/mfa-reset': { body: Nothing; reply: Nothing };
  'GET /api/versions': { reply: { plat: number; stores: Record<string, number>; companies: Record<string, number> } };
  /** With `?since=` and a version, an operator gets only the invoices and receipts that have changed since then. */
  'GET /api/platform': { reply: { data: PlatformStore; version: number } };
  'PUT /api/platform': { body: PlatformUpload; reply: { version: number } };
  'GET /api/tenants/:id/store': { reply: { store: TenantStore; version: number } };
  'PUT /api/tenants/:id/store': { body: StoreUpload; reply: { store: TenantStore; version: number } };
  /** With `?since=` and a version, the reply has `news` since then in place of `data`, if the server still has them. */
  'GET /api/companies/:id': { reply: CompanyReply };
  'PUT /api/companies/:id': { body: CompanyUpload; reply: CompanyReply };
  'POST /api/owner/tenants': {
    body: NewTenant | OwnBooks;
    /** `plat` has the subscriber's record. Its number may differ from the sent one if that was taken. */
    reply: PlatformReply & { store: TenantStore; storeVersion: number; companyVersion: number };
  };
  'DELETE /api/owner/tenants/:id': { reply: PlatformReply };
  'GET /api/owner/tenants/:id/full': {
    reply: {
      store: TenantStore;
      storeVersion: number;
      companies: Record<string, CompanyData | Stub>;
      companyVer: Record<string, number>;
    };
  };
  /** The same for an accountant of the operator, limited to the accountant's clients. */
  'GET /api/bk/tenants/:id/full': { reply: Endpoints['GET /api/owner/tenants/:id/full']['reply'] };
  /** The body is the file itself; `?company=` names its company, the header `X-File-Name` its name, URL-encoded. */
  'PUT /api/files/:id': { reply: Nothing };
  /** Answers with the file. */
  'GET /api/files/:id': { reply: never };
  'DELETE /api/files/:id': { reply: Nothing };
  /** With `?company=` and the id of the company: whether its users can use AI. */
  'GET /api/ai/status': { reply: { on: boolean } };
  /** Needs no session. */
  'POST /api/client-error': { body: { msg: string; stack: string; url: string; ver: string }; reply: Nothing };
  'GET /api/owner/errors': { reply: LoggedError[] };
  /** From the forms of the website and the assistant; `kind` is "demo", "partner" or missing. */
  'POST /api/lead': { body: LeadForm; reply: Nothing };
  /** The booked times of demos, such as 2026-11-22T13:00 in Riyadh. */
  'GET /api/demo/taken': { reply: { taken: string[] } };
  'POST /api/careers': { body: ApplicantForm; reply: Nothing };
  /** The WhatsApp number and the mail address of the support team, and whether an AI model answers, if there are any. */
  'GET /api/public/config': { reply: { whatsapp?: string; support?: string; ai?: boolean } };
  /** The assistant's next turn. */
  'POST /api/support/chat': { body: ChatRequest; reply: ChatReply };
  /** Unknown kinds are ignored. */
  'POST /api/support/event': { body: { kind: string; sess?: string; page?: string }; reply: Nothing };
  'POST /api/support/ticket': { body: SupportTicket; reply: Nothing };
  /** With `?days=`: 7, 30 or 90. */
  'GET /api/owner/chat': { reply: ChatStats };
  /** Answers with a backup: a compressed JSON document with `format`, `exportedAt`, `tables` and `companies`. */
  'GET /api/owner/export': { reply: never };
  /** With `?confirm=RESTORE`. The body is the file of a backup, compressed or not. */
  'POST /api/owner/import': { reply: RestoreResult };
  /** What operators have to know about the service, such as a backup that is overdue. */
  'GET /api/owner/notices': { reply: Notice[] };
  'GET /api/owner/backups': { reply: BackupInfo[] };
  'POST /api/owner/backups/run': { body: Nothing; reply: BackupRunResult };
  /** Answers with the file of that name. */
  'GET /api/owner/backups/:id': { reply: never };
  /** Restores the backup of that name. */
  'POST /api/owner/backups/:id': { body: { confirm: 'RESTORE' }; reply: RestoreResult };
  /** With `?days=`: 7, 30, 90 or 365. */
  'GET /api/owner/visits': { reply: VisitStats };
  /** `mail`: whether the report was sent. */
  'POST /api/owner/visits/report': { body: Nothing; reply: { mail: boolean } };
  'GET /api/owner/leads': { reply: WebsiteRequest[] };
  'PUT /api/owner/leads/:id': { body: { status: string; notes: string }; reply: Nothing };
  'GET /api/owner/jobs': { reply: JobApplication[] };
  'PUT /api/owner/jobs/:id': { body: { status: string; notes: string }; reply: Nothing };
  /** Answers with the file. */
  'GET /api/owner/jobs/:id/cv': { reply: never };
}

export type Body<E extends keyof Endpoints> = Endpoints[E] extends { body: infer B } ? B : never;
export type Reply<E extends keyof Endpoints> = Endpoints[E]['reply'];
