import { COLLECTIONS } from '../../ledger/posting/collections.ts';
import { ABOVE } from '../../ledger/rules/hierarchy-rules.ts';
import { NAMED } from '../../ledger/rules/references.ts';

/** A department, branch or activity to which revenue and costs are charged. */
export interface CostCentre {
  id: string;
  code: string;
  ar: string;
  en?: string;
  /** The centre above it; empty at the top. */
  parent?: string;
  kind: 'dept' | 'branch' | 'activity' | 'service' | 'project';
  /** Who is responsible, as free text. */
  mgr?: string;
  /** Annual cost budget. */
  budget?: number;
  active?: boolean;
}

declare module '../../kernel/state.ts' {
  interface CompanyData {
    costCentres: CostCentre[];
  }
}

COLLECTIONS.push({ name: 'costCentres', key: 'id', numbered: 'code', modules: ['gl'] });

Object.assign(ABOVE, { costCentres: 'parent' });
Object.assign(NAMED, {
  costCentres: [
    ['entries', 'lines.cc'],
    ['sales', 'lines.cc'],
    ['bills', 'lines.cc'],
    ['claims', 'lines.cc'],
    ['projects', 'cc'],
    ['employees', 'cc'],
    ['payrolls', 'lines.cc'],
    ['costCentres', 'parent'],
  ],
});
