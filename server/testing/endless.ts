import { answer } from '../own-process.ts';

/** Work that never ends, for tests. */

answer(async () => {
  for (;;);
});
