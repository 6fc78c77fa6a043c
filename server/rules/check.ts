import type { RecordChange } from '../../src/cloud/merging/changesets.rules.ts';
import type { AnyRecord, Books } from '../../src/ledger/books.ts';
import { collectionOf, UNGATED } from '../../src/ledger/posting/collections.ts';
import type { DocumentModule } from '../../src/ledger/rights.ts';
import type { ApprovalRequest } from '../../src/tenancy/approvals/requests.rules.ts';
import { isDraft } from './posted-rules.ts';
import type { Rights, Writer } from './rights.ts';

/** The arguments of the functions that check a changed record. They throw to refuse it. They run in `withSettings`. */

export interface Context {
  booksBefore: Books;
  booksAfter: Books;
  writer: Writer;
  rights: Rights;
  /** The earliest lock date while these changes were made. Entries up to this date are refused. */
  lock: string;
  /** The requests that the writer approves in this upload, by list and id of the record that each one posts. */
  approved: ReadonlyMap<string, ApprovalRequest>;
}

export type Check = (change: RecordChange, context: Context) => void;

const isValid = (record: AnyRecord): boolean => !!record['status'] && !isDraft(record);

/** Whether the record has reached the status that needs the right to post. */
export const isPosted = (list: string, record: AnyRecord | undefined): record is AnyRecord =>
  !!record && (collectionOf(list)?.isThrough ?? isValid)(record as never);

/** The modules that post the new record without the approval gate. */
export const ungatedOwners = ({ list, after }: RecordChange, { booksBefore, booksAfter }: Context): DocumentModule[] =>
  UNGATED.flatMap((ownerOf) => ownerOf(list, String(after?.['id']), booksBefore, booksAfter) ?? []);
