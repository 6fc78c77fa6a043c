import { SINGLE } from '../../ledger/posting/collections.ts';

/** How the open company, as the parent, consolidates the companies of its group. */

/** Settings of a group company. An empty field counts as missing. */
export interface GroupCompany {
  /** Only `false` leaves the company out. */
  on?: boolean;
  /** The share that the parent owns, in percent; 100 when missing. */
  own?: number | '';
  /** Closing and average rate: units of the parent's currency for one of the company's. */
  cr?: number | '';
  ar?: number | '';
}

/** A line that changes the consolidated figures only; nothing is posted. Either a debit or a credit. */
export interface ConsolidationAdjustment {
  id: string;
  note: string;
  code: string;
  dr: number;
  cr: number;
}

export interface ConsolidationConfig {
  /** By company id. */
  cos: Record<string, GroupCompany>;
  adj: ConsolidationAdjustment[];
}

declare module '../../kernel/state.ts' {
  interface CompanyData {
    consol?: ConsolidationConfig;
  }
}

// Everybody with the right to see reports may change these settings, except read-only users.
SINGLE['consol'] = ['reports.view'];
