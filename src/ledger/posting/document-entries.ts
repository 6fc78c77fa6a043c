import type { AnyRecord, Books, ListName } from '../books.ts';
import { withSettings } from '../books.ts';
import { halfUnit, sum } from '../money.ts';
import type { JournalEntry, JournalLine, LineInput } from '../records.ts';
import { type Collection, isManual, sourceOf } from './collections.ts';
import type { DocumentEntry } from './entry-lines.ts';

/** Entries and the documents that post them. */

/** The document or schedule that has posted an entry, with its collection. Undefined for manual entries and deleted documents. */
function documentOf({ src }: Readonly<JournalEntry>, books: Books): { collection: Collection; record: AnyRecord } | undefined {
  const collection = src && sourceOf(src);
  const record = collection && books.find(collection.name as ListName, src.id ?? '');
  return record && { collection, record: record as AnyRecord };
}

/** The entry that the document behind `entry` would post now. */
function documentEntryOf(entry: Readonly<JournalEntry>, books: Books): DocumentEntry | undefined {
  const document = documentOf(entry, books);
  return document?.collection.entryLines?.(document.record as never, books).find(({ je }) => je === entry.id);
}

const mirrored = ({ dr = 0, cr = 0 }: LineInput): { dr: number; cr: number } => ({ dr: cr, cr: dr });

const reversed = (lines: readonly LineInput[]): JournalLine[] =>
  lines.map(({ proj = '', cc = '', ct = '', note = '', ...line }) => ({ proj, cc, ct, note, ...line, ...mirrored(line) }));

/** The lines of a reversal: the entry with debits and credits swapped, on the accounts to which its amounts have moved. */
export function reversalLines(entry: Readonly<JournalEntry>, books: Books): JournalLine[] {
  const { from, to } = MOVED.map((find) => find(entry, books)).find((moved) => moved) ?? { from: [], to: [] };
  return [...reversed(entry.lines.filter((line) => !from.includes(line))), ...reversed(to)];
}

/** Lines of an entry whose amounts are on other accounts now, and the lines that replace them. */
interface Moved {
  from: readonly LineInput[];
  to: readonly LineInput[];
}

/** Functions that find the moved lines of an entry. Modules add their own. */
export const MOVED: ((entry: Readonly<JournalEntry>, books: Books) => Moved | undefined)[] = [movedAssets, movedGoods];

/** Assets that have moved from the shared accounts of their category to their own. */
function movedAssets(entry: Readonly<JournalEntry>, books: Books): Moved | undefined {
  const from = entry.lines.filter(({ acc }) => books.find('accounts', acc)?.converted);
  if (!from.length || entry.src?.t === 'faconv') return undefined;
  const posted = new Set(entry.lines.map((line) => line.acc));
  const now = documentEntryOf(entry, books)?.lines ?? [];
  const to = now.filter((line) => books.find('accounts', line.acc)?.fa && !posted.has(line.acc) && (line.dr || line.cr));
  return to.length ? { from, to } : undefined;
}

/** Goods whose items have moved to a category with another inventory account. Cost of sales stays where it was posted. */
function movedGoods(entry: Readonly<JournalEntry>, books: Books): Moved | undefined {
  const document = documentOf(entry, books);
  const accounts = document?.collection.inventory?.(document.record as never, books);
  if (!accounts) return undefined;
  const now = documentEntryOf(entry, books)?.lines ?? [];
  const to = now.filter(({ acc }) => accounts.includes(acc));
  const others = new Set(now.filter((line) => !to.includes(line)).map(({ acc }) => acc));
  const from = entry.lines.filter(({ acc }) => books.find('accounts', acc)?.type === 'asset' && !others.has(acc));
  const net = (lines: readonly LineInput[]): number => sum(lines, ({ dr = 0, cr = 0 }) => dr - cr);
  return !sameLines(from, to) && Math.abs(net(from) - net(to)) <= halfUnit() ? { from, to } : undefined;
}

/** Whether two lists have the same amounts by account, side and party, or also by project and cost centre. */
function sameLines(some: readonly LineInput[], others: readonly LineInput[], by: readonly ('proj' | 'cc')[] = []): boolean {
  const differences = new Map<string, number>();
  const count = (lines: readonly LineInput[], sign: 1 | -1): void => {
    for (const line of lines) {
      const { acc, ct, dr, cr } = line;
      for (const [side, amount] of [['dr', dr] as const, ['cr', cr] as const]) {
        const key = [acc, ct ?? '', side, ...by.map((name) => line[name] ?? '')].join('\t');
        differences.set(key, (differences.get(key) ?? 0) + sign * (amount ?? 0));
      }
    }
  };
  count(some, 1);
  count(others, -1);
  return [...differences.values()].every((difference) => Math.abs(difference) <= halfUnit());
}

/** Whether a reversal leaves nothing of an entry, on no project or cost centre either. */
const isReversed = (reversal: readonly LineInput[], expected: readonly LineInput[]): boolean =>
  sameLines(reversal, expected, ['proj', 'cc']);

/**
 * Whether an entry that its document no longer explains was taken back on its own day. When the document is corrected or
 * deleted before the entry reaches the server, entry and reversal arrive together.
 */
function cancelsOut({ id, date, lines, reversedBy = '' }: Readonly<JournalEntry>, books: Books): boolean {
  const reversal = books.find('entries', reversedBy);
  return (
    reversal?.status === 'posted' &&
    reversal.reversalOf === id &&
    reversal.date === date &&
    isReversed(
      reversal.lines,
      lines.map((line) => ({ ...line, ...mirrored(line) })),
    )
  );
}

/** Lists that decide on the accounts of goods. */
const CATEGORIES: readonly ListName[] = ['items', 'itemCats'];

/**
 * Classifies an entry that was added between two states of the books. `document`: it matches what its document
 * posts, or reverses such an entry. `manual`: an entry by hand or of a schedule, or its reversal. `unknown`: it matches no rule.
 */
export function originOf(entry: Readonly<JournalEntry>, before: Books, after: Books): 'document' | 'manual' | 'unknown' {
  // One upload can post an item's last goods and then move it to another category.
  const origins = [[], CATEGORIES].map((earlier) => originIn(entry, after, mixed(before, after, earlier)));
  return origins.find((origin) => origin !== 'unknown') ?? 'unknown';
}

/** The later books, with deleted records, to which entries of the same upload may refer. */
const mixed = (before: Books, after: Books, earlier: readonly ListName[]): Books => ({
  settings: after.settings,
  find(list, key) {
    const [first, second] = earlier.includes(list) ? [before, after] : [after, before];
    return first.find(list, key) ?? second.find(list, key);
  },
  role: (name) => after.role(name),
  sum: (name, key) => after.sum(name, key),
});

const originIn = (entry: Readonly<JournalEntry>, after: Books, books: Books): 'document' | 'manual' | 'unknown' =>
  withSettings(after.settings, () => {
    const { date, lines, reversalOf } = entry;
    if (reversalOf) {
      const reversed = books.find('entries', reversalOf);
      if (!reversed || !isReversed(lines, reversalLines(reversed, books))) return 'unknown';
      return isManual(reversed) ? 'manual' : 'document';
    }
    const expected = documentEntryOf(entry, books);
    const isExpected = expected?.date === date && sameLines(lines, expected.lines);
    if (isManual(entry)) return isExpected || !documentOf(entry, books)?.collection.entryLines ? 'manual' : 'unknown';
    return isExpected || cancelsOut(entry, after) ? 'document' : 'unknown';
  });
