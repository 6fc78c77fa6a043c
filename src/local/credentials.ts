import { nowISO } from '../kernel/clock.ts';
import { uid } from '../kernel/random.ts';
import { bareCode, newRecoveryCode } from '../tenancy/passwords.rules.ts';
import type { Credentials } from '../tenancy/records.ts';

/** A password or recovery code as it is stored: a digest with a salt. */
export async function hashPw(salt: string, password: string): Promise<string> {
  const text = `${salt}|${password}`;
  try {
    const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text));
    return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, '0')).join('');
  } catch {
    return plainHash(text);
  }
}

/** For pages from an insecure origin, where browsers offer no digest. */
function plainHash(text: string): string {
  let fnv = 0x811c9dc5;
  let djb = 5381;
  for (let i = 0; i < text.length; i++) {
    const unit = text.charCodeAt(i);
    fnv = Math.imul(fnv ^ unit, 0x01000193) >>> 0;
    djb = (Math.imul(djb, 33) + unit) >>> 0;
  }
  return `f${fnv.toString(16)}${djb.toString(16)}`;
}

/** A password as it is stored, with a new salt. */
export async function newPassword(password: string): Promise<{ salt: string; hash: string }> {
  const salt = uid();
  return { salt, hash: await hashPw(salt, password) };
}

/** Whether the password is the account's. An account without a password takes none. */
export const passwordFits = async ({ salt, hash }: Credentials, password: string): Promise<boolean> =>
  !!salt && !!hash && (await hashPw(salt, password)) === hash;

export const codeFits = async ({ recSalt, recHash }: Credentials, typed: string): Promise<boolean> =>
  !!recSalt && !!recHash && (await hashPw(recSalt, bareCode(typed))) === recHash;

/** A new recovery code in the clear, and what the account stores of it in place of the old one. */
export async function newRecovery(): Promise<{ code: string; fields: Credentials }> {
  const code = newRecoveryCode();
  const recSalt = uid();
  return { code, fields: { recSalt, recHash: await hashPw(recSalt, bareCode(code)), recAt: nowISO() } };
}
