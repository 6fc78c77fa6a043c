import { accessSync, constants, mkdirSync } from 'node:fs';
import { resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { serve } from '@hono/node-server';
import { createApp } from './app.ts';
import { settingsFrom } from './settings.ts';

/** Ends with one sentence about what the person who starts the server can change. */
function refuse(sentence: string): never {
  console.error(sentence);
  process.exit(1);
}

function folderFor(data: string): string {
  const folder = resolve(data);
  try {
    mkdirSync(folder, { recursive: true });
    accessSync(folder, constants.W_OK);
  } catch {
    refuse(`The data folder ${folder} cannot be written. Set DATA to a folder that can.`);
  }
  return folder;
}

const { port, host, data } = settingsFrom(process.env);
const app = createApp({ data: folderFor(data), page: fileURLToPath(new URL('../dist', import.meta.url)) });

const server = serve({ fetch: app.fetch, port, ...(host && { hostname: host }) }, (address) =>
  console.log(`Tarqel is open at http://${host ?? 'localhost'}:${address.port}`),
);
server.on('error', (error: NodeJS.ErrnoException) => {
  if (error.code === 'EADDRINUSE') refuse(`Port ${port} is in use. Set PORT to a free one.`);
  if (error.code === 'EACCES') refuse(`Port ${port} may not be opened by this user. Set PORT to one above 1023.`);
  throw error;
});

for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  process.once(signal, () => {
    server.close(() => {
      app.close();
      process.exit(0);
    });
    // Requests under way get three seconds to end.
    setTimeout(() => 'closeAllConnections' in server && server.closeAllConnections(), 3000).unref();
  });
}
