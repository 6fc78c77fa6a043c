import { type AnyRecord, addSum, joined, keyIn, type ListName, parted } from '../books.ts';
import { addBookRule } from './book-rules.ts';

/** Rules for lists whose records form a tree, such as accounts and their headers. */

/** The field with the key of the parent record, by list. Later modules add theirs. */
export const ABOVE: Partial<Record<ListName, string>> = { accounts: 'parent' };

/** The most levels of a tree. A change reads all records above it. */
const DEEPEST = 20;

addBookRule('hierarchy', {
  touches(list) {
    const field = ABOVE[list as ListName];
    return field ? (record) => (record[field] ? [joined(list, keyIn(list, record))] : []) : undefined;
  },
  check(key, books) {
    const [list, id] = parted(key) as [ListName, string];
    const above = (at: string): string => String((books.find(list, at) as AnyRecord | undefined)?.[ABOVE[list] ?? ''] ?? '');
    let [at, level] = [above(id), 1];
    while (at && at !== id && level <= DEEPEST) [at, level] = [above(at), level + 1];
    if (!at) return undefined;
    const { ar = id, en = ar } = books.find(list, id) as { ar?: string; en?: string };
    if (at !== id)
      return {
        ar: `${ar} على عمق أكثر من ${DEEPEST} مستوى. اختر موقعاً أعلى`,
        en: `${en || ar} would be more than ${DEEPEST} levels down. Choose a place further up`,
        by: 1,
      };
    return {
      ar: `غُيّرت التبعية من جهاز آخر في الوقت نفسه، فصار ${ar} تابعاً لنفسه`,
      en: `Records were moved on another device at the same time: ${en || ar} would be below itself`,
      by: 2,
    };
  },
});

addSum('accounts below', { accounts: ({ parent }) => (parent ? [[parent, 1]] : []) });

/** Accounts stand below headers, which take no entries. */
addBookRule('header', {
  touches: { accounts: ({ code, parent }) => (parent ? [code, parent] : [code]) },
  check(code, books) {
    const by = books.sum('accounts below', code);
    const header = books.find('accounts', code);
    if (!by || header?.postable === false) return undefined;
    return {
      ar: `الحساب ${code} له حسابات فرعية، فلا يُحذف ولا يقبل القيود`,
      en: `Account ${code} has accounts below it: it can't be deleted or take entries`,
      by,
    };
  },
});
