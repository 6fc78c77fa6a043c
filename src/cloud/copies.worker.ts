/*
 * Keeps one store of copies for as long as the worker lives and answers each message by calling
 * the method it names.
 */
import type { Answer, Question } from './ask-copies.ts';
import { createCopies } from './copies.ts';

const copies = createCopies() as unknown as Record<string, (...args: unknown[]) => unknown>;

self.onmessage = async ({ data: [id, name, args] }: MessageEvent<Question>) => {
  let answer: Answer;
  try {
    answer = [id, await copies[name]?.(...args)];
  } catch (error) {
    // The error goes back as text under the same id, so the question still gets its answer.
    answer = [id, undefined, String((error as Error)?.stack ?? error)];
  }
  self.postMessage(answer);
};
