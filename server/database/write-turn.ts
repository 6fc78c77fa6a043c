import type { MessagePort } from 'node:worker_threads';
import { oneAtATime } from '../../src/kernel/one-at-a-time.ts';

/** SQLite allows only one writer at a time. A thread has a connection of its own, and asks the main thread for each turn. */

/** Runs `work` while nobody else writes. */
export type WriteTurn = <T>(work: () => Promise<T>) => Promise<T>;

/** The turns of a thread, through the port that it has got from the main thread. */
export function askForTurns(port: MessagePort): WriteTurn {
  const inOrder = oneAtATime();
  return (work) =>
    inOrder(async () => {
      await new Promise((begin) => {
        port.once('message', begin);
        port.postMessage('begin');
      });
      try {
        return await work();
      } finally {
        port.postMessage('end');
      }
    });
}

/** Gives a thread its turns. One that ends in the middle of a turn gives it back. */
export function giveTurns(port: MessagePort, turn: WriteTurn): void {
  let isOpen = true;
  let end = (): void => {};
  port.on('message', (message: 'begin' | 'end') => {
    if (message === 'end') end();
    else
      void turn(async () => {
        if (!isOpen) return;
        await new Promise<void>((resolve) => {
          end = resolve;
          port.postMessage('begin');
        });
      });
  });
  port.on('close', () => {
    isOpen = false;
    end();
  });
}
