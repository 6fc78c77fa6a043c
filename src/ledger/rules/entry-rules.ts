import { type AnyRecord, addSum, joined, type ListName, parted } from '../books.ts';
import { isDay } from '../dates.ts';
import { halfUnit, sum } from '../money.ts';
import { collectionOf, collectionPosting } from '../posting/collections.ts';
import type { EntrySource, JournalLine } from '../records.ts';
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
    if (entry?.status !== 'posted' || isDay(entry.date)) return undefined;
    return { ar: `تاريخ القيد ${entry.no} غير صالح`, en: `Entry ${entry.no} has no valid date` };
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

/** The fields of a list's records that store the ids of their entries. */
function entryFields(list: string): readonly string[] {
  const { posts, entries = ['je'] } = collectionOf(list) ?? {};
  return posts ? entries : [];
}

/** Whether the record must have the entry that belongs in the field. */
function needsEntry(list: string, record: AnyRecord, field: string): boolean {
  const mustPost = collectionOf(list)?.mustPost as ((record: AnyRecord) => boolean) | undefined;
  return field === 'je' && !!mustPost?.(record);
}

const isCancelled = ({ status }: AnyRecord): boolean => status === 'cancelled' || status === 'void';

/** A posted document has an entry of its own, which is reversed when the document is cancelled. */
addBookRule('entry', {
  touches(list) {
    if (entryFields(list).length) return (record) => [joined(list, String(record['id']))];
    if (list !== 'entries') return undefined;
    return (entry) => {
      const source = entry['src'] as EntrySource | undefined;
      const document = source && collectionPosting(source.t);
      return document ? [joined(document.name, source.id ?? '')] : [];
    };
  },
  check(key, books) {
    const [list, id] = parted(key) as [ListName, string];
    const record = books.find(list, id) as AnyRecord | undefined;
    if (!record) return undefined;
    const isSound = (field: string): boolean => {
      if (field === 'dispJe' && !!record[field] !== (record['status'] === 'disposed')) return false;
      if (!record[field]) return !needsEntry(list, record, field);
      const entry = books.find('entries', String(record[field]));
      return entry?.status === 'posted' && entry.src?.id === id && !!entry.reversedBy === isCancelled(record);
    };
    if (entryFields(list).every(isSound)) return undefined;
    const no = record['no'] || record['code'] || id;
    return { ar: `المستند ${no} بلا قيد`, en: `Document ${no} has no entry` };
  },
});

/** An entry from a document is the one whose id the document stores, or is reversed. */
addBookRule('source', {
  touches(list) {
    if (list === 'entries') return (entry) => [String(entry['id'])];
    const fields = entryFields(list);
    if (!fields.length) return undefined;
    return (record) => fields.flatMap((field) => (record[field] ? [String(record[field])] : []));
  },
  check(id, books) {
    const entry = books.find('entries', id);
    if (entry?.status !== 'posted' || !entry.src || entry.reversedBy) return undefined;
    const { t, id: source = '' } = entry.src;
    const collection = collectionPosting(t);
    if (!collection) return undefined;
    const record = books.find(collection.name as ListName, source) as AnyRecord | undefined;
    if (record && entryFields(collection.name).some((field) => record[field] === id)) return undefined;
    return {
      ar: `القيد ${entry.no} لا يخص أي مستند قائم`,
      en: `Entry ${entry.no} belongs to no document that stands`,
      by: sum(entry.lines, (line) => line.dr),
    };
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

addUnique('once', { entries: ({ once }) => (once ? [once] : []) }, () => ({
  ar: 'سبق إنشاء هذا القيد',
  en: 'This entry has already been made',
}));
