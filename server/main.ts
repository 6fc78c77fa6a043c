import cluster from 'node:cluster';
import { fileURLToPath } from 'node:url';

/** Runs the server in a process of its own and starts it again when that process dies. */

const LONG_ENOUGH_MS = 10_000;
const PAUSE_MS = 1000;

// The server accepts its connections itself. Accepted here, one that arrives while the server dies would never get an answer.
cluster.schedulingPolicy = cluster.SCHED_NONE;
// What a request leaves in memory is seldom needed for long. With 64 MB for it instead of 16, it is cleared less often.
const execArgv = ['--max-semi-space-size=64'];
cluster.setupPrimary({ exec: fileURLToPath(new URL('./serve.js', import.meta.url)), args: [], execArgv });

/** The port once it is open: with PORT=0 the system chooses one, and the next process takes the same. */
let port: number | undefined;
let isStopping = false;

function start(): void {
  const started = Date.now();
  const server = cluster.fork(port && { PORT: port });
  server.once('listening', (address) => {
    port = address.port;
  });
  server.once('exit', (code, signal) => {
    // A server that can't start has said why.
    if (isStopping || !port) process.exit(code ?? 1);
    console.error(`The server process ended (${signal ?? code}) and is started again.`);
    setTimeout(start, Date.now() - started > LONG_ENOUGH_MS ? 0 : PAUSE_MS);
  });
}

for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  process.once(signal, () => {
    isStopping = true;
    const servers = Object.values(cluster.workers ?? {});
    for (const server of servers) server?.process.kill('SIGTERM');
    if (!servers.length) process.exit(0);
  });
}

start();
