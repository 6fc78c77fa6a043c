import type { Named } from '../../kernel/texts.ts';
import { addSum, type Books, type ListName, type RecordOf } from '../books.ts';
import { addBookRule } from './book-rules.ts';

/**
 * Refuses a second record with the same key, also when two people add one each at the same time. Lists that are named
 * together share their keys. `refusal` gives the text for a key.
 */
export function addUnique(
  name: string,
  keysOf: { [L in ListName]?: (record: Readonly<RecordOf<L>>) => readonly string[] },
  refusal: (key: string, books: Books) => Required<Named>,
): void {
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
}
