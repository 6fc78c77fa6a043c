import { randomUUID } from 'node:crypto';
import { nowMs } from '../../src/kernel/clock.ts';
import { isAtWork, onJob, tell } from '../aside.ts';
import type { Database } from '../database/database.ts';

const MINUTE = 60_000;
/** A server that hasn't renewed its claim to a job for so long counts as crashed. */
const LEASE = MINUTE;
const RETRY = 5 * MINUTE;
const HOUR = 60 * MINUTE;
/** How far the clocks of two servers may be apart. */
const APART = 5 * MINUTE;

/**
 * Runs a job and returns the time at which it is due next. The signal is aborted when the server stops or another one
 * has taken over: the job then ends as soon as it can, and throws if it isn't finished.
 */
export type Job = (signal: AbortSignal) => Promise<number>;

/** The next regular time of a job after a moment. */
type NextTime = (after: number) => number;

/**
 * Scheduled jobs. Each runs on one of the servers that share the database, and another server takes over when that one
 * crashes. Jobs that were due while no server was running start at the next start.
 */
export function createSchedule(db: Database, report: (job: string, error: unknown) => void) {
  const server = randomUUID();
  const jobs = new Map<string, { work: Job; next: NextTime | undefined }>();
  const running = new Map<string, Promise<void>>();
  /** Until when jobs wait whose failure can't be stored, as on a full disk: others ask for them again at once. */
  const waiting = new Map<string, number>();
  /** Jobs that were asked for while they were running. */
  const again = new Set<string>();
  const stopping = new AbortController();
  let timer: NodeJS.Timeout | undefined;

  /**
   * Claims a job that is due. A due time after the next regular one, or a claim that is longer than a lease, was stored
   * while the machine's clock was ahead: it doesn't count.
   */
  async function take(name: string, next: NextTime = (after) => after + HOUR): Promise<boolean> {
    const now = nowMs();
    const taken = await db.run`UPDATE job SET holder = ${server}, until = ${now + LEASE} WHERE name = ${name}
      AND (due <= ${now} OR due > ${next(now + APART)}) AND (until <= ${now} OR until > ${now + LEASE + APART})`;
    return taken > 0;
  }

  const keep = async (name: string): Promise<boolean> =>
    (await db.run`UPDATE job SET until = ${nowMs() + LEASE} WHERE name = ${name} AND holder = ${server}`) > 0;

  async function run(name: string, work: Job, next: NextTime | undefined): Promise<void> {
    if (!(await take(name, next))) return;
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
      // An interrupted job is due at once, so that another server can continue it.
      const due = stopping.signal.aborted ? nowMs() : nowMs() + RETRY;
      await db.run`UPDATE job SET due = ${due}, until = 0 WHERE name = ${name} AND holder = ${server}`;
      if (!stopping.signal.aborted) report(name, error);
    } finally {
      clearInterval(beat);
    }
  }

  /**
   * Runs a job now if it is due. Processes for long requests never call `start`: there, the job is left to a server. A process
   * that answers requests leaves it to the one in reserve, where a long statement holds up nobody.
   */
  function look(name: string): Promise<void> {
    const job = jobs.get(name);
    if (!job || !timer || stopping.signal.aborted) return Promise.resolve();
    if (performance.now() < (waiting.get(name) ?? 0)) return Promise.resolve();
    if (isAtWork()) return Promise.resolve(tell({ job: name }));
    const present = running.get(name);
    if (present) {
      again.add(name);
      return present;
    }
    const current = run(name, job.work, job.next)
      .catch((error) => {
        waiting.set(name, performance.now() + RETRY);
        report(name, error);
      })
      .then(() => {
        running.delete(name);
        // The job may have looked for work just before there was some.
        return again.delete(name) ? look(name) : undefined;
      });
    running.set(name, current);
    return current;
  }

  const lookAtAll = (): void => {
    for (const name of jobs.keys()) void look(name);
  };

  return {
    /**
     * Adds a job; call it before `start`. A new job is first due at its next regular time. Without regular times it is due
     * at once, and later at least every hour.
     */
    add(name: string, work: Job, next?: NextTime): void {
      if (jobs.has(name)) throw new Error(`There is already a job ${name}`);
      jobs.set(name, { work, next });
    },
    async start(): Promise<void> {
      timer = setInterval(lookAtAll, MINUTE).unref();
      // Only write if a job is new: a server has to start also while another one keeps it from writing.
      const known = (await db.all<{ name: string }>`SELECT name FROM job`).map(({ name }) => name);
      for (const [name, { next }] of jobs)
        if (!known.includes(name))
          await db.run`INSERT INTO job (name, due, holder, until) VALUES (${name}, ${next?.(nowMs()) ?? 0}, '', 0)
            ON CONFLICT (name) DO NOTHING`;
      onJob(look);
      lookAtAll();
    },
    look,
    /** Stops running jobs and waits until they have ended. */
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
