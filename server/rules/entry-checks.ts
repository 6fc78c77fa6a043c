import { same } from '../../src/cloud/merging/hash.rules.ts';
import { fail } from '../../src/kernel/texts.ts';
import { type AnyRecord, type Books, joined, type ListName, NOTHING } from '../../src/ledger/books.ts';
import { isRevaluation } from '../../src/ledger/documents/exchange.ts';
import { r2 } from '../../src/ledger/money.ts';
import { canClose, cannotClose, isAnswered } from '../../src/ledger/posting/closings.ts';
import { isManual, sourceOf } from '../../src/ledger/posting/collections.ts';
import { originOf } from '../../src/ledger/posting/document-entries.ts';
import { changedMarks } from '../../src/ledger/posting/entry-marks.ts';
import { checkBeside } from '../../src/ledger/posting/imported-balances.ts';
import type { JournalEntry, JournalLine, StockDoc } from '../../src/ledger/records.ts';
import { badRequest, notYours } from '../refusals.ts';
import type { Check } from './check.ts';

/** Journal entries: they match their documents, or the writer has rights in the ledger. */

/** What the entry of a document has. The journal gives entries further fields, which say what they are for. */
const PLAIN: readonly string[] =
  'id no date memo ref src status lines at reversedBy reversalOf once closes paysVat brings along found'.split(' ');

/** Marks of entries that are prepared as drafts. */
const DRAFTED = ['recur', 'revenue'];

/**
 * Whether an entry can have its `once` mark: the mark begins with what the entry is for. Any other would keep somebody else
 * from posting the entry that it belongs to. Pages of earlier releases mark imports of opening balances, too.
 */
function mayMark(entry: JournalEntry): boolean {
  const { once = '', status, src, ref } = entry;
  const [kind = ''] = once.split(' ');
  const isFor = kind === src?.t || ref.toLowerCase().startsWith(kind.toLowerCase());
  return kind === 'opening' || (isManual(entry) && (DRAFTED.includes(kind) || (status === 'posted' && isFor)));
}

/**
 * A posted entry can't be edited. A new one has to match what its document posts, or the writer needs rights in the
 * ledger.
 */
export const checkEntry: Check = (change, { booksBefore, booksAfter, rights: { can }, approved }) => {
  if (change.list !== 'entries') return;
  const [before, after] = [change.before, change.after] as unknown as [JournalEntry | undefined, JournalEntry | undefined];
  if (after && (!before || (before.status === 'draft' && after.status === 'posted'))) checkBeside(after, booksBefore);
  // Only manual entries have drafts: colleagues would post any other without checking its document.
  const isByHand = !after?.src || after.src.t === 'manual' || same(after.src, before?.src);
  if (after?.status !== 'posted' && !isByHand) throw badRequest();
  if (after?.once && after.once !== before?.once && !mayMark(after)) throw badRequest();
  if (before?.status === 'posted' || after?.status !== 'posted') return;
  // Entries balance up to half of the smallest unit, so thousands of parts of it would add up.
  const isRounded = ({ dr, cr }: JournalLine): boolean => [dr, cr].every((amount) => Math.abs(amount - r2(amount)) < NOTHING);
  if (!after.reversalOf && !after.lines.every(isRounded)) throw badRequest();
  const isPlain = Object.keys(after).every((name) => PLAIN.includes(name));
  if (!isManual(after) && !isPlain) throw badRequest();
  const origin = originOf(after, booksBefore, booksAfter);
  if (origin === 'unknown')
    fail(
      `القيد ${after.no} لا يطابق ما يرحّله مستنده. قد تكون الحسابات تغيّرت في الوقت نفسه: رحّل المستند من جديد`,
      `Entry ${after.no} is not what its document posts. Accounts may have changed meanwhile: post the document again`,
    );
  const mayWrite =
    can('gl.post') ||
    // The approval of an accrual covers its reversal, too.
    approved.has(joined('entries', after.reversalOf ?? after.id)) ||
    (can('gl.cancel') && !!after.reversalOf) ||
    (can('gl.create') && isPlain && isRevaluation(after, booksAfter));
  if (origin === 'manual' && !mayWrite) throw notYours();
};

/** What an entry is for moves no money, but reports change with it, also those of the locked period. */
export const checkMarks: Check = ({ list, before, after }, { booksBefore, booksAfter, lock, rights: { can } }) => {
  if (list !== 'entries' || after?.['status'] !== 'posted') return;
  const { id, closes, lines, paysVat, src, date } = after as unknown as JournalEntry;
  const isPosted = before?.['status'] === 'posted';
  const closing = isPosted ? { lines } : { id, closes, lines };
  if (closes && !(isPosted && before['closes']) && !canClose(closing, booksAfter)) fail(...cannotClose(closing, booksAfter));
  if (isPosted) {
    if (changedMarks(before, after).length && (!can('gl.post') || (date <= lock && !can('setup.manage')))) throw notYours();
    return;
  }
  if (!isAnswered(paysVat) || can('gl.post')) return;
  // A corrected voucher keeps what was said about its former entry.
  const former = booksBefore.find('vouchers', src?.id ?? '')?.je ?? '';
  if (paysVat !== booksBefore.find('entries', former)?.paysVat) throw notYours();
};

/** What an import of opening balances notes on its entries, so that each balance counts once. */
const IMPORTED = ['found', 'brings', 'along'];

/** Whether an entry brings balances of an earlier system, by itself or with its document. */
function bringsBalances({ src, opening }: JournalEntry, books: Books): boolean {
  const list = src && sourceOf(src)?.name;
  const document = list && (books.find(list as ListName, src.id ?? '') as AnyRecord | undefined);
  return !!opening || !!document?.['opening'] || document?.['funding'] === 'opening';
}

/** Opening balances are imported with the right to write in the ledger, as documents of their own or as manual entries. */
export const checkOpening: Check = ({ list, before, after }, { booksBefore, booksAfter, rights: { can }, approved }) => {
  const isMarked = (name: string): boolean => (after?.[name] ?? null) !== null && !same(after?.[name], before?.[name]);
  if (list === 'entries' && IMPORTED.some(isMarked) && !bringsBalances(after as never, booksAfter)) throw badRequest();
  if (after?.['divides'] && !after['opening']) throw badRequest();
  if (!after?.['opening'] || before?.['opening']) return;
  const isImported = list === 'entries' ? ((after as unknown as JournalEntry).src?.t ?? 'manual') === 'manual' : can('gl.create');
  if (['sales', 'bills', 'entries'].includes(list) && !isImported) throw notYours();
  const { id, wh, lines } = after as unknown as StockDoc;
  // Its goods may have moved while it waited.
  if (list !== 'stockDocs' || approved.has(joined(list, id))) return;
  const own = new Map<string, number>();
  for (const { item } of lines) own.set(joined(item, wh), (own.get(joined(item, wh)) ?? 0) + 1);
  const hasMoved = ([key, count]: readonly [string, number]): boolean =>
    booksBefore.sum('moved', key) > 0 &&
    booksAfter.sum('moved', key) > count &&
    // Opening stock that came twice has a rule of its own.
    booksAfter.sum('opening stock', key) < 2;
  if ([...own].some(hasMoved))
    fail(
      'للصنف حركات بالفعل في هذا المستودع. أدخل الفرق في تسويات الجرد',
      'The item already has movements in this warehouse. Enter the difference under Stock adjustments',
    );
};
