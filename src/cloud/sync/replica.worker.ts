/*
 * Executes method calls on company replicas in a worker and answers each under its id, creating a
 * key's replica at its first call.
 */
import { createReplica, type Replica } from '../merging/replica.rules.ts';
import type { Answer, Call } from './replicas.ts';

/** The replicas of the companies that were opened, by storage key. */
const replicas = new Map<string, Replica>();

self.onmessage = ({ data: [id, key, method, args] }: MessageEvent<Call>) => {
  const answer = (result: unknown, error?: string): void => self.postMessage([id, result, error] satisfies Answer);
  try {
    const replica = replicas.get(key) ?? createReplica();
    replicas.set(key, replica);
    answer((replica as unknown as Record<string, (...args: unknown[]) => unknown>)[method]?.(...args));
  } catch (error) {
    // Sends the error as text, since a defined third element makes the caller reject.
    answer(undefined, String((error as Error)?.stack ?? error));
  }
};
