import cluster, { type Worker } from 'node:cluster';
import { totalmem } from 'node:os';
import { fileURLToPath } from 'node:url';
import './base/full-disk.ts';

/**
 * Runs the server in several processes. Those at work accept connections. One more is in reserve: it is ready, and takes over
 * from a process that crashes or doesn't answer. One that doesn't answer for long is ended.
 */

/** In megabytes: of the machine, or of the container that the server runs in. */
const memory = Math.min(totalmem(), process.constrainedMemory() || Number.POSITIVE_INFINITY) / 2 ** 20;
/**
 * The most processes at work. SQLite writes one transaction at a time: there, a second one would only make saving slower. With
 * PostgreSQL, two save nearly twice as much as one; four add little to that.
 */
const MOST = Number(process.env['WORKERS']) || (process.env['DATABASE_URL'] ? 2 : 1);

/**
 * All times are counted in looks at the processes, which tell as often that they answer. A machine that is busy or was asleep
 * delays both.
 */
const LOOK_MS = 100;
/** Another process takes over from one that has been busy for longer. */
const TAKE_OVER = 2;
/** One that has been busy for so long is ended. Its requests fail, as in a crash. */
const END = 25;
/** When a process has ended by itself, the next one starts a second later: it may do so as well. */
const PAUSE = 10;
/** For how long there must be more or less work than before until the number of processes at work changes. */
const ADAPT = 5;

interface Server {
  process: Worker;
  isReady: boolean;
  isAtWork: boolean;
  /** For how many looks it hasn't answered, or has kept others from writing to the database. */
  busy: number;
  /** The part of its time in which it works, from 0 to 1. */
  load: number;
}

export interface Sign {
  /** For how many milliseconds others have had to wait to write to the database. */
  heldFor: number;
  load: number;
}

/** First the oldest: when it answers again, it goes on with its work, as it has most in memory. */
const servers: Server[] = [];
/** How many are at work. All of them wake up for each connection: with few requests, one answers faster than several. */
let atWork = 1;
/** For how many looks one more (1) or one less (-1) would have been better. */
let better = { change: 0, looks: 0 };
let isOpen = false;
let isStopping = false;
let pause = 0;

// Let the servers accept connections themselves. If this process did, those that arrive during a crash would never get an
// answer, and a server that no longer answers would get some, too.
cluster.schedulingPolicy = cluster.SCHED_NONE;
// More memory for new objects (64 MB instead of 16), so that the garbage collector runs less often: requests leave few
// of them behind. All servers together leave a part of the machine's memory to others.
const heap = Math.min(4096, Math.round(memory / (MOST + 1)));
const pathOf = (file: string): string => fileURLToPath(new URL(`./${file}.js`, import.meta.url));
const execArgv = ['--require', pathOf('end-with-main'), '--max-semi-space-size=64', `--max-old-space-size=${heap}`];
cluster.setupPrimary({ exec: pathOf('serve'), args: [], execArgv });

function start(): void {
  const server: Server = { process: cluster.fork(), isReady: false, isAtWork: false, busy: 0, load: 0 };
  servers.push(server);
  server.process.on('message', ({ heldFor, load }: Sign) => {
    server.busy = heldFor / LOOK_MS;
    server.load = load;
    if (server.isReady) return;
    server.isReady = true;
    assignWork();
  });
  server.process.once('listening', () => {
    isOpen = true;
  });
  // A message to a process that has just ended.
  server.process.on('error', () => {});
  server.process.once('exit', (code, signal) => {
    // A server that can't start has already printed the reason.
    if (!isOpen) process.exit(code ?? 1);
    servers.splice(servers.indexOf(server), 1);
    if (isStopping && !servers.length) process.exit(0);
    if (isStopping) return;
    console.error(`A server process ended (${signal ?? code}). Another one takes its place.`);
    if (signal !== 'SIGKILL') pause = PAUSE;
    assignWork();
  });
}

const isAnswering = (server: Server): boolean => server.isReady && server.busy <= TAKE_OVER;

function assignWork(): void {
  if (isStopping) return;
  const answering = servers.filter(isAnswering);
  // The port closes when nobody accepts connections: others stop only after these have begun.
  const isCovered = answering.slice(0, atWork).every((server) => server.isAtWork);
  for (const [place, server] of answering.entries()) {
    const isAtWork = place < atWork || (server.isAtWork && !isCovered);
    if (isAtWork === server.isAtWork) continue;
    server.isAtWork = isAtWork;
    server.process.send(isAtWork);
  }
}

/** Lets one more process work when the others have no time left, and one less when the others could do it all. */
function followLoad(): void {
  const load = servers.reduce((sum, server) => sum + (server.isAtWork ? server.load : 0), 0);
  const change = load > 0.95 * atWork ? 1 : load < 0.9 * (atWork - 1) ? -1 : 0;
  better = { change, looks: change === better.change ? better.looks + 1 : 1 };
  if (better.looks % ADAPT === 0) atWork = Math.min(MOST, atWork + change);
}

/** Starts as many as are missing, but not ever more on a machine that is too slow for all of them. */
function startMissing(): void {
  const usable = servers.filter((server) => !server.isReady || isAnswering(server));
  for (let n = usable.length; n <= MOST && servers.length < MOST + 2; n++) start();
}

function endHanging(): void {
  const isCovered = isStopping || servers.some((server) => server.isAtWork && isAnswering(server));
  for (const server of servers) {
    // The only one that accepts connections gets more time: until another one has the port.
    if (!server.isReady || server.busy < (isCovered ? END : 2 * END)) continue;
    server.isReady = false;
    console.error(`A request has kept a server process for ${(END * LOOK_MS) / 1000} seconds. The process is ended.`);
    server.process.process.kill('SIGKILL');
  }
}

setInterval(() => {
  for (const server of servers) if (server.isReady) server.busy++;
  endHanging();
  followLoad();
  assignWork();
  if (pause) pause--;
  else if (isOpen && !isStopping) startMissing();
}, LOOK_MS);

for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  process.once(signal, () => {
    isStopping = true;
    for (const server of servers) server.process.process.kill('SIGTERM');
    if (!servers.length) process.exit(0);
  });
}

start();
