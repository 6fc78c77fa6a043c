import type { CompanyData, PlatformOwner, PlatformStore, TenantRecord, TenantStore, User } from '../kernel/state.ts';
import type {} from '../tenancy/records.ts';
import type { ApprovalRule, Role } from '../tenancy/roles.rules.ts';
import type { ChatReply, ChatRequest, ChatStats, SupportTicket } from '../widget/chat.rules.ts';
import type { Renumbering } from './merging/numbers.rules.ts';
import type { CompanyNews, CompanyPatch } from './merging/patch.rules.ts';

/**
 * What page and server say to each other, types only.
 *
 * Every call carries the header `X-Tarqel: 1`, and `X-Tarqel-Account` with the id of who is signed in on the
 * page: all tabs of a browser share the session, which is a cookie. The phone shell sends
 * `X-Tarqel-Mobile: 1`, gets its token as `mobileToken` in the reply and sends it as `Authorization: Bearer`.
 */

/** The body of every reply outside 200 to 299. A 401 means only that there is no session, or that a two-step ticket is dead. */
export interface Failure {
  error: { ar: string; en: string; code?: string };
  code?: FailureCode;
  /** With a refused upload: what the server holds, and its version. */
  latest?: unknown;
  version?: number;
  /** In place of `latest`, when the upload asked for it. */
  news?: CompanyNews;
  /** The records of a refused company upload that can't stand. The rest is taken when it is sent without them. */
  refused?: RefusedRecord[];
}

export interface RefusedRecord {
  /** The name of the list, or of a member that is no list. */
  c: string;
  /** The key of the record; empty for a member that is no list. */
  id: string;
  /** Why it was refused. */
  ar: string;
  en: string;
}

export type FailureCode =
  /** Another upload got there first. */
  | 'conflict'
  /** The books were begun anew or restored: work on the former ones is not taken. */
  | 'replaced'
  /** The account must switch on two-step verification before it works. */
  | 'mfa_required'
  /** There is no session any more, because the account has been switched off. */
  | 'inactive'
  /** AI is not switched on. */
  | 'ai_off'
  /** Another system has sent the same invoice before. */
  | 'duplicate'
  | 'notFound'
  | 'internal';

/** A company document that the session may know of but has not got. */
export interface Stub {
  _stub: true;
}

/** Who is signed in: the operator, a company's user, an employee at the portal, one of the operator's accountants. */
export type SessionKind = 'owner' | 'user' | 'emp' | 'staff';

export interface BootstrapReply {
  /** "cloudflare": changes are uploaded record by record. */
  edition: 'cloudflare';
  kind: SessionKind;
  /** Accounts never carry hashes; `recHash` is "1" when there is a recovery code. */
  me: PlatformOwner | User;
  /** A company user gets the own subscriber alone, an accountant the own clients. */
  plat: PlatformStore;
  platVersion: number;
  stores: Record<string, TenantStore>;
  storeVer: Record<string, number>;
  companies: Record<string, CompanyData | Stub>;
  companyVer: Record<string, number>;
  mfaGate: boolean;
}

export interface MfaStatus {
  enabled: boolean;
  required: boolean;
  /** Set when it is required: for every platform account, or by the company's administrator. */
  why?: 'platform' | 'company';
  policy?: { can: boolean; on: boolean };
}

/** The part of a user that the page may change. */
export type UserFields = Pick<User, 'id' | 'ar' | 'en' | 'email' | 'role'> & {
  active: boolean;
  companies: string[];
  lastCo: string;
};

export interface StoreUpload {
  roles: Role[];
  approvalRules: ApprovalRule[];
  users: UserFields[];
  /** The version that was changed: what others changed meanwhile stays. */
  version?: number;
}

interface UploadHead {
  /** The version that was changed; 0 for a new company. */
  version: number;
  /** The subscriber; needed for a new company. */
  tenant?: string;
  /**
   * Made by the page for one upload, and the same when it sends that upload again because no answer came.
   * The server then tells what became of it instead of taking it twice.
   */
  upload?: string;
  /** The origin (`created`) of the document that was changed. */
  books?: string;
  /** The page can take an answer as `news` instead of the whole document. */
  news?: true;
}

export type CompanyUpload = UploadHead & ({ data: CompanyData } | { patch: CompanyPatch; expectHash: string });

export interface CompanyReply {
  version: number;
  /** The whole document, when it is not what the page expects. */
  data?: CompanyData;
  /** In place of `data`: what the document has gained since the version that the upload named, see `applyNews`. */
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

/** The operator's own books: the operator's account administers them, and no password travels. */
export interface OwnBooks extends Omit<NewTenant, 'admin' | 'seq'> {
  admin: { linkOwner: true };
  billing: { books: { tid: string; cid: string } };
}

/** The platform store after the server has changed it: it takes the place of the page's copy. */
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

/** What a visitor of the website sends with every form. */
interface VisitorForm {
  name?: string;
  email?: string;
  phone?: string;
  city?: string;
  message?: string;
  /** A field that people don't see. */
  website?: string;
  /** Milliseconds between the start of the page and the submission. */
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

/** What somebody has sent from the website, or entered to try the system. */
export interface WebsiteRequest {
  id: string;
  created: string;
  company: string;
  /** Number of staff. */
  size?: string;
  city?: string;
  name: string;
  /** The job title. */
  role?: string;
  email: string;
  phone: string;
  /** A trial without it. */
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

type Nothing = Record<string, never>;
type Signed = { boot: BootstrapReply; mobileToken?: string };

/** Every endpoint: what is sent as JSON, if anything, and what comes back. */
export interface Endpoints {
  'GET /api/bootstrap': { reply: BootstrapReply };
  /** `signUp`: companies can sign themselves up. */
  'GET /api/setup/status': { reply: { hasOwner: boolean; signUp: boolean } };
  'POST /api/setup/owner': {
    body: { name: string; username: string; email: string; password: string };
    reply: Signed & { recoveryCode: string };
  };
  'POST /api/auth/login': { body: { login: string; password: string }; reply: Signed | { mfa: true; ticket: string } };
  'POST /api/auth/mfa': { body: { ticket: string; code: string }; reply: Signed };
  'POST /api/auth/logout': { body: Nothing; reply: Nothing };
  'POST /api/auth/forgot': { body: { login: string }; reply: Nothing };
  'POST /api/auth/reset': { body: { token: string; password: string }; reply: { username: string } };
  'POST /api/auth/recover': {
    body: { login: string; code: string; password: string };
    reply: { code: string; username: string };
  };
  'POST /api/auth/password': { body: { current: string; next: string }; reply: Nothing };
  'POST /api/auth/recovery-code': { body: Nothing; reply: { code: string } };
  'POST /api/auth/security': { body: { email: string }; reply: { code: string } };
  'GET /api/auth/mfa': { reply: MfaStatus };
  'POST /api/auth/mfa/setup': { body: Nothing; reply: { uri: string; secret: string } };
  'POST /api/auth/mfa/enable': { body: { code: string }; reply: Nothing };
  'POST /api/auth/mfa/disable': { body: { password: string }; reply: Nothing };
  'POST /api/tenant/mfa-policy': { body: { on: boolean }; reply: Nothing };
  'POST /api/users': {
    body: Omit<UserFields, 'id' | 'lastCo' | 'companies'> & {
      companies?: string[];
      username: string;
      password: string;
      tenant: string;
    };
    reply: { user: User; store: TenantStore; storeVersion: number; code: string };
  };
  'POST /api/users/:id/password': { body: { password: string }; reply: Nothing };
  'POST /api/users/:id/recovery-code': { body: Nothing; reply: { code: string } };
  'POST /api/users/:id/mfa-reset': { body: Nothing; reply: Nothing };
  'GET /api/versions': { reply: { plat: number; stores: Record<string, number>; companies: Record<string, number> } };
  'GET /api/platform': { reply: { data: PlatformStore; version: number } };
  'PUT /api/platform': { body: { data: PlatformStore; version: number }; reply: { version: number } };
  'GET /api/tenants/:id/store': { reply: { store: TenantStore; version: number } };
  'PUT /api/tenants/:id/store': { body: StoreUpload; reply: { store: TenantStore; version: number } };
  /** With `?since=` and a version: `news` since then in place of `data`, when the server still knows them. */
  'GET /api/companies/:id': { reply: CompanyReply };
  'PUT /api/companies/:id': { body: CompanyUpload; reply: CompanyReply };
  'POST /api/owner/tenants': {
    body: NewTenant | OwnBooks;
    /** The subscriber's record is in `plat`; its number is another one when the one sent was taken. */
    reply: PlatformReply & { store: TenantStore; storeVersion: number; companyVersion: number; recoveryCode?: string };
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
  /** The same for an accountant of the operator, who sees only the own clients. */
  'GET /api/bk/tenants/:id/full': { reply: Endpoints['GET /api/owner/tenants/:id/full']['reply'] };
  /** The body is the file itself; `?company=` names its company, the header `X-File-Name` its name, URL-encoded. */
  'PUT /api/files/:id': { reply: Nothing };
  /** Answers with the file. */
  'GET /api/files/:id': { reply: never };
  'DELETE /api/files/:id': { reply: Nothing };
  /** With `?company=` and the id of the company: whether its users can use AI. */
  'GET /api/ai/status': { reply: { on: boolean } };
  /** Sent by a page whatever its session, or without one. */
  'POST /api/client-error': { body: { msg: string; stack: string; url: string; ver: string }; reply: Nothing };
  'GET /api/owner/errors': { reply: LoggedError[] };
  /** From the forms of the website and the assistant; `kind` is "demo", "partner" or missing. */
  'POST /api/lead': { body: LeadForm; reply: Nothing };
  /** The booked times of demos, such as 2026-11-22T13:00 in Riyadh. */
  'GET /api/demo/taken': { reply: { taken: string[] } };
  'POST /api/careers': { body: ApplicantForm; reply: Nothing };
  /** The number for chats and the mailbox of the support team, if there are any. */
  'GET /api/public/config': { reply: { whatsapp?: string; support?: string } };
  /** The assistant's next turn. */
  'POST /api/support/chat': { body: ChatRequest; reply: ChatReply };
  /** Unknown kinds are ignored. */
  'POST /api/support/event': { body: { kind: string; sess?: string; page?: string }; reply: Nothing };
  'POST /api/support/ticket': { body: SupportTicket; reply: Nothing };
  /** With `?days=`: 7, 30 or 90. */
  'GET /api/owner/chat': { reply: ChatStats };
  /** Answers with an archive: a JSON document with `format`, `exportedAt`, `tables` and `companies`. */
  'GET /api/owner/export': { reply: never };
  /** The body is an archive with `confirm`. */
  'POST /api/owner/import': {
    body: { format: 'tarqel-export'; exportedAt: string; confirm: 'RESTORE'; tables: object; companies: object };
    /** `failed` has the ids of companies whose books could not be restored. */
    reply: { companies: number; failed: string[] };
  };
  'GET /api/owner/backups': { reply: BackupInfo[] };
  'POST /api/owner/backups/run': { body: Nothing; reply: BackupRunResult };
  /** Answers with the archive of that name. */
  'GET /api/owner/backups/:id': { reply: never };
  /** With `?days=`: 7, 30, 90 or 365. */
  'GET /api/owner/visits': { reply: VisitStats };
  /** Tells whether the report went out. */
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
