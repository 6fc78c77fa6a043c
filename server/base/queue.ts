import { busy } from '../refusals.ts';

interface Limits {
  /** Jobs that run at the same time. */
  atOnce: number;
  /** Of these, jobs of one lane. */
  perLane?: number;
  /** Jobs that may wait, in all lanes together. */
  waiting: number;
  /** The pause of a lane after each job, as a multiple of the time that the job took. */
  rest?: number;
}

interface Lane {
  running: number;
  jobs: { start(): void; refuse(): void }[];
}

/**
 * Runs long work a few jobs at a time. Lanes (a subscriber, an address) take turns, so that many requests of one
 * don't hold up the others. When too many jobs wait, the longest lane loses its newest one.
 */
export function createQueue({ atOnce, perLane = atOnce, waiting, rest = 0 }: Limits) {
  /** In the order of their turns. */
  const lanes = new Map<string, Lane>();
  let running = 0;

  function startNext(): void {
    for (const [name, lane] of lanes) {
      if (running >= atOnce) return;
      if (!lane.running && !lane.jobs.length) lanes.delete(name);
      const job = lane.running < perLane && lane.jobs.shift();
      if (!job) continue;
      // After its turn a lane goes to the end, where this loop meets it again.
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

  return async function inTurn<T>(name: string, work: () => Promise<T>): Promise<T> {
    const lane = lanes.get(name) ?? { running: 0, jobs: [] };
    lanes.set(name, lane);
    await new Promise<void>((start, reject) => {
      lane.jobs.push({ start, refuse: () => reject(busy()) });
      startNext();
      refuseOne();
    });
    const started = performance.now();
    const endRest = (): void => {
      lane.running--;
      startNext();
    };
    try {
      return await work();
    } finally {
      running--;
      if (rest) setTimeout(endRest, rest * (performance.now() - started)).unref();
      else lane.running--;
      startNext();
    }
  };
}
