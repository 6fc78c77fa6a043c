import { createHash, randomBytes, randomInt } from 'node:crypto';
import { nowMs } from '../../src/kernel/clock.ts';
import type { Queries } from '../database/database.ts';

/** Tokens identify an account without its password. Only their hashes are stored. */

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;

const LIFE = {
  /** Extended with every use. */
  session: 7 * DAY,
  reset: 30 * MINUTE,
  /** A code that was mailed to an address, to show that it belongs to the user. */
  address: 60 * MINUTE,
  /** Issued after a correct password, until the code of two-step verification is entered. */
  ticket: 5 * MINUTE,
  /** Marks a browser that has signed in before. It gives no access. */
  browser: 400 * DAY,
};
export type Purpose = keyof typeof LIFE;

export const hashOf = (token: string): string => createHash('sha256').update(token).digest('base64url');

async function store(db: Queries, purpose: Purpose, account: string, token: string): Promise<void> {
  const until = nowMs() + LIFE[purpose];
  await db.run`INSERT INTO token (hash, purpose, account, until) VALUES (${hashOf(token)}, ${purpose}, ${account}, ${until})
    ON CONFLICT (hash) DO UPDATE SET until = excluded.until`;
}

export async function issueToken(db: Queries, purpose: Purpose, account: string): Promise<string> {
  const token = randomBytes(32).toString('base64url');
  await store(db, purpose, account, token);
  return token;
}

/** The token behind a short code, which only counts for one account and address. */
const tokenOfCode = (account: string, email: string, code: string): string => `${account} ${email} ${code}`;

/** A code of six digits to mail to an address. */
export async function issueCode(db: Queries, account: string, email: string): Promise<string> {
  const code = String(randomInt(1e6)).padStart(6, '0');
  await store(db, 'address', account, tokenOfCode(account, email, code));
  return code;
}

export const endCodes = async (db: Queries, account: string): Promise<void> => {
  await db.run`DELETE FROM token WHERE account = ${account} AND purpose = 'address'`;
};

/** Whether a code that was mailed is still to be entered. */
export const awaitsCode = async (db: Queries, account: string): Promise<boolean> =>
  !!(await db.get`SELECT 1 FROM token WHERE account = ${account} AND purpose = 'address' AND until > ${nowMs()}`);

/** Whether the code was mailed to that address. Limit the guesses. */
export const isCodeOf = async (db: Queries, account: string, email: string, code: string): Promise<boolean> =>
  (await holderOf(db, 'address', tokenOfCode(account, email, code.trim()))) === account;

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
