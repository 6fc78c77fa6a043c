import { onKeep } from '../kernel/atomic.ts';

interface Groups<T> {
  byKey: Map<string, T[]>;
  /** The list as it was read. */
  records: T[];
  /** Whether records may have been deleted or replaced since. */
  changed: boolean;
  /** Whether another list with some of the records was read since, so that this one no longer hears of their changes. */
  left: boolean;
}

/** Where a record was found. */
interface Place<T> {
  groups: Groups<T>;
  index: number;
  keys: readonly string[];
}

const isSame = (one: readonly string[], other: readonly string[]): boolean =>
  one.length === other.length && one.every((key, i) => key === other[i]);

/**
 * Finds the records of a list by something that several of them share, such as the leaves of an employee, in their order.
 * The list is read once, later only what was added or changed, so that work on thousands of records may ask for each of them.
 */
export function groupedBy<T extends object>(
  keysOf: (record: T) => readonly string[],
): (list: readonly T[], key: string) => readonly T[] {
  const lists = new WeakMap<readonly T[], Groups<T>>();
  const places = new WeakMap<T, Place<T>>();
  const kept = new Set<T>();

  onKeep((target, grows) => {
    if (!Array.isArray(target)) {
      if (places.has(target as T)) kept.add(target as T);
      return;
    }
    const groups = grows ? undefined : lists.get(target);
    if (groups) groups.changed = true;
  });

  const uniqueKeys = (record: T): readonly string[] => {
    const keys = keysOf(record);
    return keys.length > 1 ? [...new Set(keys)] : keys;
  };

  /** Moves a record that got other keys. Each group changes as a copy, as the caller may be going through it. */
  function move(record: T): void {
    const place = places.get(record) as Place<T>;
    const keys = uniqueKeys(record);
    if (isSame(keys, place.keys)) return;
    const { byKey } = place.groups;
    const without = (key: string): T[] => (byKey.get(key) ?? []).filter((other) => other !== record);
    for (const key of place.keys) byKey.set(key, without(key));
    for (const key of keys) {
      const group = byKey.get(key) ?? [];
      const before = group.findLastIndex((other) => (places.get(other) as Place<T>).index < place.index);
      byKey.set(key, group.toSpliced(before + 1, 0, record));
    }
    place.keys = keys;
  }

  /** Forgets the last record: a failed or rehearsed operation has taken back what it had added. */
  function dropLast(groups: Groups<T>): void {
    const record = groups.records.pop() as T;
    const place = places.get(record);
    if (place?.groups !== groups) return;
    for (const key of place.keys) groups.byKey.get(key)?.pop();
    places.delete(record);
  }

  /** Whether the list has only grown since. */
  const isCurrent = (list: readonly T[], { records, changed, left }: Groups<T>): boolean =>
    !left && (changed ? records.every((record, i) => record === list[i]) : records.at(-1) === list[records.length - 1]);

  return (list, key) => {
    // Clearing a set takes long, even an empty one.
    if (kept.size) {
      for (const record of kept) move(record);
      kept.clear();
    }
    let groups = lists.get(list);
    while (groups && groups.records.length > list.length) dropLast(groups);
    if (!groups || !isCurrent(list, groups)) {
      groups = { byKey: new Map(), records: [], changed: false, left: false };
      lists.set(list, groups);
    }
    groups.changed = false;
    const { records } = groups;
    for (let index = records.length; index < list.length; index++) {
      const record = list[index] as T;
      const earlier = places.get(record)?.groups;
      if (earlier && earlier !== groups) earlier.left = true;
      const keys = uniqueKeys(record);
      places.set(record, { groups, index, keys });
      for (const own of keys) {
        const group = groups.byKey.get(own);
        if (group) group.push(record);
        else groups.byKey.set(own, [record]);
      }
      records.push(record);
    }
    return groups.byKey.get(key) ?? [];
  };
}
