/*
 * Runs several schedules against one database, as if each were a server, and checks who gets a job
 * and when. Due times and claims follow `now`, which the tests move by hand, while the schedule's
 * own timers run in real time. The rows of the job table, the clock and the `report` mock are
 * shared by all tests here, so their order matters.
 */
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { setClock } from '../../src/kernel/clock.ts';
import { openDatabase } from '../database/open-database.ts';
import { newStorage } from '../testing/testing.ts';
import { createSchedule, type Job } from './schedule.ts';

const { data, database } = await newStorage();
const db = await openDatabase(data, database);
afterAll(() => db.close());

const HOUR = 3_600_000;
let now = Date.now();
beforeEach(() => setClock(() => now));

const report = vi.fn();

/** A server that has the job. */
async function start(name: string, work: Job) {
  const schedule = createSchedule(db, report);
  schedule.add(name, work);
  await schedule.start();
  return { stop: schedule.stop, look: () => schedule.look(name) };
}

test('a job runs on one server, again when it is due, and once after a time without servers', async () => {
  let runs = 0;
  const work = async () => {
    runs++;
    return now + HOUR;
  };
  const servers = [await start('hourly', work), await start('hourly', work)];
  const look = () => Promise.all(servers.map((server) => server.look()));
  await look();
  expect(runs).toBe(1);
  // A job is due from its stored time on: one millisecond earlier nobody gets it, and at exactly
  // that time one server does.
  now += HOUR - 1;
  await look();
  expect(runs).toBe(1);
  now += 1;
  await look();
  expect(runs).toBe(2);
  for (const server of servers) await server.stop();
  // Ten due times have passed, but the table holds a single one per job, and the run replaces it
  // with a time after the present.
  now += 10 * HOUR;
  const next = await start('hourly', work);
  await next.look();
  expect(runs).toBe(3);
  await next.stop();
});

test('another server takes over from one that died, at once from one that was stopped', async () => {
  const runs: string[] = [];
  const endless = (name: string) => (signal: AbortSignal) => {
    runs.push(name);
    return new Promise<number>((_, reject) => signal.addEventListener('abort', () => reject(new Error('stopped'))));
  };
  const stopped = await start('long', endless('stopped'));
  await vi.waitFor(() => expect(runs).toEqual(['stopped']));
  // Stopping aborts the job, which then stores the present as its due time and clears its claim.
  // The next server can take it although the clock hasn't moved.
  await stopped.stop();
  // Its timers never fire, as if its process were gone.
  const dead = await start('long', endless('dead'));
  await vi.waitFor(() => expect(runs).toEqual(['stopped', 'dead']));
  const heir = await start('long', async () => {
    runs.push('heir');
    return now + HOUR;
  });
  await heir.look();
  expect(runs).toHaveLength(2);
  // The claim of `dead` lasts a minute from when it was taken, so the look before this line got
  // nothing. Two minutes later it has run out.
  now += 2 * 60_000;
  await heir.look();
  expect(runs).toEqual(['stopped', 'dead', 'heir']);
  expect(report).not.toHaveBeenCalled();
  // The aborted job still tries to store a due time, but for a row held by its own server. `heir`
  // was the last to claim the row, so the update matches nothing.
  await dead.stop();
  // The dead server's end changes nothing.
  await heir.look();
  expect(runs).toHaveLength(3);
  await heir.stop();
});

test('a clock that was once ahead stops no job', async () => {
  const today = now;
  const runs: number[] = [];
  const work = async () => {
    runs.push(now);
    return now + HOUR;
  };
  now += 1000 * 24 * HOUR;
  const ahead = await start('after the future', work);
  await ahead.look();
  // As if the server had been killed at work.
  await db.run`UPDATE job SET until = ${now + 60_000} WHERE name = 'after the future'`;
  // No job is running any more, so stopping leaves the row as it is, with a due time and a claim
  // about 1000 days ahead of `today`.
  await ahead.stop();
  now = today;
  const server = await start('after the future', work);
  await server.look();
  await server.look();
  expect(runs).toEqual([today + 1000 * 24 * HOUR, today]);
  await server.stop();
});

test('a job that fails is reported and tried again later', async () => {
  const work = vi.fn<Job>().mockRejectedValueOnce(new Error('no disk')).mockResolvedValue(Number.MAX_SAFE_INTEGER);
  const server = await start('failing', work);
  await server.look();
  await server.look();
  expect(work).toHaveBeenCalledTimes(1);
  expect(report).toHaveBeenCalledWith('failing', expect.objectContaining({ message: 'no disk' }));
  // A failed job becomes due again five minutes after its failure, which is why the second look
  // above didn't run it.
  now += 5 * 60_000;
  await server.look();
  expect(work).toHaveBeenCalledTimes(2);
  await server.stop();
});

test('a job whose failure cannot be stored waits, however often it is asked for', async () => {
  // Reading still works, and `start` has nothing to write because the first test left a row for
  // `hourly`. With a new name, its insert would already fail here.
  const full = { ...db, run: () => Promise.reject(new Error('disk is full')) };
  // Asks for the job again from within the report. Without the pause that is set before reporting,
  // each failure would lead straight to the next attempt.
  const failed = vi.fn((job: string) => void schedule.look(job));
  const schedule = createSchedule(full, failed);
  schedule.add('hourly', async () => now);
  await schedule.start();
  for (let n = 0; n < 3; n++) await schedule.look('hourly');
  expect(failed).toHaveBeenCalledTimes(1);
  await schedule.stop();
});

test('a job that is asked for just before it ends runs once more', async () => {
  const ends: (() => void)[] = [];
  const server = await start('asked', () => new Promise((end) => ends.push(() => end(now))));
  await vi.waitFor(() => expect(ends).toHaveLength(1));
  // The job is still running, so this look is noted and repeated after the end. The job returns
  // `now` and is therefore due again at once.
  void server.look();
  ends[0]?.();
  await vi.waitFor(() => expect(ends).toHaveLength(2));
  ends[1]?.();
  await server.stop();
  expect(ends).toHaveLength(2);
});
