import { createReplica, type Replica } from '../merging/replica.rules.ts';
import type { Answer, Call } from './replicas.ts';

/** The replicas of the companies that were opened, by storage key. */
const replicas = new Map<string, Replica>();

self.onmessage = ({ data: [id, key, method, args] }: MessageEvent<Call>) => {
  let answer: Answer;
  try {
    if (method === 'open') replicas.set(key, createReplica());
    const replica = replicas.get(key) as unknown as Record<string, (...args: unknown[]) => unknown>;
    answer = [id, replica[method]?.(...args)];
  } catch (error) {
    answer = [id, undefined, String((error as Error)?.stack ?? error)];
  }
  self.postMessage(answer);
};
