/*
 * Feeds strings of lane letters to `createQueue` and reads two strings back: the lanes in the
 * order in which their jobs started, and the lanes of the jobs that were refused.
 */
import { expect, test } from 'vitest';
import { createQueue } from './queue.ts';

/** Starts a job for every letter, named after its lane. They end one by one, oldest first. */
async function run(lanes: string, limits: Parameters<typeof createQueue>[0]): Promise<{ order: string; refused: string }> {
  const inTurn = createQueue(limits);
  const running: (() => void)[] = [];
  let [order, refused] = ['', ''];
  const jobs = [...lanes].map((lane) =>
    inTurn(lane, () => {
      order += lane;
      return new Promise<void>((end) => running.push(end));
    }).catch(() => {
      refused += lane;
    }),
  );
  for (;;) {
    // Lets pending promise callbacks finish, so that a job started by the last end is in `running`
    // before the next one is taken.
    await new Promise(setImmediate);
    const end = running.shift();
    if (!end) break;
    end();
  }
  await Promise.all(jobs);
  return { order, refused };
}

// In the last case one `a` runs and three wait. `b` and then `c` each make it four, so lane `a`
// loses its newest job twice.
test.each([
  ['lanes take turns', 'aaaabbc', { atOnce: 1, waiting: 9 }, 'aabcaba', ''],
  ['a lane keeps to its share', 'aaab', { atOnce: 2, perLane: 1, waiting: 9 }, 'abaa', ''],
  ['the longest lane loses its newest job when too many wait', 'aaaabc', { atOnce: 1, waiting: 3 }, 'aabc', 'aa'],
])('%s', async (_, lanes, limits, order, refused) => {
  expect(await run(lanes, limits)).toEqual({ order, refused });
});
