import { type AnyRecord, addSum, type Books, joined, type ListName, parted } from '../books.ts';
import { halfUnit, sum } from '../money.ts';
import { cannotClose, hasClosingAccounts } from '../posting/closings.ts';
import {
  collectionOf,
  collectionPosting,
  entriesOf,
  entryFields,
  isDraft,
  isManual,
  isPosted,
  MANUAL,
  scheduledEntries,
  sourceOf,
} from '../posting/collections.ts';
import type { FormerEntry } from '../posting/entry-lines.ts';
import { mayPayVat } from '../posting/entry-marks.ts';
import { type CountedLine, docTotals } from '../posting/lines.ts';
import { dividesBalance } from '../posting/opening-documents.ts';
import type { Bill, EntrySource, JournalEntry, JournalLine, Sale } from '../records.ts';
import { addBookRule } from './book-rules.ts';
import { addUnique } from './unique-keys.ts';

/** Rules for posted entries, and for entries and their documents. */

addBookRule('balance', {
  touches: { entries: ({ id }) => [id] },
  check(id, books) {
    const entry = books.find('entries', id);
    if (entry?.status !== 'posted') return undefined;
    const debit = entry.lines.reduce((total, line) => total + line.dr, 0);
    const credit = entry.lines.reduce((total, line) => total + line.cr, 0);
    // An amount stored as text turns the total into text, which would pass a plain comparison.
    const by = Number.isFinite(debit) && Number.isFinite(credit) ? Math.abs(debit - credit) : Number.POSITIVE_INFINITY;
    if (by <= halfUnit()) return undefined;
    return { ar: `القيد ${entry.no} غير متوازن`, en: `Entry ${entry.no} is not balanced`, by };
  },
});

addBookRule('sign', {
  touches: { entries: ({ id }) => [id] },
  check(id, books) {
    const entry = books.find('entries', id);
    if (entry?.status !== 'posted' || !entry.lines.some(({ dr, cr }) => dr < 0 || cr < 0)) return undefined;
    return { ar: `في القيد ${entry.no} مبالغ سالبة`, en: `Entry ${entry.no} has negative amounts` };
  },
});

addBookRule('date', {
  touches: { entries: ({ id }) => [id] },
  check(id, books) {
    const entry = books.find('entries', id);
    if (entry?.status !== 'posted' || /^\d{4}-\d\d-\d\d$/.test(entry.date)) return undefined;
    return { ar: `القيد ${entry.no} بلا تاريخ`, en: `Entry ${entry.no} has no date` };
  },
});

addSum('postings', {
  *entries({ status, lines }) {
    if (status === 'posted') for (const { acc } of lines) yield [acc, 1];
  },
});

addBookRule('account', {
  touches: {
    accounts: ({ code }) => [code],
    entries: ({ lines }) => lines.map((line) => line.acc),
  },
  check(code, books) {
    const by = books.sum('postings', code);
    if (!by || books.find('accounts', code)?.postable) return undefined;
    return {
      ar: `قيود مرحّلة على حساب غير صالح: ${code}`,
      en: `Entries are posted to an account that cannot take them: ${code}`,
      by,
    };
  },
});

/** Whatever account a category or an employee is given: only documents that move money post to a cash or bank account. */
addBookRule('money', {
  touches: { entries: ({ id }) => [id] },
  check(id, books) {
    const { no, status, src, lines = [] } = books.find('entries', id) ?? {};
    const document = src && collectionPosting(src.t);
    if (status !== 'posted' || !document || document.movesMoney) return undefined;
    // The cash that an employee holds is settled with expense claims.
    const isMoney = ({ acc }: JournalLine): boolean => {
      const account = books.find('accounts', acc);
      return !!account?.cash && !account.emp;
    };
    if (!lines.some(isMoney)) return undefined;
    return {
      ar: `القيد ${no} على صندوق أو بنك. النقد تحركه سندات القبض والصرف فقط`,
      en: `Entry ${no} is on a cash or bank account. Only receipts and payments move money`,
    };
  },
});

/** What customers owe and suppliers are owed is posted in their names, except for what they divide of a trial balance. */
addBookRule('name', {
  touches: { entries: ({ id }) => [id] },
  check(id, books) {
    const { no, status, src, lines = [] } = books.find('entries', id) ?? {};
    if (status !== 'posted' || !src || !collectionPosting(src.t)) return undefined;
    const isNameless = ({ acc, ct }: JournalLine): boolean =>
      !ct && ['ar', 'ap'].includes(books.find('accounts', acc)?.role ?? '');
    const document = books.find('sales', src.id ?? '') ?? books.find('bills', src.id ?? '');
    if (!lines.some(isNameless) || dividesBalance(document, books)) return undefined;
    return { ar: `القيد ${no} على عميل أو مورد بلا اسم`, en: `Entry ${no} names no customer or supplier` };
  },
});

addBookRule('reversal', {
  touches: { entries: ({ id, reversedBy, reversalOf }) => [id, reversedBy, reversalOf].filter((key) => key !== undefined) },
  check(id, books) {
    const entry = books.find('entries', id);
    if (entry?.status !== 'posted') return undefined;
    const { no, reversedBy, reversalOf } = entry;
    const linked =
      (!reversedBy || books.find('entries', reversedBy)?.reversalOf === id) &&
      (!reversalOf || books.find('entries', reversalOf)?.reversedBy === id);
    if (linked) return undefined;
    return { ar: `القيد ${no} وقيده العكسي غير مترابطين`, en: `Entry ${no} and its reversal are not linked` };
  },
});

addBookRule('reversal date', {
  changesOnly: true,
  touches: { entries: ({ id, reversalOf }) => (reversalOf ? [id] : []) },
  check(id, books) {
    const { no = '', date = '', reversalOf = '' } = books.find('entries', id) ?? {};
    const reversed = books.find('entries', reversalOf);
    return reversed && !isManual(reversed) && date < reversed.date
      ? { ar: `القيد ${no} يلغي مستنداً قبل تاريخه`, en: `Entry ${no} cancels a document before its date` }
      : undefined;
  },
});

/** Reports leave out the entries that close a year, so the mark would hide what other entries post. */
addBookRule('closing', {
  // Entries that are stored already stay valid when an account changes later.
  changesOnly: true,
  touches: { entries: ({ id, closes }) => (closes ? [id] : []) },
  check(id, books) {
    const entry = books.find('entries', id);
    if (entry?.status !== 'posted' || !entry.closes) return undefined;
    if (isManual(entry) && !entry.reversalOf && hasClosingAccounts(entry.lines, books)) return undefined;
    const [ar, en] = cannotClose(entry, books);
    return { ar: `${entry.no}: ${ar}`, en: `${entry.no}: ${en}` };
  },
});

addBookRule('VAT payment', {
  touches: { entries: ({ id, paysVat }) => (paysVat ? [id] : []) },
  check(id, books) {
    const entry = books.find('entries', id);
    return !entry?.paysVat || mayPayVat(entry)
      ? undefined
      : {
          ar: `القيد ${entry.no} لا يسدد ضريبة: مستنده يحدد أثره`,
          en: `Entry ${entry.no} pays no VAT: its document says what it is for`,
        };
  },
});

addUnique('once', { entries: ({ once }) => (once ? [once] : []) }, () => ({
  ar: 'سبق إنشاء هذا القيد',
  en: 'This entry has already been made',
}));

/** Whether the record must have the entry that belongs in the field. Undefined when it may have one. */
function needsEntry(list: string, record: AnyRecord, field: string): boolean | undefined {
  const mustPost = collectionOf(list)?.mustPost as ((record: AnyRecord) => boolean) | undefined;
  return field === 'je' ? mustPost?.(record) : undefined;
}

/** Whether a record was cancelled. An amount on account has no status, but the day on which it was taken back. */
const isCancelled = ({ status, until }: AnyRecord): boolean => status === 'cancelled' || status === 'void' || !!until;

/** Whether an entry is the one that a record had before it was corrected, and is reversed. */
const isFormer = ({ date, lines }: FormerEntry, entry: JournalEntry | undefined): boolean =>
  !!entry?.reversedBy &&
  entry.date === date &&
  lines.every((line) =>
    entry.lines.some((posted) => Object.entries(line).every(([name, value]) => posted[name as keyof JournalLine] === value)),
  );

/** Whether a list has documents or schedules that post entries. */
const hasEntries = (list: string): boolean => entryFields(list).length > 0 || !!collectionOf(list)?.schedules;

/**
 * A posted document has an entry of its own, which is reversed when the document is cancelled. A draft has none. What a
 * schedule has posted is its own as well.
 */
addBookRule('entry', {
  touches(list) {
    if (hasEntries(list)) return (record) => [joined(list, String(record['id']))];
    if (list !== 'entries') return undefined;
    return (entry) => {
      const source = entry['src'] as EntrySource | undefined;
      const collection = source && sourceOf(source);
      return collection ? [joined(collection.name, source.id ?? '')] : [];
    };
  },
  check(key, books) {
    const [list, id] = parted(key) as [ListName, string];
    const record = books.find(list, id) as AnyRecord | undefined;
    if (!record) return undefined;
    const ownEntry = (je: unknown): JournalEntry | undefined => {
      const entry = books.find('entries', String(je));
      return entry?.status === 'posted' && entry.src?.id === id ? entry : undefined;
    };
    const isSound = (field: string): boolean => {
      if (field === 'dispJe' && !!record[field] !== (record['status'] === 'disposed')) return false;
      const needed = needsEntry(list, record, field);
      if (!record[field]) return !needed;
      const entry = ownEntry(record[field]);
      return !isDraft(record) && needed !== false && !!entry && !!entry.reversedBy === isCancelled(record);
    };
    const former = collectionOf(list)?.formerEntries?.(record as never) ?? [];
    if (
      entryFields(list).every(isSound) &&
      former.every((entry) => isFormer(entry, ownEntry(entry.je))) &&
      scheduledEntries(list, record).every(ownEntry)
    )
      return undefined;
    const no = record['no'] || record['code'] || id;
    return { ar: `المستند ${no} بلا قيد`, en: `Document ${no} has no entry` };
  },
});

/** Whether an entry is by hand, is named by the document or schedule behind it, or reverses such an entry for the first time. */
function isExplained({ id, src, reversalOf, reversedBy }: Readonly<JournalEntry>, books: Books): boolean {
  if (reversalOf) return src?.t === 'rev' && !books.find('entries', reversalOf)?.reversalOf;
  const collection = src && sourceOf(src);
  if (!collection) return !src || MANUAL.includes(src.t);
  const record = books.find(collection.name as ListName, src.id ?? '') as AnyRecord | undefined;
  return record ? entriesOf(collection.name, record).includes(id) : !!reversedBy && !!collection.lasting?.deletable;
}

addBookRule('source', {
  touches(list) {
    if (list === 'entries') return (entry) => [String(entry['id'])];
    return hasEntries(list) ? (record) => entriesOf(list, record) : undefined;
  },
  check(id, books) {
    const entry = books.find('entries', id);
    if (entry?.status !== 'posted' || isExplained(entry, books)) return undefined;
    return {
      ar: `القيد ${entry.no} لا يخص أي مستند قائم`,
      en: `Entry ${entry.no} belongs to no document that stands`,
    };
  },
});

/** The amounts of a posted record that have another value than follows from its other fields. */
addBookRule('derived', {
  touches: (list) => (collectionOf(list)?.derived ? ({ id }) => [joined(list, String(id))] : undefined),
  check(key, books) {
    const [list, id] = parted(key) as [ListName, string];
    const record = books.find(list, id) as AnyRecord | undefined;
    if (!isPosted(list, record)) return undefined;
    const derived = Object.entries(collectionOf(list)?.derived?.(record as never) ?? {});
    const by = Math.max(...derived.map(([field, amount]) => Math.abs(Number(record[field] ?? 0) - amount)));
    if (by <= halfUnit()) return undefined;
    const no = record['no'] || id;
    return { ar: `إجمالي المستند ${no} لا يطابق بنوده`, en: `The total of ${no} is not that of its lines`, by };
  },
});

/** How far a line may be from that in the document's currency: its price is rounded to four places when it is converted. */
const roundingOf = ({ qty }: CountedLine): number => 0.03 + Number(qty) * 0.0001;

/** How far the total in the money of the books is from the lines in the document's currency, beyond the rounding of prices. */
function offRate({ fc, lines }: Readonly<Sale | Bill>): number {
  if (!fc) return 0;
  const entered = fc.lines as CountedLine[];
  const booked = entered.map((line) => ({ ...line, price: Number(line.price) * fc.rate }));
  const difference = Math.abs(docTotals({ lines: booked }).total - docTotals({ lines }).total);
  // The lines are kept as they were typed, so a price may not be a number.
  return difference >= 0 ? Math.max(0, difference - sum(lines, roundingOf)) : Number.POSITIVE_INFINITY;
}

/** What a customer reads on an invoice in dollars is what the books have. Credit notes are in the currency of the books. */
addBookRule('currency', {
  whilePosted: true,
  changesOnly: true,
  touches: {
    sales: ({ id, kind }) => (kind === 'inv' ? [joined('sales', id)] : []),
    bills: ({ id }) => [joined('bills', id)],
  },
  check(key, books) {
    const [list, id] = parted(key) as ['sales' | 'bills', string];
    const document = books.find(list, id);
    const by = document && isPosted(list, document) ? offRate(document) : 0;
    const no = document?.no ?? '';
    return by
      ? { ar: `إجمالي ${no} بعملته لا يطابق ما رُحّل`, en: `The total of ${no} in its currency is not what was posted`, by }
      : undefined;
  },
});

/** The document number, which must be unique by list and kind. Kinds may share a prefix. */
export function* numbersOf(list: string, record: AnyRecord): Generator<string> {
  const field = collectionOf(list)?.numbered;
  if (field && record[field]) yield joined(list, String(record['kind'] ?? ''), String(record[field]));
}

const isNumbered = (list: string): boolean => !!collectionOf(list)?.numbered;

addSum('numbers', (list) =>
  isNumbered(list)
    ? function* (record) {
        for (const key of numbersOf(list, record)) yield [key, 1];
      }
    : undefined,
);

addBookRule('number', {
  touches: (list) => (isNumbered(list) ? (record) => numbersOf(list, record) : undefined),
  check(key, books) {
    const by = books.sum('numbers', key);
    const [, , no] = parted(key);
    return by > 1 ? { ar: `رقم مكرر: ${no}`, en: `Duplicate number: ${no}`, by } : undefined;
  },
});
