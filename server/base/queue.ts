import { busy } from '../refusals.ts';

interface Limits {
  /** The number of jobs that run at the same time. */
  atOnce: number;
  /** How many of them may belong to the same lane. */
  perLane?: number;
  /** The number of jobs that may wait, in all lanes together. */
  waiting: number;
  /** The pause of a lane after each job, as a multiple of the time that the job took, without its preparation. */
  rest?: number;
  /** After so many milliseconds a job goes on without its place, and others start beside it. */
  longest?: number;
}

interface Lane {
  running: number;
  jobs: { start(): void; refuse(): void }[];
}

/**
 * Runs long work a few jobs at a time. Lanes, such as subscribers or addresses, take turns, so that many requests of one
 * don't delay the others. When too many jobs wait, the newest one of the longest lane is refused. A job that first has to
 * prepare something calls `begin` after it.
 */
export function createQueue({ atOnce, perLane = atOnce, waiting, rest = 0, longest }: Limits) {
  /** In the order in which they get their turn. */
  const lanes = new Map<string, Lane>();
  let running = 0;

  function startNext(): void {
    for (const [name, lane] of lanes) {
      if (running >= atOnce) return;
      if (!lane.running && !lane.jobs.length) lanes.delete(name);
      const job = lane.running < perLane && lane.jobs.shift();
      if (!job) continue;
      // Move the lane to the end, where this loop will reach it again.
      lanes.delete(name);
      lanes.set(name, lane);
      running++;
      lane.running++;
      job.start();
    }
  }

  function refuseOne(): void {
    const all = [...lanes.values()];
    if (all.reduce((sum, lane) => sum + lane.jobs.length, 0) <= waiting) return;
    const longest = all.reduce((long, lane) => (lane.jobs.length > long.jobs.length ? lane : long));
    longest.jobs.pop()?.refuse();
  }

  return async function inTurn<T>(name: string, work: (begin: () => void) => Promise<T>): Promise<T> {
    const lane = lanes.get(name) ?? { running: 0, jobs: [] };
    lanes.set(name, lane);
    await new Promise<void>((start, reject) => {
      lane.jobs.push({ start, refuse: () => reject(busy()) });
      startNext();
      refuseOne();
    });
    let started = performance.now();
    const endRest = (): void => {
      lane.running--;
      startNext();
    };
    let hasPlace = true;
    const leave = (): void => {
      if (!hasPlace) return;
      hasPlace = false;
      running--;
      if (rest) setTimeout(endRest, rest * (performance.now() - started)).unref();
      else lane.running--;
      startNext();
    };
    const timer = longest && setTimeout(leave, longest);
    try {
      return await work(() => {
        started = performance.now();
      });
    } finally {
      clearTimeout(timer);
      leave();
    }
  };
}
