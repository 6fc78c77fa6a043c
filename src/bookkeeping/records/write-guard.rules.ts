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
export const bkDiff = (a: Values, b: Values): string[] =>
  [...new Set([...Object.keys(a), ...Object.keys(b)])].filter((name) => !same(a[name], b[name]));

/** Only the accountant changes the service settings. */
export function guardKey({ svc }: BkGuardContext): void {
  if (!svc) throw staffOnly();
}

/** The names under which a change was written: who has sent, written or confirmed something with it. */
function authorsIn(list: string, was: Existing, is: Values): Partial<BkStamp>[] {
  if (list === 'bkDocs' || list === 'bkMsgs') return was ? [] : [{ by: is['by'] as string, name: is['byName'] as string }];
  const stamps = (record: Existing): Values => ({
    sent: record?.['sent'],
    ack: record?.['ack'],
    ...(isRecord(record?.['steps']) && record['steps']),
  });
  const [before, after] = [stamps(was), stamps(is)];
  const confirmed = bkDiff(before, after)
    .filter((name) => after[name] != null)
    .map((name) => after[name] as BkStamp);
  const issued = (list === 'bkFilings' || list === 'bkReports') && !same(was?.['by'], is['by']);
  return issued ? [...confirmed, is as Partial<BkStamp>] : confirmed;
}

function checkAuthors(list: string, was: Existing, is: Values, { svc, user }: BkGuardContext): void {
  const { username, ar, en } = user;
  // The accountant's name has an addition that depends on the language.
  const isOwn = ({ by, name }: Partial<BkStamp>): boolean => by === username && (svc || !name || [ar, en].includes(name));
  if (!authorsIn(list, was, is).every(isOwn)) throw otherAuthor();
}

/** A client's user sends documents, changes them until the accountant takes them on, and answers questions. */
function checkDocument(was: Existing, is: Existing): void {
  const status = was?.['status'];
  if (!is) {
    if (status !== 'new') throw started();
    return;
  }
  const changed = bkDiff(was ?? {}, is);
  const touches = (names: readonly string[]): boolean => names.some((name) => changed.includes(name));
  const carries = !was && STAFF_ONLY.some((name) => is[name] != null);
  if (is['status'] !== 'new' || carries || (was && touches(STAFF_ONLY))) throw staffOnly();
  if (!was) {
    if (is['side'] !== 'c') throw staffOnly();
    return;
  }
  if (status !== 'new' && status !== 'query') throw inWork();
  if (touches(SENDER)) throw staffOnly();
}

/** Whether a client's user may make this change to a record other than a document. */
function isClients(list: string, was: Existing, is: Existing): boolean {
  if (!is) return false;
  const changesOnly = (name: string): boolean => !!was && bkDiff(was, is).every((changed) => changed === name);
  if (list === 'bkMsgs') return was ? was['side'] === 's' && changesOnly('seen') : is['side'] === 'c';
  if (list === 'bkReports') return changesOnly('ack') && !!is['ack'];
  if (list !== 'bkClose' || !is['sent']) return false;
  const { id, ym } = is;
  return was
    ? changesOnly('sent')
    : isYm(ym) && id === closeId(ym) && Object.keys(is).every((name) => ['id', 'ym', 'sent'].includes(name));
}

function checkRecord(list: string, was: Existing, is: Existing, { svc, bk, canAct }: BkGuardContext): void {
  if (!svc && !bk) throw notActive();
  if (is && (!isRecord(is) || cjs(is).length > LONGEST)) throw invalid();
  if (svc) return;
  if (!canAct) throw viewOnly();
  if (list === 'bkDocs') checkDocument(was, is);
  else if (!isClients(list, was, is)) throw staffOnly();
}

/** Refuses a change that the writer may not make: a creation without `was`, a deletion without `is`. */
export function guardOp(list: string, was: object | undefined, is: object | undefined, context: BkGuardContext): void {
  const [before, after] = [was as Existing, is as Existing];
  checkRecord(list, before, after, context);
  if (after) checkAuthors(list, before, after, context);
}

/** Refuses to add or take a file of a filing, a report or a document that the accountant has started on. */
export function guardFile(
  was: Attachment | undefined,
  is: Attachment | undefined,
  document: BkDoc | undefined,
  { svc }: BkGuardContext,
): void {
  const stays = is?.k === was?.k && is?.ref === was?.ref;
  const kind = [was?.k, is?.k].find((k) => k && BK_FILES.includes(k));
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
  const [before, after] = [previous, next].map((doc) => doc ?? ({} as CompanyData)) as [CompanyData, CompanyData];
  if (KEYS.some((key) => !same(membersOf(before)[key], membersOf(after)[key]))) guardKey(context);
  const guard = context.svc ? checkRecord : guardOp;
  for (const list of COLLS) {
    const idOf = (record: unknown): unknown => (isRecord(record) ? record['id'] : undefined);
    const [held, sent] = [before, after].map((doc) => listOf<Values>(doc, list)) as [Values[], Values[]];
    const known = new Map(held.map((record) => [idOf(record), record]));
    for (const record of sent) {
      const was = known.get(idOf(record));
      if (!was || !same(was, record)) guard(list, was, record, context);
    }
    const kept = new Set(sent.map(idOf));
    for (const record of held) if (!kept.has(idOf(record))) guard(list, record, undefined, context);
  }
}
