import type { RecordChange } from '../../src/cloud/merging/changesets.rules.ts';
import { cjs } from '../../src/cloud/merging/hash.rules.ts';
import { fail } from '../../src/kernel/texts.ts';
import type { AnyRecord, Books } from '../../src/ledger/books.ts';
import { UNCORRECTABLE } from '../../src/ledger/documents/vouchers.ts';
import { collectionOf, isDraft, isManual, isPosted, type Lasting } from '../../src/ledger/posting/collections.ts';
import { originOf } from '../../src/ledger/posting/document-entries.ts';
import type { JournalEntry, Voucher } from '../../src/ledger/records.ts';

/** Posted documents can't be changed, and entries have to match their documents. */

export const isOver = (record: AnyRecord | undefined): boolean =>
  !record || ['cancelled', 'void'].includes(String(record['status']));

/** Whether the change deletes or cancels a record. */
export const isCancellation = (before: AnyRecord | undefined, after: AnyRecord | undefined): boolean =>
  !!before && !isOver(before) && isOver(after);

const differ = (before: AnyRecord, after: AnyRecord, field: string): boolean => cjs(before[field]) !== cjs(after[field]);

/** Whether a receipt or payment was corrected as pages do it: with another entry, and the former state in its history. */
function isCorrected(before: Voucher, after: Voucher): boolean {
  const { history = [] } = before;
  const [first, ...earlier] = (after.history ?? []).slice(0, history.length + 1).reverse();
  return (
    !isOver(before as never) &&
    !UNCORRECTABLE.some(([field]) => before[field]) &&
    !['id', 'no', 'kind', 'created'].some((field) => differ(before as never, after as never, field)) &&
    !!first &&
    // What the history says of the former state must be true.
    ['je', 'date', 'amount', 'ct', 'counterAcc', 'method', 'memo'].every(
      (field) => !differ({ [field]: '', ...first }, { [field]: '', ...before }, field),
    ) &&
    after.je !== before.je &&
    cjs(earlier.reverse()) === cjs(history)
  );
}

/** Whether a posted record stays as it is, except for what pages still do with it. */
function isKept(before: AnyRecord, after: AnyRecord, { changes = [], additions = [] }: Lasting): boolean {
  const mayChange = (field: string): boolean =>
    changes.includes(field) ||
    (additions.includes(field) && (before[field] ?? '') === '') ||
    (field === 'status' && isOver(after));
  const stays = !isDraft(after) && !(isOver(before) && !isOver(after));
  return stays && Object.keys({ ...before, ...after }).every((field) => mayChange(field) || !differ(before, after, field));
}

/** Refuses changes to a posted record. Receipts and payments can be corrected with the right to do so. */
export function checkLasting({ list, before, after }: RecordChange, booksBefore: Books, mayCorrect: boolean): void {
  const lasting = collectionOf(list)?.lasting;
  if (!lasting || !before) return;
  const { deletable, isPosted: isLasting = (record: AnyRecord) => isPosted(list, record) } = lasting;
  if (!isLasting(before as never, booksBefore)) return;
  const { changes = [], early } = lasting;
  const open = early?.allows(before as never, booksBefore) ? early.changes : [];
  if (after ? isKept(before, after, { ...lasting, changes: [...changes, ...open] }) : deletable && !isOver(before)) return;
  if (list === 'vouchers' && after && mayCorrect && isCorrected(before as never, after as never)) return;
  if (list === 'entries') fail('لا يمكن تعديل قيد مرحّل', 'Posted entries cannot be edited');
  fail('لا يمكن تعديل مستند مرحّل أو حذفه', 'A posted document cannot be changed or deleted');
}

/**
 * Whether a changed entry follows from its document: the document posts it, or its reversal marks it as reversed. The
 * rights for the document are then enough.
 */
export function followsDocument({ before, after }: RecordChange, booksBefore: Books, booksAfter: Books): boolean {
  if (!after) return false;
  const entry = after as unknown as JournalEntry;
  return before ? !isManual(entry) : originOf(entry, booksBefore, booksAfter) !== 'manual';
}
