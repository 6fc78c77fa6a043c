import type { CompanyData } from '../kernel/state.ts';
import { additionLines, conversionLines, depreciationLines, disposalLines } from './asset-entry.ts';
import { billLines } from './bill-entry.ts';
import type { Books } from './books.ts';
import { payrollLines } from './payroll-entry.ts';
import type { FixedAsset, LineInput } from './records.ts';
import { saleLines } from './sale-entry.ts';
import { stockLines } from './stock-entry.ts';
import { settlementLines } from './vat-entry.ts';
import { voucherLines } from './voucher-entry.ts';

/** An entry that a record posts: its id as the record keeps it, its date and its lines. */
export interface DocumentEntry {
  je: string | undefined;
  date: string | undefined;
  lines: LineInput[];
}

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
  /** What the record posts. Its operation posts these lines, and the server compares them with the entry that comes. */
  entryLines?: (record: never, books: Books) => DocumentEntry[];
}

/** For documents that post one entry, on their own date. */
const posting =
  <R extends { je?: string; date: string }>(lines: (record: R, books: Books) => LineInput[]) =>
  (record: R, books: Books): DocumentEntry[] => [{ je: record.je, date: record.date, lines: lines(record, books) }];

function assetEntries(a: Readonly<FixedAsset>, books: Books): DocumentEntry[] {
  const entries: DocumentEntry[] = a.je ? [{ je: a.je, date: a.date, lines: additionLines(a, books) }] : [];
  if (a.dispJe) entries.push({ je: a.dispJe, date: a.dispDate, lines: disposalLines(a, books) });
  return entries;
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
    entryLines: assetEntries,
  },
  { name: 'entries', key: 'id', numbered: 'no', modules: ['gl'] },
  { name: 'sales', key: 'id', numbered: 'no', modules: ['sales'], posts: ['sale'], entryLines: posting(saleLines) },
  { name: 'bills', key: 'id', numbered: 'no', modules: ['purch'], posts: ['bill'], entryLines: posting(billLines) },
  {
    name: 'vouchers',
    key: 'id',
    numbered: 'no',
    modules: (kind) => [kind === 'pay' ? 'purch' : 'sales', 'hr'],
    posts: ['voucher'],
    entryLines: posting(voucherLines),
  },
  {
    name: 'stockDocs',
    key: 'id',
    numbered: 'no',
    modules: ['inv', 'sales', 'purch'],
    posts: ['stock'],
    entryLines: posting(stockLines),
  },
  { name: 'moves', key: 'id', modules: ['inv'] },
  { name: 'depRuns', key: 'id', numbered: 'no', modules: ['assets'], posts: ['dep'], entryLines: posting(depreciationLines) },
  { name: 'conversions', key: 'id', modules: ['assets'], posts: ['faconv'], entryLines: posting(conversionLines) },
  { name: 'payrolls', key: 'id', numbered: 'no', modules: ['hr'], posts: ['payroll'], entryLines: posting(payrollLines) },
  { name: 'vatReturns', key: 'id', numbered: 'no', modules: ['gl'], posts: ['vat'], entryLines: posting(settlementLines) },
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
