import { createHash, randomBytes } from 'node:crypto';
import { nowMs } from '../../src/kernel/clock.ts';
import type { Queries } from '../database/database.ts';

/** Tokens identify an account without its password. Only their hashes are stored. */

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;

const LIFE = {
  /** Extended with every use. */
  session: 7 * DAY,
  reset: 30 * MINUTE,
  /** Issued after a correct password, until the code of two-step verification is entered. */
  ticket: 5 * MINUTE,
  /** Marks a browser that has signed in before. It gives no access. */
  browser: 400 * DAY,
};
export type Purpose = keyof typeof LIFE;

export const hashOf = (token: string): string => createHash('sha256').update(token).digest('base64url');

export async function issueToken(db: Queries, purpose: Purpose, account: string): Promise<string> {
  const token = randomBytes(32).toString('base64url');
  await db.run`INSERT INTO token (hash, purpose, account, until) VALUES (${hashOf(token)}, ${purpose}, ${account}, ${nowMs() + LIFE[purpose]})`;
  return token;
}

/** The id of the account that the token belongs to. */
export async function holderOf(db: Queries, purpose: Purpose, token: string): Promise<string | undefined> {
  const found = await db.get<{ account: string }>`
    SELECT account FROM token WHERE hash = ${hashOf(token)} AND purpose = ${purpose} AND until > ${nowMs()}`;
  return found?.account;
}

/** Extends a session, at most once an hour. */
export async function extendSession(db: Queries, token: string, until: number): Promise<void> {
  const next = nowMs() + LIFE.session;
  if (until < next - 60 * MINUTE) await db.run`UPDATE token SET until = ${next} WHERE hash = ${hashOf(token)}`;
}

/** Counts an attempt with the token and returns the number so far. */
export async function countTry(db: Queries, token: string): Promise<number> {
  const hash = hashOf(token);
  const row = await db.get<{ tries: number }>`UPDATE token SET tries = tries + 1 WHERE hash = ${hash} RETURNING tries`;
  return row?.tries ?? 0;
}

/** Ends a token and returns whether it was still valid. Of two simultaneous requests, only one gets true. */
export const endToken = async (db: Queries, token: string): Promise<boolean> =>
  (await db.run`DELETE FROM token WHERE hash = ${hashOf(token)}`) > 0;

/** Ends all tokens of an account except the session `stays`. */
export const endTokens = async (db: Queries, account: string, stays = ''): Promise<void> => {
  await db.run`DELETE FROM token WHERE account = ${account} AND hash <> ${hashOf(stays)}`;
};
