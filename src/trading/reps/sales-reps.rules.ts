import { COLLECTIONS, SINGLE } from '../../ledger/posting/collections.ts';
import { NAMED } from '../../ledger/rules/references.ts';

/** Sales representatives and their monthly targets. */

export interface SalesRep {
  id: string;
  code: string;
  ar: string;
  en: string;
  phone: string;
  email: string;
  /** Region or segment. */
  region: string;
  /** The employee behind the representative. */
  emp: string;
  /** Commission in percent of the achievement. */
  comm: number;
  active: boolean;
}

declare module '../../kernel/state.ts' {
  interface CompanyData {
    reps: SalesRep[];
    /** Sales targets without VAT, by representative and month. */
    repTargets?: Record<string, Record<string, number>>;
  }
}

COLLECTIONS.push({ name: 'reps', key: 'id', numbered: 'code', counters: [], modules: ['gl'] });
SINGLE['repTargets'] = ['sales'];
NAMED.employees.push(['reps', 'emp']);
NAMED.reps.push(['sales', 'rep'], ['contacts', 'rep']);
