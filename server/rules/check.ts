import type { RecordChange } from '../../src/cloud/merging/changesets.rules.ts';
import type { Books } from '../../src/ledger/books.ts';
import { halfUnit } from '../../src/ledger/money.ts';
import { UNGATED } from '../../src/ledger/posting/collections.ts';
import type { StockMove } from '../../src/ledger/records.ts';
import type { DocumentModule } from '../../src/ledger/rights.ts';
import type { ApprovalRequest } from '../../src/tenancy/approvals/requests.rules.ts';
import type { Rights, Writer } from './rights.ts';

/** The arguments of the functions that check a changed record. They throw to refuse it. They run in `withSettings`. */

export interface Context {
  booksBefore: Books;
  booksAfter: Books;
  writer: Writer;
  rights: Rights;
  /** The earliest lock date while these changes were made. Entries up to this date are refused. */
  lock: string;
  /** All stock moves before the upload. Reading them takes a while in large books. */
  moves: () => readonly StockMove[];
  /** Adjustments of items that have value without quantity, or a negative value, by document and item. */
  differences: ReadonlySet<string>;
  /** The requests that the writer approves in this upload, by list and id of the record that each one posts. */
  approved: ReadonlyMap<string, ApprovalRequest>;
}

export type Check = (change: RecordChange, context: Context) => void;

/** The modules that post the new record without the approval gate. */
export const ungatedOwners = ({ list, after }: RecordChange, { booksBefore, booksAfter }: Context): DocumentModule[] =>
  UNGATED.flatMap((ownerOf) => ownerOf(list, String(after?.['id']), booksBefore, booksAfter) ?? []);

/** Whether an amount lies between two others: other changes of the upload may have come before it or after it. */
export const isBetween = (amount: number, [one, other]: readonly [number, number]): boolean =>
  amount >= Math.min(one, other) - halfUnit() && amount <= Math.max(one, other) + halfUnit();
