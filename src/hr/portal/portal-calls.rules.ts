import type { AccountRecord } from '../../tenancy/records.ts';
import type { HrRequest } from '../records.rules.ts';
import type { PortalRequest, PunchAsked, PunchResult } from './portal.rules.ts';
import type { PortalView } from './portal-view.rules.ts';

/** What the employee portal and the server say to each other, types only. */

/** An employee's account for the portal. */
export interface PortalAccount extends AccountRecord {
  /** The employee. */
  emp: string;
  /** The company whose employee this is. */
  cid: string;
  /** The password is temporary. */
  mustChange?: boolean;
}

declare module '../../kernel/state.ts' {
  interface TenantStore {
    /** The portal accounts of employees. Only the server changes them. */
    ess?: PortalAccount[];
  }
}

/** What an action needs, by its name. The server knows the employee and the company from the session. */
export interface PortalActs {
  req: PortalRequest;
  cancel: Pick<PortalRequest, 'id'>;
  decide: Pick<PortalRequest, 'id' | 'ok' | 'note'>;
  punch: PunchAsked;
}

export type PortalAct = { [A in keyof PortalActs]: { act: A; p: PortalActs[A] } }[keyof PortalActs];

/** The present view, and what the action gave: the request, or the recorded time. */
export type PortalReply = { view: PortalView } & Partial<Omit<PunchResult, 'day'>> & { req?: HrRequest };

declare module '../../cloud/contract.ts' {
  interface BootstrapReply {
    /** The first view of an employee's session, which gets no stores. */
    ess?: PortalView;
  }
  interface Endpoints {
    'GET /api/ess': { reply: { view: PortalView } };
    'POST /api/ess/act': { body: PortalAct; reply: PortalReply };
    'POST /api/ess/accounts': {
      body: { emp: string; company: string; username: string; email: string; password: string; name: string; nameEn: string };
      reply: { ess: PortalAccount[]; account: PortalAccount };
    };
    'POST /api/ess/accounts/:id/password': { body: { password: string }; reply: { ess: PortalAccount[] } };
    'POST /api/ess/accounts/:id/active': { body: { active: boolean }; reply: { ess: PortalAccount[] } };
  }
}
