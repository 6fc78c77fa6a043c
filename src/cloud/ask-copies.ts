import { TErr } from '../kernel/texts.ts';
import type { Copies } from './copies.ts';

/** The way to the copies of company documents, which are compared and merged beside the page. */

export type Question = [id: number, name: keyof Copies, args: unknown[]];
export type Answer = [id: number, result: unknown, error?: string];

const waiting = new Map<number, { resolve(result: unknown): void; reject(error: Error): void }>();
let worker: Worker | undefined;
let asked = 0;

/** Starts it, with the page: later its file may have given way to that of a newer release. */
export function startCopies(): Promise<void> {
  worker = new Worker(new URL('./copies.worker.ts', import.meta.url), { type: 'module' });
  worker.onmessage = ({ data: [id, result, error] }: MessageEvent<Answer>) => {
    const one = waiting.get(id);
    waiting.delete(id);
    if (error === undefined) one?.resolve(result);
    else one?.reject(new Error(error));
  };
  // Faults come as answers: this one means that its file could not be loaded.
  worker.onerror = () => {
    const error = new TErr('لم تُحمّل الصفحة كاملة. حاول مرة أخرى', 'The page was not loaded completely. Try again');
    for (const { reject } of waiting.values()) reject(error);
    waiting.clear();
  };
  return copies('forget', '');
}

/** Asks for one of the things that can be done with the copies. Questions are answered in their order. */
export const copies = <K extends keyof Copies>(
  name: K,
  ...args: Parameters<Copies[K]>
): Promise<Awaited<ReturnType<Copies[K]>>> =>
  new Promise((resolve, reject) => {
    const id = ++asked;
    waiting.set(id, { resolve: resolve as (result: unknown) => void, reject });
    worker?.postMessage([id, name, args] satisfies Question);
  });
