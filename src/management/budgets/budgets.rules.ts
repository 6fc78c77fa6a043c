import { SINGLE } from '../../ledger/posting/collections.ts';

/** What a company means to earn and spend in a fiscal year, month by month, without VAT. */
export interface Budget {
  /** The first day of the fiscal year. */
  fy: string;
  /** Twelve amounts by account code, from the first month of the fiscal year on. */
  lines: Record<string, number[]>;
  /** When it was saved. */
  at: string;
  /** The cost centre that it is for; absent: the whole company. */
  cc?: string;
}

declare module '../../kernel/state.ts' {
  interface CompanyData {
    /** By the first day of the fiscal year; for a cost centre with "@" and its id behind it. */
    budgets?: Record<string, Budget>;
  }
}

SINGLE['budgets'] = ['gl'];
