import type { CompanyData } from '../../kernel/state.ts';
import type { ApprovalRule, Role } from '../../tenancy/roles.rules.ts';

/** What a company sends that signs itself up. */
export interface SignUpRequest {
  /** The person's name. */
  name: string;
  company: string;
  country: string;
  phone: string;
  email: string;
  password: string;
  agree: true;
  /** A field that people don't see: programs fill it in. */
  website?: string;
  /** Milliseconds between the start of the page and the submission. */
  t: number;
  lang: 'ar' | 'en';
  data: CompanyData;
  roles: Role[];
  approvalRules: ApprovalRule[];
}

declare module '../../cloud/contract.ts' {
  interface Endpoints {
    'POST /api/signup': {
      body: SignUpRequest;
      reply: { boot: BootstrapReply; mobileToken?: string; recoveryCode: string; username: string };
    };
  }
}
