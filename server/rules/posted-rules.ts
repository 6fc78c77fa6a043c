import type { RecordChange } from '../../src/cloud/merging/changesets.rules.ts';
import { cjs } from '../../src/cloud/merging/hash.rules.ts';
import { fail } from '../../src/kernel/texts.ts';
import type { AnyRecord, Books } from '../../src/ledger/books.ts';
import { type Collection, collectionOf, isManual } from '../../src/ledger/posting/collections.ts';
import { originOf } from '../../src/ledger/posting/document-entries.ts';
import type { JournalEntry } from '../../src/ledger/records.ts';

/** What has been posted stays as it is, and an entry does what its document says. */

/** Whether a document is not valid yet: a draft, or a claim that awaits approval. */
export const isDraft = (record: AnyRecord): boolean => ['draft', 'sub'].includes(String(record['status']));

const isOver = (record: AnyRecord | undefined): boolean => !record || ['cancelled', 'void'].includes(String(record['status']));

/** Whether the change takes a record out of the books: it is deleted or cancelled. */
export const isCancellation = (before: AnyRecord | undefined, after: AnyRecord | undefined): boolean =>
  !!before && !isOver(before) && isOver(after);

/** What documents of all kinds say in the books, and what their lines say. */
const FIELDS = ['no', 'kind', 'date', 'ct', 'emp', 'je', 'method', 'amount', 'counterAcc', 'period', 'from', 'to'];
const LINE_FIELDS = ['acc', 'item', 'qty', 'price', 'disc', 'tax', 'amt', 'emp', 'net'];

/** What a posted document says in the books, with the fields of its own kind. */
function core(record: AnyRecord, { fields = [], lines = [] }: NonNullable<Collection['lasting']>): string {
  const read = (from: AnyRecord, names: readonly string[]): unknown[] => names.map((name) => from[name]);
  const documentLines = (record['lines'] ?? []) as AnyRecord[];
  return cjs([read(record, [...FIELDS, ...fields]), documentLines.map((line) => read(line, [...LINE_FIELDS, ...lines]))]);
}

/** Refuses to change what a posted document says. A receipt or payment is corrected by those who may. */
export function checkLasting({ list, before, after }: RecordChange, mayCorrect: boolean): void {
  const lasting = collectionOf(list)?.lasting;
  if (!lasting || !before || isDraft(before)) return;
  const stays = !!after && !isDraft(after) && !(isOver(before) && !isOver(after));
  if (!stays || (core(after, lasting) !== core(before, lasting) && !(list === 'vouchers' && mayCorrect)))
    fail('لا يمكن تعديل مستند مرحّل أو حذفه', 'A posted document cannot be changed or deleted');
}

/**
 * Whether a change of an entry goes along with a document: the entry that it posts, and the mark of its reversal.
 * The rights for the document cover it.
 */
export function followsDocument({ before, after }: RecordChange, booksBefore: Books, booksAfter: Books): boolean {
  if (!after) return false;
  const entry = after as unknown as JournalEntry;
  return before ? !isManual(entry) : originOf(entry, booksBefore, booksAfter) !== 'manual';
}
