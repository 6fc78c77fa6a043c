import { cclone, cjs } from '../src/cloud/hash.rules.ts';
import { isRecord, largest } from '../src/cloud/merge.rules.ts';
import { fail, ltr } from '../src/kernel/texts.ts';
import { AUDIT_LONGEST } from '../src/ledger/audit.ts';
import { COLLECTIONS, MANAGED, SINGLE, UNGATED } from '../src/ledger/collections.ts';
import type { Account, CompanyData, JournalEntry, StockMove } from '../src/ledger/records.ts';
import { isNamed, NAMED, namesIn } from '../src/ledger/references.ts';
import { ensureTaxes } from '../src/ledger/taxes.ts';
import type { Attachment } from '../src/output/attachments.rules.ts';
import { type ApprovalRequest, mayDecide, RTYPES } from '../src/tenancy/requests.rules.ts';
import { type ApprovalRule, MODS, type Role, roleCan } from '../src/tenancy/roles.rules.ts';
import { checkLasting, ends, isOfDocument } from './posted-rules.ts';
import { notYours } from './refusals.ts';

/**
 * What somebody may make of a company document. The page asks the same before, so that nobody who works
 * with it meets a refusal here; but the page is no guard.
 */

export interface Writer {
  id: string;
  username: string;
  /** None when the role is gone. */
  role: Role | undefined;
  rules: readonly ApprovalRule[];
  /** The whole document was sent, as after a restore. */
  whole?: boolean;
  /** One of the operator's people, in the subscriber's books for support. */
  support?: true;
}

type Rec = Record<string, unknown>;

interface Change {
  /** The member of the document. */
  name: string;
  was?: Rec;
  is?: Rec;
}

export const keyOf = (one: unknown): unknown => (one as Rec)?.['id'] ?? (one as Rec)?.['code'] ?? cjs(one);

/** What has changed. Records that are the same objects in both documents have not. */
function changesOf(before: CompanyData, after: CompanyData): Change[] {
  const [b, a] = [before, after] as unknown as [Rec, Rec];
  return [...new Set([...Object.keys(b), ...Object.keys(a)])].flatMap((name): Change[] => {
    const [was, is] = [b[name], a[name]];
    if (was === is || name === 'audit' || name === 'seq') return [];
    if (!(Array.isArray(was ?? []) && Array.isArray(is ?? []))) return [{ name, was: was as Rec, is: is as Rec }];
    const [had, has] = [new Set<Rec>(was as Rec[]), new Set<Rec>(is as Rec[])];
    const gone = new Map([...had].filter((one) => !has.has(one)).map((one) => [keyOf(one), one]));
    const came = [...has].filter((one) => !had.has(one)).map((one): Change => ({ name, was: gone.get(keyOf(one)), is: one }));
    for (const one of came) gone.delete(keyOf(one.is));
    return [...came, ...[...gone.values()].map((one) => ({ name, was: one }))];
  });
}

/** Whether the new value only adds what was not there: that is what a page does by itself when it opens an older document. */
const completes = (was: unknown, is: unknown): boolean =>
  cjs(was) === cjs(is) || (isRecord(was) && isRecord(is) && Object.keys(was).every((name) => completes(was[name], is[name])));

/** What a role may do, and what it may approve because a rule names it. */
export function rightsOf({ role, rules }: Pick<Writer, 'role' | 'rules'>) {
  const can = (right: string): boolean => roleCan(role, right);
  const approves = (module: string): boolean =>
    rules.some((rule) => RTYPES[rule.type]?.module === module && rule.roles.includes(role?.id ?? ''));
  const works = (module: string): boolean =>
    approves(module) ||
    role?.id === 'admin' ||
    !!role?.perms.some((right) => right.startsWith(`${module}.`) && !right.endsWith('.view'));
  // Production takes back its stock documents with the right to post them.
  const cancels = (module: string): boolean => can(`${module}.cancel`) || (module === 'inv' && can('inv.post'));
  return { can, approves, works, cancels, worksAtAll: MODS.some((mod) => works(mod.k)) };
}

type Rights = ReturnType<typeof rightsOf>;

function mayChangeSettings(before: CompanyData, after: CompanyData, { can }: Rights): boolean {
  // The rate of imported services follows the standard rate when a document is opened.
  const was = ensureTaxes({ settings: cclone(before.settings) } as CompanyData).settings as unknown as Rec;
  const is = after.settings as unknown as Rec;
  return (
    (can('setup.manage') ||
      // The first document of a kind brings the prefix of its numbers.
      MANAGED.every((name) => (name === 'prefixes' ? completes(was[name], is[name]) : cjs(was[name]) === cjs(is[name])))) &&
    (can('users.manage') || !was['allowAdminSelf'] === !is['allowAdminSelf'])
  );
}

/** The modules whose rights a change takes; none: those in any module. */
function modulesOf({ name, was, is }: Change): readonly string[] {
  // New accounts come with whatever needs them, and the own accounts of assets and employees go along with these.
  const { emp, fa } = (was ?? {}) as Partial<Account>;
  if (name === 'accounts') return was && !emp && !fa ? ['gl', 'assets', 'purch', 'hr'] : [];
  const { modules = SINGLE[name] ?? [] } = COLLECTIONS.find((list) => list.name === name) ?? {};
  return typeof modules === 'function' ? modules(String((was ?? is)?.['kind'])) : modules;
}

/** The changes that the rights do not cover. Entries and moves pass with the document they belong to. */
function beyond(changes: readonly Change[], before: CompanyData, after: CompanyData, rights: Rights): Change[] {
  if (!rights.worksAtAll) return [...changes];
  const moved = new Set(changes.flatMap(({ name, was, is }) => (name === 'stockDocs' ? (was ?? is)?.['id'] : [])));
  return changes.filter((change) => {
    const { name, was, is } = change;
    if (name === 'settings') return !mayChangeSettings(before, after, rights);
    const modules = modulesOf(change);
    if (!modules.length || modules.some(ends(was, is) ? rights.cancels : rights.works)) return false;
    const one = (is ?? was) as unknown;
    if (name === 'moves') return !moved.has((one as StockMove).doc.replace(/:x$/, ''));
    return name !== 'entries' || !isOfDocument(one as JournalEntry, before, after);
  });
}

/**
 * Whether the page has made the changes by itself: on opening an older document it brings it up to date.
 * Nobody is refused for that. What the user may not change is left out.
 */
function madeByPage(changes: readonly Change[], before: CompanyData, after: CompanyData): boolean {
  const known = new Set(before.audit);
  const done = after.audit.filter((one) => !known.has(one));
  if (done.length && done.every((one) => ['login', 'logout', 'support'].includes(one.act))) return true;
  const nobody = rightsOf({ role: undefined, rules: [] });
  return changes.every(({ name, was, is }) =>
    name === 'settings' ? mayChangeSettings(before, after, nobody) : was ? completes(was, is) : name === 'accounts',
  );
}

function leaveOut(changes: readonly Change[], before: CompanyData, after: CompanyData): CompanyData {
  const old = before as unknown as Rec;
  const next = new Map<string, unknown>(Object.entries(after));
  for (const { name, was, is } of changes) {
    const list = (next.get(name) ?? []) as unknown[];
    if (!Array.isArray(old[name] ?? list)) next.set(name, was);
    else next.set(name, is ? list.flatMap((one) => (one === is ? (was ?? []) : [one])) : [...list, was]);
  }
  return Object.fromEntries([...next].filter(([, value]) => value !== undefined)) as unknown as CompanyData;
}

/** Refuses what the writer may not do. Gives the document that may be stored. */
export function checkChange(before: CompanyData, after: CompanyData, writer: Writer): CompanyData {
  const rights = rightsOf(writer);
  if (!before.created) return after;
  if (before.created !== after.created) {
    // Another origin: the books were begun anew, or a backup took their place.
    if (!rights.can('setup.manage')) throw notYours();
    return after;
  }
  const restores = writer.whole && rights.can('setup.manage');
  const changes = changesOf(before, after);
  const refused = beyond(changes, before, after, rights);
  if (refused.length) {
    if (!madeByPage(refused, before, after)) throw notYours();
    return checkChange(before, leaveOut(refused, before, after), writer);
  }
  checkOnce(changes, after);
  if (!restores) checkNamed(changes, after);
  for (const change of changes) {
    checkPosting(change, rights);
    if (!restores) {
      const { name, was, is } = change;
      checkLasting(name, was, is, rights.can(`${was?.['kind'] === 'pay' ? 'purch' : 'sales'}.edit`));
      if (name === 'entries') checkEntry(change, before, after, rights);
      if (name === 'attachments') checkFile(change, after, writer);
    }
    if (change.name === 'requests' && !restores) checkRequest(change, before, writer);
  }
  return restores ? after : withTrail(before, after, writer, rights);
}

/** The trail only grows, by what its writer has done, and no counter goes back. */
function withTrail(before: CompanyData, after: CompanyData, { username, support }: Writer, { worksAtAll }: Rights): CompanyData {
  const known = new Set(before.audit);
  const did = after.audit
    .filter((one) => !known.has(one))
    .map((one) => (support || ['system', username].includes(one.user) ? one : { ...one, user: username }));
  const audit = [...before.audit, ...did].slice(-AUDIT_LONGEST);
  return { ...after, audit, seq: worksAtAll ? largest(before.seq, after.seq) : before.seq };
}

const isValid = (one: Rec | undefined): boolean => !!one && !['draft', undefined].includes(one['status'] as string);

/**
 * Drafts that the approval gate lets become valid, and the module whose right to post they need. Receipts,
 * payments and stock documents are never drafts, and other documents post them without the gate.
 */
const GATED: Record<string, string> = { sales: 'sales', bills: 'purch', payrolls: 'hr', entries: 'gl' };

function checkPosting({ name, was, is }: Change, { can, approves }: Rights): void {
  const module = GATED[name];
  if (!module || isValid(was) || !isValid(is)) return;
  // Only manual entries are drafts of their own; the others follow their documents.
  if (name === 'entries' && (is as unknown as JournalEntry).src?.t !== 'manual') return;
  const free = UNGATED.some((test) => test(name, is as Rec)) && can(`${module}.create`);
  if (!free && !can(`${module}.post`) && !approves(module)) throw notYours();
}

/** A posted entry stays as it is. A new one is that of a document, or takes rights in the ledger; none comes into the locked period. */
function checkEntry({ was, is }: Change, before: CompanyData, after: CompanyData, { can, approves }: Rights): void {
  const core = (one: JournalEntry | undefined): string =>
    cjs(one && [one.no, one.date, one.status, one.lines?.map(({ acc, dr, cr, ct }) => [acc, dr, cr, ct])]);
  const [old, entry] = [was, is] as unknown as [JournalEntry | undefined, JournalEntry | undefined];
  const free = can('gl.post') || approves('gl') || (can('gl.cancel') && !!(entry?.reversalOf || entry?.reversedBy));
  const anew = entry?.status === 'posted' && (old?.status !== 'posted' || old.reversedBy !== entry.reversedBy);
  if (anew && !free && isOfDocument(entry, before, after) === false) throw notYours();
  if (old?.status === 'posted') {
    if (core(old) !== core(entry)) fail('لا يمكن تعديل قيد مرحّل', 'Posted entries cannot be edited');
    return;
  }
  const lock = [before, after].map((doc) => doc.settings.lockDate || '').sort()[1] as string;
  if (entry?.status === 'posted' && entry.date <= lock && !can('setup.manage'))
    fail(
      `الفترة مقفلة حتى ${ltr(lock)}. لا يمكن التسجيل بتاريخ ${ltr(entry.date)}`,
      `The period is locked through ${lock}. Cannot post on ${entry.date}`,
    );
}

/** The files of a record stay while there is the record, but for who has uploaded them and for administrators. */
function checkFile({ was, is }: Change, after: CompanyData, { username, role }: Writer): void {
  const file = was as unknown as Attachment | undefined;
  if (!file?.ref || is || file.by === username || role?.id === 'admin') return;
  const has = (list: unknown): boolean => Array.isArray(list) && list.some((one) => one?.id === file.ref);
  if (Object.values(after).some(has))
    fail('حذف المرفق متاح لمن رفعه أو لمدير النظام', 'Only the uploader or an administrator can delete this attachment');
}

/** A request is filed in one's own name, stays as it was filed and is decided once, by who may. */
function checkRequest({ was, is }: Change, before: CompanyData, { id, role, support }: Writer): void {
  const [old, one] = [was, is] as unknown as [ApprovalRequest | undefined, ApprovalRequest | undefined];
  const filed = ({ type, amount, ref, payload, by, roles }: ApprovalRequest): string =>
    cjs([type, amount, ref, payload, by, roles]);
  if (
    !one ||
    !Object.hasOwn(RTYPES, one.type) ||
    (old ? filed(old) !== filed(one) : !support && one.by !== id) ||
    !['pending', one.status].includes(old?.status ?? 'pending')
  )
    fail('الطلب غير متاح', 'Request is not available');
  if (one.status === 'pending' || one.status === old?.status) return;
  if (one.status !== 'withdrawn' && !mayDecide(one, id, role, !!before.settings.allowAdminSelf))
    fail('لا تملك صلاحية اعتماد هذا الطلب', 'You are not authorised to approve this request');
  if (one.status === 'withdrawn' && one.by !== id && role?.id !== 'admin')
    fail('يسحب الطلب من أنشأه فقط', 'Only the requester can withdraw');
}

/** What two people may do at the same moment, each with a sound copy, and what may yet happen only once. */
function checkOnce(changes: readonly Change[], after: CompanyData): void {
  const lists = after as unknown as Record<string, Rec[] | undefined>;
  const issued: Record<string, string> = { sale: 'sales', bill: 'bills', payroll: 'payrolls' };
  const periods: Record<string, string> = { depRuns: 'period', payrolls: 'period', vatReturns: 'from' };
  for (const { name, was, is } of changes) {
    if (was || !is || is['status'] === 'cancelled') continue;
    const { src, id } = is as unknown as JournalEntry;
    const doc = name === 'entries' && src ? lists[issued[src.t] ?? '']?.find((one) => one['id'] === src.id) : undefined;
    const period = periods[name];
    const again = period && lists[name]?.some((one) => one !== is && one['status'] !== 'cancelled' && one[period] === is[period]);
    if ((doc && doc['je'] !== id) || again) fail('سبقك مستخدم آخر إلى العملية نفسها', 'Another user has already done the same');
  }
}

/** One deletes a customer or an item while another puts it into a document: whoever comes second is refused. */
function checkNamed(changes: readonly Change[], after: CompanyData): void {
  const lists = after as unknown as Record<string, Rec[] | undefined>;
  for (const { name, was, is } of changes)
    if (was && !is && isNamed(name, String(was['id']), after))
      fail(
        `لا يمكن حذف ${was['code'] ?? 'هذا السجل'}، فقد استعمله مستخدم آخر قبل قليل`,
        `Another user has used ${was['code'] ?? 'this record'} meanwhile, so it cannot be deleted`,
      );
  for (const [master, places] of Object.entries(NAMED)) {
    const came = changes.flatMap(({ name, was, is }) =>
      places.flatMap((place) => {
        const before = place[0] === name ? namesIn(was, place) : [];
        return place[0] === name && is ? namesIn(is, place).filter((id) => id && !before.includes(id)) : [];
      }),
    );
    const there = came.length ? new Set(lists[master]?.map((one) => one['id'])) : undefined;
    if (came.some((id) => !there?.has(id)))
      fail('حذف مستخدم آخر سجلاً اخترته في هذه العملية', 'Another user has deleted a record that you chose here');
  }
}
