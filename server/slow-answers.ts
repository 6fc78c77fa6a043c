import { Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import type { Context } from 'hono';
import { textOfReply } from './base/json.ts';

/** Proxies give up when nothing arrives for a minute or two. */
const PAUSE_MS = 15_000;

/**
 * Answers requests that can take minutes: until the work is done, white space is sent before the JSON text. As the status
 * is sent before the result is known, pages look for an `error` in the answer. `answerTo` makes the answer to an error.
 */
export function createSlowAnswers(answerTo: (error: Error, c: Context) => Promise<Response>, pause = PAUSE_MS) {
  return async function slowly<T extends object>(c: Context, work: Promise<T>): Promise<T | Response> {
    const isDone = work.then(
      () => true,
      () => true,
    );
    if (await Promise.race([isDone, wait(pause, false, { ref: false })])) return work;
    const text = work.then(textOfReply, async (error) => (await answerTo(error, c)).text());
    async function* texts(): AsyncGenerator<Uint8Array> {
      for (let part = ' '; ; part = await Promise.race([text, wait(pause, ' ', { ref: false })])) {
        yield Buffer.from(part);
        if (part !== ' ') return;
      }
    }
    return new Response(Readable.toWeb(Readable.from(texts())) as ReadableStream, {
      // Some proxies would otherwise collect the first bytes.
      headers: { 'Content-Type': 'application/json', 'X-Accel-Buffering': 'no' },
    });
  };
}

declare module './endpoint.ts' {
  interface Server {
    slowly: ReturnType<typeof createSlowAnswers>;
  }
}
