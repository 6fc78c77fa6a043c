import type { RefusedRecord } from '../../src/cloud/contract.ts';
import type { Changeset, RecordChange } from '../../src/cloud/merging/changesets.rules.ts';
import { cjs } from '../../src/cloud/merging/hash.rules.ts';
import { fail, ltr, TErr } from '../../src/kernel/texts.ts';
import { type AnyRecord, type Books, keyIn, type ListName } from '../../src/ledger/books.ts';
import { isRevaluation } from '../../src/ledger/documents/exchange.ts';
import { COLLECTIONS, collectionOf, UNGATED } from '../../src/ledger/posting/collections.ts';
import { originOf } from '../../src/ledger/posting/document-entries.ts';
import { itemAccs } from '../../src/ledger/posting/item-accounts.ts';
import { CASH_LINE } from '../../src/ledger/posting/lines.ts';
import type { JournalEntry } from '../../src/ledger/records.ts';
import type { Attachment } from '../../src/output/attachments/attachments.rules.ts';
import { type ApprovalRequest, mayDecide, mayWithdraw, RTYPES } from '../../src/tenancy/requests.rules.ts';
import { notYours } from '../refusals.ts';
import { checkLasting, isDraft } from './posted-rules.ts';
import { coveredBy, type Rights, rightsOf, type Writer } from './rights.ts';
import { guardMember, guardRecord } from './service-guard.ts';

/** What somebody may make of a company's books, record by record. */

interface Context {
  before: Books;
  after: Books;
  writer: Writer;
  rights: Rights;
  /** The date through which the periods were locked at the least while the writer made these changes. */
  lock: string;
}

type Check = (change: RecordChange, context: Context) => void;

const isValid = (record: AnyRecord | undefined): boolean => !!record?.['status'] && !isDraft(record);

const checkPosting: Check = ({ list, was, is }, { after, rights: { can, approves } }) => {
  const { gate, isThrough = isValid } = collectionOf(list) ?? {};
  const module = typeof gate === 'function' ? is && gate(is) : gate;
  if (!module || !is || !isThrough(is as never) || (was && isThrough(was as never))) return;
  // Only manual entries are drafts of their own; the others follow their documents.
  if (list === 'entries' && (is as unknown as JournalEntry).src?.t !== 'manual') return;
  const isUngated =
    UNGATED.some((test) => test(list, is as AnyRecord)) ||
    (list === 'entries' && isRevaluation(is as unknown as JournalEntry, after));
  const isFree = isUngated && can(`${module}.create`);
  if (!isFree && !can(`${module}.post`) && !approves(module)) throw notYours();
};

/** What a posted entry says. */
const entryCore = ({ no, date, status, src, lines }: JournalEntry): string =>
  cjs([no, date, status, src, lines.map(({ acc, dr, cr, ct }) => [acc, dr, cr, ct])]);

/** A posted entry stays as it is. A new one is that of a document, or takes rights in the ledger; none comes into the locked period. */
const checkEntry: Check = (change, { before, after, rights: { can, approves }, lock }) => {
  if (change.list !== 'entries') return;
  const [was, is] = [change.was, change.is] as unknown as [JournalEntry | undefined, JournalEntry | undefined];
  if (was?.status === 'posted') {
    if (!is || entryCore(was) !== entryCore(is)) fail('لا يمكن تعديل قيد مرحّل', 'Posted entries cannot be edited');
    return;
  }
  if (is?.status !== 'posted') return;
  const origin = originOf(is, before, after);
  if (origin === 'unknown')
    fail(
      `القيد ${is.no} لا يطابق ما يرحّله مستنده. قد تكون الحسابات تغيّرت في الوقت نفسه: رحّل المستند من جديد`,
      `Entry ${is.no} is not what its document posts. Accounts may have changed meanwhile: post the document again`,
    );
  const mayWrite =
    can('gl.post') || approves('gl') || (can('gl.cancel') && !!is.reversalOf) || (can('gl.create') && isRevaluation(is, after));
  if (origin === 'manual' && !mayWrite) throw notYours();
  if (is.date <= lock)
    fail(
      `الفترة مقفلة حتى ${ltr(lock)}. لا يمكن التسجيل بتاريخ ${ltr(is.date)}`,
      `The period is locked through ${lock}. Cannot post on ${is.date}`,
    );
};

/** An item in stock keeps its inventory account when it moves to another category. */
const checkItem: Check = ({ list, was, is }, { before, after }) => {
  if (list !== 'items' || !was || !is || was['cat'] === is['cat']) return;
  const id = String(is['id']);
  const account = itemAccs(id, before).inv;
  if (account !== itemAccs(id, after).inv && before.sum('value', id) && after.sum('value', id))
    fail(
      `للصنف رصيد مخزون على الحساب ${account}، والتصنيف الجديد على حساب آخر`,
      `The item has stock on account ${account}, and the new category uses another account`,
    );
};

/** Receipts and payments move money in and out of cash accounts, invoices and bills never do. */
const checkCash: Check = ({ list, was, is }, { after }) => {
  const isCash = (account: unknown): boolean => !!after.find('accounts', String(account))?.cash;
  if (list === 'vouchers' && is && is['method'] !== was?.['method'] && !isCash(is['method']))
    fail('اختر الصندوق أو البنك', 'Choose a cash or bank account');
  const isPosted = (list === 'sales' || list === 'bills') && !isValid(was) && isValid(is);
  if (isPosted && ((is?.['lines'] ?? []) as AnyRecord[]).some((line) => isCash(line['acc']))) fail(...CASH_LINE);
};

/** The files of a record stay while the record does, except for the uploader and administrators. */
const checkFile: Check = ({ list, was, is }, { after, writer: { username, role } }) => {
  const file = was as Attachment | undefined;
  if (list !== 'attachments' || !file?.ref || is || file.by === username || role?.id === 'admin') return;
  if (COLLECTIONS.some(({ name }) => after.find(name as ListName, file.ref ?? '')))
    fail('حذف المرفق متاح لمن رفعه أو لمدير النظام', 'Only the uploader or an administrator can delete this attachment');
};

/** Nobody deletes the scans of others. */
const checkAuthor: Check = ({ list, was, is }, { writer: { username } }) => {
  const author = collectionOf(list)?.author;
  if (author && was && !is && was[author] !== username) throw notYours();
};

/** A request is filed in one's own name, stays as it was filed and is decided once, by those who may and in their name. */
const checkRequest: Check = ({ list, was, is }, { before, after, writer }) => {
  const { id, support } = writer;
  if (list !== 'requests') return;
  const [old, request] = [was, is] as unknown as [ApprovalRequest | undefined, ApprovalRequest | undefined];
  const filed = ({ type, amount, ref, payload, by, roles }: ApprovalRequest): string =>
    cjs([type, amount, ref, payload, by, roles]);
  if (
    !request ||
    !Object.hasOwn(RTYPES, request.type) ||
    (old ? old.status !== 'pending' || filed(old) !== filed(request) : !support && request.by !== id) ||
    (request.status !== 'pending' && !support && request.decidedBy !== id)
  )
    fail('الطلب غير متاح', 'Request is not available');
  if (request.status === 'pending') return;
  // Who may decide own requests may also have switched that on in the same upload.
  const mayDecideOwn = [before, after].some(({ settings }) => (settings as { allowAdminSelf?: boolean }).allowAdminSelf);
  if (request.status !== 'withdrawn' && !mayDecide(request, writer, mayDecideOwn))
    fail('لا تملك صلاحية اعتماد هذا الطلب', 'You are not authorised to approve this request');
  if (request.status === 'withdrawn' && !mayWithdraw(request, writer))
    fail('يسحب الطلب من أنشأه فقط', 'Only the requester can withdraw');
};

/** Documents name who has approved them: nobody signs for somebody else. */
const checkApprover: Check = ({ was, is }, { writer: { id, support } }) => {
  const approver = is?.['approvedBy'];
  if (approver && approver !== was?.['approvedBy'] && approver !== id && !support) throw notYours();
};

const checkDocument: Check = (change, { rights: { can } }) =>
  checkLasting(change, can(`${change.was?.['kind'] === 'pay' ? 'purch' : 'sales'}.edit`));

const checkService: Check = (change, { before, writer }) => guardRecord(change, before, writer);

const CHECKS: readonly Check[] = [
  checkPosting,
  checkDocument,
  checkEntry,
  checkItem,
  checkCash,
  checkFile,
  checkAuthor,
  checkRequest,
  checkApprover,
  checkService,
];

/** A record of an upload that can't stand, with the reason. */
export interface Refused extends Pick<RefusedRecord, 'c' | 'id'> {
  error: TErr;
}

const partOf = ({ list, was, is }: RecordChange): Omit<Refused, 'error'> => ({
  c: list,
  id: keyIn(list, (is ?? was) as AnyRecord),
});

export const refusedChange = (change: RecordChange, error: TErr): Refused => ({ ...partOf(change), error });

/** An upload may post into a month and lock it afterwards, or unlock a month, post into it and lock it again. */
function lowestLock({ audit }: Changeset, before: Books, after: Books, { can }: Rights): string {
  const moves = can('setup.manage') ? audit.filter(({ act, what }) => what === 'period' && ['lock', 'unlock'].includes(act)) : [];
  const dates = [before, after].map(({ settings }) => settings.lockDate || '');
  return [...dates, ...moves.map(({ act, ref }) => (act === 'lock' ? (ref ?? '') : ''))].sort()[0] as string;
}

/** What may be stored of an upload, and what the writer may not do. */
export function permitted(
  changes: Changeset,
  before: Books,
  after: Books,
  writer: Writer,
): { changes: Changeset; refused: Refused[] } {
  const rights = rightsOf(writer);
  const covered = coveredBy(rights, changes, before, after);
  const refused = [
    ...covered.refused.map((change) => refusedChange(change, notYours())),
    ...covered.refusedMembers.map(({ name }) => ({ c: name, id: '', error: notYours() })),
  ];
  if (refused.length) return { changes, refused };
  const lock = lowestLock(changes, before, after, rights);
  const attempt = (part: Omit<Refused, 'error'>, check: () => void): void => {
    try {
      check();
    } catch (error) {
      if (!(error instanceof TErr)) throw error;
      refused.push({ ...part, error });
    }
  };
  for (const change of covered.changes.records)
    attempt(partOf(change), () => {
      for (const check of CHECKS) check(change, { before, after, writer, rights, lock });
    });
  for (const change of covered.changes.members) attempt({ c: change.name, id: '' }, () => guardMember(change, writer));
  return { changes: covered.changes, refused };
}
