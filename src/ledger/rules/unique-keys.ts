import { fail, type Named } from '../../kernel/texts.ts';
import { addSum, type Books, type ListName, type RecordOf } from '../books.ts';
import { openBooks } from '../lookups.ts';
import { addBookRule } from './book-rules.ts';

/**
 * Refuses a second record with the same key, also when two people add one each at the same time. Lists that are named
 * together share their keys. `refusal` gives the text for a key. The result makes the same check for operations, before
 * they give a record its key.
 */
export function addUnique(
  name: string,
  keysOf: { [L in ListName]?: (record: Readonly<RecordOf<L>>) => readonly string[] },
  refusal: (key: string, books: Books) => Required<Named>,
): (key: string) => void {
  const counted = Object.entries(keysOf).map(([list, keys]) => [
    list,
    (record: never) => (keys as (record: never) => readonly string[])(record).map((key) => [key, 1]),
  ]);
  addSum(name, Object.fromEntries(counted));
  addBookRule(name, {
    touches: keysOf,
    check(key, books) {
      const by = books.sum(name, key) - 1;
      return by > 0 ? { ...refusal(key, books), by } : undefined;
    },
  });
  return (key) => {
    if (!openBooks.sum(name, key)) return;
    const { ar, en } = refusal(key, openBooks);
    fail(ar, en);
  };
}
