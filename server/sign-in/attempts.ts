import { setTimeout as wait } from 'node:timers/promises';
import { nowMs } from '../../src/kernel/clock.ts';
import { createQueue } from '../base/queue.ts';
import type { Database } from '../database/database.ts';
import { Refusal, tooMany } from '../refusals.ts';
import { signInsOf } from './accounts.ts';
import { hashingTurn } from './passwords.ts';

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
/** After so many wrong guesses, a secret is locked for a minute. */
const GUESSES = 5;
/** After so many wrong guesses, further ones from the same address are slowed down. Even a large office makes fewer mistakes. */
const WRONG_FROM_ADDRESS = 30;

/**
 * Sign-ins of an account that may wait for their code or end without it before the next one has to wait: by address or known
 * browser, and from all unknown browsers together.
 */
const UNFINISHED = 4;
const UNFINISHED_BY_STRANGERS = 20;

const unfinished = (): Refusal =>
  new Refusal(
    429,
    'رموز خاطئة كثيرة. حاول لاحقاً أو من جهاز دخلت منه من قبل',
    'Too many wrong codes. Try again later, or on a device that you have signed in with before',
  );

/** The account that a sign-in is for, and where it comes from. */
export interface SignInOrigin {
  account: string;
  /** Set for a browser that has signed in to the account before. */
  browser: string | undefined;
  address: string;
}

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

  /** Counts one more. After `free`, each has to wait twice as long as the one before, up to half a day. */
  async function countSlowly(key: string, free: number): Promise<void> {
    const now = nowMs();
    const row = await db.get<{ n: number; until: number }>`SELECT n, until FROM attempt WHERE id = ${key} AND until > ${now}`;
    const n = row?.n ?? 0;
    const pause = n < free ? 0 : Math.min(MINUTE * 2 ** (n - free), DAY / 2);
    if (row && now < row.until - DAY + pause) throw unfinished();
    const counted = await db.run`
      INSERT INTO attempt (id, n, until) VALUES (${key}, 1, ${now + DAY})
      ON CONFLICT (id) DO UPDATE SET n = ${n + 1}, until = excluded.until WHERE attempt.n = ${n} OR attempt.until <= ${now}`;
    // Another request has counted in the meantime.
    if (!counted) await countSlowly(key, free);
  }

  /**
   * The counts for a sign-in that waits for its code. A browser that has signed in before has its own: whoever else knows the
   * password doesn't keep the owner waiting there.
   */
  const countsFor = ({ account, browser, address }: SignInOrigin): [key: string, free: number][] =>
    browser
      ? [[`${signInsOf(account)} ${browser}`, UNFINISHED]]
      : [
          [`${signInsOf(account)} ${address}`, UNFINISHED],
          [signInsOf(account), UNFINISHED_BY_STRANGERS],
        ];

  return {
    /** Counts a sign-in that waits for its code, because each one allows several guesses. */
    async beginSignIn(origin: SignInOrigin): Promise<void> {
      for (const [key, free] of countsFor(origin)) await countSlowly(key, free);
    },
    /** Deletes the counts after the right code. */
    async finishSignIn(origin: SignInOrigin): Promise<void> {
      for (const [key] of countsFor(origin)) await clear(key);
    },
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
