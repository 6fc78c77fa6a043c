import { randomUUID } from 'node:crypto';
import { BlockList } from 'node:net';
import { platform, tmpdir } from 'node:os';
import { join } from 'node:path';
import { createAdaptorServer } from '@hono/node-server';
import { createApp } from './app.ts';
import type { HelperOptions } from './long-requests.ts';
import { whenStarted } from './own-process.ts';

/** Answers long requests for a server, see `createLongRequests`. */

whenStarted(async (options: HelperOptions) => {
  const app = await createApp({ ...options, proxies: new BlockList(), isHelper: true });
  // Other users of the machine can't open the socket.
  process.umask(0o077);
  const name = `tarqel-${randomUUID()}`;
  const socket = platform() === 'win32' ? `\\\\.\\pipe\\${name}` : join(tmpdir(), name);
  const server = createAdaptorServer({ fetch: app.fetch });
  server.listen(socket, () => process.send?.({ socket }, undefined, undefined, () => {}));
  // Somebody may still be downloading an answer. `app.close` waits for work that a change has started and that is still being
  // stored.
  process.once('SIGTERM', () => server.close(() => app.close().finally(() => process.exit())));
});
