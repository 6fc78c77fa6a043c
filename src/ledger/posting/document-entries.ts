import type { AnyRecord, Books, ListName } from '../books.ts';
import { withSettings } from '../books.ts';
import { halfUnit } from '../money.ts';
import type { JournalEntry, JournalLine, LineInput } from '../records.ts';
import { collectionPosting, type DocumentEntry, isManual } from './collections.ts';

/** Entries and the documents that post them. */

/** The entry that the document behind `entry` would post now. Undefined for manual entries and deleted documents. */
function documentEntryOf({ id, src }: Readonly<JournalEntry>, books: Books): DocumentEntry | undefined {
  const collection = src && collectionPosting(src.t);
  const record = collection && books.find(collection.name as ListName, src.id ?? '');
  const entries = collection?.entryLines as ((record: AnyRecord, books: Books) => DocumentEntry[]) | undefined;
  return record && entries?.(record as AnyRecord, books).find((entry) => entry.je === id);
}

const mirrored = ({ dr = 0, cr = 0 }: LineInput): { dr: number; cr: number } => ({ dr: cr, cr: dr });

/**
 * The lines of a reversal: the entry with debits and credits swapped. Assets that have moved to their own
 * accounts since the entry was posted are reversed there.
 */
export function reversalLines(entry: Readonly<JournalEntry>, books: Books): JournalLine[] {
  const isConverted = ({ acc }: LineInput): boolean => !!books.find('accounts', acc)?.converted;
  const mirror = entry.lines.map((line) => ({ ...line, ...mirrored(line) }));
  const now = entry.lines.some(isConverted) && entry.src?.t !== 'faconv' ? documentEntryOf(entry, books)?.lines : undefined;
  if (!now) return mirror;
  const posted = new Set(entry.lines.map((line) => line.acc));
  const moved = now.filter((line) => books.find('accounts', line.acc)?.fa && !posted.has(line.acc) && (line.dr || line.cr));
  if (!moved.length) return mirror;
  return [
    ...mirror.filter((line) => !isConverted(line)),
    ...moved.map((line) => ({ proj: '', cc: '', ct: '', note: '', ...line, ...mirrored(line) })),
  ];
}

/** Whether two lists have the same amounts by account, side and party. */
function sameLines(some: readonly LineInput[], others: readonly LineInput[]): boolean {
  const differences = new Map<string, number>();
  const count = (lines: readonly LineInput[], sign: 1 | -1): void => {
    for (const { acc, ct, dr, cr } of lines) {
      for (const [side, amount] of [['dr', dr] as const, ['cr', cr] as const]) {
        const key = [acc, ct ?? '', side].join('\t');
        differences.set(key, (differences.get(key) ?? 0) + sign * (amount ?? 0));
      }
    }
  };
  count(some, 1);
  count(others, -1);
  return [...differences.values()].every((difference) => Math.abs(difference) <= halfUnit());
}

/**
 * Classifies an entry that its document no longer explains. When the document is corrected or deleted before the entry
 * reaches the server, entry and reversal arrive together. They cancel out: on the same day for everybody, over several
 * days only for those who may post by hand.
 */
function takenBack(
  { id, date, lines, reversedBy = '' }: Readonly<JournalEntry>,
  books: Books,
): 'document' | 'manual' | 'unknown' {
  const reversal = books.find('entries', reversedBy);
  const cancelsOut =
    reversal?.status === 'posted' &&
    reversal.reversalOf === id &&
    sameLines(
      reversal.lines,
      lines.map((line) => ({ ...line, ...mirrored(line) })),
    );
  if (!cancelsOut) return 'unknown';
  return reversal.date === date ? 'document' : 'manual';
}

/**
 * Classifies an entry that was added between two states of the books. `document`: it matches what its document
 * posts, or reverses such an entry. `manual`: a manual entry or its reversal. `unknown`: it matches no rule.
 */
export const originOf = (entry: Readonly<JournalEntry>, before: Books, after: Books): 'document' | 'manual' | 'unknown' =>
  withSettings(after.settings, () => {
    // Cancelling a bill deletes its assets and their accounts, which its reversal still refers to.
    const books: Books = {
      settings: after.settings,
      find: (list, key) => after.find(list, key) ?? before.find(list, key),
      role: (name) => after.role(name),
      sum: (name, key) => after.sum(name, key),
    };
    const { date, lines, reversalOf } = entry;
    if (reversalOf) {
      const reversed = books.find('entries', reversalOf);
      if (!reversed || !sameLines(lines, reversalLines(reversed, books))) return 'unknown';
      return isManual(reversed) ? 'manual' : 'document';
    }
    if (isManual(entry)) return 'manual';
    const expected = documentEntryOf(entry, books);
    return expected?.date === date && sameLines(lines, expected.lines) ? 'document' : takenBack(entry, after);
  });
