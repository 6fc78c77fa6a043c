/*
 * Runs random edits on one list and compares what `groupedBy` returns for each key with a plain
 * filter, order included. Edits go through `append` and `keep`, which is how the groups hear of
 * them.
 */
import { expect, test } from 'vitest';
import { append, atomic, keep } from '../kernel/atomic.ts';
import { seeded } from '../kernel/random.ts';
import { groupedBy } from './groups.ts';

test('groups follow records that are added, changed, replaced, deleted and restored, also when lists share them', () => {
  const random = seeded(7);
  const upTo = (n: number): number => Math.floor(random() * n);
  // None to three keys, possibly repeated; a record with "a" twice must still appear once under
  // "a".
  const someKeys = (): string[] => Array.from({ length: upTo(4) }, () => 'abc'.charAt(upTo(3)));
  const ofKey = groupedBy(({ keys }: { n: number; keys: string[] }) => keys);
  const list: { n: number; keys: string[] }[] = [];
  let made = 0;

  const steps = [
    () => append(list, { n: made++, keys: someKeys() }),
    () => append(list, { n: made++, keys: someKeys() }),
    () => {
      const record = list[upTo(list.length)];
      if (record) keep(record).keys = someKeys();
    },
    () => void keep(list).splice(upTo(list.length), 1),
    () => void keep(list).splice(upTo(list.length), 1, { n: made++, keys: someKeys() }),
  ];
  const step = (): void => steps[upTo(steps.length)]?.();
  const check = (records = list): void => {
    for (const key of 'abc') expect(ofKey(records, key)).toEqual(records.filter(({ keys }) => keys.includes(key)));
  };

  for (let round = 0; round < 2000; round++) {
    step();
    if (round % 3 === 0) check();
    // The shorter list takes over the places of its records, so the next check of the full list
    // has to read it afresh.
    if (round % 20 === 0) check(list.filter(() => random() < 0.5));
    if (round % 10 === 0) {
      const fails = (): void =>
        atomic(() => {
          // Checking before the throw makes the groups read records that the rollback then
          // removes.
          for (let n = 0; n < 4; n++) step();
          check();
          throw new Error('undone');
        });
      expect(fails).toThrow('undone');
      check();
    }
  }
});
