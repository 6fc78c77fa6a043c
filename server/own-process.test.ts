import { expect, test } from 'vitest';
import { resultOf } from './own-process.ts';

test('work that never ends is ended after its time', async () => {
  await expect(resultOf('testing/endless', {}, { longest: 1500 })).rejects.toMatchObject({ name: 'TimeoutError' });
});
