import cluster, { type Worker } from 'node:cluster';
import { availableParallelism } from 'node:os';
import { fileURLToPath } from 'node:url';
import './base/full-disk.ts';
import { MACHINE_MEMORY } from './base/memory.ts';

/** Runs the server in several processes. Restarts those that crash, and ends those that no longer answer. */

const LONG_ENOUGH_MS = 10_000;
const PAUSE_MS = 1000;

const GIGABYTE = 2 ** 30;
const suggested = Math.min(4, availableParallelism() >> 1, Math.floor(MACHINE_MEMORY / GIGABYTE));
/**
 * With two, one answers while a request keeps the other. On SQLite, which writes one transaction at a time, more of them only
 * take memory.
 */
const SERVERS = Number(process.env['WORKERS']) || (process.env['DATABASE_URL'] ? Math.max(2, suggested) : 2);

/**
 * A server that shows no sign of life for so many looks, or is in one transaction for as long, is ended. Its requests fail, as
 * in a crash. A machine that is busy or was asleep delays the looks, too.
 */
const LOOKS = 10;
const LOOK_MS = 250;
/** When all show none for so many looks, another one starts. It answers meanwhile, and keeps the port open when they are ended. */
const ALL_LOOKS = 3;

// Let the servers accept connections themselves. If this process did, those that arrive during a crash would never get an
// answer, and a server that no longer answers would get some, too.
cluster.schedulingPolicy = cluster.SCHED_NONE;
// More memory for new objects (32 MB instead of 16), so that the garbage collector runs less often: requests leave few
// of them behind. All servers together leave a part of the machine's memory to others.
const megabytes = Math.min(4096, Math.round(MACHINE_MEMORY / (SERVERS + 1) / 2 ** 20));
const pathOf = (file: string): string => fileURLToPath(new URL(`./${file}.js`, import.meta.url));
const execArgv = ['--require', pathOf('end-with-main'), '--max-semi-space-size=32', `--max-old-space-size=${megabytes}`];
cluster.setupPrimary({ exec: pathOf('serve'), args: [], execArgv });

/** The open port. With PORT=0 the system chooses one, and a restarted server uses the same again. */
let port: number | undefined;
let isStopping = false;
const running = new Set<Worker>();
/** For how many looks each server has been kept from other requests. */
const kept = new Map<Worker, number>();

function start(): void {
  if (isStopping) return;
  const started = Date.now();
  const server = cluster.fork(port && { PORT: port });
  running.add(server);
  server.on('message', (heldFor: number) => kept.set(server, heldFor / LOOK_MS));
  server.once('listening', (address) => {
    kept.set(server, 0);
    // The first one has brought the database up to date.
    if (!port) for (let n = 1; n < SERVERS; n++) setImmediate(start);
    port = address.port;
  });
  server.once('exit', (code, signal) => {
    running.delete(server);
    kept.delete(server);
    // A server that can't start has already printed the reason.
    if (!port) process.exit(code ?? 1);
    if (isStopping) return running.size ? undefined : process.exit(0);
    console.error(`A server process ended (${signal ?? code}) and is started again.`);
    if (running.size < SERVERS) setTimeout(start, Date.now() - started > LONG_ENOUGH_MS ? 0 : PAUSE_MS);
  });
}

setInterval(() => {
  if (running.size === SERVERS && kept.size && [...kept.values()].every((looks) => looks > ALL_LOOKS)) start();
  for (const [server, looks] of kept) {
    kept.set(server, looks + 1);
    // The last one gets more time, until the other one has the port.
    if (looks < (kept.size > 1 ? LOOKS : 2 * LOOKS)) continue;
    kept.delete(server);
    console.error(`A request has kept a server process for ${(LOOKS * LOOK_MS) / 1000} seconds. The process is ended.`);
    server.process.kill('SIGKILL');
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
