import { TErr } from '../../kernel/texts.ts';
import type { Replica } from '../merging/replica.rules.ts';

/** Calls to the replicas of company documents, which run in a worker. The answers arrive in the order of the calls. */

export type Call = [id: number, key: string, method: keyof Replica, args: unknown[]];
export type Answer = [id: number, result: unknown, error?: string];

const waiting = new Map<number, { resolve(result: unknown): void; reject(error: Error): void }>();
let worker: Worker | undefined;
let calls = 0;

/** Starts the worker when the page loads: after an update of the server, its file would be gone. */
export function startReplicas(): Promise<unknown> {
  worker = new Worker(new URL('./replica.worker.ts', import.meta.url), { type: 'module' });
  worker.onmessage = ({ data: [id, result, error] }: MessageEvent<Answer>) => {
    const call = waiting.get(id);
    waiting.delete(id);
    if (error === undefined) {
      call?.resolve(result);
      return;
    }
    reportError(new Error(error));
    call?.reject(
      new TErr(
        'تعذر تجهيز تغييراتك للرفع. أبقِ الصفحة مفتوحة وتواصل مع الدعم الفني',
        'Your changes could not be prepared for upload. Keep this page open and contact support',
      ),
    );
  };
  // The worker returns errors of a call as answers. This event means that its file could not be loaded.
  worker.onerror = () => {
    const error = new TErr('لم تُحمّل الصفحة كاملة. حاول مرة أخرى', 'The page was not loaded completely. Try again');
    for (const { reject } of waiting.values()) reject(error);
    waiting.clear();
  };
  return replica('', 'open', []);
}

export function replica<K extends keyof Replica>(
  key: string,
  method: K,
  ...args: Parameters<Replica[K]>
): Promise<ReturnType<Replica[K]>> {
  const id = ++calls;
  // Throws when there is no memory for a copy. The caller then keeps its state, because the worker knows nothing of the call.
  worker?.postMessage([id, key, method, args] satisfies Call);
  return new Promise((resolve, reject) => {
    waiting.set(id, { resolve: resolve as (result: unknown) => void, reject });
  });
}
