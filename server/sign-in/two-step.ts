import { createHmac, randomBytes } from 'node:crypto';

/** Codes of authenticator apps: six digits that change every 30 seconds (RFC 6238). */

const ALPHABET = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ234567';
const STEP_MS = 30_000;

const bitsOf = (values: Iterable<number>, width: number): string =>
  Array.from(values, (value) => value.toString(2).padStart(width, '0')).join('');
const chunks = (bits: string, width: number): number[] =>
  (bits.match(new RegExp(`.{${width}}`, 'g')) ?? []).map((chunk) => Number.parseInt(chunk, 2));

/** A new key as text that people can type: 32 characters. */
export const newKey = (): string =>
  chunks(bitsOf(randomBytes(20), 8), 5)
    .map((value) => ALPHABET[value])
    .join('');

const bytesOf = (key: string): Buffer =>
  Buffer.from(
    chunks(
      bitsOf(
        [...key].map((letter) => ALPHABET.indexOf(letter)),
        5,
      ),
      8,
    ),
  );

function codeOf(key: string, step: number): string {
  const counter = Buffer.alloc(8);
  counter.writeBigUInt64BE(BigInt(step));
  const digest = createHmac('sha1', bytesOf(key)).update(counter).digest();
  const value = digest.readUInt32BE((digest.at(-1) as number) & 15) & 0x7fffffff;
  return String(value % 1_000_000).padStart(6, '0');
}

/** The code that an app with this key shows at that time. */
export const codeAt = (key: string, ms: number): string => codeOf(key, Math.floor(ms / STEP_MS));

/** The time step of a right code, 0 for a wrong one. Clocks may differ by one step; steps up to `used` are no longer valid. */
export function stepOf(key: string, code: string, ms: number, used: number): number {
  const now = Math.floor(ms / STEP_MS);
  return [now, now - 1, now + 1].find((step) => step > used && codeOf(key, step) === code) ?? 0;
}

/** The content of the QR code that apps scan. */
export const keyUri = (username: string, key: string): string =>
  `otpauth://totp/Tarqel:${encodeURIComponent(username)}?secret=${key}&issuer=Tarqel`;
