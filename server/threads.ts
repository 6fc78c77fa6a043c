import { availableParallelism } from 'node:os';
import { getHeapStatistics } from 'node:v8';
import { MessageChannel, type MessagePort } from 'node:worker_threads';
import { createQueue } from './base/queue.ts';
import type { Database } from './database/database.ts';
import { giveTurns } from './database/write-turn.ts';
import type { Server } from './endpoint.ts';
import { busy, outOfMemory } from './refusals.ts';
import type { AppOptions } from './settings.ts';
import { messageOf, startThread } from './start-thread.ts';

/**
 * Worker threads for requests with large bodies, such as restored backups and large imports. Each thread runs a server of
 * its own on the same database for a single request, so that parsing, checking and storing don't block the main thread.
 */

const THREADS = Math.max(2, Math.min(4, availableParallelism() - 1));
/** A request that needs more memory is refused. It can't use up the memory of the main thread. */
const resourceLimits = { maxOldGenerationSizeMb: getHeapStatistics().heap_size_limit / 2 / 2 ** 20 };
/** The longest time that a request may take, unless its endpoint allows more. */
export const LONGEST_MS = 120_000;

/** Longer texts, in bytes, are worked on one at a time: each takes up to eight times as much memory. */
const HUGE = 20e6;

export interface ThreadWork {
  options: AppOptions;
  request: { url: string; method: string; headers: Record<string, string>; body: Uint8Array<ArrayBuffer> };
  /** Where the thread asks for its turns to write. */
  turns: MessagePort;
}

export interface ThreadAnswer {
  status: number;
  headers: [string, string][];
  body: ArrayBuffer;
}

async function answerOf(db: Database, asked: Omit<ThreadWork, 'turns'>, longest: number): Promise<Response> {
  const { port1, port2: turns } = new MessageChannel();
  giveTurns(port1, db.handOver);
  const workerData: ThreadWork = { ...asked, turns };
  // Transfer the body: copying it would block the main thread.
  const thread = startThread('thread', { workerData, resourceLimits, transferList: [asked.request.body.buffer, turns] });
  let timer: NodeJS.Timeout | undefined;
  try {
    const { status, headers, body } = await new Promise<ThreadAnswer>((resolve, reject) => {
      timer = setTimeout(() => reject(busy()), longest);
      messageOf<ThreadAnswer>(thread).then(resolve, (error: NodeJS.ErrnoException) =>
        reject(error.code === 'ERR_WORKER_OUT_OF_MEMORY' ? outOfMemory() : error),
      );
    });
    return new Response(body, { status, headers });
  } finally {
    clearTimeout(timer);
    await thread.terminate();
  }
}

export function createThreads(db: Database, options: AppOptions): Server['threads'] {
  /** Lanes are subscribers or addresses. `rest` leaves the threads to others when one of them keeps sending large bodies. */
  const threadTurn = createQueue({ atOnce: THREADS, perLane: 1, rest: 2, waiting: 50 });
  const hugeTurn = createQueue({ atOnce: 1, rest: 2, waiting: 20 });
  return ({ req }, body, { lane, length, longest = LONGEST_MS }) => {
    const request = { url: req.url, method: req.method, headers: req.header(), body };
    const inTurn = length > HUGE ? hugeTurn : threadTurn;
    return inTurn(lane, () => answerOf(db, { options, request }, longest));
  };
}
