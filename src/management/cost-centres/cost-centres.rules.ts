import { COLLECTIONS } from '../../ledger/posting/collections.ts';
import { ABOVE } from '../../ledger/rules/hierarchy-rules.ts';
import { NAMED } from '../../ledger/rules/references.ts';
import { addUnique } from '../../ledger/rules/unique-keys.ts';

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

declare module '../../ledger/records.ts' {
  interface JournalEntry {
    /** For an allocation of costs: its centre with each month, and how many allocations these had before. */
    allocates?: string[];
  }
}

COLLECTIONS.push({ name: 'costCentres', key: 'id', numbered: 'code', counters: [], modules: ['gl'] });

export const ALLOCATED_ALREADY = [
  'رُحّل توزيع آخر لتكاليف هذا المركز عن الفترة نفسها. احذف المسودة وجهّز التوزيع من جديد',
  'Another allocation of this centre’s costs was posted for the same period. Delete the draft and prepare the allocation again',
] as const;

/** The same costs can be prepared twice, but are allocated once. */
addUnique('cost allocation', { entries: ({ status, allocates = [] }) => (status === 'posted' ? allocates : []) }, () => ({
  ar: ALLOCATED_ALREADY[0],
  en: ALLOCATED_ALREADY[1],
}));

Object.assign(ABOVE, { costCentres: 'parent' });
NAMED.costCentres.push(
  ['entries', 'lines.cc'],
  ['sales', 'lines.cc'],
  ['bills', 'lines.cc'],
  ['claims', 'lines.cc'],
  ['projects', 'cc'],
  ['employees', 'cc'],
  ['payrolls', 'lines.cc'],
  ['costCentres', 'parent'],
);
