import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto';

const BLOCK = 8;
const PASSES = 3;

/** `cost` is the power of two that every guess takes; 15 is about a quarter of a second. */
function derive(secret: string, salt: Buffer, cost: number): Promise<Buffer> {
  const options = { N: 2 ** cost, r: BLOCK, p: PASSES, maxmem: 2 ** 28 };
  return new Promise((resolve, reject) =>
    scrypt(secret.normalize('NFC'), salt, 32, options, (error, hash) => (error ? reject(error) : resolve(hash))),
  );
}

/** Passwords and recovery codes are kept as salted hashes that know their own cost. */
export async function hashSecret(secret: string, cost: number): Promise<string> {
  const salt = randomBytes(16);
  return [cost, salt.toString('base64url'), (await derive(secret, salt, cost)).toString('base64url')].join('.');
}

export async function secretFits(secret: string, stored: string): Promise<boolean> {
  const [cost, salt, hash] = stored.split('.');
  const expected = Buffer.from(hash ?? '', 'base64url');
  const derived = await derive(secret, Buffer.from(salt ?? '', 'base64url'), Number(cost));
  return derived.length === expected.length && timingSafeEqual(derived, expected);
}
