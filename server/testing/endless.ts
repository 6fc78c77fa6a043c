import { once } from 'node:events';
import { answer, startProcess } from '../own-process.ts';

/** Work that never ends, for tests. With `inAnother`, a further process does it, whose id is the result. */

answer(async ({ inAnother }: { inAnother?: true }) => {
  if (inAnother) {
    const other = startProcess('testing/endless', {});
    await once(other, 'message');
    return other.pid;
  }
  process.send?.('begins');
  for (;;);
});
