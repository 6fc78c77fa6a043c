import { same } from '../../src/cloud/merging/hash.rules.ts';
import { fail } from '../../src/kernel/texts.ts';
import type { ListName } from '../../src/ledger/books.ts';
import { COLLECTIONS, collectionOf } from '../../src/ledger/posting/collections.ts';
import type { Attachment } from '../../src/output/attachments/attachments.rules.ts';
import { notYours } from '../refusals.ts';
import type { Check } from './check.ts';
import { changesOnly } from './rights.ts';

/** Files, signatures and requests, which belong to whoever made them. */

/**
 * While its record exists, an attachment can be taken from it only by its uploader or an administrator. The files of a
 * request move to the record that comes of it. When it was rejected, its author sends them again with another one.
 */
export const checkFile: Check = ({ list, before, after }, { booksAfter, writer: { id, username, role } }) => {
  if (list === 'attachments' && !before && after?.['by'] !== username) throw notYours();
  const file = before as Attachment | undefined;
  if (list !== 'attachments' || !file?.ref || file.by === username || role?.id === 'admin') return;
  const { status = 'pending', result, by } = (file.k === 'request' && booksAfter.find('requests', file.ref)) || {};
  const moves = status === 'approved' ? after?.['ref'] === result : status !== 'pending' && by === id;
  if (after && (moves || (after['ref'] === file.ref && after['k'] === file.k))) return;
  if (COLLECTIONS.some(({ name }) => booksAfter.find(name as ListName, file.ref ?? '')))
    fail('حذف المرفق متاح لمن رفعه أو لمدير النظام', 'Only the uploader or an administrator can delete this attachment');
};

/** Who has made a record or a part of it, such as a step of a request or the handover of goods. */
function* signaturesIn(value: unknown): Generator<unknown> {
  if (typeof value !== 'object' || !value) return;
  if ('by' in value) yield value.by;
  for (const part of Object.values(value)) yield* signaturesIn(part);
}

/** What a decision changes on the request of an employee. */
const DECISION = ['status', 'steps', 'leave', 'loan'];

/** Employees ask for leave or an advance in their portal. Others only decide what was asked, and add to its steps. */
export const checkAsked: Check = (change) => {
  if (change.list !== 'hrReqs') return;
  const [earlier, present] = [change.before, change.after].map((record) => (record?.['steps'] ?? []) as unknown[]);
  if (!changesOnly(change, DECISION) || !same(present?.slice(0, earlier?.length), earlier)) throw notYours();
};

/** Scans can be changed or deleted only by the user who made them, and nobody signs in the name of somebody else. */
export const checkAuthor: Check = ({ list, before, after }, { writer: { id, username } }) => {
  const author = collectionOf(list)?.author;
  if (author && [before, after].some((record) => record && record[author] !== username)) throw notYours();
  // The history of receipts and payments has names as they are shown.
  if (list === 'vouchers') return;
  const known = new Map<unknown, number>();
  for (const by of signaturesIn(before)) known.set(by, (known.get(by) ?? 0) + 1);
  for (const by of signaturesIn(after)) {
    const left = known.get(by) ?? 0;
    known.set(by, left - 1);
    if (left <= 0 && by && by !== username && by !== id) throw notYours();
  }
};
