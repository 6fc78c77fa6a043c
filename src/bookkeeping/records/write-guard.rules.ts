import { cjs, same } from '../../cloud/merging/hash.rules.ts';
import { isRecord } from '../../cloud/merging/merge.rules.ts';
import { type CompanyData, listOf, membersOf, type User } from '../../kernel/state.ts';
import { TErr } from '../../kernel/texts.ts';
import type { Attachment } from '../../output/attachments/attachments.rules.ts';
import { BK_FILES, type BkDoc, type BkStamp, COLLS, closeId, isYm, KEYS } from './records.rules.ts';

/**
 * Who may write which records of the service. The server asks it for every change of a company document; the page
 * offers only what it allows.
 */

type Values = Readonly<Record<string, unknown>>;
type Existing = Values | undefined;

/** A refusal, with the status that the server answers with. */
export class Err extends TErr {
  readonly status: 400 | 403;
  constructor(status: 400 | 403, ar: string, en: string) {
    super(ar, en);
    this.status = status;
  }
}

export interface BkGuardContext {
  /** One of the operator's people works for the client. */
  svc: boolean;
  /** The client has a bookkeeping package. */
  bk: boolean;
  /** The writer may create service records. */
  canAct: boolean;
  /** The writer, as records name their author. */
  user: Pick<User, 'username' | 'ar' | 'en'>;
}

const STAFF_ONLY = ['doneBy', 'doneAt', 'doneName', 'ref', 'staffNote'];
/** What tells the sender of a document. */
const SENDER = ['id', 'at', 'by', 'byName', 'side'];
const LONGEST = 20_000;

const notActive = (): Err =>
  new Err(403, 'خدمة إمساك الدفاتر غير مفعلة لهذه الشركة', 'The bookkeeping service is not active for this company');
const invalid = (): Err => new Err(400, 'سجل غير صالح', 'Invalid record');
const viewOnly = (): Err => new Err(403, 'صلاحيتك للعرض فقط', 'Your access is view only');
const inWork = (): Err =>
  new Err(403, 'المستند عند المحاسب ولا يمكن تعديله', 'The accountant is working on this document; it cannot be changed');
const started = (): Err =>
  new Err(403, 'لا يمكن حذف مستند بدأ المحاسب العمل عليه', 'A document the accountant has started on cannot be deleted');
const staffOnly = (): Err =>
  new Err(403, 'هذا الإجراء للمحاسب المسؤول عن خدمة الدفاتر', 'Only the service accountant can do this');
const otherAuthor = (): Err => new Err(403, 'لا يمكن الكتابة باسم مستخدم آخر', 'You cannot write in the name of another user');

/** The members whose values differ. */
const bkDiff = (a: Values, b: Values): string[] =>
  [...new Set([...Object.keys(a), ...Object.keys(b)])].filter((name) => !same(a[name], b[name]));

/** Only the accountant changes the service settings. */
export function guardKey({ svc }: BkGuardContext): void {
  if (!svc) throw staffOnly();
}

/** The names under which a change was written: who has sent, written or confirmed something with it. */
function authorsIn(list: string, before: Existing, after: Values): Partial<BkStamp>[] {
  if (list === 'bkDocs' || list === 'bkMsgs')
    return before ? [] : [{ by: after['by'] as string, name: after['byName'] as string }];
  const stamps = (record: Existing): Values => ({
    sent: record?.['sent'],
    ack: record?.['ack'],
    ...(isRecord(record?.['steps']) && record['steps']),
  });
  const [earlier, later] = [stamps(before), stamps(after)];
  const confirmed = bkDiff(earlier, later)
    .filter((name) => later[name] != null)
    .map((name) => later[name] as BkStamp);
  const issued = (list === 'bkFilings' || list === 'bkReports') && !same(before?.['by'], after['by']);
  return issued ? [...confirmed, after as Partial<BkStamp>] : confirmed;
}

function checkAuthors(list: string, before: Existing, after: Values, { svc, user }: BkGuardContext): void {
  const { username, ar, en } = user;
  // The accountant's name has an addition that depends on the language.
  const isOwn = ({ by, name }: Partial<BkStamp>): boolean => by === username && (svc || !name || [ar, en].includes(name));
  if (!authorsIn(list, before, after).every(isOwn)) throw otherAuthor();
}

/** A client's user sends documents, changes them until the accountant takes them on, and answers questions. */
function checkDocument(before: Existing, after: Existing): void {
  const status = before?.['status'];
  if (!after) {
    if (status !== 'new') throw started();
    return;
  }
  const changed = bkDiff(before ?? {}, after);
  const touches = (names: readonly string[]): boolean => names.some((name) => changed.includes(name));
  const carries = !before && STAFF_ONLY.some((name) => after[name] != null);
  if (after['status'] !== 'new' || carries || (before && touches(STAFF_ONLY))) throw staffOnly();
  if (!before) {
    if (after['side'] !== 'c') throw staffOnly();
    return;
  }
  if (status !== 'new' && status !== 'query') throw inWork();
  if (touches(SENDER)) throw staffOnly();
}

/** Whether a client's user may make this change to a record other than a document. */
function isClients(list: string, before: Existing, after: Existing): boolean {
  if (!after) return false;
  const changesOnly = (name: string): boolean => !!before && bkDiff(before, after).every((changed) => changed === name);
  if (list === 'bkMsgs') return before ? before['side'] === 's' && changesOnly('seen') : after['side'] === 'c';
  if (list === 'bkReports') return changesOnly('ack') && !!after['ack'];
  if (list !== 'bkClose' || !after['sent']) return false;
  const { id, ym } = after;
  return before
    ? changesOnly('sent')
    : isYm(ym) && id === closeId(ym) && Object.keys(after).every((name) => ['id', 'ym', 'sent'].includes(name));
}

function checkRecord(list: string, before: Existing, after: Existing, { svc, bk, canAct }: BkGuardContext): void {
  if (!svc && !bk) throw notActive();
  if (after && (!isRecord(after) || cjs(after).length > LONGEST)) throw invalid();
  if (svc) return;
  if (!canAct) throw viewOnly();
  if (list === 'bkDocs') checkDocument(before, after);
  else if (!isClients(list, before, after)) throw staffOnly();
}

/** Refuses a change that the writer may not make: a creation without `before`, a deletion without `after`. */
export function guardOp(list: string, before: object | undefined, after: object | undefined, context: BkGuardContext): void {
  const [earlier, later] = [before as Existing, after as Existing];
  checkRecord(list, earlier, later, context);
  if (later) checkAuthors(list, earlier, later, context);
}

/** Refuses to add or take a file of a filing, a report or a document that the accountant has started on. */
export function guardFile(
  before: Attachment | undefined,
  after: Attachment | undefined,
  document: BkDoc | undefined,
  { svc }: BkGuardContext,
): void {
  const stays = after?.k === before?.k && after?.ref === before?.ref;
  const kind = [before?.k, after?.k].find((k) => k && BK_FILES.includes(k));
  if (svc || stays || !kind) return;
  if (kind !== 'bkdoc') throw staffOnly();
  if (document && document.status !== 'new' && document.status !== 'query') throw inWork();
}

/**
 * Refuses a whole document that changes what the writer may not change. A backup that the accountant restores brings
 * records of other people.
 */
export function checkDoc(
  previous: CompanyData | null | undefined,
  next: CompanyData | null | undefined,
  context: BkGuardContext,
): void {
  const [earlier, later] = [previous, next].map((doc) => doc ?? ({} as CompanyData)) as [CompanyData, CompanyData];
  if (KEYS.some((key) => !same(membersOf(earlier)[key], membersOf(later)[key]))) guardKey(context);
  const guard = context.svc ? checkRecord : guardOp;
  for (const list of COLLS) {
    const idOf = (record: unknown): unknown => (isRecord(record) ? record['id'] : undefined);
    const [held, sent] = [earlier, later].map((doc) => listOf<Values>(doc, list)) as [Values[], Values[]];
    const known = new Map(held.map((record) => [idOf(record), record]));
    for (const record of sent) {
      const before = known.get(idOf(record));
      if (!before || !same(before, record)) guard(list, before, record, context);
    }
    const kept = new Set(sent.map(idOf));
    for (const record of held) if (!kept.has(idOf(record))) guard(list, record, undefined, context);
  }
}
