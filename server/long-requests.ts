import type { ChildProcess } from 'node:child_process';
import { rmSync } from 'node:fs';
import { type IncomingMessage, request } from 'node:http';
import { Readable } from 'node:stream';
import { getHeapStatistics } from 'node:v8';
import type { Context } from 'hono';
import { addressOf } from './base/addresses.ts';
import { createQueue } from './base/queue.ts';
import { LargeBooks } from './database/company-copies.ts';
import type { LongJob, Server } from './endpoint.ts';
import { startProcess } from './own-process.ts';
import { badRequest, outOfMemory, tookTooLong } from './refusals.ts';
import type { AppOptions } from './settings.ts';

/**
 * Requests with large bodies, such as restored backups and large imports, uploads that have ended a server process before, all
 * that need large books, and those of lanes that are put aside (`aside.ts`). Other processes answer them, one at a time
 * each, so that reading, checking and storing hold up nobody.
 */

/** Processes for each kind of request: an import that takes minutes keeps nobody from opening books. */
const PROCESSES = 2;
/** Each may take as much memory as a server process, which gets its share of the machine's from `main.ts`. */
const MEGABYTES = Math.min(2048, getHeapStatistics().heap_size_limit / 2 ** 20);
/** The longest time that a request may take, unless its endpoint allows more. */
export const LONGEST_MS = 120_000;
/**
 * A transaction may block other writers for so many milliseconds (SQLite). Requests of lanes that are put aside may also block
 * their process for no longer. After that, the process is killed.
 */
const MAY_HOLD_MS = 3000;
/** For each megabyte that was sent, it may do so for so much longer: restored books are stored at once. */
const MAY_HOLD_FOR_MB = 100;
/** How long a process waits for further requests. It then gives its memory back. With large books, it keeps them for longer. */
const IDLE_MS = { body: 60_000, books: 15 * 60_000, aside: 60_000 };
/** A lane that is put aside stays so for ten minutes when one of its requests takes more processor time than this. */
const SLOW_MS = 1000;
/** The header in which a process tells how much processor time a request has taken. */
export const WORKED = 'x-worked-ms';
/** The header of the answer that a request needs large books, with the id of the company. */
export const LARGE = 'x-large-books';

/** Longer texts, in bytes, are worked on one at a time: each takes up to eight times as much memory. */
const HUGE = 20e6;

/** Networks can't be sent to another process. */
export type HelperOptions = Omit<AppOptions, 'proxies'>;

/** What a helper says: where it listens, whether it keeps others from writing to the database, and that it still answers. */
type Message = { socket: string } | 'writing' | 'written' | 'answers';

interface Helper {
  process: ChildProcess;
  socket: string;
  /** Whose requests it has answered. It may have their books in memory. */
  lanes: Set<string>;
  /** Ends it when it isn't used. */
  timer?: NodeJS.Timeout;
}

async function startHelper(options: HelperOptions, kind: LongJob['kind']): Promise<Helper> {
  const process = startProcess('request-process', { ...options, isForAside: kind === 'aside' }, MEGABYTES);
  const { socket } = await new Promise<{ socket: string }>((resolve, reject) => {
    process.on('message', (message: Message) => typeof message === 'object' && resolve(message));
    process.once('exit', () => reject(new Error('A process for long requests has not started')));
  });
  process.once('exit', () => rmSync(socket, { force: true }));
  return { process, socket, lanes: new Set() };
}

/** Headers that belong to one connection. */
const OF_CONNECTION = ['connection', 'keep-alive', 'transfer-encoding', WORKED];

function responseOf(answer: IncomingMessage): Response {
  const headers = new Headers();
  for (const [name, values = []] of Object.entries(answer.headersDistinct))
    if (!OF_CONNECTION.includes(name)) for (const value of values) headers.append(name, value);
  return new Response(Readable.toWeb(answer) as ReadableStream, { status: answer.statusCode ?? 500, headers });
}

/** Passes a request on. Ends the process if it takes too long, also with a transaction that keeps others from writing. */
async function ask(
  { process, socket }: Helper,
  c: Context,
  body: Uint8Array,
  address: string,
  { kind, length = 0, longest = LONGEST_MS }: LongJob,
): Promise<{ response: Response; worked: number }> {
  const { pathname, search } = new URL(c.req.url);
  const sent = Object.entries(c.req.header()).filter(([name]) => !OF_CONNECTION.includes(name));
  const headers = { ...Object.fromEntries(sent), 'content-length': body.length, 'x-forwarded-for': address };
  const timers = new Map<'request' | 'turn' | 'answers', NodeJS.Timeout>();
  let settle = (): void => {};
  try {
    return await new Promise((resolve, reject) => {
      const end = (): void => {
        process.kill('SIGKILL');
        reject(tookTooLong());
      };
      const limit = (name: 'request' | 'turn' | 'answers', most: number): void => {
        clearTimeout(timers.get(name));
        timers.set(name, setTimeout(end, most));
      };
      const onMessage = (message: Message): void => {
        if (message === 'writing') limit('turn', MAY_HOLD_MS + (length / 1e6) * MAY_HOLD_FOR_MB);
        if (message === 'written') clearTimeout(timers.get('turn'));
        if (kind === 'aside') limit('answers', MAY_HOLD_MS);
      };
      // Node.js aborts when its memory is full.
      const onExit = (_code: unknown, signal: unknown): void =>
        reject(signal === 'SIGABRT' ? outOfMemory() : new Error('A process for long requests has ended'));
      settle = () => process.off('message', onMessage).off('exit', onExit);
      limit('request', longest);
      if (kind === 'aside') limit('answers', MAY_HOLD_MS);
      process.on('message', onMessage).on('exit', onExit);
      const to = { socketPath: socket, path: pathname + search, method: c.req.method, headers };
      request(to, (answer) => {
        const company = answer.headers[LARGE];
        if (company) answer.resume().on('end', () => reject(new LargeBooks(String(company))));
        else resolve({ response: responseOf(answer), worked: Number(answer.headers[WORKED]) });
      })
        // When the process has ended, `exit` tells the reason.
        .on('error', (error) => process.connected && reject(error))
        .end(body);
    });
  } finally {
    settle();
    for (const timer of timers.values()) clearTimeout(timer);
  }
}

/** `onSlow` is called when a request takes long again after its lane was put aside. */
export function createLongRequests({ proxies, ...options }: AppOptions, onSlow: (c: Context, lane: string) => void) {
  const idle: Record<LongJob['kind'], Helper[]> = { body: [], books: [], aside: [] };
  /** Lanes are subscribers or addresses. `rest` leaves the processes to others when one of them keeps sending large bodies. */
  const bodyTurn = createQueue({ atOnce: PROCESSES, perLane: 1, rest: 2, waiting: 50 });
  const hugeTurn = createQueue({ atOnce: 1, rest: 2, waiting: 20 });
  const booksTurn = createQueue({ atOnce: PROCESSES, perLane: 1, waiting: 1000 });
  /**
   * With the pause, a lane that goes on sending slow transactions blocks other writers for a sixth of the time at most. A request
   * that waits for the AI model or a mail server gives up its place, so that other lanes get their turn.
   */
  const asideTurn = createQueue({ atOnce: PROCESSES, perLane: 1, rest: 5, waiting: 1000, longest: MAY_HOLD_MS });

  /** Prefers the helper that has answered this lane before. */
  async function take(kind: LongJob['kind'], lane: string): Promise<Helper> {
    const at = idle[kind].findLastIndex(({ lanes }) => lanes.has(lane));
    const [helper = await startHelper(options, kind)] = idle[kind].splice(at, 1);
    clearTimeout(helper.timer);
    // The system may have ended it for its memory.
    if (!helper.process.connected) return take(kind, lane);
    helper.lanes.add(lane);
    return helper;
  }

  function keep(kind: LongJob['kind'], helper: Helper): void {
    if (helper.process.killed || !helper.process.connected) return;
    idle[kind].push(helper);
    const end = (): void => {
      idle[kind] = idle[kind].filter((other) => other !== helper);
      helper.process.kill();
    };
    helper.timer = setTimeout(end, IDLE_MS[kind]).unref();
  }

  const answer: Server['apart'] = (c, body, job) => {
    const { kind, lane, length = 0 } = job;
    const turn = { aside: asideTurn, books: booksTurn, body: length > HUGE ? hugeTurn : bodyTurn }[kind];
    return turn(lane, async (begin) => {
      // The client has gone while the request was waiting.
      if (c.req.raw.signal.aborted) throw badRequest();
      const helper = await take(kind, lane);
      begin();
      try {
        const { response, worked } = await ask(helper, c, body, proxies ? addressOf(c, proxies) : '', job);
        if (kind === 'aside' && worked > SLOW_MS) onSlow(c, lane);
        return response;
      } finally {
        keep(kind, helper);
        if (kind === 'aside' && helper.process.killed) onSlow(c, lane);
      }
    });
  };
  const close = (): void => {
    for (const { process } of Object.values(idle).flatMap((helpers) => helpers.splice(0))) process.kill();
  };
  return { answer, close };
}

export type LongRequests = ReturnType<typeof createLongRequests>;
