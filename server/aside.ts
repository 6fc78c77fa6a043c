import cluster from 'node:cluster';
import { writeSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';

/**
 * The messages between a server process and `main.ts`, and the notes from which `main.ts` learns which lanes a process is working
 * for. When a process stops answering, `main.ts` puts these lanes aside: for a while, their requests are passed on to other
 * processes, one at a time, and no longer block those of others (`long-requests.ts`).
 *
 * A lane is the id of a subscriber or of one of the operator's accounts, or the IP address of a client that isn't signed in.
 */

export type News =
  /** Sent ten times a second, as a sign that the process answers. */
  | {
      /** For how many milliseconds the running transaction has blocked other writers (SQLite). */
      heldFor: number;
      /** The part of its time in which it works, from 0 to 1. */
      load: number;
    }
  /** A lane whose request has taken long again after it was put aside. */
  | { slow: string }
  /** A scheduled job that may be due. */
  | { job: string };

export interface Orders {
  /** Whether the process accepts connections. */
  isAtWork: boolean;
  /** Lanes of a process that has just stopped answering. Their new requests wait until it answers or they are put aside. */
  suspects: readonly string[];
  /** Lanes whose requests are passed on to other processes. */
  aside: readonly string[];
}

let orders: Orders = { isAtWork: false, suspects: [], aside: [] };

// Only the processes that `main.ts` has started are workers of a cluster.
const { worker } = cluster;
export function onOrders(follow: (orders: Orders) => void): void {
  worker?.on('message', (message: Orders | { job: string }) => 'isAtWork' in message && follow(message));
}
onOrders((latest) => {
  orders = latest;
});

/** Calls `look` with the name of each scheduled job that another process has found due. */
export function onJob(look: (name: string) => void): void {
  worker?.on('message', (message: Orders | { job: string }) => 'job' in message && look(message.job));
}

export function tell(news: News): void {
  if (worker?.isConnected()) process.send?.(news, undefined, undefined, () => {});
}

export const isAtWork = (): boolean => orders.isAtWork;

/** How often a waiting request checks whether its lane is still suspected, in milliseconds. */
const LOOK_MS = 50;

/** The requests that a process is working on. */
export interface Notes {
  lanes: readonly string[];
  /** The lane whose transaction blocks other writers (SQLite); empty without one. */
  writer: string;
}

/**
 * The file descriptor of the notes. `main.ts` opens the file, and reads it when the process has stopped answering. A message for
 * each request would take a tenth of the request's time.
 */
export const NOTES = 4;

/** The number of requests of each lane on which this process works. */
const running = new Map<string, number>();
let writer = '';

function note(): void {
  if (!worker) return;
  const notes: Notes = { lanes: [...running.keys()], writer };
  try {
    // Only the first line counts: the end of an earlier, longer text may follow it.
    writeSync(NOTES, `${JSON.stringify(notes)}\n`, 0);
  } catch {
    // The disk is full. Requests go on, but nobody can be put aside.
  }
}

/** Notes the lane whose transaction has begun; an empty text when it has ended. */
export function noteWriter(lane: string): void {
  writer = lane;
  note();
}

/** Runs `work` for a request of a lane, and notes the lane meanwhile. Calls `apart` instead if the lane is put aside. */
export async function workFor<T>(lane: string, work: () => Promise<T>, apart: () => Promise<T>): Promise<T> {
  while (orders.suspects.includes(lane)) await wait(LOOK_MS);
  if (orders.aside.includes(lane)) return apart();
  const others = running.get(lane) ?? 0;
  running.set(lane, others + 1);
  if (!others) note();
  try {
    return await work();
  } finally {
    const left = (running.get(lane) ?? 0) - 1;
    if (left) running.set(lane, left);
    else {
      running.delete(lane);
      note();
    }
  }
}
