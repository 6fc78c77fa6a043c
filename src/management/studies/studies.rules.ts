import { COLLECTIONS } from '../../ledger/posting/collections.ts';

/** A number field of a study; empty after the user has cleared it. */
export type StudyNumber = number | '';

export interface StudyCapexItem {
  id: string;
  d: string;
  amt: StudyNumber;
  /** Useful life in years. */
  life: StudyNumber;
  /** The year in which it is spent; 0: before operations. */
  y: StudyNumber;
}

export interface StudyProduct {
  id: string;
  d: string;
  price: StudyNumber;
  /** Units a year at full capacity. */
  qty: StudyNumber;
  /** Variable cost per unit. */
  uc: StudyNumber;
  /** Growth of price and volume in percent a year. */
  pg: StudyNumber;
  qg: StudyNumber;
}

export interface StudyFixedCost {
  id: string;
  d: string;
  amt: StudyNumber;
}

/** The assumptions behind an investment. All figures are computed from them. Percentages are whole percents. */
export interface FeasibilityStudy {
  id: string;
  name: string;
  sector: string;
  /** The calendar year of the first operating year. */
  start: string | number;
  /** Operating years. */
  years: StudyNumber;
  tax: StudyNumber;
  /** The discount rate: entered, or the weighted cost of equity and debt. */
  rmode: 'manual' | 'wacc';
  rate: StudyNumber;
  /** Cost of equity and of debt. */
  ke: StudyNumber;
  kd: StudyNumber;
  infl: StudyNumber;
  /** Working capital as a share of revenue. */
  wc: StudyNumber;
  /** The least residual value, as a share of the investment. */
  resid: StudyNumber;
  /** Capacity used in the first two years. */
  ramp1: StudyNumber;
  ramp2: StudyNumber;
  capex: StudyCapexItem[];
  prods: StudyProduct[];
  fixed: StudyFixedCost[];
  loan: StudyNumber;
  /** The loan's interest rate, its term after the grace period, and the years of grace. */
  lr: StudyNumber;
  lt: StudyNumber;
  lg: StudyNumber;
  /** The last change of a field. */
  at: string;
  /** The project created from it. */
  proj?: string;
}

declare module '../../kernel/state.ts' {
  interface CompanyData {
    feasibility: FeasibilityStudy[];
  }
}

COLLECTIONS.push({ name: 'feasibility', key: 'id', modules: ['gl'], unposted: true });
