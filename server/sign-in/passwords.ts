import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto';
import { createQueue } from '../base/queue.ts';

const BLOCK = 8;
const PASSES = 3;

/**
 * Hashing shares the four threads with which Node.js also reads files. It uses at most two of them, so that many
 * sign-ins don't keep pages from loading. Lanes are accounts, or addresses when the account isn't known.
 */
export const hashingTurn = createQueue({ atOnce: 2, waiting: 100 });

/** `cost` is a power of two; 15 takes about a quarter of a second. */
function derive(secret: string, salt: Buffer, cost: number): Promise<Buffer> {
  const options = { N: 2 ** cost, r: BLOCK, p: PASSES, maxmem: 2 ** 28 };
  return new Promise((resolve, reject) =>
    scrypt(secret.normalize('NFC'), salt, 32, options, (error, hash) => (error ? reject(error) : resolve(hash))),
  );
}

const textOf = (cost: number, salt: Buffer, hash: Buffer): string =>
  [cost, salt.toString('base64url'), hash.toString('base64url')].join('.');

/** Passwords and recovery codes are stored as salted hashes, together with their cost. */
export async function hashSecret(secret: string, cost: number, lane = ''): Promise<string> {
  const salt = randomBytes(16);
  return textOf(cost, salt, await hashingTurn(lane, () => derive(secret, salt, cost)));
}

/** A hash that doesn't match any secret. */
export const hashOfNothing = (cost: number): string => textOf(cost, randomBytes(16), randomBytes(32));

/** Whether a secret matches its hash. Only call it within `guess`, which queues and limits the guesses. */
export async function secretFits(secret: string, stored: string): Promise<boolean> {
  const [cost, salt, hash] = stored.split('.');
  const expected = Buffer.from(hash ?? '', 'base64url');
  const derived = await derive(secret, Buffer.from(salt ?? '', 'base64url'), Number(cost));
  return derived.length === expected.length && timingSafeEqual(derived, expected);
}
