import { keep } from '../../kernel/atomic.ts';
import type { CompanyData } from '../../kernel/state.ts';
import { COLLECTIONS } from '../../ledger/posting/collections.ts';

/** Plans and settings with which a club starts. */

export interface ClubPlan {
  id: string;
  code: string;
  ar: string;
  en: string;
  /** The duration in calendar months; 0: it is given in days. */
  months: number;
  days: number;
  /** Before VAT. */
  price: number;
  tax: string;
  /** Days for which a subscription may be frozen. */
  freeze: number;
  /** Visits in a subscription; 0: any number. */
  visits: number;
  /** Offered for new subscriptions. */
  active: boolean;
}

export interface ClubSettings {
  /** Prepaid memberships are held as deferred revenue; missing: they are. */
  deferred?: boolean;
}

declare module '../../kernel/state.ts' {
  interface CompanyData {
    clubPlans: ClubPlan[];
  }
}

declare module '../../ledger/records.ts' {
  interface CompanySettings {
    club?: ClubSettings;
  }
}

COLLECTIONS.push({ name: 'clubPlans', key: 'id', numbered: 'code', counters: [], modules: ['sales', 'setup'] });

/** The part of a plan that an activity sets. */
export type PlanPreset = Pick<ClubPlan, 'code' | 'ar' | 'en' | 'months' | 'days' | 'price' | 'freeze'>;

/** Gives a company the plans of its activity. What it has already stays. */
export function prepareClub(d: CompanyData, plans: readonly PlanPreset[]): void {
  keep(d.settings).club = { deferred: true, ...d.settings.club };
  if (d.clubPlans.length) return;
  keep(d.clubPlans).push(...plans.map((plan) => ({ id: `P${plan.code}`, ...plan, tax: 'S', visits: 0, active: true })));
}
