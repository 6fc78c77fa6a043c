import { z } from 'zod';
import type { Changeset } from '../../src/cloud/merging/changesets.rules.ts';
import { cjs } from '../../src/cloud/merging/hash.rules.ts';
import { TENANT_MEMBERS } from '../../src/cloud/merging/patch.rules.ts';
import { listOf, membersOf } from '../../src/kernel/state.ts';
import type { Named } from '../../src/kernel/texts.ts';
import { type AnyRecord, type Books, keyIn, type ListName, type RecordOf } from '../../src/ledger/books.ts';
import { COLLECTIONS, collectionOf } from '../../src/ledger/posting/collections.ts';
import type { CompanyData } from '../../src/ledger/records.ts';
import { badRequest, Refusal } from '../refusals.ts';
import { type Refused, refusedChange } from '../rules/upload-rules.ts';
import { categoryConversion, depreciationRun, fixedAsset, payrollRun } from './assets-and-payroll.ts';
import { bankLine, bankRule, bankStatement } from './bank.ts';
import { bkClose, bkDoc, bkFiling, bkMsg, bkReport, bkSettings } from './bookkeeping.ts';
import { auditRecord, bill, journalEntry, offset, sale, stockDocument, stockMove, vatSettlement, voucher } from './documents.ts';
import { cashForecastItem, consolidation, lease, prepaidSchedule, recurringEntry, zakatWorksheet } from './extensions.ts';
import { amount, flag, partOf, text } from './form.ts';
import {
  attendanceMonth,
  department,
  endOfServiceRun,
  finalSettlement,
  hrRequest,
  hrSettings,
  leave,
  loan,
  payItem,
  shift,
  workSite,
} from './hr.ts';
import {
  clubMember,
  clubPlan,
  clubRecognition,
  clubSubscription,
  clubVisit,
  serviceContract,
  storageBill,
  storageDocument,
  storageRates,
  storageSku,
  storageZone,
} from './industries.ts';
import { billOfMaterials, costCentre, expenseClaim, feasibilityStudy, productionOrder, timesheetEntry } from './management.ts';
import { account, assetCategory, contact, employee, item, itemCategory, project, warehouse } from './master-data.ts';
import { aiDocument } from './reader.ts';
import { budget, settings } from './settings.ts';
import { checkNewSize, checkSize } from './size.ts';
import { landedCost, opportunity, order, priceList, reminder, salesRep } from './trading.ts';
import { assetAudit, assetScan, countScan, stockCount, storageBin, storagePallet } from './warehouse.ts';
import { approvalRequest, attachment } from './workflow.ts';

/**
 * The forms of everything in a company document. They are checked before anything is stored, as pages and rules rely on
 * them. A new list, member or field needs a form here: the compiler reports it when it is missing.
 */

/** Members that a company document has only while it is open. They are stored with the subscriber. */
type OfTenant = 'users' | 'roles' | 'approvalRules';

const RECORDS: { [L in Exclude<ListName, OfTenant>]: z.ZodType<RecordOf<L>> } = {
  accounts: account,
  contacts: contact,
  employees: employee,
  projects: project,
  items: item,
  warehouses: warehouse,
  assetCats: assetCategory,
  itemCats: itemCategory,
  assets: fixedAsset,
  entries: journalEntry,
  sales: sale,
  bills: bill,
  vouchers: voucher,
  offsets: offset,
  stockDocs: stockDocument,
  moves: stockMove,
  depRuns: depreciationRun,
  conversions: categoryConversion,
  payrolls: payrollRun,
  vatReturns: vatSettlement,
  audit: auditRecord,
  departments: department,
  leaves: leave,
  attendance: attendanceMonth,
  shifts: shift,
  workSites: workSite,
  payItems: payItem,
  loans: loan,
  hrReqs: hrRequest,
  eosRuns: endOfServiceRun,
  settlements: finalSettlement,
  wmsZones: storageZone,
  wmsSkus: storageSku,
  wmsDocs: storageDocument,
  wmsRates: storageRates,
  wmsBills: storageBill,
  clubPlans: clubPlan,
  clubMembers: clubMember,
  clubSubs: clubSubscription,
  clubVisits: clubVisit,
  clubRecs: clubRecognition,
  contracts: serviceContract,
  attachments: attachment,
  requests: approvalRequest,
  bankStmts: bankStatement,
  bankLines: bankLine,
  bankRules: bankRule,
  aiDocs: aiDocument,
  bins: storageBin,
  assetAudits: assetAudit,
  assetScans: assetScan,
  wmsPallets: storagePallet,
  timesheets: timesheetEntry,
  boms: billOfMaterials,
  prodOrders: productionOrder,
  claims: expenseClaim,
  costCentres: costCentre,
  feasibility: feasibilityStudy,
  priceLists: priceList,
  landed: landedCost,
  orders: order,
  reminders: reminder,
  reps: salesRep,
  leads: opportunity,
  counts: stockCount,
  countScans: countScan,
  recurring: recurringEntry,
  cfItems: cashForecastItem,
  bkDocs: bkDoc,
  bkMsgs: bkMsg,
  bkClose,
  bkFilings: bkFiling,
  bkReports: bkReport,
  leases: lease,
  prepaids: prepaidSchedule,
};

/** Refuses to start without the rules of a list: its records would be stored without a look at rights or entries. */
export function checkLists(): void {
  const known = new Set<string>(['audit', ...COLLECTIONS.map(({ name }) => name)]);
  const unknown = Object.keys(RECORDS).filter((list) => !known.has(list));
  if (unknown.length)
    throw new Error(`No COLLECTIONS entry for ${unknown.join(', ')}: is its file missing in server/books/collections.ts?`);
}

/** The last value of each counter for document numbers. */
export const counters = z.record(text, z.number().int().min(0).max(1e12));

const MEMBERS: { [K in Exclude<keyof CompanyData, ListName>]-?: z.ZodType<CompanyData[K]> } = {
  v: z.literal(2),
  created: text.min(1),
  settings,
  seq: counters,
  demo: flag,
  hrSet: hrSettings.optional(),
  budgets: z.record(text, budget).optional(),
  repTargets: z.record(text, z.record(text, amount)).optional(),
  tsAlloc: z.record(text, text).optional(),
  zakat: z.record(text, zakatWorksheet).optional(),
  bkSet: bkSettings.optional(),
  consol: consolidation.optional(),
};

const formFor = (forms: object, name: string): z.ZodType | undefined =>
  Object.hasOwn(forms, name) ? (forms as Record<string, z.ZodType>)[name] : undefined;

type Issue = z.core.$ZodIssue;

const issuesIn = (forms: object, name: string, value: unknown): readonly Issue[] =>
  value === undefined ? [] : (formFor(forms, name)?.safeParse(value).error?.issues ?? []);

/** The value that an issue is about, with the name of its field: lines may have moved, and a correction keeps the former date. */
function subjectOf({ path }: Issue, value: unknown): string {
  const subject = path.reduce((part, name) => (part as Record<PropertyKey, unknown> | undefined)?.[name], value);
  return cjs([path.findLast((name) => typeof name === 'string'), subject]);
}

/** The sentence for a value that no page takes, such as a date in the year 1447. */
function refusalOfValue(issue: Issue): Refusal | undefined {
  const { ar, en } = (issue.code === 'custom' && (issue.params as Required<Named>)) || {};
  return ar && en ? new Refusal(422, ar, en) : undefined;
}

/** Why a record or member can't be stored: the first issue that isn't accepted. */
function faultIn(forms: object, name: string, value: unknown, accepts: (issue: Issue) => boolean): Refusal | undefined {
  const issue = issuesIn(forms, name, value).find((found) => !accepts(found));
  return issue && (refusalOfValue(issue) ?? badRequest());
}

const sizeFault = (forms: object, name: string, value: unknown): Refusal | undefined =>
  formFor(forms, name) && value !== undefined ? checkSize(value, forms === RECORDS) : undefined;

const subjectsIn = (forms: object, name: string, value: unknown): string[] =>
  issuesIn(forms, name, value).map((issue) => subjectOf(issue, value));

/** The same for a change. What was stored before is accepted again: earlier releases took it. */
function faultOfChange(
  forms: object,
  name: string,
  before: unknown,
  after: unknown,
  stored = (): ReadonlySet<string> => new Set(subjectsIn(forms, name, before)),
): Refusal | undefined {
  const accepts = (issue: Issue): boolean => stored().has(subjectOf(issue, after));
  return faultIn(forms, name, after, accepts) ?? checkNewSize(forms === RECORDS ? name : undefined, before, after);
}

export const isKnown = (name: string): boolean => name === 'audit' || Object.hasOwn(MEMBERS, name) || !!collectionOf(name);

/** The records of an upload with a wrong form, or that are too large. */
export function misshapen({ records, members, audit }: Changeset, books: Books): Refused[] {
  const refused: Refused[] = [];
  let known: ReadonlySet<string> | undefined;
  /** What the changed records and credited invoices were stored with: cancellations and credit notes have their dates. */
  const stored = (): ReadonlySet<string> => {
    known ??= new Set(
      records.flatMap(({ list, before, after }) => [
        ...subjectsIn(RECORDS, list, before),
        ...subjectsIn(RECORDS, 'sales', books.find('sales', String(after?.['orig'] ?? ''))),
      ]),
    );
    return known;
  };
  for (const change of records) {
    const error = faultOfChange(RECORDS, change.list, change.before, change.after, stored);
    if (error) refused.push(refusedChange(change, error));
  }
  for (const { name, before, after } of members) {
    const error = isKnown(name) ? faultOfChange(MEMBERS, name, before, after) : badRequest();
    if (error) refused.push({ c: name, id: '', error });
  }
  for (const record of audit) {
    const error = faultOfChange(RECORDS, 'audit', undefined, record);
    if (error) refused.push({ c: 'audit', id: '', error });
  }
  return refused;
}

/** What every whole document has. */
export const ENVELOPE = {
  created: text.min(1),
  settings: z.looseObject({}),
  accounts: z.array(z.looseObject({})),
  seq: counters,
};

/** The envelope of a whole document. `misshapenIn` checks the records. */
export const companyForm = partOf<CompanyData>(ENVELOPE);

/** A whole document without members that no part of the application has. Stored books may hold some. */
export const withKnownMembers = (doc: CompanyData): CompanyData =>
  Object.fromEntries(Object.entries(doc).filter(([name]) => isKnown(name))) as unknown as CompanyData;

/**
 * The records of a whole document that have a wrong form or are there twice. Books that are restored may hold values that
 * were taken once.
 */
export function misshapenIn(doc: CompanyData): Refused[] {
  const refused: Refused[] = [];
  const refuse = (c: string, id = '', error = badRequest()): unknown => refused.push({ c, id, error });
  const wasTaken = (issue: Issue): boolean => !!refusalOfValue(issue);
  for (const [name, value] of Object.entries(doc)) {
    const error = TENANT_MEMBERS.includes(name)
      ? undefined
      : (faultIn(MEMBERS, name, value, wasTaken) ?? sizeFault(MEMBERS, name, value));
    if (error) refuse(name, '', error);
  }
  for (const { name } of [...COLLECTIONS, { name: 'audit' }]) {
    const value = membersOf(doc)[name];
    if (value !== undefined && !Array.isArray(value)) refuse(name);
    const seen = new Set<string>();
    for (const record of listOf<AnyRecord>(doc, name)) {
      const key = name === 'audit' ? String(seen.size) : keyIn(name, record);
      const error = faultIn(RECORDS, name, record, wasTaken) ?? sizeFault(RECORDS, name, record);
      if (error || seen.size === seen.add(key).size) refuse(name, key, error);
    }
  }
  return refused;
}
