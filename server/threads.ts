import { availableParallelism } from 'node:os';
import { getHeapStatistics } from 'node:v8';
import { createQueue } from './base/queue.ts';
import type { Database } from './database/database.ts';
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

export interface ThreadWork {
  options: AppOptions;
  request: { url: string; method: string; headers: Record<string, string>; body: Uint8Array<ArrayBuffer> };
}

export interface ThreadAnswer {
  status: number;
  headers: [string, string][];
  body: ArrayBuffer;
}

async function answerOf(work: ThreadWork, longest: number): Promise<Response> {
  // Transfer the body: copying it would block the main thread.
  const transferList = [work.request.body.buffer];
  const thread = startThread('thread', { workerData: work, resourceLimits, transferList });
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
  /** Lanes are subscribers. `rest` leaves the database to others when one of them keeps sending large bodies. */
  const threadTurn = createQueue({ atOnce: THREADS, perLane: 1, rest: 2, waiting: 50 });
  return ({ req }, body, lane, longest = LONGEST_MS) => {
    const request = { url: req.url, method: req.method, headers: req.header(), body };
    return threadTurn(lane, () => db.handOver(() => answerOf({ options, request }, longest)));
  };
}
