import { addBookRule } from './book-rules.ts';
import { addSum, type ListName, type RecordOf } from './books.ts';

/** Refuses a second record with the same key, also when two people add one each at the same time. */
export function addUnique<L extends ListName>(
  name: string,
  list: L,
  keysOf: (record: Readonly<RecordOf<L>>) => string[],
  ar: string,
  en: string,
): void {
  addSum(name, { [list]: (record: Readonly<RecordOf<L>>) => keysOf(record).map((key) => [key, 1]) });
  addBookRule(name, {
    touches: { [list]: keysOf },
    check(key, books) {
      const by = books.sum(name, key) - 1;
      return by > 0 ? { ar, en, by } : undefined;
    },
  });
}
