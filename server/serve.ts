import cluster from 'node:cluster';
import type { Server, ServerResponse } from 'node:http';
import { type AddressInfo, Server as NetServer } from 'node:net';
import { performance } from 'node:perf_hooks';
import { fileURLToPath } from 'node:url';
import { createAdaptorServer } from '@hono/node-server';
import { createApp } from './app.ts';
import { onOrders, tell } from './aside.ts';
import './base/full-disk.ts';
import { LONGEST_MS } from './long-requests.ts';
import { endWithParent } from './own-process.ts';
import { checkDatabase, refuse, settingsFrom } from './settings.ts';

const { port, host, site, ...options } = settingsFrom(process.env);
checkDatabase(options);
const built = (folder: string): string => fileURLToPath(new URL(`../${folder}`, import.meta.url));
const app = await createApp({ ...options, page: built('dist'), site: { ...site, folder: built('dist-site') } });

/** The connections that may wait. Of more, the system drops some, and their clients try again only after a second or several. */
const BACKLOG = 4096;

/** How often `main.ts` hears that this process answers, in milliseconds. */
const SIGN_MS = 100;

endWithParent();
const server = createAdaptorServer({ fetch: app.fetch }) as Server;
let isOpen = false;
onOrders(({ isAtWork }) => {
  if (isAtWork === isOpen) return;
  isOpen = isAtWork;
  // `close` of the HTTP server would also end connections whose request is still arriving.
  if (!isAtWork) NetServer.prototype.close.call(server);
  else server.listen({ port, host, backlog: BACKLOG });
});
let since = performance.eventLoopUtilization();
function tellLoad(): void {
  const now = performance.eventLoopUtilization();
  tell({ heldFor: app.heldFor(), load: performance.eventLoopUtilization(now, since).utilization });
  since = now;
}
setInterval(tellLoad, SIGN_MS).unref();
tellLoad();
server.once('listening', () => {
  // All processes of the server have the same address.
  if (cluster.worker?.id === 1)
    console.log(`Tarqel is open at http://${host ?? 'localhost'}:${(server.address() as AddressInfo).port}`);
});
// Backups and attachments may take long on a slow connection; Node.js would end them after five minutes.
server.requestTimeout = 3_600_000;
server.on('error', (error: NodeJS.ErrnoException) => {
  if (error.code === 'EADDRINUSE') refuse(`Port ${port} is in use. Set PORT to a free one.`);
  if (error.code === 'EACCES') refuse(`This user may not open port ${port}. Set PORT to one above 1023.`);
  if (['EADDRNOTAVAIL', 'ENOTFOUND', 'EAI_AGAIN'].includes(error.code ?? ''))
    refuse(`This machine has no address ${host}. Set HOST to one of its own.`);
  throw error;
});

// Without a handler, an unhandled rejection would end the process, and with it all other requests.
process.on('unhandledRejection', (error) => console.error('Unhandled rejection', error));

let running = 0;
let isStopping = false;
server.on('request', (_request, response: ServerResponse) => {
  running++;
  response.once('close', () => {
    running--;
    closeConnections();
  });
});

/** When the server stops, closes each connection after its answer: browsers would keep them open. */
function closeConnections(): void {
  if (isStopping && running) server.closeIdleConnections();
  else if (isStopping) server.closeAllConnections();
}

function stop(): void {
  if (isStopping) return;
  isStopping = true;
  server.close(async () => {
    await app.close();
    process.exit(0);
  });
  closeConnections();
  // Don't wait for ever for clients that read their answer slowly.
  setTimeout(() => server.closeAllConnections(), LONGEST_MS).unref();
}
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, stop);
