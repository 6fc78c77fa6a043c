import type { ApprovalRule, Role } from './roles.rules.ts';

/** The records of the platform store and the subscriber stores. */

/** Hashes of the password and the recovery code; neither is ever stored in the clear. */
export interface Credentials {
  salt?: string;
  hash?: string;
  recSalt?: string;
  recHash?: string;
  recAt?: string;
}

/** Common to all kinds of accounts. */
export interface AccountRecord extends Credentials {
  id: string;
  username: string;
  ar: string;
  en: string;
  email: string;
  /** Only `false` means deactivated. */
  active?: boolean;
  lastLogin?: string;
  /** Somebody else chose the password: ask for a new one at the next sign-in. */
  mustChange?: boolean;
}

export interface TenantCompany {
  id: string;
  ar: string;
  en: string;
  created: string;
}

interface PlatformAuditRecord {
  at: string;
  user: string;
  act: string;
  what: string;
}

declare module '../kernel/state.ts' {
  interface User extends AccountRecord {
    role: string;
    /** The companies that the user may open; missing or empty means all. */
    companies?: string[];
    /** The company that was open last. */
    lastCo?: string;
    created?: string;
    /** In support mode: the id of the operator's person who works in the place of this user. */
    _svc?: string;
  }
  interface PlatformOwner extends AccountRecord {
    created: string;
  }
  interface PlatformStore {
    owners: PlatformOwner[];
    tenants: TenantRecord[];
    audit: PlatformAuditRecord[];
    seq: Record<string, number>;
    created: string;
    migrated?: boolean;
  }
  interface TenantRecord {
    code: string;
    ar: string;
    en: string;
    contact: { name: string; email: string; phone: string };
    companies: TenantCompany[];
    created: string;
    notes: string;
    /** The operator's own books. */
    internal?: boolean;
    /** The monthly fee; undefined when none was entered. */
    price?: number;
    /** Has signed up for a free trial. Only the server sets it. */
    trial?: true;
  }
  interface TenantStore {
    users: User[];
    roles: Role[];
    approvalRules: ApprovalRule[];
  }
  interface CompanyData {
    /** While the company is open, these are the lists of the subscriber's store, not copies. */
    users: User[];
    roles: Role[];
    approvalRules: ApprovalRule[];
  }
}
