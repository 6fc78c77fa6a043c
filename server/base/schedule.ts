import { randomUUID } from 'node:crypto';
import { nowMs } from '../../src/kernel/clock.ts';
import type { Database } from '../database/database.ts';

const MINUTE = 60_000;
/** A server that has not said for so long that it works on a job is taken for dead. */
const LEASE = MINUTE;
const RETRY = 5 * MINUTE;

/**
 * Does the work of a job and gives the time at which the job is due next. When the signal is aborted, the server
 * stops or another one has taken over: the job ends as soon as it can, and by raising when it isn't finished.
 */
export type Job = (signal: AbortSignal) => Promise<number>;

/**
 * Scheduled work. Each job runs on one of the servers that share the database, and on another one when that server
 * dies. A job that came due while no server ran is done at the next start.
 */
export function createSchedule(db: Database, report: (job: string, error: unknown) => void) {
  const server = randomUUID();
  const jobs = new Map<string, { work: Job; due: number }>();
  const running = new Map<string, Promise<void>>();
  const stopping = new AbortController();
  let timer: NodeJS.Timeout | undefined;

  const take = async (name: string): Promise<boolean> =>
    (await db.run`UPDATE job SET holder = ${server}, until = ${nowMs() + LEASE}
      WHERE name = ${name} AND due <= ${nowMs()} AND until <= ${nowMs()}`) > 0;

  const keep = async (name: string): Promise<boolean> =>
    (await db.run`UPDATE job SET until = ${nowMs() + LEASE} WHERE name = ${name} AND holder = ${server}`) > 0;

  async function run(name: string, work: Job): Promise<void> {
    if (!(await take(name))) return;
    const lost = new AbortController();
    const beat = setInterval(() => {
      keep(name).then(
        (kept) => kept || lost.abort(),
        (error) => report(name, error),
      );
    }, LEASE / 4);
    try {
      const due = await work(AbortSignal.any([stopping.signal, lost.signal]));
      await db.run`UPDATE job SET due = ${due}, until = 0 WHERE name = ${name} AND holder = ${server}`;
    } catch (error) {
      // Another server goes on with a job that was interrupted.
      const due = stopping.signal.aborted ? nowMs() : nowMs() + RETRY;
      await db.run`UPDATE job SET due = ${due}, until = 0 WHERE name = ${name} AND holder = ${server}`;
      if (!stopping.signal.aborted) report(name, error);
    } finally {
      clearInterval(beat);
    }
  }

  /** Runs a job now if it is due. Without `start`, as in a thread for one request, another server does it soon. */
  function look(name: string): Promise<void> {
    const job = jobs.get(name);
    if (!job || !timer || stopping.signal.aborted) return Promise.resolve();
    const current =
      running.get(name) ??
      run(name, job.work)
        .catch((error) => report(name, error))
        .finally(() => running.delete(name));
    running.set(name, current);
    return current;
  }

  const lookAtAll = (): void => {
    for (const name of jobs.keys()) void look(name);
  };

  return {
    /** Adds a job before the start. A job that no server has known before is due at the given time, or at once. */
    add(name: string, work: Job, due = 0): void {
      if (jobs.has(name)) throw new Error(`There is already a job ${name}`);
      jobs.set(name, { work, due });
    },
    async start(): Promise<void> {
      timer = setInterval(lookAtAll, MINUTE).unref();
      for (const [name, { due }] of jobs)
        await db.run`INSERT INTO job (name, due, holder, until) VALUES (${name}, ${due}, '', 0) ON CONFLICT (name) DO NOTHING`;
      lookAtAll();
    },
    look,
    /** Tells running jobs to end, and waits for them. */
    async stop(): Promise<void> {
      stopping.abort();
      clearInterval(timer);
      await Promise.all(running.values());
    },
  };
}

declare module '../endpoint.ts' {
  interface Server {
    schedule: ReturnType<typeof createSchedule>;
  }
}
