import type { RecordChange } from '../../src/cloud/merging/changesets.rules.ts';
import { cjs } from '../../src/cloud/merging/hash.rules.ts';
import { fail } from '../../src/kernel/texts.ts';
import type { AnyRecord, Books } from '../../src/ledger/books.ts';
import { type Collection, collectionOf, isManual } from '../../src/ledger/posting/collections.ts';
import { originOf } from '../../src/ledger/posting/document-entries.ts';
import type { JournalEntry } from '../../src/ledger/records.ts';

/** Posted documents can't be changed, and entries have to match their documents. */

/** Whether a document isn't posted yet: a draft, or a claim that waits for approval. */
export const isDraft = (record: AnyRecord): boolean => ['draft', 'sub'].includes(String(record['status']));

const isOver = (record: AnyRecord | undefined): boolean => !record || ['cancelled', 'void'].includes(String(record['status']));

/** Whether the change deletes or cancels a record. */
export const isCancellation = (before: AnyRecord | undefined, after: AnyRecord | undefined): boolean =>
  !!before && !isOver(before) && isOver(after);

/** Fields of all kinds of documents, and of their lines, that can't change after posting. */
const FIELDS = ['no', 'kind', 'date', 'ct', 'emp', 'je', 'method', 'amount', 'counterAcc', 'period', 'from', 'to'];
const LINE_FIELDS = ['acc', 'item', 'qty', 'price', 'disc', 'tax', 'amt', 'emp', 'net'];

/** The parts of a posted document that can't change, as text. `fields` and `lines` add those of its kind. */
function core(record: AnyRecord, { fields = [], lines = [] }: NonNullable<Collection['lasting']>): string {
  const read = (from: AnyRecord, names: readonly string[]): unknown[] => names.map((name) => from[name]);
  const documentLines = (record['lines'] ?? []) as AnyRecord[];
  return cjs([read(record, [...FIELDS, ...fields]), documentLines.map((line) => read(line, [...LINE_FIELDS, ...lines]))]);
}

/** Refuses changes to a posted document. Receipts and payments can be corrected with the right to do so. */
export function checkLasting({ list, before, after }: RecordChange, mayCorrect: boolean): void {
  const lasting = collectionOf(list)?.lasting;
  if (!lasting || !before || isDraft(before)) return;
  const stays = !!after && !isDraft(after) && !(isOver(before) && !isOver(after));
  if (!stays || (core(after, lasting) !== core(before, lasting) && !(list === 'vouchers' && mayCorrect)))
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
