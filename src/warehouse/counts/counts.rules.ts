import { addSum, type Books, joined, parted } from '../../ledger/books.ts';
import { SAME_QTY } from '../../ledger/money.ts';
import { COLLECTIONS } from '../../ledger/posting/collections.ts';
import { addBookRule } from '../../ledger/rules/book-rules.ts';
import { offer } from '../../ledger/rules/offers.ts';
import { NAMED } from '../../ledger/rules/references.ts';
import { addUnique } from '../../ledger/rules/unique-keys.ts';
import type { StockInput } from '../../ledger/stock/stock.ts';

/** Stock counts: sessions in which one or several people scan what a warehouse holds. */

/** What the books expect and what was counted, of one item, bin and lot. */
export interface CountRow {
  item: string;
  /** In counts by bin. */
  bin: string;
  lot: string;
  exp: string;
  book: number;
  cnt: number;
  /** What has come in (or left, below 0) since it was scanned. */
  moved?: number;
  /** Serial numbers that were counted nowhere, and those that are nowhere in stock. */
  miss: string[];
  extra: string[];
  diff: number;
  cost: number;
  val: number;
}

export interface StockCount {
  id: string;
  no: string;
  date: string;
  wh: string;
  /** The item category to which the count is limited; empty: all items. */
  cat: string;
  note: string;
  /** Counters do not see the book quantities while the count is open. */
  blind: boolean;
  /** Items that nobody scanned count as zero. */
  zero?: boolean;
  /** Every scan belongs to the bin whose label was scanned last. */
  byBin: boolean;
  status: 'open' | 'review' | 'pending' | 'posted' | 'cancelled';
  at: string;
  by: string;
  byName: string;
  /** When counting was finished last. */
  closedAt?: string;
  postedAt?: string;
  /** The number of scans from which its adjustment was made. */
  scans?: number;
  /** The rows in which it differed from the books then. In all others the books held what was counted. */
  differences?: CountRow[];
  /** The stock adjustment that it has posted. */
  adj?: string;
}

/** One scan. Each is a record of its own, so that several people can count at once. */
export interface CountScan {
  id: string;
  cnt: string;
  at: string;
  by: string;
  byName: string;
  item: string;
  qty: number;
  bin?: string;
  lot: string;
  exp: string;
  sn?: string;
}

declare module '../../kernel/state.ts' {
  interface CompanyData {
    counts: StockCount[];
    countScans: CountScan[];
  }
}

COLLECTIONS.push(
  {
    name: 'counts',
    key: 'id',
    numbered: 'no',
    counters: ['sc'],
    modules: ['inv'],
    lasting: { isPosted: ({ status }: StockCount) => status === 'posted' },
  },
  { name: 'countScans', key: 'id', modules: ['inv'], unposted: true, author: 'by' },
);
NAMED.warehouses.push(['counts', 'wh']);
NAMED.itemCats.push(['counts', 'cat']);
NAMED.items.push(['countScans', 'item']);
offer({ in: ['stockDocs', 'countId'], of: 'counts' });

// A reopened count may stand beside a newer one.
addSum('new counts', { counts: ({ wh, status, closedAt }) => (status === 'open' && !closedAt ? [[wh, 1]] : []) });

addBookRule('open count', {
  touches: { counts: ({ wh }) => [wh] },
  check: (wh, books) =>
    books.sum('new counts', wh) > 1
      ? { ar: 'توجد جلسة جرد مفتوحة لهذا المستودع', en: 'A count is already open for this warehouse' }
      : undefined,
});

/** Adjustments of a count, posted or waiting for approval. */
const countIn = (document: unknown): string[] => {
  const { countId } = (document ?? {}) as Partial<StockInput>;
  return countId ? [countId] : [];
};

addSum('count adjustments', {
  stockDocs: (document) => countIn(document).map((id): [string, number] => [id, 1]),
  requests: ({ status, payload }) => (status === 'pending' ? countIn(payload).map((id): [string, number] => [id, 1]) : []),
});

addBookRule('count adjustment', {
  touches: { stockDocs: countIn, requests: ({ payload }) => countIn(payload), counts: ({ id }) => [id] },
  check(id, books) {
    const { adj, status } = books.find('counts', id) ?? {};
    return books.sum('count adjustments', id) > 1 || (adj && status !== 'posted')
      ? { ar: 'رُحّلت تسوية هذه الجلسة من قبل', en: 'This count has already been posted' }
      : undefined;
  },
});

addSum('scans', { countScans: ({ cnt }) => [[cnt, 1]] });

// Late scans still reach a count in review, but not the adjustment that has been made from it.
addBookRule('late scan', {
  touches: { countScans: ({ cnt }) => [cnt], counts: ({ id }) => [id] },
  check(id, books) {
    const by = books.sum('scans', id) - (books.find('counts', id)?.scans ?? Number.POSITIVE_INFINITY);
    return by > 0
      ? { ar: 'وصلت مسحة بعد إعداد تسوية الجرد', en: 'A scan came after the adjustment of the count was prepared', by }
      : undefined;
  },
});

/** What the books hold where a row was counted. */
function bookedAt(wh: string, { item, bin, lot }: CountRow, books: Books): number {
  if (bin) return books.sum('stock in bins', joined(item, wh, bin, lot));
  return lot ? books.sum('lots', joined(item, wh, lot)) : books.sum('on hand', joined(item, wh));
}

/**
 * Whether others have moved the goods since the page has compared them with the books. The upload itself may move them, too:
 * any quantity between those before and after it is accepted.
 */
export const isOutdated = ({ wh, byBin, status, differences = [] }: Readonly<StockCount>, before: Books, after: Books): boolean =>
  differences.some((row) => {
    // Goods that lie in no bin have no total of their own.
    if (byBin && !row.bin) return false;
    const adjusted = status === 'posted' ? row.diff : 0;
    const present = [bookedAt(wh, row, before), bookedAt(wh, row, after) - adjusted];
    return row.book < Math.min(...present) - SAME_QTY || row.book > Math.max(...present) + SAME_QTY;
  });

/** Until an adjustment is approved, the books hold what they did before the count: a second count would adjust the same goods. */
export const checkNotWaiting = addUnique(
  'goods in a waiting count',
  {
    counts: ({ wh, status, differences = [] }) =>
      status === 'pending' ? [...new Set(differences.map(({ item }) => joined(wh, item)))] : [],
  },
  (key, books) => {
    const { ar = '', en = ar } = books.find('items', parted(key)[1] ?? '') ?? {};
    return {
      ar: `تسوية جرد أخرى تشمل ${ar} في هذا المستودع تنتظر الاعتماد`,
      en: `Another count adjustment of ${en || ar} in this warehouse is waiting for approval`,
    };
  },
);
