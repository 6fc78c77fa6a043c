import type { RecordChange } from '../../src/cloud/merging/changesets.rules.ts';
import type { AnyRecord } from '../../src/ledger/books.ts';
import { entryFields, isDraft } from '../../src/ledger/posting/collections.ts';
import { documentOf, isReversal } from '../../src/ledger/posting/reversal.ts';
import { isOver } from './posted-rules.ts';

/**
 * Documents that were posted and cancelled before they were uploaded. They are checked in two steps, as if the page had
 * uploaded them in between: first posted, then cancelled.
 */

/** The status of posted documents, where it isn't `posted`. */
const POSTED: Readonly<Record<string, string>> = { bills: 'approved', assets: 'active' };

const arrivesCancelled = ({ list, before, after }: RecordChange): boolean =>
  entryFields(list).length > 0 && !!after && isOver(after) && (!before || isDraft(before));

interface TwoSteps {
  /** The changes of the upload without the cancellations. */
  first: RecordChange[];
  /** Those of them that belong to the cancelled documents: these, their entries, stock moves and amounts on account. */
  posted: Set<RecordChange>;
  cancellations: RecordChange[];
}

/** Splits the changes of an upload with such documents; undefined when there are none. */
export function inTwoSteps(records: readonly RecordChange[]): TwoSteps | undefined {
  const documents = new Set(records.filter(arrivesCancelled));
  if (!documents.size) return undefined;
  const ids = new Set<unknown>();
  const entries = new Set<unknown>();
  for (const { list, after } of documents) {
    ids.add(after?.['id']);
    for (const field of entryFields(list)) if (after?.[field]) entries.add(after[field]);
  }

  /** The fields that cancelling has changed in a record. */
  const earlierFields = (change: RecordChange): AnyRecord | undefined => {
    const { list, after } = change;
    if (documents.has(change)) return { status: POSTED[list] ?? 'posted' };
    if (list === 'entries' && entries.has(after?.['id'])) return { reversedBy: undefined };
    return list === 'offsets' && after?.['until'] && ids.has(after['from']) ? { until: undefined } : undefined;
  };
  const steps: TwoSteps = { first: [], posted: new Set(), cancellations: [] };
  for (const change of records) {
    const { list, after } = change;
    const moved = list === 'moves' ? String(after?.['doc']) : '';
    if (entries.has(after?.['reversalOf']) || (isReversal(moved) && ids.has(documentOf(moved)))) {
      steps.cancellations.push({ list, after });
      continue;
    }
    const fields = earlierFields(change);
    const earlier = fields ? { ...change, after: { ...after, ...fields } } : change;
    steps.first.push(earlier);
    if (fields || ids.has(moved)) steps.posted.add(earlier);
    if (fields) steps.cancellations.push({ list, before: earlier.after, after });
  }
  return steps;
}
