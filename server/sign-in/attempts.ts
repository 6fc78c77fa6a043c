import { setTimeout as wait } from 'node:timers/promises';
import { nowMs } from '../../src/kernel/clock.ts';
import { createQueue } from '../base/queue.ts';
import type { Database } from '../database/database.ts';
import { tooMany } from '../refusals.ts';
import { hashingTurn } from './passwords.ts';

const MINUTE = 60_000;
/** After so many wrong guesses, a secret is locked for a minute. */
const GUESSES = 5;
/** After so many wrong guesses, further ones from the same address are slowed down. Even a large office makes fewer mistakes. */
const WRONG_FROM_ADDRESS = 30;

/** Slows an address down to one guess per second. It is never locked out, as a whole office may share it. */
const slowTurn = createQueue({ atOnce: 100, perLane: 1, waiting: 100 });

/** Limits how often secrets can be guessed. The counts are in the database, where all servers share them. */
export function createAttempts(db: Database) {
  async function countOf(key: string): Promise<number> {
    const row = await db.get<{ n: number }>`SELECT n FROM attempt WHERE id = ${key} AND until > ${nowMs()}`;
    return row?.n ?? 0;
  }

  async function add(key: string): Promise<number> {
    const now = nowMs();
    const row = await db.get<{ n: number }>`
      INSERT INTO attempt (id, n, until) VALUES (${key}, 1, ${now + MINUTE})
      ON CONFLICT (id) DO UPDATE SET
        n = CASE WHEN attempt.until > ${now} THEN attempt.n + 1 ELSE 1 END,
        until = excluded.until
      RETURNING n`;
    return row?.n ?? 1;
  }

  async function checkOpen(key: string): Promise<void> {
    if ((await countOf(key)) >= GUESSES) throw tooMany();
  }

  /** Counts a guess before it is checked, so that parallel guesses can't get around the limit. */
  async function count(key: string): Promise<void> {
    await checkOpen(key);
    if ((await add(key)) > GUESSES) throw tooMany();
  }

  /** Deletes the count after a correct guess. */
  async function clear(key: string): Promise<void> {
    await db.run`DELETE FROM attempt WHERE id = ${key}`;
  }

  return {
    count,
    clear,
    /** Checks a guess with `check`, which returns undefined if it is wrong. For secrets that are stored as hashes. */
    async guess<T>(key: string, address: string, check: () => Promise<T | undefined>): Promise<T | undefined> {
      await checkOpen(key);
      if ((await countOf(`from ${address}`)) >= WRONG_FROM_ADDRESS) await slowTurn(address, () => wait(1000));
      return hashingTurn(address, async () => {
        await count(key);
        const opened = await check();
        if (opened) await clear(key);
        else await add(`from ${address}`);
        return opened;
      });
    },
  };
}

declare module '../endpoint.ts' {
  interface Server {
    attempts: ReturnType<typeof createAttempts>;
  }
}
