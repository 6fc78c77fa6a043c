import { addSum, joined, parted } from '../ledger/books.ts';
import { SAME_QTY } from '../ledger/money.ts';
import { COLLECTIONS } from '../ledger/posting/collections.ts';
import { isReversal } from '../ledger/posting/reversal.ts';
import { addBookRule } from '../ledger/rules/book-rules.ts';
import { NAMED } from '../ledger/rules/references.ts';

/** Storage bins: the places within a warehouse. */

export interface Bin {
  id: string;
  wh: string;
  /** Unique within the warehouse. Stock moves name a bin by its code. */
  code: string;
  note?: string;
  /** A bin without the field is active. */
  active?: boolean;
}

declare module '../kernel/state.ts' {
  interface CompanyData {
    bins: Bin[];
  }
}

COLLECTIONS.push({ name: 'bins', key: 'id', modules: ['inv'] });
NAMED.warehouses.push(['bins', 'wh']);

/** By warehouse and code. */
addSum('bins', { bins: ({ wh, code }) => [[joined(wh, code), 1]] });
addSum('inactive bins', { bins: ({ wh, code, active }) => (active === false ? [[joined(wh, code), 1]] : []) });
addSum('bin moves', { moves: ({ wh, bin }) => (bin ? [[joined(wh, bin), 1]] : []) });
addSum('in bin', { moves: ({ wh, bin, qty }) => (bin ? [[joined(wh, bin), qty]] : []) });

addBookRule('bin', {
  touches: { bins: ({ wh, code }) => [joined(wh, code)], moves: ({ wh, bin }) => (bin ? [joined(wh, bin)] : []) },
  check(key, books) {
    const count = books.sum('bins', key);
    const code = parted(key)[1] ?? '';
    if (count > 1) return { ar: `الموقع ${code} موجود`, en: `Bin ${code} already exists` };
    if (!count && books.sum('bin moves', key)) return { ar: `الموقع ${code} غير موجود`, en: `Bin ${code} does not exist` };
    return undefined;
  },
});

// Stock may come back into an inactive bin: a cancelled delivery returns to where it was taken from.
addBookRule('inactive bin', {
  touches: {
    bins: ({ wh, code }) => [joined(wh, code)],
    moves: ({ wh, bin, qty, doc }) => (bin && qty > 0 && !isReversal(doc) ? [joined(wh, bin)] : []),
  },
  check(key, books) {
    const by = books.sum('in bin', key);
    if (!books.sum('inactive bins', key) || by <= SAME_QTY) return undefined;
    const code = parted(key)[1] ?? '';
    return { ar: `الموقع ${code} موقوف وبه رصيد`, en: `Bin ${code} is deactivated, but holds stock`, by };
  },
});
