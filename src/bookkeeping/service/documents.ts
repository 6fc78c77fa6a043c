/*
 * Changes the client's documents in S: sending, deciding, replying and withdrawing. A document
 * starts as "new", the accountant's decisions move it on, and a client's edit makes it "new"
 * again. Each operation checks its conditions before it writes and ends with an audit entry;
 * questions and replies also go into the message thread.
 */
import { keep } from '../../kernel/atomic.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import type { Attachment } from '../../output/attachments/attachments.rules.ts';
import { attList } from '../../output/attachments/attachments.ts';
import { type BkDoc, isYm } from '../records/records.rules.ts';
import { side, signed } from './client.ts';
import { bkDocKind, docById, docTitle, isOpenToClient } from './client-documents.ts';
import { postMessage } from './messages.ts';

/** Documents that a client sends to the accountant. */

const WHAT = 'bookkeeping document';

/**
 * fail doesn't return, so callers can rely on getting a document.
 */
const found = (id: string): Readonly<BkDoc> => docById(id) ?? fail('المستند غير موجود', 'Document not found');

export function sendDocument({ kind, ym, note }: Pick<BkDoc, 'kind' | 'ym' | 'note'>, files: number): Readonly<BkDoc> {
  if (!isYm(ym)) fail('اختر الشهر', 'Choose the month');
  // Either one is enough: a note without files is accepted, and so are files without a note.
  if (!files && !note) fail('أرفق ملفاً واحداً على الأقل أو اكتب وصفاً', 'Attach at least one file or write a description');

  const { by, name, at } = signed();
  const document: BkDoc = { id: `BD${uid()}`, at, by, byName: name, kind, ym, note, status: 'new', side: side() };
  keep(S.bkDocs).push(document);
  audit('create', WHAT, docTitle(document));
  return document;
}

/**
 * "new" is left out because only the client's side sets it, by sending or editing.
 */
export type Decision = Exclude<BkDoc['status'], 'new'>;

/** What the accountant does with a document. A question goes into the thread as well. */
export function decideDocument(id: string, status: Decision, { staffNote, ref }: { staffNote: string; ref: string }): void {
  const document = found(id);
  // "work" and "done" may go without a note.
  if (!staffNote && (status === 'query' || status === 'rejected'))
    fail('اكتب السؤال أو سبب الرفض للعميل', 'Write the question or the reason for the client');

  const { by, name, at } = signed();
  const isOver = status === 'done' || status === 'rejected';
  // Only a final decision records who processed the document. A later question leaves those fields
  // in place.
  Object.assign(keep(document), { status, staffNote, ref, ...(isOver && { doneBy: by, doneName: name, doneAt: at }) });
  if (status === 'query') postMessage(staffNote, id);
  audit('edit', WHAT, `${docTitle(document)} → ${status}`);
}

/** The client changes the description, which also answers a question. Tells whether it did. */
export function updateDocument(id: string, note: string): boolean {
  const document = found(id);
  if (!isOpenToClient(document))
    fail('المستند عند المحاسب ولا يمكن تعديله', 'The accountant is working on this document; it cannot be changed');

  // Read before the next line overwrites the status; afterwards a reply would look like a plain
  // edit.
  const answers = document.status === 'query';
  Object.assign(keep(document), { note, status: 'new' });
  if (answers)
    postMessage(
      L('تم الرد على الاستفسار وتحديث المستند: ', 'Replied and updated the document: ') + (note || bkDocKind(document.kind)),
      id,
    );
  audit('edit', WHAT, docTitle(document));
  return answers;
}

/** Takes a document back with its attachments, and gives these: their contents are still stored. */
export function withdrawDocument(id: string): Attachment[] {
  const document = found(id);
  if (document.status !== 'new')
    fail('لا يمكن حذف مستند بدأ المحاسب العمل عليه', 'A document the accountant has started on cannot be deleted');

  // Collected before the removal, because the caller still needs the files to delete their
  // contents.
  const files = attList('bkdoc', id);
  const attachments = keep(S.attachments);
  // Positions are looked up anew for each file, since every splice shifts the entries behind it.
  for (const file of files) attachments.splice(attachments.indexOf(file), 1);
  keep(S.bkDocs).splice(S.bkDocs.indexOf(document as BkDoc), 1);
  audit('delete', WHAT, docTitle(document));
  return files;
}
