import type { PlatformAccountant } from '../clients.rules.ts';
import type { BkSummary } from '../records/summary.rules.ts';

/** What the service desk and the server say to each other. */

declare module '../../cloud/contract.ts' {
  interface Endpoints {
    /** The figures of all companies whose books the caller keeps, by company. */
    'GET /api/bk/desk': { reply: { sums: Record<string, BkSummary> } };
    'POST /api/owner/staff': {
      body: { name: string; username: string; email: string; password: string };
      reply: PlatformReply & { account: PlatformAccountant };
    };
    'POST /api/owner/staff/:id/password': { body: { password: string }; reply: PlatformReply };
    'POST /api/owner/staff/:id/mfa-reset': { body: Record<string, never>; reply: Record<string, never> };
    'POST /api/owner/staff/:id/active': { body: { active: boolean }; reply: PlatformReply };
  }
}
