import type { CompanyData } from '../kernel/state.ts';

/** A list of the company document: what identifies its records and whether they carry a number that must stay unique. */
export interface Collection {
  name: keyof CompanyData & string;
  key: 'id' | 'code';
  /** The field that holds the document number. */
  numbered?: 'no' | 'code';
  /**
   * The modules of the catalogue of rights: who may change something in one of them may change these
   * records, which may depend on their kind. Without any, who may change something at all.
   */
  modules?: readonly string[] | ((kind: string) => readonly string[]);
  /**
   * The kinds of source (`src.t`) under which these records post entries that they name. Who may change
   * the records may post such entries; any others take rights in the ledger.
   */
  posts?: readonly string[];
  /** The fields that name them; without any, `je`. */
  entries?: readonly string[];
}

/**
 * Every list of a company document. Later modules add theirs; whoever opens, merges, checks or stores
 * a document reads this list and knows no collection by name. The server does so too: they enter them in
 * a file `….rules.ts` that it imports.
 */
export const COLLECTIONS: Collection[] = [
  { name: 'accounts', key: 'code' },
  { name: 'contacts', key: 'id', modules: (kind) => [kind === 'supplier' ? 'purch' : 'sales'] },
  { name: 'employees', key: 'id', modules: ['hr'] },
  { name: 'projects', key: 'id', modules: ['gl'] },
  { name: 'items', key: 'id', modules: ['inv'] },
  { name: 'warehouses', key: 'id', modules: ['inv'] },
  { name: 'assetCats', key: 'id', modules: ['assets', 'purch'] },
  { name: 'itemCats', key: 'id', modules: ['inv'] },
  {
    name: 'assets',
    key: 'id',
    numbered: 'code',
    modules: ['assets', 'purch'],
    posts: ['asset', 'disposal'],
    entries: ['je', 'dispJe'],
  },
  { name: 'entries', key: 'id', numbered: 'no', modules: ['gl'] },
  { name: 'sales', key: 'id', numbered: 'no', modules: ['sales'], posts: ['sale'] },
  { name: 'bills', key: 'id', numbered: 'no', modules: ['purch'], posts: ['bill'] },
  {
    name: 'vouchers',
    key: 'id',
    numbered: 'no',
    modules: (kind) => [kind === 'pay' ? 'purch' : 'sales', 'hr'],
    posts: ['voucher'],
  },
  { name: 'stockDocs', key: 'id', numbered: 'no', modules: ['inv', 'sales', 'purch'], posts: ['stock'] },
  { name: 'moves', key: 'id', modules: ['inv'] },
  { name: 'depRuns', key: 'id', numbered: 'no', modules: ['assets'], posts: ['dep'] },
  { name: 'payrolls', key: 'id', numbered: 'no', modules: ['hr'], posts: ['payroll'] },
  { name: 'vatReturns', key: 'id', numbered: 'no', modules: ['gl'] },
];

/** The members of a company document that are no lists, with their modules. Without an entry, who may change something at all. */
export const SINGLE: Record<string, readonly string[]> = { hrSet: ['hr', 'setup'] };

/** The settings that only those who manage settings change. Modules may keep others for everybody. */
export const MANAGED: string[] = [
  'company',
  'currency',
  'fyStart',
  'lockDate',
  'paymentTerms',
  'taxes',
  'gosi',
  'prefixes',
  'brand',
  'fx',
];

/** Which documents a module posts without the approval gate: there the right to create them does. */
export const UNGATED: ((list: string, record: Readonly<Record<string, unknown>>) => boolean)[] = [];

/** Creates the described lists that the document lacks, so that no rule ever meets an absent one. */
export function ensureCollections(d: CompanyData): CompanyData {
  const lists = d as unknown as Record<string, unknown>;
  for (const { name } of COLLECTIONS) if (!Array.isArray(lists[name])) lists[name] = [];
  return d;
}
