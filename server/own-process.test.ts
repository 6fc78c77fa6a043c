import { kill } from 'node:process';
import { expect, test } from 'vitest';
import { resultOf } from './own-process.ts';

test('work that never ends is ended after its time', async () => {
  await expect(resultOf('testing/endless', {}, { longest: 1500 })).rejects.toMatchObject({ name: 'TimeoutError' });
});

test('work that never ends does not outlive the process that has started it', async () => {
  const id = await resultOf<number>('testing/endless', { inAnother: true });
  const isRunning = (): boolean => {
    try {
      return kill(id, 0);
    } catch {
      return false;
    }
  };
  expect(isRunning()).toBe(true);
  await expect.poll(isRunning, { timeout: 10_000 }).toBe(false);
});
