/*
 * Drives the rollback with small lists and records, and compares their contents before and after.
 * Most steps run in an `atomic` that throws on purpose, so what remains is what the rollback
 * restored. The last test goes further: it undoes steps with `recorded`, then replays them with
 * `redo`, which needs the state that the steps started from.
 */
import { expect, test } from 'vitest';
import { append, atomic, keep, recorded } from './atomic.ts';

/** Runs the steps inside an operation that fails, and gives the list afterwards. */
function afterFailure(steps: (list: number[]) => void): number[] {
  const list = [1, 2, 3];
  expect(() =>
    atomic(() => {
      steps(list);
      throw new Error('refused');
    }),
  ).toThrow('refused');
  return list;
}

const drop = (list: number[]): number[] => keep(list).splice(0, 2);

// The order decides what is remembered. Adding first stores the length 3, and a later `keep`
// copies only the first 3 of `[1, 2, 3, 4]`. A nested removal copies all 4, which `handOn` cuts to
// 3.
test.each<[string, (list: number[]) => void]>([
  ['added', (list) => append(list, 4)],
  ['added, then removed', (list) => [append(list, 4), drop(list)]],
  ['removed, then added', (list) => [drop(list), append(list, 4)]],
  ['added, then removed by a step of its own', (list) => [append(list, 4), atomic(() => drop(list))]],
  ['added by a step of its own, then removed', (list) => [atomic(() => append(list, 4)), drop(list)]],
])('records that were %s are as before when the operation fails', (_, steps) => {
  expect(afterFailure(steps)).toEqual([1, 2, 3]);
});

test('a step that fails takes back only its own changes', () => {
  const list = [1];
  atomic(() => {
    append(list, 2);
    expect(() =>
      atomic(() => {
        // The inner copy is `[1, 2]`, so the 2 that the outer step added survives.
        drop(list);
        throw new Error('refused');
      }),
    ).toThrow();
    append(list, 3);
  });
  expect(list).toEqual([1, 2, 3]);
});

test('undone steps are made again, one after the other', () => {
  const [first, second, added] = [{ n: 1 }, { n: 2 }, { n: 3 }];
  const long = [first, second];
  const short = [first, second];
  const counter = { next: 1 };
  const before = structuredClone({ long, short, counter });
  const one = recorded(() => {
    append(long, added);
    keep(short).shift();
    keep(second).n = 20;
    return ++keep(counter).next;
  });
  expect({ long, short, counter }).toEqual(before);

  const two = recorded(() => {
    one.redo();
    // `added` is new to `long`, so `redoing` drops its copy: it keeps `n` at 30 even while undone,
    // and `redo` only puts it back into the list.
    keep(added).n = 30;
    return ++keep(counter).next;
  });
  expect([one.result, two.result, { long, short, counter }]).toEqual([2, 3, before]);

  const made = { long: [{ n: 1 }, { n: 20 }, { n: 30 }], short: [{ n: 20 }], counter: { next: 3 } };
  expect(() =>
    atomic(() => {
      two.redo();
      expect({ long, short, counter }).toEqual(made);
      throw new Error('refused');
    }),
  ).toThrow('refused');
  expect({ long, short, counter }).toEqual(before);
  atomic(two.redo);
  expect({ long, short, counter }).toEqual(made);
});
