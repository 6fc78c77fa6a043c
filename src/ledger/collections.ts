import type { CompanyData } from '../kernel/state.ts';

/** A list of the company document: what identifies its records and whether they carry a number that must stay unique. */
export interface Collection {
  name: keyof CompanyData & string;
  key: 'id' | 'code';
  /** The field that holds the document number. */
  numbered?: 'no' | 'code';
}

/**
 * Every list of a company document. Later modules add theirs; whoever opens, merges, checks or stores
 * a document reads this list and knows no collection by name.
 */
export const COLLECTIONS: Collection[] = [
  { name: 'accounts', key: 'code' },
  { name: 'contacts', key: 'id' },
  { name: 'employees', key: 'id' },
  { name: 'projects', key: 'id' },
  { name: 'items', key: 'id' },
  { name: 'warehouses', key: 'id' },
  { name: 'assetCats', key: 'id' },
  { name: 'itemCats', key: 'id' },
  { name: 'assets', key: 'id', numbered: 'code' },
  { name: 'entries', key: 'id', numbered: 'no' },
  { name: 'sales', key: 'id', numbered: 'no' },
  { name: 'bills', key: 'id', numbered: 'no' },
  { name: 'vouchers', key: 'id', numbered: 'no' },
  { name: 'stockDocs', key: 'id', numbered: 'no' },
  { name: 'moves', key: 'id' },
  { name: 'depRuns', key: 'id', numbered: 'no' },
  { name: 'payrolls', key: 'id', numbered: 'no' },
  { name: 'vatReturns', key: 'id', numbered: 'no' },
];

/** Creates the described lists that the document lacks, so that no rule ever meets an absent one. */
export function ensureCollections(d: CompanyData): CompanyData {
  const lists = d as unknown as Record<string, unknown>;
  for (const { name } of COLLECTIONS) if (!Array.isArray(lists[name])) lists[name] = [];
  return d;
}
