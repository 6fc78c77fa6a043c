import type { ApprovalRule, Role } from './roles.rules.ts';

/** The stores of the platform: the operator's, one a subscriber, and the accounts in them. */

/** What signs somebody in. Hashes only, never a password or a recovery code in the clear. */
export interface Credentials {
  salt?: string;
  hash?: string;
  recSalt?: string;
  recHash?: string;
  recAt?: string;
}

/** What every account of the platform has, whoever it belongs to. */
export interface AccountRecord extends Credentials {
  id: string;
  username: string;
  ar: string;
  en: string;
  email: string;
  /** Only `false` means deactivated. */
  active?: boolean;
  lastLogin?: string;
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
    /** The companies the user may open; none or empty: all. */
    companies?: string[];
    /** The company opened last. */
    lastCo?: string;
    /** The password was given by somebody else: its holder chooses another at the next sign-in. */
    mustChange?: boolean;
    created?: string;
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
  }
  interface TenantStore {
    users: User[];
    roles: Role[];
    approvalRules: ApprovalRule[];
  }
  interface CompanyData {
    /** While the company is open, the very lists of its subscriber's store. */
    users: User[];
    roles: Role[];
    approvalRules: ApprovalRule[];
  }
}
