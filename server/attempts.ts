import { nowMs } from '../src/kernel/clock.ts';
import { tooMany } from './refusals.ts';

const MOST = 5;
const PAUSE_MS = 60_000;

/** How often something secret may be guessed: five times, then a minute's pause. */
export function createAttempts() {
  const counts = new Map<string, { n: number; until: number }>();
  return {
    /** Counts before the guess is looked at, so that many at once are no way around it. */
    count(what: string): void {
      const now = nowMs();
      if (counts.size > 10_000) for (const [key, { until }] of counts) if (until <= now) counts.delete(key);
      const held = counts.get(what);
      const count = held && held.until > now ? held : { n: 0, until: 0 };
      if (count.n >= MOST) throw tooMany();
      counts.set(what, { n: count.n + 1, until: now + PAUSE_MS });
    },
    /** The guess was right. */
    clear: (what: string): void => {
      counts.delete(what);
    },
  };
}

export type Attempts = ReturnType<typeof createAttempts>;
