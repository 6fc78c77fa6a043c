import type { StdioOptions } from 'node:child_process';
import cluster, { type Worker } from 'node:cluster';
import { randomUUID } from 'node:crypto';
import { closeSync, openSync, readSync, rmSync } from 'node:fs';
import { devNull, tmpdir, totalmem } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { type News, NOTES, type Notes, type Orders } from './aside.ts';
import './base/full-disk.ts';

/**
 * Runs the server in several processes. Those at work accept connections. One more is in reserve: it is ready, and takes over
 * from a process that crashes or doesn't answer. One that doesn't answer for long is killed, and the subscribers or addresses
 * whose requests it was working on are put aside (`aside.ts`).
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
/** The lanes of one that has been busy for so long are put aside. A shorter pause may come from a slow machine. */
const PUT_ASIDE = 8;
/** For how long they stay aside, as a multiple of the time for which the process was busy. Most of them are innocent. */
const TIMES = 10;
/** For how long a lane stays aside when its requests take long there as well: ten minutes. */
const LONG = 6000;
/** One that has been busy for so long is ended. Its requests fail, as in a crash. */
const END = 25;
/** In bytes. Usually there are at most 50 lanes with 40 characters each; requests that wait for something add some. */
const LONGEST_NOTES = 100_000;
/** When a process has ended by itself, the next one starts a second later: it may do so as well. */
const PAUSE = 10;
/** For how long there must be more or less work than before until the number of processes at work changes. */
const ADAPT = 5;

interface Server {
  process: Worker;
  isReady: boolean;
  isAtWork: boolean;
  /** For how many looks it hasn't answered, or one of its transactions has blocked other writers. */
  busy: number;
  /** The part of its time in which it works, from 0 to 1. */
  load: number;
  /** The descriptor of the file with its `Notes`. */
  notes: number;
  /** Its latest orders, as text. */
  told: string;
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
/** Lanes that were at work in a process when it stopped answering, with the looks for which they stay aside. */
const suspected = new Map<string, number>();
/** The same for lanes whose requests took long again while they were aside. */
const known = new Map<string, number>();

// Let the servers accept connections themselves. If this process did, those that arrive during a crash would never get an
// answer, and a server that no longer answers would get some, too.
cluster.schedulingPolicy = cluster.SCHED_NONE;
// More memory for new objects (64 MB instead of 16), so that the garbage collector runs less often: requests leave few
// of them behind. All servers together leave a part of the machine's memory to others.
const heap = Math.min(4096, Math.round(memory / (MOST + 1)));
const pathOf = (file: string): string => fileURLToPath(new URL(`./${file}.js`, import.meta.url));
const execArgv = ['--require', pathOf('end-with-main'), '--max-semi-space-size=64', `--max-old-space-size=${heap}`];
cluster.setupPrimary({ exec: pathOf('serve'), args: [], execArgv });

/** Opens a file for the notes of a process, and deletes its name at once: the system frees it when it is closed. */
function openNotes(): number {
  const path = join(tmpdir(), `tarqel-${randomUUID()}`);
  try {
    const file = openSync(path, 'wx+', 0o600);
    rmSync(path);
    return file;
  } catch {
    // The disk is full. The server works, but can't put lanes aside.
    return openSync(devNull, 'r+');
  }
}

function start(): void {
  const notes = openNotes();
  const stdio: StdioOptions = ['inherit', 'inherit', 'inherit', 'ipc'];
  stdio[NOTES] = notes;
  cluster.setupPrimary({ stdio });
  const server: Server = { process: cluster.fork(), isReady: false, isAtWork: false, busy: 0, load: 0, notes, told: '' };
  servers.push(server);
  server.process.on('message', (news: News) => hear(server, news));
  server.process.once('listening', () => {
    isOpen = true;
  });
  // A message to a process that has just ended.
  server.process.on('error', () => {});
  server.process.once('exit', (code, signal) => {
    // A server that can't start has already printed the reason.
    if (!isOpen) process.exit(code ?? 1);
    servers.splice(servers.indexOf(server), 1);
    closeSync(notes);
    if (isStopping && !servers.length) process.exit(0);
    if (isStopping) return;
    console.error(`A server process ended (${signal ?? code}). Another one takes its place.`);
    if (signal !== 'SIGKILL') pause = PAUSE;
    assignWork();
  });
}

function hear(server: Server, news: News): void {
  if ('slow' in news) {
    // This lane was the cause. The others only happened to be at work in the same process.
    if (!known.has(news.slow)) suspected.clear();
    known.set(news.slow, LONG);
  } else if ('job' in news) {
    // Also one that is still starting: it may have looked for due jobs already.
    servers.find(({ isAtWork, busy }) => !isAtWork && busy <= TAKE_OVER)?.process.send(news);
  } else {
    // Not more than was counted: the machine may have slept in the middle of a transaction.
    server.busy = Math.min(server.busy, news.heldFor / LOOK_MS);
    server.load = news.load;
    if (server.isReady) return;
    server.isReady = true;
    assignWork();
  }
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
    sendOrders(server);
  }
}

/** The lanes that may be blocking a process: the one whose transaction blocks other writers, otherwise all that it works for. */
function suspectsOf({ notes }: Server): readonly string[] {
  const text = Buffer.alloc(LONGEST_NOTES);
  readSync(notes, text, 0, text.length, 0);
  try {
    const { lanes, writer } = JSON.parse(text.toString('utf8', 0, text.indexOf('\n'))) as Notes;
    return lanes.includes(writer) ? [writer] : lanes;
  } catch {
    // There are no notes, or they are just being written.
    return [];
  }
}

function sendOrders(server: Server): void {
  const suspects = servers.filter(({ busy }) => busy > TAKE_OVER && busy < PUT_ASIDE).flatMap(suspectsOf);
  const orders: Orders = { isAtWork: server.isAtWork, suspects, aside: [...suspected.keys(), ...known.keys()] };
  const text = JSON.stringify(orders);
  if (text === server.told) return;
  server.told = text;
  server.process.send(orders);
}

function putAside(): void {
  for (const lanes of [suspected, known])
    for (const [lane, looks] of lanes) {
      if (looks > 1) lanes.set(lane, looks - 1);
      else lanes.delete(lane);
    }
  for (const server of servers) {
    if (server.busy < PUT_ASIDE) continue;
    const suspects = suspectsOf(server);
    const others = suspects.filter((lane) => !suspected.has(lane));
    if (others.length) console.error(`Put aside, as a server process that worked for them did not answer: ${others.join(', ')}`);
    for (const lane of suspects) suspected.set(lane, Math.max(suspected.get(lane) ?? 0, TIMES * server.busy));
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
  putAside();
  assignWork();
  for (const server of servers) if (server.isReady) sendOrders(server);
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
