import type { Changeset, MemberChange, RecordChange } from '../../src/cloud/merging/changesets.rules.ts';
import { cclone, cjs, same } from '../../src/cloud/merging/hash.rules.ts';
import { isRecord } from '../../src/cloud/merging/merge.rules.ts';
import { addonsOf } from '../../src/industries/add-ons.rules.ts';
import type { AnyRecord, Books } from '../../src/ledger/books.ts';
import {
  ANY_MODULE,
  type Collection,
  collectionOf,
  type Modules,
  OPEN_SETTINGS,
  SINGLE,
} from '../../src/ledger/posting/collections.ts';
import { documentOf } from '../../src/ledger/posting/reversal.ts';
import type { CompanyData, CompanySettings } from '../../src/ledger/records.ts';
import { isRight, MODS, type ModuleOrRight, type Right } from '../../src/ledger/rights.ts';
import { ensureTaxes } from '../../src/ledger/taxes.ts';
import { approvesIn } from '../../src/tenancy/approvals/requests.rules.ts';
import { type ApprovalRule, type Role, roleCan } from '../../src/tenancy/roles.rules.ts';
import { followsDocument, isCancellation } from './posted-rules.ts';

/** Which changes a user's rights cover. The page checks this as well, but anybody can send requests without the page. */

export interface Writer {
  id: string;
  username: string;
  ar?: string;
  en?: string;
  /** Undefined when the role was deleted. */
  role: Role | undefined;
  rules: readonly ApprovalRule[];
  /** One of the operator's people, working in the subscriber's books for support or bookkeeping. */
  support?: true;
  /** Set for operators, but not for their accountants. */
  operator?: true;
  /** Set for operators in their own books, where their page posts the fees of subscribers by itself. */
  ownBooks?: true;
  /** The subscriber uses the bookkeeping service. */
  client?: true;
  /** Only the operator can switch the subscriber's add-ons on and off. */
  fixedAddons?: boolean;
}

/** Whether this is one of the operator's accountants. */
export const isAccountant = ({ support, operator }: Pick<Writer, 'support' | 'operator'>): boolean => !!support && !operator;

/** Accountants don't manage users: an account they create would still work after the client was given to somebody else. */
export const mayDo = (writer: Pick<Writer, 'role' | 'support' | 'operator'>, right: Right): boolean =>
  roleCan(writer.role, right) && !(right === 'users.manage' && isAccountant(writer));

/** The rights of a writer, with the approvals that approval rules give the role. */
export function rightsOf(writer: Pick<Writer, 'role' | 'rules' | 'fixedAddons' | 'support' | 'operator'>) {
  const { role, rules, fixedAddons = false } = writer;
  const can = (right: Right): boolean => mayDo(writer, right);
  const approves = (module: ModuleOrRight): boolean => approvesIn(module, role, rules);
  const works = (module: ModuleOrRight): boolean =>
    (isRight(module) && can(module)) ||
    approves(module) ||
    role?.id === 'admin' ||
    !!role?.perms.some((right) => right.startsWith(`${module}.`) && !right.endsWith('.view'));
  const cancels = (module: ModuleOrRight): boolean => {
    const right = `${module}.cancel`;
    return isRight(right) && can(right);
  };
  const worksIn = (modules: Modules): boolean => modules === ANY_MODULE || modules.some(works);
  const cancelsIn = (modules: Modules): boolean => modules === ANY_MODULE || modules.some(cancels);
  return { can, approves, worksIn, cancelsIn, fixedAddons, worksAtAll: MODS.some((module) => works(module.k)) };
}

export type Rights = ReturnType<typeof rightsOf>;

/** Whether the new value only adds missing members, as the page does when it opens a document of an older release. */
const completes = (before: unknown, after: unknown): boolean =>
  cjs(before) === cjs(after) ||
  (isRecord(before) && isRecord(after) && Object.keys(before).every((name) => completes(before[name], after[name])));

const withoutEmpty = (texts: unknown): unknown =>
  isRecord(texts) ? Object.fromEntries(Object.entries(texts).filter(([, text]) => text !== '')) : texts;

function mayChangeSettings({ before, after }: MemberChange, { can, worksIn, fixedAddons }: Rights): boolean {
  // Opening a document sets the rate of imported services to the standard rate.
  const earlier = ensureTaxes({ settings: cclone(before) } as CompanyData).settings as CompanySettings & AnyRecord;
  const later = after as AnyRecord;
  const isSame = (name: string): boolean =>
    // The first document of a kind adds the prefix of its numbers, or replaces an empty one.
    name === 'prefixes' ? completes(withoutEmpty(earlier[name]), later[name]) : cjs(earlier[name]) === cjs(later[name]);
  const isOpen = (name: string): boolean => Object.hasOwn(OPEN_SETTINGS, name) && worksIn(OPEN_SETTINGS[name] as Modules);
  return (
    (can('setup.manage') || Object.keys({ ...earlier, ...later }).every((name) => isSame(name) || isOpen(name))) &&
    (!fixedAddons || ['activity', 'addons'].every(isSame)) &&
    (can('users.manage') || !earlier['allowAdminSelf'] === !later['allowAdminSelf']) &&
    // Without it, the next page that opens the books would give the finance manager these rights again.
    (!earlier['permVEdit'] || !!later['permVEdit'])
  );
}

/** The uploaded books that replace the stored ones, without settings that the writer may not switch on. */
export function permittedBooks(stored: Readonly<CompanyData>, sent: CompanyData, { can, fixedAddons }: Rights): CompanyData {
  const settings = { ...sent.settings };
  const addons = addonsOf(sent).filter((addon) => !fixedAddons || addonsOf(stored).includes(addon));
  if (addons.length < addonsOf(sent).length) settings.addons = addons;
  if (settings.allowAdminSelf && !can('users.manage')) settings.allowAdminSelf = !!stored.settings?.allowAdminSelf;
  return cjs(settings) === cjs(sent.settings) ? sent : { ...sent, settings };
}

/** Whether somebody may correct a posted record. Only receipts and payments can be corrected. */
export const mayCorrect = (record: AnyRecord | undefined, { can }: Rights): boolean =>
  (record?.['kind'] === 'pay' && can('purch.edit')) || (record?.['kind'] === 'rcpt' && can('sales.edit'));

const MOVED = { fields: ['perAsset', 'assetAcc', 'accAcc'], modules: ['gl'] } as const;

/**
 * Changes of these fields alone are allowed to further modules: when a category moves to one account per asset, its own
 * accounts become headers.
 */
const SHARED_FIELDS: Readonly<Record<string, { fields: readonly string[]; modules: readonly ModuleOrRight[] }>> = {
  assets: MOVED,
  assetCats: MOVED,
  accounts: { fields: ['postable'], modules: ['assets', 'purch'] },
};

/** Whether a record has changed in these fields only. */
export function changesOnly({ before, after }: RecordChange, fields: readonly string[]): boolean {
  const names = Object.keys({ ...before, ...after });
  return !!before && !!after && names.every((name) => fields.includes(name) || same(before[name], after[name]));
}

/** Every module may open accounts, except for cash accounts, and renames those of single employees and assets. */
function takesNoModule(change: RecordChange): boolean {
  const { list, before, after } = change;
  if (list !== 'accounts') return false;
  return before ? !!(before['emp'] || before['fa']) && changesOnly(change, ['ar', 'en']) : !after?.['cash'];
}

/** The modules whose rights allow the change. */
export function modulesOf(change: RecordChange, { modules }: Collection): Modules {
  const record = (change.before ?? change.after) as AnyRecord;
  const all = typeof modules === 'function' ? modules(String(record['kind']), record) : modules;
  if (all === ANY_MODULE || takesNoModule(change)) return ANY_MODULE;
  const shared = SHARED_FIELDS[change.list];
  return shared && changesOnly(change, shared.fields) ? [...all, ...shared.modules] : all;
}

function isUnposted({ list, before }: RecordChange): boolean {
  const { unposted } = collectionOf(list) ?? {};
  return typeof unposted === 'function' ? unposted(before as never) : !!unposted;
}

/** Whether somebody may cancel the record with the right to post it. */
function mayTakeBack({ list, before }: RecordChange, { can }: Rights): boolean {
  const { gate, postersCancel } = collectionOf(list) ?? {};
  const isEnough = typeof postersCancel === 'function' ? postersCancel(before as never) : postersCancel;
  return !!isEnough && typeof gate === 'string' && can(`${gate}.post`);
}

/** Every user may hide the first steps. */
const hidesFirstSteps = ({ name, before, after }: MemberChange): boolean =>
  name === 'settings' && cjs({ ...(before as CompanySettings), onboardDone: true }) === cjs(after);

/** Balances of an earlier system are deleted when they are rejected, or by those who import them again. */
const dropsOpening = ({ before, after }: RecordChange, books: Books, { can }: Rights): boolean =>
  !after &&
  !!before?.['opening'] &&
  before['status'] === 'draft' &&
  (can('gl.create') || ['rejected', 'withdrawn'].includes(books.find('requests', String(before['pending'] ?? ''))?.status ?? ''));

/** The changes that the rights don't cover. Entries and stock moves are covered with their document. */
export function uncovered(
  { records, members }: Changeset,
  booksBefore: Books,
  booksAfter: Books,
  rights: Rights,
): { records: RecordChange[]; members: MemberChange[] } {
  if (!rights.worksAtAll) return { records, members: members.filter((change) => !hidesFirstSteps(change)) };
  const stockDocs = new Set(
    records.flatMap(({ list, before, after }) => (list === 'stockDocs' ? (before ?? after)?.['id'] : [])),
  );
  const covers = (change: RecordChange): boolean => {
    const { list, before, after } = change;
    const collection = collectionOf(list);
    if (!collection) return false;
    const modules = modulesOf(change, collection);
    if (dropsOpening(change, booksAfter, rights)) return true;
    // Customers don't become suppliers: reports find what they owe by their kind.
    if (typeof collection.modules === 'function' && before && after && before['kind'] !== after['kind']) return false;
    const takesBack = isCancellation(before, after) && !isUnposted(change);
    if (takesBack ? rights.cancelsIn(modules) || mayTakeBack(change, rights) : rights.worksIn(modules)) return true;
    const record = (after ?? before) as AnyRecord;
    if (list === 'moves') return stockDocs.has(documentOf(String(record['doc'])));
    if (list === 'entries') return followsDocument(change, booksBefore, booksAfter);
    return !!collection.follows?.(before as never, after as never, booksBefore, booksAfter);
  };
  return {
    records: records.filter((change) => !covers(change)),
    members: members.filter((change) => {
      if (change.name === 'settings') return !mayChangeSettings(change, rights);
      // A page enters the lists that a document of an older release lacks.
      if (collectionOf(change.name)) return false;
      const modules = Object.hasOwn(SINGLE, change.name) && SINGLE[change.name];
      return !modules || !rights.worksIn(modules);
    }),
  };
}

/** Whether the page made these changes by itself, to complete a document of an older release. They take no right. */
function completedByPage({ records, members }: ReturnType<typeof uncovered>): boolean {
  const nobody = rightsOf({ role: undefined, rules: [] });
  return (
    records.every((change) => (change.before ? completes(change.before, change.after) : takesNoModule(change))) &&
    members.every((change) =>
      change.name === 'settings'
        ? mayChangeSettings(change, nobody)
        : change.before === undefined || completes(change.before, change.after),
    )
  );
}

const OPENING = ['login', 'logout', 'support'];

/**
 * The changes without those that a page makes by itself when it opens a document of an older release, as far as the rights
 * don't cover them.
 */
export function withoutCompletions(changes: Changeset, booksBefore: Books, booksAfter: Books, rights: Rights): Changeset {
  const { records, members } = uncovered(changes, booksBefore, booksAfter, rights);
  if (!records.length && !members.length) return changes;
  const opened = changes.audit.length > 0 && changes.audit.every(({ act }) => OPENING.includes(act));
  if (!opened && !completedByPage({ records, members })) return changes;
  return {
    ...changes,
    records: changes.records.filter((change) => !records.includes(change)),
    members: changes.members.filter((change) => !members.includes(change)),
  };
}
