import cluster from 'node:cluster';
import { fileURLToPath } from 'node:url';
import './base/full-disk.ts';

/** Runs the server in a child process and restarts it after a crash. */

const LONG_ENOUGH_MS = 10_000;
const PAUSE_MS = 1000;

// Let the child process accept connections itself. If this process did, those that arrive during a crash would never
// get an answer.
cluster.schedulingPolicy = cluster.SCHED_NONE;
// More memory for new objects (64 MB instead of 16), so that the garbage collector runs less often: requests leave few
// of them behind.
const execArgv = ['--max-semi-space-size=64'];
cluster.setupPrimary({ exec: fileURLToPath(new URL('./serve.js', import.meta.url)), args: [], execArgv });

/** The open port. With PORT=0 the system chooses one, and a restarted server uses the same again. */
let port: number | undefined;
let isStopping = false;

function start(): void {
  const started = Date.now();
  const server = cluster.fork(port && { PORT: port });
  server.once('listening', (address) => {
    port = address.port;
  });
  server.once('exit', (code, signal) => {
    // A server that can't start has already printed the reason.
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
