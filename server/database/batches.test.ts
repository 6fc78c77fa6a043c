/*
 * Checks that callers of `nextTurn` are released one per pass of the event loop, not in a burst.
 */
import { setImmediate as nextLoop } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { nextTurn } from './batches.ts';

test('hundreds that wait for their turn do not go on together: others would wait for all of them', async () => {
  let done = 0;
  const waiting = Array.from({ length: 300 }, () => nextTurn().then(() => done++));
  await nextLoop();
  await nextLoop();
  expect(done).toBeLessThan(5);
  await Promise.all(waiting);
});
