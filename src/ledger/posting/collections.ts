import { type CompanyData, membersOf } from '../../kernel/state.ts';
import type { Books, Sums } from '../books.ts';
import { sum } from '../money.ts';
import type { Bill, DepRun, EntrySource, FixedAsset, JournalEntry, LineInput, Offset, StockDoc } from '../records.ts';
import type { DocumentModule, ModuleOrRight } from '../rights.ts';
import { additionLines, conversionLines, depreciationLines, disposalLines } from './asset-entry.ts';
import { billLines, withheldBy } from './bill-entry.ts';
import type { DocumentEntry, FormerEntry } from './entry-lines.ts';
import { itemAccs } from './item-accounts.ts';
import { docTotals } from './lines.ts';
import { payrollLines } from './payroll-entry.ts';
import { saleLines } from './sale-entry.ts';
import { countedValue, type ImpliedMove, lineMoves, stockLines } from './stock-entry.ts';
import { settlementLines } from './vat-entry.ts';
import { formerEntries, offsetLines, voucherLines } from './voucher-entry.ts';

/**
 * Modules of the catalogue of rights: a user who may change something in one of them may change the record. A single
 * right, such as `reports.view`, stands for everybody who has it and may change something.
 */
export type Modules = readonly [ModuleOrRight, ...ModuleOrRight[]] | typeof ANY_MODULE;

/** Any right to change something is enough. Such records need further rules to protect them. */
export const ANY_MODULE = 'any module' as const;

/** What pages still do with a record after it was posted, besides cancelling it. */
export interface Lasting {
  /** Fields that can change, such as the payment link of an invoice. */
  changes?: readonly string[];
  /** Fields that can be added once, such as the signature on a delivery. */
  additions?: readonly string[];
  /** More fields that can change as long as a record allows it, such as the salvage value until the first depreciation. */
  early?: { changes: readonly string[]; allows: (record: never, books: Books) => boolean };
  /** The record can be deleted until it is cancelled: its entry is reversed then. */
  deletable?: true;
  /** Whether the record is posted; by default, whether it has an entry or is no draft. */
  isPosted?: (record: never, books: Books) => boolean;
}

/** Where the records of a list get their numbers. */
type Numbering =
  | {
      /** The field that holds the document number or the code, which is unique in the list. */
      numbered: 'no' | 'code';
      /**
       * The keys with which `nextNo` counts these numbers. The server only keeps counters that are named here. None when
       * people type the code or `nextCode` finds it in the list.
       */
      counters: readonly string[];
    }
  | { numbered?: undefined; counters?: undefined };

/** Describes a list of the company document. */
export type Collection = Numbering & {
  name: keyof CompanyData & string;
  key: 'id' | 'code';
  /** Who may change the records, by the record's kind or another field if needed. */
  modules: Modules | ((kind: string, record: Readonly<Record<string, unknown>>) => Modules);
  /**
   * Whether a change belongs to another record that changes in the same upload. The rights for that record are then
   * enough.
   */
  follows?: (before: never, after: never, booksBefore: Books, booksAfter: Books) => boolean;
  /** Whether records have no entries, by the record if needed. Cancelling such a record only needs the right to create it. */
  unposted?: true | ((record: never) => boolean);
  /** Whether the right to post is enough to cancel a record, by the record if needed. Otherwise it takes the right to cancel. */
  postersCancel?: true | ((record: never) => boolean);
  /** The field with the author's user name. Only the author can change or delete the record. */
  author?: string;
  /** The module whose right to post is needed to make a record valid, by the record if needed. */
  gate?: DocumentModule | ((record: Readonly<Record<string, unknown>>) => DocumentModule | undefined);
  /** Whether a record has reached the status that needs this right, where entry and status don't tell. */
  isThrough?: (record: never) => boolean;
  /** The source (`src.t`) of the entries that a schedule posts. They take rights in the ledger, like manual ones. */
  schedules?: string;
  /** The fields with the entries that a schedule has posted so far. Changing them takes the right to post in the ledger. */
  progress?: readonly string[];
  /** Posted records can only be cancelled, not changed or deleted. */
  lasting?: Lasting;
  /**
   * The sources (`src.t`) of the entries that these records post. Users who may change the records may post
   * such entries. All other entries need rights in the ledger.
   */
  posts?: readonly string[];
  /** These entries can post to cash and bank accounts. Those of all other documents can't. */
  movesMoney?: true;
  /** The fields that hold the ids of these entries; `je` by default. */
  entries?: readonly string[];
  /** The entries that the record had before it was corrected. They are reversed. */
  formerEntries?: (record: never) => readonly FormerEntry[];
  /** The entries of the record. Operations post these lines, and the server compares them with the uploaded entry. */
  entryLines?: (record: never, books: Books) => DocumentEntry[];
  /** For documents that move goods: the inventory accounts on which they would post now, by the categories of their items. */
  inventory?: (record: never, books: Books) => string[];
  /** The stock moves of the record. Operations store them, and the rules compare them. A cancelled record has their mirror, too. */
  moves?: (record: never) => ImpliedMove[];
  /** Amounts of a posted record that follow from its other fields. */
  derived?: (record: never) => Readonly<Record<string, number>>;
  /** Records that always have their entry. Others have none when their amounts cancel out. */
  mustPost?: (record: never) => boolean;
};

/** For documents that post one entry, on their own date. */
const posting =
  <R extends { je?: string; date: string }>(lines: (record: R, books: Books) => LineInput[]) =>
  (record: R, books: Books): DocumentEntry[] => [{ je: record.je, date: record.date, lines: lines(record, books) }];

/** The status of a record that has no entry yet. A voucher is `editing` only while it gets another one. */
export const isDraft = ({ status }: { status?: unknown }): boolean => ['draft', 'sub', 'editing'].includes(String(status));

const isFinal = (record: { status: string }): boolean => !isDraft(record);

function assetEntries(a: Readonly<FixedAsset>, books: Books): DocumentEntry[] {
  const entries: DocumentEntry[] = a.je ? [{ je: a.je, date: a.date, lines: additionLines(a, books) }] : [];
  if (a.dispJe) entries.push({ je: a.dispJe, date: a.dispDate, lines: disposalLines(a, books) });
  return entries;
}

/**
 * Every list of a company document. Code that opens, merges, checks or stores documents reads this table.
 * Modules add their lists in a `….rules.ts` file, which the server imports too.
 */
export const COLLECTIONS: Collection[] = [
  {
    name: 'accounts',
    key: 'code',
    modules: (_, { emp, fa, faCat }) => (emp ? ['hr', 'gl'] : fa || faCat ? ['assets', 'purch', 'gl'] : ['gl']),
  },
  { name: 'contacts', key: 'id', numbered: 'code', counters: [], modules: (kind) => [kind === 'supplier' ? 'purch' : 'sales'] },
  { name: 'employees', key: 'id', numbered: 'code', counters: [], modules: ['hr'] },
  { name: 'projects', key: 'id', numbered: 'code', counters: [], modules: ['gl'] },
  { name: 'items', key: 'id', numbered: 'code', counters: [], modules: ['inv', 'setup'] },
  { name: 'warehouses', key: 'id', numbered: 'code', counters: [], modules: ['inv'] },
  { name: 'assetCats', key: 'id', numbered: 'code', counters: [], modules: ['assets', 'purch'] },
  { name: 'itemCats', key: 'id', numbered: 'code', counters: [], modules: ['inv'] },
  {
    name: 'assets',
    key: 'id',
    numbered: 'code',
    counters: ['fa'],
    modules: ['assets', 'purch'],
    gate: 'assets',
    isThrough: ({ status }: FixedAsset) => status === 'disposed',
    lasting: {
      changes: ['ar', 'en', 'location', 'serial', 'proj', 'custodian', 'assetAcc', 'accAcc', 'status'],
      additions: ['dispDate', 'proceeds', 'dispGain', 'dispVat', 'dispMethod', 'dispJe'],
      early: {
        changes: ['salvage', 'depMethod', 'depStart'],
        allows: ({ id, src, status }: FixedAsset, books) =>
          src?.t === 'bill' && status === 'active' && !books.sum('depreciation', id),
      },
      deletable: true,
      isPosted: ({ id, je, dispJe, src }: FixedAsset, books) =>
        !!je || !!dispJe || src?.t === 'bill' || books.sum('depreciation', id) > 0,
    },
    posts: ['asset', 'disposal'],
    movesMoney: true,
    entries: ['je', 'dispJe'],
    entryLines: assetEntries,
  },
  {
    name: 'entries',
    key: 'id',
    numbered: 'no',
    counters: ['jv'],
    modules: ['gl'],
    gate: 'gl',
    lasting: { changes: ['closes', 'paysVat'], additions: ['reversedBy'] },
  },
  {
    name: 'sales',
    key: 'id',
    numbered: 'no',
    counters: ['inv', 'cn', 'ob'],
    modules: ['sales'],
    gate: 'sales',
    lasting: { changes: ['pay', 'part'], additions: ['order', 'dn'] },
    posts: ['sale'],
    entryLines: posting(saleLines),
    mustPost: isFinal,
  },
  {
    name: 'bills',
    key: 'id',
    numbered: 'no',
    counters: ['bill'],
    modules: ['purch'],
    gate: 'purch',
    lasting: { changes: ['due'], additions: ['order'] },
    posts: ['bill'],
    entryLines: posting(billLines),
    derived: (bill: Bill) => ({ wht: bill.wht ? withheldBy(bill, docTotals(bill).net) : 0 }),
    mustPost: isFinal,
  },
  {
    name: 'vouchers',
    key: 'id',
    numbered: 'no',
    counters: ['rv', 'pv'],
    // Human resources pays out advances.
    modules(kind, { loan }) {
      const module = kind === 'pay' ? 'purch' : 'sales';
      return loan ? [module, 'hr'] : [module];
    },
    gate: ({ kind, loan }) => (loan ? 'hr' : kind === 'pay' ? 'purch' : 'sales'),
    lasting: {},
    posts: ['voucher'],
    movesMoney: true,
    formerEntries,
    entryLines: posting(voucherLines),
    mustPost: () => true,
  },
  {
    name: 'offsets',
    key: 'id',
    modules: (kind) => [kind === 'pay' ? 'purch' : 'sales'],
    lasting: { additions: ['until'], isPosted: () => true },
    posts: ['offset'],
    entryLines: posting(offsetLines),
    mustPost: ({ fxAdj }: Offset) => !!fxAdj,
    // Cancelling the receipt, or reversing the entry, also takes back what has used it.
    follows: (_before: Offset | undefined, after: Offset | undefined, _books, books) =>
      !!after?.until &&
      (books.find('vouchers', after.from)?.status === 'cancelled' || !!books.find('entries', after.from)?.reversedBy),
  },
  {
    name: 'stockDocs',
    key: 'id',
    numbered: 'no',
    counters: ['grn', 'dn', 'trn', 'adj'],
    // Bills change the goods receipts that they bill, and sales at the till create deliveries.
    modules: (kind) => (kind === 'grn' ? ['inv', 'purch'] : kind === 'dn' ? ['inv', 'sales'] : ['inv']),
    gate: 'inv',
    // Cancelling a production order cancels its stock documents.
    postersCancel: ({ mfg }: StockDoc) => !!mfg,
    lasting: { changes: ['billed', 'invoiced', 'credited', 'nth', 'verify'], additions: ['order', 'handover'] },
    posts: ['stock'],
    entryLines: posting(stockLines),
    moves: (d: StockDoc) => d.lines.flatMap((line) => lineMoves(d, line)),
    derived: ({ lines }: StockDoc) => ({ total: sum(lines, countedValue) }),
    inventory: ({ lines }: StockDoc, books) => lines.map(({ item }) => itemAccs(item, books).inv),
  },
  { name: 'moves', key: 'id', modules: ['inv'], lasting: {} },
  {
    name: 'depRuns',
    key: 'id',
    numbered: 'no',
    counters: ['dep'],
    modules: ['assets'],
    gate: 'assets',
    lasting: {},
    posts: ['dep'],
    entryLines: posting(depreciationLines),
    derived: ({ lines }: DepRun) => ({ total: sum(lines, ({ amt }) => amt) }),
    mustPost: ({ total }: DepRun) => total > 0,
  },
  {
    name: 'conversions',
    key: 'id',
    modules: ['gl', 'assets'],
    lasting: {},
    posts: ['faconv'],
    entryLines: posting(conversionLines),
    mustPost: () => true,
  },
  {
    name: 'payrolls',
    key: 'id',
    numbered: 'no',
    counters: ['pr'],
    modules: ['hr'],
    gate: 'hr',
    lasting: { changes: ['gosiInv', 'wpsAt'] },
    posts: ['payroll'],
    entryLines: posting(payrollLines),
    mustPost: isFinal,
  },
  {
    name: 'vatReturns',
    key: 'id',
    numbered: 'no',
    counters: ['vat'],
    modules: ['gl'],
    gate: 'gl',
    lasting: {},
    posts: ['vat'],
    entryLines: posting(settlementLines),
    mustPost: () => true,
  },
];

export const collectionOf = (list: string): Collection | undefined => COLLECTIONS.find(({ name }) => name === list);

/** The fields of a list's records that store the ids of their entries. */
export function entryFields(list: string): readonly string[] {
  const { posts, entries = ['je'] } = collectionOf(list) ?? {};
  return posts ? entries : [];
}

/** Whether a record is posted: it has an entry, whatever its status says, or a status that drafts don't have. */
export function isPosted<R extends object>(list: string, record: R | undefined): record is R {
  if (!record) return false;
  const hasEntry = (field: string): boolean => !!(record as Record<string, unknown>)[field];
  return collectionOf(list)?.isThrough?.(record as never) ?? (!isDraft(record) || entryFields(list).some(hasEntry));
}

/** The module whose right to post makes the record valid. */
export function gateOf(list: string, record: object): DocumentModule | undefined {
  const { gate } = collectionOf(list) ?? {};
  return typeof gate === 'function' ? gate(record as Readonly<Record<string, unknown>>) : gate;
}

/** The collection whose records post entries with this source. */
export const collectionPosting = (source: string): Collection | undefined =>
  COLLECTIONS.find(({ posts }) => posts?.includes(source));

/** The collection of schedules that post entries with this source. */
const schedulesPosting = (source: string): Collection | undefined => COLLECTIONS.find(({ schedules }) => schedules === source);

/** The collection whose documents or schedules post entries with this source. */
export const sourceOf = ({ t }: EntrySource): Collection | undefined => collectionPosting(t) ?? schedulesPosting(t);

/** What a schedule notes for a month that has nothing to post. */
export const NO_ENTRY = 'none';

/** The ids of the entries that a schedule has posted: a field holds one, or those of its months. */
export function scheduledEntries(list: string, record: Readonly<Record<string, unknown>>): string[] {
  const idsIn = (value: unknown): unknown[] => (typeof value === 'object' ? Object.values(value ?? {}) : [value]);
  const { progress = [] } = collectionOf(list) ?? {};
  return progress.flatMap((field) => idsIn(record[field])).flatMap((id) => (id && id !== NO_ENTRY ? [String(id)] : []));
}

/** The ids of all entries that a record names, also those that it had before it was corrected. */
export function entriesOf(list: string, record: Readonly<Record<string, unknown>>): string[] {
  const former = collectionOf(list)?.formerEntries?.(record as never) ?? [];
  const present = entryFields(list).flatMap((field) => (record[field] ? [String(record[field])] : []));
  return [...present, ...former.map(({ je }) => je), ...scheduledEntries(list, record)];
}

/** Sources of entries without a document. They need rights in the ledger and are reversed in the journal. */
export const MANUAL: string[] = ['manual'];

export const isManual = ({ src }: Readonly<JournalEntry>): boolean => !src || MANUAL.includes(src.t);

/** The modules whose rights allow changing members that aren't lists. The others can only be replaced with the whole document. */
export const SINGLE: Record<string, Modules> = { hrSet: ['hr', 'setup'] };

/** Settings that can be changed without the right to manage settings, with the modules whose rights are enough. */
export const OPEN_SETTINGS: Record<string, Modules> = {
  comp: ['hr'],
  onboardDone: ANY_MODULE,
  // Opening a document of an older release adds them. The first takes the right to manage users as well.
  allowAdminSelf: ANY_MODULE,
  permVEdit: ANY_MODULE,
};

/**
 * Documents that a module posts without the approval gate. Each function gives the module whose right to create is
 * enough for the new record, if it is such a document.
 */
export const UNGATED: ((list: string, id: string, booksBefore: Books, booksAfter: Books) => DocumentModule | undefined)[] = [];

/**
 * Tests for documents that no approval rule covers, as their module posts them. They still take the right to post. `before` is
 * the books without the document and what is posted together with it.
 */
export const EXEMPT: ((list: string, record: Readonly<Record<string, unknown>>, books: Books, before: Sums) => boolean)[] = [];

/** Adds missing lists to a document, so that other code can rely on them. */
export function ensureCollections(d: CompanyData): CompanyData {
  const lists = membersOf(d);
  for (const { name } of COLLECTIONS) if (!Array.isArray(lists[name])) lists[name] = [];
  return d;
}
