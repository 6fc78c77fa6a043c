/** What a company keeps for its calendar of government obligations. */

declare module '../../ledger/records.ts' {
  interface ComplianceSettings {
    /** The share of Saudi employees that is required, in percent; empty when not set. */
    target?: number | '';
    custom?: CustomObligation[];
    /** The obligations marked as done: the id, and the day it was marked. */
    done?: Record<string, string>;
  }

  interface PayrollRun {
    /** The amount on the month's social-insurance invoice. */
    gosiInv?: number | null;
    /** When the run's salary file was last exported. */
    wpsAt?: string;
  }
}

/** An obligation that the company has added itself, such as the renewal of a licence. */
export interface CustomObligation {
  id: string;
  ar: string;
  en: string;
  /** The first due date. */
  due: string;
  /** Once, monthly or yearly. */
  repeat: '' | 'm' | 'y';
}
