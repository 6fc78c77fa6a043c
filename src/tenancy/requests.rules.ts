import { COLLECTIONS } from '../ledger/collections.ts';
import type { ApprovalType } from './roles.rules.ts';

/** Requests for approval, kept by each company for itself; none is ever deleted. */
export interface ApprovalRequest {
  id: string;
  no: string;
  type: ApprovalType;
  amount: number;
  desc: string;
  /** The draft that waits, */
  ref: string | null;
  /** or what is to be posted. */
  payload: unknown;
  by: string;
  at: string;
  status: 'pending' | 'approved' | 'rejected' | 'withdrawn';
  /** Who may approve; null: whoever may post. */
  roles: string[] | null;
  reason: 'rule' | 'perm';
  decidedBy?: string;
  decidedAt?: string;
  note?: string;
  result?: string;
}

declare module '../kernel/state.ts' {
  interface CompanyData {
    requests: ApprovalRequest[];
  }
}

COLLECTIONS.push({ name: 'requests', key: 'id', numbered: 'no' });
