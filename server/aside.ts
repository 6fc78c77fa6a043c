import cluster from 'node:cluster';
import { writeSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';

/**
 * What a server process and `main.ts` tell each other. `main.ts` knows whose requests each process works on. If one of them
 * keeps its process from answering, `main.ts` puts them aside: for a while, other processes answer their requests, one at a
 * time, where they hold up nobody else (`long-requests.ts`).
 *
 * A lane is whose requests they are: the id of a subscriber, that of an account of the operator's people, or the address of
 * somebody who isn't signed in.
 */

export type News =
  /** Sent all the time: that the process answers. */
  | {
      /** For how many milliseconds others have had to wait to write to the database. */
      heldFor: number;
      /** The part of its time in which it works, from 0 to 1. */
      load: number;
    }
  /** Somebody who is put aside has taken long there, too. */
  | { slow: string }
  /** A scheduled job that may be due. */
  | { job: string };

export interface Orders {
  /** Whether the process accepts connections. */
  isAtWork: boolean;
  /** Lanes that may be keeping another process: their next requests wait until that is clear. */
  suspects: readonly string[];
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

/** Calls `look` with scheduled jobs that may be due, as the process at work tells. */
export function onJob(look: (name: string) => void): void {
  worker?.on('message', (message: Orders | { job: string }) => 'job' in message && look(message.job));
}

export function tell(news: News): void {
  if (worker?.isConnected()) process.send?.(news, undefined, undefined, () => {});
}

export const isAtWork = (): boolean => orders.isAtWork;

/** How often a request of a suspect looks whether it may go on, in milliseconds. */
const LOOK_MS = 50;

/** What this process works on at the moment. */
export interface Notes {
  lanes: readonly string[];
  /** Whose transaction keeps others from writing to the database. */
  writer: string;
}

/**
 * The file with the notes, which `main.ts` has opened. It reads them when the process doesn't answer. Messages would reach it as
 * well, but take a tenth of the time of a request.
 */
export const NOTES = 4;

/** The number of requests of each lane on which this process works. */
const running = new Map<string, number>();
let writer = '';

function note(): void {
  if (!worker) return;
  const notes: Notes = { lanes: [...running.keys()], writer };
  try {
    // The rest of a longer text may follow the line.
    writeSync(NOTES, `${JSON.stringify(notes)}\n`, 0);
  } catch {
    // The disk is full. Requests go on, but nobody can be put aside.
  }
}

/** Notes whose transaction keeps others from writing; nobody's after it. */
export function noteWriter(lane: string): void {
  writer = lane;
  note();
}

/** Works on a request, and notes whose it is. When the lane is put aside, `apart` is called instead. */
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
