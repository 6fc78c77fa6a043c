import { randomUUID } from 'node:crypto';
import type { Server } from 'node:http';
import { BlockList } from 'node:net';
import { platform, tmpdir } from 'node:os';
import { join } from 'node:path';
import { createAdaptorServer } from '@hono/node-server';
import { createApp } from './app.ts';
import { type HelperOptions, WORKED } from './long-requests.ts';
import { whenStarted } from './own-process.ts';

/** Answers long requests for a server, see `createLongRequests`. */

/** How long the last downloads may take when the process is no longer needed. */
const DOWNLOAD_MS = 10 * 60_000;

/** How often the server hears that this process answers, in milliseconds. */
const ANSWERS_MS = 1000;

const name = `tarqel-${randomUUID()}`;
const socket = platform() === 'win32' ? `\\\\.\\pipe\\${name}` : join(tmpdir(), name);

whenStarted(async (options: HelperOptions) => {
  const app = await createApp({ ...options, proxies: new BlockList(), isHelper: true });
  // Other users of the machine can't open the socket.
  process.umask(0o077);
  const answer: typeof app.fetch = async (...request) => {
    const before = process.cpuUsage();
    const response = await app.fetch(...request);
    const { user, system } = process.cpuUsage(before);
    response.headers.set(WORKED, String((user + system) / 1000));
    return response;
  };
  const server = createAdaptorServer({ fetch: answer }) as Server;
  setInterval(() => process.send?.('answers', undefined, undefined, () => {}), ANSWERS_MS).unref();
  server.listen(socket, () => process.send?.({ socket }, undefined, undefined, () => {}));
  process.once('SIGTERM', () => {
    // `app.close` waits for work that a change has started and that is still being stored.
    server.close(() => app.close().finally(() => process.exit()));
    // Somebody may still be downloading an answer. A client that has stopped reading would keep the process for ever.
    setTimeout(() => server.closeAllConnections(), DOWNLOAD_MS);
  });
}, socket);
