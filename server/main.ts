import cluster, { type Worker } from 'node:cluster';
import { availableParallelism, totalmem } from 'node:os';
import { fileURLToPath } from 'node:url';
import './base/full-disk.ts';

/** Runs the server in several processes. Restarts those that crash, and ends those that no longer answer. */

const LONG_ENOUGH_MS = 10_000;
const PAUSE_MS = 1000;

/** With two, one answers while a request keeps the other. More of them take memory, and use more processor cores. */
const GIGABYTE = 2 ** 30;
const suggested = Math.min(4, availableParallelism() >> 1, Math.floor(totalmem() / GIGABYTE));
const SERVERS = Number(process.env['WORKERS']) || Math.max(2, suggested);

/** After so many milliseconds without a sign, or within one transaction, a server is ended. Its requests fail, as in a crash. */
const SILENT_MS = 2500;
const LOOK_MS = 250;

// Let the servers accept connections themselves. If this process did, those that arrive during a crash would never get an
// answer, and a server that no longer answers would get some, too.
cluster.schedulingPolicy = cluster.SCHED_NONE;
// More memory for new objects (32 MB instead of 16), so that the garbage collector runs less often: requests leave few
// of them behind. All servers together leave a part of the machine's memory to others.
const megabytes = Math.min(4096, Math.round(totalmem() / (SERVERS + 1) / 2 ** 20));
const execArgv = ['--max-semi-space-size=32', `--max-old-space-size=${megabytes}`];
cluster.setupPrimary({ exec: fileURLToPath(new URL('./serve.js', import.meta.url)), args: [], execArgv });

/** The open port. With PORT=0 the system chooses one, and a restarted server uses the same again. */
let port: number | undefined;
let isStopping = false;
const running = new Set<Worker>();
/** When each server was last free for other requests, in milliseconds. */
const free = new Map<Worker, number>();

function start(): void {
  const started = Date.now();
  const server = cluster.fork(port && { PORT: port });
  running.add(server);
  server.on('message', (heldFor: number) => free.set(server, performance.now() - heldFor));
  server.once('listening', (address) => {
    // The first one has brought the database up to date.
    if (!port) for (let n = 1; n < SERVERS; n++) setImmediate(start);
    port = address.port;
  });
  server.once('exit', (code, signal) => {
    running.delete(server);
    free.delete(server);
    // A server that can't start has already printed the reason.
    if (!port) process.exit(code ?? 1);
    if (isStopping) return running.size ? undefined : process.exit(0);
    console.error(`A server process ended (${signal ?? code}) and is started again.`);
    setTimeout(start, Date.now() - started > LONG_ENOUGH_MS ? 0 : PAUSE_MS);
  });
}

let looked = performance.now();
setInterval(() => {
  const now = performance.now();
  // This process itself has stood still, such as on a computer that was asleep.
  const wasAway = now - looked > 4 * LOOK_MS;
  looked = now;
  for (const [server, at] of free) {
    if (wasAway) free.set(server, now);
    else if (now - at > SILENT_MS) {
      free.delete(server);
      console.error(`A request has kept a server process for more than ${SILENT_MS / 1000} seconds. The process is ended.`);
      server.process.kill('SIGKILL');
    }
  }
}, LOOK_MS);

for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  process.once(signal, () => {
    isStopping = true;
    for (const server of running) server.process.kill('SIGTERM');
    if (!running.size) process.exit(0);
  });
}

start();
