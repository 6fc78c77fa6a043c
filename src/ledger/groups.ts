import { onKeep } from '../kernel/atomic.ts';
import { joined } from './books.ts';

interface Groups<T> {
  byKey: Map<string, T[]>;
  /** The length of the list and its last record when it was last read. */
  length: number;
  last: T | undefined;
  edition: number;
}

/**
 * Finds the records of a list by something that several of them share, such as the leaves of an employee, in their order.
 * The list is read once, later only what was added, so that work on thousands of records may ask for each of them.
 */
export function groupedBy<T extends object>(
  keysOf: (record: T) => readonly string[],
): (list: readonly T[], key: string) => readonly T[] {
  const lists = new WeakMap<readonly T[], Groups<T>>();
  /** The keys under which records were found. */
  const known = new WeakMap<T, string>();
  const kept = new Set<T>();
  /** Grows when a record gets other keys: all lists are read again. */
  let edition = 0;

  onKeep((target) => {
    if (known.has(target as T)) kept.add(target as T);
  });

  function checkKept(): void {
    for (const record of kept) if (known.get(record) !== joined(...keysOf(record))) edition++;
    kept.clear();
  }

  /** After a deletion, another record is in the place of the last one, or none. */
  const isCurrent = (list: readonly T[], groups: Groups<T>): boolean =>
    groups.edition === edition && list.length >= groups.length && (!groups.length || list[groups.length - 1] === groups.last);

  return (list, key) => {
    if (kept.size) checkKept();
    let groups = lists.get(list);
    if (!groups || !isCurrent(list, groups)) {
      groups = { byKey: new Map(), length: 0, last: undefined, edition };
      lists.set(list, groups);
    }
    for (; groups.length < list.length; groups.length++) {
      const record = list[groups.length] as T;
      const keys = keysOf(record);
      known.set(record, joined(...keys));
      for (const own of new Set(keys)) {
        const group = groups.byKey.get(own);
        if (group) group.push(record);
        else groups.byKey.set(own, [record]);
      }
      groups.last = record;
    }
    return groups.byKey.get(key) ?? [];
  };
}
